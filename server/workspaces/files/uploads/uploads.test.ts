/*
 * Tests the upload routes over real HTTP against a temporary workspace, and the upload parser on
 * its own with small limits. Before each test a server starts on a free port, and the upload
 * helper posts a form to it and returns the status and the parsed JSON. The tests then compare the
 * answer with what lies on disk, as a refused or broken upload must leave the workspace as it was.
 * Work that the server does after its answer, or while a request is still open, is polled for and
 * not checked at once.
 */
import { readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { request as httpRequest } from 'node:http'
import { join } from 'node:path'
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SnapshotResult } from '../../snapshots/takeSnapshot.ts'
import { createTestFiles, type TestFiles } from '../testFiles.ts'
import { createUploadParser } from './receiveUploads.ts'

let it: TestFiles
let url: string
beforeEach(async () => {
  it = await createTestFiles()
  url = (await it.app.listen({ port: 0, host: '127.0.0.1' })) + it.base
})
afterEach(() => it.end())

/**
 * A part without a name is a plain text field; one with a name is sent as a file, as image/png
 * unless a type is given.
 */
type Part = [field: string, content: string | Buffer, name?: string, type?: string]

async function upload(route: string, ...parts: Part[]) {
  const body = new FormData()
  for (const [field, content, name, type] of parts) {
    if (name === undefined) body.append(field, String(content))
    else body.append(field, new Blob([content], { type: type ?? 'image/png' }), name)
  }
  const answer = await fetch(url + route, { method: 'POST', body })
  // biome-ignore lint/suspicious/noExplicitAny: each route answers in its own shape
  return { status: answer.status, body: (await answer.json()) as any }
}

test('pictures land at the top of the workspace and come back in the answer', async () => {
  // The length is no multiple of three (200,000 = 3 × 66,666 + 2), and the pattern repeats every
  // 251 bytes, out of step with chunks of a power of two. Base64 padding in the middle or a lost
  // chunk would therefore show in the comparison.
  const bytes = Buffer.from(Array.from({ length: 200_000 }, (_, index) => index % 251))
  it.write({ '凭证.png': 'first' })
  const { status, body } = await upload(
    '/upload-images',
    ['images', bytes, '凭证.png'],
    ['images', 'b', '../escape?.png', 'image/heic'],
    ['images', 'c', '...', 'IMAGE/x-"odd"'],
    ['images', 'd', '.hidden.png'],
  )
  expect(status).toBe(200)
  const [first, second, third, fourth] = body.images
  const data = `data:image/png;base64,${bytes.toString('base64')}`
  expect(first).toEqual({
    name: '凭证-1.png',
    path: '凭证-1.png',
    size: 200_000,
    mimeType: 'image/png',
    data,
  })
  expect(second).toMatchObject({ path: 'escape_.png', data: 'data:image/heic;base64,Yg==' })
  // Nothing is left of "..." once its leading dots are stripped, so the name is made of "image-"
  // and 13 digits, as many as a current time in milliseconds has.
  expect(third.path).toMatch(/^image-\d{13}$/)
  expect(fourth.path).toBe('hidden.png')
  expect(it.list()).toEqual([...body.images.map((image: { path: string }) => image.path), '凭证.png'].sort())
  expect(it.read('凭证.png')).toBe('first')
  // Registration runs on the server after the answer is finished, so the client can get here
  // first.
  await expect.poll(() => it.called).toHaveLength(1)
  const relPaths = ['凭证-1.png', 'escape_.png', third.path, 'hidden.png']
  expect(it.called[0]).toEqual([
    'uploaded',
    { workspaceId: it.name, workspacePath: it.folder, relPaths, userId: '7' },
  ])
})

