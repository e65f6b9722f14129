import { WORK_BLOCKED, WORK_OUTCOME } from '../../../../contracts/events/localEvents.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Work } from '../../work/index.ts'
import { DELEGATED_WORK_DUTY } from '../../work/reports/workReporter.ts'
import type { DutyWork, MustReason, QuietDuty } from './duty.ts'

export interface DelegatedWorkNeeds {
  work: { continuousWorkStore: Pick<Work['continuousWorkStore'], 'getOpenBlocker' | 'getWorkForHost'> }
}

/** Where the user has read of it, or was told otherwise. */
const DELIVERED_BLOCKER_CARDS: readonly string[] = ['published', 'suppressed', 'skipped']
const HELD = 'held_origin_unavailable'

/** How a work has ended other than well. */
const BLOCKED_PHASES: Readonly<Record<string, string>> = {
  incomplete: '只做完了一部分',
  failed: '没有做成',
  interrupted: '中断了',
}

/** The results of delegated works that don't reach their user. Nothing has to be found out about them. */
export function createDelegatedWorkDuty(needs: DelegatedWorkNeeds): QuietDuty {
  const find = (workId: string) => orNull(() => needs.work.continuousWorkStore.getWorkForHost(workId))
  const openBlocker = (workId: string) => orNull(() => needs.work.continuousWorkStore.getOpenBlocker(workId))

  function mustReason({ catalogId, localEpoch, userClosedAt }: DutyWork): MustReason | null {
    const work = userClosedAt ? null : find(catalogId)
    if (work?.localEpoch !== localEpoch || work.phase === 'canceled') return null
    const { phase, report } = work
    if (phase === 'waiting_input') {
      const blocker = openBlocker(catalogId)
      // A pause is the user's own doing.
      if (!blocker || blocker.kind === 'paused') return null
      return DELIVERED_BLOCKER_CARDS.includes(blocker.card.state) ? null : 'needs_action'
    }
    if (phase === 'attempt_stopping' || report.state === 'published') return null
    const isBlocked = phase in BLOCKED_PHASES
    // Even of a success they have to hear where it is.
    if (report.state === HELD) return isBlocked ? 'blocked_work' : 'needs_action'
    return isBlocked && ['pending', 'waiting_origin_idle'].includes(report.state) ? 'blocked_work' : null
  }

  return {
    id: DELEGATED_WORK_DUTY,
    version: 'delegated-work-followup/1.2',
    displayName: '委托工作 · Oza',
    promptFile: 'mivo-duty-delegated-work.md',
    eventTypes: [WORK_OUTCOME, WORK_BLOCKED],
    wake: 'never',
    mustReason,

    inspect({ catalogId }) {
      const work = find(catalogId)
      return work ? { title: work.title, phase: work.phase, report: work.report.state } : { missing: true }
    },
    subjectName: ({ catalogId }) => firstCharacters(humanWorkName(find(catalogId)?.title), 64) || null,

    noticeView({ workKey, subjectName }, dutyWork) {
      const workId = dutyWork?.catalogId ?? workKey.split('/')[1]!
      const name = humanWorkName(subjectName)
      const subject = `委托出去的工作${name && `「${name}」`}`
      const work = find(workId)
      if (!work) {
        return {
          text: `${subject}有了结果`,
          actionLabel: '问问 Oza',
          action: { kind: 'mivo-prompt', prompt: `${subject}的结果怎么样了？` },
        }
      }
      const action = { kind: 'work', workId } as const
      if (work.phase === 'waiting_input') {
        const isHeld = openBlocker(workId)?.card.state === 'held'
        const where = isHeld ? '原来的会话已不可用，说明没能送回去' : '说明还没有送到你面前'
        return { text: `${subject}在等你补充材料，${where}`, actionLabel: '查看情况', action }
      }
      const isHeld = work.report.state === HELD
      const how = BLOCKED_PHASES[work.phase] ?? (isHeld ? '已有结果' : '有了结果')
      const where = isHeld ? '原来的会话已不可用，结果没能送回去' : '结果还没有送到你面前'
      return { text: `${subject}${how}，${where}`, actionLabel: '查看结果', action }
    },
  }
}

/** Works that can't be read, which whoever keeps them tells, cost the other duties nothing. */
function orNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

/**
 * What a person would call the work: without the reference in front, in brackets or of capitals and figures. A title that
 * is nothing else stays.
 */
export function humanWorkName(title: string | null | undefined): string {
  const whole = title?.trim() ?? ''
  const inBrackets = /^[[［【(（][A-Za-z]+-?\d[\w-]*[\]］】)）]\s*/
  const bare = /^(?=[A-Z-]*\d)[A-Z]+\d*(?:-[A-Z]*\d+)+(?:[\s:：-]+|(?=[^\w-]))/
  return whole.replace(inBrackets, '').replace(bare, '').trim() || whole
}
