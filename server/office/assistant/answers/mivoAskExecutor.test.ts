/*
 * Tests the executor of quick answers from its input to its last event, with rooms and model
 * replaced by fakes. The helper `ask` runs `prepare` and `run` as one turn and returns the prompt,
 * the streamed text and the closing event; a test changes only the part of the scene it is about.
 * Streamed and stored text are compared where the executor rewrites what the model says, since the
 * user sees both.
 */
import { expect, test, vi } from 'vitest'
import type { RoomEvent } from '../../../agent/rooms/answers/participantExecutor.ts'
import { createClosing } from '../../../base/closing.ts'
import type { LightChatRequest, LightChatResult } from '../../../host/models/lightChatStream.ts'
import type { RoomWorkFacts } from '../../work/takeover/roomWorkFacts.ts'
import type { Question } from './attachedFacts.ts'
import { type AskCompany, createMivoAskExecutor } from './mivoAskExecutor.ts'

const log = { info: () => {}, warn: () => {}, error: () => {} }
const env = { log, closing: createClosing(log) }
/**
 * A source that never settles, so that only the timeout can end the wait for it.
 */
const never = () => new Promise<never>(() => {})
/**
 * Has text but, by default, no work that it is about. The test of `org_facts` rests on this
 * difference.
 */
const work = (snapshot: object = {}, brake: object | null = null) =>
  ({
    text: '【工作事实】',
    activeTakeover: null,
    brake,
    snapshot: { available: true, hostingAvailable: true, handedOutWorks: [], ...snapshot },
  }) as unknown as RoomWorkFacts

interface Scene {
  /** What the model says, piece by piece. */
  says?: string[]
  /**
   * Laid over the model's result after the pieces were streamed, so a failed answer can still have
   * said something.
   */
  ends?: Partial<LightChatResult>
  company?: Partial<AskCompany>
  room?: object
  question?: Partial<Question>
}

/** Asks "在吗？" beside a conversation of one message, and tells what the model and the room were given. */
async function ask({ says = ['在。'], ends = {}, company, room, question = {} }: Scene) {
  const calls: LightChatRequest[] = []
  const events: RoomEvent[] = []
  const needs = {
    rooms: {
      // Begins with an answer on purpose: the executor then has to put a user's message before it.
      getRecentRoomContext: async () => [{ role: 'assistant' as const, content: '[小王] 做完了' }],
      readRoomFileRefs: async (folder: string, refs: readonly unknown[]) => `${folder}: ${refs}`,
      sessionRoomConfig: { ROOM_QUICK_EFFORT: 'medium', ROOM_DEEP_EFFORT: 'high' } as never,
    },
    models: {
      async runLightChatStream(request: LightChatRequest): Promise<LightChatResult> {
        calls.push(request)
        // The pieces are streamed one at a time before the result returns, which lets a test cut a
        // marker in two.
        for (const piece of says) request.onDelta?.(piece)
        // `service_tier` is here to be left out: the first test expects exact usage without it,
        // and the 2 of `firstTokenMs` as `first_token_latency_ms`.
        return {
          ok: true,
          text: says.join(''),
          reasoningContent: '想过',
          model: 'm',
          stopReason: 'end_turn',
          usage: { input_tokens: 3, service_tier: 'x' },
          latencyMs: 5,
          firstTokenMs: 2,
          degraded: null,
          ...ends,
        }
      },
    },
  }
  const executor = createMivoAskExecutor(env, needs, company)
  const asked = {
    room: {
      userId: '1',
      conversationId: 'talk',
      workspaceId: 'sales',
      projectPath: '/sales',
      origin: null,
      ...room,
    },
    inbound: { messageId: 'q', seq: 3, text: '在吗？', fileRefs: [] },
    replyMessageId: 'a',
    context: { user: { id: 1 } },
    catchup: '',
    deepThinking: false,
    signal: new AbortController().signal,
    emit: (event: RoomEvent) => events.push(event),
    ...question,
  } as unknown as Question
  // `run` is given what `prepare` returned, so the two are tested together.
  await executor.run({ ...asked, prepared: await executor.prepare(asked) })
  // What the user saw while the answer was being written, without the closing event.
  const shown = events.flatMap(({ type, text }) => (type === 'room-message-delta' ? [text] : [])).join('')
  // The last event has to be the closing one, whether the answer was completed or failed.
  const end = events.at(-1)! as RoomEvent & { text: string; usage: Record<string, unknown> }
  const { system, messages } = calls[0]!
  return { call: calls[0]!, system, asked: String(messages.at(-1)!.content), messages, shown, end }
}

/**
 * The blanks around the organisation's facts check that they are trimmed, and the emoji checks how
 * characters are counted.
 */
const everything: Partial<AskCompany> = {
  orgFacts: async () => ' 【组织记录】\n',
  workFacts: async () => work(),
  memoryFacts: async () => ({ text: '【记忆】', uris: ['u'], outcome: 'hit', items: 1, ms: 4 }),
  standingFacts: async () => ({ instructions: '【吩咐】😀', told: '【说过】' }),
}

