/*
 * Checks that the notice is cut only when `retrieved` is exactly false and nothing follows the
 * notice in the text.
 */
import { expect, test } from 'vitest'
import { roomAnswerText, UNSEARCHED_NOTICE } from './roomAnswerText.ts'

test('only an answer known to be unsearched loses the notice from its end', () => {
  const stored = `是的。\n\n${UNSEARCHED_NOTICE}`
  expect(roomAnswerText(stored, false)).toBe('是的。')
  expect(roomAnswerText(stored, null)).toBe(stored)
  expect(roomAnswerText(`${stored}\n补充`, false)).toBe(`${stored}\n补充`)
  expect(roomAnswerText(undefined, false)).toBe('')
})
