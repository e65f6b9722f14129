/*
 * Checks on real file systems that a move to another disk replaces nothing and leaves no stray
 * copy when it fails; where the special folders of Linux are missing, the tests are skipped.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { moveToFreePlace } from './moveToFreePlace.ts'

test.runIf(existsSync('/dev/shm'))('a file gets to another disk, but never over another one', async () => {
  const [here, there] = [tmpdir(), '/dev/shm'].map((disk) => mkdtempSync(join(disk, 'workspace-test-')))
  const [from, to] = [join(here!, 'a'), join(there!, 'a')]
  try {
    writeFileSync(from, 'first')
    await moveToFreePlace(from, to)
    expect(existsSync(from)).toBe(false)
    writeFileSync(from, 'second')
    // The exclusive copy fails because the target exists, and the look that follows finds a
    // different file there, so both keep their content.
    await expect(moveToFreePlace(from, to)).rejects.toMatchObject({ code: 'NAME_TAKEN' })
    expect([readFileSync(from, 'utf8'), readFileSync(to, 'utf8')]).toEqual(['second', 'first'])
  } finally {
    for (const folder of [here!, there!]) rmSync(folder, { recursive: true })
  }
})

test.runIf(existsSync('/proc/version'))('a file that can’t leave its place gets no second one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'workspace-test-'))
  try {
    // The copy is made first; as the original can't be removed, it has to go again.
    await expect(moveToFreePlace('/proc/version', join(folder, 'a'))).rejects.toThrow('/proc/version')
    expect(readdirSync(folder)).toEqual([])
  } finally {
    rmSync(folder, { recursive: true })
  }
})
