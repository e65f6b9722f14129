/*
 * Writes raw mails to a fresh temporary folder, lets parseMail read them from there, and checks
 * the fields and saved attachments that come back. The mails are put together by hand, partly from
 * bare bytes, because their charsets and header lines are what is tested.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseMail } from './parseMail.ts'

const read = (raw: Buffer | string, onlyHeaders = false) => {
  const folder = mkdtempSync(join(tmpdir(), 'mail-'))
  const file = join(folder, 'mail')
  writeFileSync(file, raw)
  return parseMail({ file, folder: join(folder, 'parts'), onlyHeaders })
}

/** 报表 */
const GBK = Buffer.from([0xb1, 0xa8, 0xb1, 0xed])

test('letters of which nothing says how to read them are readable', async () => {
  // The same GBK bytes take two ways: in the subject they become UTF-8 before parsing, in the body
  // they first give U+FFFD and are then parsed again as gb18030.
  const plain = await read(
    Buffer.concat([Buffer.from('From: li@corp.com\r\nSubject: '), GBK, Buffer.from('\r\n\r\n'), GBK]),
  )
  expect(plain).toMatchObject({ subject: '报表', body: expect.stringContaining('报表') })
  // A UTF-8 subject, a body that names its charset and a file name in bare GBK stand in one mail,
  // so each header has to be judged by itself.
  const named = [
    Buffer.from(
      'From: li@corp.com\r\nSubject: 报表\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n' +
        'Content-Type: text/plain; charset=gb2312\r\n\r\n',
    ),
    GBK,
    Buffer.from('\r\n--b\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; filename="'),
    GBK,
    Buffer.from('.pdf"\r\n\r\nbytes\r\n--b--\r\n'),
  ]
  const mail = await read(Buffer.concat(named))
  expect(mail).toMatchObject({
    subject: '报表',
    body: '报表',
    attachments: [{ filename: '报表.pdf', size: 5 }],
  })
  expect(readFileSync(mail.attachments[0]!.path, 'utf8')).toBe('bytes')
})

test('formatted words are read, also beside an attachment and in letters of which nothing is said', async () => {
  // Beside an attachment the parser gives `html` without a text, so the damaged letters must be
  // noticed there, and the text made from it afterwards.
  const parts = [
    'From: li@corp.com\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n<b>',
    '</b><p>AUTH</p>\r\n--b\r\nContent-Type: image/png\r\nContent-Disposition: attachment\r\n\r\nbytes\r\n--b--\r\n',
  ].map((part) => Buffer.from(part))
  expect((await read(Buffer.concat([parts[0]!, GBK, parts[1]!]))).body).toBe('报表\n\nAUTH')
})

// `no` speaks for a person, and a Return-Path for a machine only when it is empty.
test.each([
  ['Auto-Submitted: auto-replied', true],
  ['Auto-Submitted: no', false],
  ['Precedence: bulk', true],
  ['List-Id: <news.corp.com>', true],
  ['Return-Path: <>', true],
  ['Return-Path: <li@corp.com>', false],
])('%s: from a machine: %s', async (header, isAutomatic) => {
  const { automatic } = await read(`From: li@corp.com\r\n${header}\r\n\r\nhello`)
  expect(automatic !== null).toBe(isAutomatic)
})

test('every sender that a mail names is seen', async () => {
  expect((await read('From: Li <Li@Corp.com>\r\n\r\n')).from).toEqual(['li@corp.com'])
  // Several From lines come back unparsed, so only their number is checked.
  expect((await read('From: li@corp.com\r\nFrom: boss@corp.com\r\n\r\n')).from).toHaveLength(2)
  expect((await read('From: li@corp.com, boss@corp.com\r\n\r\n')).from).toHaveLength(2)
  // The group has no address itself; its two members count.
  expect((await read('From: all: li@corp.com, boss@corp.com;\r\n\r\n')).from).toHaveLength(2)
})

test('a mail of too many parts still has a sender and a subject', async () => {
  // So many parts make the parser fail. With `onlyHeaders` the mail is cut before the first of
  // them.
  const parts = '--b\r\n\r\nx\r\n'.repeat(50_000)
  const raw = `From: li@corp.com\r\nSubject: many\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n${parts}--b--`
  await expect(read(raw)).rejects.toThrow()
  expect(await read(raw, true)).toMatchObject({ from: ['li@corp.com'], subject: 'many', attachments: [] })
})
