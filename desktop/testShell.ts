import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Variables } from '../server/base/processes/processes.ts'
import { createShellEnvironment, type ShellEnvironment } from './environment.ts'
import { createFakePlatform, type FakePlatform, type FakeWindow } from './platform/fakePlatform.ts'
import type { Platform } from './platform/platform.ts'
import { createEmbeddedServer } from './server/index.ts'
import { createShell, runShell, type Shell } from './shell.ts'

/** A child that answers like the server and, told so by a variable, misbehaves. */
const smallServer = `
import { createServer } from 'node:http'
const { PORT, CRASH, STUBBORN, RUNNING, INVENTORY, WORKSPACE_PATH } = process.env
if (CRASH === 'always' || CRASH === WORKSPACE_PATH) {
  console.error('The database is locked')
  process.exit(3)
}
process.on('SIGTERM', () => STUBBORN || process.exit(0))
createServer(({ url }, answer) => {
  if (url === '/crash') process.exit(1)
  if (url === '/end') process.exit(0)
  if (url.startsWith('/ask/')) return fetch('http://' + url.slice(5)).then(() => answer.end('answered'), () => answer.end())
  if (url.endsWith('running-count')) return answer.end(RUNNING)
  if (url.endsWith('workspace-inventory')) return answer.end(INVENTORY)
  answer.end(url === '/variables' ? JSON.stringify(process.env) : '{}')
}).listen(PORT, '127.0.0.1')
`

export interface TestShell {
  platform: FakePlatform
  env: ShellEnvironment
  shell: Shell
  /** The variables that the server gets; a change holds from its next start on. */
  variables: Variables
  /** The lines of the shell's log, without their times. */
  logged(): string[]
  /** Starts the application as its user does, and answers its window. */
  start(): Promise<FakeWindow>
  askServer(path: string): Promise<Response>
  end(): Promise<void>
}

/** The whole shell on a desktop without a screen, with a small server. */
export function createTestShell(changes: Partial<Platform> = {}): TestShell {
  const platform = createFakePlatform(changes)
  const variables: Variables = { PATH: process.env.PATH, HOME: platform.folders.home }
  const lines: string[] = []
  const env = createShellEnvironment(platform, variables, { out() {}, err() {} })
  const { logMain } = env.logs
  env.logs.logMain = (level, message) => {
    lines.push(`${level} ${message}`)
    logMain(level, message)
  }
  const shell = createShell(env)
  const program = join(platform.root, 'server.mjs')
  writeFileSync(program, smallServer)
  shell.server = createEmbeddedServer(env, shell, { program })
  return {
    platform,
    env,
    shell,
    variables,
    logged: () => lines,
    async start() {
      await runShell(env, shell)
      return platform.windows.at(-1)!
    },
    askServer: (path) => fetch(shell.server.getServerBaseUrl() + path),
    async end() {
      await shell.server.stopEmbeddedServerAndWait()
      await env.closing.closeAll()
      rmSync(platform.root, { recursive: true, force: true })
    },
  }
}
