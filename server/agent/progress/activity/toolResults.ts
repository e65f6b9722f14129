import { basename, isAbsolute, normalize, relative, resolve } from 'node:path'
import type { Command, SyntaxNode } from 'unbash'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { OS_JUNK_FILES, SYSTEM_STATE_DIRS, SYSTEM_STATE_FILES } from '../../../base/files/systemPaths.ts'
import { loadShellParser } from '../../../base/text/shellParser.ts'
import { mostlyReads } from '../../permissions/shell/commandKinds.ts'
import { readShellCommands, type ShellCommand } from '../../permissions/shell/shellCommands.ts'

/** The data of a tool's response, whichever way it came. */
export function unpackToolResponse(response: unknown): Record<string, unknown> {
  const value = typeof response === 'string' ? parseJson(response) : response
  if (!isRecord(value)) return {}
  if (isJsonObject(value.structuredContent)) {
    return value.structuredContent
  }
  const parts = Array.isArray(value) ? value : value.content
  if (Array.isArray(parts)) {
    for (const part of parts) {
      const parsed = isRecord(part) && typeof part.text === 'string' ? parseJson(part.text) : undefined
      if (isRecord(parsed)) return parsed
    }
  }
  return value
}

/** Whether a shell command only looks for something. That it finds nothing is an answer, and no failure. */
export function onlyLooks(command: string, workingDir: string): boolean {
  const { commands, isComplete } = readShellCommands(command, workingDir)
  return isComplete && commands.every(looks)
}

function looks(command: ShellCommand): boolean {
  const { name, args } = command
  if (name === 'sed') return !args.some(({ text }) => /^(-[a-z]*i|--in-place)/i.test(text))
  return mostlyReads(command) || name === '[' || name === 'command'
}

const INTERPRETER = /^(python[\d.]*|node|bash|sh)$/
const INTERPRETER_OPTIONS = ['-u', '-B', '-I', '--']
const REDIRECTIONS = ['>', '>>', '<']

/**
 * Whether a shell command runs the script and nothing else, so that its exit code is the script's. In a
 * longer command the last code can hide an earlier failure.
 */
export function directScriptInvocation(command: string, scriptPath: string, workingDir: string): boolean {
  if (/[`\n$]/.test(command)) return false
  const { commands: statements, errors } = loadShellParser().parse(command)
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

const HIDDEN_FOLDERS: readonly string[] = [...SYSTEM_STATE_DIRS, '.git', 'node_modules']
const HIDDEN_FILES: readonly string[] = [...SYSTEM_STATE_FILES, ...OS_JUNK_FILES]

/** The path below the workspace under which a file counts as the user's; null for every other file. */
export function userEvidencePath(file: string, root: string): string | null {
  if (!file) return null
  const path = (isAbsolute(file) ? relative(root, file) : normalize(file)).replaceAll('\\', '/')
  const parts = path.split('/')
  const isOutside = path === '' || path === '.' || parts[0] === '..' || isAbsolute(path)
  const isHidden = parts.some((part) => HIDDEN_FOLDERS.includes(part)) || HIDDEN_FILES.includes(parts.at(-1)!)
  return isOutside || isHidden ? null : path
}
