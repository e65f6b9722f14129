/*
 * Installs, replaces, repairs and lists preset tool servers in a throwaway environment, with the
 * machine's own Python and npm but packages that are built on the spot. A test writes the
 * catalogue, lays archives into the workspace's mcp folder, asks for an installation and then
 * starts the launcher that came of it. The environment, the presets and the record of Python's
 * calls are shared by the helpers and made anew before each test, so the helpers work only after
 * that step.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { packWheel } from '../../../../test/kit/packWheel.ts'
import { createAgentProcesses } from '../../../agent/live/processes/index.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createManagedPresets, type ManagedPresets } from './index.ts'
import type { InstallEvent } from './installation.ts'

let env: TestEnvironment
let presets: ManagedPresets
let workspacePath: string
/** Every call of Python, one a line. */
let calls: string

beforeEach(() => {
  env = createTestEnvironment({ JWT_SECRET: 'precious' })
  workspacePath = join(env.root, 'work')
  mkdirSync(join(workspacePath, 'mcp'), { recursive: true })
  calls = join(env.root, 'calls')
  const python = join(env.root, 'python')
  // Asked for as a full path, so that the wrapper below finds the interpreter whatever PATH it is
  // started with.
  const real = execFileSync('python3', ['-c', 'import sys; print(sys.executable)']).toString().trim()
  // Notes its arguments as a line in the record, then becomes the real Python. That is how
  // installations are counted without faking pip.
  writeFileSync(python, `#!/bin/sh\necho "$@" >> '${calls}'\nexec '${real}' "$@"\n`)
  chmodSync(python, 0o755)
  // This variable heads the list of candidates, and interpreters of equal version keep their
  // order, so the wrapper is preferred to the same version under another path.
  Object.assign(env.variables, { KAVRO_PYTHON_PATH: python, PATH: '/usr/bin:/bin', HOME: env.root })
  presets = createPresets()
})
afterEach(() => env.end())

function createPresets() {
  const { behindWall } = createAgentProcesses(env, { stripServerSecretsFromEnv: () => ({}) })
  // PATH is read at each call, so a test may still change it after the presets are made.
  // PIP_NO_INDEX keeps pip from asking a registry: a version that nobody has offered can't be
  // installed.
  const plainVariables = () => ({ PATH: env.variables.PATH!, PIP_NO_INDEX: '1' })
  const needs = {
    live: { behindWall, plainVariables },
    cloud: { requireLocalConfigMutable: async () => undefined },
  }
  return createManagedPresets(env, needs, { workingFolder: env.root, imageCache: join(env.root, 'cache') })
}

/** Lays a wheel down where people put packages that can't be fetched. */
function offer(version: string): void {
  // The program prints its own version, so starting the launcher tells which version is in place.
  const code = `print("${version}")`
  const files = { 'my_tool/__init__.py': '', 'my_tool/__main__.py': `def main():\n    ${code}\n` }
  const wheel = packWheel('my_tool', version, files)
  writeFileSync(join(workspacePath, 'mcp', `my_tool-${version}-py3-none-any.whl`), wheel)
}

function publish(version: string, more = ''): void {
  // Replaces the whole catalogue. The package is written My-Tool here and my_tool in the wheel's
  // name, so the two meet only if spelling is evened out.
  writeFileSync(
    join(env.root, 'mcp-presets.yaml'),
    `mcp_servers:
  tool: { type: python, package: My-Tool, package_version: ${version}, python_module: my_tool, display_name: 工具 }
${more}`,
  )
}

const pipRuns = () =>
  readFileSync(calls, 'utf8')
    .split('\n')
    .filter((line) => line.includes('-m pip install'))
const launcher = () => join(env.paths.getSystemMcpServersDir(), 'tool', 'bin', 'tool')
const run = () =>
  execFileSync(launcher(), { env: { PATH: '/usr/bin:/bin' } })
    .toString()
    .trim()

test('a preset is installed once for all who ask, kept while it is right, and replaced as a whole', async () => {
  publish('1.2.0')
  // 1.10.0 lies beside the pinned 1.2.0 and is newer, so taking simply the newest archive would
  // fail here.
  for (const version of ['1.2.0', '1.10.0']) offer(version)
  // Whatever came with a folder runs when a person wants it.
  await expect(presets.installPresetRuntime('tool', { workspacePath, isForAgent: true })).rejects.toThrow(
    /包源不可用.*my_tool-1\.2\.0-py3-none-any\.whl 需由用户本人/s,
  )
  // Empties the record, so that the counts below begin with the installations that follow.
  writeFileSync(calls, '')
  const events: InstallEvent[][] = [[], []]
  const install = (options = {}) => presets.installPresetRuntime('tool', { workspacePath, ...options })
  // Both ask before either is done. The first does the work and the second joins it, as the stages
  // show: one hears "resolve-definition", the other "coalesced". A listener that throws must not
  // stop the installation.
  const [first, second] = await Promise.all(
    events.map((heard) =>
      install({
        onProgress(event: InstallEvent) {
          heard.push(event)
          throw new Error('Nobody cares')
        },
      }),
    ),
  )
  // The very same object, not just an equal one: both callers wait for a single installation.
  expect(second).toBe(first)
  expect(pipRuns()).toHaveLength(1)
  expect(events.map((heard) => heard.map(({ stage }) => stage))).toEqual([
    ['resolve-definition', 'hydrate', 'pip-install', 'validate'],
    ['coalesced', 'hydrate', 'pip-install', 'validate'],
  ])
  expect(run()).toBe('1.2.0')
  expect(await install()).toMatchObject({ alreadyInstalled: true, runtime: { installed: true } })

  publish('1.10.0')
  expect((await install()).alreadyInstalled).toBe(false)
  expect(run()).toBe('1.10.0')
  // One run for 1.2.0 and one for 1.10.0: the call in between that found 1.2.0 already installed
  // has added none.
  expect(pipRuns()).toHaveLength(2)

  // A version that can't be had leaves the one that works.
  publish('2.0.0')
  await expect(install()).rejects.toThrow(/^工具 安装失败：.*包源不可用.*原始错误：/s)
  expect(run()).toBe('1.10.0')
  // Folders whose names begin with a dot would be listed as well, so this also shows that the
  // failed attempt has left nothing half made behind.
  expect(readdirSync(env.paths.getSystemMcpServersDir())).toEqual(['tool'])
  await expect(install({ workspacePath: '' })).rejects.toThrow('请先选择目标 workspace')
})

