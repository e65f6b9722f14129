/*
 * Drives a test cloud and checks what reaches the disc, the assistant and the cloud as playbooks
 * are published, fail and are withdrawn. The neighbours are stubs, except that the list of managed
 * playbooks is read from the real folder. A fresh cloud is built and signed in before each test,
 * and the stubs write what they hear into the shared `facts` and `blocks`. Tests set what the
 * scripted cloud will answer, then call `beat` or a forced reconciliation, and look at the facts,
 * log lines and recorded requests that follow.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openBrowser } from '../../../test/kit/browser.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { createListManagedPlaybooks } from '../../office/playbooks/manifest/managedPlaybooks.ts'
import type { CloudNeeds } from './index.ts'
import { createTestCloud, restoreOlderBackup, type TestCloud } from './testCloud.ts'

/** The organisation's playbooks on their way here, and what is told of them. */

let t: TestCloud
let folder: string
/** What the assistant hears, and whether it was true then. */
let facts: object[]
let blocks: Set<string>
/** How far a playbook has come here. */
let status: string

const definitionAt = (id: string) => join(folder, id, 'playbook.json')
/**
 * Built once for the file, although `t` changes with each test: its functions look up `t`, `HASH`
 * and `status` when they are called, not when this object is made.
 */
const playbooks = asNeighbours<CloudNeeds['playbooks']>({
  listManagedPlaybooks: () => createListManagedPlaybooks(t.env)(),
  fingerprintPlaybook: async () => HASH,
  settleOrganisation: async () => {},
  loadPlaybook: async (id) => ({ id, manifestHash: HASH, cloud: MARK }),
  // The status is read at the moment of the call, so a test can change it between the asking for a
  // report and its sending. The one entry in `overrides` is what the receipt counts as
  // `override_count: 1`.
  readApplicationJournal: async () => ({
    status,
    appliedVersion: '1.0.0',
    appliedHash: HASH,
    operation: null,
    overrides: [1],
  }),
  loadPlaybookState: async () => ({ runs: [] }),
})

const HASH = '0123456789abcdef'
const MARK = { catalog_id: 'cat-1', orgId: 'org-1', version: '1.0.0' }

beforeEach(async () => {
  facts = []
  blocks = new Set()
  const assistant = asNeighbours<CloudNeeds['assistant']>({
    // The key joins action and version, as in "installed 1.0.0". The evidence is the revision
    // filed under the entry's catalogue id, and stays undefined for an entry without one.
    syncFact: (entry, action, { code, targetEvidenceByCatalog = {} } = {}) => ({
      key: `${action} ${entry.version}`,
      action,
      ...(code && { code }),
      evidence: targetEvidenceByCatalog[String(entry.catalog_id)]?.revision,
    }),
    // Whether the definition exists is looked up while the fact is being told, because a look
    // after the test's steps could not show which came first.
    commitFact: (fact) => void facts.push({ ...fact, isHere: existsSync(definitionAt('team')) }),
    // Facts can also come by way of a journal file. They land in the same list, so the tests
    // compare one sequence whichever way was taken.
    async flushFactJournal(file) {
      const { pendingFact } = JSON.parse(readFileSync(file, 'utf8'))
      facts.push({ ...pendingFact, isHere: existsSync(definitionAt('team')) })
    },
    recordIdentityBlock: (code: string) => void blocks.add(code),
    resolveIdentityBlock: (code: string) => void blocks.delete(code),
    changesetOwned: () => true,
    adviceOwned: () => false,
  })
  t = await createTestCloud({}, {}, { playbooks, assistant })
  // Set before the sign-in, since `definitionAt` needs the folder as soon as a fact is told.
  folder = join(t.env.root, 'mivo', 'playbooks-cloud')
  await t.signIn()
})
afterEach(async () => {
  // Some tests replace a clock. Putting it back here also covers a test that fails halfway, so the
  // next one starts with real time.
  vi.useRealTimers()
  await t.env.end()
})

const release = (version: string) => ({ version, manifestHash: HASH, checksum: `sha256:${'a'.repeat(64)}` })
/**
 * Registers a real zip with the scripted cloud as a side effect and returns the entry that
 * declares it. `more` is spread last so that a test can overrule what the bundle brought, such as
 * its checksum.
 */
