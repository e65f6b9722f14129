/*
 * Builds cards from small facts and renders them at once, so that each case pins the wording a
 * user reads, above all the first line.
 */
import { expect, test } from 'vitest'
import type { Blocker, DeliveryEntry, ResultBody, Work } from '../store/records.ts'
import { blocker } from '../store/testStore.ts'
import { buildWorkBlockerCard, renderWorkBlockerText } from './blockerCard.ts'
import { buildWorkResultCard, renderWorkResultText } from './resultCard.ts'

/**
 * Has only what these cases need; as no names are passed either, the place is rendered as 目标空间.
 */
const work = {
  workId: 'wk_1',
  title: '周汇总',
  target: { workspaceId: 'finance', projectName: 'finance', executor: { kind: 'workspace' } },
} as unknown as Work

const report = (revision: number, state: DeliveryEntry['state'] = 'published'): DeliveryEntry => ({
  key: 'report',
  required: true,
  state,
  deliveryId: 'd-1',
  revision,
  title: '周汇总表',
})

// Revision 2 against 1 is new and makes 1 the previous version. Revision 1 against 1 replaces
// nothing, so no such line appears. With no delivery at all, 1 is still listed as the previous
// one.
test.each<[what: string, deliveries: DeliveryEntry[], note: string, previous: string | null]>([
  ['a new version', [report(2)], '这是按你的修改出的新版', '上一版：周汇总表（第 1 版）'],
  ['the version of before', [report(1)], '还是上一版', null],
  ['nothing', [], '这次没有出新版', '上一版：周汇总表（第 1 版）'],
])('a revision that has brought %s is told as what it is', (_, deliveries, note, previous) => {
  const previousVersion = { revision: 1, resultId: 'r-1', phase: null, finishedAt: null }
  const body: ResultBody = {
    phase: deliveries.length > 0 ? 'succeeded' : 'incomplete',
    deliveries,
    previousVersion: {
      ...previousVersion,
      deliveries: [{ deliveryId: 'd-1', revision: 1, title: '周汇总表' }],
    },
  }
  const lines = renderWorkResultText(buildWorkResultCard({ work, result: { outcomeId: 'r-2', body } })).split(
    '\n',
  )
  // The note closes the first line, hence the anchor; for an unchanged version 还是上一版 is only the
  // tail of a longer note.
  expect(lines[0]).toMatch(new RegExp(`${note}$`))
  expect(lines.find((line) => line.startsWith('上一版')) ?? null).toBe(previous)
})

test.each<[kind: Blocker['kind'], reason: object, headline: string]>([
  ['paused', {}, '已暂停，说“继续”就接着做'],
  ['resource_unavailable', { broughtMaterial: true }, '收到了你的补充，但现在还不能接着做'],
  ['resource_unavailable', { broughtMaterial: false }, '现在还不能接着做'],
  ['resource_unavailable', { code: 'employee_away' }, '做它的员工不在工作空间里，先停在这里'],
])('a work that waits (%s, %o) says for what', (kind, reason, headline) => {
  // A baseline of 3 keeps the zero check out of play, so broughtMaterial alone separates the
  // second case from the third.
  const wait = { ...blocker(kind), reason, supplementBaseline: 3 } as Blocker
  const text = renderWorkBlockerText(buildWorkBlockerCard({ work, blocker: wait }))
  expect(text.split('\n')[0]).toBe(`委托工作「周汇总」${headline}（目标空间）`)
})
