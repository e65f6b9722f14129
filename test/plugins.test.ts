/*
 * Takes a packed plugin through its life in a running server: upload, a call of its tool by the
 * agent, a refused second upload, and removal. The scripted model decides from the text of the
 * message alone whether a tool is called, so the test steers the agent by what it says. The model
 * has to start first, because the server is given its address.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

const program = readFileSync(fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url)), 'utf8')

let model: ScriptedModel
let server: RunningServer
beforeAll(async () => {
  // A tool result is looked at before the name: "call x" leads to a call of x, and the request
  // that brings the result is answered with its text. That is why the test can parse the turn's
  // reply as the tool's JSON.
  model = await startScriptedModel(({ said, toolResults }) => {
    const name = /call (\S+)/.exec(said)?.[1]
    return toolResults[0]?.text ?? (name ? { toolCalls: [{ name, input: {} }] } : 'Well')
  })
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * The placeholder has to reach the server as literal text, so the args read
 * ${CLAUDE_PLUGIN_ROOT}/run.ts.
 */
const root = ['$', '{CLAUDE_PLUGIN_ROOT}'].join('')
const node = process.execPath
const pack = (files: Record<string, string | object>) =>
  zipSync(
    Object.fromEntries(
      Object.entries(files).map(([name, content]) => [
        name,
        Buffer.from(typeof content === 'string' ? content : JSON.stringify(content)),
      ]),
    ),
  )

async function upload(archive: Uint8Array<ArrayBuffer>, name: string, fields: Record<string, string> = {}) {
  const form = new FormData()
  form.append('plugin', new Blob([archive]), name)
  for (const [field, value] of Object.entries(fields)) form.append(field, value)
  const answer = await server.request('POST', '/api/plugins/upload', form)
  // biome-ignore lint/suspicious/noExplicitAny: an answer of either shape
  return { status: answer.status, body: (await answer.json()) as any }
}

const serverNames = async () =>
  (await server.json('GET', '/api/mcp/cli/list')).servers.map(({ name }: { name: string }) => name)

test('a plugin’s tool answers in the next turn, and the plugin takes along only what is its own', async () => {
  // The person's own server has the very name that the manifest claims in injectedMcpServers.
  // Removing the plugin must not take it along.
  await server.json('POST', '/api/mcp/cli/add', { name: 'mine', command: node })
  const manifest = {
    name: 'Data-Tools',
    version: '1.2.3',
    tags: ['data'],
    injectedMcpServers: [{ name: 'mine', scope: 'user' }],
  }
  // Both file_system and file.system turn into file-system behind the plugin's prefix, so the
  // second one gets the ending -2 instead of replacing the first.
  const files = {
    'top/.claude-plugin/plugin.json': manifest,
    'top/.mcp.json': {
      file_system: { command: node, args: [`${root}/run.ts`] },
      'file.system': { command: node },
    },
    'top/run.ts': program,
    'top/commands/look.md': 'Look',
  }
  const components = { skills: 1, agents: 0, hooks: 0, mcp: 1, lsp: 0 }
  expect(await upload(pack(files), 'tools.zip')).toEqual({
    status: 200,
    body: { success: true, name: 'Data-Tools', version: '1.2.3', description: '', components },
  })
  const names = ['plugin-data-tools-file-system', 'plugin-data-tools-file-system-2']
  expect(await serverNames()).toEqual(expect.arrayContaining(names))

  const { key } = await server.addWorkspace('work')
  const turn = openConversation(await server.openSocket(), key).say(`call mcp__${names[0]}__look`)
  await turn.ended
  expect(JSON.parse(turn.reply())).toMatchObject({ called: 'look' })

  expect((await upload(pack(files), 'tools.zip')).body).toMatchObject({
    success: false,
    code: 'PLUGIN_EXISTS',
  })
  const { data } = await server.json('DELETE', '/api/plugins/Data-Tools')
  expect(data.mcpCleanup).toEqual({ removed: names.map((name) => ({ name, scope: 'user' })), failed: [] })
  // An exact list: both servers of the plugin are gone, and nothing else is.
  expect(await serverNames()).toEqual(['mine'])
  expect(existsSync(join(server.workspaceRoot, '.system', 'plugins', 'Data-Tools'))).toBe(false)
})
