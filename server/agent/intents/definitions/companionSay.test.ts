/*
 * Checks which route a sentence from the companion device takes, given scripted verdicts, a
 * disabled judge or one that fails. Each set of intents is made through `create`, which remembers
 * how to end it after the test.
 */
import { afterEach, expect, test } from 'vitest'
import { createTestIntents, verdict } from '../testIntents.ts'

const opened: (() => Promise<void>)[] = []
// Taking the entries out with splice leaves the list empty, so no later test ends them again.
afterEach(async () => {
  for (const end of opened.splice(0)) await end()
})

function create(options: Parameters<typeof createTestIntents>[0]) {
  const test = createTestIntents(options)
  opened.push(test.end)
  return test
}

const text = '帮我把上个月的报表做了'
const delegate = { key: 'companion-delegate', matched: true, quote: '把上个月的报表做了' }
const note = { key: 'companion-note', matched: true, quote: '帮我把上个月' }

// Delegating wins when both match. In the third row the quote does not occur in the sentence, so
// the match does not count and the route is answer.
test.each([
  ['task', [delegate, note]],
  ['note', [{ ...delegate, matched: false }, note]],
  ['answer', [{ ...delegate, quote: '安排人去做报表' }]],
  ['answer', []],
])('becomes a %s', async (route, decisions) => {
  const { intents, asked } = create({ answer: verdict(...decisions) })
  const user = { id: 1 }
  expect(await intents.judgeCompanionSay({ text: ` ${text} ` }, { user, timeoutMs: 900 })).toEqual({
    route,
    ok: true,
  })
  expect(asked).toEqual([expect.objectContaining({ scope: 'companion-say', user, timeoutMs: 900 })])
})

test('is answered when nobody can tell', async () => {
  // Blank text is answered before any judge is needed, so it is ok even with the judge disabled.
  const { intents, asked } = create({ variables: { INTENT_JUDGE_BACKEND: 'disabled' } })
  expect(await intents.judgeCompanionSay({ text: '  ' })).toEqual({ route: 'answer', ok: true })
  expect(await intents.judgeCompanionSay({ text })).toEqual({
    route: 'answer',
    ok: false,
    reason: 'disabled',
  })
  expect(asked).toEqual([])
  const judge = { judge: () => Promise.reject(new Error('gone')) }
  expect(await intents.judgeCompanionSay({ text }, { judge })).toEqual({
    route: 'answer',
    ok: false,
    reason: 'gone',
  })
})
