import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { type ToolAnswer, toolAnswer } from '../../tools/builtInTool.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { SystemToolEntry } from '../../tools/registry/systemToolEntry.ts'
import { type ToolInput, toToolInput } from '../approval/toolInput.ts'
import { PLAN_STALE_MESSAGE, planError } from '../errors.ts'
import { businessInput, omit } from './confirmationInput.ts'
import { confirmationInstruction } from './confirmationInstruction.ts'
import { type ConfirmationPlan, type PlanFacts, previewHashOf } from './confirmationPlan.ts'
import type { ConfirmationPlanNeeds, ConfirmationPlans } from './confirmationPlans.ts'
import { type ConfirmationTokens, isProductConfirmationPreview } from './confirmationTokens.ts'
import type { ConfirmationActor } from './confirmationTool.ts'

export interface GatedCallParts {
  log: Log
  plans: Pick<ConfirmationPlans, 'createConfirmationPlan' | 'readConfirmationPlan'>
  tokens: Pick<ConfirmationTokens, 'validateProductConfirmationToken'>
  progress(): Pick<
    ConfirmationPlanNeeds['progress'],
    'transitionConfirmationPlan' | 'putConfirmationExecution'
  >
}

interface GatedTool {
  metadata: SystemToolEntry
  actor: ConfirmationActor
  run(input: ToolInput, extra: unknown): Promise<ToolAnswer>
  planFacts?:
    | ((input: ToolInput, preview: Record<string, unknown>) => PlanFacts | Promise<PlanFacts>)
    | undefined
}

/** One call of a gated tool: a preview that leaves a plan, or the execution of an approved one. */
export function createGatedCall({ log, plans, tokens, progress }: GatedCallParts, tool: GatedTool) {
  const { metadata, actor, run } = tool
  const { confirmationMode } = metadata.audit
  const tokenOnly = confirmationMode === 'token_only'
  const toolName = mcpToolName(metadata.server, metadata.name)

  return async (input: ToolInput, extra: unknown): Promise<ToolAnswer> => {
    const isApproved =
      !isProductConfirmationPreview({ input, confirmationMode }) &&
      tokens.validateProductConfirmationToken({
        token: input.confirmationToken || input.confirmationId,
        toolName,
        input,
        conversationId: actor.conversationId ?? null,
        // The tool uses it up itself, at the moment in which it changes something.
        consume: false,
      })
    if (!isApproved) return preview(input, extra)
    try {
      return await execute(input, extra)
    } catch (error) {
      if (codeOf(error) !== 'PLAN_STALE') throw error
      const refusal = { code: 'PLAN_STALE', message: messageOf(error) }
      return toolAnswer({ ok: false, executed: false, error: refusal }, { isError: true })
    }
  }

  /** Runs the tool so that it can only preview: without a token, whatever the call brought along. */
  async function runPreview(business: ToolInput, extra: unknown) {
    const answer = await run(tokenOnly ? business : { ...business, dryRun: true }, extra)
    const payload = payloadOf(answer)
    const data = toToolInput(payload.data) as Record<string, unknown>
    const isPreview = !answer.isError && payload.ok !== false && payload.stage === 'preview'
    const facts = (isPreview && (await tool.planFacts?.(business, data))) || {}
    return { answer, payload, data, facts, isPreview }
  }

  async function preview(input: ToolInput, extra: unknown): Promise<ToolAnswer> {
    const business = businessInput(input)
    const { answer, payload, data, facts, isPreview } = await runPreview(business, extra)
    // Refused, or nothing to confirm, such as a file that is final already.
    if (!isPreview || payload.requiresConfirmation === false) return answer
    const { confirmationPlanId } = plans.createConfirmationPlan({
      metadata,
      input: business,
      context: actor.confirmationContext,
      preview: data,
      ...facts,
    })
    const stalePlan = input.confirmationPreviewReason === 'plan_stale'
    return withPayload(answer, {
      ...payload,
      executed: false,
      stage: 'preview',
      requiresConfirmation: true,
      confirmationPlanId,
      data: { ...data, confirmationPlanId },
      message: confirmationInstruction({ tokenOnly, stalePlan }),
    })
  }

  async function execute(input: ToolInput, extra: unknown): Promise<ToolAnswer> {
    const plan = plans.readConfirmationPlan({
      input,
      toolName,
      context: actor.confirmationContext,
      states: ['authorized'],
    })
    if (!progress().transitionConfirmationPlan(plan.confirmationPlanId, 'authorized', 'executing')) {
      throw planError()
    }
    let isExecuted = false
    try {
      if (!tokenOnly) await assertUnchanged(plan, input, extra)
      const answer = await run(input, extra)
      const payload = payloadOf(answer)
      isExecuted =
        !answer.isError && payload.ok !== false && payload.executed !== false && payload.stage !== 'preview'
      const outcome = isExecuted ? 'executed' : 'failed'
      return withPayload(answer, { ...payload, executed: isExecuted, execution: { outcome } })
    } finally {
      settle(plan, isExecuted ? 'executed' : 'failed')
    }
  }

  /** The card may have been open for minutes: what was approved has to be what is there now. */
  async function assertUnchanged(plan: ConfirmationPlan, input: ToolInput, extra: unknown): Promise<void> {
    const { data, facts } = await runPreview(omit(businessInput(input), Object.keys(plan.echo)), extra)
    if (previewHashOf({ preview: data, ...facts }) === plan.previewHash) return
    const line = typeof data.summaryLine === 'string' ? data.summaryLine : ''
    throw planError(
      line &&
        `${PLAN_STALE_MESSAGE}刚才按现在的内容重新预览过一次:${line}这说明目标已在别处被改动,以这句为准说明现状。`,
    )
  }

  /** What the tool has done is done: a record that can't be written must not make it look undone. */
  function settle(plan: ConfirmationPlan, outcome: 'executed' | 'failed'): void {
    const { confirmationPlanId, conversationId, runId, approvedBy = null } = plan
    const executedAt = Date.now()
    const fact = { confirmationPlanId, toolName, conversationId, runId, outcome, approvedBy, executedAt }
    try {
      progress().transitionConfirmationPlan(confirmationPlanId, 'executing', outcome)
      progress().putConfirmationExecution(fact)
    } catch (error) {
      log.error('[ConfirmationPlan] The outcome of an approved call could not be stored:', {
        toolName,
        outcome,
        error: messageOf(error),
      })
    }
  }
}

function payloadOf(answer: ToolAnswer): Record<string, unknown> {
  if (answer.structuredContent) return answer.structuredContent
  try {
    return toToolInput(JSON.parse(answer.content[0]?.text ?? '')) as Record<string, unknown>
  } catch {
    return {}
  }
}

/** The answer with another payload, in the form that its server uses. */
function withPayload(answer: ToolAnswer, payload: Record<string, unknown>): ToolAnswer {
  const compact = !answer.content[0]?.text.includes('\n')
  return { ...answer, ...toolAnswer(payload, { compact, textOnly: !answer.structuredContent }) }
}
