import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { appendLine } from '../../base/files/appendLine.ts'
import { readJsonlLines } from '../../base/transcript/readJsonlLines.ts'
import { clamp } from './databases/databasePolicy.ts'

type Line = Record<string, unknown>

const MOST_LINES = 1000

/** What was done, a line each, in a file that only grows. */
export function createAuditTrail(
  { stateFiles, closing, log }: Pick<Environment, 'stateFiles' | 'closing' | 'log'>,
  path: () => string,
) {
  closing.add('audit trail', () => stateFiles.inTurn(path(), async () => {}))

  return {
    /** Never fails: what is to be written down has happened. Whoever doesn't wait finds the lines in order all the same. */
    append: (line: object): Promise<void> =>
      stateFiles
        .inTurn(path(), () => appendLine(path(), JSON.stringify(line)))
        .catch((error) => log.error('[Connectors] The audit trail lacks a line:', messageOf(error))),

    /** The newest first. A line that can't be read costs nothing but itself. */
    async list({ limit, usual }: { limit: unknown; usual: number }, matches: (line: Line) => boolean) {
      // What was handed in before is written then.
      await stateFiles.inTurn(path(), async () => {})
      const most = clamp(limit || usual, usual, 1, MOST_LINES)
      let newest: Line[] = []
      try {
        // Piece by piece: after some years it is larger than the memory has room for.
        for await (const lines of readJsonlLines(path())) {
          const found = lines.map(parseJson).filter(isJsonObject).filter(matches)
          newest = [...newest, ...found].slice(-most)
        }
      } catch (error) {
        if (codeOf(error) !== 'ENOENT') throw error
      }
      return newest.reverse()
    },
  }
}
