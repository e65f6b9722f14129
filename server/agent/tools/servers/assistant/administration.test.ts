/*
 * Checks the order in which findWorkspace compares its fields, and its two errors.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../../../../workspaces/catalogue/index.ts'
import { findWorkspace } from './administration.ts'

test('a workspace is found by its key, whatever others are called', () => {
  // The first is displayed under the key of the second, and the last two share a display name,
  // which must be refused with both keys.
  const workspaces = [
    { name: 'w-a', id: 'a', displayName: 'w-b' },
    { name: 'w-b', id: 'b', displayName: '销售' },
    { name: 'w-c', id: 'c', displayName: '销售' },
  ] as Workspace[]
  const keyOf = (given: string) => findWorkspace(workspaces, given).name
  expect(['w-b', 'b', 'w-a', 'c'].map(keyOf)).toEqual(['w-b', 'w-b', 'w-a', 'w-c'])
  expect(() => keyOf('销售')).toThrow('w-b, w-c')
  expect(() => keyOf('none')).toThrow('Workspace not found: none')
})
