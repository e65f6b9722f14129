/*
 * Runs the cloud connection against a scripted cloud and checks what it stores, reports and asks
 * for. A test creates its own environment in `t`, which is ended after it, and signs a member in
 * where it needs one. It then changes `t.scripted` or the variables to decide how the cloud
 * answers next, and looks at the results through `t.cloud`, the database and the list of recorded
 * requests. The order of the steps matters, because sign-ins renew credentials and the recorded
 * requests add up until a test empties them.
 */
import { afterEach, expect, test } from 'vitest'
import { createTestCloud, type TestCloud } from './testCloud.ts'

let t: TestCloud
afterEach(() => t.env.end())

/**
 * The keys used here begin with "sk-", which is what the first test searches for in the reported
 * changes.
 */
const ai = (model: string, api_key = 'sk-1') => ({ api_key, model, base_url: 'https://ai.example' })

test('what the organisation changes is in force at the next look, and is told without its secrets', async () => {
  t = await createTestCloud({}, { config_version: 0 })
  await t.signIn()
  const told: unknown[] = []
  const stopListening = t.cloud.onConfigChangeApplied((change) => told.push(change))
  t.scripted.configuration = { config_version: 1, ai: ai('small') }
  await t.signIn()
  // `splice(0)` also empties the list, so the lengths checked below count from here.
  expect(told.splice(0)).toMatchObject([{ reason: 'sign-in', items: [{ channel: 'ai', change: 'added' }] }])
  const asked = () =>
    t.scripted.requests.filter(({ what }) => what === 'POST /api/entitlements/refresh').length

  // Model and key change together: the model has to be named among the fields, the key only as
  // `credentialChanged`.
  t.scripted.configuration = { config_version: 2, ai: ai('large', 'sk-2') }
  expect(t.cloud.startConfigProbe()).toEqual({ started: true, intervalMs: 300_000 })
  expect(t.cloud.startConfigProbe()).toEqual({ started: false, reason: 'already-running' })
  // The look runs in the background, so its result is polled for. Polling gives up long before the
  // interval of five minutes is over, so the first look has to follow the start directly.
  await expect.poll(() => told).toHaveLength(1)
  expect(told[0]).toMatchObject({
    orgId: 'org-1',
    fromVersion: '1',
    toVersion: '2',
    reason: 'config-probe',
    items: [{ channel: 'ai', change: 'updated', detail: { fields: ['model'], credentialChanged: true } }],
  })
  expect(JSON.stringify(told)).not.toContain('sk-')
  const org = t.kavroDb.getOrg('org-1')
  expect([org?.ai_model, t.cloud.decryptKavroSecret(org?.ai_api_key)]).toEqual(['large', 'sk-2'])
  // One in all, counted from the beginning: neither the sign-ins nor the refused second start have
  // added to it.
  expect(asked()).toBe(1)

  stopListening()
  // A listener that has been taken off hears nothing of version 3, so the list keeps its single
  // entry.
  t.scripted.configuration = { config_version: 3, ai: ai('small') }
  await t.signIn()
  expect(told).toHaveLength(1)
})

// Zero switches the look off, 5 is raised to the shortest interval of 30 000 ms, a text that is no
// number gives the usual 300 000 ms, and a blank address counts as none.
test.each([
  [{ KAVRO_CONFIG_PROBE_INTERVAL: '0' }, { started: false, reason: 'disabled' }],
  [{ KAVRO_CONFIG_PROBE_INTERVAL: '5' }, { started: true, intervalMs: 30_000 }],
  [{ KAVRO_CONFIG_PROBE_INTERVAL: 'often' }, { started: true, intervalMs: 300_000 }],
  [{ KAVRO_CLOUD_URL: ' ' }, { started: false, reason: 'cloud-not-configured' }],
])('with %o the look at the configuration is %o', async (variables, start) => {
  t = await createTestCloud(variables)
  expect(t.cloud.startConfigProbe()).toEqual(start)
})

test('a member who changes the organisation takes the installation along, and leaves nothing of the old one', async () => {
  const mailboxesOf: unknown[] = []
  const mail = {
    // Notes the organisation of the settled owner at the moment of the call, so the order of the
    // entries shows when the mailbox followed.
    followOwnMailbox: async () => void mailboxesOf.push(t.kavroDb.getSettledOwner().org_id),
    provisionMailTemplate: async () => 'none' as never,
  }
  t = await createTestCloud({}, { ai: ai('small') }, { mail })
  const { id } = await t.signIn()
  const before = t.kavroDb.getBinding()
  // The same `sub` with another organisation: it is still the same person, so the installation may
  // go along.
  t.scripted.member = { sub: 'm-1', org_id: 'org-2', email: 'anna@example.com' }
  expect(await t.signIn()).toMatchObject({ id, kavro_org_id: 'org-2' })
  const after = t.kavroDb.getBinding()
  expect(after).toMatchObject({
    org_id: 'org-2',
    prev_org_id: 'org-1',
    company_id: 'c-1',
    source: 'enrolled',
  })
  // Stored instance events are looked up by this epoch, so those received for org-1 no longer
  // count after the change.
  expect(after?.local_epoch).not.toBe(before?.local_epoch)
  expect(t.kavroDb.listOrgIds().map(({ org_id }) => org_id)).toEqual(['org-2'])
  await expect.poll(() => mailboxesOf).toEqual(['org-1', 'org-2'])
})

