import type { ShellWord } from './shellWords.ts'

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
export const programName = (text: string) =>
  (text.split(/[/\\]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '')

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
