import compareVersions from 'semver/functions/compare.js'
import validVersion from 'semver/functions/valid.js'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import {
  contentHashOf,
  type MergedPlaybook,
  mergePlaybook,
  pointerTo,
  type Resolutions,
} from './mergePlaybook.ts'
import type { Projection } from './projection.ts'

export interface ReleaseTransition {
  /** The version that was applied last. */
  from: string | null
  to: string
  /** "revision": another content under the same version. */
  direction: 'initial' | 'same' | 'unversioned' | 'downgrade' | 'revision' | 'upgrade'
  /** Somebody has to say that they mean it. */
  requiresAcknowledgement: boolean
}

interface AppliedRelease {
  appliedVersion?: string | null | undefined
  appliedHash?: string | null | undefined
  appliedManifestHash?: string | null | undefined
}

/** What it would mean to go from the release that was applied last to this one. */
export function releaseTransition(
  previous: AppliedRelease | null,
  { manifest, manifestHash }: Pick<PlaybookRecord, 'manifest' | 'manifestHash'>,
): ReleaseTransition {
  const from = previous?.appliedVersion ?? null
  const to = manifest.meta.version
  const direction = directionOf(
    { from, hash: previous?.appliedHash ?? previous?.appliedManifestHash ?? null },
    { to, manifestHash },
  )
  const requiresAcknowledgement = ['downgrade', 'revision', 'unversioned'].includes(direction)
  return { from, to, direction, requiresAcknowledgement }
}

function directionOf(
  { from, hash }: { from: string | null; hash: string | null },
  { to, manifestHash }: { to: string; manifestHash: string },
): ReleaseTransition['direction'] {
  if (!hash) return 'initial'
  if (hash === manifestHash) return 'same'
  if (!from || !validVersion(from) || !validVersion(to)) return 'unversioned'
  return ({ '-1': 'downgrade', '0': 'revision', '1': 'upgrade' } as const)[compareVersions(to, from)]
}

export interface PlaybookDifferences extends MergedPlaybook {
  /** Workspaces and employees that should be there and are gone. */
  missingResources: string[]
  currentHash: string
  targetProjectionHash: string
}

/** How the installation differs from what a release wants. Without a baseline all of that counts as people's own. */
export function inspectPlaybookFacts({
  baseline,
  current,
  target,
  resolutions,
}: {
  baseline: Projection | null
  current: Projection
  target: Projection
  resolutions?: Resolutions
}): PlaybookDifferences {
  const missing = (['workspaces', 'employees'] as const).flatMap((kind) =>
    Object.keys(baseline?.[kind] ?? {})
      .filter((slug) => Object.hasOwn(target[kind], slug) && !Object.hasOwn(current[kind], slug))
      .map((slug) => pointerTo(kind, slug)),
  )
  return {
    ...mergePlaybook(baseline ?? target, current, target, resolutions),
    missingResources: missing,
    currentHash: contentHashOf(current),
    targetProjectionHash: contentHashOf(target),
  }
}
