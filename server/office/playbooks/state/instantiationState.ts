import type { PlaybookFact } from '../../assistant/index.ts'
import type { PlaybookTeaching } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'

/** The real workspace of one in a playbook. */
export interface WorkspaceMapping {
  workspacePath: string
  /** The workspace's key. */
  projectName: string
  projectId: string
  declaredName: string
  /** An update has given it up: it stays, and is nobody's. */
  detached?: boolean
  /** Whether it was archived or deleted meanwhile. */
  lifecycle?: 'active' | 'archived' | 'deleted'
}

export interface StepRecord {
  /** "skipped": it waits for credentials, or for the organisation. */
  status: 'done' | 'failed' | 'skipped'
  /** The fingerprint of what was written then; of rules one for each, by their ids. */
  written?: string | Record<string, string>
  at?: string
  error?: string
  [detail: string]: unknown
}

export type RunOutcome = 'running' | 'failed' | 'deferred' | 'completed' | 'noop'

export interface PlaybookRun {
  planId: string
  outcome?: RunOutcome
  startedAt: string
  finishedAt?: string
  version?: string
  manifestHash?: string
  summary?: object
  error?: string
}

/** Who teaches newcomers, and where. */
export interface PlaybookHandoff {
  teacherEmployeeId: string
  teacherName: string
  workspaceId: string
  workspaceDisplayName: string
  helloWorld: string
  materials?: { skill: string; path: string; absolutePath?: string }[]
}

/** The release that was last applied whole. */
export interface IterationBaseline {
  version: string
  manifestHash: string
  catalogId: string | null
  ownerCompanyId: string | null
  appliedAt: string
}

/** What of a playbook the facts about it need. */
export interface AppliedRecord extends Pick<PlaybookRecord, 'id' | 'source' | 'manifestHash' | 'cloud'> {
  manifest: { meta: { version: string } }
}

/** What a playbook has made of this installation: the only truth about it. */
export interface InstantiationState {
  /** By their ids in the playbook. */
  workspaces: Record<string, WorkspaceMapping>
  /** The ids of the real employees, by those in the playbook. */
  employees: Record<string, string>
  detachedEmployees?: string[]
  steps: Record<string, StepRecord>
  runs: PlaybookRun[]
  teaching?: PlaybookTeaching | Record<string, never>
  handoff: PlaybookHandoff | null
  iterationBaseline?: IterationBaseline
  /** Only of a playbook that the organisation provides: its facts are written down with this file. */
  proactiveRecord?: AppliedRecord
  localEpoch?: string
  /** Not yet in the assistant's journal. */
  pendingFacts?: PlaybookFact[]
}
