/*
 * Drives a running server through chat turns and HTTP calls, with a scripted model and a scripted
 * cloud in place of the real ones. A test queues a tool call, says something, answers the
 * confirmation card if one comes, and then checks the reply, the state files under the assistant's
 * folder, or the server's lists. The server, socket, conversation and call queue are shared by the
 * whole module and replaced after restarts. The tests need their order: the rooms built from the
 * twins playbook are archived, deleted and renamed by later tests, and the finance tests also
 * build on one another.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { PROACTIVE_SOURCE_MARKER } from '../contracts/conversation/injectedPromptContext.ts'
import {
  fingerprintManifest,
  validatePlaybookManifest,
} from '../server/office/playbooks/manifest/manifest.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { rows } from './kit/delegatingHouse.ts'
import type { ModelReply } from './kit/modelReply.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** A whole office from one plan, and how its workspaces leave and come back. */

const LOOK = 'mcp__mivo-proactive__inspect_duty_work'
const DECIDE = 'mcp__mivo-proactive__decide_duty_contact'

type Calls = NonNullable<ModelReply['toolCalls']>

/**
 * The two fields read here from an entry under workspaces in a playbook's state file: the folder
 * on disk, and the key that the project routes take.
 */
interface Place {
  workspacePath: string
  projectName: string
}

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer
let socket: ChatSocket
let talk: Conversation
let mivo: { key: string; folder: string }
/**
 * Tool calls that the scripted model is still to make, taken from the front, one for each request
 * that offers the Read tool.
 */
let calls: Calls = []
/** Answers the next request in the place of the model. */
let held: (() => Promise<string>) | null = null

// The order follows the dependencies: the cloud hands out the model's URL, and the server starts
// with the variables of the cloud.
beforeAll(async () => {
  model = await startScriptedModel(({ said, toolResults: [result], body }) => {
    // The newest tool_use in the whole transcript is the call that the latest result answers.
    // Messages with plain string content hold no blocks, so they count as empty.
    const lastCall = body.messages
      .flatMap(({ content }) => (typeof content === 'string' ? [] : content))
      .findLast(({ type }) => type === 'tool_use')
    // A turn that opens with the proactive marker takes three requests: look at the work, decide
    // to contact, then say one sentence. None of them touches the queue.
    if (said.startsWith(PROACTIVE_SOURCE_MARKER) && !result) return { toolCalls: [{ name: LOOK, input: {} }] }
    if (lastCall?.name === LOOK && result)
      return { toolCalls: [{ name: DECIDE, input: { decision: 'contact' } }] }
    if (lastCall?.name === DECIDE && result) return '公司给了一份团队配置，还没有组建。'
    // Only a result that looks like a JSON object is parsed; any other text leaves both names
    // undefined and falls through to the plain reply.
    const { confirmationPlanId, data } = result?.text.startsWith('{') ? JSON.parse(result.text) : {}
    if (confirmationPlanId) {
      // A result with a confirmationPlanId is a preview. The same tool is called again with its
      // former input, dryRun set to false and that id, which is how one queued call gets from
      // preview to execution.
      const { name, input } = lastCall!
      const { planId } = data
      if (!input.confirmationToken) {
        // What stands in the confirmation anyway, a model may leave out.
        const repeatsPlan = planId && input.action !== 'delete'
        const more = { dryRun: false, confirmationPlanId, ...(repeatsPlan && { planId }) }
        return { toolCalls: [{ name, input: { ...input, ...more } }] }
      }
    }
    // Only requests that offer Read count as the turn itself. Others neither trigger the held
    // answer nor use up a queued call, which would otherwise be missing when the turn asks for it.
    if (held && body.tools?.some(({ name }) => name === 'Read')) return held()
    const call = body.tools?.some(({ name }) => name === 'Read') && calls.shift()
    // With nothing queued, the latest tool result is echoed word for word as the reply. That is
    // what lets a test read the tool's JSON from the chat.
    return call ? { toolCalls: [call] } : (result?.text ?? '好的')
  })
  cloud = await startScriptedCloud({ ai: { api_key: 'any key', base_url: model.url, model: 'scripted' } })
  server = await startServer({ ...cloud.variables, JWT_SECRET: randomUUID() })
  await server.signIn()
  mivo = await server.addWorkspace('mivo')
  await enter()
})
afterAll(async () => {
  // The server goes first because it is the client of the other two; those can then close side by
  // side.
  await server.stop()
  await Promise.all([model.close(), cloud.close()])
})

