import type { AcademyState, FirstTask, Triage } from '../academyState.ts'
import type { FirstTaskFacts } from './firstDeliverable.ts'
import type { VoyageSnapshot } from './snapshot.ts'

/** A part of the first voyage, with a sentence about how far it is. */
export interface Act {
  status: 'done' | 'in_progress' | 'skipped' | 'not_started' | 'unknown'
  detail: string
  title?: string
}

export type ActKey = 'prepare' | 'meet' | 'build' | 'academy'
export type Acts = Record<ActKey, Act>

/** In which they follow one another. */
const ORDER: readonly ActKey[] = ['prepare', 'meet', 'build', 'academy']

const act = (status: Act['status'], detail: string): Act => ({ status, detail })

/** What can't be read is neither done nor open, and costs the other acts nothing. */
export const UNKNOWN_ACT = act('unknown', '暂时读不到这一步的进度。')

export function projectPrepare({ completed }: { completed: boolean }, isAiReady: boolean): Act {
  if (!completed) return act('in_progress', '初始化外壳还没走完。')
  return isAiReady
    ? act('done', 'AI 已激活，企业资产已就位。')
    : act('skipped', 'AI 尚未就绪就先进来了，可在设置页重新同步企业配置。')
}

export function projectMeet(
  { completed, ceremony }: { completed: boolean; ceremony: { status: string } | null },
  { status }: Triage,
): Act {
  if (status === 'done') return act('done', '已经和 Oza 打过招呼。')
  if (!completed) return act('not_started', '还没见过 Oza。')
  if (ceremony?.status === 'skipped') return act('skipped', '跳过了和 Oza 的见面。')
  return ceremony?.status === 'pending'
    ? act('in_progress', 'Oza 在等着和你打招呼。')
    : act('done', '已经和 Oza 打过招呼。')
}

export function projectBuild(applied: VoyageSnapshot['appliedPlaybooks'], { choice, status }: Triage): Act {
  if (applied.length > 0) {
    return act('done', `已按蓝图组建（${applied.map(({ playbookId }) => playbookId).join('、')}）。`)
  }
  if (choice === 'diff' || choice === 'direct') return act('skipped', '你选择了先自己看看，没有走蓝图组建。')
  return status === 'done' ? act('in_progress', '还没有组建团队。') : act('not_started', '还没开始分流。')
}

export function projectAcademy(lessons: AcademyState['lessons']): Act {
  const statuses = Object.values(lessons).map(({ status }) => status)
  if (statuses.includes('completed')) return act('done', '已跟导师上完第一课。')
  if (statuses.includes('in_progress')) return act('in_progress', '第一课进行中。')
  return statuses.length > 0 && statuses.every((status) => status === 'skipped')
    ? act('skipped', '课程已跳过。')
    : act('not_started', '还没见过导师。')
}

/** In the place of the lesson, where the user has begun with a task. */
export function projectFirstTaskAct(
  { deliverableAt, witnessAt }: FirstTaskFacts,
  { improvement }: FirstTask,
): Act {
  const title = '第一件事'
  if (witnessAt !== null) return { title, ...act('done', '它记住了你教的那一条。') }
  if (improvement) return { title, ...act('in_progress', '教过它了，换个新对话再试一次就能看到变化。') }
  return deliverableAt === null
    ? { title, ...act('in_progress', '正在做你挑的第一件事。') }
    : { title, ...act('in_progress', '第一份成品已经拿到，教它一条要求试试。') }
}

const isOver = ({ status }: Act) => status === 'done' || status === 'skipped'

/** How far the whole voyage is, and where it goes on. */
export function summarizeActs(acts: Acts): {
  overall: 'in_progress' | 'done'
  resumeHint: { mode: 'start' | 'resume' | 'restart' | 'none'; act: ActKey | null }
} {
  const next = ORDER.find((key) => !isOver(acts[key]))
  if (!next) return { overall: 'done', resumeHint: { mode: 'none', act: null } }
  // Nobody is led to the middle of something whose beginning can't be told.
  const isUnknown = acts[next].status === 'unknown'
  const mode = isUnknown ? 'restart' : next === ORDER[0] ? 'start' : 'resume'
  return { overall: 'in_progress', resumeHint: { mode, act: isUnknown ? null : next } }
}
