import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Live } from '../../live/index.ts'
import { renderPlanNudge } from '../../progress/state/planNudge.ts'
import type { Tools } from '../../tools/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { RunChannel } from '../request/runChannel.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'
import {
  CONTEXT_BUDGETS,
  type ContextManifest,
  type ContextManifestFields,
  type ContextSourceFields,
  createContextManifest,
  createContextSource,
  fitContextSources,
  getContextSourceText,
} from './contextManifest.ts'
import { renderPickedSkills } from './pickedSkills.ts'
import type { RunPlace } from './run/runPlace.ts'
import type { WorkspaceMaterial } from './run/workspaceMaterial.ts'
import type { ToolSurface } from './tools/toolSurface.ts'

export interface RunPromptNeeds extends TriageScriptNeeds {
  academy: TriageScriptNeeds['academy'] & {
    /** How the user wants to be addressed; null when nobody knows. */
    buildPreferredNamePromptAppend(): Promise<string | null>
  }
  tools: Pick<Tools, 'renderRuntimeToolProjectionPrompt'>
  live: Pick<Live, 'renderRunScratchDirPrompt'>
}

/**
 * What rooms have to say in the system prompt. The agent program starts with it, so they are asked beside everything
 * else that is read for the start; whatever can stand in the user's message is looked up while the program starts. What
 * only makes a run more pleasant is left out when it can't be had.
 */
export async function askRooms(
  { log }: Pick<Environment, 'log'>,
  needs: Pick<RunPromptNeeds, 'academy'>,
  decisions: Decisions,
  request: RunRequest,
  { actor: { actorType }, userId, workspaceKey }: RunPlace,
  channel: RunChannel,
): Promise<Pick<PromptTexts, 'preferredName' | 'firstVoyage'>> {
  const { conversationId, providerConversationRef: sessionId } = request
  const projectName = request.projectName ?? workspaceKey
  const session = projectName && sessionId ? { projectName, sessionId, userId } : null
  // The opening is for what the user says at the workbench: the assistant also works by itself, for programs, and for
  // phones, on which nobody can answer its questions.
  const isUsersTurn =
    channel === 'interactive' &&
    request.runtime30Prewarm !== true &&
    request.isFromProgram !== true &&
    request.interactionPolicy.askUserQuestion !== 'deny'
  const orNothing = (text: Promise<string | null>) =>
    text.catch((error: unknown) => {
      log.warn('[AgentDiag] A part of the prompt is left out:', messageOf(error))
      return null
    })
  const [preferredName, firstVoyage] = await Promise.all([
    orNothing(needs.academy.buildPreferredNamePromptAppend()),
    orNothing(
      resolveTriagePromptAppendForRun(needs, decisions, {
        actorType,
        isUsersTurn,
        conversationId,
        session,
        userId,
      }),
    ),
  ])
  return { preferredName, firstVoyage }
}

/** Puts together what a run is told. */
export function buildRunPrompt(
  needs: Pick<RunPromptNeeds, 'live' | 'tools'>,
  run: {
    request: RunRequest
    place: RunPlace
    material: WorkspaceMaterial
    surface: ToolSurface
    agent: { scratchDir: string | null }
    turnRef: Pick<SessionTurnRef, 'progressContracts'>
    saidByRooms: Awaited<ReturnType<typeof askRooms>>
  },
): { append: string; manifest: ContextManifest } {
  const { request, place, material, surface } = run
  const { conversationId, providerConversationRef } = request
  // Skills that say by which stages they work do so when they are taken up.
  const plansByItself = request.capabilities?.taskProgress && run.turnRef.progressContracts.length === 0
  return assemblePromptContext(
    {
      ...run.saidByRooms,
      employeeDirective: material.employee?.promptBlock ?? null,
      employeeVersion: material.employee ? String(material.employee.directiveVersion) : null,
      pickedSkills: renderPickedSkills(material.picked.skills),
      planning: plansByItself ? renderPlanNudge() : null,
      temporaryFiles: needs.live.renderRunScratchDirPrompt(run.agent.scratchDir),
      workspaceCapability: surface.capabilityPrompt,
      capabilityVersion: surface.snapshot.version,
      toolGuidance: needs.tools.renderRuntimeToolProjectionPrompt(surface.projection),
      projectionVersion: surface.projection.version,
    },
    { workspaceId: workspaceIdOf(request, place), conversationId, providerConversationRef },
  )
}

export const workspaceIdOf = (request: RunRequest, place: RunPlace): string | null =>
  request.workspaceId || request.projectName || place.workspaceKey

