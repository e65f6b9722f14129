/*
 * Packs small archives in memory, unpacks them into a temporary folder and compares either the
 * files on disk or the error's code and words. Damaged archives are made from good ones, by
 * overwriting single fields of the central directory, cutting bytes off or swapping names of equal
 * length. Refusals are mostly paired with a look into the folder, which must still be empty.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Zippable, zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { extractZipTo } from './extractZipTo.ts'
import { readZipEntries } from './readZipEntries.ts'

let target: string
beforeEach(() => {
  // Each test needs an empty folder: files are written with the `wx` flag, so a leftover would be
  // reported as a duplicate name.
  target = mkdtempSync(join(tmpdir(), 'unpack-'))
})
afterEach(() => rmSync(target, { recursive: true, force: true }))

const text = (value: string) => new TextEncoder().encode(value)
/**
 * The Unix mode sits in the upper 16 bits of the attributes. Multiplying keeps 0o100755 (0x81ed)
 * positive, where a shift by 16 would make it negative.
 */
const unixMode = (mode: number) => ({ os: 3, attrs: mode * 0x10000 })

/** Changes the central directory's record of the first entry; the offsets are those of the record. */
function patched(archive: Uint8Array, change: (record: DataView) => void): Uint8Array {
  // The copy leaves the archive whole for the next case. It also has a buffer of its own that
  // starts at 0, so the place found below fits the `DataView`.
  const copy = Uint8Array.from(archive)
  const at = Buffer.from(copy.buffer).indexOf('PK\x01\x02', 0, 'latin1')
  change(new DataView(copy.buffer, at))
  return copy
}

test('files come out as they were packed, scripts can be run', async () => {
  const long = text('合同 '.repeat(5000))
  // The longest comment the format allows puts the end record at the very last place that the
  // backward search reaches. The backslashes in one name have to come out as folders.
  const archive = zipSync(
    {
      'dir/': new Uint8Array(),
      'dir\\sub\\stored.txt': [long, { level: 0 }],
      '说明.md': [long, { level: 9 }],
      'empty.txt': [new Uint8Array(), { level: 6 }],
      'run.sh': [text('#!/bin/sh'), unixMode(0o100755)],
      'plain.sh': [text('#!/bin/sh'), unixMode(0o100644)],
    },
    { comment: 'x'.repeat(65_535) },
  )
  // `long` is 7 bytes times 5000 and is packed twice, and each script has 9 bytes: 70018 in all.
  // The limit is exactly that, which must still pass. The directory entry is not among the 5
  // files.
  const bytes = 2 * long.length + 18
  expect(await extractZipTo(archive, target, { maxTotalBytes: bytes })).toEqual({ files: 5, bytes })
  expect(readFileSync(join(target, 'dir', 'sub', 'stored.txt'))).toEqual(Buffer.from(long))
  expect(readFileSync(join(target, '说明.md'))).toEqual(Buffer.from(long))
  expect(readFileSync(join(target, 'empty.txt'))).toHaveLength(0)
  if (process.platform !== 'win32') {
    expect(statSync(join(target, 'run.sh')).mode & 0o777).toBe(0o755)
    expect(statSync(join(target, 'plain.sh')).mode & 0o111).toBe(0)
  }
})

test.each(['../evil', 'a/../../x', '/etc/x', 'C:x', '\\\\host\\x', 'a//b', './a', '/'])(
  'an entry named %s is refused',
  async (name) => {
    // The bad name comes first, so `later` would turn up in the folder if unpacking went on after
    // it.
    const archive = zipSync({ [name]: text('x'), later: text('x') })
    await expect(extractZipTo(archive, target)).rejects.toMatchObject({ code: 'ZIP_SLIP_DETECTED' })
    expect(readdirSync(target)).toEqual([])
    expect(existsSync(join(target, '..', 'evil'))).toBe(false)
  },
)

