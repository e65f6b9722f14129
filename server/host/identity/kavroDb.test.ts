import { afterEach, beforeEach, expect, test } from 'vitest'
import type { KavroDb } from './index.ts'
import { createTestIdentity } from './testIdentity.ts'

let fixture: Awaited<ReturnType<typeof createTestIdentity>>
let kavroDb: KavroDb

beforeEach(async () => {
  fixture = await createTestIdentity()
  kavroDb = fixture.identity.kavroDb
})

afterEach(() => fixture.env.end())

test('the binding and its epoch change together or not at all', () => {
  const { db } = fixture.accounts
  const before = kavroDb.setBinding({ orgId: ' o-1 ', sub: 's-1', username: 'bo', source: 'env' })
  expect(before).toMatchObject({ org_id: 'o-1', source: 'env', prev_org_id: null })
  // Only writeEpoch updates local_epoch, so the trigger lets the binding's upsert through and
  // fails after it. An unchanged row then proves that the upsert was rolled back.
  db.exec(`CREATE TRIGGER refuse BEFORE UPDATE OF local_epoch ON kavro_binding
           BEGIN SELECT RAISE(ABORT, 'refused'); END`)
  expect(() => kavroDb.setBinding({ orgId: 'o-2', prev: { orgId: 'o-1' } })).toThrow('refused')
  // The same refusal is logged and answered with null here, where setBinding throws.
  expect(kavroDb.unbindBinding()).toBeNull()
  expect(kavroDb.getBinding()).toEqual(before)
  expect(() => kavroDb.setBinding({ orgId: ' ' })).toThrow('Kavro binding requires org_id')
})

test('the previous binding stays known until the next change of organisation', () => {
  // The time of leaving is reduced to whether there is one, as its value varies from run to run.
  const left = () => {
    const { prev_org_id, prev_sub, prev_unbound_at } = kavroDb.getBinding()!
    return [prev_org_id, prev_sub, prev_unbound_at !== null]
  }
  // There is no binding row yet, so null doesn't mean a failure here.
  expect(kavroDb.unbindBinding()).toBeNull()
  kavroDb.setBinding({ orgId: 'o-1', sub: 's-1', username: 'bo' })
  expect(kavroDb.unbindBinding()).toMatchObject({ org_id: null, sub: null, company_id: null, username: 'bo' })
  expect(left()).toEqual(['o-1', 's-1', true])
  // A repeated unbind gives the stored row back and keeps 'o-1' as the organisation that was left.
  expect(kavroDb.unbindBinding()).toEqual(kavroDb.getBinding())

  // Without prev, what the unbind recorded survives the new binding.
  kavroDb.setBinding({ orgId: 'o-2' })
  expect(left()).toEqual(['o-1', 's-1', true])
  // An explicit prev replaces all three columns, so the earlier person 's-1' is not kept beside
  // 'o-0'.
  kavroDb.setBinding({ orgId: 'o-2', prev: { orgId: 'o-0' } })
  expect(left()).toEqual(['o-0', null, true])
  kavroDb.setBinding({ orgId: 'o-2', prev: null })
  expect(left()).toEqual([null, null, false])
})

test('without instance credentials there is a binding but no epoch', () => {
  // The fixture's credentials have to go first; otherwise setBinding would begin an epoch.
  kavroDb.clearInstanceCredentials()
  expect(kavroDb.setBinding({ orgId: 'o-1' })).toMatchObject({ org_id: 'o-1', local_epoch: null })
  expect(fixture.identity.currentEpoch()).toBeNull()
  expect(() => kavroDb.saveInstanceCredentials({ instanceId: 'i', encryptedToken: '' })).toThrow('incomplete')
})

test('an organisation is stored as the cloud last described it', () => {
  const slots = { slots: { haiku: 'small' } }
  kavroDb.upsertOrg('o-1', {
    company_name: 'Example Ltd',
    ai: { api_key: 'enciphered:k', model: 'large', auth_style: 'bearer', model_policy: slots, quota: 5 },
    connectors: [{ kind: 'mcp-http' }, { kind: 'email', secrets: { password: 'p' } }],
    skills: [{ id: 'skill' }],
    config_version: 3,
  })
  expect(kavroDb.getOrg('o-1')).toMatchObject({
    name: 'Example Ltd',
    ai_auth_style: 'bearer',
    ai_model_policy: JSON.stringify(slots),
    ai_quota: 5,
  })
  // The connectors are split by kind: the mail connector loses its password before it is stored,
  // the other goes to the MCP column. The numeric version comes back as text.
  expect(kavroDb.getEntitlements('o-1')).toMatchObject({
    connector_presets: '[{"kind":"email","secrets":{}}]',
    mcp_presets: '[{"kind":"mcp-http"}]',
    config_version: '3',
  })

  // An empty list is stored as '[]' and stays distinct from a missing one, which is stored as null
  // further down.
  kavroDb.upsertOrg('o-2', { connectors: [] })
  expect(kavroDb.getEntitlements('o-2')?.connector_presets).toBe('[]')
  // The organisation written last is the primary one, so writing 'o-1' again below makes it
  // primary once more.
  expect(kavroDb.getPrimaryOrg()).toEqual({ orgId: 'o-2', orgCount: 2 })
  kavroDb.upsertOrg('o-1', {})
  // Writing replaces the whole description: fields left out are cleared, and the name falls back
  // to the id.
  expect(kavroDb.getOrg('o-1')).toMatchObject({ name: 'o-1', ai_api_key: null })
  expect(kavroDb.getEntitlements('o-1')).toMatchObject({ connector_presets: null, skills: null })
  expect(kavroDb.getPrimaryOrg().orgId).toBe('o-1')
})

