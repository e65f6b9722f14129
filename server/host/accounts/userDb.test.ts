/*
 * Checks how cloud members are stored, updated and named, on one database that both tests share.
 * The second test needs the first: its member `s-1` must still be there, active and holding the
 * address.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestAccounts } from './testAccounts.ts'

let fixture: Awaited<ReturnType<typeof createTestAccounts>>

beforeAll(async () => {
  fixture = await createTestAccounts()
})

afterAll(() => fixture.env.end())

test('a member keeps one account through sign-ins, and only a sign-in brings a deactivated one back', () => {
  const { userDb, db } = fixture.accounts
  const bo = { sub: 's-1', org_id: 'o-1', email: 'bo@example.com' }
  const { id } = userDb.upsertKavroUser({ ...bo, display_name: 'Bo' }, 'first')
  expect(userDb.upsertKavroUser({ ...bo, org_id: 'o-2' }, null)).toMatchObject({
    id,
    kavro_org_id: 'o-2',
    display_name: 'Bo',
  })
  expect(userDb.getUserRefreshTokenById(id)?.kavro_refresh_token).toBe('first')

  db.exec('UPDATE users SET is_active = 0')
  // Without a token this is no sign-in, so the row is updated but stays deactivated.
  userDb.upsertKavroUser(bo, null)
  expect(userDb.getUserById(id)).toBeUndefined()
  expect(userDb.hasUsers()).toBe(true)
  userDb.upsertKavroUser(bo, 'second')
  expect(userDb.getUserById(id)?.username).toBe('bo@example.com')
})

test('an e-mail address that passes to another member names both accounts apart', () => {
  const { userDb } = fixture.accounts
  const successor = { sub: 's-9', org_id: 'o-1', email: 'bo@example.com' }
  const { id, username } = userDb.upsertKavroUser(successor, 'token')
  // `s-1` still holds the address, so the newcomer gets the `sub` appended.
  expect(username).toBe('bo@example.com (s-9)')
  expect(userDb.upsertKavroUser({ sub: 's-9', org_id: 'o-1' }, null).username).toBe(username)

  userDb.updateLastLogin(id)
  // Only `s-9` has a noted sign-in; accounts without one come last.
  expect(userDb.listKavroCloudUsers().map((user) => user.kavro_sub)).toEqual(['s-9', 's-1'])
})
