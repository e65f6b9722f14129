/*
 * Plays whole courses of the duties against a clock that the tests move themselves. The usual
 * round is to cause something, let look() notice it, queue the model's answers in held.answers and
 * let wake() run what is due; then the states, the open notices and the questions put to the model
 * are compared. The order matters: without look() a new failure has made no work yet, and wakes
 * and notices depend on how far pass() has moved the time. Each test gets a fresh set of duties,
 * so nothing carries over.
 */
import { readdirSync } from 'node:fs'
import { beforeEach, expect, test } from 'vitest'
import { humanWorkName } from './delegatedWork.ts'
import { wakesAssistant } from './duty.ts'
import { createTestDuties } from './testDuties.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
let it: ReturnType<typeof createTestDuties>
// Vitest runs the returned function after each test as its cleanup.
beforeEach(() => {
  it = createTestDuties()
  return () => it.end()
})

test('a routine that fails again is looked into once a day, and said to be well when the user knew', async () => {
  const sales = it.addRoutines('sales', ['周报'])
  sales.end('周报', 'failed')
  it.pass(1000)
  await it.look()
  it.held.answers = ['contact']
  expect(await it.wake()).toBe(1)
  expect(it.stateOf()).toEqual(['waiting_user'])

  it.pass(HOUR)
  sales.end('周报', 'failed')
  await it.look()
  it.pass(HOUR)
  await it.look()
  // The user was told an hour ago and it is the same trouble, so there is neither a second wake
  // nor a notice.
  expect([await it.wake(), it.notices()]).toEqual([0, []])

  sales.end('周报', 'success')
  await it.look()
  it.held.answers = ['contact']
  expect(await it.wake()).toBe(1)
  expect(it.held.asked.at(-1)).toEqual({
    trigger: expect.stringContaining('已经恢复'),
    session: expect.any(String),
  })

  // This one they don't know yet, and the assistant has looked into the routine today.
  it.pass(HOUR)
  sales.end('周报', 'failed')
  await it.look()
  // Just over the ten minutes after which a notice stands in for an assistant that hasn't spoken;
  // the playbook test below checks that limit with 9 and 10.
  it.pass(11 * MINUTE)
  await it.look()
  expect([await it.wake(), it.notices()]).toEqual([0, ['例行工作「周报」运行失败，还没有恢复']])
  // In an archived workspace nothing is kept from anybody.
  it.routines.releaseRunStore(sales.fullPath)
  await it.look()
  expect([await it.wake(), it.notices()]).toEqual([0, []])
  // Two questions in all: the first failure and the recovery. The later failure was left to the
  // notice.
  expect(it.held.asked).toHaveLength(2)
})

test('of many routines that fail at once, some are looked into later', async () => {
  const names = ['一', '二', '三', '四', '五', '六', '七']
  const sales = it.addRoutines('sales', names)
  for (const name of names) sales.end(name, 'failed')
  await it.look()
  // Seven fail and five get a wake at once; the other 7 - 5 = 2 share a single notice until their
  // turn comes an hour later.
  expect(it.works.listDueWakes(it.localEpoch, Date.now())).toHaveLength(5)
  expect(it.notices()).toEqual(['另有 2 个例行工作出现异常，还没有恢复'])
  it.held.answers = names.map(() => 'contact')
  await it.wake()
  it.pass(HOUR + 1000)
  await it.look()
  expect([await it.wake(), it.notices()]).toEqual([2, []])
})

function deliverPlaybook(): void {
  const type = 'kavro.playbook.definition.ready.v1'
  const event = { eventId: 'e-1', type, data: { playbookKey: 'finance' } } as never
  it.facts.keepFact({ event, key: 'k', dutyId: 'blueprint-maintenance', catalogId: 'c-1' }, it.localEpoch)
}

test('whoever has signed in and not come in yet is left in peace, but not for ever', async () => {
  deliverPlaybook()
  it.held.hasComeIn = false
  // Isn't used up by the first wake, which asks nobody, and so still serves the one after two
  // hours.
  it.held.answers = ['contact']
  await it.look()
  await it.wake()
  expect([it.held.asked, it.stateOf()]).toEqual([[], ['deferred_to_voyage']])
  it.pass(2 * HOUR)
  await it.wake()
  expect(it.stateOf()).toEqual(['waiting_user'])
})

