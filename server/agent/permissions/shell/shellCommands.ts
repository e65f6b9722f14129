import { isAbsolute, resolve } from 'node:path'
import type { Assignment, Command, ParsedScript, Redirection, SyntaxNode } from 'unbash'
import { loadShellParser } from '../../../base/text/shellParser.ts'
import {
  commandsOfFind,
  isShell,
  plainWord,
  runsStandardInput,
  scriptsOf,
  type UnwrappedCommand,
  unwrapCommand,
  writtenText,
} from './nestedCommands.ts'
import { expandWord, type ShellWord } from './shellWords.ts'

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
  /** Those that its redirections name. */
  files: readonly ShellWord[]
}

interface ShellReading {
  commands: readonly ShellCommand[]
  /** False when the text is no complete shell text, so that more may hide in it. */
  isComplete: boolean
}

/** Texts within texts within texts: nobody writes by hand what lies deeper. */
const DEPTH_LIMIT = 6
const COMMAND_LIMIT = 5_000
/** No system takes a longer one. */
const PATH_LIMIT = 4_096

/** Reads a shell text as the shell does and lists every command in it, in the order of the text. */
export function readShellCommands(text: string, directory: string): ShellReading {
  const { forEachChild, parse } = loadShellParser()
  const commands: ShellCommand[] = []
  let isComplete = true
  try {
    readText(openScope(text, directory))
  } catch (error) {
    // What is nested without end exhausts the parser.
    if (!(error instanceof RangeError)) throw error
    isComplete = false
  }
  return { commands, isComplete }

  function readText(scope: Scope): void {
    if (scope.depth > DEPTH_LIMIT) isComplete = false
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
    if (commands.length > COMMAND_LIMIT) {
      isComplete = false
      return
    }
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
      case 'Redirected':
        // A loop or a group as a whole.
        readFiles(node.redirects, node, scope)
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
    // `$(< file)` reads a file without any program.
    if (words.length === 0) {
      readFiles(node.redirects, node, scope)
      return
    }
    const source = scope.text.slice(node.pos, node.end)
    const writesFile = node.redirects.some(writesIntoFile)
    const files = filesOf(node.redirects, scope)
    start(words, { source, substituted, writesFile, files }, scope, givenInput(node, scope))
  }

  function readFiles(
    redirects: readonly Redirection[],
    { pos, end }: Pick<SyntaxNode, 'pos' | 'end'>,
    scope: Scope,
  ): void {
    const files = filesOf(redirects, scope)
    const source = scope.text.slice(pos, end)
    const writesFile = redirects.some(writesIntoFile)
    if (files.length > 0) start([], { source, substituted: [], writesFile, files }, scope)
  }

  function start(
    words: readonly ShellWord[],
    parts: Pick<ShellCommand, 'files' | 'source' | 'substituted' | 'writesFile'>,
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

const filesOf = (redirects: readonly Redirection[], { variables }: Scope): ShellWord[] =>
  redirects.flatMap((redirect) =>
    redirect.type === 'Redirect' && redirect.target ? expandWord(redirect.target, variables) : [],
  )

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

/** What a command finds when it starts. Parts that run in a shell of their own get a copy. */
export interface Scope {
  /** The text in which the positions of the syntax tree lie. */
  text: string
  directory: string | null
  variables: Map<string, readonly string[]>
  upstream: readonly ShellCommand[]
  isSubstituted: boolean
  depth: number
}

/** What a shell that starts in that folder knows; the home folder keeps its sign, for nobody else's is meant. */
export function openScope(text: string, directory: string): Scope {
  const variables = new Map([
    ['HOME', ['~']],
    ['PWD', [directory]],
    ['IFS', [' ']],
  ])
  return { text, directory, variables, upstream: [], isSubstituted: false, depth: 0 }
}

export const inner = (scope: Scope): Scope => ({ ...scope, variables: new Map(scope.variables) })

/** An argument that looks like an assignment, such as `if=/dev/zero`. */
export function assignmentWord({ name, value, text }: Assignment, { variables }: Scope): ShellWord {
  const words = value.type === 'Word' ? expandWord(value, variables) : []
  return {
    text: `${name}=${words.map((word) => word.text).join(' ')}`,
    isDynamic: words.some((word) => word.isDynamic),
    source: text,
  }
}

export function followAssignments(node: Command, scope: Scope): void {
  const lasts = !node.name || /^(export|declare|typeset|local|readonly)$/.test(node.name.value)
  if (!lasts) return
  for (const part of [...node.prefix, ...node.args]) {
    if (part.type !== 'Assignment') continue
    const word = assignmentWord(part, scope)
    const value = { ...word, text: word.text.slice(part.name.length + 1) }
    setVariable(scope, part.name, part.append || part.value.type !== 'Word' ? undefined : [value])
  }
}

export function setVariable(scope: Scope, name: string, words: readonly ShellWord[] | undefined): void {
  if (words?.length && words.every((word) => !word.isDynamic)) {
    scope.variables.set(
      name,
      words.map((word) => word.text),
    )
  } else {
    scope.variables.delete(name)
  }
}

export function followDirectory({ name, args }: UnwrappedCommand, scope: Scope): void {
  if (name === 'read' || name === 'mapfile' || name === 'readarray') {
    for (const word of args) scope.variables.delete(word.text)
  }
  if (name !== 'cd' && name !== 'pushd' && name !== 'popd') return
  const target = args.find((word) => word.text === '-' || !word.text.startsWith('-'))
  if (name === 'popd' || target?.isDynamic || target?.text === '-') scope.directory = null
  else scope.directory = resolveFrom(scope.directory, target?.text ?? '~')
  if (scope.directory && scope.directory.length > PATH_LIMIT) scope.directory = null
  setVariable(scope, 'PWD', scope.directory === null ? undefined : [plainWord(scope.directory)])
}

/** A path as a command in that folder means it; null when the folder is unknown and would matter. */
export function resolveFrom(directory: string | null, written: string): string | null {
  // On Windows the shell writes drives as folders.
  const path = process.platform === 'win32' ? written.replace(/^\/([a-z])(?=\/|$)/i, '$1:') : written
  if (path.startsWith('~')) return path
  if (isAbsolute(path)) return resolve(path)
  if (directory === null) return null
  return directory.startsWith('~') ? `${directory}/${path}` : resolve(directory, path)
}