test('a memory that is switched off is told apart from one without a usable credential', () => {
  const planeOf = (context_plane: unknown) => {
    kavroDb.upsertOrg('o-1', { context_plane })
    // The lookup trims the id, so the blanks around it do no harm.
    return kavroDb.getContextPlane(' o-1 ')
  }
  const access = { provider: 'p', base_url: 'https://memory.example', account_id: 'a/1', user_id: 'u' }
  expect(planeOf({ ...access, api_key: 'enciphered:k' })).toEqual({
    provider: 'p',
    baseUrl: 'https://memory.example',
    apiKey: 'k',
    accountId: 'a/1',
    userId: 'u',
  })
  // The status is recognised despite blanks and capitals, and the key that can't be deciphered
  // doesn't matter, since a disabled memory is reported with an empty one.
  expect(planeOf({ status: ' Disabled ', api_key: 'unreadable' })).toMatchObject({
    provider: 'openviking',
    status: 'disabled',
    apiKey: '',
  })
  // The same key without the disabled status makes the whole access unusable.
  expect(planeOf({ ...access, api_key: 'unreadable' })).toBeNull()
  expect(planeOf(['no object'])).toBeNull()
  expect(planeOf(null)).toBeNull()
  expect(kavroDb.getContextPlane(' ')).toBeNull()
})

test('the newest change sets of each organisation are kept, and limits from outside are clamped', () => {
  // Inserted first, so it is the oldest row of the table; that it can still be finalized below
  // shows that trimming stays within one organisation.
  const other = kavroDb.insertConfigChange({ orgId: 'o-2', items: [{ key: 'k' }] })
  // Two more than are kept, so versions 1 and 2 drop out and 3 to 52 remain.
  for (let version = 1; version <= 52; version++) {
    kavroDb.insertConfigChange({ orgId: 'o-1', toVersion: version })
  }
  const listed = (limit: string) => kavroDb.listConfigChanges('o-1', limit).map((change) => change.to_version)
  expect(listed('500')).toHaveLength(50)
  expect(listed('500').at(-1)).toBe('3')
  // Zero and text without digits give the default of 20; leading digits count.
  expect([listed('0').length, listed('abc').length, listed('7 rows').length]).toEqual([20, 20, 7])
  expect(listed('-3')).toEqual(['52'])
  // The pending list begins with the oldest kept version, the opposite end from listConfigChanges.
  expect(kavroDb.listPendingConfigChanges('o-1')[0]?.to_version).toBe('3')

  const applied = kavroDb.finalizeConfigChange(other.id, { items: [1], provisionRunId: 'run' })
  expect(applied).toMatchObject({ status: 'applied', items: '[1]', provision_run_id: 'run' })
  // Finalizing again without a run id must not erase the first one.
  expect(kavroDb.finalizeConfigChange(other.id)?.provision_run_id).toBe('run')
  expect(kavroDb.getLatestPendingConfigChange('o-2')).toBeNull()
  expect(() => kavroDb.insertConfigChange({ orgId: '' })).toThrow(
    'Kavro org_id is required for config change',
  )
})

test('leaving an organisation removes its records and accounts, and nobody else', () => {
  const { userDb } = fixture.accounts
  for (const [sub, org_id] of [
    ['s-1', 'o-1'],
    ['s-2', 'o-1'],
    ['s-3', 'o-2'],
  ] as const) {
    userDb.upsertKavroUser({ sub, org_id }, 'token')
  }
  // Someone to spare is no condition by itself, so nobody is deactivated.
  expect(kavroDb.deactivateKavroUser({ exceptSub: 's-1' })).toBe(0)
  // Of the two members of 'o-1' one is spared, which leaves 's-2' as the single changed row.
  expect(kavroDb.deactivateKavroUser({ orgId: 'o-1', exceptSub: 's-1' })).toBe(1)
  expect(userDb.listKavroCloudUsers().map((user) => user.kavro_sub)).toEqual(['s-1', 's-3'])

  for (const orgId of ['o-1', 'o-2']) {
    // Fills one row per organisation in each of the four tables that purgeOrg counts.
    kavroDb.upsertOrg(orgId, {})
    const change = kavroDb.insertConfigChange({ orgId })
    kavroDb.insertConfigAdvice({ orgId, changesetId: change.id, recommendations: ['r'] })
  }
  // A blank id must match nothing, not everything.
  expect(kavroDb.purgeOrg('')).toEqual({ orgs: 0, entitlements: 0, changes: 0, advice: 0 })
  expect(kavroDb.purgeOrg('o-1')).toEqual({ orgs: 1, entitlements: 1, changes: 1, advice: 1 })
  expect(kavroDb.listOrgIds().map((org) => org.org_id)).toEqual(['o-2'])

  const [advice] = kavroDb.listConfigAdvice('o-2')
  expect(advice).toMatchObject({ source: 'template', summary_text: '', recommendations: '["r"]' })
  kavroDb.dismissConfigAdvice(advice!.id)
  expect(kavroDb.listConfigAdvice('o-2')).toEqual([])
  expect(kavroDb.listConfigAdvice('o-2', { includeDismissed: true })).toHaveLength(1)
})
