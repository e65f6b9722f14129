/*
 * Hires employees through the HTTP API and checks that the rules, skills and model of an employee
 * reach the agent in the workspace it is assigned to, and that the staff stays right through a
 * kill, a rename, a retirement and a deletion. The model records its requests, and givenFor finds
 * one by the words said in it to see what the agent was given. The second test replaces the shared
 * server after killing it, and the later tests go on with the new one.
 */
import { appendFileSync, cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Frame } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    if (request.body.model === 'gone') return { error: { status: 404, message: 'model: gone' } }
    // A line such as 'use weekly-report' yields that skill name, and no match yields nothing. The
    // skill is called once: when its result is in the request, the turn goes on to obedientModel.
    const [, skill] = /^use (\S+)$/m.exec(request.said) ?? []
    const isAgent = request.body.tools?.length && request.toolResults.length === 0
    return skill && isAgent ? { toolCalls: [{ name: 'Skill', input: { skill } }] } : obedientModel(request)
  })
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const STAFF = '/api/mivo/employees'
const hire = async (employee: object) =>
  (await server.json('POST', STAFF, employee)).data.employeeId as string
const listed = async (query = '') =>
  (await server.json('GET', STAFF + query)).data.map(({ id }: { id: string }) => id) as string[]
/** All that the agent was given for these words. */
const givenFor = (words: string) =>
  JSON.stringify(model.requests.find(({ said, body }) => body.tools?.length && said.endsWith(words))!.body)

test('an employee works by its rules and with its skills, and only where it is assigned', async () => {
  const { key: workspaceId, folder } = await server.addWorkspace('sales')
  // Packs the skill and an agent of its own into a zip in memory. The name stays the same, so
  // force lets a second import replace the first.
  const bring = (text: string) => {
    const form = new FormData()
    const files = {
      'SKILL.md': `---\nname: weekly-report\ndescription: 每周五的销售周报\n---\n${text}`,
      'agents/counter.md': '---\nname: counter\ndescription: 数一数订单\n---\n数。',
    }
    const archive = zipSync(
      Object.fromEntries(Object.entries(files).map(([path, words]) => [path, Buffer.from(words)])),
    )
    form.append('file', new Blob([Uint8Array.from(archive)]), 'weekly-report.zip')
    form.append('force', 'true')
    return server.request('POST', '/api/skills/import', form)
  }
  await bring('先列销售额')
  const id = await hire({
    name: '小王',
    role: '销售助理',
    personaPrompt: '说话干脆。',
    skills: ['weekly-report'],
    model: 'tea-9',
  })
  const about = join(server.workspaceRoot, 'mivo', 'employees', id)
  const rules = join(about, 'directives.md')
  const marker = '<!-- directive:id=ask-first v=1 origin=manual -->'
  writeFileSync(rules, `${readFileSync(rules, 'utf8')}\n${marker}\n报价前先问数量。\n`)
  writeFileSync(join(folder, 'CLAUDE.md'), '这里只卖茶叶。')

  const tab = await server.openSocket()
  await openConversation(tab, workspaceId).say('before').ended
  await server.json('POST', `${STAFF}/${id}/assign`, { workspaceId })
  const talk = openConversation(tab, workspaceId)
  await talk.say('while').ended
  // The JSON text escapes line breaks, so .* can cross lines; the pattern also fixes the order of
  // name, role, persona and rules.
  expect(givenFor('while')).toMatch(/你是数字员工「小王」，职务是销售助理.*说话干脆。.*报价前先问数量。/)
  for (const words of ['每周五的销售周报', '数一数订单', '这里只卖茶叶。']) {
    expect(givenFor('while')).toContain(words)
  }

  // Also in a conversation that runs already, and without a marker.
  appendFileSync(rules, '\n月底先对账。\n')
  await talk.say('later').ended
  expect(givenFor('later')).toContain('月底先对账。')
  await bring('先列退货')
  await talk.say('use weekly-report').ended
  // The request after the skill was called, which carries the newly imported text.
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('先列退货')

  // It has a model of its own, but for a user who wants another one, and for a provider that doesn't have it.
  const modelFor = (words: string) => JSON.parse(givenFor(words)).model
  expect(modelFor('while')).toBe('tea-9')
  await talk.say('chosen', { model: 'coffee-1' }).ended
  expect(modelFor('chosen')).toBe('coffee-1')
  const profile = join(about, 'employee.yaml')
  // The model answers 404 for 'gone', so a reply means that the turn went on with another one.
  writeFileSync(profile, readFileSync(profile, 'utf8').replace('tea-9', 'gone'))
  const turn = talk.say('moved')
  await turn.ended
  expect(turn.reply()).toContain('moved')
  // And the assistant doesn't ask the missing one from then on.
  const question = { text: '在吗？', to: { kind: 'mivo' }, clientRequestId: 'question' }
  tab.send({ type: 'room-send', sessionId: talk.sessionId, projectName: workspaceId, ...question })
  const isAnswer = (frame: Frame) => frame.clientRequestId === 'question'
  expect(await tab.next('room-message-complete', isAnswer)).toMatchObject({ persisted: true })

  await server.json('POST', `${STAFF}/${id}/unassign`, { workspaceId })
  await talk.say('after').ended
  for (const words of ['before', 'after']) expect(givenFor(words)).not.toContain('小王')
  // The folders remain but hold nothing of the employee's skill or its agent.
  for (const name of ['skills', 'agents']) expect(readdirSync(join(folder, '.claude', name))).toEqual([])
})

