import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createFactJournals } from './factJournals.ts'
import { createPlaybookFacts, type PlaybookFact } from './playbookFacts.ts'
import { createTestDuties } from './testDuties.ts'

let it: ReturnType<typeof createTestDuties>
let facts: ReturnType<typeof createPlaybookFacts>
let journals: ReturnType<typeof createFactJournals>
/**
 * This array and the map below outlive a single test, so `beforeEach` empties them. Otherwise
 * codes and playbooks from one test would show up in the next.
 */
const blocks: string[] = []
const managed = new Map<string, { dir: string; manifest: Record<string, unknown> }>()

beforeEach(() => {
  it = createTestDuties()
  blocks.length = 0
  managed.clear()
  const scope = {
    identity: { companyId: 'c-1', orgId: 'org-1', sub: 'm-1', employeeId: null, instanceId: 'i-1' },
    binding: { localEpoch: it.localEpoch, bindingId: null },
  }
  const identity = {
    assertCurrentEpoch(epoch: string) {
      // The code on the error matters, as a stale epoch is told from other failures by it.
      if (epoch !== it.localEpoch) throw Object.assign(new Error(epoch), { code: 'STALE_LOCAL_EPOCH' })
    },
    kavroDb: { getConfigVersion: () => 7 },
    localScope: () => scope,
  }
  // `HASH` is declared further down, which works because this runs only after the whole module has
  // been evaluated. The map is handed over by reference, so a test can still fill it later.
  const playbooks = { listManagedPlaybooks: async () => managed, fingerprintPlaybook: async () => HASH }
  const needs = { identity, playbooks } as never
  facts = createPlaybookFacts(it.env, needs, it.database, {
    ...it,
    // Stands after the spread so that this function is the one used, and the codes end up in
    // `blocks`.
    recordIdentityBlock: (code) => void blocks.push(code),
  })
  journals = createFactJournals(it.env, needs, facts)
})
afterEach(() => it.end())

const HASH = '0123456789abcdef'
const entry = {
  id: 'finance',
  catalog_id: 'catalog-1',
  owner_company_id: null,
  version: '1.0.0',
  manifestHash: HASH,
  checksum: 'a'.repeat(64),
}
const rows = () =>
  it.database.prepare<{ type: string; status: string }>('SELECT * FROM mivo_events ORDER BY rowid').all()
/**
 * Gives back the id of the event, by which the tests tell a repeated fact from a new one.
 */
const commit = (action: 'installed' | 'removed' | 'failed') => facts.commitFact(facts.syncFact(entry, action))

test('a definition is a fact once, and a new one when it was taken back meanwhile', () => {
  const first = commit('installed')
  expect(first).toEqual(expect.any(String))
  expect([commit('installed'), commit('installed')]).toEqual([first, first])
  expect(rows()).toHaveLength(1)
  // A copy with the same event id but another time must be refused, not taken for a repeat.
  // Cloning keeps the change away from the fact it was made from.
  const changed = structuredClone(facts.syncFact(entry, 'installed')!)
  changed.event.occurredAt = new Date(0).toISOString()
  expect(() => facts.commitFact(changed)).toThrow('EVENT_ID_CONTENT_CONFLICT')

  const removed = commit('removed')
  // The definition is the same as at first, but the removal in between makes it a new event. Four
  // rows result, although 'installed' was committed five times.
  const again = commit('installed')
  expect(again).not.toBe(first)
  expect(commit('installed')).toBe(again)
  expect(commit('removed')).not.toBe(removed)
  expect(rows().map(({ type }) => type.split('.').at(-2))).toEqual(['ready', 'removed', 'ready', 'removed'])
})

test('what the organisation can’t use is no fact, and is told', () => {
  // The checksum must have its proper form, and a missing catalogue id is refused just the same.
  expect(facts.syncFact({ ...entry, checksum: 'short' }, 'installed')).toBeNull()
  expect(blocks).toEqual(['BLUEPRINT_EVENT_EVIDENCE_INVALID'])
  expect(facts.syncFact({ ...entry, catalog_id: undefined }, 'installed')).toBeNull()
})

const playbook = {
  id: 'finance',
  source: 'cloud',
  manifestHash: HASH,
  manifest: { meta: { version: '1.0.0' } },
  cloud: { catalog_id: 'catalog-1', owner_company_id: null, orgId: 'org-1' },
}

