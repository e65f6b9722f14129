/*
 * Runs the embedded server as a real child process and checks its whole life: start, variables,
 * port choice, stop, restart, and what follows an unexpected end. Configuration and variables are
 * set before a start, because the child gets them only then. What the shell did is read back from
 * its log, its error boxes, its settings and the answers of the child. The last parts check the
 * exit classification and the wait for a healthy answer on their own.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createTestShell, type TestShell } from '../testShell.ts'
import { classifyEmbeddedServerExit } from './classifyEmbeddedServerExit.ts'
import { createEmbeddedServer } from './index.ts'
import { waitForServerReady } from './waitForServerReady.ts'

let t: TestShell

beforeEach(() => {
  t = createTestShell()
})
afterEach(() => t.end())

/**
 * Each start reads this packaged configuration anew, so it has to be written before the start it
 * is meant for.
 */
function configure(config: object): void {
  const folder = join(t.platform.folders.resources, 'config')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'desktop-cloud-oauth.json'), JSON.stringify(config))
}

/**
 * The callback adds the handlers before listening begins, and port 0 gives a free port. The caller
 * closes the server.
 */
async function listen(answer: (server: Server) => Server): Promise<{ port: number; server: Server }> {
  const server = answer(createServer()).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  return { port: (server.address() as AddressInfo).port, server }
}

test('the server learns everything from its variables, and keeps its port over restarts', async () => {
  const { server, settings } = t.shell
  configure({ jwtSecret: 'secret', mcpToolDefer: 'on', mcpDeferThreshold: 3 })
  // The threshold from the variables, 5, must win over the configured 3, while HOST must be
  // replaced by the loopback address.
  Object.assign(t.variables, { KAVRO_MCP_DEFER_THRESHOLD: '5', HOST: 'my-machine', OWN: 'inherited' })
  await server.startEmbeddedServer()
  const address = server.getServerBaseUrl()
  const { userData, home } = t.platform.folders
  expect(await (await t.askServer('/variables')).json()).toMatchObject({
    OWN: 'inherited',
    HOST: '127.0.0.1',
    PORT: URL.parse(address)?.port,
    WORKSPACE_PATH: join(home, 'KavroTembry'),
    KAVRO_DESKTOP_USER_DATA_DIR: userData,
    KAVRO_DESKTOP_SERVER_LOG_PATH: join(userData, 'logs', 'embedded-server.log'),
    JWT_SECRET: 'secret',
    KAVRO_MCP_TOOL_DEFER: 'on',
    KAVRO_MCP_DEFER_THRESHOLD: '5',
  })

  // The settings alone change nothing in the running child; the restart reads the new folder and
  // tries the previous port first.
  await settings.writeDesktopSettings({ workspaceRootPath: '/elsewhere' })
  await server.restartEmbeddedServer()
  expect(await (await t.askServer('/variables')).json()).toMatchObject({ WORKSPACE_PATH: '/elsewhere' })
  expect(server.getServerBaseUrl()).toBe(address)
  expect(t.logged()).toContain('INFO Embedded server exited | code=0 | signal=none')

  // As after a start of the whole application.
  await server.stopEmbeddedServerAndWait()
  // A new instance has no port in memory, so the same address can only come from lastServerPort in
  // the settings.
  const next = createEmbeddedServer(t.env, t.shell, { program: join(t.platform.root, 'server.mjs') })
  await next.startEmbeddedServer()
  expect(next.getServerBaseUrl()).toBe(address)
  await next.stopEmbeddedServerAndWait()
})

test('the server leaves a network by its proxy, and reaches this machine without', async () => {
  const asked: (string | undefined)[] = []
  // Plain requests are answered directly, while a tunnel through the proxy is noted and closed
  // without an answer. The outside host therefore yields an empty text.
  const { port, server } = await listen((proxy) =>
    proxy
      .on('request', (_, answer) => answer.end())
      .on('connect', ({ url }, socket) => {
        asked.push(url)
        socket.end()
      }),
  )
  t.variables.http_proxy = `http://127.0.0.1:${port}`
  await t.shell.server.startEmbeddedServer()
  const answers = ['model.example', `127.0.0.1:${port}`].map(async (host) =>
    (await t.askServer(`/ask/${host}`)).text(),
  )
  expect(await Promise.all(answers)).toEqual(['', 'answered'])
  expect(asked).toEqual(['model.example:80'])
  server.close()
})