// Each row gives the name expected in the log, what the cloud sends and what is stored. A list
// whose only entry is malformed is stored as null, not as "[]", while an `mcp_presets` list that
// was sent empty is stored as "[]". Of two skills the valid one remains.
test.each([
  ['skills.0', { skills: ['x'] }, { skills: null }],
  ['skills.1', { skills: [{ id: 'a' }, 7] }, { skills: '[{"id":"a"}]' }],
  ['connectors.0', { connectors: [null] }, { connector_presets: null, mcp_presets: null }],
  ['connectors', { connectors: 'none', mcp_presets: [] }, { connector_presets: null, mcp_presets: '[]' }],
  ['ai.quota', { ai: { ...ai('small'), quota: '100' } }, { skills: null, mcp_presets: null }],
])(
  'a malformed %s is left out alone, and no list is taken for empty that isn’t',
  async (name, sent, stored) => {
    t = await createTestCloud({}, { company_name: 'Example Ltd', ai: ai('small'), ...sent })
    await t.signIn()
    // Sends the same malformed entry a second time; the single log line expected below shows that
    // it isn't reported again.
    await t.signIn()
    expect(t.kavroDb.getOrg('org-1')).toMatchObject({
      name: 'Example Ltd',
      ai_model: 'small',
      ai_quota: null,
    })
    expect(t.kavroDb.getEntitlements('org-1')).toMatchObject(stored)
    expect(t.env.logged.filter((line) => line.endsWith(`malformed entries: ${name}`))).toHaveLength(1)
  },
)

test('an answer that comes after somebody else was bound changes nothing', async () => {
  t = await createTestCloud()
  const { id } = await t.signIn()
  // The getter runs when the configuration is read for the answer, so the other person is bound
  // while the request is still under way.
  t.scripted.configuration = {
    get company_name() {
      t.kavroDb.setBinding({ orgId: 'org-9', sub: 'm-9' })
      return 'Too late Ltd'
    },
  }
  await expect(t.cloud.refreshKavroSessionForUser(id)).rejects.toMatchObject({
    code: 'KAVRO_BINDING_CHANGED',
  })
  expect(t.kavroDb.getBinding()).toMatchObject({ org_id: 'org-9', sub: 'm-9' })
  // The name is still the one from the first sign-in, so nothing of the late answer was stored.
  expect(t.kavroDb.getOrg('org-1')?.name).toBe('org-1')
  // From now on the installation is not theirs.
  expect(await t.cloud.refreshKavroSessionForUser(id)).toEqual({ user: null, isRefused: false })
})

test('a member is dismissed when the cloud says so, not when a sign-in has ended or nobody answers', async () => {
  t = await createTestCloud()
  const { scripted, cloud } = t
  /** A new sign-in is asked about at once. */
  const signInAnew = async () => {
    // Lifts the dismissal first, as the sign-in is meant to succeed, and empties the requests
    // last, so that its own aren't counted.
    scripted.dismissed.clear()
    const { id } = await t.signIn()
    scripted.requests.length = 0
    return id
  }
  let id = await signInAnew()
  scripted.dismissed.add('m-1')
  expect(await Promise.all([cloud.isMemberRefused(id), cloud.isMemberRefused(id)])).toEqual([true, true])
  expect([await cloud.isMemberRefused(id), await cloud.isMemberDismissed(id)]).toEqual([true, true])
  // Four questions cost two requests: the refused renewal and the check with the installation's
  // credentials. The first two share one promise, the later two the answer still held.
  expect(scripted.requests).toHaveLength(2)

  id = await signInAnew()
  // The member's renewal is now refused, as with a sign-in that has ended. The installation's own
  // credentials still find the same member in the same organisation.
  t.env.variables.KAVRO_ENTITLEMENTS_PATH = '/refused/to/everybody'
  expect(await cloud.isMemberRefused(id)).toBe(false)
  delete t.env.variables.KAVRO_ENTITLEMENTS_PATH

  // That the installation's credentials are outdated says nothing about the member.
  id = await signInAnew()
  const { instance_id: instanceId, instance_token: encryptedToken } = t.kavroDb.getInstanceCredentials()!
  // This sign-in renews the token, which makes the one read above outdated; the next line puts the
  // old one back.
  id = await signInAnew()
  t.kavroDb.saveInstanceCredentials({ instanceId, encryptedToken })
  t.env.variables.KAVRO_ENTITLEMENTS_PATH = '/refused/to/everybody'
  // The cloud's 409 makes the standing unclear: the member is refused for now, but not dismissed.
  expect([await cloud.isMemberRefused(id), await cloud.isMemberDismissed(id)]).toEqual([true, false])
  delete t.env.variables.KAVRO_ENTITLEMENTS_PATH
  t.kavroDb.clearInstanceCredentials()

  id = await signInAnew()
  scripted.isDown = true
  // When the cloud can't be reached and no earlier answer exists for this sign-in, the member
  // counts as accepted.
  expect(await cloud.isMemberRefused(id)).toBe(false)
  // No such user, hence no refresh token: accepted without asking the cloud.
  expect(await cloud.isMemberRefused(999)).toBe(false)
})

