import type { ProgressContract } from '../skills/progressContract.ts'
import type { TypicalDuration } from '../telemetry/index.ts'
import {
  type DecisionWait,
  PROGRESS_VERSION,
  type ProgressCapabilities,
  type ProgressEvent,
  type ToolActivity,
  type WaitResult,
} from './progressEvent.ts'

/** Something that was seen to happen, by which a step can be believed. */
export interface Evidence {
  kind: 'file' | 'tool' | 'script' | 'artifact'
  ref: string
  activity: boolean
  eventSeq: number
  /** What it speaks of has changed since. */
  stale: boolean
  /** Of a file: its size and time when it was written. */
  fileVersion?: string | null
  artifactType?: string | null
}

/** A failure that nothing has made good yet; "blocked" once somebody claims to be done all the same. */
export interface ProgressIssue {
  kind: 'blocked' | 'recoverable'
  toolUseId: string
  /** Which later success makes it good. */
  work: string | null
  line: string
  error: string
}

export type StepState = 'pending' | 'in_progress' | 'completed'

/** Why a completed step may be believed, from least to most. */
export const VERIFIED_TIERS = ['none', 'activity', 'contract', 'accepted'] as const

export interface StepCompletion {
  claimed: boolean
  verified: (typeof VERIFIED_TIERS)[number]
  evidence: Evidence[]
}

export interface Step {
  id: string
  taskId: string
  title: string
  activeForm: string | null
  source: 'plan' | 'todo' | 'skill'
  skillInstanceId: string | null
  stageId: string | null
  parentId: string | null
  order: number
  runIds: string[]
  state: StepState
  removed: boolean
  /** Came over from the agent's earlier list. */
  migrated: boolean
  blockedBy: string[]
  issue: ProgressIssue | null
  completion: StepCompletion
  /** Of the times before it was taken up again. */
  evidenceHistory: Evidence[]
  revision: number
  evidenceAfterSeq: number
}

export interface Plan {
  planId: string
  status: 'active' | 'dormant' | 'archived'
  source: 'plan' | 'todo' | 'skill'
  createdRunId: string
  lastRunId: string
  steps: Step[]
  skillInstances: string[]
  currentStepId: string | null
}

/** One use of a skill that says by which stages its work goes. */
export interface SkillInstance {
  id: string
  skillName: string
  runId: string
  /** The step that was under way when the skill was taken up. */
  parentStepId: string | null
  contract: ProgressContract
}

export interface ToolBinding extends ToolActivity {
  parentToolUseId: string | null
  stepId: string | null
  stepTitle: string | null
  runId: string
}

interface MessageIdentity {
  runId: string
  stepId: string | null
  stepTitle: string | null
}

export interface Decision extends DecisionWait, Partial<Omit<WaitResult, 'resolution'>> {
  /** Other tool calls that the same answer settles. */
  aliases: string[]
  /** Those that no longer wait for it, with the time. */
  inactiveAliases: Record<string, number>
  /** Absent while the deadline runs from the beginning. */
  clock?: 'held' | 'running'
  resolution: WaitResult['resolution'] | null
  resolvedAt: number | null
}

export interface Wait {
  id: string
  line: string
  since: number
  /** Whether a decision of the same id stands behind it. */
  owned: boolean
}

interface Block {
  id: string
  line: string
  source: string | null
  toolUseId: string | null
  stepId: string | null
}

export interface Change {
  seq: number
  runId: string
  at: number
  op: string
  [field: string]: unknown
}

/** Work outside every step. */
export interface LooseFact {
  kind: Evidence['kind']
  ref: string
  toolUseId: string | null
  line: string | null
  activity: boolean
  at: number
}

interface RuntimeFacts {
  started?: boolean
  line?: string | null
  typical?: TypicalDuration
  issue?: unknown
  updatedAt?: number
  /** When the model last said that it is done. */
  stoppedAt?: number
  unattributed?: LooseFact[]
  delegated?: LooseFact[]
}

interface RunPromise {
  reach: string
  copy: string
  desktop: boolean
  at: number
}

/** Where the turns of one conversation stand; made from their events alone. */
export interface ProgressState {
  version: typeof PROGRESS_VERSION
  conversationId: string
  seq: number
  runId: string | null
  runSeqs: Record<string, number>
  plans: Record<string, Plan>
  planCounter: number
  currentPlanId: string | null
  skillInstances: Record<string, SkillInstance>
  skillCounters: Record<string, number>
  bindings: Record<string, ToolBinding>
  messages: Record<string, { uuid: string; identities: MessageIdentity[] }>
  changes: Change[]
  decisions: Record<string, Decision>
  capabilities: ProgressCapabilities | null
  waits: Wait[]
  blocks: Block[]
  runtime: RuntimeFacts
  startedAt: number | null
  endedAt: number | null
  outcome: string | null
  promise: RunPromise | null
  trigger?: string | null
  deliveryRunId?: string
}

export function createProgressState(conversationId: string): ProgressState {
  return {
    version: PROGRESS_VERSION,
    conversationId,
    seq: 0,
    runId: null,
    runSeqs: {},
    plans: {},
    planCounter: 0,
    currentPlanId: null,
    skillInstances: {},
    skillCounters: {},
    bindings: {},
    messages: {},
    changes: [],
    decisions: {},
    capabilities: null,
    waits: [],
    blocks: [],
    runtime: {},
    startedAt: null,
    endedAt: null,
    outcome: null,
    promise: null,
  }
}

/** The entry of that name, never what every object inherits: many of these names come from outside. */
export function entryOf<Value>(entries: Record<string, Value>, name: string | null | undefined) {
  return name != null && Object.hasOwn(entries, name) ? entries[name] : undefined
}

const CHANGE_HISTORY_LIMIT = 100

export function logChange(
  state: ProgressState,
  { runId, at }: ProgressEvent,
  op: string,
  fields: Record<string, unknown> = {},
): void {
  state.changes.push({ seq: state.seq, runId, at, op, ...fields })
  if (state.changes.length > CHANGE_HISTORY_LIMIT) state.changes.shift()
}
