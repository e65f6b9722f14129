/*
 * Pins how a memory gets its title, its summary and its short id, including what comes back when
 * there is nothing to show: an empty string for titles and addresses, null for summaries and short
 * ids.
 */
import { expect, test } from 'vitest'
import { memoryEntrySummary, memoryEntryTitle, memoryShortId, memoryUriFromId } from './memoryEntries.ts'

test('a memory is named after its file, or else after what there is', () => {
  expect(memoryEntryTitle({ name: 'experiences/周五看周报.md' })).toBe('周五看周报')
  expect(memoryEntryTitle({ name: '', uri: 'viking://user/memories/profile.md' })).toBe(
    'viking://user/memories/profile',
  )
  expect(memoryEntryTitle({})).toBe('')
})

test('its summary is the first line that says something', () => {
  expect(memoryEntrySummary({ abstract: '\r\n   \r\n  周五交周报 \r\n其余' })).toBe('周五交周报')
  expect(memoryEntrySummary({ abstract: '报'.repeat(81) })).toBe(`${'报'.repeat(80)}…`)
  // Each emoji takes two UTF-16 units, so a limit of 2 keeps two whole ones only because the text
  // is cut by code points.
  expect(memoryEntrySummary({ abstract: '😀😀😀' }, 2)).toBe('😀😀…')
  expect(memoryEntrySummary({ abstract: ' \n' })).toBeNull()
})

test('short ids and addresses lead to one another', () => {
  const uri = 'viking://user/memories/experiences/bx-steps.md'
  expect(memoryShortId(` ${uri} `)).toBe('experiences/bx-steps.md')
  expect(memoryUriFromId('//experiences/bx-steps.md')).toBe(uri)
  expect(memoryUriFromId('viking://user/7/memories/a.md')).toBe('viking://user/7/memories/a.md')
  // The bare prefix leaves an empty id, which becomes null.
  expect(memoryShortId('viking://user/memories/')).toBeNull()
  expect(memoryShortId('viking://resources/a.md')).toBeNull()
  expect(memoryUriFromId(' ')).toBe('')
})
