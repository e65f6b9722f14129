import { z } from 'zod'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { defineBuiltInTool, toolAnswer } from '../../tools/builtInTool.ts'
import type { BuiltInTool, SystemToolEntry, ToolAnnotations, ToolAnswer, Tools } from '../../tools/index.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import { type ToolInput, toToolInput } from '../approval/toolInput.ts'
import { PLAN_STALE_MESSAGE, planError } from '../errors.ts'
import type { ConfirmationContext } from './confirmationContext.ts'
import { businessInput, omit } from './confirmationInput.ts'
import { type ConfirmationPlan, type PlanFacts, previewHashOf } from './confirmationPlan.ts'
import type { ConfirmationPlanNeeds, ConfirmationPlans } from './confirmationPlans.ts'
import {
  type ConfirmationTokens,
  confirmationInstruction,
  isProductConfirmationPreview,
} from './confirmationTokens.ts'

/** On whose behalf a tool server acts. Both members may be bound to the current turn, so they are read at each call. */
export interface ConfirmationActor {
  conversationId?: string | null
  confirmationContext?: ConfirmationContext | null
}

const CONTROL_SCHEMA = {
  confirmed: z.boolean().optional().describe('Set by the host'),
  confirmationId: z.string().optional().describe('Set by the host'),
  confirmationToken: z.string().optional().describe('Set by the host'),
  confirmationPreviewReason: z.string().optional().describe('Set by the host'),
  confirmationPlanId: z
    .string()
    .optional()
    .describe('The id that the preview of this very call has answered'),
  dryRun: z.boolean().optional().describe('false executes the call; by default it only previews'),
}

type Gated<Input extends z.ZodRawShape> = Input & typeof CONTROL_SCHEMA

interface ConfirmationToolOptions {
  annotations?: ToolAnnotations
  /** What the plan has to keep of a preview so that the executing call finds the same state. */
  planFacts?(input: ToolInput, preview: Record<string, unknown>): PlanFacts | Promise<PlanFacts>
}

export type DeclareConfirmationTool = <Input extends z.ZodRawShape>(
  name: string,
  description: string,
  /** The tool's business fields only. */
  inputSchema: Input,
  handler: (input: z.infer<z.ZodObject<Gated<Input>>>, extra: unknown) => Promise<ToolAnswer>,
  options?: ConfirmationToolOptions,
) => BuiltInTool

export interface ConfirmationToolNeeds {
  tools: Pick<Tools, 'getSystemToolMetadata'>
}

/** The inputs of gated tools as the tools get them: without what their schemas don't know. */
export type GatedSchemas = Map<string, z.ZodObject>

export function toolInputOf(schemas: GatedSchemas, toolName: string, input: ToolInput): ToolInput {
  const parsed = schemas.get(toolName)?.safeParse(input)
  return parsed?.success ? parsed.data : input
}

/**
 * Declares the tools of a server. A gated one previews first and leaves a plan, and executes only with the
 * token that the approval of this plan has brought; the others stay as they are.
 */
export function createConfirmationToolFactory(
  needs: ConfirmationToolNeeds,
  schemas: GatedSchemas,
  parts: GatedCallParts,
) {
  return ({ server, actor }: { server: string; actor: ConfirmationActor }): DeclareConfirmationTool =>
    (name, description, inputSchema, handler, { annotations, planFacts } = {}) => {
      const metadata = needs.tools.getSystemToolMetadata(server, name)
      const definition = { name, description, ...(annotations && { annotations }) }
      const run = (input: ToolInput, extra: unknown) => handler(input as Parameters<typeof handler>[0], extra)
      if (!metadata?.audit.requiresConfirmationId) {
        return defineBuiltInTool(server, {
          ...definition,
          inputSchema: inputSchema as z.ZodRawShape,
          handler: run,
        })
      }
      const { dryRun, ...control } = CONTROL_SCHEMA
      const takesDryRun = metadata.audit.confirmationMode !== 'token_only'
      const schema: z.ZodRawShape = { ...inputSchema, ...control, ...(takesDryRun && { dryRun }) }
      schemas.set(mcpToolName(server, name), z.object(schema))
      const call = createGatedCall(parts, { metadata, actor, run, planFacts })
      return defineBuiltInTool(server, {
        ...definition,
        inputSchema: schema,
        handler: (input, extra) => call(toToolInput(input), extra),
      })
    }
}

interface GatedCallParts {
  log: Log
  plans: Pick<ConfirmationPlans, 'createConfirmationPlan' | 'executionSummary' | 'readConfirmationPlan'>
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
function createGatedCall({ log, plans, tokens, progress }: GatedCallParts, tool: GatedTool) {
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
    let answer: ToolAnswer
    try {
      if (!tokenOnly) await assertUnchanged(plan, input, extra)
      answer = await run(input, extra)
    } catch (error) {
      settle(plan, 'failed')
      throw error
    }
    const payload = payloadOf(answer)
    const executed =
      !answer.isError && payload.ok !== false && payload.executed !== false && payload.stage !== 'preview'
    const outcome = executed ? 'executed' : 'failed'
    return withPayload(answer, { ...payload, executed, execution: { outcome, ...settle(plan, outcome) } })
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

  /**
   * What the tool has done is done: a record that can't be written must not make it look undone. Answers how many such
   * calls the turn has made by now, so that the agent can tell the user also of those that no card was shown for.
   */
  function settle(plan: ConfirmationPlan, outcome: 'executed' | 'failed'): { thisTurn?: object } {
    const { confirmationPlanId, conversationId, runId, approvedBy = null } = plan
    const executedAt = Date.now()
    const fact = { confirmationPlanId, toolName, conversationId, runId, outcome, approvedBy, executedAt }
    try {
      progress().transitionConfirmationPlan(confirmationPlanId, 'executing', outcome)
      progress().putConfirmationExecution(fact)
      const { facts: _, ...thisTurn } = plans.executionSummary(plan)
      return { thisTurn }
    } catch (error) {
      log.error('[ConfirmationPlan] The outcome of an approved call could not be stored:', {
        toolName,
        outcome,
        error: messageOf(error),
      })
      return {}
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
