import { readShellCommands } from '../shell/shellCommands.ts'
import type { ToolRule } from './approvalOptions.ts'
import { commandOf, getToolInputText, toToolInput } from './toolInput.ts'
import { SHELL_TOOLS } from './toolLists.ts'
import { matchesWildcard } from './wildcard.ts'

/** A tool name followed by one bracketed pattern. */
const SCOPED_RULE = /^([^()]+)\((.*)\)$/s

/**
 * Whether a rule of an allow or deny list covers a call. What the rule is for matters where a shell command
 * is made of several: to deny it, one of them has to fit; an allowance never covers more than was written.
 */
export function toolRuleMatches(
  rule: ToolRule | null | undefined,
  toolName: string,
  input: unknown,
  purpose: 'allow' | 'deny',
): boolean {
  if (!rule) return false
  // Whoever forbids a command forbids it to each tool that has a shell.
  const isOtherShell = toolName !== 'Bash' && SHELL_TOOLS.includes(toolName) && commandOf(toToolInput(input))
  if (purpose === 'deny' && isOtherShell && toolRuleMatches(rule, 'Bash', input, purpose)) return true
  const content = (pattern: string) => matchesContent(pattern, toolName, input, purpose)
  if (typeof rule !== 'string') {
    const fitsTool = !rule.toolName || fitsToolName(rule.toolName, toolName)
    return fitsTool && (!rule.ruleContent || content(rule.ruleContent))
  }
  const [, scopedTool, pattern] = SCOPED_RULE.exec(rule.trim()) ?? []
  if (scopedTool !== undefined && pattern !== undefined) return scopedTool === toolName && content(pattern)
  return fitsToolName(rule, toolName)
}

const fitsToolName = (pattern: string, toolName: string) => matchesWildcard(pattern.trim(), toolName)

function matchesContent(
  pattern: string,
  toolName: string,
  input: unknown,
  purpose: 'allow' | 'deny',
): boolean {
  const text = getToolInputText(toolName, input).trim()
  if (toolName !== 'Bash') return matchesWildcard(pattern, text)
  const { commands, isComplete } = readShellCommands(text, '/')
  if (purpose === 'deny') {
    // `A=1 /usr/bin/git push` is refused where `git push` is.
    const parts = commands.flatMap(({ source, name, args }) => [
      source,
      [name, ...args.map((word) => word.text)].join(' '),
    ])
    return [text, ...parts].some((part) => fitsCommand(pattern, part))
  }
  const isSingle = isComplete && commands.length === 1 && !commands[0]?.writesFile
  return isSingle ? fitsCommand(pattern, text) : pattern.trim() === text
}

/** `git push:*` covers the command and whatever follows it, `git push *` what the star says. */
function fitsCommand(pattern: string, command: string): boolean {
  if (!pattern.endsWith(':*')) return matchesWildcard(pattern, command)
  const start = pattern.slice(0, -2)
  return matchesWildcard(start, command) || matchesWildcard(`${start} *`, command)
}
