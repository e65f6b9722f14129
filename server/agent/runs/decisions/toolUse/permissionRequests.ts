/*
 * Settles whether a tool call may run when the user's consent is needed. `askPermission` tries the
 * cheapest way first: a grant already held, then refusal if nobody is there, then an equal card
 * that is still open, and only then a card of its own. `outcomeOf` turns the answer into an
 * outcome and may store a new grant, which in turn answers other open cards. The runs share
 * `requests` and `grants`; grants are found by conversation and session ids, so they reach across
 * runs that have such an id in common.
 */
import { DECISION_REQUEST_MAX_BYTES } from '../../../../../contracts/decisions/decisionOperability.ts'
import { canonicalJson } from '../../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf } from '../../../../base/errors.ts'
import type { Variables } from '../../../../base/processes/processes.ts'
import { isMcpTool } from '../../../permissions/approval/toolLists.ts'
import {
  getPermissionCardCopy,
  shouldRecommendSessionGrant,
} from '../../../permissions/cards/permissionCards.ts'
import {
  buildSdkEscalation,
  sanitizeSdkText,
  summarizeSdkEscalationForAudit,
} from '../../../permissions/cards/sdkEscalation.ts'
import { mailOfPlan, SEND_MAIL_TOOL } from '../../../permissions/cards/sentMail.ts'
import { redactConfirmationPreview } from '../../../permissions/confirmation/confirmationInput.ts'
import { confirmationScopeOf } from '../../../permissions/confirmation/targetGrant.ts'
import { waitForDecisionGroup } from '../../../progress/decisions/waitForDecisionGroup.ts'
import type { DecisionRequest } from '../../../progress/index.ts'
import type { TellPage } from '../../request/runEvents.ts'
import type { RunState } from '../../types.ts'
import { buildExternalFileGrantRules, normalizePermissionRules } from '../grants/grantRules.ts'
import {
  buildPermissionGrant,
  engineSessionRules,
  grantMatchesTool,
  type PermissionGrant,
} from '../grants/permissionGrant.ts'
import type { SessionGrants } from '../grants/sessionGrants.ts'
import type { Answer } from '../questions/answers.ts'
import type { InteractiveRequests, PendingInteractiveRequest } from '../requests/interactiveRequests.ts'
import type { EmitInteractiveStatus } from '../requests/interactiveStatus.ts'
import { type AuditNeeds, auditToolCall } from './auditToolCall.ts'
import {
  type CardSubjectNeeds,
  DATABASE_CHANGE_TOOL,
  inferPermissionAction,
  inferPermissionTarget,
} from './cardSubject.ts'
import { denied, type Outcome } from './outcome.ts'
import { type PermissionAnswer, toPermissionAnswer } from './permissionAnswers.ts'
import type { ToolCall } from './toolCall.ts'

export type PermissionRequestsNeeds = AuditNeeds & CardSubjectNeeds

interface Parts {
  requests: InteractiveRequests
  grants: SessionGrants
  emitInteractiveStatus: EmitInteractiveStatus
  tellPage: TellPage
}

/** Gets a call its permission from the user: an earlier one, or a new one by a card. */
export interface PermissionRequests {
  askPermission(run: RunState, call: ToolCall): Promise<Outcome>
  /** Tells the page what the user has allowed for the rest of the session. */
  emitPermissionSnapshot(run: RunState, reason?: string): void
}

