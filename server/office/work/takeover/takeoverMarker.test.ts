/*
 * Checks that the marker and the assistant's own name are taken off the beginning of an answer in
 * the same way whether it arrives whole or in pieces. A last test makes sure that ordinary words
 * are not held back.
 */
import { expect, test } from 'vitest'
import { createTakeoverMarkerFilter, stripTakeoverMarker } from './takeoverMarker.ts'

test.each([
  ['你好，在的。', null, '你好，在的。'],
  ['[[接活:跟进]]\n好，我来跟进。', 'follow', '好，我来跟进。'],
  ['[[接活：修订]]\r\n好。', 'revise', '好。'],
  ['[Oza]\n[[接活:续]]\n知道了。', 'resume', '知道了。'],
  ['[[接活:交出]]\n【欧扎】：好。', 'handoff', '好。'],
  ['[[接活:交代]]', 'delegate', ''],
  ['[[接活:买菜]]\n好。', null, '好。'],
  ['[mivo] 好。', null, '好。'],
  ['[Oza]', null, ''],
  // Neither is a marker or a label of the assistant's, and both stay.
  ['第一行写 [[接活:跟进]]', null, '第一行写 [[接活:跟进]]'],
  ['[Abc] 是一个标签', null, '[Abc] 是一个标签'],
  ['[[接着说', null, '[[接着说'],
  ['  缩进的第一行', null, '  缩进的第一行'],
])('of %j the marker is %s and the user reads %j, however it arrives', (answer, kind, text) => {
  expect(stripTakeoverMarker(answer)).toMatchObject({ kind, text })
  // Goes through every way to cut the answer in three. The cuts may coincide or lie at the ends,
  // so empty pieces occur too: “[Oza]” with its 5 characters gives 21 pairs.
  for (let first = 0; first <= answer.length; first++) {
    for (let second = first; second <= answer.length; second++) {
      const filter = createTakeoverMarkerFilter()
      const pieces = [answer.slice(0, first), answer.slice(first, second), answer.slice(second)]
      const shown = pieces.map((piece) => {
        const released = filter.push(piece)
        // Whoever shows the first text already relies on the kind, so it has to be final by then.
        if (released !== '') expect(filter.kind).toBe(kind)
        return released
      })
      expect(shown.join('') + filter.flush()).toBe(text)
      expect(filter.kind).toBe(kind)
    }
  }
})

test('ordinary words are shown at once', () => {
  expect(createTakeoverMarkerFilter().push('你')).toBe('你')
  expect(createTakeoverMarkerFilter().push('[[1')).toBe('[[1')
})
