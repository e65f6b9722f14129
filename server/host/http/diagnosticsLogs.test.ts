/*
 * Checks how the diagnostics route picks, cuts and joins log tails, by asking it over HTTP for a
 * file of 500 long lines. Each case gives a query, the line count it should lead to and the logs
 * it should return.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestHttp, type TestHttp } from './testHttp.ts'

/** So long that what is read at once ends within the tenth line from the end. */
const TEXT = '工作'.repeat(1150)

let fixture: TestHttp
beforeEach(async () => {
  fixture = await createTestHttp()
  const folder = fixture.env.root
  fixture.env.variables.KAVRO_DESKTOP_LOG_DIR = folder
  fixture.env.variables.KAVRO_DESKTOP_MAIN_LOG_PATH = 'relative.log'
  const lines = Array.from({ length: 500 }, (_, index) => `${index} ${TEXT}`)
  writeFileSync(join(folder, 'embedded-server.log'), `${lines.join('\r\n\n')}\n`)
})
afterEach(() => fixture.end())

test.each([
  ['', 120, ['desktop', 'server']],
  ['?lines=5', 10, ['desktop', 'server']],
  ['?lines=1000&scope=%20Server', 400, ['server']],
  ['?lines=abc&scope=desktop', 120, ['desktop']],
  ['?scope=other', 120, []],
])('the last lines of the logs: %s', async (query, lines, names) => {
  const answer = await fixture.app.inject({
    url: `/api/diagnostics/logs${query}`,
    headers: { authorization: 'Bearer anna' },
  })
  const { logs, ...rest } = answer.json()
  expect(rest).toMatchObject({ ok: true, lines, availableScopes: ['desktop', 'server'] })
  expect(Object.keys(logs)).toEqual(names)
  // The relative path wins over the folder, and a path that isn't absolute reads as empty text.
  if (names.includes('desktop')) expect(logs.desktop).toBe('')
  if (!names.includes('server')) return
  const tail = logs.server.split('\n')
  expect(tail).toHaveLength(lines)
  // A line takes 6,907 bytes with its breaks, so 64 KiB hold nine whole ones: ten lines, from 490
  // on, need a second, longer read.
  expect(tail[0]).toBe(`${500 - lines} ${TEXT}`)
  expect(tail.at(-1)).toMatch(/^499 /)
})
