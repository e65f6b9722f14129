/*
 * Checks how the desktop's runtimes get from the packaged seed into the runtime folder, and from
 * there the preset tool servers into a workspace, on real files under a test shell. Before each
 * test a small seed with a manifest, runtimes and one tool server is laid out anew. The order of
 * calls matters: restoring tool servers needs the runtimes restored first. The last test checks
 * the search path built from the result.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestShell, type TestShell } from '../testShell.ts'
import { buildDesktopProcessPath } from './managedRuntime.ts'

let t: TestShell
let seed: string
let workspace: string

/**
 * There is no platform, arch or npmVersion here, so these places stay empty in the identities
 * expected below.
 */
const manifest = {
  schemaVersion: 1,
  seedVersion: 'a',
  node: { version: '24' },
  python: { version: '3.12', mode: 'full' },
  mcp: { servers: [{ id: 'files', package: 'files-server', packageVersion: '1' }] },
}

/**
 * A string is written as it stands, which also allows broken JSON; anything else is serialized.
 */
function write(path: string, contents: unknown = ''): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof contents === 'string' ? contents : JSON.stringify(contents))
}

beforeEach(() => {
  t = createTestShell({ os: 'darwin' })
  seed = join(t.platform.folders.resources, 'runtime-seed')
  workspace = join(t.platform.root, 'data')
  write(join(seed, 'manifest.json'), manifest)
  for (const name of ['node/bin/node', 'python/bin/python3.12']) {
    write(join(seed, name))
    chmodSync(join(seed, name), 0o755)
  }
  // Written without the execute bit, so this newer version must be passed over for python3.12.
  write(join(seed, 'python', 'bin', 'python3.13'), 'cannot be executed')
  symlinkSync('python3.12', join(seed, 'python', 'bin', 'python3'))
  write(join(seed, 'mcp-servers', 'files', 'server.js'), 'new')
})
afterEach(() => t.end())

test('the runtimes are copied once, and as a whole when an update brings others', () => {
  const { runtimes } = t.shell
  const { runtimeDir } = t.env
  expect(runtimes.restoreDesktopRuntimeSeed()).toMatchObject({
    nodePath: join(runtimeDir, 'node', 'bin', 'node'),
    npmPath: null,
    pythonPath: join(runtimeDir, 'python', 'bin', 'python3.12'),
  })
  // Absolute, it would lead back into the package.
  expect(readlinkSync(join(runtimeDir, 'python', 'bin', 'python3'))).toBe('python3.12')

  // The seed has no such file, so it survives only as long as the folder isn't replaced.
  write(join(runtimeDir, 'mark'))
  runtimes.restoreDesktopRuntimeSeed()
  expect(t.logged().at(-1)).toBe(`INFO Desktop runtime seed already restored | target=${runtimeDir}`)
  expect(existsSync(join(runtimeDir, 'mark'))).toBe(true)

  // The identity changes from 1|a|||24||3.12|full to 1|a|||24||3.13|full, which calls for a new
  // copy.
  write(join(seed, 'manifest.json'), { ...manifest, python: { version: '3.13', mode: 'full' } })
  runtimes.restoreDesktopRuntimeSeed()
  expect(existsSync(join(runtimeDir, 'mark'))).toBe(false)

  // An unreadable manifest has the empty identity. Two empty ones must not count as equal, so the
  // second call copies again too.
  write(join(seed, 'manifest.json'), '{')
  runtimes.restoreDesktopRuntimeSeed()
  runtimes.restoreDesktopRuntimeSeed()
  expect(t.logged().at(-1)).toMatch(/^INFO Restoring desktop runtime seed/)
})

test('preset tool servers are replaced, and what the user added stays', async () => {
  const { runtimes } = t.shell
  const servers = join(workspace, '.system', 'mcp-servers')
  const stamp = join(servers, '.desktop-mcp-seed.json')
  write(join(servers, 'files', 'server.js'), 'old')
  write(join(servers, 'files', 'left-over.js'))
  write(join(servers, 'own', 'server.js'))

  // Nothing has been restored yet, so there is no source to copy from and no stamp may claim
  // otherwise.
  await runtimes.restorePresetMcpRuntimes(workspace)
  expect(existsSync(stamp)).toBe(false)

  runtimes.restoreDesktopRuntimeSeed()
  await runtimes.restorePresetMcpRuntimes(workspace)
  expect(readFileSync(join(servers, 'files', 'server.js'), 'utf8')).toBe('new')
  expect(existsSync(join(servers, 'files', 'left-over.js'))).toBe(false)
  expect(existsSync(join(servers, 'own', 'server.js'))).toBe(true)
  // The server's part reads files::files-server:1: because its type and pythonModule are empty.
  expect(JSON.parse(readFileSync(stamp, 'utf8'))).toEqual({
    identity: '1|a|||24||3.12|full|files::files-server:1:',
    restoredAt: expect.stringMatching(/Z$/),
    sourceSeed: t.env.runtimeDir,
    servers: manifest.mcp.servers,
  })

  // The stamp still matches the seed, so a folder that the user deleted isn't brought back.
  rmSync(join(servers, 'files'), { recursive: true })
  await runtimes.restorePresetMcpRuntimes(workspace)
  expect(existsSync(join(servers, 'files'))).toBe(false)
})

test('a seed without tool servers restores none', async () => {
  // The servers are still listed, but skipped outweighs them and makes their identity empty.
  write(join(seed, 'manifest.json'), { ...manifest, mcp: { ...manifest.mcp, skipped: true } })
  t.shell.runtimes.restoreDesktopRuntimeSeed()
  await t.shell.runtimes.restorePresetMcpRuntimes(workspace)
  expect(existsSync(workspace)).toBe(false)
})

test('commands are looked for in the own runtimes first, and in each folder once', () => {
  const own = t.shell.runtimes.restoreDesktopRuntimeSeed()
  // The blank entry is dropped, and /usr/local/bin appears once, at its place from the given path.
  expect(buildDesktopProcessPath('/usr/bin: :/usr/local/bin', own, '/home/me').split(':')).toEqual([
    ...[own?.pythonBinDir, own?.nodeBinDir, '/usr/bin', '/usr/local/bin'],
    ...['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/sbin', '/home/me/.local/bin', '/home/me/bin'],
  ])
})