export function createPermissionRequests(
  env: Environment,
  needs: PermissionRequestsNeeds,
  { requests, grants, emitInteractiveStatus, tellPage }: Parts,
): PermissionRequests {
  /** An MCP tool's identifier never reaches the user. */
  const nameOf = (toolName: string) =>
    isMcpTool(toolName) ? needs.permissions.describeMcpPermissionTarget(toolName).label : toolName

  /** Without its details, which whoever reads of it later could not judge. */
  function describeOperation({ toolName, input, risk, plan }: ToolCall): string {
    // An MCP tool skips the card copy and is described by its label alone. For other tools a
    // leading 要 is cut off, so 要删除文件 would become 删除文件; without copy the tool's name is used.
    const copy = isMcpTool(toolName) ? null : getPermissionCardCopy(risk.category, { toolName, input, plan })
    return copy?.what.replace(/^要/, '') ?? nameOf(toolName)
  }

  async function askPermission(run: RunState, call: ToolCall): Promise<Outcome> {
    const keys = grantKeysOf(run)
    // Comes before the check for a present user, so a run that nobody attends can still use what
    // was granted earlier in the session.
    if (grants.getPermissionGrantsForKeys(keys).some((grant) => grantMatchesTool(grant, call))) {
      return { decision: 'allow', source: 'session-grant', approvedBy: 'session-grant' }
    }
    if (!isAttended(run)) {
      const ledger = run.built.turnRef.runPermissionLedger
      // The counter may not exist yet: the first unanswered call takes it from undefined to 1.
      if (ledger) ledger.unanswered = (ledger.unanswered ?? 0) + 1
      const operation = describeOperation(call)
      tellPage(run, { type: 'operation.refused', providerConversationRef: run.sessionId, operation })
      return { ...denied(call.risk.source, NOBODY_THERE), headless: true }
    }
    const groupKey = buildPermissionGroupKey(keys, call)
    // Finds an open card that asks exactly the same, so that the user answers once for parallel
    // calls. Requests of other kinds carry no `permission` and never match.
    const first = [...requests.pendingInteractiveRequests].find(
      ({ permission }) => permission?.groupKey === groupKey,
    )
    try {
      // Nothing is offered to a call that joins: if the answer was `allow_session`, the call that
      // owns the card stores the grant, and this one merely gets its yes. Passing the offers here
      // would store it twice.
      if (first) return outcomeOf(run, call, await join(first, call), {})
      const offered = offeredGrants(call, nameOf)
      const card = buildPermissionCard(needs, env.variables, call, offered)
      const tooLong = TOO_LONG[call.toolName]
      // Decided on the finished card and before it is opened, so the user never sees a question
      // whose answer could not count. Tools without an entry in `TOO_LONG` may be shown cut.
      if (tooLong && !isShownWhole(card, call)) return denied('not-shown-whole', tooLong)
      return outcomeOf(run, call, await showCard(run, call, groupKey, card), offered)
    } catch (error) {
      if (codeOf(error) === 'DECISION_UNAVAILABLE') return denied('decision-unavailable', NO_CARD)
      // Only the call that the card was shown for has been given up.
      if (first && codeOf(error) === 'TOOL_CALL_STOPPED') return askPermission(run, call)
      throw error
    }
  }

  const join = (first: PendingInteractiveRequest, { toolOptions }: ToolCall) =>
    waitForDecisionGroup({
      promise: first.answered,
      runtime: first.run.progressRuntime!,
      decisionId: first.decisionId,
      toolUseId: toolOptions.toolUseID,
      signal: toolOptions.signal,
    })

  async function showCard(
    run: RunState,
    call: ToolCall,
    groupKey: string,
    card: DecisionRequest,
  ): Promise<Answer> {
    const { toolName, risk, toolOptions } = call
    // No `await` lies between the search for an equal card in `askPermission` and this line, so no
    // other call can slip in between. An `await` added there could let two equal calls each open a
    // card.
    const request = requests.openRequest(run, {
      kind: 'permission',
      toolUseId: toolOptions.toolUseID,
      renderRequest: card,
      line: '等待操作授权',
      timeoutMs: run.built.interactionSettings.decisionTimeouts.permission,
      timeoutResult: { decision: 'deny', reason: 'timeout' },
      signal: toolOptions.signal,
      permission: { call, groupKey },
    })
    const escalation = summarizeSdkEscalationForAudit(buildSdkEscalation(toolOptions))
    // The question is recorded once the card is open and before its answer is passed on, so the
    // audit entry stands even if nobody ever answers.
    await auditToolCall(needs, run, {
      eventType: 'permission.ask',
      decision: 'ask',
      toolName,
      source: risk.source,
      reason: risk.reason,
      metadata: { category: risk.category ?? null, ...escalation },
    })
    return request.answered
  }

  function outcomeOf(run: RunState, call: ToolCall, answer: Answer, offered: OfferedGrants): Outcome {
    const chosen = toPermissionAnswer(answer)
    if (chosen === 'deny') {
      // This reason comes from the `timeoutResult` given in `showCard`; it is told apart so that
      // the model doesn't take silence for a refusal.
      if (answer.reason === 'timeout') return denied('timeout', '等待授权超时，这次操作没有执行。')
      // A message of blanks counts as none and leads to the general refusal text.
      const words = typeof answer.message === 'string' ? answer.message.trim() : ''
      return denied('user', words ? `用户拒绝了这次操作，并说：${words}` : REFUSED)
    }
    // The flag is set by `resolvePendingPermissionRequestsByGrant`; without it, a call let through
    // by a grant would be reported as approved by the user in person.
    const source = answer.autoAllowedBySessionGrant === true ? 'session-grant' : 'user'
    const allowed = { decision: 'allow', source, approvedBy: source } as const
    // What the card didn't offer is a yes to this one call.
    const grant = chosen === 'allow_once' ? undefined : offered[chosen]
    if (!grant) return allowed
    holdForSession(run, { ...grant, createdAt: new Date().toISOString() })
    // The host keeps the grant for its own check in `askPermission`; the engine gets matching
    // rules along with the yes.
    return { ...allowed, updatedPermissions: engineSessionRules(call, grant) }
  }

  function holdForSession(run: RunState, grant: PermissionGrant): void {
    const keys = grantKeysOf(run)
    // Stored first, because the snapshot at the end reads the store again and would otherwise miss
    // the new grant.
    grants.addPermissionGrantForKeys(keys, grant)
    resolvePendingPermissionRequestsByGrant(keys, grant)
    emitPermissionSnapshot(run, 'granted')
  }

  /** Other cards that the new grant covers need no answer any more. */
  function resolvePendingPermissionRequestsByGrant(keys: readonly string[], grant: PermissionGrant): void {
    // Goes through a copy, as answering a request may take it out of the collection during the
    // loop.
    for (const { run, permission, answer } of [...requests.pendingInteractiveRequests]) {
      // A card is covered only if its run shares an id with the granting run and the grant fits
      // its call; a grant never answers cards of an unrelated conversation.
      const isCovered =
        permission &&
        grantKeysOf(run).some((key) => keys.includes(key)) &&
        grantMatchesTool(grant, permission.call)
      if (!isCovered) continue
      emitInteractiveStatus(run, `已按本会话授权自动放行：${nameOf(permission.call.toolName)}`)
      // Answered as `allow_once`, so that `outcomeOf` stores no further grant for it and the cards
      // don't set each other off.
      const yes = { answer: 'allow_once', selection: 'allow_once' }
      answer({ ...yes, autoAllowedBySessionGrant: true, grantId: grant.id }, 'session-grant')
    }
  }

  function emitPermissionSnapshot(run: RunState, reason = 'snapshot'): void {
    // Sends the full list of grants held under the run's ids, not just the change, so the page can
    // replace what it has.
    tellPage(run, {
      type: 'permission.ledger',
      providerConversationRef: run.sessionId,
      data: { reason, grants: grants.getPermissionGrantsForKeys(grantKeysOf(run)) },
    })
  }

  return { askPermission, emitPermissionSnapshot }
}