const playbook = (version: string, more = {}) => {
  const manifest = JSON.stringify({ meta: { id: 'team' }, version })
  const bundle = t.scripted.bundle(`team-${version}`, zipSync({ 'playbook.json': Buffer.from(manifest) }))
  return {
    id: 'team',
    name: '财务小组',
    catalog_id: 'cat-1',
    version,
    manifest_hash: HASH,
    ...bundle,
    ...more,
  }
}
/**
 * Needs a signed-in installation, because the scope is copied from the current epoch. The revision
 * also makes the event id: "1" becomes "11111111" in its first group, so different revisions give
 * different events.
 */
function targetChanged(revision: string, version: string, bindingId = 'b-1') {
  const { instanceId, companyId, orgId } = t.identity.currentEpoch()!
  return {
    eventId: `${revision.repeat(8)}-0000-0000-0000-000000000000`,
    type: 'kavro.playbook.target.changed.v1',
    schemaVersion: 1,
    source: 'cloud',
    occurredAt: '2027-01-01T00:00:00.000Z',
    scope: {
      identity: { companyId, orgId, employeeId: 'e-1', instanceId },
      binding: { localEpoch: null, bindingId },
    },
    subject: { kind: 'playbook', id: 'cat-1', revision },
    correlationId: '33333333-0000-0000-0000-000000000000',
    causationId: null,
    data: {
      catalogId: 'cat-1',
      ownerCompanyId: null,
      playbookKey: 'team',
      previous: null,
      target: release(version),
      configVersion: 1,
      reason: 'published',
    },
  }
}
/**
 * Requests pile up over the whole test, so the counts expected below are running totals, not what
 * the last step added.
 */
const asked = (path: string) => t.scripted.requests.filter(({ what }) => what.includes(path))
/**
 * Receiving comes first, so that what the feed has just brought is processed in the same beat.
 */
const beat = async () => {
  await t.cloud.receiveInstanceEvents()
  await t.cloud.processInstanceEvents()
}

test('a playbook arrives when the feed says so, and its fact is told once it is there', async () => {
  // Only this clock stands still; real timers go on running, which the requests over HTTP and the
  // polling rely on.
  vi.useFakeTimers({ toFake: ['performance'] })
  t.scripted.configuration = { playbooks: [playbook('1.0.0')] }
  // The malformed event stands in front on purpose: it must be skipped with one log line and not
  // hold up the one behind it.
  t.scripted.events = ['nonsense', targetChanged('1', '1.0.0')]
  await beat()
  // One fact, not two, and the playbook was already on the disc when it was told. Evidence "1" is
  // the revision of the event.
  expect(facts).toEqual([{ key: 'installed 1.0.0', action: 'installed', evidence: '1', isHere: true }])
  expect((await createListManagedPlaybooks(t.env)()).get('team')!.manifest).toMatchObject({
    managedBy: 'kavro-cloud',
    orgId: 'org-1',
    manifestHash: HASH,
    locked: false,
  })
  expect(t.env.logged.filter((line) => line.includes('An event was skipped'))).toHaveLength(1)
  expect(t.cloud.instanceEventStatus(t.identity.currentEpoch())).toMatchObject({
    state: 'active',
    ackPending: false,
  })

  // Whoever calls at every beat asks the cloud every half minute.
  for (let count = 0; count < 5; count++) await beat()
  // Six beats have passed at the same clock reading, yet the total is two. The path of an
  // acknowledgement contains "/events" as well, so it would be counted here too.
  expect(asked('/events')).toHaveLength(2)
  const { localEpoch } = t.identity.currentEpoch()!
  // The next answer names another binding. Once the 30 seconds are over the feed is asked again,
  // and the installation must then begin a new local epoch.
  t.scripted.bindingId = 'b-2'
  vi.advanceTimersByTime(30_000)
  await beat()
  expect(t.identity.currentEpoch()!.localEpoch).not.toBe(localEpoch)

  facts = []
  // The checksum overrules the right one from the bundle, so version 2.0.0 is refused after
  // version 1.0.0 has been installed.
  t.scripted.configuration = { playbooks: [playbook('2.0.0', { checksum: 'f'.repeat(64) })] }
  // Forced, because the clock stands still and a second unforced look would answer "not-due".
  await t.cloud.reconcileBlueprints({ force: true })
  t.scripted.configuration = { playbooks: [] }
  await t.cloud.reconcileBlueprints({ force: true })
  // The failed update leaves the former version in place, hence `isHere: true`. The removal is
  // told after the folder has lost its definition.
  expect(facts).toMatchObject([
    { action: 'failed', code: 'BUNDLE_CHECKSUM_MISMATCH', isHere: true },
    { action: 'removed', isHere: false },
  ])
})

