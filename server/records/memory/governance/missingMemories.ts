import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { BrowseService } from './browsing.ts'

const LIMIT_MS = 3000

/** Those that the service surely doesn't have any more. What it doesn't tell in time stays open. */
export async function findMissingMemoryEntries(
  uris: readonly string[],
  { entryExists }: Pick<BrowseService, 'entryExists'>,
): Promise<string[]> {
  const exists = await Promise.all(
    uris.map((uri) =>
      withTimeout(entryExists(uri), LIMIT_MS, {
        code: 'MEMORY_TIMEOUT',
        message: 'memory stat timeout',
      }).catch(() => null),
    ),
  )
  return uris.filter((_, at) => exists[at] === false)
}
