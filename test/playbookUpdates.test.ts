import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import type { ModelReply } from './kit/modelReply.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** A playbook goes on to its next releases while people work with what it has made, and is made anew from that. */

type Calls = NonNullable<ModelReply['toolCalls']>

let model: ScriptedModel
let server: RunningServer
let mivo: string
let socket: ChatSocket
let talk: Conversation
/** What the assistant does next, one call after the other; what can be confirmed is called once more. */
let calls: Calls = []
/** Lets the employee who is at work go on. */
let goOn: () => void = () => {}

beforeAll(async () => {
  model = await startScriptedModel(async ({ toolResults: [result], body, said }) => {
    if (said.endsWith('慢慢来')) await new Promise<void>((resolve) => (goOn = resolve))
    const { confirmationPlanId, data } = result?.text.startsWith('{') ? JSON.parse(result.text) : {}
    if (confirmationPlanId) {
      const blocks = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
      const { name, input } = blocks.findLast(({ type }) => type === 'tool_use')!
      if (!input.confirmationToken) {
        const { planId } = data
        return {
          toolCalls: [
            { name, input: { ...input, dryRun: false, confirmationPlanId, ...(planId && { planId }) } },
          ],
        }
      }
    }
    // Titles are asked for without tools.
    const call = body.tools?.some(({ name }) => name === 'Read') && calls.shift()
    return call ? { toolCalls: [call] } : (result?.text ?? '好的')
  })
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  mivo = (await server.addWorkspace('mivo')).key
  await open()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

async function open(): Promise<void> {
  socket = await server.openSocket()
  talk = openConversation(socket, mivo)
}

/** Lets the assistant use one of its tools; with a yes to what it shows first. */
async function use(tool: string, input: object, says: 'yes' | 'nothing' = 'nothing') {
  calls = [{ name: `mcp__workspace-admin__${tool}`, input: { ...input } }]
  const turn = talk.say('请办一下')
  if (says === 'yes') await talk.answer(await turn.card(), { decision: 'allow_once' })
  await turn.ended
  const reply = turn.reply()
  return reply.startsWith('{') ? JSON.parse(reply) : { reply }
}

const playbookId = 'desk-team'
const home = () => join(server.workspaceRoot, 'mivo', 'playbooks')

const desk = {
  id: 'desk',
  name: 'desk',
  displayName: '前台',
  claudeMd: '这里接待访客。',
  skills: [{ name: 'count' }],
}
const archive = { id: 'archive', name: 'archive', displayName: '档案室' }
const order = { id: 'order', content: '按日期' }

/** Lays a release of the playbook where people keep theirs. */
function release(
  version: string,
  { tone = '说话简短', skill = '先数一遍', greeting = '', servers = {}, others = {} } = {},
) {
  const folder = join(home(), playbookId)
  if (greeting) {
    mkdirSync(join(folder, 'skills', 'greet'), { recursive: true })
    writeFileSync(join(folder, 'skills', 'greet', 'SKILL.md'), greeting)
  }
  mkdirSync(join(folder, 'skills', 'count'), { recursive: true })
  const head = `---\nname: count\nversion: ${version}\ndescription: 数数\n---\n\n`
  writeFileSync(join(folder, 'skills', 'count', 'SKILL.md'), `${head}${skill}\n`)
  const directives = [
    { id: 'check', content: '先核对姓名' },
    { id: 'tone', content: tone },
  ]
  const manifest = {
    meta: { id: playbookId, name: '前台小组', version },
    workspaces: [{ ...desk, directives, ...servers }, others].filter((each) => 'id' in each),
    employees: [
      {
        id: 'ann',
        name: '小安',
        personaPrompt: `你接待访客，${tone}。`,
        ...(greeting && { skills: [{ name: 'greet' }] }),
      },
    ],
    assignments: [{ employee: 'ann', workspace: 'desk' }],
  }
  writeFileSync(join(folder, 'playbook.json'), JSON.stringify(manifest))
}

async function findWorkspace(displayName: string) {
  const projects = await server.json('GET', '/api/projects')
  const found = projects.filter((project: { displayName: string }) => project.displayName === displayName)
  expect(found).toHaveLength(1)
  return found[0] as { name: string; fullPath: string }
}

const read = (folder: string, ...path: string[]) => readFileSync(join(folder, ...path), 'utf8')

test('a new release comes in, and leaves what people have made of the old one', async () => {
  release('1.0.0', { others: { id: 'attic', name: 'attic', displayName: '阁楼' } })
  expect(await use('apply_org_playbook', { playbookId }, 'yes')).toMatchObject({ executed: true })
  const { name, fullPath } = await findWorkspace('前台')
  const rules = join(fullPath, 'CLAUDE.md')
  writeFileSync(rules, read(rules).replace('先核对姓名', '先核对姓名和证件'))
  writeFileSync(join(fullPath, '访客.csv'), '甲,乙')

  release('1.1.0', {
    tone: '说话亲切',
    skill: '先数两遍',
    others: { ...archive, directives: [order] },
  })
  const visit = openConversation(socket, name).say('慢慢来')
  await expect.poll(() => model.requests.some(({ said }) => said.endsWith('慢慢来'))).toBe(true)
  const busy = await use('update_org_playbook', { playbookId }, 'yes')
  expect(JSON.stringify(busy)).toContain('PLAYBOOK_WORKSPACE_BUSY')
  goOn()
  await visit.ended

  const updated = await use('update_org_playbook', { playbookId }, 'yes')
  expect(updated).toMatchObject({
    executed: true,
    data: { status: 'APPLIED_WITH_OVERRIDES', appliedVersion: '1.1.0' },
  })
  expect(read(rules)).toContain('先核对姓名和证件')
  expect(read(rules)).toContain('说话亲切')
  expect(read(fullPath, '.claude/skills/count/SKILL.md')).toContain('先数两遍')
  expect(read(fullPath, '访客.csv')).toBe('甲,乙')
  expect(read((await findWorkspace('档案室')).fullPath, 'CLAUDE.md')).toContain('按日期')
  // What the release no longer has belongs to the people now.
  await findWorkspace('阁楼')

  const staff = `/api/mivo/employees?workspaceId=${encodeURIComponent(name)}`
  const [ann] = (await server.json('GET', staff)).data
  await server.json('POST', `/api/mivo/employees/${ann.id}/retire`, { confirm: true })
  const resolutions = { '/employees/ann': 'target' }
  await use('update_org_playbook', { playbookId, resolutions }, 'yes')
  expect((await server.json('GET', staff)).data).toMatchObject([{ name: ann.name }])
})

const journalPath = () => {
  const folder = join(home(), 'state', 'updates')
  return join(folder, readdirSync(folder).find((name) => name.endsWith('.json'))!)
}

/** Everything that the playbook has made, as people find it. */
async function look() {
  const { fullPath } = await findWorkspace('前台')
  const { data: staff } = await server.json('GET', '/api/mivo/employees')
  const employees = staff.map(({ id }: { id: string }) =>
    read(server.workspaceRoot, 'mivo/employees', id, 'employee.yaml'),
  )
  return {
    // Each change of a rule counts, also the one that takes it back.
    rules: read(fullPath, 'CLAUDE.md').replace(/ v=\d+ /g, ' '),
    skill: read(fullPath, '.claude/skills/count/SKILL.md'),
    employees: employees.map((text: string) => text.replace(/^updatedAt.*$/gm, '')),
  }
}

/** Lets an update fail at a tool server: where its file should be lies a folder. */
async function failAt({ fullPath }: { fullPath: string }): Promise<void> {
  const inTheWay = join(fullPath, '.claude.json')
  mkdirSync(inTheWay)
  const { reply } = await use('update_org_playbook', { playbookId }, 'yes')
  expect(reply).toContain('.claude.json')
  rmSync(inTheWay, { recursive: true })
}

/** Kills the server as soon as an update has changed the first file. */
async function killAt({ fullPath }: { fullPath: string }): Promise<void> {
  const watcher = watch(fullPath)
  const hasBegun = new Promise<void>((resolve) => {
    watcher.on('change', (_, file) => file === 'CLAUDE.md' && resolve())
  })
  void use('update_org_playbook', { playbookId }, 'yes')
  await hasBegun
  await server.kill()
  watcher.close()
  server = await server.restart()
  await server.signIn()
  await open()
}

test.for([
  ['fails', '1.2.0', failAt],
  ['is killed', '1.3.0', killAt],
] as const)('an update that %s halfway is taken back to the last word', async ([how, version, cutOff]) => {
  const place = await findWorkspace('前台')
  const rules = join(place.fullPath, 'CLAUDE.md')
  // Since the last release was applied.
  writeFileSync(rules, read(rules).replace(/这里接待访客.*/, `这里接待访客，${how}。`))
  const before = await look()
  const servers = { mcpServers: [{ name: 'clock', command: 'date' }] }
  release(version, { tone: `说话温和${version}`, skill: `数到${version}`, servers })
  await cutOff(place)

  expect(JSON.parse(read(journalPath()))).toMatchObject({ status: 'FAILED_PARTIAL', appliedVersion: '1.1.0' })
  expect((await look()).rules).toContain(`说话温和${version}`)
  expect(JSON.stringify(await use('update_org_playbook', { playbookId }))).toContain('RECOVERY_REQUIRED')
  const recovered = await use('update_org_playbook', { playbookId, recovery: true }, 'yes')
  expect(recovered).toMatchObject({ executed: true, data: { appliedVersion: '1.1.0' } })
  expect(await look()).toEqual(before)
})

async function importSkill(name: string, text: string): Promise<void> {
  const form = new FormData()
  const archived = zipSync({ 'SKILL.md': Buffer.from(text) })
  form.append('file', new Blob([Uint8Array.from(archived)]), `${name}.zip`)
  form.append('force', 'true')
  expect((await server.request('POST', '/api/skills/import', form)).ok).toBe(true)
}

test('a skill that employees share is renewed for all of them, and then the release comes in', async () => {
  const greet = (words: string) => `---\nname: greet\ndescription: 问候\n---\n\n${words}\n`
  const same = { tone: '说话亲切', skill: '先数两遍', others: { ...archive, directives: [order] } }
  release('1.3.1', { ...same, greeting: greet('说你好') })
  expect(await use('update_org_playbook', { playbookId }, 'yes')).toMatchObject({ executed: true })
  const greeting = greet('说您好')
  release('1.3.2', { ...same, greeting })
  const { plan } = (await use('update_org_playbook', { playbookId })).data
  expect(plan).toMatchObject({ ready: false, gaps: [expect.stringContaining('共享技能 greet 内容不同')] })

  await importSkill('greet', greeting)
  const updated = await use('update_org_playbook', { playbookId }, 'yes')
  expect(updated).toMatchObject({ executed: true, data: { appliedVersion: '1.3.2' } })
})

test('a workspace that has proved itself becomes a playbook, and the same office stands elsewhere', async () => {
  const { name: workspaceId, fullPath } = await findWorkspace('前台')
  const secret = 'sk-4f9a1c77e2b0'
  const key = 'Zx81kQ0vP3mT7yB2nW9c'
  const tool = { name: 'clock', type: 'stdio', command: 'date', args: ['--token', secret, key, '-u'] }
  const place = { scope: 'project', workspaceName: workspaceId, workspacePath: fullPath }
  await server.json('POST', '/api/mcp/cli/add', { ...tool, ...place, env: { CLOCK_KEY: secret, LANG: 'C' } })
  await server.json('POST', '/api/mcp/cli/add', { ...tool, ...place, name: 'bell', args: [key] })
  writeFileSync(join(fullPath, '.claude/skills/count/.env'), `KEY=${secret}`)
  writeFileSync(join(fullPath, '.claude/skills/count/tips.md'), '零也算一个')
  const [{ id: teacher }] = (await server.json('GET', '/api/mivo/employees')).data
  const rules = join(server.workspaceRoot, 'mivo/employees', teacher, 'directives.md')
  writeFileSync(rules, `先问好。\n${readFileSync(rules, 'utf8')}`)
  // The workspace keeps its copy of a skill that nobody else wants any more.
  const left = { workspace: fullPath, skillName: 'sort' }
  await importSkill('sort', '---\nname: sort\ndescription: 排序\n---\n\n按姓名\n')
  await server.json('POST', '/api/workspace-skills/mount', left)
  await server.json('POST', '/api/skills/uninstall', left)

  const wanted = {
    workspaceId,
    playbookId: 'reception',
    teaching: { teacher, helloWorld: '请 TA 数一数椅子' },
  }
  const shown = await use('distill_org_playbook', wanted, 'yes')
  const warnings = expect.arrayContaining([expect.stringContaining('手写的内容')])
  expect(shown).toMatchObject({ ok: true, data: { playbookId: 'reception', version: '1.0.0', warnings } })
  const card = socket.frames.findLast(
    ({ type, data }) => type === 'progress-snapshot' && data.waits.length > 0,
  )
  expect(JSON.stringify(card)).toContain('clock：date --token [REDACTED] REDACTED -u')
  const folder = join(home(), 'reception')
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  expect(files).toContain(join('skills', 'count', 'tips.md'))
  expect(files).toContain(join('skills', 'sort', 'SKILL.md'))
  await server.json('POST', '/api/workspace-skills/unmount', left)
  expect(files.filter((file) => file.includes('.env'))).toEqual([])
  expect([secret, key].filter((each) => read(folder, 'playbook.json').includes(each))).toEqual([])
  expect(existsSync(shown.data.release.zipPath)).toBe(true)

  // Or the next version of the playbook from which it came, whose other parts stay.
  release('1.4.0', { others: archive })
  const next = { workspaceId, basePlaybookId: playbookId, version: '2.0.0' }
  expect(await use('distill_org_playbook', next, 'yes')).toMatchObject({
    data: { playbookId, replaced: true, baseCatalogId: null },
  })
  const revised = JSON.parse(read(home(), playbookId, 'playbook.json'))
  expect(revised).toMatchObject({
    meta: { id: playbookId, name: '前台小组', version: '2.0.0' },
    workspaces: [{ id: 'desk', name: 'desk', directives: [{ content: '先核对姓名和证件' }, {}] }, archive],
    employees: [{ id: 'ann', name: '小安' }],
    assignments: [{ employee: 'ann', workspace: 'desk' }],
  })

  // It differs from what is here only in the file that stayed behind: the user says which one counts.
  const { plan } = (await use('update_org_playbook', { playbookId })).data
  const path = '/workspaces/desk/skills/count/hash'
  expect(plan).toMatchObject({ ready: false, conflicts: [{ path }] })
  const decided = await use('update_org_playbook', { playbookId, resolutions: { [path]: 'local' } }, 'yes')
  expect(decided).toMatchObject({ data: { status: 'APPLIED_WITH_OVERRIDES', appliedVersion: '2.0.0' } })
  expect(read(fullPath, '.claude/skills/count/.env')).toContain(secret)
  expect(read(fullPath, '.claude.json')).toContain(key)

  const first = server
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  try {
    await server.signIn()
    mivo = (await server.addWorkspace('mivo')).key
    await open()
    cpSync(folder, join(home(), 'reception'), { recursive: true })
    const built = await use('apply_org_playbook', { playbookId: 'reception' }, 'yes')
    expect(built).toMatchObject({ executed: true, data: { summary: { gaps: 2 } } })
    const there = await findWorkspace('前台')
    const rulesIn = (place: string) => read(place, 'CLAUDE.md').replace(/ v=.+ /g, ' ')
    expect(rulesIn(there.fullPath)).toBe(rulesIn(fullPath))
    expect(read(there.fullPath, '.claude/skills/count/tips.md')).toBe('零也算一个')
    const { data: staff } = await server.json('GET', '/api/mivo/employees')
    expect(staff).toMatchObject([{ name: '小安' }])
  } finally {
    await server.stop()
    server = first
  }
})