// The paths belong to the files by position, however the two kinds of fields are mixed: the third
// path goes with "b". A leading slash is dropped and a backslash separates folders. ".DS_Store"
// uses up its path but is neither stored nor told.
test('documents land where the form wants them, and replace what a protection point holds', async () => {
  it.write({ '项目/a.md': 'mine', 'notes.txt': 'mine', 'logs/x': 'in no point' })
  const { body } = await upload(
    '/upload-files',
    ['filePaths', '/项目/a.md'],
    ['files', '1', 'a.md'],
    ['files', '2', '.DS_Store'],
    ['files', '3', 'b'],
    ['filePaths', '项目/.DS_Store'],
    ['filePaths', '项目\\新/b'],
  )
  expect(body).toEqual({
    success: true,
    files: [
      { name: 'a.md', path: '项目/a.md', size: 1, mimeType: 'image/png' },
      { name: 'b', path: '项目/新/b', size: 1, mimeType: 'image/png' },
    ],
  })
  expect(it.called).toContainEqual(['snapshot', 'auto pre-upload'])
  // The second one of a request is no newer version of the first.
  const twice: Part[] = ['one', 'two'].map((text) => ['files', text, 'notes.txt'])
  // "one" replaces the "mine" that the protection point holds. "two" finds a file from its own
  // request there and becomes notes-1.txt.
  await upload('/upload-files', ...twice)
  // The file in "logs" is in no protection point, so it stays and the new one is put beside it as
  // x-1.
  await upload('/upload-files', ['filePaths', 'logs/x'], ['files', 'new', 'x'])
  const files = ['notes-1.txt', 'notes.txt', '项目/a.md', '项目/新/b', 'logs/x', 'logs/x-1']
  expect(files.map((path) => it.read(path))).toEqual(['two', 'one', '1', '3', 'in no point', 'new'])
  expect(it.list()).toEqual([...files, 'logs', '项目', '项目/新'].sort())

  // A file stands where the last one wants a folder: what was replaced by then comes back.
  const paths: Part[] = ['notes.txt', '项目/a.md/c'].map((path) => ['filePaths', path])
  expect(await upload('/upload-files', ...twice, ...paths)).toMatchObject({ status: 400 })
  expect(it.read('notes.txt')).toBe('one')
  // Six files and three folders, so the failed request has left nothing extra.
  expect(it.list()).toHaveLength(files.length + 3)

  // Without a protection point nothing may be replaced. The upload still succeeds under the next
  // free name, which is notes-2.txt because notes-1.txt is taken.
  it.needs.snapshots.createSnapshot = () => Promise.reject(new Error('The disk is full'))
  await upload('/upload-files', ['files', 'three', 'notes.txt'])
  expect([it.read('notes.txt'), it.read('notes-2.txt')]).toEqual(['one', 'three'])
})

test('an upload doesn’t replace what is saved while its protection point is taken', async () => {
  it.write({ 'a.txt': 'old' })
  // Saves through the API in the middle of taking the point, so the file on disk is no longer the
  // one that the upload set out to replace.
  it.needs.snapshots.createSnapshot = async () => {
    await it.ask('PUT', '/file', { filePath: 'a.txt', content: 'saved' })
    return { committed: true, commitId: 'point' } as SnapshotResult
  }
  const { body } = await upload('/upload-files', ['files', 'uploaded', 'a.txt'])
  expect(body.files).toMatchObject([{ path: 'a-1.txt' }])
  // "a-1.txt" is listed before "a.txt", because "-" sorts before ".".
  expect(it.list().map(it.read)).toEqual(['uploaded', 'saved'])
})

// All eight compete for "a.png". Finding each text exactly once shows that no request took a name
// that another had just claimed.
test('uploads of one name at the same moment are all kept', async () => {
  const texts = Array.from({ length: 8 }, (_, index) => `${index}`)
  await Promise.all(texts.map((text) => upload('/upload-images', ['images', text, 'a.png'])))
  expect(
    it
      .list()
      .map((name) => it.read(name))
      .sort(),
  ).toEqual(texts)
})

