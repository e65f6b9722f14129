/*
 * Follows the epoch through new bindings, changed variables, signals of the cloud and an unbind.
 * The tests alter the fixture's variables and the binding row directly, because currentEpoch
 * compares the stored record with the present state when it is called. setBinding writes the epoch
 * itself; a changed variable takes effect at the next call. The last tests cover what depends on
 * the binding: the scope of events, the bound account and the user context of a run.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ownEarlierEpochs } from './epochIdentity.ts'
import { createTestIdentity } from './testIdentity.ts'

let fixture: Awaited<ReturnType<typeof createTestIdentity>>

beforeEach(async () => {
  fixture = await createTestIdentity()
})

afterEach(() => fixture.env.end())

const bo = { orgId: 'o-1', sub: 's-1' }

test('an epoch begins with the binding and lasts while the person and the place stay the same', () => {
  const { env, identity, accounts } = fixture
  const { kavroDb, currentEpoch } = identity
  expect(currentEpoch()).toBeNull()
  // Without any epoch a missing one doesn't count as a match.
  expect(() => identity.assertCurrentEpoch(null)).toThrow('STALE_LOCAL_EPOCH')

  kavroDb.setBinding(bo)
  const first = currentEpoch()!
  // The very first record begins an epoch without counting as a change, since there was none to
  // end.
  expect(first).toMatchObject({ ...bo, credentialSource: 'enrolled', changed: false, prevEpochs: [] })
  // SQLite counts the rows changed on this connection, so an equal number shows that reading an
  // unchanged epoch writes nothing.
  const writes = () => accounts.db.prepare('SELECT total_changes()').pluck().get()
  const before = writes()
  expect(currentEpoch()).toEqual(first)
  expect(writes()).toBe(before)

  kavroDb.setBinding(bo)
  // The same instance id with another token: the token is no part of the comparison.
  kavroDb.saveInstanceCredentials({ instanceId: 'i-1', encryptedToken: 'rotated' })
  // Without its token the id from the environment doesn't count.
  env.variables.KAVRO_INSTANCE_ID = 'i-2'
  // Blanks and trailing slashes are cut off, so this equals having no address and is no move.
  env.variables.KAVRO_CLOUD_URL = ' / '
  // The company is carried in the record but not compared, so naming it later keeps the epoch.
  accounts.db.exec(`UPDATE kavro_binding SET company_id = 'c-1'`)
  expect(identity.assertCurrentEpoch(first.localEpoch)).toMatchObject({ companyId: 'c-1', prevEpochs: [] })
})

test('whatever changes the binding ends the epoch and keeps it in the history', () => {
  const { env, identity } = fixture
  const { kavroDb } = identity
  kavroDb.setBinding(bo)
  const epochs = [identity.currentEpoch()!.localEpoch]
  // The steps build on one another: each starts from the binding and variables that the one before
  // it left, so their order matters.
  const steps: [string, () => unknown][] = [
    ['another person', () => kavroDb.setBinding({ orgId: 'o-1', sub: 's-2' })],
    ['another organisation', () => kavroDb.setBinding({ orgId: 'o-2', sub: 's-2' })],
    ['another cloud', () => Object.assign(env.variables, { KAVRO_CLOUD_URL: 'https://cloud.example' })],
    [
      'another instance',
      () => Object.assign(env.variables, { KAVRO_INSTANCE_ID: 'i-2', KAVRO_INSTANCE_TOKEN: 't' }),
    ],
    ['a signal of the cloud', () => identity.reconcileLocalEpoch({ rebind: true })],
  ]
  for (const [name, change] of steps) {
    change()
    const { localEpoch, prevEpochs } = identity.currentEpoch()!
    // Exact equality shows that a step ends one epoch and no more, and that the history stays
    // oldest first.
    expect(
      prevEpochs.map((ended) => ended.localEpoch),
      name,
    ).toEqual(epochs)
    expect(() => identity.assertCurrentEpoch(epochs.at(-1)), name).toThrow('STALE_LOCAL_EPOCH')
    epochs.push(localEpoch)
  }

  kavroDb.unbindBinding()
  expect(identity.currentEpoch()).toBeNull()
  // The same member as before the unbind, yet the old epoch isn't resumed.
  kavroDb.setBinding({ orgId: 'o-2', sub: 's-2' })
  const { localEpoch, prevEpochs } = identity.currentEpoch()!
  expect(epochs).not.toContain(localEpoch)
  // The history also holds the record without an organisation that the unbind wrote, so it is
  // longer than the collected list and can't be compared for equality.
  expect(prevEpochs.map((ended) => ended.localEpoch)).toEqual(expect.arrayContaining(epochs))
})

test('earlier epochs are those of the same member in the same organisation, until they release the installation', () => {
  const { identity } = fixture
  const { kavroDb } = identity
  const began: string[] = []
  // Binds, notes the epoch in began and answers which earlier epochs belong to the new member.
  const begin = (orgId: string, sub: string) => {
    kavroDb.setBinding({ orgId, sub })
    const epoch = identity.currentEpoch()!
    began.push(epoch.localEpoch)
    return ownEarlierEpochs(epoch)
  }
  expect(begin('o-1', 's-1')).toEqual([])
  expect(begin('o-2', 's-1')).toEqual([])
  expect(begin('o-1', 's-2')).toEqual([])
  // Of the three ended epochs only the first matches in both organisation and person; the others
  // differ in one of them.
  expect(begin('o-1', 's-1')).toEqual([began[0]])
  // Forces a new epoch for the same member, so began[3] joins their earlier ones.
  identity.reconcileLocalEpoch({ rebind: true })
  expect(ownEarlierEpochs(identity.currentEpoch()!)).toEqual([began[0], began[3]])
  kavroDb.unbindBinding()
  // The unbind left a record without an organisation, and only epochs after the last such record
  // count.
  expect(begin('o-1', 's-1')).toEqual([])
})

test('an old record gets its endpoint without a new epoch', () => {
  const { env, identity, accounts } = fixture
  identity.kavroDb.setBinding(bo)
  // Imitates a record from before endpoints were stored: a missing address is never taken for a
  // move.
  accounts.db.exec(`UPDATE kavro_binding SET epoch_identity = json_remove(epoch_identity, '$.cloudUrl')`)
  env.variables.KAVRO_CLOUD_URL = 'https://cloud.example/'
  const { localEpoch, changed } = identity.currentEpoch()!
  expect(changed).toBe(false)
  // The call above has stored the first address, so now a different one does end the epoch.
  env.variables.KAVRO_CLOUD_URL = 'https://elsewhere.example'
  expect(identity.currentEpoch()!.localEpoch).not.toBe(localEpoch)
})

test('events have a scope only when the binding names a company and a person', () => {
  const { identity, accounts, openBlocks } = fixture
  const nameCompany = () => accounts.db.exec(`UPDATE kavro_binding SET company_id = 'c-1'`)
  identity.kavroDb.setBinding({ orgId: 'o-1' })
  expect(identity.localScope()).toBeNull()
  // The company is checked before the person, so only the first gap is recorded although both are
  // missing.
  expect(openBlocks()).toEqual(['COMPANY_ID_MISSING'])
  nameCompany()
  expect(identity.localScope()).toBeNull()
  expect(openBlocks()).toEqual(['COMPANY_ID_MISSING', 'BOUND_SUB_MISSING'])

  identity.kavroDb.setBinding(bo)
  // The new binding is to the same organisation and would have carried 'c-1' over, so it is
  // removed by hand.
  accounts.db.exec('UPDATE kavro_binding SET company_id = NULL')
  expect(identity.localScope()).toBeNull()
  nameCompany()
  expect(identity.localScope()).toEqual({
    identity: { companyId: 'c-1', orgId: 'o-1', sub: 's-1', employeeId: null, instanceId: 'i-1' },
    binding: { localEpoch: identity.currentEpoch()!.localEpoch, bindingId: null },
  })
  // Those of the incomplete binding stay: its epoch never comes back.
  expect(openBlocks()).toHaveLength(2)
})

test('unattended work runs as the bound member, while their account is active', () => {
  const { identity, accounts } = fixture
  const member = accounts.userDb.upsertKavroUser({ sub: 's-1', org_id: 'o-1' }, 'token')
  identity.kavroDb.setBinding(bo)
  expect(identity.boundUserFor(identity.currentEpoch())?.id).toBe(member.id)
  // The person alone isn't enough: the organisation must be theirs too.
  expect(identity.boundUserFor({ sub: 's-1', orgId: 'o-2' })).toBeNull()
  expect(identity.boundUserFor({ sub: 's-1', orgId: null })).toBeNull()
  identity.kavroDb.deactivateKavroUser({ sub: 's-1' })
  // The epoch still names the member, but an inactive account is no longer found.
  expect(identity.boundUserFor(identity.currentEpoch())).toBeNull()
})

test('a run names its user in both spellings', () => {
  const { buildRuntimeUserContext } = fixture.identity
  // Both spellings carry the same values, and what wasn't given becomes null instead of being
  // absent.
  expect(buildRuntimeUserContext({ userId: 7, authMode: 'kavro-cloud', orgId: 'o-1' })).toEqual({
    id: 7,
    userId: 7,
    username: null,
    auth_mode: 'kavro-cloud',
    authMode: 'kavro-cloud',
    kavro_org_id: 'o-1',
    orgId: 'o-1',
    kavro_sub: null,
  })
  expect(buildRuntimeUserContext(null)).toBeNull()
})
