import { expect, test } from 'vitest'
import { judgeProbeAnswer } from './colorQuestion.ts'

test.for([
  [{ seen: true, left: 'Red', right: 'blue ' }, 'colors-matched'],
  [{ seen: true, left: 'blue', right: 'red' }, 'colors-mismatched'],
  [{ left: 'red' }, 'colors-missing'],
  [{ seen: false, left: 'red', right: 'blue' }, 'model-reported-unseen'],
  [null, undefined],
] as const)('the answer %j', ([answer, reason]) => {
  expect(judgeProbeAnswer(answer, { left: 'red', right: 'blue' })?.reason).toBe(reason)
})
