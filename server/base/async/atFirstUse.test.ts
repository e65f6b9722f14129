/*
 * Leads one set of late-loaded functions through a failed load and a good one, with `loads`
 * recording the attempts.
 */
import { expect, test } from 'vitest'
import { functionsAtFirstUse } from './atFirstUse.ts'

test('functions are loaded with the first call, once, and again only after a failure', async () => {
  const loads: string[] = []
  const greetings = functionsAtFirstUse(async () => {
    loads.push(loads.length === 0 ? 'broken' : 'whole')
    // The attempt is already recorded here, so a length of 1 means the first.
    if (loads.length === 1) throw new Error('The disk is away')
    return { greet: async (name: string) => `Hello ${name}` }
  })
  // A promise would ask it whether it is one, and wait for ever.
  const same = await Promise.resolve(greetings)
  expect(loads).toEqual([])
  await expect(same.greet('A')).rejects.toThrow('The disk is away')
  // Both calls start before the load has finished and share it.
  expect(await Promise.all([same.greet('A'), greetings.greet('B')])).toEqual(['Hello A', 'Hello B'])
  expect(loads).toEqual(['broken', 'whole'])
  expect(() => ({ ...greetings })).toThrow('no names yet')
})
