import type { Binding } from '../experiences/experienceRows.ts'
import type { NewCandidate } from '../experiences/experienceVersions.ts'
import type { DiffEntry } from '../governance/memoryDiff.ts'
import { normalizeMemoryUri } from '../governance/memoryUris.ts'

const EXPERIENCES = 'viking://user/memories/experiences/'

export const isExperience = ({ memoryUri }: Pick<DiffEntry, 'memoryUri'>) =>
  normalizeMemoryUri(memoryUri).startsWith(EXPERIENCES)

/** The one form of an experience's address: the service names the user in it, or doesn't. */
export const entryUriOf = (memoryUri: string, ovUserId: string) =>
  normalizeMemoryUri(memoryUri).replace('viking://user/', `viking://user/${ovUserId}/`)

/** The text that this very archive has written. What the file holds now may be of a later one, and isn't read for it. */
export const textOfEntry = ({
  op,
  afterContent,
  extractedAt,
}: DiffEntry): Pick<NewCandidate, 'content' | 'contentSource' | 'extractedAt'> => ({
  content: op === 'delete' ? null : afterContent,
  contentSource: op === 'delete' || afterContent !== null ? 'archive' : 'unavailable',
  extractedAt: timeOf(extractedAt),
})

/** The service writes six digits behind the second. */
function timeOf(at: DiffEntry['extractedAt']): number | null {
  const time = typeof at === 'string' ? Date.parse(at.replace(/(\.\d{3})\d+/, '$1')) : (at ?? Number.NaN)
  return Number.isFinite(time) ? time : null
}

export function toCandidates(
  entries: readonly DiffEntry[],
  identity: Binding & { ovUserId: string },
  source: Pick<
    NewCandidate,
    'workspaceId' | 'routineId' | 'sourceRunId' | 'traceComplete' | 'sourceExecution'
  >,
): NewCandidate[] {
  return entries.filter(isExperience).map((entry) => ({
    ...identity,
    ...source,
    ...textOfEntry(entry),
    entryUri: entryUriOf(entry.memoryUri, identity.ovUserId),
    op: entry.op,
    archiveUri: entry.archiveUri,
  }))
}
