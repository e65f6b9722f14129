import { afterEach, beforeEach, expect, test } from 'vitest'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { roomBrakeIntent } from '../../../office/work/words/userIntent.ts'
import { type CompanionStore, createCompanionStore, type InboundRow, type ItemRow } from '../store/index.ts'
import { createRouting, type RoutingParts } from './routing.ts'
import type { SayOwner } from './sayOwner.ts'
import type { SaidResult } from './sayStates.ts'

let env: TestEnvironment
let store: CompanionStore
/** Who was asked, and for what. */
let asked: string[]

// A new store and an empty list for each test, since items left over would change what a stop word
// matches.
beforeEach(() => {
  env = createTestEnvironment()
  store = createCompanionStore(env)
  asked = []
})
afterEach(() => env.end())

const place = { projectName: 'mivo', sessionId: 's-1' }

/**
 * Whatever is given replaces the part of the same name as a whole, because it is spread last.
 */
function open(given: Partial<RoutingParts> = {}) {
  const owner = { userId: '1', user: { username: '安娜' } } as SayOwner
  return createRouting(env.log, {
    store,
    owners: {
      find: async () => owner,
      mivoProject: async () => ({ name: 'mivo', path: '/mivo' }),
      aiUnavailable: () => null,
    },
    conversation: {
      ensure: async () => place,
      adopt: async () => {},
      clear: () => true,
      locate: () => place,
    },
    room: {
      async ask(_, { text, requestId }) {
        asked.push(`room ${requestId} ${text}`)
        // Words with 帮我 make the quick answer call itself a task, which sends them on to a full
        // turn.
        return { messageId: 'm-1', text: '可以。', isTask: text.includes('帮我') }
      },
      readAnswer: () => null,
      writeTrace: (_, __, { reply }) => void asked.push(`trace ${reply.replace('\n', ' ')}`),
    },
    uploads: { resolve: () => [] },
    async runTurn({ command, clientRequestId }) {
      // Only the first blank line is turned into a space, enough to keep the words and the work
      // they are about on one line.
      asked.push(`turn ${clientRequestId} ${command.replace('\n\n', ' ')}`)
      return { text: '做好了。', runId: 'r-1' }
    },
    async judge({ text }) {
      asked.push('judge')
      // Words with 报表 are judged a task, and all others a question.
      return { route: text?.includes('报表') ? 'task' : 'answer', ok: true }
    },
    judgeTimeoutMs: 1,
    findWork: () => null,
    findStarter: () => null,
    brakeIntent: roomBrakeIntent,
    brake: async (_, itemId, action) => ({ ok: true, line: `${action} ${itemId}` }),
    addNote: ({ text }) => asked.push(`note ${text}`),
    onNotesChanged() {},
    // Notes the time and returns at once, so the retry loops run through without any real waiting.
    wait: async (ms) => asked.push(`waits ${ms}`),
    ...given,
  })
}

/**
 * A row on its first attempt, unless more says otherwise. An item id becomes the context, as if
 * its owner were looking at that item.
 */
const said = (text: string, itemId?: string, more: Partial<InboundRow> = {}): InboundRow => ({
  inbound_id: 'in_1',
  request_id: 'request-1',
  body_id: 'bdy_1',
  owner_user_id: '1',
  fingerprint: '',
  payload: JSON.stringify({ text, attachments: [], voice: null, context: itemId ? { itemId } : null }),
  parent_inbound_id: null,
  attempt: 0,
  state: 'judging',
  route: null,
  result: null,
  received_at: '',
  settled_at: null,
  ...more,
})

/**
 * The signal never aborts here, and what is told or noted on the way is dropped.
 */
const progress = { signal: new AbortController().signal, tell() {}, note: (_: SaidResult) => {} }

function addItem(itemId: string, brakes: string[] = []): void {
  insertRow<ItemRow>(store.prepare, 'tp_items', {
    item_id: itemId,
    kind: itemId.split(':')[0]!,
    owner_user_id: '1',
    source_ref: '{}',
    source_version: 'v',
    title: '周报',
    phase: 'doing',
    attention: 'none',
    brakes: JSON.stringify(brakes),
    opened_at: '',
    seq: 1,
    updated_at: '',
  })
}

