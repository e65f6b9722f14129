/*
 * Runs texts through redactDesktopLog and compares the whole result, so that a row fails both when
 * a secret stays and when harmless text is changed.
 */
import { expect, test } from 'vitest'
import { redactDesktopLog } from './redactDesktopLog.ts'

const jwt = 'eyJhbGciOiJI.eyJzdWIiOiIx.c2lnbmF0dXJl'

// The rows sit on the borders of the patterns: after Bearer, abc with its 3 characters stays,
// while abcdefghijkl has just the 12 that count as a token. Port 80 vanishes because parsing an
// address drops the default port of its scheme.
test.each([
  ['Open http://127.0.0.1:80/app?token=abc&tab=2.', 'Open http://127.0.0.1/app?token=[REDACTED]&tab=2.'],
  ['(wss://host/ws?WS_Token=a&ws_token=b)', '(wss://host/ws?WS_Token=[REDACTED]&ws_token=[REDACTED])'],
  ['https://host/cb#access_token=abc&state=xyz', 'https://host/cb#access_token=[REDACTED]&state=xyz'],
  ['"https://host/?code=abc"', '"https://host/?code=[REDACTED]"'],
  ['https://[broken?token=abc', 'https://[broken?token=[REDACTED]'],
  ['https://[broken/x', 'https://[broken/x'],
  ['authorization : bearer abc, next', 'authorization : bearer [REDACTED], next'],
  ['Bearer abc', 'Bearer abc'],
  ['sent Bearer abcdefghijkl', 'sent Bearer [REDACTED]'],
  ['token=abc refresh_token=def;x\njwt=ghi', 'token=[REDACTED] refresh_token=[REDACTED];x\njwt=[REDACTED]'],
  ['exited | code=1', 'exited | code=1'],
  [`{"code": "abc", 'token':'d'}`, `{"code": "[REDACTED]", 'token':'[REDACTED]'}`],
  [`found ${jwt}!`, 'found [REDACTED]!'],
])('%s', (message, expected) => {
  expect(redactDesktopLog(message)).toBe(expected)
})

test('any value has a text', () => {
  expect([null, undefined, 7].map(redactDesktopLog)).toEqual(['', '', '7'])
})
