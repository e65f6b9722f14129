/*
 * Exercises the gate registry through its public methods, with a real log whose lines are caught
 * or dropped. Each test builds its own registry, so no names carry over.
 */
import { expect, test } from 'vitest'
import { createLog } from '../../base/log.ts'
import { createAvailabilityGates } from './availabilityGates.ts'

test('a gate that nobody registered is unknown, one that fails is closed', () => {
  const warnings: string[] = []
  const log = createLog((_, line) => warnings.push(line))
  const gates = createAvailabilityGates(log, { ready: () => true })
  gates.registerIntentAvailabilityGate('broken', () => {
    throw new Error('database is locked')
  })
  // The promise isn't `true` itself, so this gate reads false without throwing, and the only
  // warning comes from `broken`.
  gates.registerIntentAvailabilityGate('late', (async () => true) as never)
  const names = ['nobody', 'ready', 'broken', 'late']
  expect(names.map(gates.readIntentAvailabilityGate)).toEqual([null, true, false, false])
  expect(warnings).toEqual([expect.stringContaining('database is locked')])
  expect(() => gates.registerIntentAvailabilityGate(' ', () => true)).toThrow('闸门需要名字与同步判定函数')
})

test('a remover leaves a later check alone', () => {
  const gates = createAvailabilityGates(createLog(() => {}))
  const removeFirst = gates.registerIntentAvailabilityGate('mail', () => false)
  const removeSecond = gates.registerIntentAvailabilityGate('mail', () => true)
  // The name already holds the second check, so this remover finds a different function there and
  // deletes nothing.
  removeFirst()
  expect(gates.readIntentAvailabilityGate('mail')).toBe(true)
  removeSecond()
  expect(gates.readIntentAvailabilityGate('mail')).toBeNull()
})
