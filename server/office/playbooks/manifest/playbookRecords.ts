import type { PlaybookManifest } from './manifest.ts'

/** "builtin" came with this release, "local" was written here, "cloud" is provided by the organisation. */
export type PlaybookSource = 'builtin' | 'local' | 'cloud'

/** What the cloud has noted in a playbook that it provides. */
export interface CloudPlaybookMarker {
  version?: string
  locked?: boolean
  installedAt?: string
  orgId?: string
  catalog_id?: string
  /** Null for what the platform publishes for everybody. */
  owner_company_id?: string | null
  manifestHash?: string
}

interface PlaybookPlace {
  /** The folder's name, where the manifest says nothing that can be used. */
  id: string
  source: PlaybookSource
  dir: string
  cloud?: CloudPlaybookMarker
  locked?: boolean
  /** The sources of those of the same id that don't count beside this one. */
  shadows?: PlaybookSource[]
  shadowedBy?: PlaybookSource
  shadowedReason?: string
}

/** A playbook that can be applied. */
export interface PlaybookRecord extends PlaybookPlace {
  valid: true
  manifest: PlaybookManifest
  manifestHash: string
}

export interface InvalidPlaybook extends PlaybookPlace {
  valid: false
  error: string
}

export type AnyPlaybook = PlaybookRecord | InvalidPlaybook
