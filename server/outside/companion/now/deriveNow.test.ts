/*
 * Checks how a list of items becomes the state that a device or the workbench shows, against a
 * fixed clock. item, closed and moment build inputs from defaults, and the tests override what a
 * case needs. The first test walks down the order of precedence, the second covers the return to
 * the workbench and the wording of durations, the third the examples for newcomers. Some results
 * also pass through validateNow, so that they keep to the contract.
 */
import { expect, test } from 'vitest'
import { validateNow } from '../../../../contracts/body/validators.ts'
import { awayDurationText, deriveBodyNow, deriveWorkbenchNow, type NowMoment } from './deriveNow.ts'
import type { NowItem } from './nowInputs.ts'

const NOW = Date.parse('2026-11-11T04:00:00Z')
/**
 * Negative minutes lie ahead: minutesAgo(-60) is a deadline in an hour.
 */
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString()

/**
 * The kind is what stands before the first colon, so 'turn:a:1' is a turn. By default an item is
 * unseen: revision 1 and no seen_revision.
 */
const item = (item_id: string, more: Partial<NowItem> = {}): NowItem => ({
  item_id,
  kind: item_id.split(':')[0]!,
  owner_user_id: '1',
  source_ref: '{}',
  source_version: '',
  title: '周报',
  speaker: '{}',
  phase: 'doing',
  outcome: null,
  waiting_for: null,
  attention: 'none',
  must: 0,
  gist: null,
  brief: '[]',
  decide_by: null,
  page: '{"mode":"native"}',
  brakes: '[]',
  closed_at: null,
  opened_at: minutesAgo(90),
  seq: 1,
  updated_at: minutesAgo(0),
  away_at: null,
  registered_at: minutesAgo(90),
  revision: 1,
  seen_revision: null,
  voice_line: null,
  voice_revision: null,
  promise: null,
  ...more,
})

const closed = (outcome: string, minutes = 5): Partial<NowItem> => ({
  phase: 'closed',
  outcome,
  closed_at: minutesAgo(minutes),
})

const moment = (items: NowItem[], more: Partial<NowMoment> = {}): NowMoment => ({
  items,
  handedBack: 1,
  firstWeek: false,
  neverHandedOff: false,
  notes: 0,
  nowMs: NOW,
  quietHours: false,
  isQuietAt: () => false,
  ...more,
})

const needed = { attention: 'needed' }
const nobody = { reach: null, invite: false }

test('the first thing that matters most says it all', () => {
  const failed = item('work:failed', { ...closed('failed'), ...needed, must: 1 })
  const waiting = item('decision:1', {
    ...needed,
    phase: 'waiting',
    waiting_for: 'decision',
    must: 1,
    decide_by: JSON.stringify({ at: minutesAgo(-60), ifNot: '到时就取消。' }),
  })
  // Waiting without attention 'needed' means paused, so it must neither lead nor count.
  const paused = item('work:paused', { phase: 'waiting' })
  const review = item('work:review', { ...closed('done_review'), ...needed })
  const done = item('work:done', closed('done'))
  const all = [failed, waiting, paused, review, done, item('work:doing')]
  // Drops one more item from the front at each step, so that the next in rank has to speak.
  // needsYou falls 3, 2, 1, 1, 0, 0: removing the paused work changes nothing.
  const steps = all.map((_, count) => {
    const now = deriveBodyNow(moment(all.slice(count)), null)
    expect(validateNow(now)).toMatchObject({ ok: true })
    return [now.workState, now.gaze, now.line2, now.line2Target?.type, now.counts.needsYou]
  })
  expect(steps).toEqual([
    ['error', true, '回电脑看 ›', 'item', 3],
    ['waiting_you', true, '到时就取消。', 'item', 2],
    ['waiting_you', true, null, undefined, 1],
    ['waiting_you', true, null, undefined, 1],
    ['happy', false, '还有 1 件办妥了，没吵你 ›', 'stack', 0],
    ['thinking', false, '手上 1 件在做。', undefined, 0],
  ])
  // Seeing the current revision ends the gaze, not the need.
  const seen = { ...waiting, seen_revision: 1 }
  expect(deriveBodyNow(moment([seen]), null)).toMatchObject({ tier: 'needs_you', gaze: false })
  expect(deriveBodyNow(moment([failed], { quietHours: true }), null).workState).toBe('quiet')
  expect(deriveWorkbenchNow(moment([failed], { quietHours: true }), nobody).workState).toBe('error')
})

test('who comes back sees what was done meanwhile, and never instead of what needs them', () => {
  // Left 50 minutes ago and closed 5 minutes ago makes 45, which is said as 四十来分钟.
  const proof = item('turn:a:1', { ...closed('done'), away_at: minutesAgo(50) })
  const now = deriveWorkbenchNow(moment([proof]), { reach: 'body', invite: true })
  expect(validateNow(now)).toMatchObject({ ok: true })
  expect(now).toMatchObject({
    tier: 'handled',
    workState: 'happy',
    reach: 'body',
    invite: true,
    line2: '你走开以后四十来分钟，周报做完了 ›',
  })
  // The waiting work keeps its tier, and the notes take the second line from the finished turn.
  const waiting = item('work:w', { ...needed, phase: 'waiting', waiting_for: 'material' })
  const both = deriveWorkbenchNow(moment([proof, waiting], { notes: 2 }), nobody)
  expect(both).toMatchObject({ tier: 'needs_you', line2: '你在手机上让我记了 2 件事 ›' })

  // Minutes are rounded down to fives first: 64 becomes 60, a plain hour, and 95 leaves 35 over
  // the hour, which is said as half.
  const durations = {
    4: null,
    9: '五分钟',
    29: '二十来分钟',
    64: '一个小时',
    65: '一个多小时',
    95: '一个半小时',
  }
  for (const [minutes, text] of Object.entries(durations))
    expect(awayDurationText(Number(minutes))).toBe(text)
  expect([awayDurationText(120), awayDurationText(200)]).toEqual(['两个小时', '三个多小时'])
})

test('who is new gets examples, as long as nothing else goes on', () => {
  const starters = ['a', 'b', 'c', 'd'].map((id) => ({ id, text: id, route: 'task' as const }))
  const fresh = { neverHandedOff: true }
  const now = deriveBodyNow(moment([], fresh), starters)
  expect(validateNow(now)).toMatchObject({ ok: true })
  expect(now).toMatchObject({ newcomer: true, starters: starters.slice(0, 3) })
  // An empty list, a running turn and quiet hours each leave the examples out.
  expect(deriveBodyNow(moment([], fresh), []).starters).toBeUndefined()
  expect(deriveBodyNow(moment([item('turn:a:1')], fresh), starters).starters).toBeUndefined()
  expect(deriveBodyNow(moment([], { ...fresh, quietHours: true }), starters).starters).toBeUndefined()
})
