import { readFile } from 'node:fs/promises'
import { appendLine } from '../../base/appendLine.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { isJsonObject, parseJson } from '../../base/jsonValues.ts'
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
      let text: string
      try {
        text = await stateFiles.inTurn(path(), () => readFile(path(), 'utf8'))
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return []
        throw error
      }
      const lines = text.split('\n').map(parseJson).filter(isJsonObject).filter(matches)
      return lines.slice(-clamp(limit || usual, usual, 1, MOST_LINES)).reverse()
    },
  }
}
