/*
 * Works out the tool surface of one run from the request, the stored hints, the workspace and the
 * answers of a judge. The stored hints come first because both the intents and the projection are
 * built from them; the judge then works while the workspace snapshot is made. The projection is
 * built from that snapshot, may be rebuilt after the blocking part of the judgement, and only then
 * yields the hints to be kept. The remaining answers go into the projection's artifact alone, just
 * before it is logged and returned.
 */
import { isProactiveSourceTurn } from '../../../../../contracts/conversation/injectedPromptContext.ts'
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { Variables } from '../../../../base/processes/processes.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type {
  CapabilitySnapshot,
  ConnectorActivation,
  RunRequest as IntentRun,
  Intents,
  RuntimeHint,
} from '../../../intents/index.ts'
import type {
  InvokedSkill,
  RuntimeToolProjection,
  Tools,
  WordsFrom,
  WorkspaceCapabilitySnapshot,
} from '../../../tools/index.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { EmployeeContext } from '../../types.ts'
import type { RunPlace } from '../run/runPlace.ts'

type Hints = Record<string, unknown>

export interface ToolSurfaceNeeds {
  sessions: Pick<Sessions, 'getSessionContext'>
  intents: Pick<
    Intents,
    'applyBlockingJudgement' | 'collectJudgeQuestions' | 'resolveIntents' | 'startIntentJudgement'
  >
  tools: Pick<
    Tools,
    | 'buildWorkspaceCapabilityContext'
    | 'createRuntimeToolProjection'
    | 'extractIntentRatchetHints'
    | 'logRuntimeToolProjection'
    | 'mergeJudgedArtifactUserIntent'
  >
}

/** Keeps for the conversation's next runs what this one has turned out to need. Never fails. */
export type PersistRuntimeHints = (hints: {
  conversationId: string | null
  runtimeHints: Record<string, RuntimeHint> | null
  source: string
  toolName: string | null
  projectName: string | null
  workspacePath: string | null
}) => Promise<unknown>

/**
 * What the later steps share: the lists of allowed tools are made from this same projection and
 * snapshot.
 */
export interface ToolSurface {
  projection: RuntimeToolProjection
  snapshot: WorkspaceCapabilitySnapshot
  capabilityPrompt: string
  /**
   * The hints as they were read at the start; those that this run adds are stored but not merged
   * in here.
   */
  runtimeHints: Hints
}

/** Finds out what the run is about, and with that which tools it gets. */
export async function resolveToolSurface(
  needs: ToolSurfaceNeeds,
  persistRuntimeHints: PersistRuntimeHints,
  run: {
    request: RunRequest
    place: RunPlace
    agent: { env: Variables }
    material: {
      employee: EmployeeContext | null
      picked: { skills: readonly InvokedSkill[] }
      connectorActivation: ConnectorActivation
    }
  },
): Promise<ToolSurface> {
  const { request, place, agent } = run
  const { employee, picked, connectorActivation } = run.material
  const { conversationId, providerConversationRef, projectName = null, userMessage } = request
  const { actorType } = place.actor
  // The provider's id goes before our own, both for the workspace context and for the hints that
  // are stored below.
  const sessionId = providerConversationRef ?? conversationId
  // Has to be finished before the intents are resolved, since they take the hints as input.
  const runtimeHints = await readRuntimeHints(needs, request)
  const intentRun: IntentRun = { ...request, actorType, runtimeHints, connectorActivation }

  // Where the assistant begins by itself, there are no words of a user about which anybody could be asked.
  const questions = isProactiveSourceTurn(userMessage)
    ? []
    : needs.intents.collectJudgeQuestions(needs.intents.resolveIntents(intentRun), { actorType })
  // The judge is a model; it answers while the workspace is looked through.
  const judgement = needs.intents.startIntentJudgement({
    questions,
    userMessage,
    conversationId,
    envOverride: agent.env,
  })
  // Awaited before any projection is made, because each one, rebuilt or not, takes this snapshot.
  const { snapshot, prompt } = await needs.tools.buildWorkspaceCapabilityContext({
    workspacePath: place.workingDir,
    userId: place.userId,
    sessionId,
    projectName,
    actorType,
    employee,
    invokedSkills: picked.skills,
    connectorActivation,
  })

  // Only the hints vary between two calls. They stand after the spread, since intentRun carries
  // the stored hints too and would otherwise override those of a rebuild.
  const project = (hints: Hints) =>
    needs.tools.createRuntimeToolProjection({
      ...intentRun,
      workspaceCapabilitySnapshot: snapshot as CapabilitySnapshot,
      runtimeHints: hints,
    })
  // Gets the first projection together with the means to make another with different hints. From
  // here on only the projection that comes back counts.
  const { projection } = await needs.intents.applyBlockingJudgement({
    projection: project(runtimeHints),
    judgement,
    runtimeHints,
    rebuild: project,
  })
  // Taken from the projection after the judgement, so that a need which the judge has brought to
  // light is kept as well.
  const ratchetHints = needs.tools.extractIntentRatchetHints(projection, runtimeHints, wordsOf(request))
  const workspacePath = place.workingDir
  // A prewarm is no turn of the conversation, so it must leave no hints behind for the runs that
  // follow.
  if (ratchetHints && !request.runtime30Prewarm) {
    await persistRuntimeHints({
      conversationId: sessionId,
      runtimeHints: ratchetHints,
      source: 'intent_ratchet',
      toolName: null,
      projectName,
      workspacePath,
    })
  }

  // Waits for the answers that did not have to block. They come too late to change the hints or to
  // rebuild the projection.
  const verdict = { questions: judgement.questions, decisions: await judgement.all() }
  // Without an artifact in the projection the verdict has nowhere to go and is dropped.
  if (isRecord(projection.artifact)) {
    const userIntentMatches = needs.tools.mergeJudgedArtifactUserIntent(projection, verdict)
    projection.artifact = { ...projection.artifact, userIntentMatches }
  }
  // Comes after the merge, so that the log shows the projection as the run gets it.
  needs.tools.logRuntimeToolProjection(projection, { conversationId, projectName, workspacePath })
  return { projection, snapshot, capabilityPrompt: prompt, runtimeHints }
}

/** Whose words a run follows. */
export const wordsOf = ({ untrustedChannel = null, externalChannel = null }: RunRequest): WordsFrom => ({
  untrustedChannel,
  externalChannel,
})

/** A conversation's first turn had no other id than our own. */
async function readRuntimeHints(
  { sessions }: ToolSurfaceNeeds,
  { conversationId, providerConversationRef }: RunRequest,
): Promise<Hints> {
  // The set keeps a conversation whose two ids are equal from being read twice.
  const ids = [...new Set([conversationId, providerConversationRef])]
  const contexts = await Promise.all(ids.map((id) => sessions.getSessionContext(id)))
  // Contexts without hints add nothing. On the same key the provider's id wins, as it comes
  // second: {a: 1, b: 1} and {b: 2} give {a: 1, b: 2}. A hint is replaced whole, not merged with
  // the older one.
  return Object.assign({}, ...contexts.map((context) => context?.runtimeHints))
}
