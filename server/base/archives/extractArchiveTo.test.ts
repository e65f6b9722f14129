/*
 * Runs the extraction on real archives, some packed by the system's `tar` from a source folder,
 * others put together in memory. One test compares contents and modes of a good archive; the other
 * expects a specific code for each refusal and an empty target afterwards. Source and target are
 * new for each test, and the commands `tar` and `mkfifo` have to be installed.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { extractArchiveTo } from './extractArchiveTo.ts'

let folder: string
let source: string
let target: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'archive-'))
  source = join(folder, 'source')
  target = join(folder, 'target')
  for (const each of [source, target]) mkdirSync(each)
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Overwrites the same file at each call, so an archive has to be used or read before the next one
 * is packed.
 */
const packed = (...args: string[]) => {
  const archive = join(folder, 'packed.tar.gz')
  execFileSync('tar', ['-czf', archive, '-C', source, ...args])
  return archive
}

test('files come out of a tar archive as they were packed', async () => {
  mkdirSync(join(source, '说明'))
  // The name has 153 characters, more than the 100 bytes of a tar header's name field, so it needs
  // an extended form.
  writeFileSync(join(source, '说明', `${'long '.repeat(30)}.md`), '合同')
  writeFileSync(join(source, 'run.sh'), '#!/bin/sh')
  // The setuid bit and the odd rights must not survive: the mask below includes that bit and
  // expects a plain 755.
  chmodSync(join(source, 'run.sh'), 0o4711)
  // '合同' takes 6 bytes in UTF-8 and the script 9. The folders are not counted.
  expect(await extractArchiveTo(packed('.'), target)).toEqual({ files: 2, bytes: 15 })
  expect(readFileSync(join(target, '说明', `${'long '.repeat(30)}.md`), 'utf8')).toBe('合同')
  expect(statSync(join(target, 'run.sh')).mode & 0o7777).toBe(0o755)
})

test('an archive is refused before anything of it is written', async () => {
  writeFileSync(join(source, 'a.txt'), 'x')
  // Four megabytes of zeros pack into very little, so only a limit on the unpacked size can catch
  // them.
  writeFileSync(join(source, 'zeros'), Buffer.alloc(2 ** 22))
  symlinkSync('/etc', join(source, 'link'))
  execFileSync('mkfifo', [join(source, 'pipe')])
  const refused = async (archive: string, code: string, limits = {}) => {
    await expect(extractArchiveTo(archive, target, limits), archive).rejects.toMatchObject({ code })
    expect(readdirSync(target)).toEqual([])
  }
  // The harmless file comes first, so an extraction that checks as it goes would leave it in the
  // target.
  await refused(packed('a.txt', 'link'), 'ZIP_SLIP_DETECTED')
  await refused(packed('a.txt', 'pipe'), 'ZIP_SLIP_DETECTED')
  // `-P` keeps tar from stripping the leading `../` or `/` that the transform adds.
  await refused(packed('a.txt', '-P', '--transform', 's,^,../,', 'zeros'), 'ZIP_SLIP_DETECTED')
  await refused(packed('a.txt', '-P', '--transform', 's,^,/tmp/,', 'zeros'), 'ZIP_SLIP_DETECTED')
  await refused(packed('a.txt', 'zeros'), 'BUNDLE_TOO_LARGE', { maxTotalBytes: 2 ** 20 })
  await refused(packed('a.txt', 'zeros'), 'BUNDLE_TOO_LARGE', { maxEntries: 1 })

  // Also serves as the content of 'plugin.rar', which is refused for its name although the bytes
  // are good.
  const whole = readFileSync(packed('a.txt', 'zeros'))
  const cases: [name: string, bytes: Uint8Array, code: string][] = [
    ['cut.tgz', whole.subarray(0, whole.length / 2), 'BAD_BUNDLE'],
    ['text.tgz', Buffer.from('no archive'), 'BAD_BUNDLE'],
    ['other.tgz', gzipSync('x'.repeat(5000)), 'BAD_BUNDLE'],
    ['plugin.rar', whole, 'UNSUPPORTED_ARCHIVE'],
    ['slip.zip', zipSync({ '../a': Buffer.from('x') }), 'ZIP_SLIP_DETECTED'],
  ]
  for (const [name, bytes, code] of cases) {
    writeFileSync(join(folder, name), bytes)
    await refused(join(folder, name), code)
  }
})
