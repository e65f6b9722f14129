import { isAbsolute, normalize } from 'node:path'
import { getToolInputText, toToolInput } from '../../../permissions/approval/toolInput.ts'
import { SHELL_TOOLS } from '../../../permissions/approval/toolLists.ts'
import { matchesWildcard } from '../../../permissions/approval/wildcard.ts'
import { filePathOf } from '../../../permissions/paths/pathScope.ts'
import { readShellCommands } from '../../../permissions/shell/shellCommands.ts'

/** Marks a rule that covers one file and no other whose name begins the same. */
export const EXACT_PATH_RULE = 'exact-path'

/** What a yes for the rest of a session covers. */
export interface PermissionRule {
  /** May hold stars. */
  toolName: string
  /** Null for every call of the tool. */
  ruleContent: string | null
  destination: 'session'
  match?: typeof EXACT_PATH_RULE
}

export function matchesPermissionRule(rule: PermissionRule, toolName: string, input: unknown): boolean {
  if (rule.match === EXACT_PATH_RULE) {
    return rule.toolName === toolName && getFileToolTargetPath(input) === rule.ruleContent
  }
  if (!matchesWildcard(rule.toolName, toolName)) return false
  return !rule.ruleContent || coversInput(rule.ruleContent, toolName, toToolInput(input))
}

/** The absolute target of a file tool. A relative one is confirmed call by call. */
export function getFileToolTargetPath(input: unknown): string | null {
  const path = filePathOf(toToolInput(input))
  return typeof path === 'string' && isAbsolute(path) ? normalize(path) : null
}

function coversInput(content: string, toolName: string, input: Readonly<Record<string, unknown>>): boolean {
  const text = getToolInputText(toolName, input)
  if (SHELL_TOOLS.includes(toolName) && !isSingleCommand(text)) return content.trim() === text.trim()
  // The engine names a web address by its host.
  if (content.startsWith('domain:')) {
    return matchesWildcard(content.slice('domain:'.length), URL.parse(text)?.hostname ?? '')
  }
  // Also turns the doubled slash with which the engine begins an absolute path into a plain one.
  if (text === filePathOf(input)) return wildcardMatches(normalize(content), normalize(text))
  return wildcardMatches(content, text)
}

/** A yes to one command says nothing of others that are tied to it, nor of the files that take its output. */
export function isSingleCommand(text: string): boolean {
  const { commands, isComplete } = readShellCommands(text, '/')
  return isComplete && commands.length === 1 && !commands[0]?.writesFile
}

/** The whole value fits the pattern, or begins with what stands before the pattern's last stars. */
export function wildcardMatches(pattern: string, value: string): boolean {
  const wanted = pattern.trim()
  const given = value.trim()
  if (wanted === '') return true
  if (given === '') return false
  const beginning = wanted.replace(/\*+$/, '').replace(/:+$/, '').trim()
  return matchesWildcard(wanted, given) || given.startsWith(beginning)
}
