import type { ShellWord } from './shellWords.ts'

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'ash', 'fish', 'csh', 'tcsh'])

/** Programs that run whatever text they are given on their standard input. */
const OTHER_INTERPRETERS = /^(python|perl|ruby|node|php|deno|bun)[\d.]*$/

export const isShell = (name: string | null) => name !== null && SHELLS.has(name)

/** Whether the command runs what stands in a text or a file that the shell itself makes up. */
export const runsGivenText = ({ name }: UnwrappedCommand) =>
  isShell(name) || name === 'eval' || name === 'source' || name === '.'

/** Whether what comes through a pipe is run as a program: `| bash`, `| python3 -`. */
export function runsStandardInput({ name, args }: UnwrappedCommand): boolean {
  if (isShell(name)) return true
  const operand = args.find((word) => word.text === '-' || !word.text.startsWith('-'))
  const namesProgram = args.some((word) => /^-[a-z]*[cem]$|^--(eval|print)$/.test(word.text))
  return (
    OTHER_INTERPRETERS.test(name ?? '') &&
    !namesProgram &&
    (!operand || /^(-|\/dev\/stdin)$/.test(operand.text))
  )
}

/** The texts among a command's words that are commands themselves: `sh -c "…"`, `eval …`, `trap "…" EXIT`. */
export function scriptsOf({ name, args, scripts }: UnwrappedCommand): string[] {
  const texts = scripts.map((word) => word.text)
  if (name === 'eval') texts.push(args.map((word) => word.text).join(' '))
  if (name === 'trap' && args[0]) texts.push(args[0].text)
  const inline = isShell(name) ? inlineScript(args) : undefined
  if (inline !== undefined) texts.push(inline)
  return texts
}

/** What `echo` and `printf` write, where a shell reads it. */
export function writtenText({ name, args }: UnwrappedCommand): string | null {
  if (name !== 'echo' && name !== 'printf') return null
  const words = args.map((word) => word.text).filter((text) => !/^(-[neE]+|%s(\\n)?)$/.test(text))
  return words.join(' ').replaceAll('\\n', '\n')
}

function inlineScript(args: readonly ShellWord[]): string | undefined {
  let isInline = false
  for (let at = 0; at < args.length; at++) {
    const { text } = args[at]!
    if (!/^[-+]./.test(text)) return isInline ? text : undefined
    if (/^-[A-Za-z]*c/.test(text)) isInline = true
    // `-o pipefail` takes the next word.
    if (/^[-+][A-Za-z]*[oO]$/.test(text)) at++
  }
  return undefined
}

const FIND_TEST = /^-(i?(name|path|regex|wholename)|newer\w*|[acm](time|min)|size|empty|perm|user|group)$/