/**
 * Needed after each restart, since the old socket ended with the old process. It replaces the
 * shared socket and talk, so conversations opened before must be opened again.
 */
async function enter(): Promise<void> {
  await server.signIn()
  socket = await server.openSocket()
  talk = openConversation(socket, mivo.key)
}

/**
 * Runs one admin tool in one turn and returns its result. The queue is overwritten, not extended.
 * Without a decision no card is awaited, which suits listings and previews. A reply that is not a
 * JSON object, such as an error text, comes back as { reply }.
 */
async function ask(words: string, tool: string, input: object, decision?: 'allow_once' | 'deny') {
  calls = [{ name: `mcp__workspace-admin__${tool}`, input: { ...input } }]
  const turn = talk.say(words)
  if (decision) await talk.answer(await turn.card(), { decision })
  await turn.ended
  const reply = turn.reply()
  return reply.startsWith('{') ? JSON.parse(reply) : { reply }
}

const listWorkspaces = async (): Promise<Frame[]> => server.json('GET', '/api/projects')
/**
 * Returns a list, so that a test can tell none from one and one from two of the same name.
 */
const find = async (displayName: string) =>
  (await listWorkspaces()).filter((workspace) => workspace.displayName === displayName)
const listStaff = async (workspaceId = ''): Promise<Frame[]> =>
  (await server.json('GET', `/api/mivo/employees?workspaceId=${encodeURIComponent(workspaceId)}`)).data

test('a starter playbook stands after one yes, and the first turn there knows its rules', async () => {
  const { data } = await ask('有哪些蓝图', 'list_org_playbooks', {})
  expect(data.summary).toMatchObject({ count: 2, invalid: 0 })
  const playbookId = 'starter-daily-assistant'
  expect(await ask('先看看', 'apply_org_playbook', { playbookId }, 'deny')).toBeDefined()
  // A denied card must leave nothing behind, and the same playbook can still be applied
  // afterwards.
  expect(await find('日常事务')).toEqual([])

  const built = await ask('组建吧', 'apply_org_playbook', { playbookId }, 'allow_once')
  expect(built).toMatchObject({ executed: true, data: { outcome: 'completed' } })
  const [desk] = await find('日常事务')
  expect((await listStaff()).map(({ name }) => name).sort()).toEqual(['周宁', '许文'])
  const state = join(mivo.folder, 'playbooks/state', `${playbookId}.json`)
  // The mask drops the file type bits from the mode; what is left must be read and write for the
  // owner alone.
  expect(statSync(state).mode & 0o777).toBe(0o600)

  // Conversations are opened by the workspace's key in name; displayName is only what people see.
  await openConversation(socket, desk!.name).say('你好').ended
  // The whole body is searched, so it does not matter in which part of the request the rules and
  // the skill reach the model.
  const request = JSON.stringify(model.requests.findLast(({ said }) => said.endsWith('你好'))!.body)
  expect(request).toContain('只写材料里有的人、时间和数字')
  expect(request).toContain('daily-desk')
})

