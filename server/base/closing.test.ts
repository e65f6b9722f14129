/*
 * Records log lines and ends in one list, so that a single comparison shows their order and that
 * the withdrawn job never ran.
 */
import { expect, test } from 'vitest'
import { createClosing } from './closing.ts'
import { createLog } from './log.ts'

test('the newest ends first, and a failing end stops no other', async () => {
  const ended: string[] = []
  const closing = createClosing(createLog((level, line) => ended.push(`${level} ${line}`)))
  closing.add('a database', () => void ended.push('database'))
  const forget = closing.add('a finished job', () => void ended.push('job'))
  closing.add('a socket', async () => {
    // Registered while closeAll is running: its loop looks at the set anew each round, so this
    // timer ends before the older database.
    closing.add('its last timer', () => void ended.push('timer'))
    throw new Error('gone already')
  })
  forget()
  await closing.closeAll()
  await closing.closeAll()
  expect(ended).toEqual(['error Could not close a socket: gone already', 'timer', 'database'])
})
