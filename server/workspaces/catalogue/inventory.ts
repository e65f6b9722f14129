import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Workspace } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

/** What stays behind in the current data folder when the user moves to another one. */
export interface WorkspaceInventory {
  rootPath: string
  workspaceCount: number
  sessionCount: number
  routineCount: number
  enabledRoutineCount: number
  /** Memories that the user marked as wrong; null when they can't be counted. */
  suppressedMemoryCount: number | null
  activeProviderLabel: string
  hasAccountDb: boolean
}

export interface InventoryNeeds {
  routines: { listRoutines(workspacePath: string): Promise<{ tasks: { enabled?: unknown }[] }> }
  settings: Pick<Settings, 'loadGlobalSettings'>
  memory: { getMemoryGovernanceDbPath(): string; listSuppressions(): unknown[] }
}

/** Counts without creating or changing any file. */
export function createInventory(
  env: Environment,
  needs: InventoryNeeds,
  { collectListedProjects }: Pick<WorkspaceList, 'collectListedProjects'>,
): (userId?: UserId) => Promise<WorkspaceInventory> {
  async function countRoutines(projects: Workspace[]): Promise<{ all: number; enabled: number }> {
    const counts = { all: 0, enabled: 0 }
    for (const { fullPath } of projects) {
      if (!(await pathExists(join(fullPath, '.task', 'tasks.json')))) continue
      try {
        const { tasks } = await needs.routines.listRoutines(fullPath)
        counts.all += tasks.length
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
    const { agent } = await needs.settings.loadGlobalSettings().catch(() => ({ agent: undefined }))
    const active = agent?.providers?.find((provider) => provider.id === agent.activeProviderId)
    return typeof active?.label === 'string' ? active.label : ''
  }

  return async (userId) => {
    const projects = await collectListedProjects(userId, { withSessions: true, sideEffects: false }).catch(
      () => [],
    )
    const routines = await countRoutines(projects)
    return {
      rootPath: env.paths.getAppHomeDir(),
      workspaceCount: projects.length,
      sessionCount: projects.reduce((sum, project) => sum + countSessions(project), 0),
      routineCount: routines.all,
      enabledRoutineCount: routines.enabled,
      suppressedMemoryCount: await countSuppressions(),
      activeProviderLabel: await activeProviderLabel(),
      hasAccountDb: await pathExists(join(env.paths.getSorvaneDir(), 'auth.db')),
    }
  }
}

function countSessions({ sessions, sessionMeta }: Workspace): number {
  return Number.isFinite(sessionMeta?.total) ? sessionMeta!.total : sessions.length
}
