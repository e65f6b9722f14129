/*
 * Runs the takeover verdict over a table of marker kind, room snapshot and state of a running
 * takeover, and checks both the flag and a fragment of the refusal.
 */
import { expect, test } from 'vitest'
import type { RoomWorkSnapshot } from '../service/index.ts'
import { evaluateTakeover } from './evaluateTakeover.ts'

const free = { available: true, hostingAvailable: true }
const work = { title: '周报', displayLabel: '进行中' }

test.each([
  ['follow', free, null, true, null],
  ['follow', null, null, false, '这里暂时接不了'],
  ['follow', { ...free, hostingAvailable: false }, null, false, '只在云端工作台运行'],
  ['follow', free, 'running', false, '上一件事'],
  ['follow', { ...free, boundWork: work }, null, false, '「周报」，现在进行中'],
  ['follow', { ...free, manualPreset: true }, null, false, '手动'],
  ['revise', free, null, false, '没有在跟'],
  ['revise', { ...free, manualPreset: true, recentFinishedWork: {} }, null, true, null],
  ['handoff', { ...free, isMivoRoom: true }, null, false, '专业空间'],
  ['handoff', { ...free, activeWorksFull: true }, null, false, '已经满了'],
  ['resume', free, 'running', false, null],
  ['resume', null, 'awaiting_user', true, null],
  ['delegate', free, null, false, null],
] as const)('%s in %j with a takeover that is %s: %s', (kind, snapshot, state, ok, note) => {
  const verdict = evaluateTakeover({
    kind,
    snapshot: snapshot as RoomWorkSnapshot | null,
    activeTakeover: state && { state },
  })
  // A null note has to come back as exactly null, since `note && …` passes it through; a string
  // only has to occur somewhere in the sentence, so the wording around it may change.
  expect(verdict).toEqual({ ok, note: note && expect.stringContaining(note) })
})