test('whoever is still being welcomed hears of a playbook afterwards', async () => {
  deliverPlaybook()
  it.held.isWelcomed = false
  await it.look()
  // Twelve minutes are more than the ten that would open a notice, so this shows that the time of
  // the welcome doesn't count. Each round must have a wake due again after one minute.
  for (let minutes = 0; minutes < 12; minutes++) {
    expect(await it.wake()).toBe(1)
    it.pass(MINUTE)
    await it.look()
  }
  expect([it.held.asked, it.stateOf(), it.notices()]).toEqual([[], ['deferred_to_voyage'], []])

  // From now on the assistant has its time to tell it.
  it.held.isWelcomed = true
  // An error in place of an answer makes the run fail: the user stays untold and the ten minutes
  // run on.
  it.held.answers = [new Error('The model is away')]
  await it.wake()
  it.pass(9 * MINUTE)
  await it.look()
  expect(it.notices()).toEqual([])
  it.pass(MINUTE)
  await it.look()
  expect(it.notices()).toEqual(['公司下发了团队配置，还没有组建'])
  it.held.answers = ['contact']
  await it.wake()
  expect([it.stateOf(), it.notices()]).toEqual([['waiting_user'], []])
})

test('an assistant that would keep the user in the dark is asked less and less often', async () => {
  it.addRoutines('sales', ['周报']).end('周报', 'failed')
  await it.look()
  const waits: number[] = []
  for (let count = 0; count < 4; count++) {
    it.held.answers = ['silent']
    expect(await it.wake()).toBe(1)
    let minutes = 0
    // Moves the clock minute by minute until a wake is due again, which measures the pause after
    // each refusal.
    for (; it.works.listDueWakes(it.localEpoch, Date.now()).length === 0; minutes++) it.pass(MINUTE)
    waits.push(minutes)
  }
  // Silence isn't accepted for a failure the user must hear of: the question returns, but after
  // longer and longer pauses, while the notice tells them meanwhile.
  expect(waits).toEqual([1, 5, 20, 60])
  expect(it.notices()).toEqual(['例行工作「周报」运行失败，还没有恢复'])
  it.held.answers = ['contact']
  await it.wake()
  expect([it.notices(), it.stateOf()]).toEqual([[], ['waiting_user']])
})

test('what couldn’t be published is published without asking again', async () => {
  it.addRoutines('sales', ['周报']).end('周报', 'failed')
  await it.look()
  it.held.answers = ['contact']
  const publish = it.conversations.publishSession
  it.conversations.publishSession = () => {
    throw new Error('The disk is full')
  }
  await it.wake()
  // With the publishing undone the work mustn't count as told, or nothing would try again.
  expect(it.stateOf()).toEqual(['investigating'])
  it.conversations.publishSession = publish
  it.pass(2 * MINUTE)
  await it.wake()
  // One question in all: the second wake publishes the answer that was already given.
  expect([it.stateOf(), it.held.asked.length, it.held.pushed.length]).toEqual([['waiting_user'], 1, 1])
})

test('what was agreed is told at its time, once, and never silently', async () => {
  it.addRoutines('sales', ['周报']).end('周报', 'failed')
  await it.look()
  it.held.answers = ['contact']
  await it.wake()
  const work = it.works.listWorksToLookAt(it.localEpoch)[0]!
  const at = (minutes: number) => new Date(Date.now() + minutes * MINUTE).toISOString()
  const agree = (minutes: number) =>
    it.agreements.agreeFollowup(work, {
      at: at(minutes),
      timezone: 'Asia/Shanghai',
      allowedAction: 'remind',
      deadline: 60,
    })
  expect(() => agree(-1)).toThrow('约定时刻必须在未来')
  const first = agree(10)
  // Replaces the agreement before it, as a work has one pending at a time; firing the first one
  // below therefore gives false.
  const { id } = agree(20)
  expect(it.agreements.listPendingAgreements(it.localEpoch).map((each) => each.id)).toEqual([id])
  // The agreement is due after 20 minutes with a deadline of 60 seconds. At 61 seconds past it is
  // missed by one, which still brings a wake, so that the user hears it came too late.
  it.pass(20 * MINUTE + 61_000)
  const fire = (which: string) => it.agreements.fireAgreement(which, Date.now())
  expect([fire(first.id), fire(id), fire(id)]).toEqual([
    false,
    { status: 'missed', wakeId: expect.any(String) },
    false,
  ])
  it.held.answers = ['silent']
  await it.wake()
  expect(it.held.asked.at(-1)).toEqual({
    trigger: expect.stringContaining('已经过了'),
    session: work.conversationId,
  })
  // The model answered "silent", and yet a second message went out: what was agreed is told
  // regardless.
  expect(it.held.pushed).toHaveLength(2)

  // A follow-up can be closed only from the conversation that belongs to the work.
  expect(() => it.works.closeWorkFollowup(work, 'another')).toThrow('WORK_CONVERSATION_MISMATCH')
  it.works.closeWorkFollowup(work, work.conversationId!)
  it.pass(HOUR)
  await it.look()
  expect([await it.wake(), it.notices()]).toEqual([0, []])
})

