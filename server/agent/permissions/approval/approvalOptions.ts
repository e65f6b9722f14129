import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { listOf } from '../../../base/data/jsonValues.ts'
import { type ApprovalPreset, normalizeApprovalPreset } from './approvalPresets.ts'
import { toToolInput } from './toolInput.ts'

/**
 * Names tools: `*`, a tool name, a wildcard over names, or a name with a pattern for the call's input text
 * in brackets; the record says the same in two members.
 */
export type ToolRule = string | { toolName?: string; ruleContent?: string | null }

export interface ToolOverrides {
  allow: ToolRule[]
  deny: ToolRule[]
}

export interface ApprovalOptions {
  approvalPreset: ApprovalPreset
  planMode: boolean
  toolOverrides: ToolOverrides
}

export interface ApprovalSources {
  approvalPreset?: unknown
  planMode?: unknown
  /** An engine permission mode, which older callers send instead. */
  permissionMode?: unknown
  /** The page's older tool settings. */
  toolsSettings?: unknown
  /** The tool policy of the run request. */
  toolPolicy?: unknown
}

export const normalizePlanMode = (value: unknown) => value === true

export function normalizeToolOverrides(value: unknown): ToolOverrides {
  const { allow, deny } = toToolInput(value)
  return { allow: normalizeRules(allow), deny: normalizeRules(deny) }
}

/** The approval options of a run out of everything that callers old and new may have sent. */
export function normalizeApprovalOptions(sources: ApprovalSources): ApprovalOptions {
  const settings = toToolInput(sources.toolsSettings)
  const policy = toToolInput(sources.toolPolicy)
  const preset =
    sources.approvalPreset ??
    policy.approvalPreset ??
    settings.approvalPreset ??
    (sources.permissionMode === 'bypassPermissions' || settings.skipPermissions === true
      ? 'full_access'
      : undefined)
  const planMode = [sources.planMode, policy.planMode].find((value) => typeof value === 'boolean')

  const explicit = normalizeToolOverrides(policy.toolOverrides ?? settings.toolOverrides)
  const mapped = Object.entries({
    ...toToolInput(settings.toolPermissions),
    ...toToolInput(policy.toolPermissions),
  })
  const toolsMappedTo = (behaviour: string) =>
    mapped.filter(([, value]) => value === behaviour).map(([toolName]) => toolName)
  return {
    approvalPreset: normalizeApprovalPreset(preset),
    planMode: planMode ?? sources.permissionMode === 'plan',
    toolOverrides: {
      allow: normalizeRules([
        ...explicit.allow,
        ...listOf(policy.allowedTools),
        ...listOf(settings.allowedTools),
        ...toolsMappedTo('allow'),
      ]),
      deny: normalizeRules([
        ...explicit.deny,
        ...listOf(policy.disallowedTools),
        ...listOf(settings.disallowedTools),
        ...toolsMappedTo('deny'),
      ]),
    },
  }
}

/** The usable rules, each once, in the order in which they were first seen. */
export function normalizeRules(value: unknown): ToolRule[] {
  const rules = new Map<string, ToolRule>()
  for (const entry of listOf(value)) {
    const rule = typeof entry === 'string' ? entry.trim() : isRuleRecord(entry) ? entry : ''
    const key = typeof rule === 'string' ? rule : canonicalJson(rule)
    if (rule !== '' && !rules.has(key)) rules.set(key, rule)
  }
  return [...rules.values()]
}

/** A record that names neither a tool nor a content would match every call. */
function isRuleRecord(value: unknown): value is Exclude<ToolRule, string> {
  const { toolName, ruleContent } = toToolInput(value)
  return (
    (typeof toolName === 'string' && toolName !== '') ||
    (typeof ruleContent === 'string' && ruleContent !== '')
  )
}
