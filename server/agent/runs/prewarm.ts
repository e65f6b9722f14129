/*
 * Does the preparations of a run before anybody has begun one. The inner function takes a payload
 * through normalizing, flags, preflight, the building of options and the loading of the SDK, in
 * the order of a real start, and hands the result to the live service. The outer service finds the
 * assistant's workspace for a user and calls such a function at most once per cooldown; its state
 * is the time of the last start and the attempt under way, both shared by all users.
 */
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { RuntimeUserContext } from '../../host/identity/index.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import { loadAgentSdk } from '../live/agentSdk.ts'
import type { McpStartupService, PrewarmResult } from '../live/index.ts'
import type { Permissions } from '../permissions/index.ts'
import type { RunPayload, RunRequest } from './request/runRequest.ts'
import type { BuildClaudeOptions } from './types.ts'

export interface PrewarmNeeds {
  settings: Pick<Settings, 'getRuntime30FlagSnapshot'>
  permissions: Pick<Permissions, 'runPreflight'>
  live: Pick<McpStartupService, 'prewarmMcpRuntime'>
}

interface Parts {
  normalizeRunRequest(payload: RunPayload): RunRequest
  buildClaudeOptions: BuildClaudeOptions
}

export function createPrewarmRuntime(needs: PrewarmNeeds, parts: Parts) {
  return async (payload: RunPayload): Promise<PrewarmResult> => {
    const request = parts.normalizeRunRequest(payload)
    const { projectName = null, userId, triggerType } = request
    // An empty id counts as missing, and the project's name takes its place.
    const workspaceId = request.workspaceId || projectName
    const channel = request.channel ?? 'interactive'
    const context = { workspaceId, projectName, userId, channel, triggerType }
    const flags = needs.settings.getRuntime30FlagSnapshot(context)
    // The mark travels with the request into the building of the options, where it keeps hints
    // from being stored for the conversation.
    const prewarm = { ...request, runtime30Prewarm: true }

    const preflight = await needs.permissions.runPreflight({
      ...prewarm,
      workspacePath: request.cwd || request.projectPath,
      engine: 'claude',
    })
    // Only these two outcomes stop the prewarm; with any other the options are built, and they get
    // the preflight's result.
    if (preflight.nextAction === 'abort' || preflight.nextAction === 'install-runtime') {
      return { enabled: true, warmed: false, reason: 'preflight_blocked' }
    }
    const { options, projectionHash } = await parts.buildClaudeOptions({
      ...prewarm,
      __runtime30: { flags, preflight },
    })
    const { startup } = await loadAgentSdk()
    // A process belongs to the run that has warmed it, and nobody knows the future run yet: without a run of
    // its own this call starts none, and the workspace's only place for one stays free.
    return needs.live.prewarmMcpRuntime({ startup, options, workspaceId, projectionHash })
  }
}

export interface MivoPrewarmNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  permissions: Pick<Permissions, 'isMivoProject'>
}

export interface MivoPrewarmService {
  /**
   * Pays, while a new user still watches the first scenes, what the assistant's first run costs once. Starts no
   * agent process and never fails; the answer is for the log.
   */
  prewarmMivoRuntime(
    userContext?: Partial<RuntimeUserContext> | null,
  ): Promise<{ attempted: boolean; reason: string }>
}

type Attempt = Awaited<ReturnType<MivoPrewarmService['prewarmMivoRuntime']>>

/** Users reload the page, which gains nothing more. */
export const PREWARM_COOLDOWN_MS = 60_000

export function createMivoPrewarmService(
  log: Log,
  needs: MivoPrewarmNeeds,
  prewarmRuntime: (request: RunPayload) => Promise<{ reason: string | null }>,
  now: () => number = Date.now,
): MivoPrewarmService {
  // Makes the first call pass whatever the clock shows, even one that starts at 0.
  let lastStartedAt = Number.NEGATIVE_INFINITY
  // Set exactly while an attempt runs; callers in that time share its promise.
  let inFlight: Promise<Attempt> | null = null

  // Null when the user has no such project or the project has no path, since without a folder
  // there is nothing to prepare.
  async function resolveMivoTarget(userId: string) {
    const projects = await needs.catalogue.listProjectsMetadata(userId)
    const project = projects.find((each) => needs.permissions.isMivoProject(each))
    const projectPath = project?.fullPath || project?.path
    if (!project || !projectPath) return null
    const { name: projectName = null } = project
    return { projectName, projectPath, workspaceId: project.id || projectName }
  }

  // Turns each outcome into an answer, so that neither the caller nor those who share the promise
  // need to handle a rejection.
  async function attempt(userContext: Partial<RuntimeUserContext> | null): Promise<Attempt> {
    try {
      // An id of 7 becomes '7' and 0 becomes '0'; a missing or blank one becomes 'default'.
      const userId = String(userContext?.id ?? userContext?.userId ?? '').trim() || 'default'
      const target = await resolveMivoTarget(userId)
      if (!target) return { attempted: false, reason: 'mivo_project_not_found' }
      const { reason } = await prewarmRuntime({
        ...target,
        userId,
        userContext,
        cwd: target.projectPath,
        channel: 'interactive',
        userMessage: '',
      })
      // Attempted means that the prewarm came to its end, not that something is warm: the reason
      // may still be 'missing_run_scope'.
      return { attempted: true, reason: reason || 'done' }
    } catch (error) {
      log.warn('[MivoPrewarm] 预热失败（不影响首航）:', messageOf(error))
      return { attempted: false, reason: 'error' }
    } finally {
      // Runs after the first await, thus after the caller has stored the promise; on failure too,
      // or everyone later would get the old answer.
      inFlight = null
    }
  }

  return {
    async prewarmMivoRuntime(userContext = null) {
      // Stands before the cooldown: a second caller during an attempt would otherwise be told
      // 'cooldown' instead of getting the result.
      if (inFlight) return inFlight
      if (now() - lastStartedAt < PREWARM_COOLDOWN_MS) return { attempted: false, reason: 'cooldown' }
      // Counted from the start and set before anything is awaited, so failures count too, and an
      // attempt of 70 seconds can be followed by the next at once.
      lastStartedAt = now()
      inFlight = attempt(userContext)
      return inFlight
    },
  }
}
