import { readFile, rename } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import type { ShownColumn } from '../databases/maskRows.ts'

/** What a query has answered, with sensitive values masked. */
export interface QueryResult {
  queryId: string
  connectorInstanceId: string
  /** Where it was asked for; nobody gets it anywhere else. */
  workspacePath: string
  /** The conversation that asked; empty when none did. */
  sessionId: string
  databaseEngine: string
  connectorName: string
  sql: string
  params: unknown
  purpose: string
  rows: Record<string, unknown>[]
  columns: ShownColumn[]
  rowCount: number
  /** Whether the database has more of them. */
  truncated: boolean
  maskedFields: string[]
  createdAt: string
  executionTimeMs: number
}

/** Together; the oldest go first, and can be asked for again. One result is a fraction of it. */
const MOST_BYTES = 16_000_000

/** The file is written as a whole: in a row of queries not for each of them. */
const BETWEEN_WRITES_MS = 1000

/**
 * The results that pages and tables still refer to, in one JSON object. Each has a line of its own, so that neither
 * saving nor finding one reads the others.
 */
export function createQueryResults(
  { stateFiles, closing, log }: Pick<Environment, 'stateFiles' | 'closing' | 'log'>,
  path: () => string,
) {
  /** Not in the file yet, by their ids. */
  const unwritten = new Map<string, QueryResult>()
  let isWriting = false
  const write = () => stateFiles.inTurn(path(), writeWaiting)
  closing.add('query results', write)

  async function writeWaiting(): Promise<void> {
    if (unwritten.size === 0) return
    const added = new Map(unwritten)
    try {
      const before = (await readLines(path())) ?? (await setAside())
      const lines = Buffer.from(inLines(added))
      const all = Buffer.concat(before.length > 0 ? [before, Buffer.from(','), lines] : [lines])
      await writeFileAtomic(path(), Buffer.concat([START, newest(all, MOST_BYTES), END]), { mode: 0o600 })
    } catch (error) {
      log.warn('[Connectors] Query results could not be saved:', messageOf(error))
    } finally {
      for (const queryId of added.keys()) unwritten.delete(queryId)
    }
  }

  async function setAside(): Promise<Buffer> {
    const copy = `${path()}.damaged-${Date.now()}`
    await rename(path(), copy)
    log.warn(`[Connectors] The saved query results could not be read; they are kept as ${copy}`)
    return Buffer.alloc(0)
  }

  async function writeInRows(): Promise<void> {
    isWriting = true
    while (unwritten.size > 0) {
      await write()
      await wait(BETWEEN_WRITES_MS, undefined, { ref: false })
    }
    isWriting = false
  }

  return {
    /** Can be read at once, and is in the file soon. */
    saveQueryResult(result: QueryResult): void {
      unwritten.set(result.queryId, result)
      if (!isWriting) void writeInRows()
    },

    /** Of databases, workspaces or conversations that are no more. What has an heir passes to it. */
    async forgetQueryResults(
      of: 'connectorInstanceId' | 'sessionId' | 'workspacePath',
      ids: readonly string[],
      heirOf: (queryId: string) => string | undefined = () => undefined,
    ): Promise<void> {
      const gone = new Set(ids)
      // The first field of this name is the result's own: what the database has answered stands behind it.
      const pattern = new RegExp(`^"([^"]*)":.*?"${of}":("(?:[^"\\\\]|\\\\.)*")`)
      await stateFiles.inTurn(path(), async () => {
        for (const [queryId, result] of unwritten) {
          if (!gone.has(result[of])) continue
          const heir = heirOf(queryId)
          if (heir) result[of] = heir
          else unwritten.delete(queryId)
        }
        const lines = (await readLines(path()))?.toString().split(/,?\n/).filter(Boolean) ?? []
        let isChanged = false
        const left = lines.flatMap((line) => {
          const [head = '', queryId = '', id = '""'] = pattern.exec(line) ?? []
          if (!gone.has(JSON.parse(id))) return line
          isChanged = true
          const heir = heirOf(queryId)
          return heir ? head.slice(0, -id.length) + JSON.stringify(heir) + line.slice(head.length) : []
        })
        if (!isChanged) return
        const kept = Buffer.from(left.map((line) => `\n${line}`).join(','))
        await writeFileAtomic(path(), Buffer.concat([START, kept, END]), { mode: 0o600 })
      })
    },

    async getQueryResult(queryId: string): Promise<QueryResult | null> {
      const held = unwritten.get(queryId)
      if (held) return held
      const line = findLine((await readLines(path())) ?? Buffer.alloc(0), queryId)
      const result = line && parseJson(`{${line}}`)
      return isJsonObject(result) ? (result[queryId] as QueryResult) : null
    },
  }
}

const START = Buffer.from('{')
const END = Buffer.from('\n}\n')

const inLines = (results: Iterable<[queryId: string, result: unknown]>) =>
  Array.from(results, ([id, result]) => `\n${JSON.stringify(id)}:${JSON.stringify(result)}`).join(',')

/** Everything between the braces; null when the file is damaged. */
async function readLines(path: string): Promise<Buffer | null> {
  const bytes = await readFile(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return Buffer.from('{}')
    throw error
  })
  if (bytes.indexOf('{\n"') === 0 && bytes.subarray(-END.length).equals(END)) {
    return bytes.subarray(START.length, -END.length)
  }
  // Somebody else may have laid it out.
  const results = parseJson(bytes.toString())
  if (!isJsonObject(results)) return null
  return Buffer.from(inLines(Object.entries(results)))
}

/** The last whole lines that fit. */
function newest(lines: Buffer, room: number): Buffer {
  if (lines.length <= room) return lines
  const start = lines.indexOf('\n', lines.length - room)
  return start === -1 ? Buffer.alloc(0) : lines.subarray(start)
}

function findLine(lines: Buffer, queryId: string): string | null {
  const start = lines.indexOf(`\n${JSON.stringify(queryId)}:`)
  if (start === -1) return null
  const end = lines.indexOf('\n', start + 1)
  return lines.toString('utf8', start, end === -1 ? undefined : end).replace(/,$/, '')
}
