import type { ShellCommand } from './shellCommands.ts'

/** The verbs with which each package manager puts something on the machine or into the project. */
const INSTALL_VERBS: Readonly<Record<string, readonly string[]>> = {
  apk: ['add'],
  apt: ['install', 'upgrade', 'full-upgrade'],
  'apt-get': ['install', 'upgrade', 'dist-upgrade'],
  brew: ['install', 'upgrade', 'reinstall'],
  bun: ['install', 'i', 'add'],
  cargo: ['install', 'add'],
  composer: ['install', 'require', 'update'],
  conda: ['install', 'create', 'update'],
  dnf: ['install', 'upgrade'],
  gem: ['install'],
  go: ['install', 'get'],
  mamba: ['install', 'create', 'update'],
  npm: ['install', 'i', 'add', 'ci', 'update', 'install-test'],
  pacman: ['-s', '-sy', '-syu', '-u'],
  pip: ['install', 'download'],
  pipx: ['install', 'inject', 'upgrade'],
  pnpm: ['install', 'i', 'add', 'update', 'up'],
  poetry: ['install', 'add', 'update'],
  port: ['install', 'upgrade'],
  snap: ['install', 'refresh'],
  uv: ['add', 'sync', 'install'],
  winget: ['install', 'upgrade'],
  yarn: ['install', 'add', 'upgrade', 'up'],
  yum: ['install', 'update'],
  zypper: ['install', 'in', 'update'],
}

export function isPackageInstall(command: ShellCommand): boolean {
  const name = (command.name ?? '').replace(/^pip[\d.]+$/, 'pip')
  const words = command.args.map((word) => word.text.toLowerCase())
  if (/^python[\d.]*$/.test(name) && words[0] === '-m' && words[1] === 'pip') return words.includes('install')
  const verbs = Object.hasOwn(INSTALL_VERBS, name) ? INSTALL_VERBS[name]! : []
  // `uv pip install`, `uv tool install`.
  const mayBeVerb = (word: string) => name === 'pacman' || !/^(-.*|pip|tool)$/.test(word)
  // Alone, `yarn` installs everything.
  if (name === 'yarn' && !words.some(mayBeVerb))
    return !words.some((word) => /^--?(v|version|h|help)$/.test(word))
  // What follows an option may be its value: `npm --prefix web install`.
  const verb = words.find(
    (word, at) => mayBeVerb(word) && (verbs.includes(word) || !words[at - 1]?.startsWith('-')),
  )
  return verbs.includes(verb ?? '')
}

/** Commands of git that only show something, whatever their arguments say. */
const GIT_READING = new Set([
  ...['status', 'log', 'diff', 'show', 'blame', 'grep', 'ls-files', 'ls-tree', 'ls-remote', 'rev-parse'],
  ...[
    'rev-list',
    'describe',
    'shortlog',
    'cat-file',
    'for-each-ref',
    'merge-base',
    'name-rev',
    'whatchanged',
  ],
  ...['count-objects', 'check-ignore', 'diff-tree', 'diff-index', 'diff-files', 'help', 'version', 'var'],
])

/** Commands of git that show something as long as nothing beyond these words follows. */
const GIT_LISTING: Readonly<Record<string, RegExp>> = {
  branch: /^(-[avr]+|--(list|all|remotes|show-current|merged|no-merged|contains|sort=.*|format=.*))$/,
  config: /^(--(get.*|list|global|local|system|show-origin)|-l|list|get)$/,
  reflog: /^(show|-.*)$/,
  remote: /^(-v|show|get-url|--verbose)$/,
  stash: /^(list|show|-p)$/,
  tag: /^(-l|--list|-n\d*|--sort=.*)$/,
  worktree: /^(list|--porcelain)$/,
}

/** What a git command does: only shows, writes, or writes what can't be taken back or leaves the machine. */
export function gitEffect({ name, args }: ShellCommand): 'none' | 'read' | 'write' | 'outbound' {
  if (name !== 'git') return 'none'
  const words = args.map((word) => word.text)
  let at = 0
  // `-C folder`, `-c name=value` and their like stand before the command.
  while (words[at]?.startsWith('-'))
    at += /^(-C|-c|--git-dir|--work-tree|--namespace)$/.test(words[at]!) ? 2 : 1
  const verb = words[at] ?? 'help'
  const rest = words.slice(at + 1)
  if (GIT_READING.has(verb)) return 'read'
  if (isOutbound(verb, rest)) return 'outbound'
  const listing = Object.hasOwn(GIT_LISTING, verb) ? GIT_LISTING[verb] : undefined
  const lists = listing && (rest.length === 0 ? verb !== 'stash' : listing.test(rest[0]!))
  return lists ? 'read' : 'write'
}

function isOutbound(verb: string, rest: readonly string[]): boolean {
  const has = (pattern: RegExp) => rest.some((word) => pattern.test(word))
  switch (verb) {
    case 'push':
    case 'send-email':
    case 'filter-branch':
    case 'filter-repo':
      return true
    case 'reset':
      return has(/^--(hard|merge|keep)$/)
    case 'clean':
      return has(/^(-[a-z]*f[a-z]*|--force)$/) && !has(/^(-[a-z]*n[a-z]*|--dry-run)$/)
    case 'checkout':
      return has(/^(-f|--force|--|\.)$/)
    case 'switch':
      return has(/^(-f|--force|--discard-changes)$/)
    case 'restore':
      return !has(/^(-S|--staged)$/) || has(/^(-W|--worktree)$/)
    case 'branch':
      return has(/^(-D|-M|--force|-f)$/)
    case 'stash':
      return has(/^(drop|clear)$/)
    case 'reflog':
      return has(/^(expire|delete)$/)
    case 'lfs':
    case 'subtree':
      return has(/^push$/)
    default:
      return false
  }
}

const STATUS_COMMANDS = new Set([
  ...['pwd', 'ls', 'whoami', 'id', 'date', 'uname', 'hostname', 'uptime', 'df', 'du', 'ps', 'which', 'type'],
  ...['printenv', 'arch', 'nproc', 'free', 'sw_vers', 'file', 'stat', 'wc', 'cd', 'echo', 'true'],
])

/** Commands that people type to see where things stand. */
export function isReadOnlyStatus(command: ShellCommand): boolean {
  if (command.writesFile || command.isNameDynamic) return false
  const asksVersion = command.args.length === 1 && /^(--version|-v|-V|version)$/.test(command.args[0]!.text)
  return STATUS_COMMANDS.has(command.name ?? '') || gitEffect(command) === 'read' || asksVersion
}

const READING_COMMANDS = new Set([
  ...[
    'cat',
    'head',
    'tail',
    'grep',
    'egrep',
    'fgrep',
    'rg',
    'find',
    'tree',
    'sort',
    'uniq',
    'cut',
    'tr',
    'nl',
  ],
  ...['diff', 'cmp', 'comm', 'strings', 'od', 'hexdump', 'jq', 'sed', 'awk', 'column', 'basename', 'dirname'],
  ...['realpath', 'readlink', 'printf', 'sleep', 'test', 'seq', 'base64', 'locale', 'groups', 'man', 'false'],
])

/** Commands that, as they are mostly used, change nothing. Engines run them without asking anybody. */
export const mostlyReads = (command: ShellCommand) =>
  isReadOnlyStatus(command) || (!command.writesFile && READING_COMMANDS.has(command.name ?? ''))
