/*
 * Starts servers as processes of their own and checks what a start loads, what it clears away and
 * when it is refused. Most tests share one server, which kills and restarts replace in the
 * variable. The count of modules comes first, while that is still the server started with tracing
 * in `beforeAll`. The test with npm and the one on the small disk run processes of their own.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { temporaryUploadName } from '../server/workspaces/files/temporaryFile.ts'
import { cleanVariables } from './kit/cleanVariables.ts'
import { findSmallDisk, onSmallDisk } from './kit/smallDisk.ts'
import { findFreePort, type RunningServer, startServer } from './kit/startServer.ts'

let server: RunningServer
// `--import` makes Node run the tracing module ahead of the program, so that the server's own
// modules are reported in its output as well.
beforeAll(async () => {
  const traceModules = new URL('./kit/traceModules.ts', import.meta.url).href
  server = await startServer({ NODE_OPTIONS: `--import=${traceModules}` })
  await server.signIn()
})
// The arrow function reads the variable at the end and so stops the server of the last restart,
// not the first one.
afterAll(() => server.stop())

/** Their loading is most of what a start takes. */
const MOST_MODULES = 1480

test('a start loads what it needs, and leaves the rest to its first use', () => {
  // Only what stands before this message belongs to the start; modules loaded later do not count.
  const [start = ''] = server.output().split('The workspace is open at')
  const loaded = [...start.matchAll(/^\[module\] (.*)$/gm)].map(([, url]) => fileURLToPath(url!))
  // Guards the count: if the tracing reported nothing, zero modules would pass any limit.
  expect(loaded).toContain(fileURLToPath(new URL('../server/system.ts', import.meta.url)))
  const changedAt = (file: string) => statSync(file).mtimeMs
  // For the failure message: the twenty of our own files that changed last, newest first, as a
  // likely place to find the new import. The limit itself still passes, one module more fails.
  const newest = loaded
    .filter((file) => !file.includes('node_modules'))
    .sort((one, other) => changedAt(other) - changedAt(one))
    .slice(0, 20)
  const hint = `Import what no start needs where it is first used. Changed last:\n${newest.join('\n')}\n`
  expect(loaded.length, hint).toBeLessThanOrEqual(MOST_MODULES)
})

test('a second server on the same folder is refused in words, on another port too', async () => {
  const second = startServer({ WORKSPACE_PATH: server.workspaceRoot })
  await expect(second).rejects.toThrow(`Another server already works on ${server.workspaceRoot}.`)
  // The refused start must not have disturbed the server that was there first.
  expect(await server.json('GET', '/api/auth/user')).toMatchObject({ user: { auth_mode: 'local' } })
})

test('what a killed server has left half written is gone after the next start', async () => {
  const { folder } = await server.addWorkspace('letters')
  const [keys, deep] = [join(server.workspaceRoot, '.sorvane', 'secrets'), join(folder, 'a', 'b')]
  for (const path of [keys, deep]) mkdirSync(path, { recursive: true })
  // Names as unfinished writes leave them, one among the secrets and one deep in a workspace. The
  // two below look similar but are a user's files and have to stay.
  const left = [
    join(keys, '.ai-providers.json.tmp-71-0123456789ab'),
    join(deep, temporaryUploadName('report.pdf')),
  ]
  const theirs = [join(deep, '.notes.tmp'), join(deep, '.upload-plan.txt')]
  for (const path of [...left, ...theirs]) writeFileSync(path, 'a key')
  await server.kill()
  server = await server.restart()
  // Polled, as the clearing may outlast the start. The user's files are checked only after it has
  // done its work, or their survival would mean little.
  await expect.poll(() => left.filter(existsSync)).toEqual([])
  expect(theirs.filter(existsSync)).toEqual(theirs)
})

// Left out on Windows, where a SIGTERM ends a process at once and gives it no chance to shut down
// in order.
test.skipIf(process.platform === 'win32')('the server ends with the npm that has started it', async () => {
  const npm = spawn('npm', ['start'], {
    cwd: fileURLToPath(new URL('..', import.meta.url)),
    env: cleanVariables({ PORT: String(await findFreePort()), npm_config_update_notifier: 'false' }),
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  npm.stdout.setEncoding('utf8').on('data', (text: string) => {
    // Looks at the whole text, since the message may arrive in two pieces. Comparing before and
    // after the addition sends the signal just once.
    const isOpen = output.includes('is open at')
    output += text
    if (!isOpen && output.includes('is open at')) npm.kill('SIGTERM')
  })
  // The server holds it, too.
  await once(npm.stdout, 'close')
  // The signal went to npm alone, so these words show that it reached the server and that the
  // server ended in order.
  expect(output).toContain('Graceful shutdown complete')
})

test('a lock that a crash has damaged still keeps a second server out', async () => {
  await server.kill()
  // Written after the kill, so no running server holds the file. The restart has to cope with the
  // content and still lock the folder anew.
  writeFileSync(join(server.workspaceRoot, '.sorvane', 'server.lock'), 'x'.repeat(8192))
  server = await server.restart()
  const second = startServer({ WORKSPACE_PATH: server.workspaceRoot })
  await expect(second).rejects.toThrow('Another server already works on')
})

/**
 * Looked up while the file loads, because `skipIf` needs the answer before any test runs.
 */
const disk = findSmallDisk()

test.skipIf(!disk)('on a disk without any room the server starts, and people can make some', () => {
  const script = fileURLToPath(new URL('./kit/onFullDisk.ts', import.meta.url))
  const { stdout, stderr } = onSmallDisk(8, disk!, process.execPath, script, disk!)
  // Both streams are joined, so a warning or an error beside the expected line fails the test too.
  expect(`${stdout}${stderr}`).toBe('a file and a workspace\n')
})
