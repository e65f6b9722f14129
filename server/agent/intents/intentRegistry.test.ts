/*
 * Checks how the registry joins its fixed definitions with those that contributors provide at
 * runtime. Bad contributions cost a warning, while a clash within the fixed list throws; a version
 * decides when a contributor is asked again.
 */
import { expect, test } from 'vitest'
import { createLog } from '../../base/log.ts'
import { defineIntent } from './defineIntent.ts'
import { createIntentRegistry } from './intentRegistry.ts'

const alpha = defineIntent({ key: 'alpha' })
const beta = defineIntent({ key: 'beta' })

test('takes the good contributions, names the bad ones and forgets them with their contributor', () => {
  const warnings: string[] = []
  const log = createLog((_, line) => warnings.push(line))
  const registry = createIntentRegistry({ definitions: [alpha], log })
  registry.contribute('broken', () => {
    throw new Error('no such table')
  })
  // The second alpha loses to the fixed one. The pattern of gamma is global, and such a RegExp
  // keeps lastIndex between calls.
  const remove = registry.contribute('types', () => [
    beta,
    { key: 'alpha' },
    { key: 'gamma', sources: { fast: [/g/g] } },
  ])
  expect(registry.list()).toEqual([alpha, beta])
  expect(registry.get('alpha')).toBe(alpha)
  expect(registry.get('gamma')).toBeNull()
  // One each for the throw, the taken name and gamma, although the registry was read three times.
  expect(warnings).toHaveLength(3)
  remove()
  expect(registry.keys()).toEqual(['alpha'])
})

test('asks a contributor again when its version changes, and only then', () => {
  const registry = createIntentRegistry({ definitions: [alpha], log: createLog(() => {}) })
  let [version, asked] = [1, 0]
  const types = [beta]
  const provide = () => {
    asked += 1
    return types
  }
  registry.contribute('types', provide, { version: () => version })
  registry.list()
  // Grows the very array that provide returned; keys() still gives two names until version becomes
  // 2.
  types.push(defineIntent({ key: 'gamma' }))
  expect(registry.keys()).toEqual(['alpha', 'beta'])
  version = 2
  expect(registry.keys()).toEqual(['alpha', 'beta', 'gamma'])
  expect(asked).toBe(2)
})

test('refuses two intents of one name from the start', () => {
  const twice = [alpha, beta, defineIntent({ key: 'alpha' })]
  expect(() => createIntentRegistry({ definitions: twice, log: createLog(() => {}) })).toThrow(/alpha/)
})
