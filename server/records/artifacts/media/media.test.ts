/*
 * Runs tool responses through the artifact records and checks which media ends up on disk, what
 * the artifact then says about it and how long its addresses last. Each test gets its own set of
 * records before it starts, ended again afterwards, so stored files and sessions don't carry over.
 * The helpers build pictures as data URLs, pass a response in for session `s` unless a test names
 * another, and list the files of the media folder. Two tests build the media store directly, one
 * to replace the fetching of links and one to check tokens.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestArtifacts, type TestArtifacts } from '../testArtifacts.ts'
import { createMaterialize } from './materialize.ts'
import { createMediaStore } from './mediaStore.ts'

let held: TestArtifacts
beforeEach(() => {
  held = createTestArtifacts()
})
afterEach(async () => {
  vi.useRealTimers()
  await held.end()
})

/**
 * Eight leading bytes and then `size` bytes of 7, so png(9000) is 9008 bytes long. Equal sizes
 * give equal bytes and therefore one hash; 9000 and 9001 give two.
 */
const png = (size: number) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(size, 7)])
const urlOf = (bytes: Buffer, type = 'image/png') => `data:${type};base64,${bytes.toString('base64')}`
const place = () => ({
  projectName: held.workspace.projectName,
  sessionId: 's',
  sourceTool: 'mcp__scan__read',
})
/**
 * The listing is recursive because files lie in subfolders named after the first two digits of
 * their hash. Those folder names hold no dot, so the filter leaves only files. It throws if the
 * media folder was never made.
 */
const stored = () => {
  const folder = join(held.env.paths.getProjectStateDir(held.workspace.projectName), 'artifact-media')
  return readdirSync(folder, { recursive: true }).filter((name) => String(name).includes('.'))
}
// biome-ignore lint/suspicious/noExplicitAny: answers have many shapes
type Answer = any
/**
 * Works on a deep copy, so a test can still compare with the objects it passed in.
 */
const materialize = async (response: object): Promise<Answer> =>
  held.artifacts.materializeToolResponseMedia(structuredClone({ ...response }), place())

test('what a tool shows is stored once, and what can’t be had is marked', async () => {
  held.web.set('https://x.example/a', { type: 'image/png; q=1', body: png(9000) })
  held.web.set('https://x.example/page.png', { type: 'text/html', body: Buffer.from('<script>') })
  // The expectations below match by position, so the order counts. The first two carry the same
  // bytes, once inline and once behind a link; the next four each fail for a different reason; the
  // last is small and is expected to stay inline.
  const images = [
    { src: urlOf(png(9000)), data: urlOf(png(9000)) },
    'https://x.example/a',
    { url: 'https://x.example/gone' },
    { imageUrl: 'https://x.example/page.png' },
    { src: '/etc/passwd' },
    { src: 'data:image/png;charset=x;base64,AA' },
    { src: urlOf(png(10)) },
  ]
  const artifact = {
    id: 'a',
    type: 'report',
    data: { images, videos: [urlOf(Buffer.from('film'), 'video/mp4')] },
  }
  const { response, changed } = await materialize({ structuredContent: { artifact } })
  const { data, mediaRefs } = response.structuredContent.artifact
  expect(changed).toBe(true)
  const signed = expect.stringMatching(/artifact-media\/[\da-f]{64}\?mediaToken=/)
  const missing = (error: string) => ({ status: 'missing', error: expect.stringContaining(error) })
  expect(data.images).toMatchObject([
    { src: signed, mimeType: 'image/png' },
    { src: signed, originalSrc: 'https://x.example/a' },
    missing('HTTP 404'),
    missing('Unsupported media type: text/html'),
    missing('Unsupported media source'),
    missing('Invalid data URL'),
    { src: urlOf(png(10)) },
  ])
  expect(data.images[0]).not.toHaveProperty('data')
  expect(data.images[2]).not.toHaveProperty('url')
  expect(data.videos).toMatchObject([{ src: signed }])
  // Sorted before joining, so that only the number of each status matters and not the order of the
  // references.
  expect(
    mediaRefs
      .map(({ status }: Answer) => status)
      .sort()
      .join(),
  ).toBe('missing,missing,missing,missing,ready,ready,ready')
  expect(stored()).toHaveLength(3)
  // The result of a first pass goes in again: addresses that already lead to the store must not
  // count as a change.
  expect((await materialize(response)).changed).toBe(false)
  const picture = await materialize({ type: 'image', spec: { src: urlOf(png(9000)) } })
  expect(picture.response.spec.src).toEqual(signed)
})

