/*
 * Looks up the assistant's project for a user and asks the runs to prepare for it. One attempt at
 * a time serves all callers, whoever they are, and a new one may start only a minute after the
 * last start. A call first joins a running attempt, then meets the cooldown, and only then starts
 * its own. Whatever goes wrong within an attempt becomes an answer with a reason.
 */
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { RuntimeUserContext } from '../../../host/identity/runtimeUserContext.ts'
import type { KnownProject } from '../../permissions/actors/actorScope.ts'
import type { RunPayload } from '../../runs/request/runRequest.ts'

export interface MivoPrewarmNeeds {
  catalogue: { listProjectsMetadata(userId: string): Promise<readonly KnownProject[]> }
  permissions: { isMivoProject(project: KnownProject): boolean }
  runs: { prewarmRuntime(request: RunPayload): Promise<{ reason: string | null }> }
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
  now: () => number = Date.now,
): MivoPrewarmService {
  // Lets the first call through whatever the clock says, because the difference is then infinite.
  let lastStartedAt = Number.NEGATIVE_INFINITY
  let inFlight: Promise<Attempt> | null = null

  // Takes the first project that qualifies. Null when there is none or when it has neither path;
  // an empty `fullPath` falls back to `path`.
  async function resolveMivoTarget(userId: string) {
    const projects = await needs.catalogue.listProjectsMetadata(userId)
    const project = projects.find((each) => needs.permissions.isMivoProject(each))
    const projectPath = project?.fullPath || project?.path
    if (!project || !projectPath) return null
    const { name: projectName = null } = project
    return { projectName, projectPath, workspaceId: project.id || projectName }
  }

  async function attempt(userContext: Partial<RuntimeUserContext> | null): Promise<Attempt> {
    try {
      // The id 7 becomes "7" and 0 stays "0"; a missing or blank id becomes "default".
      const userId = String(userContext?.id ?? userContext?.userId ?? '').trim() || 'default'
      const target = await resolveMivoTarget(userId)
      if (!target) return { attempted: false, reason: 'mivo_project_not_found' }
      const { reason } = await needs.runs.prewarmRuntime({
        ...{ ...target, userId, userContext },
        cwd: target.projectPath,
        channel: 'interactive',
        userMessage: '',
      })
      return { attempted: true, reason: reason || 'done' }
    } catch (error) {
      log.warn('[MivoPrewarm] 预热失败（不影响首航）:', messageOf(error))
      return { attempted: false, reason: 'error' }
    } finally {
      // Runs after failures too, or later callers would get the old answer for good. The awaited
      // search above gives the caller time to store the promise before it is cleared here.
      inFlight = null
    }
  }

  return {
    async prewarmMivoRuntime(userContext = null) {
      // Comes before the cooldown, which would otherwise turn away those who ask while the attempt
      // runs. Nothing is awaited from here to the assignment of `inFlight`, so two calls can't
      // both start one.
      if (inFlight) return inFlight
      if (now() - lastStartedAt < PREWARM_COOLDOWN_MS) return { attempted: false, reason: 'cooldown' }
      // Counts from the start, so a failed attempt also holds back the next one.
      lastStartedAt = now()
      inFlight = attempt(userContext)
      return inFlight
    },
  }
}
