/*
 * Runs suggestNames over a table of names, all with one email address, and compares the candidates
 * in order; undefined means that it suggested nothing.
 */
import { expect, test } from 'vitest'
import { suggestNames } from './preferredName.ts'

test.each([
  ['李雷', ['李雷']],
  ['欧阳　小明', ['小明', '欧阳小明']],
  ['Ada', ['Ada']],
  ["Mary-Ann  O'Neil", ['Mary-Ann', "Mary-Ann O'Neil"]],
  ['李', undefined],
  ['13800138000', undefined],
  ['ada@example.com', undefined],
  ['ada.l', undefined],
  ['Ada李', undefined],
  ['A'.repeat(33), undefined],
  [null, undefined],
])('somebody known as %s may be called %j', (name, candidates) => {
  expect(suggestNames(name, 'Ada.L@example.com')?.candidates).toEqual(candidates)
})
