import { insertRow } from '../../../base/data/preparedStatements.ts'
import { AI_AVAILABILITY_DUTY } from './aiAvailability.ts'
import type { DutyWork, NoticeRow, NoticeWords } from './duty.ts'
import type { DutyTable } from './dutyTable.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Works } from './works.ts'

export interface NoticeView extends NoticeWords {
  id: string
  dutyId: string
  reasonCode: string
  openedAt: string
  prompt: string | null
}

/** Of a work, or of something else under a key of its own. */
type About = Pick<DutyWork, 'workKey' | 'localEpoch' | 'dutyId'>

/** The lines that the workbench shows where the assistant could not, or must not, speak for itself. */
export interface Notices {
  /** Whether it says something new: it wasn't there, or had another reason. */
  openFallbackNotice(about: About, reasonCode: string, subjectName?: string | null): boolean
  /** Whether there was one. */
  resolveFallbackNotice(key: string): boolean
  /** What keeps the assistant itself from speaking comes first, then the oldest. */
  listOpenFallbackNotices(localEpoch: string): NoticeView[]
}

/** The assistant had agreed to come, and the matter itself may be settled. */
export const AGREEMENT_MISSED = 'agreement_missed'

export function createNotices(
  { prepare }: ProactiveDatabase,
  { getDuty }: Pick<DutyTable, 'getDuty'>,
  { getWork }: Pick<Works, 'getWork'>,
): Notices {
  const find = (key: string) =>
    prepare<NoticeRow>('SELECT * FROM mivo_fallback_notices WHERE workKey = ?').get(key)

  function subjectOf({ workKey, dutyId }: About): string | null {
    const work = getWork(workKey)
    try {
      return (work && getDuty(dutyId)?.subjectName(work)) ?? null
    } catch {
      // The notice is worth more than the name.
      return null
    }
  }

  function wordsOf(row: NoticeRow): NoticeWords | null {
    const name = row.subjectName ? `「${row.subjectName}」` : '一件事'
    if (row.reasonCode === AGREEMENT_MISSED) {
      return {
        text: `Oza 和你约好跟进${name}，没能按时来`,
        actionLabel: '问问 Oza',
        action: { kind: 'mivo-prompt', prompt: `我们约好要跟进${name}，现在怎么样了？` },
      }
    }
    return getDuty(row.dutyId)?.noticeView(row, getWork(row.workKey)) ?? null
  }

  return {
    openFallbackNotice({ workKey, localEpoch, dutyId }, reasonCode, given) {
      const known = find(workKey)
      const isOpen = known?.resolvedAt === null
      const subjectName = given ?? subjectOf({ workKey, localEpoch, dutyId }) ?? known?.subjectName ?? null
      if (isOpen && known.reasonCode === reasonCode && known.subjectName === subjectName) return false
      insertRow<NoticeRow>(
        prepare,
        'mivo_fallback_notices',
        {
          workKey,
          localEpoch,
          dutyId,
          reasonCode,
          subjectName,
          openedAt: isOpen ? known.openedAt : new Date().toISOString(),
          resolvedAt: null,
        },
        'INSERT OR REPLACE',
      )
      return true
    },

    resolveFallbackNotice: (key) =>
      prepare('UPDATE mivo_fallback_notices SET resolvedAt = ? WHERE workKey = ? AND resolvedAt IS NULL').run(
        new Date().toISOString(),
        key,
      ).changes > 0,

    listOpenFallbackNotices(localEpoch) {
      const rows = prepare<NoticeRow>(
        'SELECT * FROM mivo_fallback_notices WHERE localEpoch = ? AND resolvedAt IS NULL ORDER BY openedAt',
      ).all(localEpoch)
      const isFirst = ({ dutyId }: NoticeRow) => dutyId === AI_AVAILABILITY_DUTY
      const ordered = [...rows.filter(isFirst), ...rows.filter((row) => !isFirst(row))]
      return ordered.flatMap((row) => {
        const words = wordsOf(row)
        if (!words) return []
        const { workKey: id, dutyId, reasonCode, openedAt } = row
        const prompt = words.action.kind === 'mivo-prompt' ? words.action.prompt : null
        return [{ id, dutyId, reasonCode, openedAt, ...words, prompt }]
      })
    },
  }
}
