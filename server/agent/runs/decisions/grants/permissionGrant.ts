import { firstCharacters } from '../../../../base/text/clipText.ts'
import type { PermissionUpdate } from '../../../live/agentSdk.ts'
import { getToolInputText } from '../../../permissions/approval/toolInput.ts'
import { type ConfirmationScope, matchesTargetGrant } from '../../../permissions/confirmation/targetGrant.ts'
import { getSystemToolMetadataForMcpToolName } from '../../../tools/registry/systemToolRegistry.ts'
import { newId } from '../newId.ts'
import type { ToolCall } from '../toolUse/toolCall.ts'
import { normalizePermissionRules, resolveSessionGrantRules, sessionRule } from './grantRules.ts'
import { EXACT_PATH_RULE, matchesPermissionRule, type PermissionRule } from './permissionRules.ts'

/** A user's yes for the rest of a session. The page shows it. */
export interface PermissionGrant {
  id: string
  scope: 'session'
  /** "tool" covers every call of the tool, "suggested" what the rules say. */
  mode: 'tool' | 'suggested'
  behavior: 'allow'
  toolName: string
  title: string
  description: string | null
  displayName: string
  /** What was granted, in a sentence. */
  summary: string
  rules: PermissionRule[]
  /** Of a gated tool: the drafts and fields that may be changed. */
  confirmationScope: ConfirmationScope | null
  /** The call that was answered. */
  sample: { toolName: string; inputPreview: string }
  createdAt: string
  source: 'user'
}

interface GrantOptions {
  mode?: PermissionGrant['mode']
  confirmationScope?: ConfirmationScope | null
  /** Names a tool for people. */
  nameOf(toolName: string): string
}

export function buildPermissionGrant(
  call: ToolCall,
  { mode = 'suggested', confirmationScope = null, nameOf }: GrantOptions,
): PermissionGrant {
  const { toolName, input, toolOptions } = call
  const suggested = mode === 'suggested' ? resolveSessionGrantRules(call) : []
  const rules = suggested.length > 0 ? suggested : [sessionRule(toolName, null)]
  const displayName = nameOf(toolName)
  return {
    id: newId('grant'),
    scope: 'session',
    mode,
    behavior: 'allow',
    toolName,
    title: toolOptions.title || `允许 ${displayName}`,
    description: toolOptions.description ?? null,
    displayName,
    summary: summaryOf({ mode, rules, displayName, confirmationScope }, nameOf),
    rules,
    confirmationScope,
    sample: { toolName, inputPreview: getToolInputText(toolName, input) },
    createdAt: new Date().toISOString(),
    source: 'user',
  }
}

function summaryOf(
  grant: Pick<PermissionGrant, 'mode' | 'rules' | 'displayName' | 'confirmationScope'>,
  nameOf: GrantOptions['nameOf'],
): string {
  const { mode, rules, displayName, confirmationScope: scope } = grant
  if (scope) return `本会话允许修改草稿 ${scope.targets[0]?.id ?? ''} 的 ${scope.fields.join('、')}`
  if (rules[0]?.match === EXACT_PATH_RULE) return `本会话允许读取和修改文件 ${rules[0].ruleContent}`
  if (mode === 'tool') return `本会话允许所有 ${displayName} 调用`
  return `本会话允许：${describePermissionRules(rules, nameOf)}`
}

/** A rule may be a whole script, which the card shows already. */
const RULE_CHARS = 200

function describePermissionRules(rules: readonly PermissionRule[], nameOf: GrantOptions['nameOf']): string {
  const names = rules.map(({ toolName, ruleContent }) => {
    const content = ruleContent ?? ''
    const shown = firstCharacters(content, RULE_CHARS)
    return `${nameOf(toolName)} ${shown}${shown === content ? '' : '…'}`.trim()
  })
  const labels = [...new Set(names)]
  const first = labels.slice(0, 2).join('、')
  return labels.length > 2 ? `${first} 等 ${labels.length} 条规则` : first
}

export function grantMatchesTool(grant: PermissionGrant, call: ToolCall): boolean {
  const { toolName, input, risk, plan, context } = call
  if (grant.confirmationScope) return matchesTargetGrant(grant, plan, context)
  if (getSystemToolMetadataForMcpToolName(toolName)?.audit.requiresConfirmationId) return false
  if (grant.mode === 'tool' && grant.toolName === toolName) return true
  return grant.rules.some(
    (rule) =>
      // A yes to changes in the workspace doesn't open the rest of the disk.
      (risk.category !== 'external-path' || rule.ruleContent !== null) &&
      matchesPermissionRule(rule, toolName, input),
  )
}

/**
 * The rules with which the engine stops asking about such calls. It would write most of them into a settings
 * file, from where they would hold for every later session.
 */
export function engineSessionRules(call: ToolCall, grant: PermissionGrant): PermissionUpdate[] {
  // A gated call needs the host each time, and for one file the engine would open its whole folder.
  if (grant.confirmationScope || grant.rules[0]?.match === EXACT_PATH_RULE) return []
  const suggested = normalizePermissionRules(call.toolOptions.suggestions, call.toolName)
  const rules = suggested.map(({ toolName, ruleContent }) => ({
    toolName,
    ...(ruleContent && { ruleContent }),
  }))
  return rules.length > 0 ? [{ type: 'addRules', rules, behavior: 'allow', destination: 'session' }] : []
}
