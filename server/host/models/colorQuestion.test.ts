/*
 * Checks how a model's answer is judged and which bytes the picture consists of, without calling a
 * model.
 */
import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { encodeSplitColorPng, judgeProbeAnswer } from './colorQuestion.ts'

// Case and outer spaces don't count, but swapped halves do; seen: false decides before the colours
// are compared.
test.for([
  [{ seen: true, left: 'Red', right: 'blue ' }, 'colors-matched'],
  [{ seen: true, left: 'blue', right: 'red' }, 'colors-mismatched'],
  [{ left: 'red' }, 'colors-missing'],
  [{ seen: false, left: 'red', right: 'blue' }, 'model-reported-unseen'],
  [null, undefined],
] as const)('the answer %j', ([answer, reason]) => {
  expect(judgeProbeAnswer(answer, { left: 'red', right: 'blue' })?.reason).toBe(reason)
})

test('the picture is a PNG of two halves', () => {
  const picture = encodeSplitColorPng([255, 0, 0], [0, 0, 255], { width: 4, height: 2 })
  expect(picture.subarray(0, 8)).toEqual(Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'))
  expect([picture.toString('latin1', 12, 16), picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([
    'IHDR',
    4,
    2,
  ])
  // A chunk's length stands in the four bytes before its type, so eight before its data.
  const start = picture.indexOf('IDAT') + 4
  const rows = inflateSync(picture.subarray(start, start + picture.readUInt32BE(start - 8)))
  // Filter byte 0, then two red and two blue pixels of three bytes each.
  const row = [0, 255, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 255]
  expect([...rows]).toEqual([...row, ...row])
})
