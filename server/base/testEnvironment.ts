import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createEnvironment, type Environment } from './environment.ts'
import type { Variables } from './processes.ts'

export interface TestEnvironment extends Environment {
  /** The temporary workspace root. */
  root: string
  /** Every log line so far, with its level in front. */
  logged: string[]
  /** Closes everything and removes the folder. */
  end(): Promise<void>
}

/** An environment made from nothing, on a temporary workspace root and home folder. */
export function createTestEnvironment(variables: Variables = {}): TestEnvironment {
  const folder = mkdtempSync(join(tmpdir(), 'workspace-test-'))
  const root = join(folder, 'root')
  const logged: string[] = []
  const env = createEnvironment(
    {
      PATH: process.env.PATH,
      HOME: join(folder, 'home'),
      LANG: 'C.UTF-8',
      WORKSPACE_PATH: root,
      ...variables,
    },
    { logSink: (level, line) => logged.push(`${level} ${line}`) },
  )
  env.paths.ensureAppHomeStructure()
  return {
    ...env,
    root,
    logged,
    async end() {
      await env.closing.closeAll()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
