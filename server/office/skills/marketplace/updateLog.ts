import { join } from 'node:path'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'

/** One update of a skill, or several at once; then it has a summary in place of a name. */
export interface UpdateEntry {
  action: 'update' | 'batch-update'
  skillName?: string
  status?: 'success' | 'failed' | 'blocked'
  startTime: string
  endTime: string
  /** Milliseconds. */
  duration: number
  changes?: object | null
  error?: string
  summary?: object
  results?: readonly object[]
}

export interface LogQuery {
  limit?: number
  offset?: number
  skillName?: string | undefined
  status?: string | undefined
  startDate?: string | undefined
  endDate?: string | undefined
}

export interface UpdateLog {
  /** It never fails: an update that can't be written down has still taken place. */
  logUpdate(entry: UpdateEntry): Promise<void>
  /** The newest first. */
  getUpdateLogs(
    query?: LogQuery,
  ): Promise<
    | { success: true; logs: unknown[]; total: number; hasMore: boolean }
    | { success: false; error: string; logs: [] }
  >
}

const MOST_ENTRIES = 1000

export function createUpdateLog({ log, paths, stateFiles, variables }: Environment): UpdateLog {
  const file = () => join(variables.SKILLS_UPDATE_LOGS_DIR || paths.getSkillLogsDir(), 'updates.json')

  return {
    async logUpdate(entry) {
      const append = (entries: unknown) => [...listOf(entries), entry].slice(-MOST_ENTRIES)
      await stateFiles.update(file(), append, { damaged: 'setAside' }).catch((error) => {
        log.error('写入更新日志失败:', messageOf(error))
      })
    },

    async getUpdateLogs({ limit = 50, offset = 0, skillName, status, startDate, endDate } = {}) {
      try {
        const entries = await stateFiles.read(file())
        if (entries === undefined) throw new AppError('NO_UPDATES', '还没有更新记录')
        const from = startDate ? Date.parse(startDate) : Number.NEGATIVE_INFINITY
        const until = endDate ? Date.parse(endDate) : Number.POSITIVE_INFINITY
        const found = listOf(entries)
          .map((entry) => ({ entry: recordOf(entry), at: Date.parse(stringOf(recordOf(entry).startTime)) }))
          .filter(({ entry }) => !skillName || entry.skillName === skillName)
          .filter(({ entry }) => !status || entry.status === status)
          .filter(({ at }) => !(at < from || at > until))
          .sort((a, b) => b.at - a.at)
        const logs = found.slice(offset, offset + limit).map(({ entry }) => entry)
        return { success: true, logs, total: found.length, hasMore: offset + limit < found.length }
      } catch (error) {
        return { success: false, error: messageOf(error), logs: [] }
      }
    },
  }
}
