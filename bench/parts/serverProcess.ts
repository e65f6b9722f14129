import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { get } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { NODE_FLAGS } from '../../server/nodeFlags.ts'
import { cleanVariables } from '../../test/kit/cleanVariables.ts'
import { findFreePort } from '../../test/kit/startServer.ts'

export interface ServerProcess {
  url: string
  process: ChildProcess
  /** How long it took until the server answered. */
  startMs: number
  stop(): Promise<void>
}

/** The entries that can be started: ours, and the bare parts that do the same. */
export const ownServer = new URL('../../server/main.js', import.meta.url)
export const bareServer = new URL('./bareServer.ts', import.meta.url)
export const ownSockets = new URL('./ownSockets.ts', import.meta.url)
export const bareSockets = new URL('./bareSockets.ts', import.meta.url)

/** Starts an entry the way the desktop shell does, and asks for its health without a pause. */
export async function startProcess(entry: URL, variables?: Record<string, string>): Promise<ServerProcess> {
  const env = variables ?? cleanVariables({ PORT: String(await findFreePort()) })
  const url = `http://127.0.0.1:${env.PORT}`
  const startedAt = performance.now()
  const flags = entry === ownServer || entry === ownSockets ? NODE_FLAGS : []
  const child = spawn(process.execPath, [...flags, fileURLToPath(entry)], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const exited = once(child, 'exit')
  while (!(await answers(`${url}/api/health`))) {
    if (child.exitCode !== null || child.signalCode !== null)
      throw new Error(`${entry.pathname} ended before it answered`)
    await wait(1)
  }
  return {
    url,
    process: child,
    startMs: performance.now() - startedAt,
    async stop() {
      child.kill('SIGTERM')
      await exited
    },
  }
}

/** Lets the bare server read files: just their bytes, or the entries of the first one. */
export async function askBare({ url }: ServerProcess, route: 'bytes' | 'entries', files: string[]) {
  const headers = { 'content-type': 'application/json' }
  const answer = await fetch(`${url}/${route}`, { method: 'POST', headers, body: JSON.stringify(files) })
  if (!answer.ok) throw new Error(`The files could not be read: ${await answer.text()}`)
  return answer.json()
}

function answers(url: string): Promise<boolean> {
  return new Promise((resolve) => {
    const request = get(url, { agent: false }, (answer) => {
      answer.resume()
      resolve(answer.statusCode === 200)
    })
    request.on('error', () => resolve(false))
  })
}
