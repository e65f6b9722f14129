/** The values that the records of delegated work are stored with; the database admits no others. */

/** Who carries a work out: a named digital employee, or the workspace without one. */
export const EXECUTOR_KINDS = Object.freeze(['employee', 'workspace'] as const)
export type ExecutorKind = (typeof EXECUTOR_KINDS)[number]

export const INPUT_KINDS = Object.freeze(['dataset_revision', 'record', 'workspace_file'] as const)
export type InputKind = (typeof INPUT_KINDS)[number]

/** An employee's declaration, the host's result, a supplement, words typed into the running session. */
export const OUTCOME_KINDS = Object.freeze(['submission', 'result', 'supplement', 'user_supplement'] as const)
export type OutcomeKind = (typeof OUTCOME_KINDS)[number]

/** What started an attempt. */
export const ATTEMPT_TRIGGERS = Object.freeze([
  'initial',
  'supplement',
  'material_event',
  'continue_after_interrupt',
  'continue_after_pause',
  'revision',
  'claim_handover',
] as const)
export type AttemptTrigger = (typeof ATTEMPT_TRIGGERS)[number]

export const ATTEMPT_SESSION_MODES = Object.freeze(['new', 'resumed'] as const)
export type AttemptSessionMode = (typeof ATTEMPT_SESSION_MODES)[number]

/** Why a work waits. */
export const BLOCKER_KINDS = Object.freeze([
  'missing_input',
  'execution_interrupted',
  'resource_unavailable',
  'paused',
] as const)
export type BlockerKind = (typeof BLOCKER_KINDS)[number]

/** Resolved when the work goes on, superseded when a result ends it. */
export const BLOCKER_STATES = Object.freeze(['open', 'resolved', 'superseded'] as const)
export type BlockerState = (typeof BLOCKER_STATES)[number]

/** "published", "suppressed" and "skipped" count as delivered. */
export const BLOCKER_CARD_STATES = Object.freeze([
  'pending',
  'waiting_origin_idle',
  'published',
  'held',
  'suppressed',
  'skipped',
] as const)
export type BlockerCardState = (typeof BLOCKER_CARD_STATES)[number]

/** Accepted by the assistant, claimed from a session, or handed over from another workspace. */
export const ORIGIN_KINDS = Object.freeze(['mivo', 'claimed', 'space_handoff'] as const)
export type OriginKind = (typeof ORIGIN_KINDS)[number]

/** A change that only narrows the coverage, one that widens it or adds inputs ("expand"), or another one. */
export const REVISION_KINDS = Object.freeze(['initial', 'narrow', 'amend', 'expand'] as const)
export type RevisionKind = (typeof REVISION_KINDS)[number]

export const REVISION_SOURCES = Object.freeze([
  'mivo_turn',
  'room_takeover',
  'execution_session',
  'scope_narrowing',
] as const)
export type RevisionSource = (typeof REVISION_SOURCES)[number]

/** What a conversation is to a work. */
export const SESSION_BINDING_ROLES = Object.freeze(['origin', 'execution'] as const)
export type SessionBindingRole = (typeof SESSION_BINDING_ROLES)[number]

export const HANDOFF_DRAFT_STATES = Object.freeze([
  'awaiting_confirm',
  'confirmed',
  'declined',
  'expired',
] as const)
export type HandoffDraftState = (typeof HANDOFF_DRAFT_STATES)[number]

/** Why a running attempt is being stopped. */
export const STOP_REASONS = Object.freeze(['pause', 'revision'] as const)
export type StopReason = (typeof STOP_REASONS)[number]
