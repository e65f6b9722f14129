import {
  type DecisionTimeouts,
  normalizeDecisionTimeouts,
} from '../../../../contracts/decisions/decisionTimeouts.ts'
import type { Variables } from '../../../base/processes.ts'
import { fieldsOf } from './fieldsOf.ts'

const QUESTION_MODES = ['manual', 'auto', 'deny'] as const
const AUTO_STRATEGIES = ['recommended', 'firstOption', 'assumeAndContinue'] as const

/** What happens when the agent has a question. */
export interface InteractionPolicy {
  /** The user answers, the strategy answers, or nobody does. */
  askUserQuestion: (typeof QUESTION_MODES)[number]
  autoStrategy: (typeof AUTO_STRATEGIES)[number]
  /** Questions have no limit of their own beside the one of their kind. */
  timeoutMs: null
  decisionTimeouts: DecisionTimeouts
}

export function normalizeInteractionPolicy(
  interactionPolicy: unknown,
  legacyAutoHandleAskUserQuestion: unknown,
  variables: Variables,
): InteractionPolicy {
  const policy = fieldsOf(interactionPolicy)
  const mode =
    policy.askUserQuestion ??
    policy.ask_user_question ??
    policy.askUserQuestionMode ??
    policy.mode ??
    (legacyAutoHandleAskUserQuestion === true ? 'auto' : 'manual')
  const strategy = policy.autoStrategy ?? policy.askUserQuestionAutoStrategy ?? policy.strategy
  return {
    askUserQuestion: QUESTION_MODES.find((known) => known === mode) ?? 'manual',
    autoStrategy: AUTO_STRATEGIES.find((known) => known === strategy) ?? 'recommended',
    timeoutMs: null,
    decisionTimeouts: normalizeDecisionTimeouts(fieldsOf(policy.decisionTimeouts), variables),
  }
}
