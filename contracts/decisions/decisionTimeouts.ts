/** How long a pending decision waits for its user, in milliseconds. */
export const DECISION_TIMEOUT_DEFAULTS = {
  permission: 1_800_000,
  question: 3_600_000,
  elicitation: 600_000,
} as const

export type DecisionKind = keyof typeof DECISION_TIMEOUT_DEFAULTS
export type DecisionTimeouts = Record<DecisionKind, number>

/** No decision waits longer, whatever is set and however often its clock is held. */
export const DECISION_TIMEOUT_MAX = 86_400_000

/**
 * For each kind the given value, else the environment's, else the default. A value that is no positive
 * number means the default; it does not fall through to the environment.
 */
export function normalizeDecisionTimeouts(
  values: Partial<Record<DecisionKind, unknown>> = {},
  environment: Readonly<Record<string, string | undefined>> = {},
): DecisionTimeouts {
  const timeoutOf = (kind: DecisionKind): number => {
    const value = values[kind] ?? environment[`KAVRO_DECISION_TIMEOUT_${kind.toUpperCase()}_MS`]
    const timeout = Math.floor(Number(value))
    return timeout > 0 && timeout < Number.POSITIVE_INFINITY
      ? Math.min(timeout, DECISION_TIMEOUT_MAX)
      : DECISION_TIMEOUT_DEFAULTS[kind]
  }
  return {
    permission: timeoutOf('permission'),
    question: timeoutOf('question'),
    elicitation: timeoutOf('elicitation'),
  }
}
