import {
  type Command,
  forEachChild,
  type ParsedScript,
  parse,
  type Redirection,
  type SyntaxNode,
} from 'unbash'
import { commandsOfFind, isShell, runsStandardInput, scriptsOf, writtenText } from './nestedCommands.ts'
import {
  assignmentWord,
  followAssignments,
  followDirectory,
  inner,
  openScope,
  type Scope,
  setVariable,
} from './shellScope.ts'
import { expandWord, type ShellWord } from './shellWords.ts'
import { type UnwrappedCommand, unwrapCommand } from './wrappers.ts'

/** One program that a shell text would start, wherever in the text it stands. */
export interface ShellCommand extends UnwrappedCommand {
  /** As it was written. */
  source: string
  /** The folder in which it runs, `~…` below the home folder; null when only the running shell knows. */
  directory: string | null
  /** The commands whose output reaches it through a pipe. */
  upstream: readonly ShellCommand[]
  /** The commands in the substitutions among its own words. */
  substituted: readonly ShellCommand[]
  /** Stands in a substitution itself. */
  isSubstituted: boolean
  /** Sends output into a file. */
  writesFile: boolean
}

export interface ShellReading {
  commands: readonly ShellCommand[]
  /** False when the text is no complete shell text, so that more may hide in it. */
  isComplete: boolean
}

/** Texts within texts within texts: nobody writes by hand what lies deeper. */
const DEPTH_LIMIT = 6
const COMMAND_LIMIT = 5_000

/** Reads a shell text as the shell does and lists every command in it, in the order of the text. */
export function readShellCommands(text: string, directory: string): ShellReading {
  const commands: ShellCommand[] = []
  let isComplete = true
  readText(openScope(text, directory))
  return { commands, isComplete }

  function readText(scope: Scope): void {
    if (scope.depth > DEPTH_LIMIT || commands.length > COMMAND_LIMIT) isComplete = false
    else readScript(parse(scope.text), scope)
  }

  function readScript(script: ParsedScript, scope: Scope): void {
    if (script.errors?.length) isComplete = false
    for (const statement of script.commands) visit(statement, scope)
  }

  /** What the reading of a part has added. */
  function added(read: () => void): readonly ShellCommand[] {
    const before = commands.length
    read()
    return commands.slice(before)
  }

  function visit(node: SyntaxNode, scope: Scope): void {
    const visitChildren = (childScope: Scope) => forEachChild(node, (child) => visit(child, childScope))
    switch (node.type) {
      case 'Command':
        readCommand(node, scope)
        break
      case 'CommandExpansion':
      case 'ArithmeticCommandExpansion':
      case 'ProcessSubstitution': {
        const text = node.script?.source ?? scope.text
        if (node.script) readScript(node.script, { ...inner(scope), text, isSubstituted: true })
        break
      }
      case 'Pipeline': {
        const upstream = [...scope.upstream]
        for (const part of node.commands) {
          const partScope = node.commands.length > 1 ? { ...inner(scope), upstream: [...upstream] } : scope
          upstream.push(...added(() => visit(part, partScope)))
        }
        break
      }
      case 'For':
        setVariable(
          scope,
          node.name.value,
          node.wordlist?.flatMap((word) => expandWord(word, scope.variables)),
        )
        visitChildren(scope)
        break
      case 'Subshell':
      case 'Function':
      case 'Coproc':
        visitChildren(inner(scope))
        break
      default:
        visitChildren(scope)
    }
  }

  function readCommand(node: Command, scope: Scope): void {
    const substituted = added(() => forEachChild(node, (child) => visit(child, scope)))
    const words = [...(node.name ? [node.name] : []), ...node.args].flatMap((part) =>
      part.type === 'Word' ? expandWord(part, scope.variables) : [assignmentWord(part, scope)],
    )
    followAssignments(node, scope)
    if (words.length === 0) return
    const source = scope.text.slice(node.pos, node.end)
    const writesFile = node.redirects.some(writesIntoFile)
    start(words, { source, substituted, writesFile }, scope, givenInput(node, scope))
  }

  function start(
    words: readonly ShellWord[],
    parts: Pick<ShellCommand, 'source' | 'substituted' | 'writesFile'>,
    scope: Scope,
    input: readonly string[] = [],
  ): void {
    const { directory, upstream, isSubstituted } = scope
    const command = { ...unwrapCommand(words), ...parts, directory, upstream, isSubstituted }
    commands.push(command)
    followDirectory(command, scope)

    const texts = scriptsOf(command)
    if (isShell(command.name)) texts.push(...input)
    const writer = runsStandardInput(command) ? upstream.at(-1) : undefined
    texts.push((writer && writtenText(writer)) ?? '')
    for (const text of texts.filter(Boolean)) {
      readText({ ...inner(scope), text, upstream: [], depth: scope.depth + 1 })
    }
    for (const found of commandsOfFind(command)) {
      start(found, { ...parts, substituted: [] }, inner(scope))
    }
  }
}

/** The texts of here-documents and here-strings. */
function givenInput(node: Command, { variables }: Scope): string[] {
  return node.redirects.flatMap((redirect) => {
    if (redirect.type === 'HereDoc') return [redirect.body.text]
    if (redirect.type !== 'HereString' || !redirect.target) return []
    return expandWord(redirect.target, variables).map((word) => word.text)
  })
}

function writesIntoFile(redirect: Redirection): boolean {
  if (redirect.type !== 'Redirect' || !redirect.operator.includes('>')) return false
  return !/^(\/dev\/null|\d+-?|-)$/.test(redirect.target?.value ?? '')
}
