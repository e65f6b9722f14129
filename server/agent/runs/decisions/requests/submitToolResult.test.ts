/*
 * Checks how a page's answer finds its card, by the card's id, the agent's own call id or the
 * decision id, and which answers are turned away. Each test starts a turn, keeps the promise
 * without awaiting it, waits until the card is open and only then answers. Awaiting the promise
 * first would block until the card's time ran out.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDecisions } from '../testDecisions.ts'

let it: ReturnType<typeof createTestDecisions>
beforeEach(() => {
  it = createTestDecisions()
})
afterEach(() => it.end())

const questions = [{ question: '哪个？', options: ['a'] }]
const expired = { code: 'INTERACTIVE_REQUEST_EXPIRED', recoverable: true }
const foreign = { code: 'DECISION_OWNERSHIP_MISMATCH', statusCode: 403 }

test('only the user of the turn answers its card, and may do so twice', async () => {
  const answered = it.startTurn().ask({ questions })
  const [card] = await it.showsCards(1)
  const id = card!.toolUseId
  // Each caller differs from the owner in one field only, so each field is shown to matter by
  // itself.
  for (const caller of [{ userId: 2 }, { projectName: 'other' }, { sessionId: 'elsewhere' }]) {
    await expect(it.answer(id, { answer: 'a' }, caller)).rejects.toMatchObject(foreign)
  }
  await it.answer(id, { answer: 'a' })
  expect(await answered).toEqual({ answer: { answer: 'a' } })
  // The card is gone by now. The same answer passes because its fingerprint equals the recorded
  // one, while 'b' counts as expired.
  await it.answer(id, { answer: 'a' })
  await expect(it.answer(id, { answer: 'b' })).rejects.toMatchObject(expired)
  // Ownership is checked before the fingerprint, so a stranger learns nothing even with the right
  // answer.
  await expect(it.answer(id, { answer: 'a' }, { userId: 2 })).rejects.toMatchObject(foreign)
})

test('a question is found by the call of its tool, but no permission by the id of another call', async () => {
  const turn = it.startTurn()
  const options = { signal: new AbortController().signal, requestId: 'r', toolUseID: 'toolu_push' }
  const push = turn.canUseTool('Bash', { command: 'git push' }, options)
  await it.showsCards(1)
  // Only a permission waits here, and the lookup by a raw call id considers questions alone.
  await expect(it.answer('toolu_late', { decision: 'allow_once' })).rejects.toMatchObject(expired)

  const answered = turn.ask({ questions })
  await it.showsCards(2)
  await it.answer('toolu_ask', { answer: 'a' })
  expect(await answered).toEqual({ answer: { answer: 'a' } })
  // This question stays open to the end of the test, so its possible rejection is caught.
  turn.ask({ questions }).catch(() => {})
  await it.showsCards(2)
  // The id was tied to the first question when that was answered. It must not reach the second,
  // though that is now the only one waiting.
  await expect(it.answer('toolu_ask', { answer: 'b' })).rejects.toMatchObject(expired)

  const decisionId = 'permission:toolu_push'
  // The decision id takes precedence over the tool call id, which matches nothing here.
  await it.answer('anything', { decision: 'deny' }, { decisionId })
  expect(await push).toMatchObject({ behavior: 'deny' })
})

test('the time runs from when the question has reached its user', async () => {
  const interactionPolicy = { decisionTimeouts: { question: 100 } }
  const answered = it.startTurn({ interactionPolicy }).ask({ questions })
  const [card] = await it.showsCards(1)
  const name = { conversationId: 'talk', decisionId: card!.id }
  it.progress.holdDecisionClock(name)
  // 150 ms exceed the limit of 100 ms, yet the card must still be open because its clock is held.
  await wait(150)
  await it.showsCards(1)
  it.progress.startDecisionClock(name)
  expect(await answered).toEqual({ answer: { declined: true, reason: 'timeout' } })
})

test('a page that cannot show cards gets none, and the agent goes on without an answer', async () => {
  const turn = it.startTurn({}, { taskProgress: true, decisionProjection: false })
  expect(await turn.ask({ questions })).toEqual({ answer: { declined: true, reason: 'request_unavailable' } })
  const options = { signal: new AbortController().signal, requestId: 'r' }
  expect(await turn.elicitation({ serverName: 'crm', message: '好吗？' }, options)).toEqual({
    action: 'decline',
  })
  const call = turn.canUseTool('Bash', { command: 'git push' }, { ...options, toolUseID: 't' })
  expect(await call).toMatchObject({ behavior: 'deny', message: expect.stringContaining('没有页面') })
})
