/*
 * Checks how the gaps in released arguments are filled from those present here, even if arguments
 * were added, moved or renamed.
 */
import { expect, test } from 'vitest'
import { fillIn } from './toolServerDeclaration.ts'

test('what a release leaves out stays as people have filled it in', () => {
  const present = ['server.js', '--header', 'A: one', '--header', 'B: two', '--dsn=db://me:word@host/x']
  const released = [
    'server.js',
    '--header',
    'REDACTED',
    '--header',
    '[REDACTED]',
    '--dsn=db://me:REDACTED@host/x',
  ]
  expect(fillIn(released, present)).toEqual(present)
  expect(fillIn(['new.js', '-v', ...released.slice(1, 3)], present)).toEqual([
    'new.js',
    '-v',
    '--header',
    'A: one',
  ])
  // The scripts differ, so no neighbour matches, and the same position decides.
  expect(fillIn(['new.js', 'REDACTED'], ['old.js', 'key'])).toEqual(['new.js', 'key'])
  const twice = ['--key', 'REDACTED', '--key', 'REDACTED']
  const [one, other] = [
    ['--key', 'one', '--key', 'two'],
    ['-v', '--key', 'one', '--key', 'two'],
  ]
  // Each value is used once: the first gap takes 'one', the second 'two'.
  expect([fillIn(['a', 'b', ...twice], one!), fillIn(twice, other!)]).toEqual([['a', 'b', ...one!], one])
  // A single hyphen with several letters may be a key, unlike '--verbose'.
  expect(fillIn(['x.js', 'REDACTED'], ['x.js', '--verbose', '-key'])).toEqual(['x.js', '-key'])
  // With nothing to take from, the gaps stay.
  expect(fillIn(['--dsn=db://me:REDACTED@other/x', 'REDACTED'], [])).toEqual([
    '--dsn=db://me:REDACTED@other/x',
    'REDACTED',
  ])
})