test('names in the letters of Chinese Windows are read, and no file takes the place of another', async () => {
  // The archiver of the tests writes one byte for each of these characters.
  const inGbk = (...bytes: number[]) => String.fromCharCode(...bytes)
  const archive = Buffer.from(zipSync({ 'AAAA.txt': text('1'), 'BBBB.txt': text('2') }))
  const rename = (name: string, bytes: string) => {
    // Each name stands in the entry's own header and in the central directory, and both must
    // change. The new bytes are as many as the old, so no offset in the archive moves.
    for (let at = archive.indexOf(name, 0, 'latin1'); at !== -1; at = archive.indexOf(name, 0, 'latin1'))
      archive.write(bytes, at, 'latin1')
  }
  rename('AAAA', inGbk(0xba, 0xcf, 0xcd, 0xac))
  rename('BBBB', inGbk(0xb1, 0xa8, 0xb1, 0xed))
  await extractZipTo(archive, target)
  expect(readdirSync(target).sort()).toEqual(['合同.txt', '报表.txt'])

  // Now both entries have the same name. The first is written, and the second fails because its
  // file exists.
  rename(inGbk(0xba, 0xcf, 0xcd, 0xac), inGbk(0xb1, 0xa8, 0xb1, 0xed))
  const other = join(target, 'other')
  await expect(extractZipTo(archive, other)).rejects.toThrow('条目重名:报表.txt')
})

test('a link is refused before anything after it is written', async () => {
  // 0o120777 is 0xa1ff, whose top four bits mark a symbolic link. Were it created, the second
  // entry would be written through it into `/etc`.
  const archive = zipSync({ link: [text('/etc'), unixMode(0o120777)], 'link/passwd': text('x') })
  await expect(extractZipTo(archive, target)).rejects.toMatchObject({ code: 'ZIP_SLIP_DETECTED' })
  expect(readdirSync(target)).toEqual([])
})

test('what would unpack to too much is refused before anything is written', async () => {
  // Two megabytes of zeros pack into very little, so only the declared size can give them away.
  const files: Zippable = { big: new Uint8Array(2 ** 21), small: text('x') }
  const archive = zipSync(files)
  const tooLarge = { code: 'BUNDLE_TOO_LARGE' }
  await expect(extractZipTo(archive, target, { maxTotalBytes: 2 ** 20 })).rejects.toMatchObject(tooLarge)
  await expect(extractZipTo(archive, target, { maxEntries: 1 })).rejects.toMatchObject(tooLarge)
  // The same with a directory that lies about the size.
  const lying = patched(archive, (record) => record.setUint32(24, 10, true))
  // With `big` declared as 10 bytes the total is 11 and passes the limits. Inflating is then
  // capped at 10 bytes and breaks off there.
  await expect(extractZipTo(lying, target)).rejects.toThrow('条目长度与中央目录不符:big')
  expect(readdirSync(target)).toEqual([])
})

test('damaged and unsupported archives are refused in words', async () => {
  const archive = zipSync({ 'a.txt': text('hello hello hello hello') })
  // Most cases change one field of the same good archive. Cutting 30 bytes off the front leaves
  // the end record readable, but the directory it describes now ends 8 bytes past the archive. A
  // declared size of 99 is above the real 23, so inflating succeeds and the comparison of lengths
  // has to catch it.
  const cases: [string, Uint8Array][] = [
    ['长度不足', archive.subarray(0, 21)],
    ['未找到中央目录结尾记录', text('x'.repeat(100))],
    ['中央目录越界', archive.subarray(30)],
    ['条目 CRC 校验失败:a.txt', patched(archive, (record) => record.setUint32(16, 1, true))],
    ['条目长度与中央目录不符:a.txt', patched(archive, (record) => record.setUint32(24, 99, true))],
    ['不支持加密的 zip 条目', patched(archive, (record) => record.setUint16(8, 1, true))],
    ['不支持的压缩方式 12:a.txt', patched(archive, (record) => record.setUint16(10, 12, true))],
    ['不支持 Zip64 归档', patched(archive, (record) => record.setUint32(42, 0xffffffff, true))],
    ['条目本地头损坏:a.txt', patched(archive, (record) => record.setUint32(42, 5, true))],
    ['条目数据越界:a.txt', patched(archive, (record) => record.setUint32(20, 9999, true))],
    ['条目解压失败:a.txt(', patched(archive, (record) => record.setUint32(20, 3, true))],
  ]
  for (const [words, bytes] of cases) {
    const refusal = expect.objectContaining({ code: 'BAD_BUNDLE', message: expect.stringContaining(words) })
    await expect(extractZipTo(bytes, target), words).rejects.toEqual(refusal)
  }
  expect(readdirSync(target)).toEqual([])
  // The unpatched archive still reads well, so the refusals above come from the changes alone.
  expect(readZipEntries(archive)).toMatchObject([{ name: 'a.txt', method: 8, size: 23, isDirectory: false }])
})
