import { basename } from 'node:path'
import { stringOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { Work } from '../store/records.ts'
import type { WorkNames } from './cardParts.ts'

export interface WorkNamesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'loadProjectConfig'>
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

export function createResolveWorkNames(needs: WorkNamesNeeds): ResolveWorkNames {
  /** It is on no list, and people have to find it there to bring it back. */
  async function findArchived(name: string) {
    const entry = (await needs.catalogue.loadProjectConfig().catch(() => null))?.[name]
    return entry && { name: basename(stringOf(entry.originalPath)), displayName: textOf(entry.displayName) }
  }

  return async ({ ownerUserId, target }, { projects = null } = {}) => {
    const { projectName, executor } = target
    const listed = projects ?? (await needs.catalogue.listProjectsMetadata(ownerUserId).catch(() => []))
    const project = listed.find(({ name }) => name === projectName) ?? (await findArchived(projectName))
    const employee =
      executor.kind === 'employee'
        ? await needs.employees.getEmployee(executor.employeeId).catch(() => null)
        : null
    return {
      workspaceName: (project && workspaceTitle(project)) || null,
      employeeName: employee?.name ?? null,
    }
  }
}
