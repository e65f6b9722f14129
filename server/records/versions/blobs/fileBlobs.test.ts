/*
 * These tests run the blob store against real files, with a fresh set of versions for each test.
 * They write through all three ways in, from bytes, from a stream and from many paths, and then
 * compare both the answers and the files left in the store. Some reach past the store and change
 * its files or their times directly, to imitate damage and killed processes.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { buffer, text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestVersions } from '../testVersions.ts'

let it: ReturnType<typeof createTestVersions>
beforeEach(() => {
  it = createTestVersions()
})
afterEach(() => it.end())

/**
 * The SHA-256 of `hello`, written out so that the tests don't depend on the store's own hashing.
 */
const HELLO = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824'
const hello = Buffer.from('hello')

test('the same contents are kept once, whoever writes them', async () => {
  const { versions } = it
  const written = { stored: true, hash: HELLO, size: 5 }
  // Spaces and capitals around an expected hash don't matter: it is trimmed and lowercased before
  // it is compared.
  expect(await versions.putBlob(hello, { expectedHash: ` ${HELLO.toUpperCase()} ` })).toEqual({
    ...written,
    existed: false,
  })
  // The same five bytes in two pieces give the same hash, so the finished temporary file is
  // discarded and the first copy stays.
  const stream = Readable.from([Buffer.from('hel'), Buffer.from('lo')])
  expect(await versions.putBlobFromStream(stream)).toEqual({ ...written, existed: true })
  expect(it.listBlobs()).toEqual([HELLO])
  expect(await versions.readBlob(HELLO)).toEqual(hello)
  // Both ends are included: bytes 1 and 2 of `hello` are `el`, while the size remains that of the
  // whole blob, 5.
  const part = await versions.openBlobReadStream(HELLO, { expectedSize: 5, start: 1, end: 2 })
  expect([part!.size, await text(part!.stream)]).toEqual([5, 'el'])
  expect(await versions.openBlobReadStream(HELLO, { expectedSize: 4 })).toBeNull()
})

test('many files at once are kept like any other, and one that is gone costs only itself', async () => {
  const paths = ['a.txt', 'b.txt', 'gone.txt', 'again.txt'].map((name) => join(it.folderOf('sales'), name))
  it.write('a.txt', 'hello')
  it.write('b.txt', 'other')
  it.write('again.txt', 'hello')
  const read = await it.versions.putManyFiles(paths)
  // Both contents have five bytes, so only the hash tells them apart. The missing file keeps its
  // place as null.
  expect(read.map((file) => file && [file.hash === HELLO, file.size])).toEqual([
    [true, 5],
    [false, 5],
    null,
    [true, 5],
  ])
  expect(it.listBlobs()).toHaveLength(2)
  expect(await it.versions.readBlob(HELLO)).toEqual(hello)
})

test('a large stream arrives whole', async () => {
  // Each piece is filled with its own index, so that a lost or swapped one would change the bytes.
  // 40 times 100,000 makes the 4,000,000 expected below.
  const chunks = Array.from({ length: 40 }, (_, index) => Buffer.alloc(100_000, index))
  const written = await it.versions.putBlobFromStream(Readable.from(chunks))
  expect(written).toMatchObject({ stored: true, existed: false, size: 4_000_000 })
  const opened = await it.versions.openBlobReadStream(written.hash!)
  expect((await buffer(opened!.stream)).equals(Buffer.concat(chunks))).toBe(true)
})

test('what isn’t what was meant is refused, and leaves nothing', async () => {
  const { versions } = it
  // A function, because a stream can be read only once and two of the writes need one.
  const stream = () => Readable.from([hello])
  const broken = new Readable({
    read() {
      this.destroy(new Error('torn off'))
    },
  })
  // Well formed but wrong, so it gets as far as the comparison; `zz` already fails as a hash.
  const other = 'a'.repeat(64)
  const answers = [
    versions.putBlob(hello, { maxBytes: 4 }),
    versions.putBlob(hello, { expectedHash: 'zz' }),
    versions.putBlob(hello, { expectedHash: other }),
    versions.putBlobFromStream(stream(), { maxBytes: 4 }),
    versions.putBlobFromStream(stream(), { expectedHash: other }),
    versions.putBlobFromStream(broken),
  ]
  expect((await Promise.all(answers)).map((answer) => !answer.stored && answer.reason)).toEqual([
    ...['too_large', 'invalid_hash', 'hash_mismatch'],
    ...['too_large', 'hash_mismatch', 'write_failed'],
  ])
  // The streams that failed had a temporary file by then, and it has to be gone as well.
  expect(it.listBlobs()).toEqual([])
  expect([versions.blobPathFor('../../etc/passwd'), await versions.readBlob('../x')]).toEqual([null, null])
})

test('a damaged copy is never handed out, and half a copy is replaced', async () => {
  const { versions } = it
  await versions.putBlob(hello)
  const path = versions.blobPathFor(HELLO)!
  // As long as `hello`, so the size gives nothing away and only hashing on reading finds the
  // damage.
  writeFileSync(path, 'jello')
  expect(await versions.readBlob(HELLO)).toBeNull()
  // Three bytes where five belong: the size differs, so the next write replaces the file instead
  // of reporting that it existed.
  writeFileSync(path, 'hel')
  expect(await versions.putBlob(hello)).toMatchObject({ existed: false })
  expect(readFileSync(path, 'utf8')).toBe('hello')
})

test('what a killed process left is removed after a day', async () => {
  const { versions } = it
  await versions.putBlob(hello)
  const folder = versions.getFileBlobStoreDir()
  const home = dirname(versions.blobPathFor(HELLO)!)
  // One name for each way of writing: a stream's file in the incoming folder, and an atomic
  // write's file beside the blob.
  const left = [join(folder, '.incoming', `1-${'a'.repeat(16)}`), join(home, `.${HELLO}.tmp-1-a`)]
  const fresh = `1-${'b'.repeat(16)}`
  const foreign = join(home, '.not-ours')
  // Only writes that go through the incoming folder create it, and `putBlob` doesn't.
  mkdirSync(join(folder, '.incoming'))
  for (const path of [...left, foreign, join(folder, '.incoming', fresh)]) writeFileSync(path, 'half')
  const longAgo = new Date(Date.now() - 25 * 60 * 60 * 1000)
  // 25 hours is past the limit of 24. The finished blob and the foreign file are aged too, to show
  // that age alone removes nothing; `fresh` has a fitting name but keeps its new time.
  for (const path of [...left, foreign, versions.blobPathFor(HELLO)!]) utimesSync(path, longAgo, longAgo)
  await versions.sweepUnfinishedBlobs()
  expect(it.listBlobs().sort()).toEqual(['.not-ours', fresh, HELLO])
})
