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
