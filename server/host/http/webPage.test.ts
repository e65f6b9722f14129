/*
 * Asks the whole HTTP front for pages and files through inject, without a port, while the folder
 * it serves from fills up. The steps of the test depend on their order: later requests need the
 * files written before them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestHttp, type TestHttp } from './testHttp.ts'

let folder: string
let fixture: TestHttp
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'web-page-'))
  // The web folder does not exist yet, only its parent; the server looks for files at each
  // request, so it needs no restart.
  fixture = await createTestHttp({ WEB_PAGE_DIR: join(folder, 'web') })
})
afterEach(async () => {
  await fixture.end()
  rmSync(folder, { recursive: true })
})

const ask = async (url: string, method: 'GET' | 'POST' = 'GET') => {
  const { statusCode, body, headers } = await fixture.app.inject({ url, method })
  return { status: statusCode, body: body.trim(), cache: headers['cache-control'] }
}

test('without an installed page the server says so, and serves one as soon as it is there', async () => {
  expect(await ask('/')).toMatchObject({ status: 200, body: expect.stringContaining('no web page') })
  mkdirSync(join(folder, 'web', 'assets'), { recursive: true })
  const files = ['index.html', 'sw.js', 'workbox-1a.js', 'logo.svg', 'assets/main-1a.js']
  for (const file of files) writeFileSync(join(folder, 'web', file), file)
  // Lies beside the served folder, as the target of the last request.
  writeFileSync(join(folder, 'private'), 'private')

  const page = { status: 200, body: 'index.html', cache: 'no-cache' }
  expect(await ask('/')).toEqual(page)
  expect(await ask('/workspaces/sales?tab=1')).toEqual(page)
  expect(await ask('/sw.js')).toMatchObject({ body: 'sw.js', cache: 'no-cache' })
  expect(await ask('/workbox-1a.js')).toMatchObject({ cache: 'no-cache' })
  expect(await ask('/logo.svg')).toEqual({ status: 200, body: 'logo.svg', cache: undefined })
  expect((await ask('/assets/main-1a.js')).cache).toBe('public, max-age=31536000, immutable')

  // Long enough to be compressed, which very short answers are not.
  writeFileSync(join(folder, 'web', 'assets', 'main-1a.js'), 'a'.repeat(10_000))
  const { headers, rawPayload } = await fixture.app.inject({
    url: '/assets/main-1a.js',
    headers: { 'accept-encoding': 'gzip' },
  })
  expect(gunzipSync(rawPayload)).toHaveLength(10_000)
  const again = await fixture.app.inject({
    url: '/assets/main-1a.js',
    headers: { 'if-none-match': headers.etag as string },
  })
  expect(again).toMatchObject({ statusCode: 304, body: '' })
  // A directory counts as no file, so the page answers instead.
  expect(await ask('/assets')).toEqual(page)

  const missing = { status: 404, body: '{"error":"Not found"}' }
  expect(await ask('/api/unknown')).toMatchObject(missing)
  expect(await ask('/ws')).toMatchObject(missing)
  // The page's route takes no POST, so this ends in the not-found handler.
  expect(await ask('/workspaces/sales', 'POST')).toMatchObject(missing)
  // Decoded, %2f is a slash and the path climbs out of the folder. That is an error and not a
  // missing file, so index.html does not stand in.
  expect((await ask('/..%2fprivate')).status).toBe(403)
})
