import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Writable } from 'node:stream'
import type { Environment } from '../../../base/environment.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { AGENT_CREDENTIALS } from '../environment/variableNames.ts'

interface HandedOver {
  /** For the start of the program. */
  variables: Record<string, string>
  /** Right behind the first words of whoever has started the program, with which it begins. */
  tell(stdin: Writable): void
}

/**
 * The agent program alone gets the keys with which it asks its model: in its own words, once it runs. In its environment
 * everybody would find them who may look at its process, and every command that the agent runs.
 */
export function createHandOverKeys({ paths, variables: host }: Pick<Environment, 'paths' | 'variables'>) {
  const forget = `unset ${[...AGENT_CREDENTIALS].join(' ')}\n`

  /** The program passes on what it has been told, too, so that its commands begin by dropping that. */
  function forgetful(): Record<string, string> {
    if (process.platform === 'win32') return { CLAUDE_ENV_FILE: place('forget-keys.sh', forget) }
    // A shell that has been replaced by another leaves no trace of what it knew. The program goes by its name.
    const shell = /\/(bash|zsh)$/.test(host.SHELL ?? '') && existsSync(host.SHELL!) ? host.SHELL! : 'bash'
    return { CLAUDE_CODE_SHELL: place(basename(shell), `#!/bin/sh\n${forget}exec ${shell} "$@"\n`) }
  }

  function place(name: string, text: string): string {
    const folder = join(paths.getAgentConfigsDir(), 'shell')
    const path = join(folder, name)
    // Where no wall stands, agents could write it, too.
    if (readText(path) !== text) {
      rmSync(path, { recursive: true, force: true })
      mkdirSync(folder, { recursive: true })
      writeFileSync(path, text, { mode: 0o755 })
    }
    return path
  }

  return (args: readonly string[], variables: Record<string, string>): HandedOver => {
    const [keys, others] = [true, false].map((isKey) =>
      Object.fromEntries(Object.entries(variables).filter(([name]) => AGENT_CREDENTIALS.has(name) === isKey)),
    ) as [Record<string, string>, Record<string, string>]
    // Only in this format it listens to more than a prompt.
    const listens = args[args.indexOf('--input-format') + 1] === 'stream-json'
    if (Object.keys(keys).length === 0 || !listens) return { variables, tell() {} }
    const request = { subtype: 'apply_flag_settings', settings: { env: keys } }
    return {
      variables: { ...others, ...forgetful() },
      tell(stdin) {
        const write = stdin.write
        const tell = `${JSON.stringify({ type: 'control_request', request_id: 'keys', request })}\n`
        stdin.write = ((...first: Parameters<Writable['write']>) => {
          stdin.write = write
          stdin.write(...first)
          return stdin.write(tell)
        }) as Writable['write']
      },
    }
  }
}

function readText(path: string): string | null {
  try {
    return readSmallFileSync(path)
  } catch {
    return null
  }
}
