/*
 * Checks two ways of telling what a file is: by the extension in its path, which gives a kind, an
 * evidence kind and a label, and by its first bytes, which give a MIME type. The tables feed both
 * with ordinary and borderline input, and the last test reads real files from a temporary folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { classifyEvidenceKind, classifyFileKind, fileKindLabel } from './fileKinds.ts'
import { sniffBufferMimeType, sniffFileMimeType } from './sniffMimeType.ts'

// Only the last extension of the last path segment counts: `archive.tar.gz` is looked up as `.gz`,
// `notes.md/README` has none, and neither has `.csv`, whose leading dot begins a name.
test.each([
  ['a.xlsx', 'spreadsheet', 'spreadsheet', '表格文件'],
  ['报告/a.v2.DOCX', 'document', 'document', '文档'],
  ['a.svg', 'image', 'image', '图片'],
  ['a.mp4', 'video', null, '视频'],
  ['a.py', 'code', null, '代码'],
  ['archive.tar.gz', 'other', null, '文件'],
  ['notes.md/README', 'other', null, '文件'],
  ['.csv', 'other', null, '文件'],
  [undefined, 'other', null, '文件'],
])('%s is of the kind %s', (path, kind, evidence, label) => {
  expect([classifyFileKind(path), classifyEvidenceKind(path)]).toEqual([kind, evidence])
  expect(fileKindLabel(kind)).toBe(label)
})

test('an unlisted kind is a file like any other', () => {
  // `toString` exists on every plain object, so a bare lookup in the label table would return a
  // function; the check against `FILE_KINDS` comes first.
  expect([fileKindLabel('folder'), fileKindLabel('toString'), fileKindLabel(null)]).toEqual([
    '文件',
    '文件',
    '文件',
  ])
})

test.each([
  ['%PDF-1.7', 'application/pdf'],
  ['%PDF 1.7', null],
  ['\x89PNG\r\n\x1a\n', 'image/png'],
  ['\xff\xd8\xff\xe0', 'image/jpeg'],
  ['\xff\xd8\xff', null],
  ['GIF89a', 'image/gif'],
  ['RIFF\0\0\0\0WEBPVP8 ', 'image/webp'],
  ['RIFF\0\0\0\0WAVE', null],
  ['BMW is a car', 'image/bmp'],
  ['II*\0', 'image/tiff'],
  ['MM\0*', 'image/tiff'],
  ['\0\0\0\x18ftypmif1', 'image/heic'],
  ['\0\0\0\x18ftypavif', null],
  ['', null],
])('%j is sniffed as %s', (start, type) => {
  // Latin-1 turns each character into one byte, so `\xff` stays a single 0xff, where UTF-8 would
  // make two.
  expect(sniffBufferMimeType(Buffer.from(start, 'latin1'))).toBe(type)
})

test('a file is known by its contents, not by its name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sniff-'))
  const path = join(folder, 'report.pdf')
  writeFileSync(path, Buffer.from(`\x89PNG\r\n\x1a\n${'x'.repeat(100)}`, 'latin1'))
  expect(await sniffFileMimeType(path)).toBe('image/png')
  // Two bytes match the BMP signature, but fewer than four are never judged.
  writeFileSync(path, 'BM')
  expect(await sniffFileMimeType(path)).toBeNull()
  await expect(sniffFileMimeType(join(folder, 'missing'))).rejects.toMatchObject({ code: 'ENOENT' })
  rmSync(folder, { recursive: true })
})
