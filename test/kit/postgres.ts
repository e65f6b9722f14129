/*
 * Forks a process that serves a database, waits for it to report its port, and runs SQL against it
 * over a new connection for each call.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import pg from 'pg'

const PROGRAM = fileURLToPath(new URL('./postgresProgram.ts', import.meta.url))

/** A PostgreSQL on loopback, empty at first. */
export interface TestPostgres {
  /** As a connector is given it. */
  config: { host: string; port: number; database: string; username: string }
  password: string
  process: ChildProcess
  run(sql: string): Promise<Record<string, unknown>[]>
  stop(): Promise<void>
}

export async function startPostgres(setup = 'SELECT 1'): Promise<TestPostgres> {
  const child = fork(PROGRAM, { execArgv: [], env: { PATH: process.env.PATH } })
  const [port] = (await once(child, 'message')) as [number]
  const config = { host: '127.0.0.1', port, database: 'postgres', username: 'postgres' }
  const password = 'the database password'

  async function run(sql: string) {
    const client = new pg.Client({ ...config, user: config.username, password })
    await client.connect()
    try {
      // For "SELECT 1; SELECT 2" pg gives an array of two results, for one statement a bare
      // result; `flat` makes a list of either, and the last one's rows are returned.
      const results = [await client.query(sql)].flat()
      return results.at(-1)!.rows
    } finally {
      await client.end()
    }
  }
  await run(setup)
  return {
    config,
    password,
    process: child,
    run,
    async stop() {
      // A child that has already ended emits no second "exit", so waiting for one here would never
      // finish.
      if (child.exitCode !== null || child.signalCode !== null) return
      const ended = once(child, 'exit')
      child.kill('SIGKILL')
      await ended
    },
  }
}
