import type { Environment } from '../../../base/environment.ts'
import { planError } from '../errors.ts'
import { createTakeApproval, previewAnswer, type TakeApproval } from './approvedCall.ts'
import {
  type ConfirmationPlanNeeds,
  type ConfirmationPlans,
  createConfirmationPlans,
} from './confirmationPlans.ts'
import {
  type ConfirmationTokens,
  confirmationInstruction,
  createConfirmationTokens,
} from './confirmationTokens.ts'
import {
  type ConfirmationActor,
  type ConfirmationToolNeeds,
  createConfirmationToolFactory,
  type DeclareConfirmationTool,
  type GatedSchemas,
  toolInputOf,
} from './confirmationTool.ts'

export type ConfirmationsNeeds = ConfirmationPlanNeeds & ConfirmationToolNeeds

/** How a consequential call gets its approval: a preview leaves a plan, a yes brings a token, the token executes. */
export interface Confirmations
  extends ConfirmationPlans,
    Pick<ConfirmationTokens, 'validateProductConfirmationToken'> {
  /** Answers the function with which a tool server declares its tools. */
  createConfirmationTool(options: { server: string; actor: ConfirmationActor }): DeclareConfirmationTool
  createTakeApproval(server: string, actor: ConfirmationActor): TakeApproval
  previewAnswer: typeof previewAnswer
  /** For a call whose target is no longer what was approved. */
  planError: typeof planError
  confirmationInstruction: typeof confirmationInstruction
}

export function createConfirmations(env: Environment, needs: ConfirmationsNeeds): Confirmations {
  const schemas: GatedSchemas = new Map()
  const tokens = createConfirmationTokens()
  const plans = createConfirmationPlans(needs, tokens, (toolName, input) =>
    toolInputOf(schemas, toolName, input),
  )
  return {
    validateProductConfirmationToken: tokens.validateProductConfirmationToken,
    ...plans,
    createConfirmationTool: createConfirmationToolFactory(needs, schemas, {
      log: env.log,
      plans,
      tokens,
      progress: () => needs.progress,
    }),
    createTakeApproval: (server, actor) => createTakeApproval(needs, tokens, server, actor),
    previewAnswer,
    planError,
    confirmationInstruction,
  }
}