test('the plan names what is in the way, and every program; what has changed since needs a new yes', async () => {
  const playbook = {
    meta: { id: 'lab', name: '实验室', version: '1.0.0' },
    workspaces: [
      {
        id: 'lab',
        name: 'lab',
        displayName: 'Mivo',
        mcpServers: [
          { name: 'notes', command: 'node', args: ['notes.js', '--token=tk-1234567890'] },
          { name: 'crm', url: 'https://crm.example/mcp', envRequired: ['CRM_KEY'] },
        ],
      },
    ],
    employees: [{ id: 'clerk', name: '小实', skills: [{ name: 'daily-desk' }] }],
  }
  const folder = join(mivo.folder, 'playbooks/lab')
  // The merge is shallow: a changed key replaces the whole list, so passing employees as []
  // removes the clerk together with the skill that is in the way.
  const write = (change: object = {}) =>
    writeFileSync(join(folder, 'playbook.json'), JSON.stringify({ ...playbook, ...change }))
  mkdirSync(join(folder, 'skills/daily-desk'), { recursive: true })
  writeFileSync(
    join(folder, 'skills/daily-desk/SKILL.md'),
    '---\nname: daily-desk\ndescription: another\n---\n',
  )
  write()
  // A preview without a yes. It must show the command that would run, but not the token among its
  // arguments.
  const preview = await ask('看看方案', 'apply_org_playbook', { playbookId: 'lab' })
  const { plan: planned } = preview.data
  expect(planned).toMatchObject({
    ready: false,
    blockers: [expect.stringContaining('助手自己的空间'), expect.stringContaining('同名技能「daily-desk」')],
    summary: { toolServers: [expect.stringContaining('node notes.js'), 'crm：https://crm.example/mcp'] },
  })
  expect(JSON.stringify(preview)).not.toContain('tk-1234567890')

  const [workspace] = playbook.workspaces
  write({ workspaces: [{ ...workspace, displayName: '实验室' }], employees: [] })
  // Done by hand instead of through ask, because the file has to change between the card and the
  // answer.
  calls = [{ name: 'mcp__workspace-admin__apply_org_playbook', input: { playbookId: 'lab' } }]
  const turn = talk.say('组建实验室')
  const card = await turn.card()
  expect(JSON.stringify(card)).toContain('crm.example')
  // The yes was given to a plan with 实验室. Once the file says 新实验室 that plan no longer holds, so
  // the turn must end in PLAN_STALE with neither workspace made.
  write({ workspaces: [{ ...workspace, displayName: '新实验室' }], employees: [] })
  await talk.answer(card, { decision: 'allow_once' })
  await turn.ended
  expect(turn.reply()).toContain('PLAN_STALE')
  expect([...(await find('实验室')), ...(await find('新实验室'))]).toEqual([])

  const built = await ask('那就按新的', 'apply_org_playbook', { playbookId: 'lab' }, 'allow_once')
  // The one gap is the crm server, which requires CRM_KEY and has no value for it yet; notes
  // requires nothing.
  expect(built).toMatchObject({ executed: true, data: { summary: { gaps: 1 } } })
  expect(built.data.userFacingNotes[1]).toContain('待接线')
  const wire = {
    workspaceId: '新实验室',
    name: 'crm',
    url: 'https://crm.example/mcp',
    headers: { CRM_KEY: 'ck-987654' },
  }
  const wired = await ask('接上', 'configure_workspace_mcp', wire, 'allow_once')
  expect(wired.data.server).toMatchObject({ name: 'crm', headerNames: ['CRM_KEY'], confirmed: true })
  // The card travels over the socket and is not part of what ask returns, so the recorded frames
  // are searched. It names the header that will be sent, not its value.
  expect(JSON.stringify(socket.frames)).toContain('连接：https://crm.example/mcp（会交给它：CRM_KEY）')
  const listed = await ask('有哪些工具', 'list_workspace_mcp', { workspaceId: '新实验室' })
  expect(listed.data.servers.map(({ name }: Frame) => name)).toEqual(['notes', 'crm'])
  expect(JSON.stringify([wired, listed])).not.toMatch(/ck-987654|tk-1234567890/)
})

/**
 * The index ties the parts together: room-1 is 右间, its clerk-1 is 小右. Later tests rely on this
 * when they name /workspaces/room-1.
 */
const plan = {
  meta: { id: 'twins', name: '两间办公室', version: '1.0.0' },
  workspaces: ['左间', '右间', '中间'].map((displayName, at) => ({
    id: `room-${at}`,
    name: `room-${at}`,
    displayName,
    claudeMd: `# ${displayName}`,
    directives: [{ id: 'order', content: '先到先办。' }],
  })),
  employees: ['小左', '小右', '小中'].map((name, at) => ({ id: `clerk-${at}`, name })),
  assignments: [0, 1, 2].map((at) => ({ employee: `clerk-${at}`, workspace: `room-${at}` })),
}

function writePlaybook(playbook: typeof plan): void {
  const folder = join(mivo.folder, 'playbooks', playbook.meta.id)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'playbook.json'), JSON.stringify(playbook))
}

/**
 * Before the first run has written a file this gives an empty set of steps, so a count reads 0
 * instead of failing.
 */
function readState(playbookId: string): Frame {
  const path = join(mivo.folder, 'playbooks/state', `${playbookId}.json`)
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : { steps: {} }
}