test.each([
  ['能报销吗', undefined, 'answer', ['judge', 'room say:in_1:0 能报销吗']],
  ['做一张报表', undefined, 'answer', ['judge', 'turn say:in_1 做一张报表']],
  // The quick answer found that it is more than a question.
  ['帮我订票', undefined, 'answer', ['judge', 'room say:in_1:0 帮我订票', 'turn say:in_1 帮我订票']],
  ['提醒我买票', undefined, 'note', ['note 提醒我买票', 'trace 记下了。 你回到电脑时我第一个说。']],
  ['提醒我什么？', 'answer:in_0', 'answer', ['room say:in_1:0 提醒我什么？']],
  ['快一点', 'work:1', 'task', ['turn say:in_1 快一点 这句话是针对工作「周报」（1）说的。']],
  ['停下', undefined, 'task', []],
])('%j about %s is taken as %s', async (text, itemId, route, expected) => {
  // Both items are there in every case, but routing takes them as context only where the case
  // names one. For 停下, which names none, work:1 is the one open item that lists cancel, so it is
  // stopped without judge, room or turn.
  addItem('answer:in_0')
  addItem('work:1', ['cancel'])
  expect(await open().route(said(text, itemId), progress)).toMatchObject({ route })
  expect(asked).toEqual(expected)
})

test('a stop that could mean two things stops neither', async () => {
  addItem('work:1', ['pause', 'cancel'])
  // With one item that can be paused the word is clear. The second item, added next, makes it
  // ambiguous and nothing is braked.
  expect(await open().stopByWord(said('先暂停一下'))).toMatchObject({
    line1: 'pause work:1',
    itemId: 'work:1',
  })
  addItem('work:2', ['pause', 'cancel'])
  expect(await open().stopByWord(said('先暂停一下'))).toBeNull()
})

test('while the assistant is busy it is asked again, in another name each time, and not for ever', async () => {
  // Two refusals and then an answer make three requests, named say:in_1:0, say:in_1:0:1 and
  // say:in_1:0:2.
  let busy = 2
  const requests: string[] = []
  const room = { readAnswer: () => null, writeTrace() {} }
  const ask: RoutingParts['room']['ask'] = async (_, { requestId }) => {
    requests.push(requestId)
    return busy-- > 0 ? { refused: 'busy' } : { messageId: 'm-1', text: '可以。', isTask: false }
  }
  const routing = open({ room: { ...room, ask } })
  expect(await routing.route(said('能报销吗'), progress)).toMatchObject({ route: 'answer' })
  expect(new Set(requests).size).toBe(3)
  busy = 100
  const refused = { route: 'refused', line1: 'Oza 还在回答上一条，等一下再问。' }
  expect(await routing.route(said('能报销吗'), progress)).toMatchObject(refused)
  // Two waits come from the first round and ten from the second, in which the eleventh refusal
  // gives up without another wait.
  expect(asked.filter((what) => what === 'waits 3000')).toHaveLength(12)
})

test('whoever hands the installation over while their words are judged gets nothing done any more', async () => {
  let owner: SayOwner | null
  const mivoProject = async () => ({ name: 'mivo', path: '/mivo' })
  const owners = { find: async () => owner, mivoProject, aiUnavailable: () => null }
  for (const route of ['answer', 'task'] as const) {
    owner = { userId: '1', user: {} } as SayOwner
    const judge = async () => {
      // The owner is gone between the first lookup and the work itself. Both ways look again
      // before they ask anybody, which is why nothing is asked in either round.
      owner = null
      return { route, ok: true }
    }
    const refused = { route: 'refused', line1: '工作台暂时没空，稍后再说一次。' }
    expect(await open({ owners, judge }).route(said('做一张报表'), progress)).toMatchObject(refused)
  }
  expect(asked).toEqual([])
})

test('a turn that has used its tools is not done again after a restart', async () => {
  // A second attempt, whose first one had noted that a tool was used.
  const begun = { attempt: 1, result: JSON.stringify({ hasActed: true }) }
  const lost = { route: 'refused', line1: '刚才那句我没接住，再说一次？' }
  expect(await open().route(said('做一张报表', undefined, begun), progress)).toMatchObject(lost)
  // Work found under the name of the request goes before hasActed: the owner gets the task instead
  // of being asked to repeat it.
  const given = open({ findWork: () => ({ workId: 'w-1' }) })
  const known = { route: 'task', itemId: 'work:w-1' }
  expect(await given.route(said('做一张报表', undefined, begun), progress)).toMatchObject(known)
  expect(asked).toEqual([])
})

test('without a model everything is kept for later, and its owner learns who can help', async () => {
  const owners = {
    find: async () => ({ userId: '1', user: {} }) as SayOwner,
    mivoProject: async () => null,
  }
  const routing = open({ owners: { ...owners, aiUnavailable: () => 'ai_config_missing' } })
  expect(await routing.route(said('能报销吗'), progress)).toMatchObject({
    route: 'note',
    line1: '现在答不了，这句我记下了。',
    line2: '公司还没给你开通 AI，找管理员开通。',
    reason: 'ai_config_missing',
  })
  // The first entry is enough here; the trace in the conversation follows it.
  expect(asked[0]).toBe('note 能报销吗')
})
