/*
 * Builds the card that asks a user to permit one tool call. `offeredGrants` settles which
 * session-wide grants the call qualifies for, and its result goes into `buildPermissionCard`,
 * where `choicesOf` turns it into answers and `confirmationScope` is read from the same object.
 * The buttons on a card and the grants behind them therefore agree as long as the caller keeps
 * hold of the object it passed in.
 */
import type { Variables } from '../../../../base/processes.ts'
import {
  getPermissionCardCopy,
  shouldRecommendSessionGrant,
} from '../../../permissions/cards/permissionCards.ts'
import { buildSdkEscalation, sanitizeSdkText } from '../../../permissions/cards/sdkEscalation.ts'
import { redactConfirmationPreview } from '../../../permissions/confirmation/confirmationInput.ts'
import { confirmationScopeOf } from '../../../permissions/confirmation/targetGrant.ts'
import type { DecisionRequest } from '../../../progress/state/progressEvent.ts'
import { buildExternalFileGrantRules } from '../grants/grantRules.ts'
import { buildPermissionGrant, type PermissionGrant } from '../grants/permissionGrant.ts'
import { type CardSubjectNeeds, inferPermissionAction, inferPermissionTarget } from './cardSubject.ts'
import type { PermissionAnswer } from './permissionAnswers.ts'
import type { ToolCall } from './toolCall.ts'

/** An answer that a card offers. */
interface Choice {
  value: PermissionAnswer
  label: string
  /** What it covers besides this call. */
  description?: string
}

/** What the user may grant for the rest of the session; empty where every call has to be asked about. */
export interface OfferedGrants {
  allow_session?: PermissionGrant
  allow_tool?: PermissionGrant
}

/** Only what recurs often and can't do much is offered, and what names exactly one thing. */
export function offeredGrants(call: ToolCall, nameOf: (toolName: string) => string): OfferedGrants {
  const { risk, plan, toolOptions } = call
  const confirmationScope = confirmationScopeOf(plan)
  // Deferred, so that a call which qualifies for nothing builds no grant.
  const session = () => buildPermissionGrant(call, { confirmationScope, nameOf })
  // Checked before the category: a call with a confirmation scope or external file rules gets its
  // session grant even if `suppressAlwaysAllowRule` is set, but never the wider `allow_tool`.
  if (confirmationScope || buildExternalFileGrantRules(call).length > 0) return { allow_session: session() }
  if (!shouldRecommendSessionGrant(risk.category) || toolOptions.suppressAlwaysAllowRule) return {}
  return { allow_session: session(), allow_tool: buildPermissionGrant(call, { mode: 'tool', nameOf }) }
}

const PREVIEW_CHARS = 20_000

export function buildPermissionCard(
  needs: CardSubjectNeeds,
  variables: Variables,
  call: ToolCall,
  offered: OfferedGrants,
): DecisionRequest {
  const { toolName, input, risk, impact, plan, toolOptions } = call
  const undo = impact?.metadata?.undo ?? null
  // Redaction works on the structured input, so it has to come before the input becomes text; the
  // length limit is applied to that text last.
  const preview = JSON.stringify(redactConfirmationPreview(input), null, 2)
  return {
    protocol: 'permission_request',
    schemaVersion: 1,
    toolName: 'PermissionApproval',
    input: {
      type: 'permission_request',
      toolName,
      action: inferPermissionAction(needs, variables, call),
      target: inferPermissionTarget(needs, call),
      category: risk.category ?? null,
      reason: risk.reason,
      copy: getPermissionCardCopy(risk.category, { toolName, input, undo, plan }),
      choices: choicesOf(offered),
      confirmationScope: offered.allow_session?.confirmationScope ?? null,
      sdkEscalation: buildSdkEscalation(toolOptions),
      rawInputPreview: sanitizeSdkText(preview, PREVIEW_CHARS),
    },
  }
}

function choicesOf({ allow_session: session, allow_tool: tool }: OfferedGrants): Choice[] {
  // One-time consent comes first and refusal last, whatever is offered between them. With no
  // grants the card has just these two.
  return [
    { value: 'allow_once', label: '允许这一次' },
    ...(session
      ? [{ value: 'allow_session', label: '本会话允许', description: session.summary } as const]
      : []),
    ...(tool ? [{ value: 'allow_tool', label: '本会话都允许', description: tool.summary } as const] : []),
    { value: 'deny', label: '拒绝' },
  ]
}
