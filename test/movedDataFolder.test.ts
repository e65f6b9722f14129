import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { createShellEnvironment } from '../desktop/environment.ts'
import { createFakePlatform } from '../desktop/platform/fakePlatform.ts'
import { createShell, runShell, type Shell } from '../desktop/shell.ts'
import type { Frame } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** One of them ends like another, one lies within another, and one has a name that no folder of ours can have. */
const WORKSPACES = ['Sales', 'Team Sales', 'Team Sales/Sales', '销售']

const ends: (() => unknown)[] = []
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end()
})

test('a person goes on in the moved folder where the work was left in the old one', async () => {
  const model = await startScriptedModel(obedientModel)
  ends.push(() => model.close())
  const platform = createFakePlatform()
  const source = join(platform.root, 'My Data')
  // The old name is the beginning of the new one, behind a space that might end it.
  const target = join(platform.root, 'My Data 2')
  const before = await serve(source, model)
  const tab = await before.openSocket()
  const sessions = new Map<string, string>()
  for (const name of WORKSPACES) {
    const { key, folder } = await before.addWorkspace(name)
    writeFileSync(join(folder, 'own.txt'), `This stands in ${folder}`)
    await before.json('POST', '/api/git/init', { project: key })
    const talk = openConversation(tab, key)
    await talk.say('please write notes.txt "first"').ended
    sessions.set(name, talk.sessionId!)
    const session = `/api/projects/${encodeURIComponent(key)}/sessions/${talk.sessionId}`
    await before.json('PATCH', session, { displayName: `Notes of ${name}` })
    const tool = { command: process.execPath, args: [join(folder, 'tool.js')] }
    await before.json('POST', '/api/mcp/cli/add', {
      ...tool,
      name: 'here',
      scope: 'project',
      workspacePath: folder,
    })
    await before.json('POST', '/api/mcp/cli/add', { ...tool, name: 'everywhere' })
  }
  await tab.close()
  // Nothing is tidied up: what the databases were told last is still in their write-ahead logs.
  await before.kill()

  const shell = await startShell(platform, source, model)
  const moved = await shell.relocation.relocateWorkspace({ mode: 'move', targetPath: target })
  expect(moved).toMatchObject({
    success: true,
    workspacePath: target,
    previousPath: source,
    keepSession: true,
  })
  const { warnings } = await shell.relocation.inspectWorkspaceTarget(join(platform.root, 'Other'), 'new')
  expect(warnings).toEqual([expect.stringContaining(`、${WORKSPACES.length} 个会话、`)])
  await shell.server.stopEmbeddedServerAndWait()

  const after = await serve(target, model)
  const newTab = await after.openSocket()
  const projects = await after.json('GET', '/api/projects')
  const { servers } = await after.json('GET', '/api/mcp/cli/list')
  expect(servers.map(({ confirmed }: Frame) => confirmed)).toEqual(
    [...WORKSPACES, 'everywhere'].map(() => true),
  )
  for (const name of WORKSPACES) {
    const folder = join(target, name)
    const { name: key } = projects.find((project: Frame) => project.fullPath === folder)
    const sessionId = sessions.get(name)!
    const project = `/api/projects/${encodeURIComponent(key)}`
    const listed = { sessions: [{ id: sessionId, displayName: `Notes of ${name}` }] }
    expect(await after.json('GET', `${project}/sessions`)).toMatchObject(listed)
    await openConversation(newTab, key, sessionId).say('please write second.txt "second"').ended
    const heard = model.requests.findLast(({ said }) => said.includes('second.txt'))
    expect(JSON.stringify(heard?.body.messages)).toContain('notes.txt')

    const { snapshots } = await after.json('GET', `${project}/snapshots`)
    await after.json('POST', `${project}/snapshots/${snapshots.at(-1).commitId}/rollback`)
    expect(readdirSync(folder).filter((file) => file.endsWith('.txt'))).toEqual(['own.txt'])
    expect(readFileSync(join(folder, 'own.txt'), 'utf8')).toBe(`This stands in ${join(source, name)}`)
    const status = await after.json('GET', `/api/git/status?${new URLSearchParams({ project: key })}`)
    expect(status).toMatchObject({ branch: 'main', modified: [], deleted: [] })
  }
  await newTab.close()
})

async function serve(root: string, model: ScriptedModel): Promise<RunningServer> {
  const server = await startServer({
    WORKSPACE_PATH: root,
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
  })
  ends.push(() => server.stop())
  await server.signIn()
  return server
}

/** The application with its real server, on a desktop without a screen. */
async function startShell(
  platform: ReturnType<typeof createFakePlatform>,
  root: string,
  model: ScriptedModel,
): Promise<Shell> {
  const variables = {
    PATH: process.env.PATH,
    HOME: platform.folders.home,
    LANG: 'C.UTF-8',
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
  }
  const env = createShellEnvironment(platform, variables, { out() {}, err() {} })
  const shell = createShell(env)
  await shell.settings.writeDesktopSettings({ workspaceRootPath: root })
  await runShell(env, shell)
  ends.push(() => env.closing.closeAll())
  return shell
}
