import { type ChildProcess, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { NODE_FLAGS } from '../../server/nodeFlags.ts'
import { signInThroughCloud } from './browser.ts'
import { type ChatSocket, openChatSocket } from './chatSocket.ts'
import { cleanVariables } from './cleanVariables.ts'
import { createTestAgent } from './testAgent.ts'

const entry = fileURLToPath(new URL('../../server/main.js', import.meta.url))

export interface Account {
  username: string
  password: string
}

/** The real server in a process of its own, on a free port and a temporary workspace root. */
export interface RunningServer {
  url: string
  workspaceRoot: string
  variables: Record<string, string>
  process: ChildProcess
  /** Everything the server has printed so far. */
  output(): string
  /**
   * Registers the installation's first account, or signs in when there is one, and keeps its token. Where
   * people sign in through a cloud, it is whoever is signed in there.
   */
  signIn(account?: Account): Promise<string>
  /** Asks with the token of the account that signed in; a plain object goes as a JSON body. */
  request(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Response>
  /** The same, and the parsed answer; anything but a success fails with the answer's text. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every shape
  json(method: string, path: string, body?: unknown): Promise<any>
  /** Makes a folder below the workspace root a workspace, and answers its key and the folder. */
  addWorkspace(name: string): Promise<{ key: string; folder: string }>
  openSocket(query?: Record<string, string>): Promise<ChatSocket>
  /** Ends the server in order and answers its exit code. */
  stop(): Promise<number | null>
  /** Ends it without a warning, as a power cut would. */
  kill(): Promise<void>
  /** Starts it again on the same files. */
  restart(variables?: Record<string, string>): Promise<RunningServer>
}

/**
 * Variables that stand for nothing are left out; the rest is made from nothing. A test that looks for the titles of
 * conversations names the real agent program.
 */
export async function startServer(given: Record<string, string | undefined> = {}): Promise<RunningServer> {
  const variables = cleanVariables({
    PORT: String(await findFreePort()),
    HOST: '127.0.0.1',
    // People who try the server out, and the bench, get it as it is.
    CLAUDE_CODE_PATH: process.env.VITEST ? createTestAgent() : undefined,
    ...given,
  })
  mkdirSync(variables.HOME!, { recursive: true })
  const url = `http://127.0.0.1:${variables.PORT}`
  const child = spawn(process.execPath, [...NODE_FLAGS, entry], {
    env: variables,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
  }
  const exited = once(child, 'exit').then(([code]) => code as number | null)
  let token = ''

  const request: RunningServer['request'] = (method, path, body, headers = {}) => {
    const isForm = body instanceof FormData || body instanceof Uint8Array || typeof body === 'string'
    return fetch(url + path, {
      method,
      headers: {
        ...(token ? { authorization: `Bearer ${token}` } : {}),
        ...(body === undefined || isForm ? {} : { 'content-type': 'application/json' }),
        ...headers,
      },
      ...(body === undefined ? {} : { body: isForm ? body : JSON.stringify(body) }),
    })
  }

  const json: RunningServer['json'] = async (method, path, body) => {
    const answer = await request(method, path, body)
    const text = await answer.text()
    if (!answer.ok) throw new Error(`${method} ${path} answered ${answer.status}: ${text}`)
    return text === '' ? undefined : JSON.parse(text)
  }

  await waitUntilOpen(child, () => output)
  return {
    url,
    workspaceRoot: variables.WORKSPACE_PATH!,
    variables,
    process: child,
    output: () => output,
    request,
    json,
    async signIn(account = { username: 'somebody', password: 'a long password' }) {
      const { needsSetup, kavroCloudOAuth } = await json('GET', '/api/auth/status')
      if (kavroCloudOAuth.enabled) {
        token = await signInThroughCloud(url)
        return token
      }
      const answer = await json('POST', needsSetup ? '/api/auth/register' : '/api/auth/login', account)
      token = answer.token
      return token
    },
    async addWorkspace(name) {
      const folder = join(variables.WORKSPACE_PATH!, name)
      mkdirSync(folder, { recursive: true })
      const { project } = await json('POST', '/api/projects/create-manual', { path: folder })
      return { key: project.name, folder }
    },
    openSocket: (query = {}) => openChatSocket(`${url.replace('http', 'ws')}/ws`, { token, ...query }),
    async stop() {
      child.kill('SIGTERM')
      return exited
    },
    async kill() {
      child.kill('SIGKILL')
      await exited
    },
    restart: (more = {}) => startServer({ ...variables, ...more }),
  }
}

const FIRST_PORT = 10_000
const PORTS_OF_WORKER = 1000
/** The only one in reach that `fetch` refuses to open. */
const REFUSED_BY_FETCH = 10_080

/**
 * None that the system gives to whoever asks for any, or a server that begins or comes back could find it taken; and
 * each worker of a test run has its own.
 */
export async function findFreePort(): Promise<number> {
  const first = FIRST_PORT + (Number(process.env.VITEST_POOL_ID ?? 0) % 20) * PORTS_OF_WORKER
  for (;;) {
    const port = first + randomInt(PORTS_OF_WORKER)
    if (port === REFUSED_BY_FETCH) continue
    const probe = createServer()
    const isFree = await new Promise<boolean>((resolve) => {
      probe.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
    })
    if (!isFree) continue
    probe.close()
    await once(probe, 'close')
    return port
  }
}

/** By its own words: whatever answers at the address may be another server. */
function waitUntilOpen(child: ChildProcess, output: () => string): Promise<void> {
  return new Promise((resolve, reject) => {
    child.stdout?.on('data', () => output().includes('The workspace is open at') && resolve())
    child.once('close', () => reject(new Error(`The server ended before it answered:\n${output()}`)))
  })
}
