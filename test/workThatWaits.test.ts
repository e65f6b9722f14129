/*
 * Follows delegated works through waiting, a killed server, new records and a pause, and checks
 * that each event takes effect once. The tests steer the scripted answers through `house.employee`
 * and `house.others`, which `afterEach` sets back, and follow the state through `house.work` and
 * `house.until`. Where nothing may happen, they wait for a fixed time and then look.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pass } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import {
  callsAsTold,
  type DelegatingHouse,
  reports,
  SUBMIT,
  startDelegatingHouse,
} from './kit/delegatingHouse.ts'
import { toolCaller } from './kit/toolCaller.ts'

/**
 * The server gets this as its debounce time, and the tests wait a second longer, so the window is
 * over when they look.
 */
const WINDOW_MS = 3000

let house: DelegatingHouse
beforeAll(async () => {
  house = await startDelegatingHouse({
    DELEGATED_WORK_MATERIAL_DEBOUNCE_MS: String(WINDOW_MS),
    TASK_APPROVAL_PRESET: 'auto',
  })
})
afterEach(() => {
  house.employee = reports()
  house.others = callsAsTold
})
afterAll(() => house.end())

/**
 * Reads again and again until the expectation holds or the time for it runs out.
 */
const poll = <T>(read: () => T) => expect.poll(read)
/**
 * Never settles: an employee that answers with it stays at work.
 */
const silence = () => new Promise<string>(() => {})

test('a result waits for the turn in its conversation, and is told once, also after a kill', async () => {
  const hold = Promise.withResolvers<string>()
  const { talk, workId } = await house.delegate()
  // Keeps the turn open until `hold` is resolved, so the work finishes while its conversation is
  // busy.
  house.others = (request) => (request.said.endsWith('等一等') ? hold.promise : callsAsTold(request))
  const turn = talk.say('等一等')
  await house.until(workId, 'succeeded')
  await poll(async () => (await house.work(workId)).reportStatus).toBe('waiting_origin_idle')
  // Time enough for a card that came too early to show itself.
  await pass(3000)
  expect(await house.cards(talk)).toEqual([])
  hold.resolve('好')
  await turn.ended
  await poll(async () => (await house.work(workId)).reportStatus).toBe('published')
  expect(await house.cards(talk)).toHaveLength(1)

  // As if the server had died between the card and the note that it is written.
  await house.server.kill()
  // The card is in the conversation already, but the record again says that it is still to be
  // written. The server is dead meanwhile, so nothing else writes to this file.
  const works = new Sqlite(join(house.server.workspaceRoot, '.sorvane/continuous-work.db'))
  works.exec(
    `UPDATE cw_works SET report_state = 'pending', report_message_id = NULL WHERE work_id = '${workId}'`,
  )
  works.close()
  await house.restart()
  await poll(async () => (await house.work(workId)).reportStatus).toBe('published')
  expect(await house.cards(talk)).toHaveLength(1)
  // The state reaches `published` again without a second card and without telling the page anew.
  expect(house.socket.frames.filter(({ type }) => type === 'work-result-published')).toEqual([])
})

const SKILL = `---
name: sales-details
description: Keeps the details
metadata:
  datasets:
    - id: details
      label: 销售明细
      businessKey: code
      schema: { fields: [{ name: code, type: string, required: true }] }
---
Keep them.
`

test('new records that a work has waited for bring it on once, and never out of a pause', async () => {
  const skill = join(house.finance.folder, '.claude/skills/sales-details')
  mkdirSync(skill, { recursive: true })
  writeFileSync(join(skill, 'SKILL.md'), SKILL)
  const register = join(house.finance.folder, '.claude/workspace-skills.yaml')
  writeFileSync(register, 'skills: { mounted: [sales-details] }')
  house.others = toolCaller
  const clerk = openConversation(house.socket, house.finance.key)
  const save = async (code: string) => {
    const input = { datasetId: 'details', payload: { code } }
    const turn = clerk.say(`mcp__records__save_record ${JSON.stringify(input)}`)
    // Each record asks for permission, and `allow_once` covers just this one, so every save waits
    // for a card of its own.
    await clerk.answer(await turn.card(), { decision: 'allow_once' })
    await turn.ended
  }
  // This record exists before the work does, so it isn't one that the work has waited for.
  await save('1')
  // Ties the gap to the dataset; this is how a new record there concerns the blocked work.
  const resolvableBy = [{ kind: 'dataset', datasetId: 'details' }]
  const gaps = [{ key: 'sales', need: '销售明细', impact: '汇总不完整', resolvableBy }]
  const input = { outcome: 'blocked', summary: '还缺销售明细', gaps }
  house.employee = ({ toolResults }) =>
    toolResults.length > 0 ? '说完了' : { toolCalls: [{ name: SUBMIT, input }] }
  const { workId } = await house.delegate()
  await house.until(workId, 'waiting_input')

  // Set before the records are saved, so that the attempt they start stays running and can be
  // counted.
  house.employee = silence
  // Two records within one window must lead to one new attempt, not two.
  await save('2')
  await save('3')
  await house.until(workId, 'running')
  await pass(WINDOW_MS + 1000)
  const { attempts, supplementRecords } = await house.work(workId)
  expect(attempts).toMatchObject([{ endState: 'blocked' }, { trigger: 'material_event' }])
  expect(supplementRecords).toHaveLength(1)

  await house.press(workId, 'pause')
  await house.until(workId, 'waiting_input')
  // A pause shows the same status, `waiting_input`, as the gap did. The count of attempts tells
  // them apart: it has to stay at two.
  await save('4')
  await pass(WINDOW_MS + 1000)
  expect((await house.work(workId)).attempts).toHaveLength(2)
  await house.press(workId, 'cancel')
})
