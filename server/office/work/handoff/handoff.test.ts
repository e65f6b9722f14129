/*
 * Exercises handing part of a conversation's job to another workspace, against real folders and a
 * real store, with only the notices and a few surroundings faked. A takeover first lists its
 * materials, a draft then refers to them by ref, and the user confirms or declines by draft id.
 * Confirming is what starts a run and puts the files into the receiving inbox. The fixture is
 * rebuilt before each test, so a test may freely change its clock, epoch and folders.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { createCapabilityDirectory } from '../directory/capabilityDirectory.ts'
import { createRecovery } from '../execution/recovery.ts'
import { WORK_INBOX_DIR } from '../limits.ts'
import { createTakeBackWorks } from '../returnedMember.ts'
import { createTestService } from '../service/testService.ts'
import { createHandoffMaterials } from './handoffMaterials.ts'
import { createHandoffService } from './handoffService.ts'

/**
 * Relative, so that it can be joined to the receiving workspace's path; the tests look there for
 * leftovers.
 */
const STAGING = join(WORK_INBOX_DIR, '.handoff-staging')

/** A conversation in "sales" from which a part of the job goes to "finance". */
async function createTestHandoff() {
  // The hand-over parts below share this store and clock, so passing time or changing a row here
  // is felt by all of them.
  const it = await createTestService()
  const { env, store, clock, service, needs } = it
  const sales = it.addWorkspace('sales')
  const finance = it.listed.find(({ name }) => name === 'finance')!
  const directory = createCapabilityDirectory(env.log, needs as never, store)
  const materials = createHandoffMaterials(env, needs as never, { store, clock })
  // Spies, so that a test can count how often the user was asked. Writing always succeeds.
  const notices = { republishNotice: vi.fn(), writeNotice: vi.fn(async () => ({ ok: true })) }
  const parts = { store, clock, service, directory, materials, notices, executionReady: () => true }
  const handoff = createHandoffService(env, needs as never, parts)
  // The takeover id decides what counts as the same request: the default gives the first takeover
  // again, another id a fresh one that has listed nothing yet.
  const ctx = (takeoverId = 'tko_1', kind: 'handoff' | 'follow' = 'handoff') => {
    const scope = { userId: '1', workspaceId: 'sales', conversationId: 's1' }
    const takeover = it.takeover('交出去', { takeoverId, kind, scope, inboundFileRefs: ['明细.csv'] })
    return it.ctx('交出去', { projectName: 'sales', sessionId: 's1', takeover })
  }
  // Evidence "staff:emp-1" is accepted only with this entry; the second test shows an unknown
  // member being refused.
  it.staff.push({ id: 'emp-1' })
  const source = join(sales.fullPath, '明细.csv')
  writeFileSync(source, 'a,b')
  return {
    ...it,
    handoff,
    materials,
    notices,
    ctxOf: ctx,
    source,
    inbox: join(finance.fullPath, WORK_INBOX_DIR),
    staging: join(finance.fullPath, STAGING),
    finance,
    // Lists before it drafts, in the same context, because a draft may only name refs that its own
    // takeover has been shown.
    async draft(takeoverId = 'tko_1') {
      const asking = ctx(takeoverId)
      const listed = (await handoff.listSessionMaterials(asking)) as { materials: { ref: string }[] }
      const given = await it.delegation(asking, { evidenceRefs: ['staff:emp-1'] })
      const files = listed.materials.map(({ ref }) => ({ ref }))
      const drafted = await handoff.draftHandoff(asking, { ...given, userChoice: true, materials: files })
      return { files, given, ...(drafted as { draftId: string; replayed: boolean }) }
    },
  }
}

let it: Awaited<ReturnType<typeof createTestHandoff>>
beforeEach(async () => {
  it = await createTestHandoff()
})
afterEach(() => it.end())

/**
 * Turns success into "ok" and a rejection into its code, so that outcomes compare as plain
 * strings. An error without a code gives undefined and matches no expected answer.
 */
const codeOf = (answer: Promise<unknown>) =>
  answer.then(
    () => 'ok',
    ({ code }) => code,
  )

test('only what this takeover was shown can go along, and it asks the user once', async () => {
  const { draftId, files, given } = await it.draft()
  const { draftHandoff } = it.handoff
  // The same takeover drafting again gets the first draft back, which is why a single notice is
  // counted at the end.
  expect(await it.draft()).toMatchObject({ draftId, replayed: true, files })
  const input = { ...given, materials: files }
  // These refs were listed for tko_1; tko_2 has not listed anything, so they mean nothing there.
  expect(await codeOf(draftHandoff(it.ctxOf('tko_2'), input))).toBe('WORK_INPUT_UNAVAILABLE')
  expect(await codeOf(draftHandoff(it.ctxOf('tko_2', 'follow'), input))).toBe('WORK_PERMISSION_REQUIRED')
  const skillOnly = { ...given, evidenceRefs: ['skill:review'] }
  expect(await codeOf(draftHandoff(it.ctxOf('tko_2'), skillOnly))).toBe('WORK_HANDOFF_CAPABILITY_ONLY')
  // 25 × 3,600,000 ms is 25 hours, after which even the takeover that listed the refs can't use
  // them any more.
  it.clock.pass(25 * 3_600_000)
  expect(await codeOf(draftHandoff(it.ctxOf(), input))).toBe('WORK_INPUT_UNAVAILABLE')
  expect(it.notices.writeNotice).toHaveBeenCalledOnce()
  // A draft is only a question: no work exists until the user agrees.
  expect(it.store.countActiveWorks({ localEpoch: it.state.localEpoch, ownerUserId: '1' })).toBe(0)
})

