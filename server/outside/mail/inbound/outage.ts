import { setTimeout as pause } from 'node:timers/promises'
import { codeOf } from '../../../base/errors.ts'
import { getRetryableUpstreamFailure } from '../../../office/routines/execution/runSdkAttempt.ts'

const MINUTE_MS = 60_000
/** After each failure in a row; the last one repeats. */
const PAUSES_MS = [1, 5, 15, 30].map((minutes) => minutes * MINUTE_MS)
/** Then the sender hears that nothing comes of it. */
const PATIENCE_MS = 24 * 60 * MINUTE_MS

/** The organisation doesn't know its member just now; often only a sign-in has run out. No matter of the sender's. */
export const isMemberAway = (error: unknown): boolean =>
  ['ROUTINE_BOUND_USER_REFUSED', 'ROUTINE_BOUND_USER_UNAVAILABLE'].includes(codeOf(error) ?? '')

/** Whether a mail that has failed so may be answered later. */
export const isPassing = (error: unknown): boolean =>
  isMemberAway(error) || getRetryableUpstreamFailure(error) !== null

/** While the AI service answers nobody, all mails wait together, and ask again after pauses that grow. */
export function createOutage() {
  let failures = 0
  let asksAgainAt = 0
  let answers = 0
  /** How many others had been answered when a mail failed. */
  const answersAtFailure = new Map<string, number>()

  const timeLeft = () => asksAgainAt - performance.now()

  return {
    isOn: (): boolean => timeLeft() > 0,

    /** Also when the server stops. */
    async isOver(signal: AbortSignal): Promise<void> {
      while (timeLeft() > 0 && !signal.aborted) {
        await pause(timeLeft(), undefined, { signal, ref: false }).catch(() => {})
      }
    },

    noteAnswer(mailId: string): void {
      answers++
      failures = 0
      asksAgainAt = 0
      answersAtFailure.delete(mailId)
    },

    /** Whether a mail that has failed is worth another try: not when others were answered since its last one. */
    mayWait(mailId: string, arrivedAt: string): boolean {
      const isItsOwnFault = answers > (answersAtFailure.get(mailId) ?? answers)
      const isOld = Date.now() - Date.parse(arrivedAt) > PATIENCE_MS
      // After a night the first failures may only mean that this machine has no line yet.
      if (isItsOwnFault || (isOld && failures >= PAUSES_MS.length)) {
        answersAtFailure.delete(mailId)
        return false
      }
      answersAtFailure.set(mailId, answers)
      // Those that have failed together count once.
      if (timeLeft() <= 0) {
        asksAgainAt = performance.now() + PAUSES_MS[Math.min(failures, PAUSES_MS.length - 1)]!
        failures++
      }
      return true
    },
  }
}
