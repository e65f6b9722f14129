import type { ShellWord } from './shellWords.ts'
import { programName, type UnwrappedCommand } from './wrappers.ts'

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
