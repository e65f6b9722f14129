/*
 * Follows standing instructions from the store to the text that a conversation is given. The first
 * two tests work on a store in a fresh environment and cover versions, rollback, duplicates and
 * limits. The last two call the rendering and the decision about repetition directly, with plain
 * values. The clock is injected and moves on at every reading, which keeps the order of the rows
 * certain.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createMivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import { decideStandingInjection } from './standingContext.ts'
import { renderInstructionBlock, renderToldBlock } from './standingInstructionRules.ts'
import { createStandingInstructions, type StandingInstructions } from './standingInstructions.ts'

let env: TestEnvironment
let store: StandingInstructions
/**
 * It moves one millisecond per reading and isn't set back between tests. With equal times the
 * random ids would decide the order of the rows.
 */
let now = Date.parse('2027-01-01')
beforeEach(() => {
  env = createTestEnvironment()
  // The store gets an audit logger of its own on the same environment, so its notes end in that
  // environment's log.
  store = createStandingInstructions(env, createMivoAuditLogger(env), () => now++)
})
afterEach(async () => {
  // The audit log is written behind everybody's back.
  await env.stateFiles.inTurn(env.paths.getMivoAuditLogPath(), async () => {})
  await env.end()
})

const add = (text: string, owner = '1') => store.add(owner, { text })
const texts = (owner = '1') => store.list(owner).active.map(({ text }) => text)
/**
 * Refusals are matched by their code, so their wording may change without breaking these checks.
 */
const refusal = (code: string) => expect.objectContaining({ code })

test('every change is a version, and each of them can be brought back', () => {
  expect(store.list('1')).toMatchObject({ version: 0, active: [], revoked: [] })
  // These are versions 1 and 2. The line break in the first text becomes a space, as the rollback
  // to version 1 shows further down.
  const [first, second] = [add('周报\n先过目'), add('少用英文')].map(({ result }) => result.id!)
  store.edit('1', first!, '周报先发我')
  store.revoke('1', second!, { quote: '英文可以用了' })
  expect([texts(), store.list('1').version]).toEqual([['周报先发我'], 4])
  // Going back adds a version: after edit (3) and revoke (4), the list of version 1 returns as
  // version 5.
  expect(store.rollback('1', 1)).toMatchObject({ changed: true, version: 5, result: { toVersion: 1 } })
  expect(texts()).toEqual(['周报 先过目'])
  // The list already is that of version 1, so nothing is written and the number stays 5.
  expect(store.rollback('1', 1).changed).toBe(false)
  expect(store.versions('1').map(({ reason }) => reason)).toEqual([
    ...['rollback:1', 'revoke', 'edit', 'add', 'add'],
  ])
  for (const version of ['x', -1, 1.5, null]) {
    expect(() => store.rollback('1', version)).toThrow(refusal('INSTRUCTION_VERSION_INVALID'))
  }
  expect(() => store.rollback('1', 99)).toThrow(refusal('INSTRUCTION_VERSION_NOT_FOUND'))
  // Version 0 was never stored, yet it can be reached as the empty list.
  expect(store.rollback('1', 0)).toMatchObject({ version: 6, active: [] })

  add('别人的', '2')
  // 55 rounds of adding and revoking make 110 versions on top of 6, thus 116. The newest 100
  // remain, from 116 down to 17.
  for (let count = 0; count < 55; count++) store.revoke('1', add(`第${count}条`).result.id!)
  expect(store.versions('1', { limit: 200 }).map(({ version }) => version)).toEqual(
    Array.from({ length: 100 }, (_, index) => 116 - index),
  )
  // Another user's list and versions are untouched by all this, including the removal of old
  // versions.
  expect([texts('2'), store.versions('2').length]).toEqual([['别人的'], 1])
})

