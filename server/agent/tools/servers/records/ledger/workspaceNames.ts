import { messageOf } from '../../../../../base/errors.ts'
import type { Log } from '../../../../../base/log.ts'

export interface WorkspaceNamesNeeds {
  catalogue: {
    /** All workspaces when no user is given. */
    listProjectsMetadata(userId?: string): Promise<{ id: string; name: string; displayName: string }[]>
  }
}

/** Facts keep the key of the workspace in which they were written; people know it by its name. */
export interface WorkspaceNames {
  /** The key that is meant by a key, a folder's name or the name that people see; else the text itself. */
  keyOf(given: string): Promise<string>
  /** The names of workspaces by their keys, as far as they are known. */
  readNames(): Promise<ReadonlyMap<string, string>>
}

export function createWorkspaceNames(log: Log, needs: WorkspaceNamesNeeds, userId: string): WorkspaceNames {
  // An installation without accounts has one user, under this name.
  const list = () => needs.catalogue.listProjectsMetadata(userId === 'default' ? undefined : userId)
  return {
    async keyOf(given) {
      const wanted = given.trim()
      try {
        const workspaces = await list()
        const found =
          workspaces.find(({ name }) => name === wanted) ??
          workspaces.find(({ id }) => id === wanted) ??
          workspaces.find(({ displayName }) => displayName === wanted)
        return found?.name ?? wanted
      } catch (error) {
        log.warn('[LedgerTool] 场所过滤值归一失败，按原值查询:', messageOf(error))
        return wanted
      }
    },
    async readNames() {
      try {
        return new Map((await list()).map(({ name, displayName }) => [name, displayName]))
      } catch (error) {
        log.warn('[LedgerTool] 场所显示名解析失败，按原标识显示:', messageOf(error))
        return new Map()
      }
    },
  }
}
