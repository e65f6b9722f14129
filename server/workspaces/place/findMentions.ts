import type { Environment } from '../../base/environment.ts'
import { runWorker } from '../../base/processes/runWorker.ts'

export interface MentionsInput {
  files: readonly string[]
  /** Byte by byte, as the files are read. */
  mentions: readonly string[]
}

/** Even if all conversations of years are read. */
const LIMIT_MS = 30 * 60_000
/** For the longest text that the program can hold. */
const MAX_HEAP_MB = 2048

/** The text files that hold one of the names. The server goes on with its work meanwhile. */
export const findMentions = (env: Pick<Environment, 'closing'>, input: MentionsInput): Promise<string[]> =>
  runWorker(env, {
    entry: new URL('./findMentionsWorker.ts', import.meta.url),
    workerData: input,
    timeoutMs: LIMIT_MS,
    maxHeapMb: MAX_HEAP_MB,
  })
