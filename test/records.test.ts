/*
 * Follows a table that a skill declares, from its first records through confirmation and
 * correction to its replacement by a package. The agent's tools write and describe it, the HTTP
 * addresses confirm and read it, and restarts in between show what lasts. The tests build on each
 * other and need their order: the records E-1 and E-2 of the first are read by the routine in the
 * second and retired by the package in the third. Each new start replaces server and talk, so the
 * helpers read these variables at the time of the call.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { releasePackage } from '../server/records/datasets/packages/testPackages.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { toolCaller } from './kit/toolCaller.ts'

/**
 * The businessKey makes employee_id the name of a record everywhere: E-1 in a payload is E-1 in
 * the address and in record:roster/E-1. The package entry expects its rows under employees, which
 * is the shape that the last test releases.
 */
const SKILL = `---
name: hr-roster
description: Keeps the roster
requires: { ledger: true }
metadata:
  datasets:
    - id: roster
      label: 员工花名册
      businessKey: employee_id
      schema:
        fields:
          - { name: employee_id, type: string, required: true }
          - { name: name, type: string, required: true }
      materialize: { file: roster.json }
      package: { file: data/roster.json, rows: employees }
  ledger:
    factTypes:
      - { type: roster.check, description: 花名册核对, subjectKeyRule: 工号 }
---
Keep the roster.
`

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer
let workspace: { key: string; folder: string }
let talk: Conversation

beforeAll(async () => {
  model = await startScriptedModel(toolCaller)
  cloud = await startScriptedCloud({ ai: { base_url: model.url, api_key: 'any key' } })
  server = await startServer({ ...cloud.variables, KAVRO_LOCAL_ROUTINES: '1' })
  await server.signIn()
  workspace = await server.addWorkspace('人事')
  // The server has looked for declarations already: this skill comes later.
  const skill = join(workspace.folder, '.claude', 'skills', 'hr-roster')
  mkdirSync(skill, { recursive: true })
  writeFileSync(join(skill, 'SKILL.md'), SKILL)
  const register = join(workspace.folder, '.claude', 'workspace-skills.yaml')
  writeFileSync(register, 'skills: { mounted: [hr-roster] }')
  await connect()
})
afterAll(async () => {
  await server.stop()
  await Promise.all([cloud.close(), model.close()])
})

/**
 * The first time there is no talk, and a new conversation begins. After a restart the same session
 * goes on over a new socket.
 */
async function connect() {
  talk = openConversation(await server.openSocket(), workspace.key, talk?.sessionId)
}

/**
 * The order matters: restart gives another server object, which needs its own sign-in before a
 * socket can be opened.
 */
async function startAgain(end: 'stop' | 'kill') {
  await server[end]()
  server = await server.restart()
  await server.signIn()
  await connect()
}

/** Lets the agent call a tool, says yes to the card if there is one, and answers what the tool did. */
async function call(tool: string, input: object, { cards = 0 } = {}) {
  // With records__save_record the message reads mcp__records__save_record followed by the input as
  // JSON.
  const turn = talk.say(`mcp__${tool} ${JSON.stringify(input)}`)
  // Cards are answered one after the other while the turn is still running; waiting for its end
  // first would leave it stuck at the card.
  for (let card = 0; card < cards; card++) await talk.answer(await turn.card(), { decision: 'allow_once' })
  await turn.ended
  return JSON.parse(turn.reply()).data
}

/**
 * Saving asks the person once, so one card is expected. The calls below that pass no cards have to
 * get through without a question.
 */
const save = (employee_id: string, name: string) =>
  call('records__save_record', { datasetId: 'roster', payload: { employee_id, name } }, { cards: 1 })

/**
 * The recordRef ties the fact to a record, and so the rule's fact confirms that record as well.
 */
const check = (key: string) =>
  call('ledger__record_fact', {
    factType: 'roster.check',
    subjectKey: key,
    payload: { checked: true },
    actorKind: 'rule',
    ruleRef: 'hr-roster:1',
    confirmedBy: '花名册核对规则',
    recordRef: { datasetId: 'roster', businessKey: key },
  })

const find = (key: string) => server.json('GET', `/api/records/datasets/roster/records/${key}`)
/**
 * The revision says which state of the record the person has seen and confirms.
 */
const confirm = (key: string, revision: number) =>
  server.json('POST', `/api/records/datasets/roster/records/${key}/confirm`, { revision })
const findFact = (id: string) => server.json('GET', `/api/ledger/facts/${id}`)
/**
 * The path comes from the agent's tool, and the content from the disk, so this sees the file that
 * an agent would read.
 */
const readFile = async () => {
  const { materializedPath } = await call('records__describe_dataset', { datasetId: 'roster' })
  return JSON.parse(readFileSync(materializedPath, 'utf8'))
}

