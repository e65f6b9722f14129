import { readdirSync } from 'node:fs'
import { basename, sep } from 'node:path'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { matchesWildcard } from '../approval/wildcard.ts'
import { resolveLinksSync } from '../paths/pathScope.ts'
import { resolveFrom, type ShellCommand } from './shellCommands.ts'
import type { ShellWord } from './shellWords.ts'

export interface HostFolders {
  /** The folder with the system's own databases and keys. */
  hostDataDir(): string
  /** The folder with its records, and with the home folder that each user's agents get. */
  systemDir(): string
}

/** What of the second folder is nobody's tool: keys, mail, logs, and records that must stay as they are. */
const CLOSED_PARTS = ['audit', 'data', 'email', 'logs', 'onboarding', 'ssh']

/**
 * Whether a command names a folder that only the system itself uses, in words or in a text for another program.
 * `user` is whose agent it is; the homes of others are closed to it.
 */
export function entersHostFolders(
  text: string,
  commands: readonly ShellCommand[],
  { hostDataDir, systemDir }: HostFolders,
  user?: string | null,
): boolean {
  const named = new RegExp(`${START}${escaped(basename(hostDataDir()))}(?![\\w-])`, 'i')
  const partNamed = new RegExp(`${START}${escaped(basename(systemDir()))}${STEP}(?:${STEP})?`, 'gi')
  const words = commands.flatMap(({ args }) => args.map((word) => word.text))
  return [text, ...words].some(
    (said) =>
      named.test(said) ||
      [...said.matchAll(partNamed)].some(([, , part = '', owner]) => isClosed(part, owner, user)),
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

/** A leading dot has to be written; everything cleverer than a star counts as one, with what stands between. */
function mayMatch(pattern: string): (name: string) => boolean {
  const start = pattern.search(/[?*+@!]?\(|[[?]/)
  const end = Math.max(...[')', ']', '?'].map((sign) => pattern.lastIndexOf(sign)))
  const loose = start < 0 || end < start ? pattern : `${pattern.slice(0, start)}*${pattern.slice(end + 1)}`
  return (name) => (!name.startsWith('.') || pattern.startsWith('.')) && matchesWildcard(loose, name)
}

/**
 * Why a command would get hold of keys or of other people's words without naming them; null when it wouldn't. Where
 * no wall stands, this is all that keeps it away, and no more than a guess: whoever is clever gets past words.
 */
export function reachesPastGuard(
  text: string,
  commands: readonly ShellCommand[],
  { hostDataDir, systemDir }: HostFolders,
  user?: string | null,
): string | null {
  if (text.split('\n').some(namesOtherEnvironment) || commands.some(readsOtherProcesses)) {
    return '命令会读出其他程序的环境变量，任何档位不放行。'
  }
  const [data, system] = [resolveLinksSync(hostDataDir()), resolveLinksSync(systemDir())]
  const isHidden = (path: string) => {
    const [part = '', owner] = isPathInside(system, path) ? path.slice(system.length + 1).split(sep) : []
    return isPathInside(data, path) || path === system || (part !== '' && isClosed(part, owner ?? '*', user))
  }
  const places = commands.flatMap(({ name, args, files, directory }) =>
    placesOf([...(LEAVES_LINKS.has(name ?? '') ? [] : args), ...files], directory),
  )
  if ([...new Set(places)].flatMap(expandPattern).map(resolveLinksSync).some(isHidden)) {
    return '命令涉及系统自身的数据目录，任何档位不放行。'
  }
  const walked = commands.flatMap((command) => placesOf(startsOfWalk(command, text), command.directory))
  const holdsAll = (path: string) => isPathInside(path, data) || isPathInside(path, system)
  return walked.map(resolveLinksSync).some((path) => holdsAll(path) || isPathInside('/proc', path))
    ? '命令会读遍系统自身的数据和其他人的对话，任何档位不放行。请只在需要的文件夹中查找。'
    : null
}

/** They work on a link itself, or on no file at all. */
const LEAVES_LINKS = new Set(['rm', 'mv', 'ls', 'unlink', 'echo', 'printf'])

const placesOf = (words: readonly ShellWord[], directory: string | null): string[] =>
  words.flatMap(({ text, isDynamic }) => {
    const path = isDynamic || text.startsWith('-') ? null : resolveFrom(directory, text)
    return path === null || path.startsWith('~') ? [] : [path]
  })

/** The server's keys stand in its environment, which its agents get only in part. */
function namesOtherEnvironment(line: string): boolean {
  const start = line.search(/\/proc\/(?!self\/environ\b)/)
  return start >= 0 && /\benviron\b/.test(line.slice(start))
}

/** What there is of a process that tells its keys, or opens the files that it has open. */
const PARTS_OF_PROCESS = ['environ', 'fd', 'mem', 'root', 'cwd', 'task']

function readsOtherProcesses({ name, args, files, directory }: ShellCommand): boolean {
  if (name === 'ps' && listsEnvironments(args.map((word) => word.text))) return true
  return [...args, ...files].some(({ text }) => {
    const [, process = '', part = ''] =
      /^\/proc\/([^/]+)\/([^/]+)/.exec(resolveFrom(directory, text) ?? '') ?? []
    return /[\d$*?[{]/.test(process) && PARTS_OF_PROCESS.some(mayMatch(part))
  })
}

/** `ps e` shows them beside the commands, whatever stands before; `ps -e` is another thing. */
function listsEnvironments(words: readonly string[]): boolean {
  return words.some((word, at) => {
    const takesThis = /^-.*[CGNOUgkopqstu]$|^-?-(sort|format|pid|ppid|user|group|tty|cols)$|^[a-z]*[OUkopt]$/
    const isValue = at > 0 && takesThis.test(words[at - 1]!)
    return !isValue && (/^[a-zA-Z]*e[a-zA-Z]*$/.test(word) || /^-[a-zA-Z]*E/.test(word))
  })
}

/** Entries beyond this tell nothing new, and a pattern over a whole disk would never end. */
const ENTRY_LIMIT = 500

const IS_PATTERN = /[*?[(]/

/** What a pattern of file names stands for now: a link among it leads anywhere. */
function expandPattern(path: string): string[] {
  if (!IS_PATTERN.test(path)) return [path]
  let found = ['']
  for (const part of path.split(sep).slice(1)) {
    found = found.flatMap((folder) => {
      if (!IS_PATTERN.test(part)) return [folder + sep + part]
      const names = namesIn(folder || sep).filter(mayMatch(part))
      return names.map((name) => folder + sep + name)
    })
    found.length = Math.min(found.length, ENTRY_LIMIT)
  }
  return found
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** The folders that a command reads with everything in them; none for one that reads single files, or only names. */
function startsOfWalk({ name, args, isSubstituted }: ShellCommand, text: string): readonly ShellWord[] {
  const has = (flags: RegExp) => args.some((word) => flags.test(word.text))
  const operands = args.filter((word) => !word.text.startsWith('-'))
  const here = [{ text: '.', isDynamic: false, source: '.' }]
  switch (name) {
    case 'grep':
    case 'egrep':
    case 'fgrep':
    case 'rg': {
      // Of itself ripgrep leaves out what is hidden.
      const isWalk = has(
        name === 'rg' ? /^(--hidden|-\.|-[a-z]*uu)/ : /^(-[a-zA-Z]*[rR]|--(deref.*-)?recursive)/,
      )
      const searched = has(/^(-[a-zA-Z]*[ef]$|--regexp|--file)/) ? operands : operands.slice(1)
      return !isWalk ? [] : searched.length > 0 ? searched : here
    }
    case 'find': {
      const isRead = isSubstituted || has(/^-(exec|ok)/) || /\b(xargs|parallel|read)\b/.test(text)
      const end = args.findIndex((word) => /^[-(!]/.test(word.text))
      const roots = end < 0 ? args : args.slice(0, end)
      return !isRead ? [] : roots.length > 0 ? roots : here
    }
    case 'tar':
    case 'bsdtar':
      return has(/^(-?[a-zA-Z]*[cru][a-zA-Z]*|--(create|append|update))$/) ? operands : []
    case 'cp':
    case 'rsync':
    case 'scp':
      return has(/^(-[a-zA-Z]*[rRa]|--(recursive|archive))/) ? operands.slice(0, -1) : []
    case 'zip':
      return has(/^(-[a-zA-Z]*r|--recurse)/) ? operands : []
    default:
      return []
  }
}
