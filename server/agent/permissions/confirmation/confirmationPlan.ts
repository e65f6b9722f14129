import { randomUUID } from 'node:crypto'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { SystemToolAudit, SystemToolEntry } from '../../tools/index.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { ToolInput } from '../approval/toolInput.ts'
import type { ConfirmationContext } from './confirmationContext.ts'
import { businessInput, confirmationFingerprint, redactConfirmationPreview } from './confirmationInput.ts'

export const PLAN_LIFETIME_MS = 10 * 60_000

export const CONNECTOR_ACTIVATION_TOOL = 'mcp__connector-activation__activate_connector'

/** The tool that edits a draft in the assistant's own skill library, each time after a snapshot of it. */
export const DRAFT_UPDATE_TOOL = 'mcp__skill-admin__update_skill'

export const APPROVAL_SOURCES = ['user', 'session-grant', 'preset-policy', 'organization-policy'] as const
export type ApprovalSource = (typeof APPROVAL_SOURCES)[number]

export interface PlanTarget {
  kind: string
  id: string
  [field: string]: unknown
}

/** Exactly what one gated call will do, whose it is and how long it may be approved. */
export interface ConfirmationPlan extends Partial<Omit<SystemToolAudit, 'requiresConfirmationId'>> {
  confirmationPlanId: string
  toolName: string
  family: string
  userId: string
  conversationId: string
  runId: string
  workspaceId: string | null
  fingerprint: string
  /** Of the preview before anything in it was hidden: whether the target has changed since. */
  previewHash: string
  organizationPolicyRequired: boolean
  input: unknown
  summary: Record<string, unknown>
  changedFields: string[]
  targets: PlanTarget[]
  affectedWorkspaces: string[]
  capabilityExpansion: false | null
  outbound: { type: 'none' | 'unknown'; recipients: string[] }
  recoverable: { evidence: string; revisionId: string; restoreEntry: string } | null
  resourceVersions: Record<string, string>
  subOperations: never[]
  /** What the preview told the agent to hand back with the executing call. */
  echo: Record<string, unknown>
  createdAt: number
  expiresAt: number
  /** "preset": a grant or a preset may stand in for the user. */
  requiredApprover: 'human' | 'preset'
  state?: string
  approvedBy?: ApprovalSource
  approvalSource?: ApprovalSource
  toolUseId?: string | null
  authorizedAt?: number
}

/** What a tool's preview leaves for the plan besides what the agent gets to see. */
export interface PlanFacts {
  /** The draft that the call will change, as it is now. */
  draftState?: { revisionId: string } | null
  /** Kept in the plan's summary, for the tool to compare when it executes. */
  summary?: Record<string, unknown>
  echo?: Record<string, unknown>
}

export interface PlanSource extends PlanFacts {
  metadata: SystemToolEntry
  input: ToolInput
  context: ConfirmationContext | null | undefined
  /** The preview's data as the tool answered it. */
  preview: Record<string, unknown>
}

/** The same for two previews of an unchanged target. */
export function previewHashOf({
  preview,
  summary,
  draftState,
}: Omit<PlanSource, 'metadata' | 'input' | 'context'>) {
  const { message: _message, confirmationPlanId: _planId, ...data } = preview
  return contentHash({ data, summary, revisionId: draftState?.revisionId })
}

export function buildConfirmationPlan(
  source: PlanSource & { context: ConfirmationContext },
  now: number,
): ConfirmationPlan {
  const { metadata, context, preview, draftState, summary, echo = {} } = source
  const { requiresConfirmationId: _gated, ...declaration } = metadata.audit
  const toolName = mcpToolName(metadata.server, metadata.name)
  const family = declaration.operationFamily ?? metadata.server
  const input = businessInput(source.input)
  const fingerprint = confirmationFingerprint(source.input)
  const isAssistant = context.actorType === 'mivo' && context.scopeType === 'system'
  const draft = toolName === DRAFT_UPDATE_TOOL && isAssistant ? draftState : null
  const name = String(input.name ?? '')
  const workspace = input.workspaceId ?? input.targetWorkspaceId ?? context.workspaceId
  return {
    ...declaration,
    confirmationPlanId: `cp_${randomUUID()}`,
    toolName,
    family,
    userId: String(context.userId),
    conversationId: context.conversationId,
    runId: context.runId,
    workspaceId: context.workspaceId ?? null,
    fingerprint,
    previewHash: previewHashOf(source),
    organizationPolicyRequired: toolName === CONNECTOR_ACTIVATION_TOOL && preview.policy === 'required',
    input: redactConfirmationPreview(input),
    summary: redactConfirmationPreview({ ...preview, ...summary }) as Record<string, unknown>,
    changedFields: Object.keys(input)
      .filter((field) => field !== 'name')
      .sort(),
    targets: [
      draft ? { kind: 'internal_skill_draft', id: name } : { kind: family, id: fingerprint, ...named(input) },
    ],
    affectedWorkspaces: draft || !workspace ? [] : [String(workspace)],
    capabilityExpansion: draft ? false : null,
    outbound: { type: draft ? 'none' : 'unknown', recipients: [] },
    recoverable: draft
      ? { evidence: 'draft_snapshot', revisionId: draft.revisionId, restoreEntry: 'restore_skill_draft' }
      : null,
    resourceVersions: draftState ? { [name]: draftState.revisionId } : {},
    subOperations: [],
    echo,
    createdAt: now,
    expiresAt: now + PLAN_LIFETIME_MS,
    // A draft can be put back and reaches nobody; everything else is a person's decision.
    requiredApprover: draft && declaration.minimumApprover !== 'human' ? 'preset' : 'human',
  }
}

const TARGET_FIELDS = [
  ...['name', 'employeeId', 'workspaceId', 'targetWorkspaceId', 'routineId', 'key', 'scope', 'path'],
]

const named = (input: ToolInput) =>
  Object.fromEntries(TARGET_FIELDS.filter((field) => field in input).map((field) => [field, input[field]]))