/** Kills the server as soon as so many steps are done. */
async function killAfter(steps: number, playbookId: string): Promise<void> {
  // The turn is not awaited to its end, since the server dies in the middle of it. The caller has
  // to restart the server and call enter.
  calls = [{ name: 'mcp__workspace-admin__apply_org_playbook', input: { playbookId } }]
  const turn = talk.say('组建')
  await talk.answer(await turn.card(), { decision: 'allow_once' })
  const countSteps = () => Object.keys(readState(playbookId).steps).length
  // Polling each millisecond keeps the kill close to the wanted step. More steps may finish
  // between two looks, hence at least and not exactly.
  await expect.poll(countSteps, { interval: 1 }).toBeGreaterThanOrEqual(steps)
  await server.kill()
}

test('killed wherever it was, it goes on from there, and everything stands once', async () => {
  writePlaybook(plan)
  // The counts are totals in the state file, not steps of one run: the second pass goes on from
  // what the first left and is killed once 5 are recorded.
  for (const steps of [1, 5, 9]) {
    await killAfter(steps, 'twins')
    server = await server.restart()
    await enter()
    // The killed run could not record its own end; after the restart it must stand as failed and
    // not as still running.
    expect(readState('twins').runs.at(-1)).toMatchObject({ outcome: 'failed' })
  }
  const built = await ask('接着组建', 'apply_org_playbook', { playbookId: 'twins' }, 'allow_once')
  expect(built).toMatchObject({ executed: true, data: { outcome: 'completed', summary: { preserved: 0 } } })
  const names = (await listWorkspaces()).map(({ displayName }) => displayName)
  // Comparing the full lists shows both that nothing is missing and that nothing was made twice.
  // Both sides are sorted, so the order of creation does not matter.
  expect(names.filter((name) => name.endsWith('间')).sort()).toEqual(['中间', '右间', '左间'].sort())
  const staff = (await listStaff()).map(({ name }) => name)
  expect(staff.filter((name) => name.startsWith('小')).sort()).toEqual(['小中', '小右', '小左'].sort())
})