const REFUSED = '用户拒绝了这次操作。不要换一种方式做同一件事；请先向用户说明，或改用不需要它的做法。'
const NO_CARD = '现在没有页面可以请用户授权，这次操作没有执行。请改用不需要授权的做法，或向用户说明。'
/** Of these the user has to see everything before saying yes. */
const TOO_LONG: Readonly<Record<string, string>> = {
  [DATABASE_CHANGE_TOOL]:
    '这条语句太长，卡片上显示不全，用户看不到会改动什么，所以没有执行。请拆成几条较短的语句，分别执行。',
  [SEND_MAIL_TOOL]:
    '这封邮件太长，卡片上显示不全，所以没有发出。它在待发箱里：请用户在那里看过全文后自己发出，或把长的内容改成附件。',
}
const NOBODY_THERE =
  '这次运行没有人在场授权，这次操作没有执行。请改用不需要授权的做法，或在结果里说明需要用户处理什么。'

/** The ids by which the conversation is known so far. */
const grantKeysOf = ({ conversationId, sessionId }: RunState) => [
  ...new Set([conversationId, sessionId].filter((id) => id !== null)),
]

/**
 * Either setting alone makes a run unattended. A missing confirmation context doesn't: undefined
 * is not false.
 */
const isAttended = ({ built: { interactionSettings, turnRef } }: RunState) =>
  interactionSettings.askUserQuestion !== 'deny' && turnRef.confirmationContext?.interactive !== false