test('only a clear no asks the member to sign in, until the next yes', async () => {
  const reconcile = () => t.cloud.reconcileBlueprints({ force: true })
  // An unreachable cloud says nothing about the member, so the answer is blocked but no identity
  // block is recorded.
  t.scripted.isDown = true
  expect(await reconcile()).toEqual({ reason: 'blocked', code: 'KAVRO_CLOUD_UNAVAILABLE' })
  expect([...blocks]).toEqual([])
  t.scripted.isDown = false
  t.scripted.dismissed.add('m-1')
  expect(await reconcile()).toEqual({ reason: 'blocked', code: 'ENTITLEMENTS_AUTH_REQUIRED' })
  expect([...blocks]).toEqual(['ENTITLEMENTS_AUTH_REQUIRED'])
  t.scripted.dismissed.clear()
  // The elements are evaluated in order: the forced look notes the time, and the unforced one
  // right behind it falls within the shortest interval of 30 seconds.
  expect([await reconcile(), await t.cloud.reconcileBlueprints()]).toEqual([
    { reason: 'reconciled' },
    { reason: 'not-due' },
  ])
  expect([...blocks]).toEqual([])
})

test('nobody has to sign in because a device did, which has renewed the token meanwhile', async () => {
  const { instance_id: instanceId, instance_token: former } = t.kavroDb.getInstanceCredentials()!
  // Signing in again renews the token, which leaves `former` as the one that a slower device might
  // still hold.
  await t.signIn()
  const { instance_token: present } = t.kavroDb.getInstanceCredentials()!
  t.kavroDb.saveInstanceCredentials({ instanceId, encryptedToken: former })
  // Not awaited yet: the present token is stored while this look is under way, and the look must
  // end well without asking for a sign-in.
  const look = t.cloud.reconcileBlueprints({ force: true })
  t.kavroDb.saveInstanceCredentials({ instanceId, encryptedToken: present })
  expect(await look).toEqual({ reason: 'reconciled' })
  expect([...blocks]).toEqual([])

  blocks.add('ENTITLEMENTS_AUTH_REQUIRED')
  // The redirect is not followed, because the code has to be read from its address.
  const login = await fetch(`${t.scripted.url}/login?return_to=http://device.example/`, {
    redirect: 'manual',
  })
  const code = new URL(login.headers.get('location')!).searchParams.get('code')!
  await t.cloud.exchangeCloudHandoff(code, t.cloud.resolveInstanceCredentials()!)
  expect([...blocks]).toEqual([])
})

test('the organisation hears of an application once it can be reached, and how it is by then', async () => {
  const { localEpoch } = t.identity.currentEpoch()!
  // The sign-in has sent what was waiting: later it would take part.
  const sentAs = join(t.env.paths.getSorvaneDir(), 'playbook-receipts.json')
  await expect.poll(() => existsSync(sentAs)).toBe(true)
  await t.env.stateFiles.inTurn(sentAs, async () => {})
  t.scripted.isDown = true
  // The report is asked for while the playbook is still being applied and the cloud is down. The
  // log line shows that the attempt has failed before the cloud returns.
  status = 'APPLYING'
  await t.cloud.schedulePlaybookApplicationReport({ id: 'team' }, { localEpoch })
  await expect.poll(() => t.env.logged.some((line) => line.includes('has not heard'))).toBe(true)
  t.scripted.isDown = false
  // Changed before the next look, so a receipt that had kept the state from the time of asking
  // would say "APPLYING" and fail the test.
  status = 'APPLIED_WITH_OVERRIDES'
  await t.cloud.reconcileBlueprints({ force: true })
  await expect.poll(() => asked('/playbook-applications/cat-1')).toHaveLength(1)
  // A second look must not repeat a receipt that has arrived, which is why `more` stays empty.
  await t.cloud.reconcileBlueprints({ force: true })
  const [receipt, ...more] = asked('/playbook-applications/')
  expect(receipt!.body).toMatchObject({ status, applied: { version: '1.0.0' }, override_count: 1 })
  expect(more).toEqual([])
})