test('the user hears of a mailbox that fails, and not of one that is well or gone', async () => {
  const box = (bindingId: string, status: string, errorCode: string | null = null) => {
    it.held.mailbox = { bindingId, address: `${bindingId}@example.com`, status, errorCode }
  }
  const musts = () => it.works.listWorksToLookAt(it.localEpoch).map(({ mustReason }) => mustReason)
  box('a', 'connected')
  await it.look()
  expect(musts()).toEqual([])
  box('a', 'error', 'AUTH-Failed')
  await it.look()
  // A second look at the same error must not add another work.
  await it.look()
  expect(musts()).toEqual(['needs_action'])
  const [work] = it.works.listWorksToLookAt(it.localEpoch)
  // The code arrives as "AUTH-Failed" and is kept in lower case with an underscore.
  expect(it.facts.readFacts(work!.inputEventIds)).toMatchObject([{ data: { errorCode: 'auth_failed' } }])
  it.pass(11 * MINUTE)
  await it.look()
  expect(it.notices()).toEqual(['本人邮箱（a@example.com），现在发不了信'])
  // Another one has taken its place.
  box('b', 'connected')
  await it.look()
  // The work about the first mailbox remains, but no longer has a reason to be told, which takes
  // its notice away.
  expect([musts(), it.notices()]).toEqual([[null], []])
})

function endDelegatedWork(phase: string) {
  const about = { dutyId: 'delegated-work-followup', subjectKind: 'delegated-work', subjectId: 'w1' }
  const data = { workId: 'w1', resultId: 'r1', phase, reason: null }
  const type = 'tembry.work.outcome.v1'
  return it.facts.recordLocalFact({ ...about, type, data, dedupeKey: 'r1', localEpoch: it.localEpoch })
}

test.each([
  ['failed', 'pending', '没有做成，结果还没有送到你面前'],
  ['succeeded', 'pending', null],
  ['succeeded', 'held_origin_unavailable', '已有结果，原来的会话已不可用，结果没能送回去'],
  ['canceled', 'held_origin_unavailable', null],
  ['incomplete', 'published', null],
])('a delegated work that has %s, with a report that is %s', async (phase, state, told) => {
  const { localEpoch } = it
  it.held.delegated = { w1: { localEpoch, phase, title: 'CW2-R04-月报', report: { state } } }
  // Both calls carry the dedupeKey "r1", so the second records nothing and gives null.
  expect([endDelegatedWork(phase), endDelegatedWork(phase)]).toEqual([expect.anything(), null])
  await it.look()
  it.pass(11 * MINUTE)
  await it.look()
  // This duty never wakes the assistant, hence 0 throughout. The notice says "月报" because the
  // reference "CW2-R04-" in front of the title is dropped.
  expect([await it.wake(), it.notices()]).toEqual([0, told ? [`委托出去的工作「月报」${told}`] : []])
})

test('works that can’t be read cost the user no other notice', async () => {
  endDelegatedWork('failed')
  // Throws as soon as a work is looked up, as an unreadable store would. The duty takes that for a
  // work it can't find, and the mailbox still gets its notice.
  it.held.delegated = new Proxy({}, { get: () => expect.fail('The works cannot be read') })
  it.held.mailbox = { bindingId: 'a', address: 'a@example.com', status: 'pending_auth', errorCode: null }
  await it.look()
  it.pass(11 * MINUTE)
  await it.look()
  expect(it.notices()).toEqual(['本人邮箱（a@example.com），还没有授权'])
})

// A reference goes only from the front, and only if it has a figure: "AI-Native" has none, and the
// date in the last title stands in the middle. "ABC-12" has nothing after it and stays whole.
test.each([
  ['CW1-20261022-R05-404 审核记录汇总：统计 2026-10-19', '审核记录汇总：统计 2026-10-19'],
  ['［T-12］整理周报', '整理周报'],
  ['ABC-12', 'ABC-12'],
  ['AI-Native 方案评审', 'AI-Native 方案评审'],
  ['整理 2026-10 报销单', '整理 2026-10 报销单'],
])('people call the work "%s" %s', (title, name) => expect(humanWorkName(title)).toBe(name))

test('every duty has its text, and every fact one duty', () => {
  const duties = it.duties.listDuties()
  const types = duties.flatMap(({ eventTypes }) => eventTypes)
  // A type listed by two duties would make the set smaller than the list.
  expect(new Set(types).size).toBe(types.length)
  // The path is relative, so the tests have to run from the root of the repository.
  const texts = readdirSync('docs/mivo/implementation')
  for (const duty of duties) {
    expect(texts).toContain(duty.promptFile)
    if (wakesAssistant(duty)) expect(duty.defaultPrompt).toBeTruthy()
  }
})
