import { basename, dirname, join, sep } from 'node:path'
import { namesIn } from '../../../base/files/namesIn.ts'
import { findOwnPlaces, isPartlyOpen, OWN_FOLDERS, openingAt } from '../../../base/files/openPlaces.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { resolveLinksSync } from '../../../base/files/resolveLinksSync.ts'
import { isControlPlane } from '../../../base/files/systemPaths.ts'
import { matchesWildcard } from '../approval/wildcard.ts'
import { isAgreedFile } from '../paths/pathScope.ts'
import { mostlyReads } from './commandKinds.ts'
import { resolveFrom, type ShellCommand } from './shellCommands.ts'
import type { ShellWord } from './shellWords.ts'

export interface HostFolders {
  workspacesRoot(): string
  /** The home folder that a user's agents get. */
  homeOf(user?: string): string
  /** The assistant's folder. */
  mivoDir(): string
}

/**
 * Whether a command names a place that is closed to it, in words or in a text for another program. `user` is whose
 * agent it is; the homes of others are closed to it.
 */
export function namesClosedPlace(
  text: string,
  commands: readonly ShellCommand[],
  user?: string | null,
): boolean {
  const words = commands.flatMap(({ args }) => args.map((word) => word.text))
  return [text, ...words].some((said) =>
    [...said.matchAll(OWN_PLACE)].some(([, folder = '', way = '']) => {
      const steps = way.split(/[\\/]+/).filter((step) => step !== '' && step !== '.')
      // Many look at the names in a folder in which something is open to them.
      if (steps.length === 0) return !isPartlyOpen(folder)
      return steps.includes('..') || !openingAt([folder, ...steps], user).commands
    }),
  )
}

const escaped = (name: string) => name.replace(/[^\w]/g, '\\$&')
/** Of the system's own folders those whose names mean nothing else. */
const NAMES = OWN_FOLDERS.filter((folder) => !folder.includes('/')).map(escaped)
const OWN_PLACE = new RegExp(
  `(?<![\\w.-])(${NAMES.join('|')})(?![\\w-])((?:[\\\\/]+[^\\\\/\\s'"\`;|&()<>,:，。、：；）]+)*)`,
  'gi',
)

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
  { workspacesRoot, homeOf }: HostFolders,
  user?: string | null,
): string | null {
  const places = findOwnPlaces(workspacesRoot(), user)
  const home = homeOf(user ?? undefined)
  const isClosed = (path: string) => {
    const opening = places.openingAt(path)
    return opening !== undefined && !opening.commands
  }
  const reached = commands.flatMap(({ name, args, files, directory }) => {
    const named = TELLS_NAMES.has(name ?? '') ? [] : placesOf(args, directory, home)
    const resolveNamed = TAKES_LINKS.has(name ?? '') ? resolveFolder : resolveLinksSync
    return [
      ...[...new Set(named)].flatMap(expandPattern).map(resolveNamed),
      ...[...new Set(placesOf(files, directory, home))].flatMap(expandPattern).map(resolveLinksSync),
    ]
  })
  if (reached.some(isClosed) || guessesOwnFolder(text)) return '命令涉及系统自身的数据目录，任何档位不放行。'

  return walkedFolders(text, commands, home).some(places.holdClosed)
    ? '命令会读遍系统自身的数据和其他人的对话，任何档位不放行。请只在需要的文件夹中查找。'
    : null
}

/** These, too, leave what they name as it is. */
const LEAVES_FILES = new Set(['[', 'git', 'less', 'md5sum', 'more', 'sha256sum', 'tar', 'xxd', 'zip'])

/** With these, commands that mostly read change what they name. */
const CHANGING: Readonly<Record<string, RegExp>> = {
  awk: /^-i/,
  find: /^-(delete|exec|ok)/,
  git: /^(checkout|clean|mv|reset|restore|rm|stash)$/,
  sed: /^(-[a-zA-Z]*i|--in-place)/,
  sort: /^(-[a-zA-Z]*o|--output)/,
  tar: /^(-?[a-zA-Z]*x[a-zA-Z]*|--(extract|get))$/,
}

/** They write to what they name last, or into it. */
const COPY = new Set(['cp', 'install', 'rsync', 'scp'])
const PUT = new Set([...COPY, 'ln', 'mv'])

/**
 * Whether a command would change what people have agreed to, and only the server writes down: who works for the
 * organisation and how, what a workspace does by itself, and who may write to it.
 */
export function changesWhatIsAgreed(
  { homeOf, mivoDir }: HostFolders,
  command: ShellCommand,
  user?: string | null,
): boolean {
  const { name, args, files, writesFile, directory } = command
  const onlyReads =
    (LEAVES_FILES.has(name ?? '') || mostlyReads({ ...command, writesFile: false })) &&
    !args.some((word) => CHANGING[name ?? '']?.test(word.text))
  const written = onlyReads ? [] : PUT.has(name ?? '') ? listPlacesPut(name!, args) : args
  const changed = [...written, ...(writesFile ? files : [])]
  const assistants = resolveLinksSync(mivoDir())
  return placesOf(changed, directory, homeOf(user ?? undefined))
    .flatMap(expandPattern)
    .map(resolveLinksSync)
    .some((path) => isAgreedFile(path) || isControlPlane(assistants, path))
}