test('a cloud that knows this installation by another name hears of its playbooks once more', async () => {
  const receipts = () =>
    asked('/playbook-applications/cat-1').map(({ headers }) => headers['x-kavro-instance-id'])
  t.scripted.configuration = { config_version: 1, playbooks: [playbook('1.0.0')] }
  await t.cloud.reconcileBlueprints({ force: true })
  const { localEpoch, instanceId: former } = t.identity.currentEpoch()!
  await t.cloud.schedulePlaybookApplicationReport({ id: 'team' }, { localEpoch })
  await expect.poll(receipts).toEqual([former])

  await restoreOlderBackup(t)
  // Refused, and said once.
  for (let time = 0; time < 2; time++) {
    // The first round brings the total to two receipts and the second to three, each still under
    // the former id.
    await t.cloud.schedulePlaybookApplicationReport({ id: 'team' }, { localEpoch })
    await expect.poll(receipts).toHaveLength(2 + time)
  }
  await openBrowser().open(`${t.url}/api/auth/kavro/reconnect`, {})
  const { instanceId } = t.identity.currentEpoch()!
  expect(instanceId).not.toBe(former)
  // The new id brings one more receipt without another call from here, and the two refusals before
  // it left one log line between them.
  await expect.poll(receipts).toEqual([former, former, former, instanceId])
  expect(t.env.logged.filter((line) => line.includes('has not heard'))).toHaveLength(1)
  await t.signIn()
  // Neither another sign-in nor another look sends it again, so the total stays at four.
  await t.cloud.reconcileBlueprints({ force: true })
  expect(receipts()).toHaveLength(4)
})

test('what fails is named, and tried again after growing pauses', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { id } = t.accounts.userDb.listKavroCloudUsers()[0]!
  t.scripted.configuration = { config_version: 1, playbooks: [playbook('1.0.0')] }
  const contents = t.scripted.bundles.get('team-1.0.0')!
  // Cleared after `playbook` has registered the bundle: the entry still declares it, but fetching
  // it is answered with 404.
  t.scripted.bundles.clear()
  const tries = async (passedMs: number) => {
    vi.setSystemTime(Date.now() + passedMs)
    await t.cloud.reconcileBlueprints({ force: true })
    return asked('/storage/').length
  }
  // The second try comes at the same moment and is held back. After 31 seconds the bundle is
  // fetched again; another 31 seconds are too few, because the pause has grown.
  expect([await tries(0), await tries(0), await tries(31_000), await tries(31_000)]).toEqual([1, 1, 2, 2])
  // The run counts as done although its one playbook failed; the failure shows in the channel's
  // numbers and in the list.
  expect(t.cloud.getProvisionState(id, 'org-1')).toMatchObject({
    status: 'done',
    channels: { playbook: { total: 1, ok: 0, failed: 1, planned: true } },
    failures: [{ key: 'team', name: '财务小组', error: expect.stringContaining('404') }],
  })
  expect(await t.cloud.pendingDeclaredPlaybooks()).toEqual([{ id: 'team', name: '财务小组' }])

  const told: object[] = []
  t.cloud.onConfigChangeApplied((change) => told.push(change))
  t.scripted.bundles.set('team-1.0.0', contents)
  // With these 60 seconds, 91 have passed since the second failure, which is enough for the third
  // fetch, and now the bundle is there.
  expect(await tries(60_000)).toBe(3)
  expect(await t.cloud.pendingDeclaredPlaybooks()).toEqual([])
  const item = { channel: 'playbook', key: 'team', change: 'added', detail: { toVersion: '1.0.0' } }
  expect(told).toMatchObject([{ toVersion: '1', items: [item], owned: true }])
})
