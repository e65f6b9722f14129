/*
 * Turns a routine into plain objects to show: its own fields, the facts about its mail delivery,
 * the differences a patch would make, and its latest run. Nothing is stored or sent here; the
 * functions build new objects from what they are given and can be called in any order. The mail
 * part alone needs outside help, which comes in as `mail`.
 */
import {
  contextFilesOf,
  holdHoursOf,
  isEnabled,
  type Routine,
  type RoutineOutput,
  summarizeSchedule,
  versionOf,
} from '../../../../../contracts/routines/routine.ts'
import type { RoutinePayload, RunRow } from '../../../../office/routines/index.ts'

export interface RoutineMailNeeds {
  mail: {
    isMailSendAvailableSync(): boolean
    /** How many mails of a new definition wait for a person first. */
    resolveTrialRuns(task: Partial<Routine>, output: RoutineOutput): number
    /** For how long a mail waits that nobody confirms. */
    DEFAULT_HOLD_DEADLINE_HOURS: number
  }
}

/** A routine as every tool shows it. */
export function sanitizeRoutine(task: Partial<Routine>) {
  const files = contextFilesOf(task.action)
  return {
    id: task.id ?? null,
    name: task.name ?? null,
    version: versionOf(task),
    owner: task.owner ?? null,
    enabled: isEnabled(task as Routine),
    schedule: task.schedule ?? null,
    scheduleSummary: summarizeSchedule(task.schedule),
    prompt: task.action?.prompt ?? '',
    ...(files?.length && { contextFiles: files }),
    output: task.output ?? null,
    execution: task.execution ?? null,
  }
}

/** What a person has to know before a routine sends mails; null for one that sends none. */
export function describeMailDelivery({ mail }: RoutineMailNeeds, task: Partial<Routine>) {
  const { output } = task
  if (output?.type !== 'email' && output?.type !== 'both') return null
  // With 'both', the mail settings may sit in a nested `email`; if that is missing, the output
  // itself holds them.
  const settings = output.type === 'both' ? (output.email ?? output) : output
  // Anything but an array, a missing list too, becomes [], so the spreads below can't throw.
  const [to, cc] = [settings.to, settings.cc].map((list) => (Array.isArray(list) ? list : []))
  const facts = {
    sender: '员工本人绑定的邮箱',
    to,
    cc,
    attachments: settings.attachments ? '附带本次运行产出的文件' : '不带附件',
  }
  // Without a mailbox no trial runs or deadline are worked out, since no mail would wait.
  if (!mail.isMailSendAvailableSync()) {
    return {
      ...facts,
      notes: ['这台工作台还没有可以发信的邮箱：到点照常履职，结果留在会话里，邮件不会发出。'],
    }
  }
  const trialRuns = mail.resolveTrialRuns(task, settings)
  const holdDeadlineHours = holdHoursOf(settings, mail.DEFAULT_HOLD_DEADLINE_HOURS)
  // ['a'] and ['b'] give 'a、b'; two empty lists join to '', which the placeholder replaces.
  const recipients = [...(to ?? []), ...(cc ?? [])].join('、') || '(未填写收件人)'
  return {
    ...facts,
    trialRuns,
    holdDeadlineHours,
    notes: [
      `批准后,每次履职结束由系统以你本人邮箱发给:${recipients};收件人只能通过修改例行任务来改。`,
      trialRuns > 0
        ? `新建或修改后,前 ${trialRuns} 次由你确认发出之前,邮件都会先挂起等你确认(超时作废的不算);之后按设定自动发出。`
        : '已设置跳过试运行(仅完全访问档可用),首次运行起即按设定自动发出。',
      `结果为空、员工标记需复核、公司策略要求复核或你暂停了邮件交付时,邮件会挂起;挂起 ${holdDeadlineHours} 小时(或到下一次运行)仍未确认就不发。`,
    ],
  }
}

/** What a patch would change, field by field. */
export function buildRoutineDiff(task: Routine, patch: RoutinePayload) {
  // Undefined when the patch leaves the action alone; then both action rows compare the old action
  // with itself and drop out.
  const action = patch.action as Routine['action'] | undefined
  const filesOf = (of: Routine['action'] | undefined) => contextFilesOf(of) ?? []
  const fields = ['name', 'schedule', 'output', 'timeoutSec', 'enabled', 'owner'] as const
  // In the plain fields undefined means untouched and makes no row, while null is a real change
  // and shows as null.
  const changes = [
    { field: 'action.prompt', before: task.action.prompt ?? '', after: (action ?? task.action).prompt },
    { field: 'action.context.files', before: filesOf(task.action), after: filesOf(action ?? task.action) },
    ...fields
      .filter((field) => patch[field] !== undefined)
      .map((field) => ({ field, before: task[field] ?? null, after: patch[field] ?? null })),
  ]
  // Compares by content, as JSON text, so equal lists in different arrays are no change; a
  // different key order in an object is one.
  return changes.filter(({ before, after }) => JSON.stringify(before) !== JSON.stringify(after))
}

/** The latest run beside its routine. */
export const summarizeRun = (run: RunRow, wordsOf: (error: string | null) => string | null) => ({
  id: run.id,
  status: run.status,
  finishedAt: run.finished_at,
  conversationId: run.conversation_id,
  summary: run.result_summary || wordsOf(run.error_message),
})
