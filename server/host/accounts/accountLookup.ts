import type { Database } from '../../base/data/databases.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { UserDb } from './userDb.ts'

/** The account that a session names, as it is now. */
export type FindAccount = (id: number) => RequestUser | undefined

/**
 * Requests that arrive together share one look into the file: for a small answer that look would be a quarter
 * of the work. What another process changes there is seen at the next turn of the event loop, and what this one
 * changes at once.
 */
export function createAccountLookup(database: () => Database, userDb: UserDb): FindAccount {
  const found = new Map<number, RequestUser | undefined>()
  let isWatching = false

  /** Whoever writes to the accounts here, with whatever statement. */
  function watchChanges(): void {
    isWatching = true
    database().function('forget_accounts', () => found.clear())
    for (const change of ['INSERT', 'UPDATE', 'DELETE']) {
      database().exec(
        `CREATE TEMP TRIGGER forget_accounts_after_${change} AFTER ${change} ON users
         BEGIN SELECT forget_accounts(); END`,
      )
    }
  }

  return (id) => {
    if (found.has(id)) return found.get(id)
    if (!isWatching) watchChanges()
    if (found.size === 0) setImmediate(() => found.clear())
    const row = userDb.getUserById(id)
    // A copy, because the engine reads the database's own objects slowly, and every request reads this one.
    const account = row && { ...row }
    found.set(id, account)
    return account
  }
}