test('a renewal may be told to store nothing, and asks once for many requests', async () => {
  t = await createTestCloud({ KAVRO_PROVISION_ON_REFRESH: 'false' }, { ai: ai('small') })
  const { id } = await t.signIn()
  t.scripted.configuration = { ai: ai('large') }
  t.scripted.requests.length = 0
  // The three calls start before any has finished, so they share one request, and each gets the
  // user.
  const renewals = await Promise.all([1, 2, 3].map(() => t.cloud.refreshKavroSessionForUser(id)))
  expect(renewals.map(({ user }) => user?.id)).toEqual([id, id, id])
  expect(t.scripted.requests).toHaveLength(1)
  // The cloud already sends "large", but with the variable at "false" the renewal leaves the
  // stored model alone.
  expect(t.kavroDb.getOrg('org-1')?.ai_model).toBe('small')
})

test('devices are paired and woken through the cloud, with the credentials of the installation', async () => {
  t = await createTestCloud()
  expect(t.cloud.resolveInstanceCredentials()).toBeNull()
  await t.signIn()
  const first = t.cloud.resolveInstanceCredentials()!
  expect(first).toMatchObject({
    source: 'enrolled',
    instanceToken: expect.stringMatching(/^instance-secret-/),
  })

  // The redirect isn't followed, because the code has to be read from its location header.
  const sentBack = await fetch(`${t.scripted.url}/login?return_to=http://device.example/`, {
    redirect: 'manual',
  })
  const code = new URL(sentBack.headers.get('location')!).searchParams.get('code')!
  expect(await t.cloud.exchangeCloudHandoff(code, first)).toMatchObject({ sub: 'm-1' })
  // A code is good for one exchange; the second attempt gets 401.
  await expect(t.cloud.exchangeCloudHandoff(code, first)).rejects.toMatchObject({ status: 401 })

  // The cloud has renewed the token. So it does for a sign-in that fails afterwards.
  t.env.variables.KAVRO_ENTITLEMENTS_PATH = '/nowhere'
  await expect(t.signIn()).rejects.toThrow()
  // Read again, since `first` holds a token that has been replaced by now.
  const own = t.cloud.resolveInstanceCredentials()!

  const address = { platform: 'apns', address: 'a', environment: 'production' }
  // The slash in the id has to be encoded as %2F, or it would split the path of the request.
  expect(await t.cloud.putOzaWakeAddress('b/1', { ...address, bundle: null }, own)).toBeNull()
  expect(t.scripted.requests.at(-1)).toMatchObject({
    what: 'PUT /api/instances/self/wake-addresses/b%2F1',
    body: address,
  })
  expect(await t.cloud.sendOzaWake({ deliveryId: 'd' }, own)).toEqual({ accepted: true, ref: 'w-1' })
  const stranger = { ...own, instanceToken: 'guessed' }
  await expect(t.cloud.deleteOzaWakeAddress('b', stranger)).rejects.toMatchObject({ status: 401 })
  t.scripted.isDown = true
  // Nobody has answered, so the status is null, unlike the 401 of a refusal above.
  await expect(t.cloud.sendOzaWake({}, own)).rejects.toMatchObject({ status: null })

  // With both variables set, the environment takes precedence over the enrolment that is still
  // stored.
  Object.assign(t.env.variables, { KAVRO_INSTANCE_ID: 'i', KAVRO_INSTANCE_TOKEN: 't' })
  expect(t.cloud.resolveInstanceCredentials()).toEqual({ instanceId: 'i', instanceToken: 't', source: 'env' })
})
