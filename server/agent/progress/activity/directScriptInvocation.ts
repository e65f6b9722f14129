import { basename, resolve } from 'node:path'
import { type Command, parse, type SyntaxNode } from 'unbash'

const INTERPRETER = /^(python[\d.]*|node|bash|sh)$/
const INTERPRETER_OPTIONS = ['-u', '-B', '-I', '--']
const REDIRECTIONS = ['>', '>>', '<']

/**
 * Whether a shell command runs the script and nothing else, so that its exit code is the script's. In a
 * longer command the last code can hide an earlier failure.
 */
export function directScriptInvocation(command: string, scriptPath: string, workingDir: string): boolean {
  if (/[`\n$]/.test(command)) return false
  const { commands: statements, errors } = parse(command)
  const [statement] = statements
  if (errors?.length || !statement || statements.length > 1 || statement.background) return false

  const node = statement.command
  const isChain = node.type === 'AndOr'
  if (isChain && node.operators.join() !== '&&') return false
  const folder = isChain ? folderAfter(node.commands[0]!, workingDir) : workingDir
  const words = wordsOf(isChain ? node.commands[1]! : node)
  if (folder === null || !words) return false
  if (INTERPRETER.test(basename(words[0]!))) {
    words.shift()
    while (INTERPRETER_OPTIONS.includes(words[0] ?? '')) words.shift()
  }
  return !!words[0] && resolve(folder, words[0]) === resolve(workingDir, scriptPath)
}

/** Where a plain `cd` leads; null for any other command. */
function folderAfter(node: SyntaxNode, folder: string): string | null {
  const [name, target, ...rest] = wordsOf(node) ?? []
  return name === 'cd' && target && rest.length === 0 ? resolve(folder, target) : null
}

/** The words of a plain command; null for anything else. */
function wordsOf(node: SyntaxNode): string[] | null {
  if (node.type !== 'Command' || !isPlain(node)) return null
  return [node.name!, ...node.args].map((word) => (word.type === 'Word' ? word.value : word.text))
}

const isPlain = ({ name, prefix, redirects }: Command) =>
  !!name &&
  prefix.length === 0 &&
  redirects.every(({ type, operator }) => type === 'Redirect' && REDIRECTIONS.includes(operator))