test('the question goes to the model of who asks, after the conversation and what it quotes', async () => {
  const inbound = { messageId: 'q', seq: 3, text: '在吗？', fileRefs: ['a.md'] }
  const answer = await ask({
    says: ['在', '。'],
    question: { inbound, catchup: '［背景］', deepThinking: true },
  })
  // Deep thinking picks the scene's `high`; the quick setting would have given `medium`.
  expect(answer.call).toMatchObject({ effort: 'high', user: { id: 1 } })
  // The `s` flag lets the pattern run across lines, from the persona's heading to the date that
  // must end the text.
  expect(answer.system).toMatch(/## 声音.*\n日期：\d{4}年\d+月\d+日星期.$/s)
  const [first, ...rest] = answer.messages
  // Not every service takes a conversation that begins with an answer.
  expect(first!.role).toBe('user')
  // Files and catch-up share one message with a blank line between them. The question stands alone
  // and last, as this scene attaches no facts.
  expect(rest.map(({ content }) => content)).toEqual([
    '[小王] 做完了',
    expect.stringMatching(/资料.*\/sales: a\.md\n\n［背景］$/s),
    '在吗？',
  ])
  // Compared with `toEqual`, so that a usage field too many fails the test as well.
  expect(answer.end).toEqual({
    type: 'room-message-complete',
    text: '在。',
    reasoningContent: '想过',
    model: 'm',
    latencyMs: 5,
    personaVersion: expect.any(String),
    usage: { input_tokens: 3, first_token_latency_ms: 2, retrieved: false },
  })
})

test('facts follow the question in a fixed order, and the answer tells on what it rests', async () => {
  const recordInjections = vi.fn()
  const plain = await ask({})
  const { asked, system, end } = await ask({ company: { ...everything, recordInjections } })
  // Instructions come first and what the user was told last, with memory, records and work between
  // them, whichever source answers first.
  expect(asked).toBe('在吗？\n\n【吩咐】😀\n\n【记忆】\n\n【组织记录】\n\n【工作事实】\n\n【说过】')
  // Facts must leave the system text untouched, or the model's service couldn't reuse it from one
  // question to the next.
  expect(system).toBe(plain.system)
  // 「【吩咐】😀」 counts as 5, four characters and one emoji; `length` would say 6, since an emoji takes
  // two units in a JavaScript string.
  expect(end.usage).toMatchObject({
    org_facts: true,
    memory: { outcome: 'hit', items: 1, ms: 4 },
    standing: { instructions_chars: 5, told_chars: 4 },
  })
  const place = { conversationId: 'talk', workspaceId: 'sales', source: 'ask' }
  expect(recordInjections).toHaveBeenCalledWith(['u'], place)

  // The text of the work facts is the same in both cases. Only the bound work in the snapshot
  // makes the answer count as resting on facts.
  const onlyWork = async (snapshot: object) =>
    (await ask({ company: { workFacts: async () => work(snapshot) } })).end.usage.org_facts
  expect(await onlyWork({ handedOutWorks: [] })).toBeUndefined()
  expect(await onlyWork({ boundWork: { title: '周报', displayLabel: '进行中' } })).toBe(true)
})

test('nobody waits for facts that are slow, and none that fail stop the answer', async () => {
  // Throws at once instead of returning a rejected promise, so a source that isn't async must be
  // caught too.
  const fails = () => {
    throw new Error('broken')
  }
  const slow = { orgFacts: never, workFacts: never, standingFacts: never, memoryFacts: never }
  // The reported 30 is the memory's limit, not a measured time. The other three sources share the
  // limit of 10.
  const late = await ask({ company: { ...slow, orgFactsTimeoutMs: 10, memoryTimeoutMs: 30 } })
  expect(late.asked).toBe('在吗？')
  expect(late.end.usage).toMatchObject({ memory: { outcome: 'timeout', items: 0, ms: 30 } })
  const broken = await ask({
    company: { orgFacts: fails, workFacts: fails, standingFacts: fails, memoryFacts: fails },
  })
  expect(broken.asked).toBe('在吗？')
  expect(broken.end).toMatchObject({ text: '在。', usage: { memory: { outcome: 'error', ms: 0 } } })
  // All sources are present, but with an empty `userId` the memory isn't asked at all.
  const nobodys = await ask({ company: everything, room: { userId: '' } })
  expect(nobodys.asked).not.toContain('记忆')
})

/**
 * A new mock for each test, so that calls don't add up between them.
 */
const opens = () => vi.fn(async () => ({ ok: true }))

test('a job is taken over once the answer that says so is stored, and the marker is never shown', async () => {
  const openFromMouth = opens()
  const company = { workFacts: async () => work(), takeover: { openFromMouth } }
  // The marker is split between the first two pieces. Had the first been passed on as it came,
  // `[[接` would appear in `shown`.
  const { shown, end } = await ask({ says: ['[[接', '活:跟进]]\n好，', '我来。'], company })
  expect([shown, end.text]).toEqual(['好，我来。', '好，我来。'])
  // The receipt is the reply's own id, `a`, and not that of the question.
  expect(openFromMouth).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ kind: 'follow', receiptMessageId: 'a' }),
  )
  // A marker without words still has to tell the user something, so a stock sentence stands in and
  // the answer counts as complete.
  const silent = await ask({ says: ['[[接活:跟进]]'], company })
  expect(silent.end).toMatchObject({ type: 'room-message-complete', text: '好，这件事我来跟进。' })
})

