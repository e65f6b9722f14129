/*
 * Drives the plugin routes through a Fastify app over folders on disk, to check that installs,
 * refusals, interrupted work and restarts leave the plugin folder and the registered MCP servers
 * in agreement. `beforeEach` builds a fresh test environment and `start` wires the plugins and the
 * app on top of it. A test that closes the app and calls `start` again plays a restart, since disk
 * and server registry stay. Archives go in through `upload` and are judged by the answer, by
 * `commands` and by `left`.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import Fastify, { type FastifyInstance } from 'fastify'
import { zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestMcp, type TestMcp } from '../mcp/testMcp.ts'
import { createPlugins, type Plugins } from './index.ts'

let t: TestMcp
let folder: string
let app: FastifyInstance
let plugins: Plugins
/** A server that can't be written. */
let broken: string

beforeEach(async () => {
  t = createTestMcp()
  folder = join(t.env.paths.getSystemDir(), 'plugins')
  broken = ''
  await start()
})
// The app closes first, because its routes work on the environment that ends after it.
afterEach(async () => {
  await app.close()
  await t.env.end()
})

/**
 * Builds new plugins and a new app over the `t` that is already there, so whatever the previous
 * instance held only in memory is lost. It doesn't close an earlier app; the caller has to do that
 * first.
 */
async function start(): Promise<void> {
  const mcp: TestMcp['mcp'] = {
    ...t.mcp,
    // Throws before it delegates, so the chosen server never reaches the registry. `broken` is
    // read at each call, which lets a test switch the failure on and off without a restart.
    async upsertRegisteredMcpServer(server) {
      if (server.command === broken) throw new Error('The disk is full')
      return t.mcp.upsertRegisteredMcpServer(server)
    },
  }
  plugins = createPlugins(t.env, { mcp, cloud: { requireMutableEntry: async () => undefined } })
  await plugins.initialize()
  await plugins.putServersInOrder()
  app = Fastify()
  app.addHook('onRequest', async (request) => {
    // The upload route reads `request.user.id`; without a user an upload that gets that far would
    // end in its catch and answer 500.
    request.user = { id: 1 } as never
  })
  await app.register(plugins.routes)
}

type Files = Record<string, string | object>
const textOf = (content: string | object) => (typeof content === 'string' ? content : JSON.stringify(content))

function zip(files: Files): Uint8Array {
  return zipSync(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [name, Buffer.from(textOf(text))])),
  )
}

/**
 * Going through a `Request` lets the platform choose the multipart boundary. Headers and payload
 * have to come from the same one, or the parser wouldn't find the parts. The file is appended
 * first, so the fields arrive after it.
 */
async function upload(archive: Uint8Array, name: string, fields: Record<string, string> = {}) {
  const body = new FormData()
  body.append('file', new Blob([Buffer.from(archive)]), name)
  for (const [field, value] of Object.entries(fields)) body.append(field, value)
  const { headers, body: stream } = new Request('http://localhost', { method: 'POST', body })
  const payload = Buffer.from(await new Response(stream).arrayBuffer())
  const url = '/api/plugins/upload'
  const answer = await app.inject({ method: 'POST', url, headers: Object.fromEntries(headers), payload })
  return { status: answer.statusCode, ...answer.json() }
}

const manifest = (version: string) => ({ name: 'tools', version })
const commands = async () =>
  (await t.mcp.listRegisteredMcpServers({})).map(({ name, command, args }) =>
    [name, command, ...args].join(' '),
  )
/**
 * `.temp` is listed only while something lies in it, so a leftover shows up as an extra name and
 * an empty working folder doesn't.
 */
const left = () =>
  readdirSync(folder).filter((name) => name !== '.temp' || readdirSync(join(folder, name)).length > 0)

test('an installation that fails leaves everything as it was', async () => {
  // Joined, the pieces read `${CLAUDE_PLUGIN_ROOT}` as literal text. The installer puts the
  // plugin's folder in its place, as `before` shows.
  const root = ['$', '{CLAUDE_PLUGIN_ROOT}'].join('')
  const first: Files = {
    '.claude-plugin/plugin.json': {
      ...manifest('1.0.0'),
      mcpServers: { Notes: { command: `${root}/run`, args: 'all' } },
    },
    'skills/a/SKILL.md': 'a',
  }
  expect(await upload(zip(first), 'x.zip')).toMatchObject({ status: 200, success: true, version: '1.0.0' })
  // The server `Notes` of the plugin `tools` is registered as `plugin-tools-notes`. Its `args`
  // must have become a list: a bare string would be spread by `commands` into `a l l`.
  const before = [`plugin-tools-notes ${join(folder, 'tools', 'run')} all`]
  expect(await commands()).toEqual(before)

  broken = 'second'
  const next = {
    '.claude-plugin/plugin.json': manifest('2.0.0'),
    '.mcp.json': { one: { command: 'first' }, two: { command: 'second' }, none: {} },
  }
  const force = { force: 'true' }
  expect(await upload(zip(next), 'x.zip', force)).toMatchObject({ status: 500, error: 'The disk is full' })
  // Neither the server `one`, which could be registered, nor a folder of the failed version may
  // remain.
  expect([await commands(), left()]).toEqual([before, ['tools']])
  expect(
    JSON.parse(readFileSync(join(folder, 'tools', '.claude-plugin', 'plugin.json'), 'utf8')).version,
  ).toBe('1.0.0')

  broken = ''
  expect(await upload(zip(next), 'x.zip', force)).toMatchObject({ status: 200, version: '2.0.0' })
  // The old `notes` server leaves with its version, and `none`, which has no command, isn't
  // registered.
  expect(await commands()).toEqual(['plugin-tools-one first', 'plugin-tools-two second'])
  // The new folder replaces the old one instead of being merged into it, so the skill of 1.0.0 is
  // gone.
  expect(existsSync(join(folder, 'tools', 'skills'))).toBe(false)
})