test('a refused upload leaves nothing behind', async () => {
  // A link that leads out of the workspace, for the case that tries to write through it.
  symlinkSync(it.outside, join(it.folder, 'out'))
  writeFileSync(join(it.folder, 'file'), '')
  // Taken after the link and the file are made, so that they count as part of the untouched state.
  const before = it.list()
  const image: Part = ['images', 'x', 'a.png']
  const file: Part = ['files', 'x', 'a.txt']
  const cases: [route: string, parts: Part[], error: string][] = [
    [
      '/upload-images',
      [image, ['images', 'x', 'a.txt', 'text/plain']],
      'Invalid file type. Only image files are allowed.',
    ],
    ['/upload-images', [image, image, image, image, image, image], 'reach files limit'],
    ['/upload-images', [['other', 'x', 'a.png']], 'Unexpected file field'],
    ['/upload-images', [['images', 'no file']], 'No image files provided'],
    ['/upload-files', [file, ['files', 'x', 'a|b']], 'Invalid file name.'],
    ['/upload-files', [file, file, ['filePaths', 'new/a']], 'filePaths must name every uploaded file'],
    ['/upload-files', [file, file, ['filePaths', 'new/a'], ['filePaths', '../a']], 'Invalid path'],
    [
      '/upload-files',
      [file, file, ['filePaths', 'new/a'], ['filePaths', 'out/a']],
      'Path must stay within project directory',
    ],
    ['/upload-files', [file, ['filePaths', '.DS_Store']], 'No files provided'],
  ]
  // The error text also labels the assertions, which tells the failing case apart from the others
  // in the loop.
  for (const [route, parts, error] of cases) {
    expect(await upload(route, ...parts), error).toEqual({ status: 400, body: { error } })
    expect(it.list(), error).toEqual(before)
  }
  // A file stands where the second one wants a folder, which shows only when the first is in its place.
  const late = await upload('/upload-files', file, file, ['filePaths', 'new/deep/a'], ['filePaths', 'file/a'])
  // By then the first file lies in "new/deep", so undoing the upload has to remove two new folders
  // along with it.
  expect(late).toEqual({ status: 400, body: { error: 'Parent path is not a directory' } })
  expect([it.list(), readdirSync(it.outside)]).toEqual([before, []])
})

test('a file over the limit is refused, and so is what follows it', async () => {
  const app = Fastify()
  await app.register((await import('@fastify/multipart')).default)
  // Calls the parser directly, since a limit of 10 bytes is easier to cross than the one the
  // routes use.
  const parse = createUploadParser(it.env, it.folder, { maxFiles: 2, maxBytes: 10, check() {} })
  app.post('/', async (request) => (await parse(request)).files.map(({ size }) => size))
  const send = async (...sizes: number[]) => {
    const body = new FormData()
    for (const size of sizes) body.append('f', new Blob(['x'.repeat(size)]), 'f.bin')
    // Request is used here just to encode the form: it supplies the body and the content type with
    // the matching boundary, which inject can't take from a FormData.
    const { headers, body: stream } = new Request('http://localhost', { method: 'POST', body })
    const payload = Buffer.from(await new Response(stream).arrayBuffer())
    return (
      await app.inject({ method: 'POST', url: '/', headers: Object.fromEntries(headers), payload })
    ).json()
  }
  // The limit is inclusive: 10 bytes pass and 11 are refused. The first file was fine by itself
  // but has to go as well, which the empty list shows.
  expect(await send(10, 11)).toMatchObject({ message: 'File too large' })
  expect(it.list()).toEqual([])
  expect(await send(10, 9)).toEqual([10, 9])
  await app.close()
  // The handler above doesn't discard what it parsed, so the files of the accepted request have to
  // be gone once closing is through.
  await it.env.closing.closeAll()
  expect(it.list()).toEqual([])
})

test('an upload that is broken off leaves nothing behind, and neither does a killed server for long', async () => {
  const day = 24 * 60 * 60 * 1000
  // Leftovers are judged by the time in their name: the one from two days ago goes when the next
  // upload comes in, the one from just now stays.
  const old = `.upload-${Date.now() - 2 * day}-abcd1234.png`
  const recent = `.upload-${Date.now()}-abcd1234.png`
  it.write({ [old]: '', [recent]: '' })
  const headers = { 'content-type': 'multipart/form-data; boundary=b' }
  // Destroying the request makes it emit an error, which would fail the run if nobody listened.
  const request = httpRequest(`${url}/upload-images`, { method: 'POST', headers }).on('error', () => {})
  // Written by hand because fetch would send a complete form. The part is opened here and its
  // closing boundary never follows.
  request.write(
    '--b\r\nContent-Disposition: form-data; name="images"; filename="a.png"\r\nContent-Type: image/png\r\n\r\n',
  )
  request.write('x'.repeat(100_000))
  // Waits until the picture is partly on disk; breaking off earlier would prove nothing about
  // cleaning up.
  await expect.poll(() => it.list().filter((name) => ![old, recent].includes(name))).toHaveLength(1)
  expect(it.list()).not.toContain(old)
  request.destroy()
  await expect.poll(() => it.list()).toEqual([recent])
})
