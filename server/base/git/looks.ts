import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { entryAt } from '../files/pathExists.ts'
import type { Processes, Variables } from '../processes/processes.ts'

/**
 * Pages ask for these by themselves, in folders whose settings anybody may have written: a look must start no program
 * that the repository names. Commits and transfers, which people ask for, need such programs: without its filter a
 * repository of enciphered files would take them in clear.
 */
const OPTIONS_OF_LOOKS: Readonly<Record<string, readonly string[]>> = {
  // Git would look into submodules too, by their own settings.
  status: ['--ignore-submodules=dirty'],
  diff: ['--ignore-submodules=dirty', '--submodule=short'],
  log: ['--submodule=short', '--no-show-signature'],
  show: ['--submodule=short', '--no-show-signature'],
}

/** What a command gets that only looks; null for every other one. */
export const optionsOfLook = (subcommand = ''): readonly string[] | null =>
  (Object.hasOwn(OPTIONS_OF_LOOKS, subcommand) && OPTIONS_OF_LOOKS[subcommand]) || null

/** They deal in names and settings. Only for what a partial clone lacks would they start a program of the repository's. */
const AT_HOME = new Set(['branch', 'config', 'for-each-ref', 'remote', 'rev-parse', 'symbolic-ref'])

/** What such a command gets, so that it fetches nothing; null for every other one. */
export const variablesAtHome = (subcommand = ''): Variables | null =>
  AT_HOME.has(subcommand) ? { GIT_ALLOW_PROTOCOL: 'none' } : null

/** In a container the server is the administrator, and the folders belong to a user outside. */
export const ANY_OWNER = process.getuid?.() === 0 ? ['-c', 'safe.directory=*'] : []

interface Place {
  cwd?: string
  variables?: Variables
  timeoutMs?: number
  signal?: AbortSignal
}

/** With which a repository names programs. */
const PROGRAMS = String.raw`^(filter\..*\.(clean|process|required)|credential\..*helper)$`

/** Variables with which the settings of the repository itself start nothing; those of the person stay in force. */
export async function disarmRepository(processes: Processes, place: Place): Promise<Variables> {
  // What a partial clone lacks is fetched during a look, over whatever the repository calls a way to its remote.
  const variables: Variables = { GIT_ALLOW_PROTOCOL: 'http:https:ssh', GIT_SSH_COMMAND: 'ssh' }
  const names = await listPrograms(processes, place)
  for (const [index, name] of names.entries()) {
    variables[`GIT_CONFIG_KEY_${index}`] = name
    variables[`GIT_CONFIG_VALUE_${index}`] = name.endsWith('.required') ? 'false' : ''
  }
  return { ...variables, GIT_CONFIG_COUNT: String(names.length) }
}

/** Whether the agent program, which is careful otherwise, would start one with its own look at the folder. */
export async function hasOwnFilters(processes: Processes, folder: string): Promise<boolean> {
  if (!(await mayLieInRepository(folder))) return false
  return (await listPrograms(processes, { cwd: folder })).some((name) => name.startsWith('filter.'))
}

/** Every conversation begins with the question, and to start git takes much longer than to look for what it looks for. */
async function mayLieInRepository(folder: string): Promise<boolean> {
  for (let at = await realpath(folder); ; at = dirname(at)) {
    // A repository without a work tree is known by its `HEAD`.
    if ((await entryAt(join(at, '.git'))) || (await entryAt(join(at, 'HEAD')))) return true
    if (at === dirname(at)) return false
  }
}

/** The settings that stand in the repository, not in the person's own files. */
async function listPrograms(processes: Processes, place: Place): Promise<string[]> {
  const list = [...ANY_OWNER, 'config', '--null', '--show-scope', '--get-regexp', PROGRAMS]
  const { stdout } = await processes.run('git', list, place)
  const parts = stdout.toString().split('\0')
  const names = new Set<string>()
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [name = ''] = parts[at + 1]!.split('\n')
    if (parts[at] === 'local' || parts[at] === 'worktree') names.add(name)
  }
  return [...names]
}
