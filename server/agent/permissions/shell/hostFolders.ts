import { basename, join, sep } from 'node:path'
import { matchesWildcard } from '../approval/wildcard.ts'
import type { ShellCommand } from './shellCommands.ts'
import { resolveFrom } from './shellScope.ts'

export interface HostFolders {
  /** The folder with the system's own databases and keys. */
  hostDataDir(): string
  /** The folder with its records, and with the home folder that each user's agents get. */
  systemDir(): string
}

/** What of the second folder is nobody's tool: keys, mail, logs, and records that must stay as they are. */
const CLOSED_PARTS = ['audit', 'data', 'email', 'logs', 'onboarding', 'ssh']

/**
 * Whether a command names a folder that only the system itself uses: in words, in a text for another program, or
 * by a pattern. `user` is whose agent it is; the homes of others are closed to it.
 */
export function entersHostFolders(
  text: string,
  commands: readonly ShellCommand[],
  { hostDataDir, systemDir }: HostFolders,
  user?: string | null,
): boolean {
  const [data, system] = [hostDataDir(), systemDir()]
  const named = new RegExp(`${START}${escaped(basename(data))}(?![\\w-])`, 'i')
  const partNamed = new RegExp(`${START}${escaped(basename(system))}${STEP}(?:${STEP})?`, 'gi')
  const namesClosed = (words: string) =>
    named.test(words) ||
    [...words.matchAll(partNamed)].some(([, , part = '', owner]) => isClosed(part, owner, user))

  const closed = [data, system, join(system, 'users'), ...CLOSED_PARTS.map((part) => join(system, part))]
  return (
    namesClosed(text) ||
    commands.some(({ args, directory }) =>
      args.some((word) => {
        const path = resolveFrom(directory, word.text)
        return (
          namesClosed(word.text) ||
          (path !== null && (path === system || closed.some((folder) => patternReaches(path, folder))))
        )
      }),
    )
  )
}

const START = '(^|[^\\w.-])'
const STEP = '[\\\\/]+([^\\\\/\\s\'"`;|&()<>]+)'
const escaped = (name: string) => name.replace(/[^\w]/g, '\\$&')

function isClosed(part: string, owner: string | undefined, user: string | null | undefined): boolean {
  const name = part.toLowerCase()
  if (name !== 'users') return CLOSED_PARTS.includes(name)
  return !owner || /[*?[{$]/.test(owner) || (!!user && owner !== user)
}

/** Whether a pattern of file names may lead to the folder or into it. */
function patternReaches(path: string, folder: string): boolean {
  const wanted = path.split(sep)
  const names = folder.split(sep)
  // Behind the folder's own name a pattern chooses among what lies there, which its words have told already.
  if (!/[*?[]/.test(wanted.slice(0, names.length).join(sep))) return false
  return names.every((name, at) => {
    const part = wanted[at] ?? ''
    // A leading dot has to be written; everything cleverer than a star counts as one.
    const loose = part.replace(/[?*+@!]?\([^)]*\)|\[[^\]]*\]|\?/g, '*')
    return (!name.startsWith('.') || part.startsWith('.')) && matchesWildcard(loose, name)
  })
}