test('everybody who was hired is there after a power cut', async () => {
  const hired: string[] = []
  const hiring = Array.from({ length: 40 }, async (_, index) => {
    hired.push(await hire({ name: `员工 ${index}` }))
    // The kill falls among forty hirings at once, when ten are confirmed. More may be confirmed
    // before it takes effect; the rest fail, and allSettled lets the test go on.
    if (hired.length === 10) await server.kill()
  })
  await Promise.allSettled(hiring)
  server = await server.restart()
  await server.signIn()
  const known = await listed()
  expect(hired.length).toBeGreaterThanOrEqual(10)
  // The answer is what binds: each id that was handed out must be known after the restart. Hirings
  // that got no answer may be there or not.
  expect(hired.filter((id) => !known.includes(id))).toEqual([])
  expect((await server.json('GET', `${STAFF}/${hired[0]}`)).data.profile).toMatchObject({ id: hired[0] })
})

test('whoever works in a folder stays there when people rename it, and does not follow a copy', async () => {
  const { key, folder } = await server.addWorkspace('orders')
  writeFileSync(join(folder, 'orders.csv'), '1')
  const id = await hire({ name: '小陈' })
  await server.json('POST', `${STAFF}/${id}/assign`, { workspaceId: key })
  // The key ends in the folder's name, so putting another name there gives the key of the folder
  // after a rename, or of its copy.
  const staffOf = (name: string) => listed(`?workspaceId=${encodeURIComponent(key.replace(/orders$/, name))}`)
  const place = (name: string) => join(server.workspaceRoot, name)
  renameSync(folder, place('orders-2027'))
  await expect.poll(() => staffOf('orders-2027')).toEqual([id])
  expect(await staffOf('orders')).toEqual([])

  // The copy is made while the folder has its new name, and then the original moves back. Both
  // carry the same content, so content alone can't decide where the employee belongs.
  cpSync(place('orders-2027'), place('copied'), { recursive: true })
  renameSync(place('orders-2027'), folder)
  await expect.poll(() => staffOf('orders')).toEqual([id])
  expect(await staffOf('copied')).toEqual([])
})

test('whoever retires leaves for good, and a new workspace begins without the employees of a former one', async () => {
  const { key: workspaceId } = await server.addWorkspace('shop')
  const [lin, zhao] = [await hire({ name: '小林' }), await hire({ name: '小赵' })]
  for (const id of [lin, zhao]) await server.json('POST', `${STAFF}/${id}/assign`, { workspaceId })
  const unconfirmed = await server.request('POST', `${STAFF}/${lin}/retire`)
  expect([unconfirmed.status, await unconfirmed.json()]).toMatchObject([400, { code: 'CONFIRM_REQUIRED' }])
  await server.json('POST', `${STAFF}/${lin}/retire`, { confirm: true })
  expect(await listed(`?workspaceId=${workspaceId}`)).toEqual([zhao])
  // The value has to be the word true; with 1 the retired stay out of the list.
  expect(await listed('?includeRetired=1')).not.toContain(lin)
  expect(await listed('?includeRetired=true')).toContain(lin)

  await server.json('DELETE', `/api/projects/${workspaceId}`, { deleteWorkspace: true })
  // The same key again, so the empty list below is about an id that one employee was still
  // assigned to when the workspace was deleted.
  expect((await server.addWorkspace('shop')).key).toBe(workspaceId)
  expect(await listed(`?workspaceId=${workspaceId}`)).toEqual([])
  expect((await server.request('GET', `${STAFF}/nobody`)).status).toBe(404)
})
