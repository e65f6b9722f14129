import type { ChildProcess } from 'node:child_process'
import { AppError } from '../errors.ts'
import type { Processes, Variables } from '../processes/processes.ts'
import { ANY_OWNER, disarmRepository, optionsOfLook, variablesAtHome } from './looks.ts'

interface GitOptions {
  gitDir?: string
  workTree?: string
  cwd?: string
  variables?: Variables
}

export interface GitRunOptions extends GitOptions {
  /** For long lists of paths, which would not fit on a command line. */
  input?: string | Uint8Array
  maxOutputBytes?: number
  timeoutMs?: number
  signal?: AbortSignal
  /** Makes another program of it, in which this one runs. */
  around?(program: Program): Program
}

interface Program {
  command: string
  args: readonly string[]
}

/** A git command that did not end well; its message is git's own. */
export class GitError extends AppError {
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string

  constructor(message: string, exitCode: number | null, stdout: string, stderr: string) {
    super('GIT_FAILED', message)
    this.name = 'GitError'
    this.exitCode = exitCode
    this.stdout = stdout
    this.stderr = stderr
  }
}

/** Answers beyond this are refused: half a list of files is worse than none. */
export const GIT_MAX_BUFFER = 256 * 1024 * 1024

/** Runs git without a shell, a prompt, a hook or a signature, and answers what it printed. */
export async function runGit(
  processes: Processes,
  args: readonly string[],
  options: GitRunOptions = {},
): Promise<{ stdout: string; stderr: string }> {
  const { stdout, stderr } = await runGitForBytes(processes, args, options)
  return { stdout: stdout.toString(), stderr }
}

/** The same for output that need not be text, as the names of files. */
export async function runGitForBytes(
  processes: Processes,
  args: readonly string[],
  options: GitRunOptions = {},
): Promise<{ stdout: Buffer; stderr: string }> {
  const { input = '', maxOutputBytes = GIT_MAX_BUFFER, timeoutMs, signal } = options
  const limits = { ...(timeoutMs !== undefined && { timeoutMs }), ...(signal && { signal }) }
  const place = { ...surroundings(options), ...limits }
  const subcommand = findSubcommandIndex(args)
  // What is said to be the git directory is the server's own, with settings of its own.
  const look = options.gitDir ? null : optionsOfLook(args[subcommand])
  const atHome = options.gitDir ? null : variablesAtHome(args[subcommand])
  const words = look ? args.toSpliced(subcommand + 1, 0, ...look) : args
  const git = { command: 'git', args: commandLine(words, options) }
  const program = options.around?.(git) ?? git
  const result = await (look ? disarmRepository(processes, place) : Promise.resolve(atHome))
    .then((more) =>
      processes.run(program.command, program.args, {
        ...place,
        variables: { ...place.variables, ...more },
        input,
        maxOutputBytes,
      }),
    )
    .catch((cause) => {
      if (signal?.aborted) throw cause
      throw new AppError('GIT_UNAVAILABLE', 'git could not be started', { cause })
    })
  const stderr = result.stderr.toString()
  if (result.code === 0 && !result.truncated) return { stdout: result.stdout, stderr }

  let message = stderr.trim() || `git ended with ${result.code ?? 'a signal'}`
  if (result.timedOut) message = 'git took too long'
  else if (result.code === 0) message = 'git printed more than can be read at once'
  throw new GitError(message, result.code, result.stdout.toString(), stderr)
}

/** Starts a git command whose output is read while it runs. */
export function startGit(
  processes: Processes,
  args: readonly string[],
  options: GitOptions & { input?: string | Uint8Array },
): ChildProcess {
  const child = processes.start('git', commandLine(args, options), {
    ...surroundings(options),
    stdio: [options.input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  })
  // How a git that ends early has ended tells more than what it left unread.
  child.stdin?.on('error', () => {})
  child.stdin?.end(options.input)
  return child
}

function commandLine(args: readonly string[], { gitDir, workTree }: GitOptions): string[] {
  return hardenGitArgs([
    // Names outside ASCII come as they are, not as octal escapes.
    ...['-c', 'core.quotepath=false'],
    ...['-c', 'commit.gpgSign=false'],
    ...['-c', 'core.hooksPath=/dev/null'],
    ...ANY_OWNER,
    ...(gitDir ? [`--git-dir=${gitDir}`] : []),
    ...(workTree ? [`--work-tree=${workTree}`] : []),
    ...args,
  ])
}

function surroundings({ cwd, variables }: GitOptions) {
  return {
    ...(cwd && { cwd }),
    variables: {
      // Callers look for phrases in git's messages.
      LC_ALL: 'C',
      GIT_TERMINAL_PROMPT: '0',
      GIT_ASKPASS: 'echo',
      ...variables,
    },
  }
}

const FSMONITOR_OFF = 'core.fsmonitor=false'
const EXT_DIFF_SUBCOMMANDS = new Set(['diff', 'log', 'show'])
const DIFF_PROGRAMS_OFF = ['--no-ext-diff', '--no-textconv']

/** Options in front of the subcommand whose value may be an argument of its own. */
const OPTIONS_WITH_VALUE = new Set([
  ...['-C', '-c', '--git-dir', '--work-tree', '--namespace'],
  ...['--config-env', '--super-prefix', '--attr-source'],
])

/**
 * Switches off the programs that a repository's own settings could start. The agent can write those
 * settings, and a mere look at a repository would otherwise run them with the server's rights.
 */
export function hardenGitArgs(args: readonly string[]): string[] {
  const hardened = args.map(String)
  const subcommand = findSubcommandIndex(hardened)
  if (EXT_DIFF_SUBCOMMANDS.has(hardened[subcommand] ?? '')) {
    const options = optionsOf(hardened.slice(subcommand + 1))
    hardened.splice(subcommand + 1, 0, ...DIFF_PROGRAMS_OFF.filter((option) => !options.includes(option)))
  }
  const isOff = hardened.some(
    (arg, at) => at < subcommand && arg === '-c' && hardened[at + 1] === FSMONITOR_OFF,
  )
  return isOff ? hardened : ['-c', FSMONITOR_OFF, ...hardened]
}

/** Whether git may start what the settings of the repository name: filters, merge drivers, ways to a remote. */
export function startsPrograms(args: readonly string[]): boolean {
  const subcommand = args[findSubcommandIndex(args)]
  return !optionsOfLook(subcommand) && !variablesAtHome(subcommand)
}

function findSubcommandIndex(args: readonly string[]): number {
  let at = 0
  while (at < args.length && args[at]!.startsWith('-')) at += OPTIONS_WITH_VALUE.has(args[at]!) ? 2 : 1
  return Math.min(at, args.length)
}

/** What stands behind `--` is a file, whatever it is called. */
function optionsOf(args: readonly string[]): readonly string[] {
  const end = args.indexOf('--')
  return end === -1 ? args : args.slice(0, end)
}
