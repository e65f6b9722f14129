import { AppError } from '../../base/errors.ts'

type Keys = readonly (string | null | undefined)[]

/**
 * Keeps the turns of agents and changes of the organisation apart: nobody works in a workspace whose rules, tools and
 * people are just being replaced. Whoever is refused holds nothing, and the answer is a function that lets go.
 */
export interface OrganisationLock {
  /** For a turn. Fails in a workspace that is archived or being removed. */
  enterOrganizationRun(keys: Keys): () => void
  /** For a change. Fails while somebody works under one of the keys, or changes something there. */
  lockOrganizationUpdate(keys: Keys): () => void
  /** For a workspace that leaves or comes back: whoever works there is ended by that, and only changes are in its way. */
  lockLifecycleChange(keys: Keys): () => void
}

export function createOrganisationLock(
  assertWorkspaceAvailable: (keys: readonly string[]) => void,
): OrganisationLock {
  const readers = new Map<string, number>()
  const writers = new Set<string>()

  function write(keys: Keys, isBusy: (key: string) => boolean, why: string): () => void {
    const taken = distinct(keys)
    if (taken.some(isBusy)) {
      throw new AppError('PLAYBOOK_WORKSPACE_BUSY', `PLAYBOOK_WORKSPACE_BUSY: ${why}`, { statusCode: 409 })
    }
    for (const key of taken) writers.add(key)
    return () => {
      for (const key of taken) writers.delete(key)
    }
  }

  return {
    enterOrganizationRun(keys) {
      const taken = distinct(keys)
      assertWorkspaceAvailable(taken)
      if (taken.some((key) => writers.has(key))) {
        const message = '组织配置正在更新，请稍后再开始任务'
        throw new AppError('ORGANIZATION_UPDATING', message, { statusCode: 409 })
      }
      for (const key of taken) readers.set(key, (readers.get(key) ?? 0) + 1)
      return () => {
        for (const key of taken) {
          const left = readers.get(key)! - 1
          if (left > 0) readers.set(key, left)
          else readers.delete(key)
        }
      }
    },

    lockOrganizationUpdate: (keys) =>
      write(
        keys,
        (key) => readers.has(key) || writers.has(key),
        '工作空间仍有任务运行，请在任务结束后确认更新',
      ),
    lockLifecycleChange: (keys) =>
      write(keys, (key) => writers.has(key), '这个工作空间的组织配置正在变更，请稍后再试'),
  }
}

const distinct = (keys: Keys) => [...new Set(keys.filter((key): key is string => Boolean(key)))]