test('whatever people do with the half of an office, the next try goes on from there', async () => {
  const yards = ['东院', '西院', '南院', '北院', '中院']
  const playbookId = 'yards'
  const office = {
    meta: { id: playbookId, name: '五院', version: '1.0.0' },
    workspaces: yards.map((displayName, at) => ({
      id: `yard-${at}`,
      name: `yard-${at}`,
      displayName,
      claudeMd: `# ${displayName}`,
      directives: [{ id: 'gate', content: '随手关门。' }],
    })),
    employees: yards.map((name, at) => ({ id: `keeper-${at}`, name: `${name}管家` })),
    assignments: yards.map((_, at) => ({ employee: `keeper-${at}`, workspace: `yard-${at}` })),
  }
  writePlaybook(office)
  // All workspaces, all employees, and the first of them is where it belongs.
  await killAfter(21, playbookId)
  const { workspaces } = readState(playbookId)
  const places = yards.map((_, at): Place => workspaces[`yard-${at}`])
  // Each yard meets another fate, in the order of the list: 东院 is renamed, 西院 deleted, 南院
  // archived, 北院 taken over and 中院 lost.
  const [renamed, deleted, archived, taken, lost] = places as [Place, Place, Place, Place, Place]
  const newPlace = join(server.workspaceRoot, '南边的院子')
  // Moved while no server is running, so the new place has to be found at the next start and not
  // by watching.
  renameSync(renamed.workspacePath, newPlace)
  server = await server.restart()
  await enter()
  const change = (method: string, { projectName }: Place, body: object, way = '') =>
    server.json(method, `/api/projects/${encodeURIComponent(projectName)}${way}`, body)
  // With deleteWorkspace the folder goes too; without it the workspace is only archived. The lost
  // one is archived and then its folder is removed behind the server's back.
  await change('DELETE', deleted, { force: true, deleteWorkspace: true })
  await change('DELETE', archived, { force: true })
  await change('DELETE', lost, { force: true })
  rmSync(lost.workspacePath, { recursive: true })
  await change('PUT', taken, { displayName: '我的院子' }, '/rename')
  writeFileSync(join(taken.workspacePath, 'CLAUDE.md'), '# 我自己的')

  const preview = await ask('看看方案', 'apply_org_playbook', { playbookId })
  // Only the archived yard stops the plan. The deleted and the lost one are no blockers, as they
  // can be made again.
  expect(preview.data.plan.blockers).toEqual([expect.stringContaining('「南院」已归档')])
  expect(await listStaff(renamed.projectName)).toEqual([])
  const restore = { workspaceId: archived.projectName, action: 'restore' }
  await ask('恢复南院', 'manage_workspace_lifecycle', restore, 'allow_once')
  const built = await ask('接着组建', 'apply_org_playbook', { playbookId }, 'allow_once')
  expect(built).toMatchObject({ executed: true, data: { outcome: 'completed' } })

  const now = readState(playbookId).workspaces
  const folders = yards.map((_, at): string => now[`yard-${at}`].workspacePath)
  const listed = (await listWorkspaces()).map(({ fullPath }) => fullPath)
  // The renamed folder no longer begins with yard, so it is recognised by its full path.
  const isOfYards = (path: string) => path === newPlace || basename(path).startsWith('yard')
  expect(listed.filter(isOfYards).sort()).toEqual(folders.toSorted())
  // Positions 0, 2 and 3 must still be in the folders they had. The deleted and the lost yard, 1
  // and 4, are made anew and left out of this comparison.
  const kept = [folders[0], ...folders.slice(2, 4)]
  expect(kept).toEqual([newPlace, archived.workspacePath, taken.workspacePath])
  expect(readFileSync(join(taken.workspacePath, 'CLAUDE.md'), 'utf8')).toContain('# 我自己的')
  for (const [at, name] of yards.entries()) {
    // Matching a list of one also checks the length: each yard has its own keeper and nobody else.
    expect(await listStaff(now[`yard-${at}`].projectName)).toMatchObject([{ name: `${name}管家` }])
  }

  writePlaybook({
    ...office,
    meta: { ...office.meta, version: '1.1.0' },
    workspaces: office.workspaces.map((each) => ({ ...each, claudeMd: `${each.claudeMd}，新的一版` })),
  })
  const { data } = await ask('更新', 'update_org_playbook', { playbookId })
  // The new version alters five texts. Four are plain changes; yard-3 is a conflict, because its
  // CLAUDE.md was rewritten by hand. No decision is given, so this is only the plan.
  expect(data.plan).toMatchObject({ gaps: [], conflicts: [{ path: '/workspaces/yard-3/claudeMd' }] })
  expect(data.plan.changes).toHaveLength(4)
})

test('an archived workspace lets nobody in, also after a restart, until it is brought back', async () => {
  const [left] = await find('左间')
  const { name: key, fullPath } = left!
  const countWorkers = async () => (await listStaff(key)).length
  expect(await countWorkers()).toBe(1)
  const work = openConversation(socket, key)
  await work.say('先说一句').ended
  // Does nothing until the held request arrives. The executor of the inner promise runs at once,
  // so finish is the real one by the time isAsked lets the test go on.
  let finish = () => {}
  const isAsked = new Promise<void>((resolve) => {
    held = () => {
      resolve()
      return new Promise((go) => {
        finish = () => go('好了')
      })
    }
  })
  const turn = work.say('慢慢做')
  await isAsked
  // Cleared before anything else is said; otherwise the next turn would hang on the same promise.
  held = null
  // Archiving must end the turn that is still waiting for the model, while the folder and its
  // files stay.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(key)}`, { force: true })
  expect(await turn.ended).toMatchObject({ type: 'session-aborted' })
  finish()
  expect(existsSync(join(fullPath, 'CLAUDE.md'))).toBe(true)
  expect(await countWorkers()).toBe(0)
  expect(await find('左间')).toEqual([])
  const refused = async () => {
    const turn = openConversation(socket, key).say('在吗')
    await turn.ended
    return JSON.stringify(turn.frames())
  }
  expect(await refused()).toContain('WORKSPACE_ARCHIVED')
  await server.stop()
  server = await server.restart()
  await enter()
  expect(await refused()).toContain('WORKSPACE_ARCHIVED')

  await ask(
    '把左间恢复了吧',
    'manage_workspace_lifecycle',
    { workspaceId: '左间', action: 'restore' },
    'allow_once',
  )
  expect(await find('左间')).toHaveLength(1)
  const back = openConversation(socket, key).say('回来了')
  expect(await back.ended).toMatchObject({ exitCode: 0 })
  const { sessions } = await server.json('GET', `/api/projects/${encodeURIComponent(key)}/sessions`)
  // One session is the conversation before archiving, with its two turns, the other the one after
  // the return. The two refused attempts must not leave any.
  expect(sessions).toHaveLength(2)

  // Somebody changes their mind while it is still leaving.
  const leaving = server.json('DELETE', `/api/projects/${encodeURIComponent(key)}`, { force: true })
  // The deletion is deliberately not awaited yet. The request is repeated until it is accepted, so
  // it can fall into the middle of the leaving, and the return must win.
  const bringBack = async () =>
    (await server.request('POST', '/api/projects/create-manual', { path: fullPath })).ok
  await expect.poll(bringBack, { interval: 1 }).toBe(true)
  await leaving
  const stays = openConversation(socket, key).say('还是留下')
  expect(await stays.ended).toMatchObject({ exitCode: 0 })
})

