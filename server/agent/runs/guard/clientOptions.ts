import type { RunPayload } from '../request/runRequest.ts'

/** Whoever sent them: a client may put anything into its options. */
export type GivenOptions = Readonly<Record<string, unknown>>

/** Options as the guard leaves them: only what they say about the place and the session has been checked. */
export interface CommandOptions extends RunPayload {
  cwd?: string
  projectPath?: string
  sessionId?: string | null
  projectDisplayName?: string | null
  dutyToolScope?: unknown
}

/** For the log: where the options came from. */
export interface OptionsSource {
  source?: string
  userId?: string | number | null | undefined
}

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