test('packed folders are plugins under the name of their archive; anything else is refused and gone', async () => {
  const source = join(t.env.root, 'source')
  mkdirSync(join(source, 'commands'), { recursive: true })
  writeFileSync(join(source, 'commands', 'look.md'), 'Look')
  const pack = (...args: string[]) => execFileSync('tar', ['-cz', '-C', source, ...args])
  const shop = { marketplaceName: 'shop' }
  // Without a manifest the name comes from the archive: `My plugin_1.tar.gz` loses both endings,
  // and its space and underscore turn into hyphens.
  expect(await upload(pack('.'), 'My plugin_1.tar.gz', shop)).toMatchObject({
    success: true,
    name: 'My-plugin-1',
  })
  expect((await app.inject('/api/plugins?type=skill')).json().data).toMatchObject({
    total: 1,
    items: [{ name: 'My-plugin-1', version: '0.0.0', components: { skills: 1, mcp: 0 }, tags: [] }],
  })
  // Also after a restart.
  await app.close()
  await start()
  const { installation } = (await app.inject('/api/plugins/stats')).json().data
  expect(installation).toMatchObject({ total: 1, fromMarketplace: 1, fromLocal: 0 })
  expect(plugins.getPlugin('My-plugin-1')?.manifest).toMatchObject({
    ...shop,
    pluginRef: 'My-plugin-1@shop',
    installScope: 'user',
  })

  // The link is made only after `pack('.')` has run, because that archive would have taken it
  // along.
  symlinkSync('/etc', join(source, 'link'))
  const cases: [archive: Uint8Array, name: string, code: string][] = [
    [pack('commands', 'link'), 'a.tgz', 'ZIP_SLIP_DETECTED'],
    [zip({ '../../evil/SKILL.md': 'x' }), 'a.zip', 'ZIP_SLIP_DETECTED'],
    [zip({ 'deep/er/SKILL.md': 'x' }), 'a.zip', 'INVALID_PLUGIN'],
    [zip({ 'SKILL.md': 'x', '.claude-plugin/plugin.json': { name: '../x' } }), 'a.zip', 'INVALID_PLUGIN'],
    [zip({ 'SKILL.md': 'x' }), 'a.rar', 'UNSUPPORTED_ARCHIVE'],
  ]
  for (const [archive, name, code] of cases) {
    expect(await upload(archive, name), code).toMatchObject({ status: 400, success: false, code })
  }
  expect(await upload(zip({ 'SKILL.md': 'x' }), 'a.zip', { installMode: 'marketplace' })).toMatchObject({
    status: 400,
    code: 'MARKETPLACE_DISABLED',
  })
  // Upper case and a lone space check that the scope is compared without case and that the path is
  // trimmed.
  const away = { scope: 'PROJECT', projectPath: ' ' }
  expect(await upload(zip({ 'SKILL.md': 'x' }), 'a.zip', away)).toMatchObject({
    code: 'MISSING_PROJECT_PATH',
  })
  expect(left()).toEqual(['My-plugin-1'])
})

test('the next start puts in order what was cut off', async () => {
  for (const name of ['kept', 'cut', 'gone']) {
    await upload(zip({ '.mcp.json': { one: { command: name } } }), `${name}.zip`)
  }
  // In the middle of a replacement, and of a removal.
  mkdirSync(join(folder, '.replacing'))
  // An old version set aside with nothing in its place: the next start has to bring it back under
  // the name at the end, `cut`.
  renameSync(join(folder, 'cut'), join(folder, '.replacing', 'old-999999-1a2b3c4d-cut'))
  renameSync(join(folder, 'gone'), join(folder, '.temp', 'gone'))
  await app.close()
  await start()
  expect(plugins.getAllPlugins().map(({ name }) => name)).toEqual(['cut', 'kept'])
  expect((await commands()).sort()).toEqual(['plugin-cut-one cut', 'plugin-kept-one kept'])
  expect(left()).toEqual(['cut', 'kept'])

  const reload = await app.inject({ method: 'POST', url: '/api/plugins/kept/reload' })
  expect(reload.json()).toMatchObject({ success: true, data: { name: 'kept', version: '0.0.0' } })

  // In the middle of an update, when the folder is still the old one.
  const injectedBy = { type: 'plugin', name: 'cut', capabilityName: 'one', definition: 'of the next version' }
  // The registry runs ahead of the folder here: `one` has a new command, `two` exists only there,
  // and the server of `kept` is missing. The start goes by the folders and undoes all three.
  await t.mcp.upsertRegisteredMcpServer({ name: 'plugin-cut-one', command: 'next', injectedBy })
  const added = { ...injectedBy, capabilityName: 'two' }
  await t.mcp.upsertRegisteredMcpServer({ name: 'plugin-cut-two', command: 'next', injectedBy: added })
  await t.mcp.removeRegisteredMcpServer('plugin-kept-one')
  await app.close()
  await start()
  expect((await commands()).sort()).toEqual(['plugin-cut-one cut', 'plugin-kept-one kept'])
  // Whom somebody has removed, stays away.
  await plugins.forgetServer('plugin-kept-one')
  await t.mcp.removeRegisteredMcpServer('plugin-kept-one')
  // The restart above brought back a server that was merely missing. This one was first reported
  // through `forgetServer`, so the reload leaves it out.
  await plugins.reloadPlugin('kept')
  expect(await commands()).toEqual(['plugin-cut-one cut'])

  const missing = await app.inject({ method: 'POST', url: '/api/plugins/none/enable' })
  expect([missing.statusCode, missing.json().error]).toEqual([404, 'Plugin not found: none'])
})