test('what was written only into the files before a kill is brought in, once', async () => {
  const state = it.env.paths.getLocalPlaybooksStateDir()
  mkdirSync(join(state, 'sync-facts'), { recursive: true })
  const applied = { status: 'APPLIED', appliedVersion: '1.0.0', appliedHash: HASH }
  const fact = facts.applicationFact(playbook, applied)!
  const former: PlaybookFact = structuredClone(fact)
  // A fact from another epoch leaves the pending list but adds no committed row.
  former.event.scope.binding.localEpoch = '00000000-0000-4000-8000-000000000000'
  const file = join(state, 'finance.json')
  writeFileSync(file, JSON.stringify({ status: 'APPLIED', pendingFacts: [former, fact] }))
  const journal = join(state, 'sync-facts', 'removed.json')
  const pendingFact = facts.syncFact(entry, 'removed')
  // The removal is pending while its directory, here the state folder itself, still exists. So the
  // journal has to stay and no 'removed' may be committed.
  writeFileSync(journal, JSON.stringify({ pendingFact, removalDirectory: state }))
  managed.set('finance', { dir: state, manifest: { ...entry, orgId: 'org-1' } })
  // Belongs to another organisation than the one in the scope, so it must not add a second
  // 'ready'.
  managed.set('other', { dir: state, manifest: { ...entry, catalog_id: 'catalog-2', orgId: 'org-2' } })

  // Two rounds stand for two starts; the second finds everything done and adds nothing.
  for (let start = 0; start < 2; start++) await journals.recoverPlaybookFacts()
  const committed = rows().filter(({ status }) => status === 'committed')
  expect(committed.map(({ type }) => type.split('.').at(-2))).toEqual(['changed', 'ready'])
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ status: 'APPLIED', pendingFacts: [] })
  // Its folder is still there.
  expect(JSON.parse(readFileSync(journal, 'utf8'))).toMatchObject({ removalDirectory: state })
})

test('the same state is one fact until something else was the case', () => {
  // Only a change of state counts: APPLYING, APPLIED, APPLYING, APPLIED remain of the six, which
  // makes four rows.
  for (const status of ['APPLYING', 'APPLYING', 'APPLIED', 'APPLIED', 'APPLYING', 'APPLIED']) {
    facts.commitFact(facts.applicationFact(playbook, { status }))
  }
  expect(rows()).toHaveLength(4)
})

test('a playbook that its user builds while they talk about it wakes nobody', () => {
  commit('installed')
  const work = it.works.ensureWork({
    localEpoch: it.localEpoch,
    catalogId: 'catalog-1',
    dutyId: 'blueprint-maintenance',
  })
  // Nobody else holds the turn, so `enter` gives the leaving function at once. The failure is
  // committed while the turn is held, as if the user were talking about this work.
  const leave = it.workTurns.enter(work.workKey, { onWait() {} }) as () => void
  facts.commitFact(facts.applicationFact(playbook, { status: 'FAILED_PARTIAL', operation: { id: 'p-1' } }))
  leave()
  // The event is noted on the work, which goes on waiting for the user.
  expect(it.works.getWork(work.workKey)).toMatchObject({
    state: 'waiting_user',
    inputEventIds: [expect.any(String)],
  })
})

test('its user has to hear of a playbook as long as it isn’t built here', async () => {
  const folder = join(it.env.paths.getCloudPlaybooksDir(), 'finance')
  mkdirSync(folder, { recursive: true })
  // The line break and the outer spaces are there on purpose: the name has to come out on one
  // line, trimmed, as '财务 小组'.
  writeFileSync(join(folder, 'playbook.json'), JSON.stringify({ meta: { name: ' 财务\n小组 ' } }))
  commit('installed')
  await it.look()
  const duty = it.duties.getDuty('blueprint-maintenance')!
  const [work] = it.works.listWorksToLookAt(it.localEpoch)
  // Only a definite false obliges the assistant. Null, where it isn't known, is treated like true.
  const reasons = [false, true, null].map((isApplied) => {
    it.held.isPlaybookApplied = isApplied
    return duty.mustReason(work!)
  })
  expect(reasons).toEqual(['needs_action', null, null])
  expect(duty.subjectName(work!)).toBe('财务 小组')
  expect(duty.noticeView({ subjectName: '财务小组' } as never, null).text).toBe(
    '公司下发了团队配置「财务小组」，还没有组建',
  )
  // Set back to false, so that the null below can only come from the removal.
  it.held.isPlaybookApplied = false
  commit('removed')
  expect(duty.mustReason(work!)).toBeNull()
})
