/*
 * Feeds sample addresses, nested values and log lines to the redaction and compares what stays
 * readable. The table goes through `redactUrlSecrets` alone, the next test through `redact`, which
 * adds the rules for names and for free text. The last two tests also put a bound on processor
 * time.
 */
import { expect, test } from 'vitest'
import { createLog } from '../log.ts'
import { redact, redactUrlSecrets } from './redaction.ts'

test.each([
  ['/ws?token=abc&x=1#top', '/ws?token=REDACTED&x=1#top'],
  ['/cb?CODE=1&apikey=2&state=3', '/cb?CODE=REDACTED&apikey=REDACTED&state=3'],
  [
    'git+https://me:p@w@host/a and http://host/b mail me@host',
    'git+https://REDACTED@host/a and http://host/b mail me@host',
  ],
  [
    'http://h/mcp?mapsApiKey=1&key=2&x-secret=3&keyword=4',
    'http://h/mcp?mapsApiKey=REDACTED&key=REDACTED&x-secret=REDACTED&keyword=4',
  ],
  ['/files?tokenizer=bert&decode=1', '/files?tokenizer=bert&decode=1'],
  [
    '/api/artifact-html-preview/b/abcdefghijklmnopqrst/a.html',
    '/api/artifact-html-preview/b/REDACTED/a.html',
  ],
])('%s', (url, safe) => {
  expect(redactUrlSecrets(url)).toBe(safe)
})

// Numbers follow a narrower rule than strings: `token: 3` stays because it may count tokens, while
// `password: 123456` and even 0 are hidden. A secret name above an object or list hides the whole
// of it, and an empty string stays.
test('secrets are found by their names at any depth and in quoted answers', () => {
  const safe = redact({
    user: 'me',
    usage: { inputTokens: 12, token: 3 },
    headers: { Authorization: 'Bearer abcdefgh', 'set-cookie': ['sid=1'], 'x-api-key': 'k' },
    credentials: { kind: 'basic', value: 'v' },
    list: [{ password: 'p' }, { password: 123456, newPassword: 0 }, 'sent Bearer abcdefghij to it'],
    answer: 'cloud said {"access_token": "a\\"b", "expires": "soon"}',
    body: '{"password":-12.5e3,"token": 3,"port":80}',
    connection: 'Server=db;Uid=me;Pwd=hunter2;Encrypt=yes PWD=/root',
    printed: 'HOME=/root\nSOME_API_KEY=abc\npassword="a b" maxTokens=5',
    empty: { password: '' },
  })
  expect(safe).toEqual({
    user: 'me',
    usage: { inputTokens: 12, token: 3 },
    headers: { Authorization: '[REDACTED]', 'set-cookie': '[REDACTED]', 'x-api-key': '[REDACTED]' },
    credentials: '[REDACTED]',
    list: [
      { password: '[REDACTED]' },
      { password: '[REDACTED]', newPassword: '[REDACTED]' },
      'sent Bearer REDACTED to it',
    ],
    answer: 'cloud said {"access_token": "[REDACTED]", "expires": "soon"}',
    body: '{"password":"[REDACTED]","token": 3,"port":80}',
    connection: 'Server=db;Uid=me;Pwd=REDACTED;Encrypt=yes PWD=/root',
    printed: 'HOME=/root\nSOME_API_KEY=REDACTED\npassword=REDACTED maxTokens=5',
    empty: { password: '' },
  })
})

test('no text from outside takes long', () => {
  const started = process.threadCpuUsage()
  // Long runs of what the patterns look for offer them many places to start; if each start scanned
  // on to the end, time would grow with the square of the length.
  for (const part of ['a.', 'a-b+', 'x://', '"a":"', '\\"', '?token', 'a="', "a='"])
    redact(part.repeat(50_000))
  // Counted in microseconds: one second for all eight texts together.
  expect(process.threadCpuUsage(started).user).toBeLessThan(1_000_000)
})

test('a log line tells why an error came about, and objects that know one another do not hold it up', () => {
  const lines: string[] = []
  const log = createLog((level, line) => lines.push(`${level} ${line}`))
  const parent: { children: unknown[] } = { children: [] }
  // Each child leads back to the parent. Without its map of copies, `redact` would walk 2000 ×
  // 2000 children before the depth limit stopped it.
  for (let index = 0; index < 2000; index++) parent.children.push({ index, parent })
  const started = process.threadCpuUsage()
  log.error('[Mail] not sent:', new Error('outer', { cause: new Error('refused by /x?token=abc') }), parent)
  expect(process.threadCpuUsage(started).user).toBeLessThan(500_000)
  expect(lines[0]).toMatch(
    /^error \[Mail\] not sent: Error: outer[\s\S]*caused by Error: refused by \/x\?token=REDACTED\n/,
  )
})
