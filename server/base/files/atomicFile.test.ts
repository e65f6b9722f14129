/*
 * Exercises atomic replacement of files on a real disk, each test in a fresh temporary folder.
 * Readers that run beside many writers, and a writer process that is killed midway, show that the
 * target always holds one whole version. The other tests cover what surrounds the rename: cleaning
 * up after a failure, exact permissions, and the length of the temporary name.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { writeFileAtomic, writeJsonFileAtomic } from './atomicFile.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'atomic-file-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('readers see one whole version while many write', async () => {
  const path = join(folder, 'deep', 'state.json')
  const versions = Array.from({ length: 12 }, (_, version) => ({ version, filling: 'x'.repeat(200_000) }))
  // The first version has to be there before the reader starts, or its first `readFile` would fail
  // with ENOENT.
  await writeJsonFileAtomic(path, versions[0])
  let writing = true
  const reading = (async () => {
    let reads = 0
    while (writing) {
      // A half-written file would fail to parse; a mixture of two versions would equal none of the
      // twelve.
      expect(versions).toContainEqual(JSON.parse(await readFile(path, 'utf8')))
      reads++
    }
    return reads
  })()
  await Promise.all(versions.map((version) => writeJsonFileAtomic(path, version)))
  writing = false
  expect(await reading).toBeGreaterThan(0)
  expect(readdirSync(join(folder, 'deep'))).toEqual(['state.json'])
})

test('a writer that is killed leaves a whole file', async () => {
  const path = join(folder, 'state.json')
  const writer = `
    import { writeJsonFileAtomic } from ${JSON.stringify(new URL('./atomicFile.ts', import.meta.url).href)}
    for (let round = 0; ; round++) {
      await writeJsonFileAtomic(process.argv[1], { round, filling: 'x'.repeat(3_000_000) })
      if (round === 0) console.log('written')
    }`
  for (const delay of [3, 11, 23]) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', writer, path], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // The child prints only after round 0, so a whole file exists before the kill; the differing
    // delays let it strike at different moments of later rounds.
    await once(child.stdout, 'data')
    await pause(delay)
    child.kill('SIGKILL')
    await once(child, 'exit')
    expect(JSON.parse(readFileSync(path, 'utf8')).filling).toHaveLength(3_000_000)
  }
})

test('a write that fails leaves nothing behind', async () => {
  // A file can't be renamed onto a folder that isn't empty, so the write fails only at its last
  // step, when the temporary file already exists and must be removed.
  mkdirSync(join(folder, 'taken', 'below'), { recursive: true })
  await expect(writeFileAtomic(join(folder, 'taken'), 'new')).rejects.toThrow()
  expect(readdirSync(folder)).toEqual(['taken'])
})

test.skipIf(process.platform === 'win32')('permissions are exactly the given ones', async () => {
  // Under this mask, opening with 0o664 alone would give 0o600; only the later `chmod` brings the
  // group and other bits back.
  const before = process.umask(0o077)
  try {
    await writeFileAtomic(join(folder, 'shared'), 'a')
    await writeFileAtomic(join(folder, 'secret'), 'a', { mode: 0o600 })
  } finally {
    // The mask belongs to the whole process, so it is put back even when a write fails.
    process.umask(before)
  }
  expect(statSync(join(folder, 'shared')).mode & 0o777).toBe(0o664)
  expect(statSync(join(folder, 'secret')).mode & 0o777).toBe(0o600)
})

test('a file may have the longest name that a disk takes', async () => {
  // 41 × 2 + 3 = 85 characters of three bytes each make 255 bytes. The temporary name therefore
  // keeps only the first 60 characters, 180 bytes, before its own suffix.
  const path = join(folder, `${'关于'.repeat(41)}的通知`)
  await writeFileAtomic(path, '全文')
  expect(readFileSync(path, 'utf8')).toBe('全文')
})
