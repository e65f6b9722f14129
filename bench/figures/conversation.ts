/*
 * Times the first text with a step beforehand that does nothing, so no process is prepared.
 */
import type { Figure } from '../figure.ts'
import { compareFirstTexts } from '../parts/firstTexts.ts'

export const conversation: Figure = {
  name: 'conversation',
  what: 'first text of a new conversation, no process waiting',
  unit: 'ms',
  goal: { atMost: 1.25 },
  measure: () => compareFirstTexts(async () => {}),
}