test('after a deletion a new folder of the same name begins anew', async () => {
  const [{ name: key, fullPath }] = (await find('右间')) as [Frame]
  // It is archived first, and on no list any more.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(key)}`, { force: true })
  // Who works there is told by the copy of a damaged file.
  writeFileSync(join(mivo.folder, 'registry.json'), '{')
  const removal = { workspaceId: '右间', action: 'delete' }
  await ask('右间不要了', 'manage_workspace_lifecycle', removal, 'allow_once')
  expect(existsSync(fullPath)).toBe(false)
  const begin = async () => {
    await server.addWorkspace(basename(fullPath))
    // This file marks the new folder, so that its survival can be checked after the late yes.
    writeFileSync(join(fullPath, 'new.md'), 'new')
  }
  await begin()
  // A yes to the deletion of one folder is none to that of the next in its place.
  calls = [
    { name: 'mcp__workspace-admin__manage_workspace_lifecycle', input: { ...removal, workspaceId: key } },
  ]
  const late = talk.say('这间也不要了')
  const card = await late.card()
  const gone = { force: true, deleteWorkspace: true }
  // While the card is open, the folder it speaks of is deleted and another is put in the same
  // place. Path and key are the same again, so they alone cannot tell the two apart.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(key)}`, gone)
  await begin()
  await talk.answer(card, { decision: 'allow_once' })
  await late.ended
  expect(late.reply()).toContain('PLAN_STALE')
  expect(existsSync(join(fullPath, 'new.md'))).toBe(true)

  const turn = openConversation(socket, key).say('这里是新的')
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  // The employee outlives the workspace: 小右 is still on the staff list and can be assigned again
  // below.
  expect(JSON.stringify(await listStaff())).toContain('小右')

  // Nor does the playbook take it for the one that it has made.
  const workspaces = plan.workspaces.map((each) => ({ ...each, claudeMd: '# 新的一版' }))
  const next = { ...plan, meta: { ...plan.meta, version: '1.1.0' }, workspaces }
  writeFileSync(join(mivo.folder, 'playbooks/twins/playbook.json'), JSON.stringify(next))
  const { data } = await ask('更新', 'update_org_playbook', { playbookId: 'twins' })
  // The conflict is the workspace as a whole, with local null, and not merely its claudeMd. It is
  // also the only one, so the other two rooms still count as the playbook's own.
  expect(data.plan.conflicts).toMatchObject([{ path: '/workspaces/room-1', local: null }])
  // Choosing target settles the conflict in favour of the playbook, which then makes a room of its
  // own and puts 小右 there.
  const anew = { playbookId: 'twins', resolutions: { '/workspaces/room-1': 'target' } }
  await ask('再建一间', 'update_org_playbook', anew, 'allow_once')
  const { projectName } = readState('twins').workspaces['room-1']
  expect(await listStaff(projectName)).toMatchObject([{ name: '小右' }])
})

