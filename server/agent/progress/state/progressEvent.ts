import type { DecisionKind } from '../../../../contracts/decisions/decisionTimeouts.ts'
import type { ProgressContract } from '../skills/progressContract.ts'
import type { TypicalDuration } from '../telemetry/index.ts'

/** Stored with every event; another version is never read as this one. */
export const PROGRESS_VERSION = 'task-progress.v1'

/** What the page of a turn asked for. */
export interface ProgressCapabilities {
  streamText?: boolean
  decisionProjection?: boolean
  taskProgress?: boolean
}

export type DecisionResolution = 'answered' | 'timeout' | 'aborted' | 'orphaned' | 'run-ended'

/** Whose decision it is, and which server process waits for it. */
export interface DecisionOwner {
  userId: string
  workspaceId: string | null
  conversationId: string
  runId: string
  executor: string
}

/** What the card is drawn from. */
export interface DecisionRequest {
  protocol: string
  schemaVersion: number
  toolName?: string | null
  input: unknown
  /** The whole request is stored apart, under this name. */
  requestRef?: string
  truncated?: boolean
}

interface DecisionTimeoutPolicy {
  kind: DecisionKind
  ms: number
  onTimeout: 'deny' | 'decline' | 'cancel'
}

/** A wait that its user can end from the page, and that has its own deadline. */
export interface DecisionWait {
  id: string
  kind: DecisionKind
  toolUseId: string
  request: DecisionRequest
  line: string
  owner: DecisionOwner
  stepId: string | null
  since: number
  deadlineAt: number
  timeoutPolicy: DecisionTimeoutPolicy
}

/** A wait that nobody can answer from elsewhere. */
interface PlainWait {
  id: string
  line: string
  owner?: null
}

/** How a wait ended; all of it is kept with the decision. */
export interface WaitResult {
  resolution: DecisionResolution
  source?: string | null
  /** What was decided about a permission. */
  decision?: string | null
  answerFingerprint?: string | null
  answerSummary?: unknown
}

export interface ToolActivity {
  toolName: string
  line: string
  category: string
  objectKind: string | null
  object: string
}

/** The fields of the agent's task tools that count here. */
export interface TaskInput {
  subject?: unknown
  content?: unknown
  activeForm?: unknown
  status?: unknown
  addBlocks?: unknown
  addBlockedBy?: unknown
}

interface Fact {
  toolUseId: string | null
  ref: string
  /** Whether it counts as work done, and not only as a look around. */
  activity: boolean
}

export interface ProgressEventData {
  'run.start': {
    trigger?: string | null
    /** The run under which the turn's files are delivered. */
    deliveryRunId?: string | null
    capabilities?: ProgressCapabilities | null
  }
  'run.promise': { reach: string; copy: string; desktop: boolean }
  'run.end': { outcome: string; settled?: { id: string; resolution: DecisionResolution }[] }
  'wait.begin': DecisionWait | PlainWait
  'wait.end': { id: string } & WaitResult
  'wait.alias.add': { id: string; toolUseId: string }
  'wait.alias.remove': { id: string; toolUseId: string }
  'wait.deadline': { id: string; deadlineAt: number; clock: 'held' | 'running'; reason: string }
  'block.begin': {
    id: string
    line: string
    source?: string
    toolUseId?: string | null
    stepId?: string | null
  }
  'block.end': { id: string }
  runtime: { started?: boolean; line?: string | null; typical?: TypicalDuration; issue?: unknown }
  'tool.bind': ToolActivity & { toolUseId: string; parentToolUseId: string | null }
  /** The agent has written a message of so many parts. */
  'message.bind': { uuid: string; parts: number }
  'fact.tool': Fact
  'fact.file': Fact & { fileVersion: string | null; deleted?: boolean }
  'fact.script': Fact & { exitCode: number }
  'fact.artifact': Fact & { artifactType: string | null }
  'fact.fail': { toolUseId: string; line: string; error: string }
  'fact.invalidate': { kind: string; ref: string }
  'plan.step.add': { taskId: string; input: TaskInput }
  'plan.step.update': { taskId: string; input: TaskInput }
  'plan.todo': { todos: readonly TaskInput[] }
  'skill.engaged': { skillName: string; contract: ProgressContract }
  'stop.checkpoint': Record<string, never>
  'step.accept': { stepId: string; userId: string }
}

export type ProgressEventType = keyof ProgressEventData

export interface ProgressEvent<Type extends ProgressEventType = ProgressEventType> {
  version: typeof PROGRESS_VERSION
  type: Type
  runId: string
  /** Counts the events of the run. */
  seq: number
  at: number
  data: ProgressEventData[Type]
  /** The stage of a skill that brought the event about. */
  skillInstanceId?: string
  stageId?: string
}