test('whatever the user is asked to agree to can be carried out', async () => {
  // Somebody else could do it as well; the card says who does.
  it.addWorkspace('twin')
  const given = await it.delegation(it.ctxOf(), { evidenceRefs: ['staff:emp-1'] })
  const draft = (more: object) =>
    it.handoff.draftHandoff(it.ctxOf(), { ...given, materials: [], ...more }) as Promise<{ draftId: string }>
  const contract = { ...given.contract, goal: '汇总 out/a.csv' }
  // The goal names a file while the materials are empty, so the draft is refused before any notice
  // goes out.
  expect(await codeOf(draft({ contract }))).toBe('WORK_SCOPE_UNCLEAR')
  expect(await codeOf(draft({ evidenceRefs: ['staff:nobody'] }))).toBe('WORK_TARGET_EVIDENCE_INVALID')
  expect(it.notices.writeNotice).not.toHaveBeenCalled()
  const { draftId } = await draft({})
  const other = { ...it.ctx(), userId: '2' }
  for (const answer of [
    it.handoff.confirmHandoff(other, draftId),
    it.handoff.declineHandoff(other, draftId),
  ]) {
    // A stranger learns no more than that there is no such draft, and the owner's confirmation
    // below still works, so the stranger's refusal changed nothing.
    expect(await codeOf(answer)).toBe('WORK_NOT_FOUND')
  }
  expect(await it.handoff.confirmHandoff(it.ctx(), draftId)).toMatchObject({ status: 'confirmed' })
})

test('a workspace that takes the name of a removed one gets nothing that was meant for that one', async () => {
  const press = ({ draftId }: { draftId: string }) => codeOf(it.handoff.confirmHandoff(it.ctx(), draftId))
  const removed = await it.draft()
  // Withdraws by folder name, which the newcomer shares. Only drafts made before this moment are
  // hit; the one drafted next stays valid.
  it.store.withdrawHandoffDraftsTo(basename(it.finance.fullPath))
  const present = await it.draft('tko_2')
  expect([await press(removed), await press(present)]).toEqual(['WORK_STATE_CONFLICT', 'ok'])
})

/** What happens after a kill between the accepted work and its run, and what comes of the work. */
const COURSES: Record<string, [steps: string[], answers: string[], phase: string | null, files: string[]]> = {
  'the user presses again': [['confirm'], ['ok'], null, ['明细.csv']],
  'the server looks after it': [['start', 'start', 'confirm'], ['ok', 'ok', 'ok'], null, ['明细.csv']],
  'the user says no': [['decline', 'start'], ['ok', 'ok'], 'canceled', []],
  'it has ended, and nothing says that it had begun': [
    ['confirm unnoted', 'end', 'decline', 'confirm'],
    ['ok', 'ok', 'WORK_STATE_CONFLICT', 'ok'],
    null,
    ['明细.csv'],
  ],
  'its file was edited': [
    ['edit', 'confirm', 'start', 'confirm'],
    ['ok', 'WORK_INPUT_UNAVAILABLE', 'ok', 'WORK_STATE_CONFLICT'],
    'failed',
    [],
  ],
}

test.each(Object.entries(COURSES))('a hand-over that was cut off: %s', async (_, course) => {
  const [steps, answers, phase, files] = course
  const { draftId } = await it.draft()
  const draft = it.store.getHandoffDraftForHost(draftId)!
  const { target, contract } = draft
  // Puts the store where a kill would leave it: the work is accepted under the draft's request ref
  // and fingerprint, but has no run. A later confirmation has to find this work instead of
  // accepting a second one.
  const { workId } = it.accept({
    origin: { ...draft.source, requestRef: `handoff:${draftId}` },
    requestFingerprint: contentHash({ handoff: draftId, target, contract }),
    originKind: 'space_handoff',
    contract: contract!,
  })
  const recovery = createRecovery(it.env, it.needs, { ...it, ...it.execution, handoff: it.handoff })
  const presses: Record<string, () => unknown> = {
    confirm: () => it.handoff.confirmHandoff(it.ctx(), draftId),
    'confirm unnoted': () => {
      // The first attempt to mark the draft reports false and writes nothing, so the draft doesn't
      // show that its work has begun. Later calls reach the store again.
      vi.spyOn(it.store, 'setHandoffDraftState').mockReturnValueOnce(false)
      return it.handoff.confirmHandoff(it.ctx(), draftId)
    },
    end: () => it.execution.ends.end(it.store.getWorkForHost(workId)!, 'incomplete', { reason: 'x' }),
    decline: () => it.handoff.declineHandoff(it.ctx(), draftId),
    start: recovery.reconcileContinuousWork,
    edit: () => writeFileSync(it.source, 'changed'),
  }
  const given: string[] = []
  // One after the other, since each step builds on the last. Promise.try also turns a synchronous
  // throw into a rejection, and a step without a promise, such as the edit, into "ok".
  for (const step of steps) given.push(await codeOf(Promise.try(presses[step]!)))
  expect(given).toEqual(answers)
  const work = it.store.getWorkForHost(workId)!
  // A null phase means that a run must exist, whatever the phase is. With "canceled", both sides
  // must read false and "canceled".
  expect([work.run !== null, phase ?? work.phase]).toEqual([phase === null, work.phase])
  // However often it is started or confirmed, there is one attempt: start, start, confirm still
  // gives 1.
  expect(it.store.listAttempts(workId)).toHaveLength(phase === null ? 1 : 0)
  const folder = join(it.inbox, workId, 'handoff')
  expect(existsSync(folder) ? readdirSync(folder) : []).toEqual(files)
  expect(existsSync(it.staging) ? readdirSync(it.staging) : []).toEqual([])
})

