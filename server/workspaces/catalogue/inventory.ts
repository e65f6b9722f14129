/*
 * Tells the desktop shell how much lies in the current data folder. The route answers 404 unless
 * the server runs under the shell and the request comes from this machine. Then it gathers
 * workspaces and sessions over all users, counts the routines of the workspaces found, and adds
 * the suppressed memories, the active provider's label and whether an account database exists. A
 * workspace list, a session summary, routines or settings that can't be read lower a number or
 * leave a label empty instead of failing the whole answer.
 */
import { join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isFromThisMachine } from '../../base/http/fromThisMachine.ts'
import { isUnderDesktopShell } from '../../base/installation/desktopShell.ts'
import { isMultiUserMode } from '../../base/installation/multiUserMode.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Sessions } from '../sessions/index.ts'
import type { Workspace } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

/** What stays behind in the current data folder when the user moves to another one. */
export interface WorkspaceInventory {
  rootPath: string
  /**
   * A workspace that several users see counts once.
   */
  workspaceCount: number
  sessionCount: number
  routineCount: number
  enabledRoutineCount: number
  /** Memories that the user marked as wrong; null when they can't be counted. */
  suppressedMemoryCount: number | null
  /**
   * Empty when no provider matches the active id, when it has no label, or when the settings can't
   * be read.
   */
  activeProviderLabel: string
  hasAccountDb: boolean
}

export interface InventoryNeeds {
  routines: { listRoutines(workspacePath: string): Promise<{ tasks: { enabled?: unknown }[] }> }
  settings: Pick<Settings, 'loadGlobalSettings'>
  memory: { getMemoryGovernanceDbPath(): string; listSuppressions(): unknown[] }
  sessions: Pick<Sessions, 'getSessionsSummary' | 'listSessionUsers'>
}

type Parts = Pick<WorkspaceList, 'collectListedProjects'>

/** For the desktop shell, which says it before it changes the data folder and has no session. */
export function createInventoryRoute(
  env: Environment,
  needs: InventoryNeeds,
  parts: Parts,
): FastifyPluginAsync {
  const takeInventory = createInventory(env, needs, parts)
  return async (app) => {
    app.get('/api/desktop/workspace-inventory', async (request, reply) => {
      if (!isUnderDesktopShell(env.variables) || !isFromThisMachine(request)) {
        return reply.code(404).send({ error: 'Not found' })
      }
      return takeInventory()
    })
  }
}

/** Counts what everybody has here, without creating or changing any file. */
function createInventory(
  env: Environment,
  needs: InventoryNeeds,
  { collectListedProjects }: Parts,
): () => Promise<WorkspaceInventory> {
  /** The list says nothing of the sessions of a workspace that lies deeper than the others. */
  const countSessions = async ({ name, sessionMeta }: Workspace, userId: string | undefined) =>
    sessionMeta?.total ?? (await needs.sessions.getSessionsSummary(name, 1, 0, userId)).total

  // Without a `userId` it counts what is listed for no particular user. A list that fails counts
  // as empty, and a summary that fails as 0 for that workspace alone.
  async function countFor(userId?: string): Promise<{ projects: Workspace[]; sessions: number }> {
    const options = { withSessions: true, sideEffects: false }
    const projects = await collectListedProjects(userId, options).catch(() => [])
    let sessions = 0
    for (const project of projects) sessions += await countSessions(project, userId).catch(() => 0)
    return { projects, sessions }
  }

  async function countListed(): Promise<{ projects: Workspace[]; sessionCount: number }> {
    const ofNobody = await countFor()
    const projects = new Map(ofNobody.projects.map((project) => [project.name, project]))
    // Everybody is also shown the sessions that belong to no account.
    const alreadyCounted = isMultiUserMode(env.variables) ? 0 : ofNobody.sessions
    let sessionCount = ofNobody.sessions
    for (const userId of await needs.sessions.listSessionUsers()) {
      if (userId === 'default') continue
      const theirs = await countFor(userId)
      for (const project of theirs.projects) projects.set(project.name, project)
      // Take one session of nobody and one each of two users. Where a user's count includes
      // nobody's session, this gives 1 + (2 - 1) + (2 - 1) = 3; in multi-user mode nothing is
      // subtracted, and it gives 1 + 1 + 1 = 3.
      sessionCount += theirs.sessions - alreadyCounted
    }
    return { projects: [...projects.values()], sessionCount }
  }

  async function countRoutines(projects: Workspace[]): Promise<{ all: number; enabled: number }> {
    const counts = { all: 0, enabled: 0 }
    for (const { fullPath } of projects) {
      // Without this file the workspace adds nothing, and `listRoutines` is not called for it.
      if (!(await pathExists(join(fullPath, '.task', 'tasks.json')))) continue
      try {
        const { tasks } = await needs.routines.listRoutines(fullPath)
        counts.all += tasks.length
        // `enabled` has no declared type, so whatever is truthy counts.
        counts.enabled += tasks.filter((task) => task.enabled).length
      } catch {
        // The other workspaces are still counted.
      }
    }
    return counts
  }

  async function countSuppressions(): Promise<number | null> {
    // Asking the store would create its database.
    if (!(await pathExists(needs.memory.getMemoryGovernanceDbPath()))) return 0
    try {
      return needs.memory.listSuppressions().length
    } catch {
      return null
    }
  }

  async function activeProviderLabel(): Promise<string> {
    // The fallback has the same shape as settings without an agent, so the lookup below finds
    // nothing and the label becomes ''.
    const { agent } = await needs.settings.loadGlobalSettings().catch(() => ({ agent: undefined }))
    const active = agent?.providers?.find((provider) => provider.id === agent.activeProviderId)
    return typeof active?.label === 'string' ? active.label : ''
  }

  return async () => {
    const { projects, sessionCount } = await countListed()
    // The projects are already merged by name, so routines of a workspace shared by two users are
    // not counted twice.
    const routines = await countRoutines(projects)
    return {
      rootPath: env.paths.getAppHomeDir(),
      workspaceCount: projects.length,
      sessionCount,
      routineCount: routines.all,
      enabledRoutineCount: routines.enabled,
      suppressedMemoryCount: await countSuppressions(),
      activeProviderLabel: await activeProviderLabel(),
      hasAccountDb: await pathExists(join(env.paths.getSorvaneDir(), 'auth.db')),
    }
  }
}
