import { isRecord } from '../../../../contracts/isRecord.ts'
import type { TriggerFact } from '../../../records/artifacts/index.ts'
import type { ConfirmationContext } from '../../permissions/index.ts'
import type { ProgressRuntime, ProgressRuntimeOptions } from '../../progress/index.ts'
import type { RunRequest } from './runRequest.ts'

/** What a turn has made for its user to look at. */
export interface ArtifactRunLedger {
  /** The types of the artifacts. */
  created: string[]
  /** The files of the workspace that they show. */
  files: string[]
}

/** The skills that have really run in a turn, and how far. */
export interface SkillEngagementLedger {
  engaged: string[]
  stageReached: string[]
}

/** The calls of a turn that were refused. */
export interface RunPermissionLedger {
  denied: number
  /** Each name once, up to a limit. */
  deniedTools: string[]
  /** Those that somebody might have allowed, had anybody been there. */
  unanswered?: number
}

/** What belongs to one turn. */
export interface TurnValues {
  /** Hooks read the turn's pictures, workspace and ids from it. */
  request: RunRequest | null
  conversationId: string | null
  /** Written once the agent reports it; a new conversation begins without. */
  providerConversationRef: string | null
  confirmationContext: ConfirmationContext | null
  projectName: string | null
  artifactTriggerFacts: readonly TriggerFact[]
  artifactRunLedger: ArtifactRunLedger | null
  runPermissionLedger: RunPermissionLedger | null
  progressRuntime: ProgressRuntime | null
  progressContracts: NonNullable<ProgressRuntimeOptions['contracts']>
  invokedSkills: readonly string[]
  skillEngagementLedger: SkillEngagementLedger | null
  /** Those of the turn's skills that promise a delivery or an artifact. */
  deliveryContractSkillNames: readonly string[]
  /** Artifacts whose own result opened this turn: they are there already. */
  returnedArtifactTypes: readonly string[]
  /** Waited for before any tool runs: from then on the turn may leave something behind. */
  beforeFirstTool: ((sessionId: string) => Promise<void>) | null
  /** Tool calls that started work in the background, until its end has been reported. */
  backgroundLaunches: Set<string> | null
}

/**
 * What hooks and tool servers know of the turn that runs now. They are made once for an agent process that
 * may serve many turns, so they keep this record and read it at every use, and each turn writes its values
 * into it before it begins. Nothing is ever reset: between turns a value of the last one does no harm, while
 * a missing one would fail a tool call.
 */
export interface SessionTurnRef extends TurnValues {
  /** The runtime tool server holds this very object. */
  readonly runtimeGatewayContext: Record<string, unknown>
}

export type TurnRefUpdate = Partial<TurnValues> & { runtimeGatewayContext?: Record<string, unknown> }

const initialValues = (): TurnValues => ({
  request: null,
  conversationId: null,
  providerConversationRef: null,
  confirmationContext: null,
  projectName: null,
  artifactTriggerFacts: [],
  artifactRunLedger: null,
  runPermissionLedger: null,
  progressRuntime: null,
  progressContracts: [],
  invokedSkills: [],
  skillEngagementLedger: null,
  deliveryContractSkillNames: [],
  returnedArtifactTypes: [],
  beforeFirstTool: null,
  backgroundLaunches: null,
})

export const TURN_SCOPED_KEYS = Object.freeze(Object.keys(initialValues()) as (keyof TurnValues)[])

export function createSessionTurnRef(initial: TurnRefUpdate = {}): SessionTurnRef {
  const { runtimeGatewayContext } = initial
  const ref = {
    ...initialValues(),
    runtimeGatewayContext: isRecord(runtimeGatewayContext) ? runtimeGatewayContext : {},
  }
  return applyTurnRefUpdate(ref, initial)
}

/** A whole reference replaces every value, a few fields only those; what is left out stays. */
export function applyTurnRefUpdate(ref: SessionTurnRef, next: TurnRefUpdate): SessionTurnRef {
  if (!isRecord(ref) || !isRecord(next)) return ref
  const given = TURN_SCOPED_KEYS.filter((key) => next[key] !== undefined)
  Object.assign(ref, Object.fromEntries(given.map((key) => [key, next[key]])))

  const { runtimeGatewayContext: held } = ref
  const { runtimeGatewayContext: context } = next
  if (isRecord(context) && context !== held) {
    for (const key of Object.keys(held)) delete held[key]
    Object.assign(held, context)
  }
  return ref
}
