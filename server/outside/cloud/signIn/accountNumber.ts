import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { CloudNeeds } from '../index.ts'

/**
 * Conversations and all that belongs to them are filed under the number of an account. Whoever has worked here
 * alone and becomes a member has to find them, and so has a member who goes back to the local account: of the
 * local account and the first member, the one that can sign in now has the lower number.
 */
export function createPassAccountNumber(needs: Pick<CloudNeeds, 'accounts'>, areMembersIn: () => boolean) {
  const prepare = prepareOnce(() => needs.accounts.db)

  return function passAccountNumber(): void {
    const [holder, other] = prepare<{ id: number; isMember: number }>(
      `SELECT MIN(id) AS id, COALESCE(auth_mode, '') = 'kavro-cloud' AS isMember
       FROM users GROUP BY isMember ORDER BY id`,
    ).all()
    if (!holder || !other || Boolean(holder.isMember) === areMembersIn()) return
    const exchange = needs.accounts.db.transaction(() => {
      // By way of negative numbers: no two accounts may have the same one, not even for a moment.
      prepare('UPDATE users SET id = CASE id WHEN @a THEN -@b ELSE -@a END WHERE id IN (@a, @b)').run({
        a: holder.id,
        b: other.id,
      })
      prepare('UPDATE users SET id = -id WHERE id < 0').run()
    })
    exchange()
  }
}