test('a folder that people rename keeps its people, and stays its playbook’s', async () => {
  const [{ fullPath }] = (await find('中间')) as [Frame]
  const renamed = join(server.workspaceRoot, '改了名')
  renameSync(fullPath, renamed)
  const known = () => readFileSync(join(mivo.folder, 'playbooks/state/twins.json'), 'utf8')
  // The server is running during this rename, so the test waits until the new path has reached the
  // playbook's state file.
  await expect.poll(known).toContain(renamed)
  // Looked up by path, since the key may have changed along with the folder's name.
  const { name } = (await listWorkspaces()).find((workspace) => workspace.fullPath === renamed)!
  expect(await listStaff(name)).toMatchObject([{ name: '小中' }])
})

/** As the cloud delivers it. */
function release(version: string, more: object = {}) {
  // The validated manifest is used both for the bundle and for the hash, so the two agree. The
  // fields in more come last and win, which lets a test deliver a wrong checksum.
  const manifest = validatePlaybookManifest({
    meta: { id: 'finance', name: '财务小组', version },
    workspaces: [{ id: 'books', name: 'books', displayName: '账房', claudeMd: `# ${version}` }],
  })
  const bundle = zipSync({ 'playbook.json': Buffer.from(JSON.stringify(manifest)) })
  return {
    id: 'finance',
    version,
    catalog_id: 'catalog-1',
    manifest_hash: fingerprintManifest(manifest),
    ...cloud.bundle(`finance-${version}`, bundle),
    ...more,
  }
}
const definition = () => join(mivo.folder, 'playbooks-cloud/finance/playbook.json')
const deliveredVersion = () => JSON.parse(readFileSync(definition(), 'utf8')).meta.version
const readDuties = (sql: string) => rows(join(server.workspaceRoot, '.sorvane/proactive.db'), sql) as Frame[]
/** What the assistant makes of the playbook; each time in an organisation is another work. */
const followed = () =>
  readDuties(`SELECT state, mustReason, (SELECT COUNT(*) FROM mivo_work) AS works,
      (SELECT COUNT(*) FROM mivo_events WHERE consumed = 0 AND localEpoch = mivo_work.localEpoch) AS facts,
      (SELECT COUNT(*) FROM mivo_wakes WHERE workKey = mivo_work.workKey AND status IN ('pending', 'running')) AS wakes
    FROM mivo_work ORDER BY rowid DESC LIMIT 1`)[0]
/**
 * No unconsumed facts and no pending or running wake: the assistant has nothing left to do for the
 * work.
 */
const REST = { facts: 0, wakes: 0 }
const READY = 'kavro.playbook.definition.ready.v1'
/**
 * In the order of insertion, so the last element is the newest fact of that organisation.
 */
const factsOf = (orgId: string) =>
  readDuties('SELECT payload FROM mivo_events ORDER BY rowid')
    .map(({ payload }) => JSON.parse(payload))
    .filter(({ scope }) => scope.identity.orgId === orgId)
/**
 * Counts model requests, not messages to the user. One telling can take several, so tests compare
 * two counts instead of expecting a fixed number.
 */
const countTold = () => model.requests.filter(({ said }) => said.startsWith(PROACTIVE_SOURCE_MARKER)).length
const receipts = () => cloud.requests.filter(({ what }) => what.endsWith('/playbook-applications/catalog-1'))
async function restart() {
  await server.stop()
  server = await server.restart()
  await enter()
}
/** The assistant goes on with it only where its user has heard of it. */
async function changePlaybook(tool: 'apply_org_playbook' | 'update_org_playbook') {
  // Takes the conversation of the newest work and makes it the shared talk, so ask speaks there.
  // The next enter sets talk back.
  const [work] = readDuties('SELECT conversationId FROM mivo_work ORDER BY rowid DESC LIMIT 1')
  talk = openConversation(socket, mivo.key, work!.conversationId)
  return ask('好，就这样办', tool, { playbookId: 'finance' }, 'allow_once')
}