test('the agent fills a table, a rule and a person confirm it, and a correction leaves the old fact standing', async () => {
  expect(await save('E-1', '甲')).toMatchObject({ changed: true, cite: '[E-1](record:roster/E-1)' })
  await save('E-2', '乙')
  const { id: first, recordConfirmed } = await check('E-1')
  expect(recordConfirmed).toBe(true)
  // E-1 was confirmed by the rule; E-2 takes the other way, through a person. It was saved once,
  // so its revision is 1.
  await confirm('E-2', 1)
  expect(await find('E-2')).toMatchObject({
    record: { state: 'confirmed', responsible: { kind: 'human', name: 'anna@example.com' } },
  })

  // The correction makes a second fact. The first keeps its payload and the rule's name, and only
  // its status changes.
  const correction = { reason: '核对有误', payload: { checked: false } }
  const { id: second } = await server.json('POST', `/api/ledger/facts/${first}/correct`, correction)
  expect(await findFact(first)).toMatchObject({
    fact: { status: 'superseded', payload: { checked: true }, confirmedBy: '花名册核对规则' },
    chain: { supersededBy: [{ id: second, status: 'active', confirmedBy: 'anna@example.com' }] },
    record: { businessKey: 'E-1', state: 'corrected' },
  })

  // What an answer rests on is kept with the fact in force, and the page can ask what the link means.
  const other = openConversation(await server.openSocket(), workspace.key)
  const { runId } = await other.say('依据 [E-1](record:roster/E-1)').ended
  // The reference may be written after the turn has ended, hence the poll. It is expected at the
  // second fact, since the first is no longer in force.
  await expect
    .poll(async () => (await findFact(second)).references)
    .toMatchObject([{ sourceKind: 'assistant_message', sourceRef: runId, conversationId: other.sessionId }])
  // E-9 was never saved. It is listed as missing and doesn't make the whole request fail.
  expect(
    await server.json('GET', '/api/records/refs/summary?refs=record:roster/E-1,record:roster/E-9'),
  ).toMatchObject({
    summaries: { 'record:roster/E-1': { datasetLabel: '员工花名册', state: 'corrected' } },
    missing: ['record:roster/E-9'],
  })

  // Read before the kill and compared as a whole after it: whatever the server had already
  // answered must not be lost.
  const before = [await find('E-1'), await findFact(first)]
  await startAgain('kill')
  expect([await find('E-1'), await findFact(first)]).toEqual(before)
  expect(await readFile()).toMatchObject([{ name: '甲' }, { name: '乙' }])
})

test('the run of a routine tells what it has read and proposed', async () => {
  const path = `/api/workspace-tasks/${encodeURIComponent('人事')}`
  // Creates a task and starts it at once, so the daily time plays no part. The run goes on by
  // itself, and its record is complete only when the status is success.
  const run = async (id: string, tool: string, input: object) => {
    const action = { prompt: `mcp__records__${tool} ${JSON.stringify({ datasetId: 'roster', ...input })}` }
    const schedule = { type: 'daily', time: '09:00' }
    await server.json('POST', `${path}/tasks`, { id, name: id, schedule, action })
    const { id: runId } = await server.json('POST', `${path}/tasks/${id}/run`)
    const read = () => server.json('GET', `${path}/runs/${runId}`)
    await expect.poll(async () => (await read()).status).toBe('success')
    return read()
  }
  expect(await run('read', 'query_records', {})).toMatchObject({
    datasetReads: [{ datasetId: 'roster', datasetLabel: '员工花名册', revision: 2 }],
    candidatesProposed: [],
  })
  // The payload lacks the required name, and is still listed as a candidate.
  expect(await run('propose', 'propose_record', { payload: { employee_id: 'E-3' } })).toMatchObject({
    datasetReads: [],
    candidatesProposed: [{ businessKey: 'E-3' }],
  })
})

test('a package replaces the records at the start, also after a kill, and everybody’s file follows', async () => {
  const masterData = join(server.workspaceRoot, '.system', 'users', 'default', 'master-data')
  // The keys run from P-0 to P-19999, so neither E-1 nor E-2 is in the package.
  const employees = Array.from({ length: 20_000 }, (_, i) => ({ employee_id: `P-${i}`, name: `员工${i}` }))
  releasePackage(masterData, { data: { roster: { schema: 'hr-roster/roster.v1', employees } } })
  await startAgain('stop')
  // This kill hits the first server that finds the package, perhaps in the middle of taking it
  // over. The next start has to arrive at the same rows.
  await startAgain('kill')
  // Retired records aren't counted here: the number has to be exactly that of the package.
  const rows = async () => (await server.json('GET', '/api/records/datasets')).datasets[0].rows
  await expect.poll(rows).toBe(employees.length)
  expect(await readFile()).toHaveLength(employees.length)

  // The key of a record that the package has retired may come back, and somebody confirms the new one.
  expect((await find('E-2')).record).toMatchObject({ state: 'deleted', responsible: { name: '平台' } })
  await save('E-2', '乙二')
  // The record that came back counts from 1 again, although the retired one had the same key.
  const { factId } = await confirm('E-2', 1)
  expect(await find('E-2')).toMatchObject({ record: { state: 'confirmed' }, confirmation: { factId } })
})
