/*
 * Lays out logs, result folders and thread folders of chosen ages, runs the tidying once and
 * checks what is left. The ages 91 and 89 days stand on either side of the limit. One of the
 * handed-in steps throws, and the rest must still be done.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { Workspace } from '../../../workspaces/catalogue/index.ts'
import { createTidy } from './tidying.ts'

const DAY_MS = 86_400_000

test('what mails leave behind goes after a while; threads, their files and the trail stay', async () => {
  const env = createTestEnvironment()
  const folder = join(env.paths.getAppHomeDir(), 'sales')
  const inbox = join(folder, '.email-inbox')
  const now = Date.now()
  const daysAgo = (days: number) => new Date(now - days * DAY_MS)
  function write(path: string, text = '') {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  // JSON leaves U+2028 unescaped, so the line contains a separator that must not be taken for its
  // end.
  const line = (days: number) =>
    `${JSON.stringify({ timestamp: daysAgo(days).toISOString(), text: '\u2028' })}\n`
  const audit = join(env.paths.getSystemDir(), 'sender-auth-audit.log')
  const accesses = join(inbox, 'thread-access.log')
  const trail = join(inbox, 'audit.log')
  // Five lines each: a torn one, then 400, 91, 89 and 0 days old.
  for (const log of [audit, trail]) write(log, `torn\n${[400, 91, 89, 0].map(line).join('')}`)
  write(accesses, line(100))
  // The age is in the folder's name; on disk both folders are new.
  const resultOf = (days: number) => join(inbox, `email-${daysAgo(days).getTime()}-0123abcd`, 'result.json')
  for (const days of [91, 89]) write(resultOf(days))
  const fileOf = (thread: string) => join(inbox, 'user-workspaces', 'li', thread, 'attachments', 'a.txt')
  for (const thread of ['kept', 'unreadable', 'deleted', 'just-deleted']) write(fileOf(thread))
  for (const thread of ['kept', 'unreadable', 'deleted']) {
    // Done after the files are written, because creating entries in a folder renews its time.
    // 'just-deleted' keeps its fresh one.
    utimesSync(dirname(dirname(fileOf(thread))), daysAgo(91), daysAgo(91))
  }
  write(join(inbox, 'user-threads', 'li', 'kept', 'thread.json'))
  // A link that points to itself: looking it up fails with an error other than "not found", and
  // the thread's files must then stay.
  symlinkSync('unreadable', join(inbox, 'user-threads', 'li', 'unreadable'))

  const failing = () => {
    throw new Error('on purpose')
  }
  const tidy = createTidy(
    env,
    { catalogue: { listProjectsMetadata: async () => [{ fullPath: folder } as Workspace] } },
    {
      arrivals: { forgetSendersBefore: failing },
      contacts: { forgetFilterResultsBefore() {} },
      locations: { async cleanupOldIndex() {} },
    },
  )
  await tidy()
  const countLines = (file: string) => readFileSync(file, 'utf8').split('\n').length - 1
  // The audit log keeps the lines of 89 and 0 days; the trail keeps all five, and the access log
  // its line of 100 days.
  expect([audit, trail, accesses].map(countLines)).toEqual([2, 5, 1])
  expect([91, 89].map((days) => existsSync(dirname(resultOf(days))))).toEqual([false, true])
  const threads = readdirSync(join(inbox, 'user-workspaces', 'li')).sort()
  // Only 'deleted' goes: it is old and has no thread.
  expect(threads).toEqual(['just-deleted', 'kept', 'unreadable'])
  await env.end()
})