/** The commands that `find` runs on what it finds, deletion among them, each on the contents of its roots. */
export function commandsOfFind({ name, args }: UnwrappedCommand): ShellWord[][] {
  if (name !== 'find' && name !== 'gfind') return []
  const firstExpression = args.findIndex((word) => /^[-(!]/.test(word.text))
  const given = args.slice(0, firstExpression < 0 ? args.length : firstExpression)
  const roots = given.length > 0 ? given : [plainWord('.')]
  const contents = roots.map((root) => ({ ...root, text: `${root.text}/*` }))

  const commands: ShellWord[][] = []
  args.forEach((word, at) => {
    if (word.text === '-delete') {
      // With a test it takes single files, without one everything.
      const isSelective = args.some(({ text }) => FIND_TEST.test(text))
      commands.push([
        plainWord('rm'),
        plainWord(isSelective ? '-r' : '-rf'),
        ...(isSelective ? contents : roots),
      ])
    }
    if (!/^-(exec|ok)(dir)?$/.test(word.text)) return
    const rest = args.slice(at + 1)
    const end = rest.findIndex(({ text }) => text === ';' || text === '+')
    const command = end < 0 ? rest : rest.slice(0, end)
    // File by file it takes as much as a recursive deletion does.
    if (programName(command[0]?.text ?? '') === 'rm') {
      commands.push([plainWord('rm'), plainWord('-r'), ...contents])
    }
    commands.push(
      command.flatMap((part) =>
        part.text.includes('{}')
          ? contents.map((found) => ({ ...found, text: part.text.replaceAll('{}', found.text) }))
          : [part],
      ),
    )
  })
  return commands
}

export const plainWord = (text: string): ShellWord => ({ text, isDynamic: false, source: text })

/** How a program that runs another one takes its own arguments. */
interface Wrapper {
  /** Its short options that take the next word as their value. */
  valued?: string
  /** Its long options that do. */
  valuedLong?: readonly string[]
  /** How many words of its own stand before the command. */
  operands?: number
  /** The options whose value is a text for the shell. */
  scripts?: readonly string[]
  /** The options with which it only tells where the command lies. */
  lookUp?: readonly string[]
}

/** Programs that pass their arguments on to another command, which is the one that counts. */
const WRAPPERS: Readonly<Record<string, Wrapper>> = {
  builtin: {},
  busybox: {},
  caffeinate: { valued: 'tw' },
  chroot: { operands: 1 },
  chrt: { operands: 1, valued: 'TPD' },
  command: { lookUp: ['-v', '-V'] },
  env: { valued: 'uC', valuedLong: ['--unset', '--chdir'], scripts: ['-S', '--split-string'] },
  exec: { valued: 'a' },
  flock: { operands: 1, valued: 'wE', scripts: ['-c', '--command'] },
  ionice: { valued: 'cnpPu', valuedLong: ['--class', '--classdata'] },
  nice: { valued: 'n', valuedLong: ['--adjustment'] },
  nohup: {},
  parallel: { valued: 'jNnLaISd' },
  script: { valued: 'TIOB', scripts: ['-c', '--command'] },
  setsid: {},
  stdbuf: { valued: 'ioe', valuedLong: ['--input', '--output', '--error'] },
  strace: { valued: 'eopsuaEIObPSUX' },
  su: { operands: 1, scripts: ['-c', '--command'] },
  taskset: { operands: 1 },
  time: { valued: 'fo', valuedLong: ['--format', '--output'] },
  timeout: { operands: 1, valued: 'sk', valuedLong: ['--signal', '--kill-after'] },
  toybox: {},
  unshare: { valuedLong: ['--setuid', '--setgid', '--root', '--wd'] },
  xargs: {
    valued: 'adEILnPs',
    valuedLong: ['--arg-file', '--delimiter', '--max-args', '--max-procs', '--max-chars'],
  },
}

export interface UnwrappedCommand {
  /** The program's own name, lower-case and without its folder; null when there is none. */
  name: string | null
  /** The name is only known once the shell runs. */
  isNameDynamic: boolean
  args: readonly ShellWord[]
  /** Texts that a wrapper hands to the shell. */
  scripts: readonly ShellWord[]
}

/** Finds the command that words really run: behind assignments, `env`, `xargs`, `timeout` and their like. */
export function unwrapCommand(words: readonly ShellWord[]): UnwrappedCommand {
  const scripts: ShellWord[] = []
  let at = skipAssignments(words, 0)
  for (;;) {
    const word = words[at]
    if (!word) return { name: null, isNameDynamic: false, args: [], scripts }
    const name = programName(word.text)
    const wrapper = word.isDynamic || !Object.hasOwn(WRAPPERS, name) ? undefined : WRAPPERS[name]
    if (!wrapper || wrapper.lookUp?.includes(words[at + 1]?.text ?? '')) {
      return { name, isNameDynamic: word.isDynamic, args: words.slice(at + 1), scripts }
    }
    at = skipAssignments(words, skipOwnArguments(words, at + 1, wrapper, scripts))
  }
}

/** `/usr/bin/RM` and `rm` are the same program; so is `rm.exe`. */
const programName = (text: string) => (text.split(/[/\\]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '')

function skipAssignments(words: readonly ShellWord[], from: number): number {
  let at = from
  while (/^[A-Za-z_]\w*\+?=/.test(words[at]?.text ?? '')) at++
  return at
}

function skipOwnArguments(
  words: readonly ShellWord[],
  from: number,
  wrapper: Wrapper,
  scripts: ShellWord[],
): number {
  const afterOptions = skipOptions(words, from, wrapper, scripts)
  if (!wrapper.operands) return afterOptions
  const afterOperands = afterOptions + wrapper.operands
  // `su name -c text` has its option behind its operand.
  return wrapper.scripts ? skipOptions(words, afterOperands, wrapper, scripts) : afterOperands
}

function skipOptions(
  words: readonly ShellWord[],
  from: number,
  wrapper: Wrapper,
  scripts: ShellWord[],
): number {
  let at = from
  for (; words[at]?.text.startsWith('-'); at++) {
    const option = words[at]!
    if (option.text === '--') return at + 1
    const [name = '', value] = option.text.split(/=(.*)/s)
    if (wrapper.scripts?.includes(name)) {
      const script = value === undefined ? words[++at] : { ...option, text: value }
      if (script) scripts.push(script)
    } else if (value === undefined && takesNextWord(name, wrapper)) {
      at++
    }
  }
  return at
}

function takesNextWord(option: string, wrapper: Wrapper): boolean {
  if (option.startsWith('--')) return wrapper.valuedLong?.includes(option) ?? false
  // In `-rn5` the value is attached, in `-rn 5` it is the next word.
  return wrapper.valued?.includes(option.at(-1) ?? '') ?? false
}