test('a picture that can’t be stored stays where it came', async () => {
  const image = { src: urlOf(png(90)), localPath: '/scans/1.png' }
  const folder = held.env.paths.getProjectStateDir(held.workspace.projectName)
  mkdirSync(folder, { recursive: true })
  // A plain file where the media folder belongs makes every write below it fail.
  writeFileSync(join(folder, 'artifact-media'), 'in the way')
  const { response } = await materialize({ artifact: { id: 'a', type: 'report', data: { images: [image] } } })
  expect(response.artifact.data.images).toEqual([{ src: image.src }])
})

test('nobody waits for one link after the other', async () => {
  const images = ['a', 'b', 'c'].map((name) => `https://x.example/${name}`)
  const asked: string[] = []
  // Holds back all answers until the third link has been asked for. `push` returns the new length,
  // so `resolve` runs at 3; fetching one link after the other would stay at 1 and the test would
  // never finish.
  const { promise: allAsked, resolve } = Promise.withResolvers<void>()
  const { materializeArtifactMedia } = createMaterialize(createMediaStore(held.env), async (address) => {
    if (asked.push(address) === images.length) resolve()
    await allAsked
    throw new Error(`${address} is gone`)
  })
  const { artifact } = await materializeArtifactMedia({ id: 'a', data: { images } } as Answer, place())
  expect(artifact.mediaRefs).toMatchObject(images.map((address) => ({ error: `${address} is gone` })))
})

test('what comes after its conversation was deleted is not kept', async () => {
  const { artifacts, workspace } = held
  // Not awaited yet: the session is forgotten while this call is still under way.
  const late = materialize({ artifact: { id: 'a', type: 'image', data: { src: urlOf(png(9000)) } } })
  artifacts.forgetSessionArtifacts(workspace.projectName, ['s'])
  await late
  expect(artifacts.listSessionArtifacts({ ...workspace, sessionId: 's' })).toEqual([])
})

test('a picture goes with the last conversation that shows it', async () => {
  const { artifacts, env, workspace } = held
  const show = (sessionId: string, ...sizes: number[]) => {
    const images = sizes.map((size) => urlOf(png(size)))
    const artifact = { id: 'a', type: 'report', data: { images } }
    return artifacts.materializeToolResponseMedia({ artifact }, { ...place(), sessionId })
  }
  const remove = (sessionId: string) =>
    env.departures.conversation.tell({ ...workspace, sessionIds: [sessionId], userId: null })
  await show('s', 9000, 9001)
  // Left running while `s` is removed. The picture of 9000 is shared and must survive, the one of
  // 9001 belongs to `s` alone and must go, which leaves one file.
  const alsoShown = show('t', 9000)
  await remove('s')
  await alsoShown
  expect(stored()).toHaveLength(1)
  await remove('t')
  expect(stored()).toEqual([])
})

test('an address works for some hours, and a kept card always has one that does', async () => {
  // Only the date is faked, so real timers and file access keep running.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { artifacts, workspace } = held
  const { verifyArtifactMediaToken, resolveArtifactMediaPath } = createMediaStore(held.env)
  await materialize({
    artifact: { id: 'film', type: 'video', spec: { src: urlOf(Buffer.from('f'), 'video/mp4') } },
  })
  const shown = () => artifacts.listSessionArtifacts({ ...workspace, sessionId: 's' })[0] as Answer
  // Takes the token out of the address and splits it at the dot into expiry and signature, the two
  // parts that the check wants separately.
  const works = ({ spec, mediaRefs }: Answer, projectName = workspace.projectName) => {
    expect(mediaRefs[0].url).toBe(spec.src)
    const [expiresAt, signature] = decodeURIComponent(spec.src.split('mediaToken=')[1]).split('.')
    return verifyArtifactMediaToken({ projectName, assetId: spec.mediaRefId, expiresAt, signature })
  }
  const first = shown()
  expect([works(first), works(first, 'other')]).toEqual([true, false])
  // Twenty hours is more than an address can last, which is thirteen at most. The old one must
  // fail, while listing the artifact again yields a fresh one.
  vi.setSystemTime(Date.now() + 20 * 3600_000)
  expect([works(first), works(shown())]).toEqual([false, true])
  // One digit short of the 64 that an asset id has.
  expect(resolveArtifactMediaPath('sales', 'a'.repeat(63))).toBeNull()
})
