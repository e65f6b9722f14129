/*
 * Gathers into one session turn reference what a run already knows about its request, place,
 * skills and artifacts, and starts the turn's ledgers empty. Two private helpers work out the
 * parts that need a decision: the identity under which a confirmation is made, and the artifact
 * types that the projection's intent suppressed. The ledgers and the launch set are created anew
 * on each call, so turns don't share entries through them.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { ConfirmationContext } from '../../../permissions/confirmation/confirmationContext.ts'
import type { RuntimeToolProjection } from '../../../tools/projection/runtimeToolProjection.ts'
import type { RunChannel } from '../../request/channels/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import {
  createSessionTurnRef,
  type SessionTurnRef,
  type TurnValues,
} from '../../request/session/sessionTurnRef.ts'
import type { InteractionSettings, SkillDeliveryContract } from '../../types.ts'
import type { RunPlace } from './runPlace.ts'

/** What hooks and tool servers read of this turn. The turn adds its progress, and its session once it has one. */
export function createTurnRecord(run: {
  request: RunRequest
  place: RunPlace
  channel: RunChannel
  interactionSettings: InteractionSettings
  projection: RuntimeToolProjection
  artifactTriggerFacts: TurnValues['artifactTriggerFacts']
  progressContracts: TurnValues['progressContracts']
  deliveryContracts: readonly SkillDeliveryContract[]
  pickedSkills: readonly { name: string }[]
}): SessionTurnRef {
  const { request, place, projection } = run
  // Two delivery contracts of the same skill give one name here, while the invoked skills keep
  // their order and any duplicates.
  return createSessionTurnRef({
    request,
    conversationId: request.conversationId,
    providerConversationRef: request.providerConversationRef,
    confirmationContext: confirmationContextOf(run),
    projectName: request.projectName ?? place.workspaceKey,
    artifactTriggerFacts: run.artifactTriggerFacts,
    artifactRunLedger: { created: [] },
    runPermissionLedger: { denied: 0, deniedTools: [] },
    progressContracts: run.progressContracts,
    invokedSkills: run.pickedSkills.map(({ name }) => name),
    skillEngagementLedger: { engaged: [], stageReached: [] },
    deliveryContractSkillNames: [...new Set(run.deliveryContracts.map(({ skillName }) => skillName))],
    returnedArtifactTypes: returnedArtifactTypesOf(projection),
    backgroundLaunches: new Set(),
  })
}

/** Null until the conversation and the run have their ids; nothing can be confirmed before. */
function confirmationContextOf({
  request,
  place,
  channel,
  interactionSettings,
}: Parameters<typeof createTurnRecord>[0]): ConfirmationContext | null {
  const { conversationId } = request
  // The preflight's id wins over the request's own, and the client's id comes last. Only null or
  // undefined passes on to the next: an empty `runId` stops the chain, and the check below then
  // returns null.
  const runId = request.__runtime30?.preflight?.runId ?? request.runId ?? request.clientRequestId
  if (!conversationId || !runId) return null
  // A routine or email run is never interactive, whatever its settings say; an interactive one
  // stops being so when questions are denied.
  return {
    userId: place.userId,
    conversationId,
    runId,
    workspaceId: request.projectName ?? place.workspaceKey,
    interactive: channel === 'interactive' && interactionSettings.askUserQuestion !== 'deny',
    actorType: place.actor.actorType,
    scopeType: place.actor.scopeType,
  }
}

/** The user has used these artifacts, and their result opens this turn: they need not be made again. */
function returnedArtifactTypesOf({ artifact }: RuntimeToolProjection): string[] {
  const intent = isRecord(artifact) && isRecord(artifact.intent) ? artifact.intent : {}
  const suppressed = Array.isArray(intent.suppressed) ? intent.suppressed : []
  // Entries without a string type are dropped: `[{ artifactType: 'report' }, { artifactType: 3 }]`
  // gives `['report']`. Without an intent the list is empty.
  return suppressed.flatMap(({ artifactType }) => (typeof artifactType === 'string' ? [artifactType] : []))
}
