/*
 * Tests the progress sentences from the cleaning of a model's answer to the storing and telling of
 * the result, against a test endpoint that gives prepared answers. `turnEnds` schedules a turn;
 * the work goes on after it returns, so the tests poll `told`, `stored`, the requests or the log.
 * Time is real here, with a short window between calls.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestModels, type TestModels } from '../../host/models/testModels.ts'
import { createTitles, type Titles } from './index.ts'
import {
  cleanGeneratedProgressSentence,
  type ProgressRequest,
  type ProgressUpdate,
} from './progressWriter.ts'

// A label, a list mark, wrapping quotes and the final stop are taken off, while a colon inside the
// sentence stays. What can't be mended so gives null: two sentences, a path, an emoji, two
// characters or 81.
it.each([
  ['当前进展：已完成季度报表的初稿。', '已完成季度报表的初稿'],
  ['- “初稿写完了，等你确认数字：共三处”', '初稿写完了，等你确认数字：共三处'],
  ['Draft finished, waiting for your numbers.', 'Draft finished, waiting for your numbers'],
  ...[
    ...[
      '初稿已完成。等你确认。',
      '写好了 docs/plan.md',
      '已改好「报表」',
      '初稿已完成\n等你确认',
      '初稿已完成 🎉',
    ],
    ...['{已完成初稿}', '完成', '字'.repeat(81), '', null],
  ].map((text) => [text, null]),
])('takes %j as the sentence %j', (answer, sentence) => {
  expect(cleanGeneratedProgressSentence(answer)).toBe(sentence)
})

const WINDOW_MS = 400
let test: TestModels
let titles: Titles
let stored: ProgressUpdate[]
let told: object[]
beforeEach(async () => {
  test = await createTestModels()
  titles = createTitles(test.env, { models: test.models }, { debounceMs: WINDOW_MS })
  stored = []
  told = []
})
afterEach(() => test.end())

const answerOf = (progress: string, title: string | null = null) => JSON.stringify({ progress, title })

function turnEnds(words: string, request: Partial<ProgressRequest> = {}): boolean {
  // True only when the call begins at once; a turn that has to wait gives false, though it may
  // still be written about.
  return titles.scheduleSessionProgressGeneration({
    projectName: 'w',
    sessionId: 's1',
    isFirstTurn: false,
    env: test.provider,
    userMessage: '继续',
    assistantSummary: words,
    async persist(update) {
      // Leaves a trace even when the title is null, so `stored` counts the sentences and `told`
      // only what was passed on afterwards.
      stored.push(update)
      return { titleApplied: update.title !== null }
    },
    onUpdated: (update) => told.push(update),
    ...request,
  })
}

it('writes one sentence for the last of several turns', async () => {
  const first = answerOf('第一步已完成')
  // The same answer twice, because the first calls of the two sessions run side by side and either
  // may come first.
  test.endpoint.say(first, first, answerOf('第三步已完成', '季度报表合并'))
  // The first begins at once, the second waits, and the third takes its place.
  expect(['第一轮', '第二轮', '第三轮'].map((words) => turnEnds(words))).toEqual([true, false, false])
  // Another session has a window of its own. Its `persist` gives false, so `told` gets no entry
  // for it.
  expect(turnEnds('别的会话', { sessionId: 's2', persist: async () => false })).toBe(true)
  await expect
    .poll(() => told)
    .toMatchObject([
      { progressSentence: '第一步已完成' },
      { progressSentence: '第三步已完成', title: '季度报表合并', titleApplied: true },
    ])
  // The second turn must be missing here. Sorted, since the order of the two sessions is open.
  const said = test.endpoint.requests.map((request) => /<assistant>(.*)<\/assistant>/.exec(request.said)?.[1])
  expect(said.sort()).toEqual(['别的会话', '第一轮', '第三轮'].sort())
})

it('follows at once when the call took longer than the window', async () => {
  // The answer takes 800 ms and the window is 400 ms, so the second call is due as soon as the
  // first is done, with one sentence stored by then.
  test.endpoint.say({ text: answerOf('第一步已完成'), delayMs: 2 * WINDOW_MS })
  turnEnds('第一轮')
  turnEnds('第二轮')
  await expect.poll(() => test.endpoint.requests.length).toBe(2)
  expect(stored).toHaveLength(1)
})

it('leaves the title of the first turn to others', async () => {
  // The model offers a title all the same; it has to be dropped before storing.
  test.endpoint.say(answerOf('第一步已完成', '季度报表合并'))
  turnEnds('第一轮', { isFirstTurn: true })
  await expect.poll(() => stored).toMatchObject([{ title: null }])
})

it.each([
  ['unparsable_output', '把三个季度的报表都合并好了，一共三处需要确认'],
  ['invalid_progress', answerOf('看 /etc/passwd')],
  ['http-500', { error: { status: 500 } }],
])('keeps the sentence before after "%s", and what was said out of the log', async (reason, answer) => {
  test.endpoint.say(answer)
  turnEnds('把三个季度的报表都合并好了，一共三处需要确认')
  await expect.poll(() => test.env.logged.join('\n')).toContain(`reason: '${reason}'`)
  expect(stored).toEqual([])
  // In the first case the answer repeats the words of the turn, so neither the prompt nor the
  // answer may show up in the log.
  expect(test.env.logged.join('\n')).not.toContain('三个季度的报表')
})

it('tells nobody of a sentence that could not be stored', async () => {
  test.endpoint.say(answerOf('第一步已完成'))
  turnEnds('第一轮', { persist: () => Promise.reject(new Error('disk full')) })
  await expect.poll(() => test.env.logged.join('\n')).toMatch(/\[SessionProgress\] 生成失败.*disk full/)
  expect(told).toEqual([])
})

it('can be switched off for a run and for the server', () => {
  // This `env` takes the place of the provider's for the one run; the variable below holds for the
  // whole server.
  expect(turnEnds('第一轮', { env: { SESSION_PROGRESS_DISABLED: '1' } })).toBe(false)
  test.env.variables.SESSION_PROGRESS_DISABLED = 'true'
  expect(turnEnds('第一轮')).toBe(false)
  test.env.variables.SESSION_PROGRESS_DISABLED = 'false'
  expect(turnEnds(' ')).toBe(false)
})

it('is for turns that the assistant has answered to the end', () => {
  const good = { resultMessage: { subtype: 'success' as const, is_error: false }, aborted: false }
  const isEligible = (turn: object) =>
    titles.isSessionProgressEligibleTerminal({ ...good, assistantSummary: '好', ...turn })
  // The subtype alone doesn't decide: a "success" with `is_error` counts as failed.
  const failed = { subtype: 'success' as const, is_error: true }
  expect(
    [{}, { aborted: true }, { assistantSummary: ' ' }, { resultMessage: failed }].map(isEligible),
  ).toEqual([...[true, false, false, false]])
  const isNamed = (turn: object) =>
    titles.isSessionTitleEligibleTerminal({ ...good, resumeMode: 'new', ...turn })
  // Unlike a progress sentence, a name may be given to a new conversation that was stopped before
  // any result.
  expect(
    [
      {},
      { aborted: true, resultMessage: null },
      { resultMessage: failed },
      { resumeMode: 'resume_by_id' },
    ].map(isNamed),
  ).toEqual([true, true, false, false])
})