test('a server that ends while it starts fails the start in its own words, and costs the page nothing', async () => {
  // A server of before is still ending.
  const { port: lastServerPort, server: last } = await listen((other) => other)
  // This port is taken, so the start moves to a free one. As the port is remembered only after a
  // healthy answer, the failed start must leave the old value in the settings.
  await t.shell.settings.writeDesktopSettings({ lastServerPort })
  t.variables.CRASH = 'always'
  await expect(t.shell.server.startEmbeddedServer()).rejects.toThrow(
    `后台服务在启动时退出（退出码 3）。\n\nThe database is locked\n\n日志：${t.env.logs.serverLogPath}`,
  )
  expect(t.shell.server.getReadyPort()).toBeNull()
  // An end before the server was ready is reported by the rejected start alone and doesn't quit
  // the application.
  expect(t.platform.errorBoxes).toEqual([])
  expect(await t.shell.settings.readDesktopSettingsWithRecovery()).toEqual({ lastServerPort })
  last.close()
})

test('a server that never answers is stopped with the failed start', async () => {
  const program = join(t.platform.root, 'silent.mjs')
  writeFileSync(program, 'setInterval(() => {}, 1000)')
  // The program never listens, so the last failed check is a refused connection. After 200 ms the
  // start gives up and ends the child with SIGTERM.
  const server = createEmbeddedServer(t.env, t.shell, { program, readyTimeoutMs: 200 })
  await expect(server.startEmbeddedServer()).rejects.toThrow('ECONNREFUSED')
  expect(t.logged().at(-1)).toBe('ERROR Embedded server exited | code=null | signal=SIGTERM')
})

test('a fixed port that another program holds is told at once', async () => {
  // This program answers with a success, so without the check of the port it could pass for the
  // server.
  const { port, server } = await listen((other) => other.on('request', (_, answer) => answer.end('{}')))
  configure({ desktopPort: port })
  await expect(t.shell.server.startEmbeddedServer()).rejects.toThrow(`端口 ${port} 已被其他程序占用`)
  server.close()
})

test('a server that ignores its signal is killed once', async () => {
  t.variables.STUBBORN = 'yes'
  const program = join(t.platform.root, 'server.mjs')
  const server = createEmbeddedServer(t.env, t.shell, { program, forceKillMs: 300 })
  await server.startEmbeddedServer()
  // The claim makes the coming end expected: the SIGKILL is logged as INFO and the application
  // doesn't quit.
  const finish = server.beginRestart()
  server.stopEmbeddedServer()
  // Returns at once, as this child is already being stopped; a second signal line would show up in
  // the log below.
  server.stopEmbeddedServer()
  // Still waits for the exit, which comes when the child is killed after 300 ms.
  await server.stopEmbeddedServerAndWait()
  finish?.()
  expect(t.logged()).toEqual([
    'INFO Sent SIGTERM to embedded server',
    'WARN Forced embedded server shutdown with SIGKILL',
    'INFO Embedded server exited | code=null | signal=SIGKILL',
  ])
})

test('a server that somebody else has ended is started again, but not for ever', async () => {
  const { server } = t.shell
  await server.startEmbeddedServer()
  const address = server.getServerBaseUrl()
  // The server may be gone before it has answered, so a failed request is fine here.
  await t.askServer('/end').catch(() => {})
  await expect.poll(() => t.logged()).toContain('WARN Starting the embedded server again')
  // The port is null from the exit until the new child has answered, so this waits for the second
  // start to succeed.
  await expect.poll(() => server.getReadyPort()).not.toBeNull()
  expect(server.getServerBaseUrl()).toBe(address)

  // This second end comes less than 60 seconds after the first restart, so the shell quits with an
  // error box instead of starting again.
  await t.askServer('/end').catch(() => {})
  await expect.poll(() => t.platform.errorBoxes).toHaveLength(1)
  expect(server.getReadyPort()).toBeNull()
})