test('an installation that was cut off is none, and the next start has what there was before', async () => {
  publish('1.0.0')
  offer('1.0.0')
  const folder = env.paths.getSystemMcpServersDir()
  // A half-made tree of an earlier process. The status looks for the launcher under "tool", so
  // this one counts for nothing.
  mkdirSync(join(folder, '.replacing', 'new-999999-1a2b3c4d-tool', 'bin'), { recursive: true })
  const status = async () =>
    presets.getPresetRuntimeStatus('tool', (await presets.loadPresetCatalog()).servers.tool!)
  expect(await status()).toMatchObject({ installed: false, canInstall: true, message: '缺少运行环境' })
  await presets.installPresetRuntime('tool', { workspacePath })
  // Between the two steps of a replacement.
  renameSync(join(folder, 'tool'), join(folder, '.replacing', 'old-999999-1a2b3c4d-tool'))
  expect((await status()).installed).toBe(false)
  // Has to move the old tree back and clear away the unfinished one; the listing below would show
  // ".replacing" if it stayed.
  await presets.finishPresetInstallations()
  expect(readdirSync(folder)).toEqual(['tool'])
  expect(run()).toBe('1.0.0')
  expect((await status()).installed).toBe(true)
})

test('packages from npm are started by the command that they declare, and see no secret', async () => {
  const node = join(process.execPath, '..')
  env.variables.PATH = `${node}:/usr/bin:/bin`
  const source = join(env.root, 'source', 'package')
  mkdirSync(source, { recursive: true })
  // npm runs this in the package's own folder during installation, so seen.txt holds just the
  // variables that a stranger's script gets. JWT_SECRET was set to "precious" for this.
  const scripts = { postinstall: 'env > seen.txt' }
  // The command's name differs from the preset's id, "acme", so the launcher can't be made by
  // guessing from the id.
  const manifest = { name: '@acme/tool', version: '3.1.0', bin: { 'acme-tool': 'run.js' }, scripts }
  writeFileSync(join(source, 'package.json'), JSON.stringify(manifest))
  writeFileSync(join(source, 'run.js'), '#!/usr/bin/env node\nconsole.log(process.argv.slice(2).join())\n')
  execFileSync('tar', [
    '-czf',
    join(workspacePath, 'mcp', 'acme-tool-3.1.0.tgz'),
    '-C',
    join(source, '..'),
    'package',
  ])
  writeFileSync(
    join(env.root, 'mcp-presets.yaml'),
    'mcp_servers:\n  acme: { type: npm, package: "@acme/tool", package_version: 3.1.0, template: { scope: user } }\n',
  )
  await presets.installPresetRuntime('acme', { workspacePath, force: true })
  const root = join(env.paths.getSystemMcpServersDir(), 'acme')
  const path = env.variables.PATH
  // "a b" must stay one argument and "$c" must not be expanded: the launcher hands on its
  // arguments untouched.
  expect(execFileSync(join(root, 'bin', 'acme'), ['a b', '$c'], { env: { PATH: path } }).toString()).toBe(
    'a b,$c\n',
  )
  const seen = readFileSync(join(root, 'node', 'node_modules', '@acme', 'tool', 'seen.txt'), 'utf8')
  expect(seen).not.toContain('precious')
  expect(JSON.parse(readFileSync(join(root, 'manifest.json'), 'utf8'))).toMatchObject({
    resolvedVersion: '3.1.0',
    resolvedFrom: 'package.json',
  })

  const mcp = join(workspacePath, 'mcp')
  // The name now promises 3.2.0 while the package inside still declares 3.1.0. The search by file
  // name accepts it, so the refusal has to come from what the package itself says.
  renameSync(join(mcp, 'acme-tool-3.1.0.tgz'), join(mcp, 'acme-tool-3.2.0.tgz'))
  const wanted = { ...(await presets.loadPresetCatalog()).servers.acme!, package_version: '3.2.0' }
  await expect(presets.installPresetRuntime('acme', { workspacePath, definition: wanted })).rejects.toThrow(
    '版本是 3.1.0',
  )
})

test('a catalogue that can’t be read leaves the presets that everybody has, with all that pages show', async () => {
  // A list that is never closed, which no YAML parser accepts.
  writeFileSync(join(env.root, 'mcp-presets.yaml'), 'mcp_servers: [')
  const app = Fastify()
  await app.register(presets.presetRoutes)
  const answer = await app.inject('/api/mcp-presets')
  const shown = { categoryName: '办公工具', managed: true, installed: false, python_min_version: '3.10' }
  const config = { command: join(env.paths.getSystemMcpServersDir(), 'excel', 'bin', 'excel'), url: '' }
  // Arrays have to agree in length here, so exactly these two presets are shown, in this order.
  expect(answer.json()).toMatchObject({
    success: true,
    categories: { media: '媒体处理' },
    presets: [{ id: 'excel', ...shown, template: { config } }, { id: 'office-word' }],
  })
})