test('a member who comes back can still say yes, also where the first yes was cut off', async () => {
  const [open, cutOff] = [await it.draft(), await it.draft('tko_2')]
  const { localEpoch: former } = it.state
  const { source } = it.store.getHandoffDraftForHost(cutOff.draftId)!
  const origin = { ...source, requestRef: `handoff:${cutOff.draftId}` }
  const { workId } = it.accept({ origin, originKind: 'space_handoff' })
  // Switches the installation to another epoch and at once runs the take-back, which the trailing
  // call does. The former epoch belongs to o-1, so only a return to that organisation brings its
  // drafts back.
  const changeTo = (localEpoch: string, orgId: string) => {
    it.epoch.current = { localEpoch }
    const prevEpochs = [
      { localEpoch: former, orgId: 'o-1', sub: 's-1' },
      { localEpoch: 'elsewhere', orgId: 'o-2', sub: 's-1' },
    ]
    const identity = { currentEpoch: () => ({ localEpoch, orgId, sub: 's-1', prevEpochs }) as never }
    createTakeBackWorks(it.env, { identity, assistant: { followupClosedAt: () => null } }, it)()
  }
  const press = ({ draftId }: { draftId: string }) => codeOf(it.handoff.confirmHandoff(it.ctx(), draftId))
  changeTo('elsewhere', 'o-2')
  expect(await press(open)).toBe('WORK_NOT_FOUND')
  changeTo('back', 'o-1')
  // The open draft came back, but the other one's work from the former epoch has not ended, and
  // its draft stays out of reach.
  expect([await press(open), await press(cutOff)]).toEqual(['ok', 'WORK_NOT_FOUND'])
  // Cancelled under the former epoch, to which the work still belongs. The next take-back then
  // brings the draft back, and pressing it reports a conflict.
  it.store.requestCancel({ localEpoch: former, ownerUserId: '1' }, workId, { source: 'refused' })
  changeTo('back', 'o-1')
  expect(await press(cutOff)).toBe('WORK_STATE_CONFLICT')
})

test('the clean-up after a hand-over leaves alone what is not its own', async () => {
  const { draftId } = await it.draft()
  const own = join(it.env.root, 'own')
  // Lies outside the staging folder but has a draft-like name, so following a link would be
  // noticed by the loss of this letter.
  const kept = join(own, 'whd_mine', 'letter.txt')
  mkdirSync(join(own, 'whd_mine'), { recursive: true })
  writeFileSync(kept, 'dear')
  for (const name of [draftId, 'whd_forgotten', 'notes'])
    mkdirSync(join(it.staging, name), { recursive: true })
  symlinkSync(join(own, 'whd_mine'), join(it.staging, 'whd_link'))
  // Only whd_forgotten goes: the draft's own folder is still needed, "notes" has no draft-like
  // name, and whd_link is a link.
  expect(await it.handoff.cleanupHandoffStaging()).toBe(1)
  expect(readdirSync(it.staging).sort()).toEqual([draftId, 'notes', 'whd_link'].sort())

  rmSync(it.staging, { recursive: true })
  // Now the staging folder itself is a link. Clean-up must remove nothing through it, and a
  // confirmation must fail rather than write there.
  symlinkSync(own, it.staging)
  expect(await it.handoff.cleanupHandoffStaging()).toBe(0)
  expect(await codeOf(it.handoff.confirmHandoff(it.ctx(), draftId))).toBe('WORK_INPUT_UNAVAILABLE')
  expect([existsSync(kept), readdirSync(own)]).toEqual([true, ['whd_mine']])

  // Its disk is away; the others have their turn.
  rmSync(it.finance.fullPath, { recursive: true })
  // A missing workspace folder counts as nothing to clean and doesn't make the call fail.
  expect(await it.handoff.cleanupHandoffStaging()).toBe(0)
})
