import type { PermissionUpdate } from '../../../live/agentSdk.ts'
import { commandOf, toToolInput } from '../../../permissions/approval/toolInput.ts'
import { SHELL_TOOLS } from '../../../permissions/approval/toolLists.ts'
import type { ToolCall } from '../toolUse/toolCall.ts'
import {
  EXACT_PATH_RULE,
  getFileToolTargetPath,
  isSingleCommand,
  type PermissionRule,
} from './permissionRules.ts'

/** A yes to one of these about a file outside the workspace is a yes to all of them about that file. */
const EXTERNAL_FILE_GRANT_TOOLS = ['Read', 'Write', 'Edit', 'MultiEdit']

/** The rules of a yes for the session, as narrow as they can be told; none where only the tool can be named. */
export function resolveSessionGrantRules(call: ToolCall): PermissionRule[] {
  const externalFile = buildExternalFileGrantRules(call)
  // For an outside file the engine suggests its whole folder.
  if (externalFile.length > 0) return externalFile
  const { toolName } = call
  const suggested = normalizePermissionRules(call.toolOptions.suggestions, toolName)
  const command = SHELL_TOOLS.includes(toolName) ? commandOf(toToolInput(call.input)) : ''
  // No pattern covers several commands at once, so the whole text is a rule of its own.
  const isCovered = command === '' || (suggested.length > 0 && isSingleCommand(command))
  return isCovered ? suggested : [sessionRule(toolName, command), ...suggested]
}

export function buildExternalFileGrantRules({ toolName, input, risk }: ToolCall): PermissionRule[] {
  const path = getFileToolTargetPath(input)
  const isOutsideFile = risk.category === 'external-path' && EXTERNAL_FILE_GRANT_TOOLS.includes(toolName)
  if (!isOutsideFile || !path) return []
  return EXTERNAL_FILE_GRANT_TOOLS.map((tool) => ({ ...sessionRule(tool, path), match: EXACT_PATH_RULE }))
}

/** The allow rules that the engine suggests. It also suggests other modes and folders; none of them is taken. */
export function normalizePermissionRules(
  suggestions: readonly PermissionUpdate[] | undefined,
  fallbackToolName: string,
): PermissionRule[] {
  return (suggestions ?? []).flatMap((suggestion) => {
    const addsRules = suggestion.type === 'addRules' || suggestion.type === 'replaceRules'
    if (!addsRules || suggestion.behavior !== 'allow') return []
    return suggestion.rules.map(({ toolName, ruleContent }) =>
      sessionRule(toolName || fallbackToolName, ruleContent ?? null),
    )
  })
}

export const sessionRule = (toolName: string, ruleContent: string | null): PermissionRule => ({
  toolName,
  ruleContent,
  destination: 'session',
})
