/** What a user reads of a work's state; each phrase also fits after "现在" in a sentence. */
export const DISPLAY_STATUS_LABELS = Object.freeze({
  waiting: '等待开始',
  running: '正在处理',
  finalizing: '正在核对成果',
  stopping: '正在停止',
  handover_pending: '等这一轮结束后接手',
  pausing: '正在暂停',
  revising: '正在停下，按新要求处理',
  paused: '已暂停',
  waiting_input: '等你补充',
  resume_queued: '等待接着处理',
  stopped: '已停止',
  incomplete: '没有全部完成',
  failed: '没能完成',
  interrupted: '已中断',
  delivered: '已完成',
  held: '已完成，结果还没送到',
  reporting: '已完成，正在送回结果',
} as const)
export type DisplayStatus = keyof typeof DISPLAY_STATUS_LABELS

/**
 * Picks one label key from the phase. Each other argument matters in a single phase: stopReason in
 * attempt_stopping, blockerKind in waiting_input, reportState in succeeded.
 */
export function deriveDisplayStatus({
  phase,
  reportState = 'none',
  stopReason = null,
  blockerKind = null,
}: {
  phase: string
  reportState?: string | null
  /** Why a running attempt is being stopped. */
  stopReason?: string | null
  /** Of the open blocker. */
  blockerKind?: string | null
}): DisplayStatus {
  switch (phase) {
    case 'queued':
      return 'waiting'
    case 'cancel_requested':
      return 'stopping'
    case 'attempt_stopping':
      return stopReason === 'pause' ? 'pausing' : 'revising'
    case 'waiting_input':
      return blockerKind === 'paused' ? 'paused' : 'waiting_input'
    case 'canceled':
      return 'stopped'
    case 'succeeded':
      if (reportState === 'published') return 'delivered'
      // Whatever is neither published nor held counts as under way, so succeeded with "pending",
      // "none" or null gives "reporting".
      return reportState === 'held_origin_unavailable' ? 'held' : 'reporting'
    case 'running':
    case 'finalizing':
    case 'handover_pending':
    case 'resume_queued':
    case 'incomplete':
    case 'interrupted':
      // These phases are label keys themselves; one added here needs an entry in
      // DISPLAY_STATUS_LABELS to compile.
      return phase
    default:
      // Takes in "failed" as well as a phase that no case lists.
      return 'failed'
  }
}