// In the first two rows the model's promise is replaced as a whole. In the third only the marker
// goes and its words stay.
test.each([
  ['nobody takes jobs over', '跟进', {}, '这里暂时接不了这件事，可以到 Oza 那里说。'],
  [
    'there is nothing to revise',
    '修订',
    { workFacts: async () => work() },
    '这个会话没有在跟、或刚交付还能改的工作。',
  ],
  ['the marker means nothing here', '交代', { workFacts: async () => work() }, '好，我来。'],
])('where %s, nothing is promised', async (_, word, company: Partial<AskCompany>, text) => {
  const openFromMouth = opens()
  // The row without work facts also gets no takeover, which makes it the case where nobody can
  // take a job.
  const takeover = company.workFacts ? { openFromMouth } : null
  const { shown, end } = await ask({
    says: [`[[接活:${word}]]\n好，`, '我来。'],
    company: { ...company, takeover },
  })
  expect([shown, end.text]).toEqual([text, text])
  expect(end.usage).not.toHaveProperty('reroute')
  expect(openFromMouth).not.toHaveBeenCalled()
})

// Without words of its own the model's marker becomes a stock sentence; otherwise its words stay
// as they are.
test.each([
  [['[[接活:交代]]'], '好，这件事我去办。'],
  [['[[接活:跟进]]\n', '我去查。'], '我去查。'],
])('on a companion device %j is passed on as a task', async (says, text) => {
  const openFromMouth = opens()
  const company = { workFacts: async () => work(), takeover: { openFromMouth } }
  // The takeover is available here too, yet must not be called: the job shows up only as `reroute`
  // in the usage.
  const answer = await ask({ says, company, room: { origin: { kind: 'companion' } } })
  expect(answer.system).toContain('随身设备')
  expect(answer.end).toMatchObject({ text, usage: { reroute: 'task' } })
  expect(openFromMouth).not.toHaveBeenCalled()
})

// The first row keeps the half answer and adds the notice after a blank line. Where nothing was
// said, the notice stands alone, and an unknown reason gets the general one.
test.each([
  ['max-tokens', ['说到一半'], /^说到一半\n\n.*生成长度上限/],
  ['first-token-timeout', [], /^模型超时/],
  ['http-401', [], /^AI 服务认证失败。请在设置里检查/],
  ['something new', [], /^这次没能答完/],
])('an answer that ends with %s keeps its words and says why', async (reason, says, text) => {
  const { end } = await ask({ says, ends: { ok: false, degraded: { reason } } })
  expect(end).toMatchObject({ type: 'room-message-error', reason, reasoningContent: '想过' })
  expect(end.text).toMatch(text)
})

test.each(['http-401', 'no-credentials', 'network-error'])(
  'a member whose answer ends with %s is sent to the administrator',
  async (reason) => {
    // This `auth_mode` is what makes the user a member; the other scenes leave it out.
    const question = { context: { user: { id: 1, auth_mode: 'kavro-cloud' } } } as Partial<Question>
    const { end } = await ask({ says: [], ends: { ok: false, degraded: { reason } }, question })
    expect(end.text).toMatch(/联系管理员。$/)
    // Members can't change the provider, so the notice mustn't point them to the settings.
    expect(end.text).not.toContain('设置')
  },
)

test('what has become of an order is told even when the model says nothing', async () => {
  // The second argument is the brake. Its note comes first, before the notice of the failure, as
  // the order was carried out although the model failed.
  const company = { workFacts: async () => work({}, { note: '已停止。' }) }
  const { end } = await ask({ says: [], ends: { ok: false, degraded: { reason: 'http-401' } }, company })
  expect(end.text).toMatch(/^已停止。\n\nAI 服务认证失败/)
})

test('an answer of which nothing is left to show is a failed one', async () => {
  // The model reports success, but its only piece is a name in brackets, which is removed. What
  // counts is the text that remains.
  const { end } = await ask({ says: ['[Oza]'] })
  expect(end).toMatchObject({ type: 'room-message-error', reason: 'empty-response' })
})

test('without the persona the conversation can’t be answered in', async () => {
  // With empty roots and a folder that doesn't exist there is no persona to read. `prepare` has to
  // return the reason as a value and not reject.
  const executor = createMivoAskExecutor(env, { rooms: {} } as never, {
    resources: { resourceRoot: '', cwd: '', sourceRoot: '/nowhere' },
  })
  const asked = { room: {}, inbound: { text: '' } } as Question
  expect(await executor.prepare(asked)).toEqual({ ok: false, reason: 'context-unavailable' })
})