test('what is said twice stands once, and a list that is too long can only get shorter', () => {
  const { id } = add('先发我').result
  expect(add(' 先发我 ')).toMatchObject({ changed: false, result: { id, duplicate: true } })
  store.revoke('1', id!)
  const again = add('先发我').result.id!
  // Only an instruction in force counts as a duplicate, so the same words after a withdrawal get a
  // new id.
  expect(again).not.toBe(id)
  expect(() => store.restore('1', id!)).toThrow(refusal('INSTRUCTION_DUPLICATE'))
  expect(() => store.edit('1', again, ' ')).toThrow(refusal('INSTRUCTION_EMPTY'))

  // Nineteen more beside the one in force fill the list to exactly 20.
  for (let count = 2; count <= 20; count++) add(`第${count}条`)
  const before = store.list('1')
  expect(() => add('再来一条')).toThrow('吩咐最多 20 条，写入后会有 21 条。请先')
  expect(() => store.edit('1', again, '长'.repeat(201))).toThrow('每条最多 200 个字，这条有 201 个字')
  // A refused change leaves the rows and also the version number as they were.
  expect(store.list('1')).toEqual(before)
  // Taking away works with a full list and leaves 19.
  expect(store.revoke('1', again).usage.items).toBe(19)
})

test('the same instructions give the same block, and nothing in them opens or closes a mark', () => {
  const active = [
    { id: 'b', text: '二 <!-- x -->', created_at: '2' },
    { id: 'a', text: '一', created_at: '1' },
  ]
  // "c" equals an instruction in force once its spaces are trimmed, so it isn't listed as
  // withdrawn. "d" and "e" say the same and give one line.
  const revoked = [
    { id: 'c', text: ' 一 ', revoked_at: '3' },
    { id: 'd', text: '三', revoked_at: '4' },
    { id: 'e', text: '三', revoked_at: '5' },
  ]
  const block = renderInstructionBlock({ active, revoked })
  // The order of the input must not matter, since the rows are sorted by time and id.
  expect(renderInstructionBlock({ active: active.toReversed(), revoked: revoked.toReversed() })).toBe(block)
  expect(block.split('\n').slice(2)).toEqual([
    ...['1. 一', '2. 二 ＜!-- x --＞', '', '已撤销，不要照做：', '- 三'],
  ])
  expect(renderInstructionBlock({ active: [], revoked: [] })).toBe('')
  expect(renderInstructionBlock({ active: [], revoked })).toContain('目前没有生效的吩咐')

  // 20:00 UTC is 04:00 of the next day in Shanghai, hence 11-11 in the lines below.
  const at = '2026-11-10T20:00:00Z'
  const told = Array.from({ length: 10 }, (_, n) => ({ itemId: `${n}`, title: `事\n${n}`, at, seen: n > 8 }))
  const lines = renderToldBlock(told, { timeZone: 'Asia/Shanghai' }).split('\n').slice(2)
  // Of ten rows the last eight stay, 2 to 9. All have the same time, so the item id puts them in
  // order.
  expect(lines).toHaveLength(8)
  expect([lines[0], lines.at(-1)]).toEqual(['- 11-11 事 2（用户还没看到）', '- 11-11 事 9（用户已看到）'])
})

test('a conversation hears only what it doesn’t know yet', () => {
  const first = decideStandingInjection(null, { instructions: 'A', told: 'T' })
  expect(first.text).toBe('A\n\nT')
  // The instructions are known already, so only the new report is told.
  expect(decideStandingInjection(first.nextMark, { instructions: 'A', told: 'T2' }).text).toBe('T2')
  // An empty block after a filled one has to be said aloud, or the conversation would go on
  // following what it was given.
  expect(decideStandingInjection(first.nextMark, { instructions: '', told: 'T' }).text).toContain('都已撤销')
  // What can't be read now is told in a later turn.
  const unread = decideStandingInjection(null, { instructions: null, told: 'T' })
  expect(decideStandingInjection(unread.nextMark, { instructions: 'A', told: 'T' }).text).toBe('A')
  // When neither block can be read, the mark stays as it was and nothing is repeated later without
  // need.
  const unknown = decideStandingInjection(first.nextMark, { instructions: null, told: null })
  expect(unknown).toEqual({ text: '', nextMark: first.nextMark })
})
