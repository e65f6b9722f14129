import { resolveLinks } from '../../../base/files/pathInside.ts'
import type { PreToolUseHookInput, PreToolUseHookSpecificOutput } from '../../live/agentSdk.ts'
import { commandOf, type ToolInput, toToolInput } from '../../permissions/approval/toolInput.ts'
import { isMcpTool, SHELL_TOOLS, WORKSPACE_WRITE_TOOLS } from '../../permissions/approval/toolLists.ts'
import type { Permissions } from '../../permissions/index.ts'
import { resolveToolPath } from '../../permissions/paths/pathScope.ts'
import { mostlyReads } from '../../permissions/shell/commandKinds.ts'
import { readShellCommands } from '../../permissions/shell/shellCommands.ts'
import type { ToolHooksRun } from '../options/parts.ts'
import { buildToolSettings, normalizeAdditionalDirectories } from '../options/policies.ts'

export interface AskHostNeeds {
  permissions: Pick<Permissions, 'classifyToolUse'>
}

type Answer = Partial<PreToolUseHookSpecificOutput>

/**
 * Some calls the engine lets through by rules of its own. Those that the host doesn't simply allow go to its
 * permission callback, which alone decides.
 */
export function createAskHost({ permissions }: AskHostNeeds) {
  return async (
    { turnRef: { request }, workingDir }: ToolHooksRun,
    hook: PreToolUseHookInput,
  ): Promise<Answer> => {
    if (!request || asksAnyway(hook, workingDir)) return {}
    const { tool_name: toolName, tool_input: input } = hook
    const { approvalPreset, toolOverrides, planMode } = buildToolSettings(request)
    const { decision, reason } = permissions.classifyToolUse({
      toolName,
      input,
      approvalPreset,
      toolOverrides,
      planMode,
      workingDir,
      additionalDirectories: normalizeAdditionalDirectories(request.executionPolicy.fileAccess, workingDir),
    })
    if (decision === 'allow') return {}
    const writes = WORKSPACE_WRITE_TOOLS.includes(toolName)
    return {
      permissionDecision: 'ask',
      permissionDecisionReason: reason,
      ...(writes && (await withRealPath(toToolInput(input), workingDir))),
    }
  }
}

/** With these the agent keeps its own house; what they start comes here call by call. */
const INNER_TOOLS = new Set([
  ...['Agent', 'Task', 'Skill', 'ToolSearch', 'TodoWrite', 'TaskCreate', 'TaskGet', 'TaskList', 'TaskUpdate'],
  ...['TaskStop', 'TaskOutput', 'ListAgents', 'SendMessage', 'StructuredOutput', 'ReportFindings'],
])

/**
 * Whether the engine brings the call to the host by itself, and then with the rules that it suggests for the card.
 * With full access it brings none, and while it plans it lets a model judge.
 */
function asksAnyway(hook: PreToolUseHookInput, workingDir: string): boolean {
  const { tool_name: toolName, tool_input: input, permission_mode: mode } = hook
  if (INNER_TOOLS.has(toolName)) return true
  if (mode !== 'default' || isMcpTool(toolName) || toolName === 'Glob') return false
  if (!SHELL_TOOLS.includes(toolName)) return true
  return !readShellCommands(commandOf(toToolInput(input)), workingDir).commands.every(mostlyReads)
}

/** With full access the engine overlooks the question when a link leads out of the workspace. */
async function withRealPath(input: ToolInput, workingDir: string): Promise<Answer> {
  const path = resolveToolPath(input.file_path, workingDir)
  const real = path && (await resolveLinks(path))
  return real && real !== path ? { updatedInput: { ...input, file_path: real } } : {}
}