/** Where something may lie afterwards: in a folder it keeps its name. */
function listPlacesPut(name: string, args: readonly ShellWord[]): ShellWord[] {
  const flag =
    name === 'rsync' ? -1 : args.findIndex(({ text }) => /^(-[a-zA-Z]*t|--target-directory)$/.test(text))
  const target = flag < 0 ? args.at(-1) : args[flag + 1]
  if (!target) return []
  const others = args.filter((word) => word !== target)
  const within = others.map((word) => ({
    ...word,
    text: join(target.text, basename(word.text)),
    isDynamic: word.isDynamic || target.isDynamic,
  }))
  return [target, ...within, ...(COPY.has(name) ? [] : others)]
}

const walkedFolders = (text: string, commands: readonly ShellCommand[], home: string) =>
  commands
    .flatMap((command) => placesOf(startsOfWalk(command, text), command.directory, home))
    .map(resolveLinksSync)

/** Whether a text for another program, or for a shell within this one, has a pattern that fits one of them. */
const guessesOwnFolder = (text: string): boolean =>
  [...text.matchAll(/(?<![^\s/'"`(=@])\.s[\w?*[\]]*[?*[][\w?*[\]]*/gi)].some(([pattern]) =>
    OWN_FOLDERS.some(mayMatch(pattern)),
  )

/** They read no file. */
const TELLS_NAMES = new Set(['ls', 'echo', 'printf'])
/** They work on a link itself. */
const TAKES_LINKS = new Set(['rm', 'mv', 'unlink'])
const resolveFolder = (path: string) => join(resolveLinksSync(dirname(path)), basename(path))

/** A path may also stand behind a sign: `--file=path`, `@path`. */
const placesOf = (words: readonly ShellWord[], directory: string | null, home: string): string[] =>
  words.flatMap((word) => {
    const text = word.isDynamic ? withoutUnknown(word.text) : word.text
    return [...new Set([text, text.replace(/^[^/]*?[=@]@?/, '')])].flatMap((path) =>
      placeOf(path, directory, home),
    )
  })

function placeOf(written: string, directory: string | null, home: string): string[] {
  const path = written.startsWith('-') || written === '' ? null : resolveFrom(directory, written)
  if (path === null) return []
  const [tilde, ...steps] = path.split('/')
  return tilde === '~' ? [join(home, ...steps)] : path.startsWith('~') ? [] : [path]
}

/** What only the running shell knows could be anything; without a word beside it there is nothing to go by. */
function withoutUnknown(text: string): string {
  const pattern = text.replace(/\$\([^)]*\)|`[^`]*`|\$\{[^}]*\}|\$\w+/g, '*')
  return /\w/.test(pattern) ? pattern : ''
}

/**
 * The server's keys stand in its environment, which its agents get only in part; and the passwords of tool servers in
 * theirs, which run beside the agent also where a wall stands.
 */
export const readsOtherEnvironments = (
  text: string,
  commands: readonly ShellCommand[],
  home: string,
): boolean =>
  text.split('\n').some(namesOtherEnvironment) ||
  commands.some(readsOtherProcesses) ||
  walkedFolders(text, commands, home).some((path) => path === '/' || isPathInside('/proc', path))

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

/** The folders that a command reads with everything in them; none for one that reads single files, or only names. */
function startsOfWalk({ name, args, isSubstituted }: ShellCommand, text: string): readonly ShellWord[] {
  // With these a star stands for what is hidden, too, and for folders within folders.
  if (/\b(dotglob|globstar|globdots)\b/i.test(text)) {
    return args.flatMap((word) => {
      const fixed = word.text.split(/[^/]*[*?[]/)[0]!
      return fixed === word.text ? [] : [{ ...word, text: fixed || '.' }]
    })
  }
  const has = (flags: RegExp) => args.some((word) => flags.test(word.text))
  const operands = args.filter((word) => !word.text.startsWith('-'))
  const here = [{ text: '.', isDynamic: false, source: '.' }]
  switch (name) {
    case 'grep':
    case 'egrep':
    case 'fgrep':
    case 'rgrep':
    case 'rg': {
      // Of itself ripgrep leaves out what is hidden.
      const isWalk =
        has(name === 'rg' ? /^(--hidden|-\.|-[a-z]*uu)/ : /^(-[a-zA-Z]*[rR]|--(deref.*-)?recursive)/) ||
        name === 'rgrep'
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
    case '7z':
      return has(/^a$/) ? operands : []
    case 'git':
      return has(/^--no-index$/) ? operands : []
    case 'ack':
      return operands.length > 1 ? operands.slice(1) : here
    case 'diff':
    case 'zip':
      return has(/^(-[a-zA-Z]*r|--recurse)/) ? operands : []
    default:
      return []
  }
}
