/*
 * Keeps a small JSON file in each workspace that says which playbook owns it. Whatever is read
 * goes through one normaliser, so callers get either a complete marker or null. A write reads the
 * present marker first, then either renews the owner's release or adds a guest to the list, and
 * leaves the file alone when neither changes anything. Reads that can't wait share a memory of a
 * minute, which a write clears for its workspace.
 */
import { join } from 'node:path'
import { isJsonObject, listOf, parseJson, stringOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { readSmallFile, readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import type { PlaybookSource } from '../manifest/playbookRecords.ts'

/** Another playbook that has applied something to the workspace. */
interface AppliedPlaybook {
  playbookId: string
  version: string | null
  manifestHash: string | null
  appliedAt: string | null
}

/** To which playbook a workspace belongs, and which release of it was applied last. */
export interface PlaybookMarker {
  /** It and the next one never change: by them the workspace is found again, whatever it is called by then. */
  playbookId: string
  workspaceSlug: string | null
  version: string | null
  manifestHash: string | null
  source: string | null
  createdAt: string | null
  appliedPlaybooks: AppliedPlaybook[]
}

/**
 * What an owner's release leaves out or empty keeps the value the marker already has; for a guest,
 * a version or hash left out is recorded as null.
 */
interface Release {
  playbookId: string
  workspaceSlug?: string | null
  manifestHash?: string | null
  version?: string | null
  source?: PlaybookSource | null
}

export interface WorkspaceMarkers {
  /** Null without one, and for one that can't be read. */
  readPlaybookMarker(workspacePath: string | null | undefined): Promise<PlaybookMarker | null>
  /** At once, for whoever can't wait: what it says may be a minute old. */
  readPlaybookMarkerSync(workspacePath: string | null | undefined): PlaybookMarker | null
  /** Answers the marker as it stands then. */
  writePlaybookMarker(workspacePath: string, release: Release): Promise<PlaybookMarker>
}

const KEPT_MS = 60_000
const markerPath = (workspacePath: string) => join(workspacePath, '.claude', 'mivo-playbook.json')

export function createWorkspaceMarkers({ log, stateFiles }: Environment): WorkspaceMarkers {
  // By the workspace path exactly as the caller gave it; a renamed folder therefore starts without
  // an entry.
  const known = new Map<string, { at: number; marker: PlaybookMarker | null }>()

  const readPlaybookMarker: WorkspaceMarkers['readPlaybookMarker'] = async (workspacePath) => {
    if (!workspacePath) return null
    return toMarker(parseJson(await readSmallFile(markerPath(workspacePath)).catch(() => '')))
  }

  function readNow(workspacePath: string): PlaybookMarker | null {
    try {
      return toMarker(parseJson(readSmallFileSync(markerPath(workspacePath))))
    } catch {
      return null
    }
  }

  return {
    readPlaybookMarker,

    readPlaybookMarkerSync(workspacePath) {
      if (!workspacePath) return null
      const now = Date.now()
      const last = known.get(workspacePath)
      // A marker read at 0 ms is still answered at 59,999 ms and read again at 60,000 ms.
      if (last && now - last.at < KEPT_MS) return last.marker
      const marker = readNow(workspacePath)
      // Null is kept as well, so a workspace without a marker doesn't cost a read of the disk at
      // each call.
      known.set(workspacePath, { at: now, marker })
      return marker
    },

    async writePlaybookMarker(workspacePath, release) {
      let marker!: PlaybookMarker
      const change = async () => {
        // Read inside the change, so that the decision rests on what stands there when the write
        // has its turn.
        const present = await readPlaybookMarker(workspacePath)
        const isForeign = present !== null && present.playbookId !== release.playbookId
        marker = isForeign ? addApplied(present, release) : renew(present, release)
        // Both helpers hand back the very same object when there is nothing to add, so comparing
        // identity is enough. They have to go on doing so, or each repeat would rewrite the file
        // and warn again.
        if (marker === present) return undefined
        if (isForeign) {
          const words = '[Playbook] workspace already owned by another playbook, recorded as applied-only'
          log.warn(words, workspacePath, present.playbookId, release.playbookId)
        }
        return toFile(marker)
      }
      // One that can't be read says nothing; agents write in the same folder.
      await stateFiles.update(markerPath(workspacePath), change, {
        damaged: 'setAside',
        within: workspacePath,
      })
      // After the write, not before: a read at once in the meantime could otherwise put the old
      // marker back for a minute.
      known.delete(workspacePath)
      return marker
    },
  }
}

function toMarker(value: unknown): PlaybookMarker | null {
  const playbookId = isJsonObject(value) ? textOf(value.playbookId) : ''
  // Without an owner's id there is no marker at all, while the other fields fall back to null one
  // by one. Fields not listed below are dropped, and are lost at the next write.
  if (!isJsonObject(value) || !playbookId) return null
  return {
    playbookId,
    workspaceSlug: stringOf(value.workspaceSlug) || null,
    version: textOf(value.version) || null,
    manifestHash: textOf(value.manifestHash) || null,
    source: textOf(value.source) || null,
    createdAt: stringOf(value.createdAt) || null,
    appliedPlaybooks: listOf(value.appliedPlaybooks).flatMap(toApplied),
  }
}

function toApplied(value: unknown): AppliedPlaybook[] {
  const playbookId = isJsonObject(value) ? textOf(value.playbookId) : ''
  // An empty list, so that flatMap leaves out a broken entry and keeps its neighbours.
  if (!isJsonObject(value) || !playbookId) return []
  // The names on the left rely on the order of the values on the right.
  const [version, manifestHash, appliedAt] = [value.version, value.manifestHash, value.appliedAt].map(
    (field) => stringOf(field) || null,
  ) as [string | null, string | null, string | null]
  return [{ playbookId, version, manifestHash, appliedAt }]
}

/** Whose the workspace is doesn't change with what others add to it. */
function addApplied(present: PlaybookMarker, release: Release): PlaybookMarker {
  const { playbookId, version = null, manifestHash = null } = release
  const last = present.appliedPlaybooks.find((applied) => applied.playbookId === playbookId)
  if (last && last.version === version && last.manifestHash === manifestHash) return present
  // A guest known at 1.0.0 that comes with 1.1.0 loses its old entry and gets a new one at the
  // end, with a new time.
  const others = present.appliedPlaybooks.filter((applied) => applied !== last)
  const applied = { playbookId, version, manifestHash, appliedAt: new Date().toISOString() }
  return { ...present, appliedPlaybooks: [...others, applied] }
}

function renew(present: PlaybookMarker | null, release: Release): PlaybookMarker {
  const { playbookId, workspaceSlug, version, manifestHash, source } = release
  // A field the release doesn't give counts as the same. With 1.0.0 and hash "a" present, a
  // release of only 1.0.0 changes nothing, while one of only 2.0.0 gives 2.0.0 and keeps "a".
  const isSame = (['manifestHash', 'version', 'source'] as const).every(
    (field) => !release[field] || release[field] === present?.[field],
  )
  if (present && isSame) return present
  return {
    playbookId,
    workspaceSlug: present?.workspaceSlug ?? workspaceSlug ?? null,
    version: version || (present?.version ?? null),
    manifestHash: manifestHash || (present?.manifestHash ?? null),
    source: source || (present?.source ?? null),
    createdAt: present?.createdAt ?? new Date().toISOString(),
    appliedPlaybooks: present?.appliedPlaybooks ?? [],
  }
}

/** As earlier releases have written it, where there is nothing to add. */
function toFile({ version, source, appliedPlaybooks, ...marker }: PlaybookMarker): object {
  // The id, slug, hash and time are written even when null. What is left out here is read back as
  // null or as an empty list, so nothing is lost between writing and reading.
  return {
    ...marker,
    ...(version && { version }),
    ...(source && { source }),
    ...(appliedPlaybooks.length > 0 && { appliedPlaybooks }),
  }
}
