/*
 * Puts the same files before the waiting and the synchronous reader, which have to agree on
 * contents, refusal and emptiness.
 */
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../testEnvironment.ts'
import { readSmallFile, readSmallFileSync } from './readSmallFile.ts'

test('what has grown too large fails, and what has no end reads as empty', async () => {
  const env = createTestEnvironment()
  const { root } = env
  const [large, endless] = [join(root, 'package.json'), join(root, 'CLAUDE.md')]
  writeFileSync(large, '{}')
  expect([await readSmallFile(large), readSmallFileSync(large)]).toEqual(['{}', '{}'])

  // Grows the file to a billion bytes without writing them; the size alone exceeds the 2 MiB
  // limit, so it is refused before anything is read.
  truncateSync(large, 1e9)
  const refusal = { code: 'FILE_TOO_LARGE' }
  await expect(readSmallFile(large)).rejects.toMatchObject(refusal)
  expect(() => readSmallFileSync(large)).toThrow(expect.objectContaining(refusal))

  // Opening follows the link, and the status is that of a device, neither file nor folder: the
  // answer is empty without a read.
  symlinkSync('/dev/zero', endless)
  expect([await readSmallFile(endless), readSmallFileSync(endless)]).toEqual(['', ''])
  await env.end()
})