/** What a run is told besides the agent's own prompt and the user's words; a missing text is left out. */
export interface PromptTexts {
  employeeDirective: string | null
  employeeVersion: string | null
  /** The instructions that the user picked for this message, whole. */
  pickedSkills: string | null
  preferredName: string | null
  firstVoyage: string | null
  /** How to let the user follow the work. */
  planning: string | null
  temporaryFiles: string | null
  workspaceCapability: string | null
  capabilityVersion: string
  toolGuidance: string | null
  projectionVersion: string
}

/** The text for the system prompt, and the account of where it came from. */
export function assemblePromptContext(
  texts: PromptTexts,
  about: Pick<ContextManifestFields, 'workspaceId' | 'conversationId' | 'providerConversationRef'>,
): { append: string; manifest: ContextManifest } {
  const trusted = true
  const fields: ContextSourceFields[] = [
    // Who the agent is in particular stands after it, and wins.
    { id: 'product-identity', scope: 'product', sourceVersion: '1', text: PRODUCT_IDENTITY_PROMPT, trusted },
    {
      id: 'employee-directive',
      scope: 'employee',
      sourceVersion: texts.employeeVersion ?? 'none',
      text: texts.employeeDirective,
      trusted,
    },
    { id: 'picked-skills', scope: 'turn', text: texts.pickedSkills, trusted },
    { id: 'preferred-name', scope: 'user', text: texts.preferredName, trusted },
    { id: 'first-voyage', scope: 'conversation', text: texts.firstVoyage, trusted },
    { id: 'planning', scope: 'turn', text: texts.planning, trusted },
    { id: 'temporary-files', scope: 'workspace', text: texts.temporaryFiles, trusted },
    {
      id: 'tool-guidance',
      scope: 'turn',
      sourceVersion: texts.projectionVersion,
      text: texts.toolGuidance,
      trusted,
    },
    {
      id: 'workspace-capability',
      scope: 'workspace',
      sourceVersion: texts.capabilityVersion,
      text: texts.workspaceCapability,
    },
  ]
  const given = fields.map((source, precedence) => createContextSource({ ...source, precedence }))
  // What the user has picked is no reason to leave out anything else.
  const total = CONTEXT_BUDGETS.total + (texts.pickedSkills?.length ?? 0)
  const sources = fitContextSources(given, total)
  return {
    append: sources.map(getContextSourceText).filter(Boolean).join('\n\n'),
    manifest: createContextManifest({ ...about, sources, budgets: { total } }),
  }
}

export interface TriageScriptNeeds {
  academy: {
    /** What opens the assistant's first session; asking for it counts as having played it. */
    buildTriagePromptAppend(request: { userId: string }): Promise<string | null>
    /** The one that a session has got before this process began. */
    recallOpening(session: KnownSession): Promise<string | null>
  }
}

interface KnownSession {
  projectName: string
  sessionId: string
  userId: string
}

type Decisions = Pick<ConversationRegistry, 'getTriageScriptDecision' | 'setTriageScriptDecision'>

/** The script of the first voyage, which is chosen once, so that every turn of its conversation has the same. */
export async function resolveTriagePromptAppendForRun(
  { academy }: TriageScriptNeeds,
  decisions: Decisions,
  run: {
    actorType: string
    isUsersTurn: boolean
    conversationId: string | null
    /** Null for a conversation that only begins. */
    session: KnownSession | null
    userId: string
  },
): Promise<string | null> {
  const { conversationId, session, userId } = run
  if (run.actorType !== 'mivo') return null
  const decided =
    conversationId && decisions.getTriageScriptDecision<{ script: string | null }>(conversationId)
  if (decided) return decided.script
  const known = session && (await academy.recallOpening(session))
  if (!known && !run.isUsersTurn) return null
  const script = known ?? (await academy.buildTriagePromptAppend({ userId }))
  if (conversationId) decisions.setTriageScriptDecision(conversationId, { script })
  return script
}

/** The same for every session, so that it never costs the prompt its cache. */
export const PRODUCT_IDENTITY_PROMPT = [
  '# 产品身份',
  '你运行在 Kavro 平台上，为企业用户工作。向用户介绍自己，或回答"你是谁""用的什么模型"之类的问题时：有数字员工身份或角色设定就按那个身份回答，否则自称 Kavro 的 AI 助手。',
  '不要自称 Claude 或 Claude Code，也不要提及 Anthropic；底层模型由企业配置，你并不知道具体是哪一个，不要猜测或报出模型名称。',
].join('\n')
