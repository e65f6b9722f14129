/*
 * Compares argument lists before and after hardening, both written as one line with spaces between
 * the arguments. The rows settle where the subcommand is found, which switches are put in right
 * behind it, and that nothing after `--` counts as a switch.
 */
import { expect, test } from 'vitest'
import { hardenGitArgs } from './hardenGitArgs.ts'

const OFF = '-c core.fsmonitor=false'
const NO_PROGRAMS = '--no-ext-diff --no-textconv'

test.each([
  ['', OFF],
  ['status --porcelain', `${OFF} status --porcelain`],
  ['diff HEAD -- a.txt', `${OFF} diff ${NO_PROGRAMS} HEAD -- a.txt`],
  ['-c core.quotepath=false log -p', `${OFF} -c core.quotepath=false log ${NO_PROGRAMS} -p`],
  ['--git-dir /x/log show HEAD', `${OFF} --git-dir /x/log show ${NO_PROGRAMS} HEAD`],
  ['--git-dir=/x/r.git --work-tree=/x diff', `${OFF} --git-dir=/x/r.git --work-tree=/x diff ${NO_PROGRAMS}`],
  ['commit -m diff', `${OFF} commit -m diff`],
  ['stash show', `${OFF} stash show`],
  ['diff --no-ext-diff', `${OFF} diff --no-textconv --no-ext-diff`],
  // Files can be called like the switches.
  ['diff -- --no-ext-diff', `${OFF} diff ${NO_PROGRAMS} -- --no-ext-diff`],
  ['log -- -c core.fsmonitor=false', `${OFF} log ${NO_PROGRAMS} -- -c core.fsmonitor=false`],
])('hardens "git %s", once and for all', (given, expected) => {
  // Splitting the empty line gives one empty string; without the filter, git would get that as an
  // argument.
  const args = given.split(' ').filter(Boolean)
  const hardened = hardenGitArgs(args)
  expect(hardened.join(' ')).toBe(expected)
  expect(args.join(' ')).toBe(given)
  // A second pass finds its own switches and adds none.
  expect(hardenGitArgs(hardened)).toEqual(hardened)
})
