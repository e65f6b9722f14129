/** The order in which the sources of an intent are consulted; the first that hits decides. */
export const LADDER_STEPS = Object.freeze([
  'suppress',
  'channel',
  'hint',
  'explicit',
  'files',
  'fast',
  'recall',
  'snapshot',
  'actor',
] as const)
export type LadderStep = (typeof LADDER_STEPS)[number]

/** What a hit rests on. Definitions may publish it under a name of their own. */
export const CANONICAL_MATCHED_BY = Object.freeze([
  'channel',
  'runtime_hint',
  'explicit_task_intent',
  'input_file',
  'input_file_mime',
  'referenced_file',
  'fast_pattern',
  'intent_arbiter',
  'snapshot_declaration',
  'actor',
] as const)
export type CanonicalMatchedBy = (typeof CANONICAL_MATCHED_BY)[number]

export const LEGACY_VIEW_SHAPES = Object.freeze(['basic', 'files', 'value', 'snapshot'] as const)
export type LegacyViewShape = (typeof LEGACY_VIEW_SHAPES)[number]

/** Groups of judge questions that an operator can switch off alone. */
export const LEGACY_JUDGE_SWITCHES = Object.freeze(['artifact-arbiter', 'email-arbiter'] as const)
export type JudgeSwitch = (typeof LEGACY_JUDGE_SWITCHES)[number]

/** Who works with a capability; without one it may be anybody. */
export const JUDGE_PERFORMERS = Object.freeze(['user'] as const)
export type JudgePerformer = (typeof JUDGE_PERFORMERS)[number]
