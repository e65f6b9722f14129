import type { Environment } from '../../../base/environment.ts'
import { businessInput } from './confirmationInput.ts'
import { confirmationInstruction } from './confirmationInstruction.ts'
import {
  type ConfirmationPlanNeeds,
  type ConfirmationPlans,
  createConfirmationPlans,
} from './confirmationPlans.ts'
import { type ConfirmationTokens, createConfirmationTokens } from './confirmationTokens.ts'
import {
  type ConfirmationActor,
  type ConfirmationToolNeeds,
  createConfirmationToolFactory,
  type DeclareConfirmationTool,
  type GatedSchemas,
  toolInputOf,
} from './confirmationTool.ts'
import { confirmationScopeOf, matchesTargetGrant } from './targetGrant.ts'

export type ConfirmationsNeeds = ConfirmationPlanNeeds & ConfirmationToolNeeds

/** How a consequential call gets its approval: a preview leaves a plan, a yes brings a token, the token executes. */
export interface Confirmations extends ConfirmationPlans, ConfirmationTokens {
  /** Answers the function with which a tool server declares its tools. */
  createConfirmationTool(options: { server: string; actor: ConfirmationActor }): DeclareConfirmationTool
  confirmationInstruction: typeof confirmationInstruction
  businessInput: typeof businessInput
  confirmationScopeOf: typeof confirmationScopeOf
  matchesTargetGrant: typeof matchesTargetGrant
}

export function createConfirmations(env: Environment, needs: ConfirmationsNeeds): Confirmations {
  const schemas: GatedSchemas = new Map()
  const tokens = createConfirmationTokens()
  const plans = createConfirmationPlans(needs, tokens, (toolName, input) =>
    toolInputOf(schemas, toolName, input),
  )
  return {
    ...tokens,
    ...plans,
    createConfirmationTool: createConfirmationToolFactory(needs, schemas, {
      log: env.log,
      plans,
      tokens,
      progress: () => needs.progress,
    }),
    confirmationInstruction,
    businessInput,
    confirmationScopeOf,
    matchesTargetGrant,
  }
}
