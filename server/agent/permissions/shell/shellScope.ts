import { isAbsolute, resolve } from 'node:path'
import type { Assignment, Command } from 'unbash'
import { plainWord } from './nestedCommands.ts'
import type { ShellCommand } from './shellCommands.ts'
import { expandWord, type ShellWord } from './shellWords.ts'
import type { UnwrappedCommand } from './wrappers.ts'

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