test('a folder that is applied while the server starts again is served', async () => {
  const { server, settings } = t.shell
  await server.startEmbeddedServer()
  await t.askServer('/end').catch(() => {})
  // Polls every millisecond to go on while the new start is still under way. The restart then
  // waits for that start, stops its server and starts one on the new folder.
  await expect.poll(() => t.logged(), { interval: 1 }).toContain('WARN Starting the embedded server again')
  await settings.writeDesktopSettings({ workspaceRootPath: '/elsewhere' })
  await server.restartEmbeddedServer()
  expect(await (await t.askServer('/variables')).json()).toMatchObject({ WORKSPACE_PATH: '/elsewhere' })
  expect(t.platform.errorBoxes).toEqual([])
})

test('while the data folder moves, a restart leaves the server alone', async () => {
  const { server } = t.shell
  const finish = server.beginRestart()
  expect(server.beginRestart()).toBeNull()
  // Returns without an error and without starting anything, because the claim is held.
  await server.restartEmbeddedServer()
  expect(server.getReadyPort()).toBeNull()

  finish?.()
  t.variables.CRASH = 'always'
  // No start has succeeded yet, so there is no earlier folder to return to, and the caller gets
  // the error of the start itself.
  await expect(server.restartEmbeddedServer()).rejects.toThrow('退出码 3')
  // A failed one gives the server free again.
  expect(server.beginRestart()).not.toBeNull()
})

test('a data folder that the server cannot use is given up for the one before', async () => {
  const { server, settings } = t.shell
  await server.startEmbeddedServer()
  // The same variable stays set for the return to the default folder, and that start succeeds.
  t.variables.CRASH = '/read-only'
  await settings.writeDesktopSettings({ workspaceRootPath: '/read-only' })
  await expect(server.restartEmbeddedServer()).rejects.toThrow('The database is locked')
  const variables = await (await t.askServer('/variables')).json()
  expect(variables).toMatchObject({ WORKSPACE_PATH: settings.getDefaultWorkspacePath() })
  // The default folder is stored as an empty string, not as its path.
  expect(await settings.getConfiguredWorkspacePath()).toBe('')
})

// Code 0 counts as a good end only without a signal; a restart or a quit makes any end expected.
test.each([
  [{ isRestarting: true, code: 1 }, 'INFO', false],
  [{ isQuitting: true, signal: 'SIGKILL' }, 'INFO', false],
  [{ code: 0 }, 'INFO', false],
  [{ code: 0, signal: 'SIGTERM' }, 'ERROR', true],
  [{ code: 1 }, 'ERROR', true],
  [{ signal: 'SIGSEGV' }, 'ERROR', true],
])('an exit with %j is logged as %s', (exit, level, shouldQuit) => {
  const record = { code: null, signal: null, isRestarting: false, isQuitting: false, ...exit }
  expect(classifyEmbeddedServerExit(record)).toEqual({ level, expected: !shouldQuit, shouldQuit })
})

describe('waiting for the first healthy answer', () => {
  test('what answers anything but a success is not the server', async () => {
    // With a limit of 0 the first wait gives up after one 404. The second takes the other 404,
    // checks again and gets the 200, which leaves the list empty.
    const statuses = [404, 404, 200]
    const { port, server } = await listen((other) =>
      other.on('request', (_, answer) => answer.writeHead(statuses.shift()!).end()),
    )
    await expect(waitForServerReady(port, 0)).rejects.toThrow('Unexpected health status: 404')
    await waitForServerReady(port)
    expect(statuses).toEqual([])
    server.close()
  })

  test('an answer that takes too long counts as a failed check', async () => {
    // The connection is accepted but never answered, so only the time limit can end the check.
    const { port, server } = await listen((other) => other.on('request', () => {}))
    await expect(waitForServerReady(port, 100)).rejects.toThrow('Health check timed out.')
    server.close()
  })
})