/** The same for two calls that ask the same thing. */
function buildPermissionGroupKey(
  keys: readonly string[],
  { toolName, input, toolOptions }: ToolCall,
): string {
  const { displayName, title, description, blockedPath, decisionReason, suggestions } = toolOptions
  const rules = normalizePermissionRules(suggestions, toolName)
  const shown = { displayName, title, description, blockedPath, decisionReason }
  // `toolUseID` stays out, as it would make each call unique and no card could be joined. The keys
  // are sorted so that their order doesn't matter, while a different title or blocked path does
  // lead to a separate card.
  return canonicalJson({ keys: [...keys].sort(), toolName, input, ...shown, rules })
}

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
  const session = () => buildPermissionGrant(call, { confirmationScope, nameOf })
  // A scoped target or an external file narrows the grant enough to offer it whatever the risk
  // category, but just for the session grant, not for the whole tool.
  if (confirmationScope || buildExternalFileGrantRules(call).length > 0) return { allow_session: session() }
  if (!shouldRecommendSessionGrant(risk.category) || toolOptions.suppressAlwaysAllowRule) return {}
  return { allow_session: session(), allow_tool: buildPermissionGrant(call, { mode: 'tool', nameOf }) }
}

const PREVIEW_CHARS = 20_000
/** In a card that would otherwise have to be fetched apart. */
const SHORT_PREVIEW_CHARS = 2000

/** Of a mail not what the model has written, but what lies ready. */
const previewOf = ({ input, plan }: ToolCall) =>
  JSON.stringify(mailOfPlan(plan) ?? redactConfirmationPreview(input), null, 2)

/**
 * Compares the preview on the card with the same text prepared without a limit. A statement of
 * 5,000 characters passes on a normal card, but fails if the card had to be redrawn with 2,000.
 */
const isShownWhole = ({ input }: DecisionRequest, call: ToolCall) =>
  (input as { rawInputPreview?: unknown }).rawInputPreview ===
  sanitizeSdkText(previewOf(call), Number.POSITIVE_INFINITY)

export function buildPermissionCard(
  needs: CardSubjectNeeds,
  variables: Variables,
  call: ToolCall,
  offered: OfferedGrants,
): DecisionRequest {
  const { toolName, input, risk, impact, plan, toolOptions } = call
  const undo = impact?.metadata?.undo ?? null
  const preview = previewOf(call)
  // Only the preview's length varies between two drawings; everything else on the card is the
  // same.
  const drawWith = (previewChars: number): DecisionRequest => ({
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
      rawInputPreview: sanitizeSdkText(preview, previewChars),
    },
  })
  const card = drawWith(PREVIEW_CHARS)
  // Measured in bytes of the whole card, not characters: 20,000 Chinese characters take about
  // 60,000 bytes in UTF-8, and quotes in the preview are escaped once more when the card is
  // serialized.
  const isTooLarge = Buffer.byteLength(JSON.stringify(card)) > DECISION_REQUEST_MAX_BYTES
  return isTooLarge ? drawWith(SHORT_PREVIEW_CHARS) : card
}

function choicesOf({ allow_session: session, allow_tool: tool }: OfferedGrants): Choice[] {
  return [
    { value: 'allow_once', label: '允许这一次' },
    ...(session
      ? [{ value: 'allow_session', label: '本会话允许', description: session.summary } as const]
      : []),
    ...(tool ? [{ value: 'allow_tool', label: '本会话都允许', description: tool.summary } as const] : []),
    { value: 'deny', label: '拒绝' },
  ]
}
