/*
 * Gathers the texts for a run's system prompt and hands them to assemblePromptContext, which
 * orders them and accounts for their sources. Two texts come from the academy and are awaited side
 * by side; the others are rendered from the request, the workspace material and the tool surface
 * once both have settled.
 */
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { renderPlanNudge } from '../../../progress/state/planNudge.ts'
import type { RuntimeToolProjection } from '../../../tools/projection/runtimeToolProjection.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { SessionTurnRef } from '../../request/session/sessionTurnRef.ts'
import type { ContextManifest } from '../context/contextManifest.ts'
import type { RunPlace } from '../run/runPlace.ts'
import type { WorkspaceMaterial } from '../run/workspaceMaterial.ts'
import type { ToolSurface } from '../tools/toolSurface.ts'
import { renderPickedSkills } from './pickedSkills.ts'
import { assemblePromptContext } from './promptContext.ts'
import { resolveTriagePromptAppendForRun, type TriageScriptNeeds } from './triageScript.ts'

export interface RunPromptNeeds extends TriageScriptNeeds {
  academy: TriageScriptNeeds['academy'] & {
    /** How the user wants to be addressed; null when nobody knows. */
    buildPreferredNamePromptAppend(): Promise<string | null>
  }
  tools: { renderRuntimeToolProjectionPrompt(projection: RuntimeToolProjection): string }
  live: { renderRunScratchDirPrompt(folder: string | null): string | null }
}

/** Collects what a run is told. What only makes a run more pleasant is left out when it can't be had. */
export async function buildRunPrompt(
  { log }: Pick<Environment, 'log'>,
  needs: RunPromptNeeds,
  decisions: Parameters<typeof resolveTriagePromptAppendForRun>[1],
  run: {
    request: RunRequest
    place: RunPlace
    material: WorkspaceMaterial
    surface: ToolSurface
    agent: { scratchDir: string | null }
    /**
     * An empty list lets the planning text in, provided the request has taskProgress; a single
     * contract keeps it out.
     */
    turnRef: Pick<SessionTurnRef, 'progressContracts'>
  },
): Promise<{ append: string; manifest: ContextManifest }> {
  const { request, place, material, surface } = run
  const { actorType } = place.actor
  const { conversationId, providerConversationRef } = request
  // Catches each rejection before Promise.all sees it, so one failed text becomes null and the
  // other is still used. The texts rendered further down have no such net: an error there rejects
  // the whole call.
  const orNothing = (text: Promise<string | null>) =>
    text.catch((error: unknown) => {
      log.warn('[AgentDiag] A part of the prompt is left out:', messageOf(error))
      return null
    })
  // Skills that say by which stages they work do so when they are taken up.
  const plansByItself = request.capabilities?.taskProgress && run.turnRef.progressContracts.length === 0
  // Asking for the opening counts as having played it, so a prewarm must not ask. It gets null and
  // records no decision, which leaves the opening to the first real turn.
  const prewarm = request.runtime30Prewarm === true
  // When the opening fails, nothing is recorded for the conversation, and its next turn asks
  // again. A recorded null, by contrast, stays.
  const [preferredName, firstVoyage] = await Promise.all([
    orNothing(needs.academy.buildPreferredNamePromptAppend()),
    orNothing(
      resolveTriagePromptAppendForRun(needs, decisions, {
        actorType,
        prewarm,
        conversationId,
        userId: place.userId,
      }),
    ),
  ])
  return assemblePromptContext(
    {
      employeeDirective: material.employee?.promptBlock ?? null,
      employeeVersion: material.employee ? String(material.employee.directiveVersion) : null,
      pickedSkills: renderPickedSkills(material.picked.skills),
      preferredName,
      firstVoyage,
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

/**
 * Empty strings fall through as null does: a workspaceId of '' with the projectName 'demo' gives
 * 'demo'. The key of the place comes last and is returned as it is.
 */
export const workspaceIdOf = (request: RunRequest, place: RunPlace): string | null =>
  request.workspaceId || request.projectName || place.workspaceKey
