import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { Work } from '../store/records.ts'
import type { WorkNames } from './cardParts.ts'

export interface WorkNamesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  employees: Pick<Employees, 'getEmployee'>
}

type Projects = Awaited<ReturnType<Catalogue['listProjectsMetadata']>>

/** How people call a workspace. One that was added without a name has the end of its path for one. */
export const workspaceTitle = ({ displayName, name }: Pick<Projects[number], 'displayName' | 'name'>) =>
  (displayName || name).replace(/^\.{3}\/.*\//, '')

/** How the owner of a work calls the place where it is done and whoever does it. What can't be read has no name. */
export type ResolveWorkNames = (
  work: Pick<Work, 'ownerUserId' | 'target'>,
  options?: { projects?: Projects | null },
) => Promise<Required<WorkNames>>

export const createResolveWorkNames =
  (needs: WorkNamesNeeds): ResolveWorkNames =>
  async ({ ownerUserId, target }, { projects = null } = {}) => {
    const { projectName, executor } = target
    const listed = projects ?? (await needs.catalogue.listProjectsMetadata(ownerUserId).catch(() => []))
    const project = listed.find(({ name }) => name === projectName)
    const employee =
      executor.kind === 'employee'
        ? await needs.employees.getEmployee(executor.employeeId).catch(() => null)
        : null
    return {
      workspaceName: project ? workspaceTitle(project) : null,
      employeeName: employee?.name ?? null,
    }
  }