test('a playbook that the organisation delivers is told once, and never again when it stands', async () => {
  await server.json('POST', '/api/onboarding/complete', {})
  cloud.configuration.playbooks = [release('1.0.0')]
  const isBegun = () =>
    rows(join(server.workspaceRoot, '.sorvane/auth.db'), 'SELECT key FROM kavro_deliveries').length > 0
  // Two moments to die at: once the delivery is recorded in the database, and once the definition
  // is on disk. After both, there must still be one work and one fact.
  for (const isOnTheWay of [isBegun, () => existsSync(definition())]) {
    // The kill breaks this request off, so its failure is swallowed; it is awaited below to be
    // settled before the restart.
    const signingIn = server.signIn().catch(() => {})
    await expect.poll(isOnTheWay, { interval: 1 }).toBe(true)
    await server.kill()
    await signingIn
    server = await server.restart({
      NODE_OPTIONS: `--import=${new URL('./kit/clockAhead.ts', import.meta.url).href}`,
    })
  }
  await enter()
  // Nobody speaks of it to a user who is still to be welcomed.
  const held = { facts: 0, wakes: 1, works: 1, state: 'deferred_to_voyage', mustReason: 'needs_action' }
  await expect.poll(followed).toEqual(held)
  expect(countTold()).toBe(0)
  await server.json('POST', '/api/onboarding/ceremony', {})
  server.process.kill('SIGUSR2')
  const told = { ...REST, works: 1, state: 'waiting_user', mustReason: 'needs_action' }
  await expect.poll(followed).toEqual(told)
  expect(factsOf('org-1').map(({ type }) => type)).toEqual([READY])
  const times = countTold()
  await restart()
  await expect.poll(followed).toEqual(told)

  // The playbook is applied while the cloud cannot take the receipt, and the server is killed
  // before the cloud is back. The receipt must therefore survive the restart and arrive once.
  cloud.isDown = true
  expect(await changePlaybook('apply_org_playbook')).toMatchObject({ executed: true })
  await server.kill()
  cloud.isDown = false
  server = await server.restart()
  await enter()
  await expect.poll(followed).toEqual({ ...told, state: 'done', mustReason: null })
  await expect.poll(receipts).toHaveLength(1)
  expect(receipts()[0]!.body).toMatchObject({ status: 'APPLIED', applied: { version: '1.0.0' } })
  await restart()
  // After another restart neither the telling nor the receipt is repeated.
  expect([countTold(), receipts().length]).toEqual([times, 1])

  cloud.configuration.playbooks = [release('2.0.0', { checksum: 'f'.repeat(64) })]
  await server.signIn()
  await expect.poll(() => factsOf('org-1').at(-1)!.data.errorCode).toBe('BUNDLE_CHECKSUM_MISMATCH')
  // A bundle that fails its checksum must not replace the definition that is already there.
  expect(deliveredVersion()).toBe('1.0.0')
  // The assistant may keep a new release to itself: the page has to tell it.
  cloud.configuration.playbooks = [release('2.0.0')]
  await server.signIn()
  const { data } = await socket.next('config-change-applied')
  expect(data).toMatchObject({ owned: false, items: [{ key: 'finance', detail: { toVersion: '2.0.0' } }] })
})

test('another organisation’s playbook of the same name begins anew, and the former one goes on when it is back', async () => {
  // Kept so that the first organisation can come back below as exactly the same member.
  const { member } = cloud
  cloud.member = { ...member!, org_id: 'org-2' }
  cloud.configuration.playbooks = [release('1.0.0')]
  await enter()
  const told = { ...REST, works: 2, state: 'waiting_user', mustReason: 'needs_action' }
  await expect.poll(followed).toEqual(told)
  // The playbook has the same id in both organisations, yet org-2 gets its own fact and its own
  // work, the second in the table.
  expect(factsOf('org-2').map(({ type }) => type)).toEqual([READY])

  cloud.member = member
  cloud.configuration.playbooks = [release('3.0.0')]
  await enter()
  await expect.poll(followed).toEqual({
    ...told,
    works: 3,
    mustReason: null,
  })
  const { playbooks } = cloud.configuration
  // With the release withdrawn, a yes must not carry out the update. The error is not JSON, so ask
  // hands it back as reply.
  cloud.configuration.playbooks = []
  expect(await changePlaybook('update_org_playbook')).toMatchObject({
    reply: expect.stringContaining('PLAYBOOK_PLAN_STALE'),
  })
  cloud.configuration.playbooks = playbooks
  const updated = await changePlaybook('update_org_playbook')
  expect(updated).toMatchObject({ executed: true, data: { status: 'APPLIED', appliedVersion: '3.0.0' } })
  // The update must change the existing 账房 and not put a second one beside it.
  expect(await find('账房')).toHaveLength(1)
})
