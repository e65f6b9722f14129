/*
 * Checks the notices in which the assistant speaks of works: their wording across many
 * combinations, their way through JSON and back, and the life of the handoff question. The
 * question is built once from an open draft and then projected onto later states of that draft at
 * a given time. All times are fixed, so expiry doesn't depend on the day of the run.
 */
import { expect, test } from 'vitest'
import type { TakeoverEffect } from '../../../agent/rooms/store/takeoverView.ts'
import type { HandoffDraft, Revision, Work } from '../store/records.ts'
import { contract } from '../store/testStore.ts'
import {
  buildClaimNotice,
  buildHandoffConfirmNotice,
  buildLocationNotice,
  buildPauseNotice,
  buildRevisionNotice,
  buildTakeoverFailedNotice,
  buildTakeoverRefusedNotice,
  parseWorkNotice,
  projectHandoffConfirmNotice,
  renderWorkNoticeText,
} from './workNotice.ts'

const work = { workId: 'wk_1', title: '周汇总', contract } as unknown as Work
const names = { workspaceName: '费用', employeeName: '小王' }
const draft: Pick<HandoffDraft, 'draftId' | 'contract' | 'target' | 'state' | 'expiresAt' | 'workId'> = {
  draftId: 'whd_1',
  contract,
  target: { workspaceId: 'sales', executor: { kind: 'employee', employeeId: 'emp-1' } },
  state: 'awaiting_confirm',
  expiresAt: '2026-08-02T00:00:00.000Z',
  workId: null,
}
const NOW = Date.parse('2026-08-01T00:00:00Z')
const confirm = buildHandoffConfirmNotice({ draft, names, materials: ['明细.csv'] })
/**
 * Projects the same question anew for each state. The draft always carries wk_2 here, which lets
 * the cases show when a notice passes the work on.
 */
const settled = (state: HandoffDraft['state'], now = NOW) =>
  projectHandoffConfirmNotice(confirm, { ...draft, state, workId: 'wk_2' }, now)

const SOURCES: Revision['source'][] = [
  ...(['mivo_turn', 'room_takeover'] as const),
  ...(['execution_session', 'scope_narrowing'] as const),
]
const EFFECTS = ['next_start', 'queued', 'stopping', 'reopened', 'pending'] as const
const TAKEN: TakeoverEffect[] = ['claim', 'revision', 'supplement', 'narrowing', 'handoff_draft'].map(
  (type) => ({
    type,
    ref: 'wk_1',
  }),
)

// Four sources times five effects give 20 revision notices, next to the other kinds. The diff
// names many fields at once so that their wording is covered too.
test('the assistant speaks plainly of its works, and never of their inside', () => {
  const diff = {
    changed: ['goal', 'period', 'coverage', 'inputRefs', 'outputs', 'requirements', 'constraints'],
    coverage: { removed: ['销售部'], added: [] },
    addedRequirements: ['按部门分表'],
  }
  const notices = [
    buildClaimNotice({ work, names }),
    ...SOURCES.flatMap((source) =>
      EFFECTS.map((effect) =>
        buildRevisionNotice({ work, revision: { source, diff, userQuote: '改一下' }, effect, names }),
      ),
    ),
    buildPauseNotice({ work, names, expiresAt: draft.expiresAt }),
    buildLocationNotice({ work }),
    ...[confirm, settled('confirmed'), settled('declined'), settled('expired')],
    ...[[], TAKEN].map((committedEffects) => buildTakeoverFailedNotice({ takeover: { committedEffects } })),
    ...['takeover-busy', 'not-awaiting', 'store-unavailable'].map(buildTakeoverRefusedNotice),
  ]
  const forbidden =
    /[!！～]|\p{Extended_Pictographic}|您|亲[，爱]|辛苦|加油|别担心|workid|runid|revision|token|修订号|[工执][作行]编号|wk_|(?<!@)Oza/iu
  // The closing sentence of a settled question is spoken as well, so it is held to the same words.
  const spoken = notices.flatMap(({ lines, settled: end }) => [...lines, end ?? ''])
  expect(spoken.filter((line) => forbidden.test(line))).toEqual([])
  expect(notices.map((notice) => parseWorkNotice(JSON.stringify(notice)))).toEqual(notices)
  // Index 1 is the first revision notice, right after the claim; another order in the list above
  // would test a different notice.
  expect(renderWorkNoticeText(notices[1]!)).toContain('不再覆盖：销售部')
})

test('the question whether to hand a job over has buttons as long as it stands open', () => {
  expect(confirm.lines).toEqual([
    '交给：小王（「费用」）',
    '做什么：周汇总',
    '带上：明细.csv',
    '结果会回到这个会话。',
  ])
  // While the question is open the projection adds only settled: null, and wk_2 doesn't show.
  expect(settled('awaiting_confirm')).toEqual({ ...confirm, settled: null })
  expect(settled('confirmed')).toMatchObject({
    actions: [],
    workId: 'wk_2',
    settled: expect.stringContaining('已交出'),
  })
  // Two days after NOW is 3 August, past the expiry on 2 August. The stored state still says
  // awaiting_confirm, so the time alone closes the question.
  const late = settled('awaiting_confirm', NOW + 2 * 24 * 3_600_000)
  expect(late).toMatchObject({ actions: [], workId: null, settled: expect.stringContaining('过期') })
})
