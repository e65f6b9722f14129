import { AppError } from '../../../base/errors.ts'
import type { Progress } from '../../progress/index.ts'
import type { ToolInput } from '../approval/toolInput.ts'
import { planError } from '../errors.ts'
import { assertConfirmationContext, type ConfirmationContext } from './confirmationContext.ts'
import { confirmationFingerprint, isSameValue, omit } from './confirmationInput.ts'
import {
  APPROVAL_SOURCES,
  type ApprovalSource,
  buildConfirmationPlan,
  CONNECTOR_ACTIVATION_TOOL,
  type ConfirmationPlan,
  PLAN_LIFETIME_MS,
  type PlanSource,
} from './confirmationPlan.ts'
import type { ConfirmationTokens } from './confirmationTokens.ts'

/** One gated call that was carried out, or tried to be. */
export interface ConfirmationExecution {
  confirmationPlanId: string
  toolName: string
  conversationId: string
  runId: string
  outcome: 'executed' | 'failed'
  approvedBy: ApprovalSource | null
  executedAt: number
}

/** What a run has carried out so far of what needs an approval. */
export interface ExecutionSummary {
  executed: number
  /** Those of them that nobody was asked about. */
  automatic: number
  failed: number
  facts: readonly ConfirmationExecution[]
}

export interface ConfirmationPlanNeeds {
  progress: Pick<
    Progress,
    | 'putConfirmationPlan'
    | 'confirmationPlan'
    | 'transitionConfirmationPlan'
    | 'putConfirmationExecution'
    | 'confirmationExecutions'
  >
}

interface PlannedCall {
  input: ToolInput
  toolName: string
  context: ConfirmationContext | null | undefined
}

interface PlanStates {
  states?: readonly string[]
}

export interface ConfirmationPlans {
  createConfirmationPlan(source: PlanSource): ConfirmationPlan
  /** The plan that the input names, if it is of exactly this call; fails with PLAN_STALE otherwise. */
  readConfirmationPlan(call: PlannedCall & PlanStates): ConfirmationPlan
  /** The same for somebody who only wants to know: null where no plan fits. */
  findConfirmationPlan(call: PlannedCall): ConfirmationPlan | null
  /** The only way to a token: approves the plan and answers the input with which the call executes. */
  approveConfirmationPlan(
    call: PlannedCall & { approvedBy: ApprovalSource; toolUseId?: string | null },
  ): Record<string, unknown>
  executionSummary(context: Pick<ConfirmationContext, 'runId'>): ExecutionSummary
}

export function createConfirmationPlans(
  needs: ConfirmationPlanNeeds,
  tokens: ConfirmationTokens,
  /** A call's input as its tool will get it. */
  toolInputOf: (toolName: string, input: ToolInput) => ToolInput,
): ConfirmationPlans {
  /** The plan of exactly this call, however old it is. */
  function readPlan({ toolName, context, states = ['preview'], ...call }: PlannedCall & PlanStates) {
    assertConfirmationContext(context)
    const input = toolInputOf(toolName, call.input)
    const id = input.confirmationPlanId
    const plan = typeof id === 'string' ? needs.progress.confirmationPlan(id) : null
    const fits =
      plan &&
      states.includes(plan.state ?? '') &&
      plan.toolName === toolName &&
      plan.userId === String(context.userId) &&
      plan.conversationId === context.conversationId &&
      plan.runId === context.runId &&
      Object.entries(plan.echo).every(
        ([name, value]) => !(name in input) || isSameValue(input[name], value),
      ) &&
      plan.fingerprint === confirmationFingerprint(omit(input, Object.keys(plan.echo)))
    if (!fits) throw planError()
    return plan
  }

  const readConfirmationPlan: ConfirmationPlans['readConfirmationPlan'] = (call) => {
    const plan = readPlan(call)
    if (plan.expiresAt <= Date.now()) throw planError()
    return plan
  }

  return {
    readConfirmationPlan,

    createConfirmationPlan({ context, ...source }) {
      assertConfirmationContext(context)
      const plan = buildConfirmationPlan({ ...source, context }, Date.now())
      needs.progress.putConfirmationPlan(plan)
      return plan
    },

    findConfirmationPlan(call) {
      try {
        return readConfirmationPlan(call)
      } catch (error) {
        if (error instanceof AppError) return null
        throw error
      }
    },

    approveConfirmationPlan({ approvedBy, toolUseId = null, ...call }) {
      const { toolName, context } = call
      if (!APPROVAL_SOURCES.includes(approvedBy)) throw planError('未知批准来源')
      // It held when the call's card was shown, and lives as long as the card.
      const plan = readPlan(call)
      assertConfirmationContext(context)
      const isOrganisation = approvedBy === 'organization-policy'
      if (isOrganisation && !(plan.organizationPolicyRequired && toolName === CONNECTOR_ACTIVATION_TOOL)) {
        throw planError('组织策略不能批准此操作')
      }
      if (!context.interactive && !isOrganisation) throw planError('当前会话不能批准资产变更')
      if (approvedBy !== 'user' && !isOrganisation && plan.requiredApprover !== 'preset') {
        throw planError('此操作必须人工批准')
      }
      const authorizedAt = Date.now()
      const expiresAt = authorizedAt + PLAN_LIFETIME_MS
      const approval = { approvedBy, approvalSource: approvedBy, toolUseId, authorizedAt, expiresAt }
      const { confirmationPlanId } = plan
      if (!needs.progress.transitionConfirmationPlan(confirmationPlanId, 'preview', 'authorized', approval)) {
        throw planError()
      }
      const input = omit(toolInputOf(toolName, call.input), ['confirmationPreviewReason'])
      return tokens.buildProductConfirmedInput({ toolName, input, conversationId: context.conversationId })
    },

    executionSummary({ runId }) {
      const facts = needs.progress.confirmationExecutions(runId)
      const executed = facts.filter(({ outcome }) => outcome === 'executed')
      return {
        executed: executed.length,
        automatic: executed.filter(({ approvedBy }) => approvedBy !== 'user').length,
        failed: facts.length - executed.length,
        facts,
      }
    },
  }
}
