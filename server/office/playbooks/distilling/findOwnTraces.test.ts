/*
 * Checks which traces findOwnTraces reports for a text, and that variable references, requests to
 * ask somebody and type names give none.
 */
import { expect, test } from 'vitest'
import { findOwnTraces } from './findOwnTraces.ts'

test.each([
  ['网关 API_KEY=x7-live-998877', ['疑似密钥或密码']],
  ['数据库密码是 tea2026house', ['疑似密钥或密码']],
  ['-H "Authorization: Bearer abcdefgh12345678"', ['疑似密钥或密码']],
  ['{"command":"C:\\\\Data\\\\desk\\\\run.cmd"}', ['本机路径']],
  ['问 li@corp.com', ['邮箱']],
  ['先设置 API_KEY=$API_KEY，密码: 请向管理员要，token: string', []],
])('%s', (text, traces) => {
  expect(findOwnTraces(text, 'C:\\Data')).toEqual(traces)
})
