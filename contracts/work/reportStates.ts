/** How the result of a delegated work gets back to the conversation that the work reports to. */
export const REPORT_STATES = Object.freeze([
  /** No result yet. */
  'none',
  'pending',
  /** The conversation has a turn running; the card waits. */
  'waiting_origin_idle',
  'published',
  /** The conversation is gone; held until the user asks for the result again. */
  'held_origin_unavailable',
] as const)
export type ReportState = (typeof REPORT_STATES)[number]

export const REPORT_STATE_TRANSITIONS: Readonly<Record<ReportState, readonly ReportState[]>> = Object.freeze({
  none: ['pending'],
  pending: ['waiting_origin_idle', 'published', 'held_origin_unavailable'],
  // Entered again whenever the conversation is found busy once more.
  waiting_origin_idle: ['waiting_origin_idle', 'published', 'held_origin_unavailable'],
  published: [],
  held_origin_unavailable: ['pending'],
})

export function canTransitionReportState(from: string, to: string): boolean {
  const next: Readonly<Record<string, readonly string[]>> = REPORT_STATE_TRANSITIONS
  return Object.hasOwn(next, from) && next[from]!.includes(to)
}
