import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'

const FLAG = '--mcp-config'
/** The program reads it while it starts. */
const KEPT_MS = 60_000

export interface HiddenMcpConfig {
  args: string[]
  /** Where the file lies, alone. */
  folder: string | null
  /** Once the program has ended. */
  remove(): void
}

/**
 * Puts the tool servers of an agent program, which the SDK names on its command line, into a file: their tokens stand
 * among them, and every user of the computer can read a command line.
 */
export type HideMcpConfig = (args: string[]) => HiddenMcpConfig

export function createHideMcpConfig({ paths, log }: Pick<Environment, 'paths' | 'log'>): HideMcpConfig {
  return (args) => {
    const index = args.indexOf(FLAG) + 1
    const config = index > 0 ? args[index] : undefined
    if (!config?.trimStart().startsWith('{')) return { args, folder: null, remove() {} }
    // Not where the agent keeps its own temporary files, which it may read unasked.
    const folders = join(paths.getSystemCacheDir(), 'tool-servers')
    mkdirSync(folders, { recursive: true, mode: 0o700 })
    removeForgotten(folders)
    // One for each agent, none of which sees the others'.
    const folder = join(folders, randomUUID())
    mkdirSync(folder, { mode: 0o700 })
    const path = join(folder, 'config.json')
    writeFileSync(path, config, { mode: 0o600, flag: 'wx' })
    const remove = () => {
      clearTimeout(timer)
      try {
        rmSync(folder, { recursive: true, force: true })
      } catch (error) {
        log.error('A file with the tool servers of an agent could not be removed:', messageOf(error))
      }
    }
    const timer = setTimeout(remove, KEPT_MS).unref()
    return { args: args.with(index, path), folder, remove }
  }
}

/** A server that was killed leaves them behind. */
function removeForgotten(folder: string): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    const { mtimeMs = Date.now() } = statSync(path, { throwIfNoEntry: false }) ?? {}
    if (Date.now() - mtimeMs > 2 * KEPT_MS) rmSync(path, { recursive: true, force: true })
  }
}
