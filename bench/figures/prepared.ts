/*
 * Times the first text when a process has been prepared before the conversation begins; at a bare
 * 800 ms it may take 400.
 */
import type { Figure } from '../figure.ts'
import { compareFirstTexts } from '../parts/firstTexts.ts'

export const prepared: Figure = {
  name: 'prepared',
  what: 'first text of a new conversation with a prepared process',
  unit: 'ms',
  goal: { atMost: 0.5 },
  measure: () => compareFirstTexts((talks) => talks.prepareProcess()),
}
