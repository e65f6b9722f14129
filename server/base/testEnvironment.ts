import { mkdtempSync, readdirSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { createEnvironment, type Environment } from './environment.ts'
import type { Variables } from './processes/processes.ts'

export interface TestEnvironment extends Environment {
  /** The temporary workspace root. */
  root: string
  /** Every log line so far, with its level in front. */
  logged: string[]
  /** Closes everything and removes the folder. Fails on what the test left open. */
  end(): Promise<void>
}

const CLOSING_MS = 5000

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
      // What was broken off closes its files a moment later.
      const limit = performance.now() + CLOSING_MS
      while (openIn(folder).length > 0 && performance.now() < limit) await pause(10)
      const left = [...logged.filter((line) => line.includes('Could not close')), ...openIn(folder)]
      rmSync(folder, { recursive: true, force: true })
      if (left.length > 0) throw new Error(`The test left something open:\n${left.join('\n')}`)
    },
  }
}

/** Files that this process still holds below a folder, and children that still work there; Linux alone tells. */
function openIn(folder: string): string[] {
  if (process.platform !== 'linux') return []
  const target = (link: string) => {
    try {
      return readlinkSync(link)
    } catch {
      return ''
    }
  }
  const files = readdirSync('/proc/self/fd').map((fd) => target(`/proc/self/fd/${fd}`))
  const children = readdirSync('/proc')
    .filter((id) => /^\d+$/.test(id))
    .map((id) => [id, target(`/proc/${id}/cwd`)] as const)
    .filter(([, cwd]) => cwd.startsWith(folder))
    .map(([id, cwd]) => `process ${id} in ${cwd}`)
  return [...files.filter((file) => file.startsWith(folder)), ...children]
}
