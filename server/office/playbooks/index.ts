import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import type { Connectors } from '../../outside/connectors/index.ts'
import { encodeProjectKey } from '../../workspaces/catalogue/projectKey.ts'
import type { Employees } from '../employees/index.ts'
import type { Work } from '../work/index.ts'

export interface PlaybooksNeeds {
  employees: Pick<Employees, 'listEmployees' | 'unassignEmployee' | 'workspaceBehaviorService'>
  connectors: Pick<Connectors, 'forgetWorkspaceActivations'>
  work: { continuousWorkService: Pick<Work['continuousWorkService'], 'endWorksOf'> }
}

/** How a workspace leaves the organisation: archived, or deleted for good. */
export interface Playbooks {
  /** Refuses the folders of the system itself. */
  planWorkspaceLifecycle(request: { workspaceId: string }): Promise<{ id: string }>
  executeWorkspaceLifecycle(request: {
    workspaceId: string
    action: 'archive' | 'delete'
    userId: string
    purge: () => Promise<unknown>
  }): Promise<void>
  assertWorkspaceAvailable(keys: readonly string[]): void
}

export function createPlaybooks({ paths }: Pick<Environment, 'paths'>, needs: PlaybooksNeeds): Playbooks {
  return {
    async planWorkspaceLifecycle({ workspaceId }) {
      const systemFolders = [paths.getAppHomeDir(), paths.getMivoDir()]
      if (systemFolders.some((folder) => encodeProjectKey(folder) === workspaceId)) {
        throw new AppError('SYSTEM_WORKSPACE', '不能归档系统工作空间', { statusCode: 400 })
      }
      return { id: workspaceId }
    },

    async executeWorkspaceLifecycle({ workspaceId, action, userId: actor, purge }) {
      await purge()
      // A later workspace in the same place must not begin with the works, employees and connectors of this one.
      if (action === 'delete') {
        await needs.work.continuousWorkService.endWorksOf(workspaceId)
        await needs.employees.workspaceBehaviorService.forgetSnapshots(workspaceId)
      }
      await needs.connectors.forgetWorkspaceActivations(workspaceId)
      for (const { id: employeeId } of await needs.employees.listEmployees({ workspaceId })) {
        await needs.employees.unassignEmployee({ employeeId, workspaceId }, { actor })
      }
    },

    // A workspace that was taken off the list can be put on it again at any time: nothing is locked away yet.
    assertWorkspaceAvailable() {},
  }
}
