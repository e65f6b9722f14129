import { readFile } from 'node:fs/promises'
import { parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { appendLine } from '../../../base/files/appendLine.ts'

/** Something that was done to the organisation. */
export interface AuditEntry {
  /** What was done, as lower-case words joined by "_". */
  action: string
  actor: string
  scope: string
  /** A short sentence for people. */
  summary: string
  metadata: Record<string, unknown>
  timestamp?: string
}

export interface AuditPage {
  success: boolean
  error?: string
  /** How many entries there are altogether. */
  total: number
  /** Newest first. */
  items: unknown[]
}

export interface MivoAuditLogger {
  /** Fails when the entry can't be written; the caller decides what that means. */
  log<Entry extends AuditEntry>(entry: Entry | null): Promise<(Entry & { timestamp: string }) | null>
  /** Never fails: what was done and is told as a failure would be done a second time. */
  note(entry: AuditEntry): Promise<void>
  /** Never fails. */
  list(page?: { limit?: number; offset?: number }): Promise<AuditPage>
}

export function createMivoAuditLogger(env: Environment): MivoAuditLogger {
  const { variables, paths, stateFiles } = env
  const path = () => variables.MIVO_AUDIT_LOG_PATH || paths.getMivoAuditLogPath()

  const log: MivoAuditLogger['log'] = async (entry) => {
    if (!entry) return null
    const written = { ...entry, timestamp: entry.timestamp || new Date().toISOString() }
    const file = path()
    await stateFiles.inTurn(file, () => appendLine(file, JSON.stringify(written)))
    return written
  }

  return {
    log,

    async note(entry) {
      await log(entry).catch((error) => {
        env.log.error('[Organisation] The audit log lacks an entry:', entry.summary, messageOf(error))
      })
    },

    async list({ limit = 50, offset = 0 } = {}) {
      try {
        const lines = (await readFile(path(), 'utf8')).split('\n')
        const entries = lines.map(parseJson).filter((entry) => entry !== undefined)
        const start = Math.max(0, offset)
        const items = entries.reverse().slice(start, start + Math.max(1, limit))
        return { success: true, total: entries.length, items }
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return { success: true, total: 0, items: [] }
        return { success: false, error: messageOf(error), total: 0, items: [] }
      }
    },
  }
}
