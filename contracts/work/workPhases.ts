/** Any change to a value list or a transition of delegated work raises it by one. */
export const CONTINUOUS_WORK_SCHEMA_VERSION = 3

/** Where a delegated work stands. */
export const WORK_PHASES = Object.freeze([
  /** Accepted; its run waits in the target workspace's queue. */
  'queued',
  'running',
  /** The run has ended; the host checks the declaration and the deliveries. */
  'finalizing',
  /** A stop is recorded and waits for proof that the run has stopped. */
  'cancel_requested',
  /** Waits for the user; no process runs. */
  'waiting_input',
  /** A supplement has arrived; the next attempt waits in the queue. */
  'resume_queued',
  /** Claimed from a session whose current turn has to end first. */
  'handover_pending',
  /** The running attempt is being stopped for a revision or a pause. */
  'attempt_stopping',
  'succeeded',
  /** Ended without full success. */
  'incomplete',
  /** Ended by a technical failure. */
  'failed',
  /** Stopped by the user. */
  'canceled',
  /** Cut off without a result. Only older works end so; today an interrupted work waits for the user. */
  'interrupted',
] as const)
export type WorkPhase = (typeof WORK_PHASES)[number]

export const TERMINAL_WORK_PHASES = Object.freeze([
  'succeeded',
  'incomplete',
  'failed',
  'canceled',
  'interrupted',
] as const satisfies WorkPhase[])

/**
 * A work succeeds only through the host's check, and is canceled only through a recorded stop, so that a late
 * result never turns a stop into a success. Reopening is not a transition: see `canReopenWorkPhase`.
 */
export const WORK_PHASE_TRANSITIONS: Readonly<Record<WorkPhase, readonly WorkPhase[]>> = Object.freeze({
  queued: [
    'running',
    'cancel_requested',
    'incomplete',
    'failed',
    'interrupted',
    'handover_pending',
    'waiting_input',
  ],
  running: [
    'finalizing',
    'cancel_requested',
    'incomplete',
    'failed',
    'interrupted',
    'waiting_input',
    'attempt_stopping',
  ],
  finalizing: ['succeeded', 'incomplete', 'failed', 'cancel_requested', 'interrupted', 'waiting_input'],
  cancel_requested: ['canceled', 'interrupted'],
  waiting_input: ['resume_queued', 'cancel_requested', 'incomplete'],
  resume_queued: ['running', 'waiting_input', 'cancel_requested', 'failed'],
  handover_pending: ['queued', 'cancel_requested', 'incomplete'],
  attempt_stopping: ['resume_queued', 'waiting_input', 'cancel_requested'],
  succeeded: [],
  incomplete: [],
  failed: [],
  canceled: [],
  interrupted: [],
})

export function isTerminalWorkPhase(phase: unknown): boolean {
  return (TERMINAL_WORK_PHASES as readonly unknown[]).includes(phase)
}

export function canTransitionWorkPhase(from: string, to: string): boolean {
  const next: Readonly<Record<string, readonly string[]>> = WORK_PHASE_TRANSITIONS
  return Object.hasOwn(next, from) && next[from]!.includes(to)
}

/** Whether a revision of its contract may take an ended work up again. */
export function canReopenWorkPhase(phase: string): boolean {
  return phase === 'succeeded' || phase === 'incomplete'
}
