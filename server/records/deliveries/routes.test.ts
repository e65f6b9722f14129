/*
 * Asks the delivery routes through injected HTTP requests and checks what a client gets: sealed
 * revisions, page previews, the scripts' way in, and lists. Each test has its own deliveries in
 * `it` and its own server in `front`; files are written and mostly submitted through `it`, then
 * read through `front`. The project routes get a signed-in user from a hook, while the preview and
 * runtime routes are registered before the origin gate and have their own checks.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestHttp, type TestHttp } from '../../host/http/testHttp.ts'
import { createTestDeliveries, manifest, type TestDeliveries } from './testDeliveries.ts'

let it: TestDeliveries
let front: TestHttp
beforeEach(async () => {
  it = createTestDeliveries()
  const { routes, runtimeRoutes, previewRoutes } = it.deliveries
  front = await createTestHttp(
    {},
    {
      beforeOriginGate: [previewRoutes, runtimeRoutes],
      signedIn: [
        async (app) => {
          // Fastify applies a hook to the routes registered after it, so it has to come before
          // `register`.
          app.addHook('onRequest', async (request) => {
            request.user = { id: 7 } as RequestUser
          })
          await app.register(routes)
        },
      ],
    },
  )
})
afterEach(async () => {
  // The server ends first, because its routes still reach into the deliveries.
  await front.end()
  await it.end()
})

type Method = 'GET' | 'POST' | 'HEAD' | 'OPTIONS'

/**
 * The host given here is the one that the preview's own origin has to match. Headers passed in
 * replace the defaults.
 */
const ask = (method: Method, url: string, headers: Record<string, string> = {}, body?: object) =>
  front.app.inject({
    method,
    url,
    headers: { host: 'box:3001', authorization: 'Bearer anna', ...headers },
    ...(body && { payload: body }),
  })

/**
 * Delivers a folder of three members and returns the address of its first revision. The entry has
 * a name beyond ASCII, and a.js is ten bytes long, so that ranges are easy to count. Files in
 * `more` can't replace the manifest or the entry, as they are spread first.
 */
async function deliverFolder(more: Record<string, string> = {}) {
  it.write({
    ...more,
    'out/w/mivo.deliverable.json': manifest('首页.html'),
    'out/w/首页.html': '<script src="data/a.js">',
  })
  it.write({ 'out/w/data/a.js': '0123456789', 'out/w/empty.txt': '' })
  const { deliveryId } = await it.submit('out/w/')
  return `/api/projects/${encodeURIComponent(it.name)}/deliveries/${deliveryId}/revisions/1`
}

test('a revision is read as it was sealed, whole or in part', async () => {
  const revision = await deliverFolder()
  const archive = await ask('GET', `${revision}/download`)
  expect(archive.headers['content-disposition']).toContain('filename="w.zip"')
  it.write({ 'out/w/data/a.js': 'changed', 'out/w/new': 'new' })
  // The folder has changed by now, yet the archive is the same byte for byte, since it is made
  // from what was sealed.
  expect((await ask('GET', `${revision}/download`)).rawPayload.equals(archive.rawPayload)).toBe(true)
  // A zip holds the names of its members uncompressed, so the path can be found in the raw bytes.
  expect(archive.rawPayload.includes('w/data/a.js')).toBe(true)

  // Gzip is offered on purpose: the lengths below are still those of the plain bytes, which the
  // ranges count.
  const content = (path: string, range?: string, method: Method = 'GET') =>
    ask(method, `${revision}/content?path=${encodeURIComponent(path)}`, {
      'accept-encoding': 'gzip',
      ...(range && { range }),
    })
  const told = ({ statusCode, headers, body }: Awaited<ReturnType<typeof ask>>) => [
    ...[statusCode, headers['content-length'], headers['content-range'], body],
  ]
  const file = 'data/a.js'
  expect(told(await content(file))).toEqual([200, '10', undefined, '0123456789'])
  expect(told(await content(file, 'bytes=0-0'))).toEqual([206, '1', 'bytes 0-0/10', '0'])
  // Of ten bytes, the last three are 7 to 9. A range that ends beyond the file, 8-99, is cut to
  // 8-9. One that runs backwards gets 416 with the full size, and two ranges at once get the whole
  // file.
  expect(told(await content(file, 'bytes=-3'))).toEqual([206, '3', 'bytes 7-9/10', '789'])
  expect(told(await content(file, 'bytes=8-99'))).toEqual([206, '2', 'bytes 8-9/10', '89'])
  expect(told(await content(file, 'bytes=5-2')).slice(0, 3)).toEqual([416, '0', 'bytes */10'])
  expect(told(await content(file, 'bytes=0-1,3-4'))).toEqual([200, '10', undefined, '0123456789'])
  expect(told(await content(file, undefined, 'HEAD'))).toEqual([200, '10', undefined, ''])
  expect(told(await content('empty.txt'))).toEqual([200, '0', undefined, ''])
  // The path is encoded once more by `content`, so data%2Fa.js arrives with its percent sign and
  // must not be decoded a second time. The manifest isn't a member and can't be read.
  for (const path of ['mivo.deliverable.json', '../w/data/a.js', '/etc/passwd', 'data%2Fa.js', '']) {
    expect((await content(path)).statusCode, path).toBe(404)
  }
  expect((await ask('GET', `${revision}/members?limit=2`)).json()).toMatchObject({
    total: 3,
    nextCursor: '2',
    members: [{ path: 'data/a.js' }, { path: 'empty.txt' }],
  })
  // Revision 0, one that is no number, and one that was never made are all just not found.
  for (const other of ['0', 'x', '2']) {
    expect((await ask('GET', revision.replace(/1$/, `${other}/members`))).statusCode).toBe(404)
  }
  // The delivery's id is right here, but it doesn't open under another project's name.
  const foreign = revision.replace(encodeURIComponent(it.name), 'other')
  expect((await ask('GET', `${foreign}/members`)).statusCode).toBe(404)
})

test('a shown page reaches what belongs to it, and nothing else', async () => {
  const revision = await deliverFolder({ 'out/w/报告.pdf': '%PDF-1.4' })
  const show = (headers: Record<string, string>, body = {}) =>
    ask('POST', `${revision}/html-preview`, headers, body)
  // Showing a page needs the origin of the site itself; without an origin header it is refused.
  expect((await show({})).statusCode).toBe(403)
  const own = { origin: 'http://box:3001' }
  const shown = (await show(own)).json()
  // Sending the handle along renews it, so the page keeps its address.
  expect((await show(own, { handle: shown.handle })).json()).toMatchObject({
    handle: shown.handle,
    renewed: true,
  })

  // As the page in the sandbox asks: without a session, from no origin.
  const load = (url: string, method: Method = 'GET') =>
    front.app.inject({ method, url, headers: { host: 'box:3001', origin: 'null' } })
  const page = await load(shown.url)
  const base = `/api/artifact-html-preview/b/${shown.handle}/`
  const policy = String(page.headers['content-security-policy'])
  expect(policy).toContain(`; connect-src http://box:3001${base}; `)
  // No http address in the policy goes beyond this handle's own base, so the page can't reach the
  // rest of the server.
  expect(policy.match(/http:[^ ;]+/g)!.every((address) => address === `http://box:3001${base}`)).toBe(true)
  // A sandboxed page has the origin null, so it can read the answers only if all origins are
  // allowed.
  expect(page).toMatchObject({ statusCode: 200, headers: { 'access-control-allow-origin': '*' } })
  expect((await load(base)).body).toBe(page.body)
  // A query after the path doesn't change which member is found.
  expect((await load(`${base}data/a.js?v=1`)).body).toBe('0123456789')
  const pdf = await load(`${base}${encodeURIComponent('报告.pdf')}`)
  expect(pdf.headers['content-disposition']).toMatch(/^attachment;.*\.pdf$/)

  const statuses: Record<string, number> = {}
  // A malformed escape, a way out of the folder, a missing file and the manifest all look the same
  // from outside: 404 with a small HTML page.
  for (const rest of ['..%2Fx', '%ZZ', 'data%2Fa.js', '../x', 'gone.js', 'mivo.deliverable.json']) {
    const { statusCode, headers, body } = await load(base + rest)
    statuses[rest] = statusCode
    expect(headers['content-type']).toBe('text/html; charset=utf-8')
    expect(body).toContain('<title>')
  }
  expect(new Set(Object.values(statuses))).toEqual(new Set([404]))
  // A handle of the right form that isn't known counts as expired, 410. One of the wrong form is
  // no address at all, 404.
  expect((await load(base.replace(shown.handle, 'a'.repeat(32)))).statusCode).toBe(410)
  expect((await load(base.replace(shown.handle, 'short'))).statusCode).toBe(404)
  expect((await load(shown.url, 'POST')).statusCode).toBe(405)
  expect((await load(shown.url, 'OPTIONS')).statusCode).toBe(204)
  // This notice ends the handle: the address that answered 200 above is gone afterwards.
  await it.env.departures.workspace.tell({ projectName: it.name, folder: '', users: ['1'] })
  expect((await load(shown.url)).statusCode).toBe(410)
})

test('a script delivers into the run that its process serves', async () => {
  // Read through `resolveRun` at the time of a call, so one capability goes from no run to r-1 and
  // on to r-2.
  let run: { runId: string; sessionId: string | null } | null = null
  const scope = { ...it.workspace, resolveRun: () => run }
  // There is no capability without an endpoint, nor with one that isn't reachable by loopback. The
  // address :: stands for all interfaces, so scripts are sent to ::1, in the brackets that a URL
  // needs.
  expect(it.deliveries.issueDeliveryCapability(scope)).toBe(null)
  it.deliveries.setRuntimeDeliveryEndpoint({ address: '10.0.0.1', family: 'IPv4', port: 1 })
  expect(it.deliveries.issueDeliveryCapability(scope)).toBe(null)
  it.deliveries.setRuntimeDeliveryEndpoint({ address: '::', family: 'IPv6', port: 3001 })
  const { env, revoke } = it.deliveries.issueDeliveryCapability(scope)!
  expect(env.MIVO_DELIVERY_URL).toBe('http://[::1]:3001/api/runtime-delivery')

  const call = async (path: string, body?: object, headers: Record<string, string> = {}) => {
    const { statusCode, body: text } = await front.app.inject({
      method: body ? 'POST' : 'GET',
      url: `/api/runtime-delivery/${path}`,
      headers: { 'x-mivo-delivery-capability': env.MIVO_DELIVERY_CAPABILITY!, ...headers },
      ...(body && { payload: body }),
    })
    const answer = JSON.parse(text)
    // A refusal has a code of its own. Otherwise the status of the delivery is told, as in 200
    // published or 422 failed.
    return { outcome: `${statusCode} ${answer.code ?? answer.delivery.status}`, delivery: answer.delivery }
  }
  it.write({ 'out/a.txt': 'A' })
  const source = { kind: 'file', path: `${it.folder}/out/a.txt` }
  const submission = { source, idempotencyKey: 'k' }
  expect(await call('submit', submission)).toMatchObject({ outcome: '409 RUN_NOT_ACTIVE' })
  run = { runId: 'r-1', sessionId: null }
  const first = await call('submit', submission)
  const { delivery } = first
  expect(first).toMatchObject({
    outcome: '200 published',
    delivery: { source: { kind: 'file', path: 'out/a.txt' }, cite: '[out/a.txt](file:x@1)' },
  })
  expect(await call('submit', submission)).toEqual(first)
  expect(await call(`requests/${delivery.requestId}`)).toMatchObject({ outcome: '200 published' })

  // Headers that a browser or a proxy would add are refused, even with a valid capability. The
  // missing file at the end is different: its request is stored, and its receipt says failed.
  const refusals = [
    [{ origin: 'http://box:3001' }, submission, '403 NOT_LOOPBACK'],
    [{ forwarded: 'for=1' }, submission, '403 NOT_LOOPBACK'],
    [{ 'x-forwarded-for': '1.2.3.4' }, submission, '403 NOT_LOOPBACK'],
    [{ 'x-mivo-delivery-capability': 'x'.repeat(43) }, submission, '401 CAPABILITY_INVALID'],
    [{}, { source, contractBinding: {} }, '400 DELIVERY_DECLARATION_INVALID'],
    [{}, { source: { kind: 'file', path: '/etc/passwd' } }, '403 DELIVERY_SCOPE_DENIED'],
    [{}, { requestId: 'dreq_unknown' }, '404 DELIVERY_NOT_FOUND'],
    [{}, { source: { kind: 'file', path: 'gone' } }, '422 failed'],
  ] as const
  for (const [headers, body, outcome] of refusals) {
    expect(await call('submit', body, headers), JSON.stringify(body)).toMatchObject({ outcome })
  }

  // What is under way when the run ends still belongs to it.
  const { putBlob } = it.needs.versions
  const order: string[] = []
  it.needs.versions.putBlob = async (...blob) => {
    it.needs.versions.putBlob = putBlob
    // The closing starts in the middle of a capture and isn't waited for. New submissions are
    // refused from that moment, even with a known key, while the one under way is still published.
    void it.deliveries.closeDeliveryRun('r-1').then(() => order.push('closed'))
    expect(await call('submit', submission)).toMatchObject({ outcome: '409 RUN_CLOSED' })
    return putBlob(...blob)
  }
  it.write({ 'out/a.txt': 'B' })
  order.push((await call('submit', { source })).outcome)
  expect(order).toEqual(['closed', '200 published'])
  run = { runId: 'r-2', sessionId: 's' }
  // The capability is the same, but it serves r-2 now, and the request of r-1 can't be seen from
  // there.
  expect(await call(`requests/${delivery.requestId}`)).toMatchObject({ outcome: '404 DELIVERY_NOT_FOUND' })
  expect(await call('prepare', { source: { kind: 'directory', root: 'out/w' } })).toMatchObject({
    outcome: '200 open',
  })
  revoke()
  expect(await call('submit', submission)).toMatchObject({ outcome: '401 CAPABILITY_INVALID' })
})

test('lists go on page by page as long as nothing changes', async () => {
  for (const name of ['a', 'b', 'c']) {
    it.write({ [`out/${name}`]: name })
    await it.submit(`out/${name}`)
  }
  const project = `/api/projects/${encodeURIComponent(it.name)}`
  // A session lists its deliveries in the order they came, a project the latest first.
  for (const [list, names] of [
    [`${project}/sessions/s-1/deliveries`, 'abc'],
    [`${project}/deliveries`, 'cba'],
  ]) {
    const titles: string[] = []
    let next = ''
    do {
      const page = (await ask('GET', `${list}?limit=2${next}`)).json()
      titles.push(...page.items.map(({ title }: { title: string }) => title))
      // The watermark goes along with the cursor, so that a change between two pages is noticed.
      // Three items at two a page take two rounds, and an empty cursor ends the loop.
      next = page.nextCursor && `&cursor=${encodeURIComponent(page.nextCursor)}&watermark=${page.watermark}`
    } while (next)
    expect(titles.join('')).toBe(names)
  }
  // After three deliveries, 1 is no longer the current watermark.
  expect((await ask('GET', `${project}/deliveries?watermark=1`)).json()).toMatchObject({
    code: 'DELIVERY_SOURCE_UNSTABLE',
  })
})

test('damaged deliveries are said to be, stay as they are, and cost no protection point', async () => {
  await deliverFolder()
  // The database has to be closed before its file is read and overwritten.
  await it.env.closing.closeAll()
  const file = join(it.stateDir, 'deliveries.sqlite')
  const half = readFileSync(file).subarray(0, 20_000)
  // The first damage keeps the beginning of the real database, the second has nothing of one in
  // it.
  for (const bytes of [half, Buffer.from('no database'.repeat(1000))]) {
    writeFileSync(file, bytes)
    // The text is different in each round, so that the protection point has something new to
    // commit.
    it.write({ 'out/later': String(bytes.length) })
    const { snapshots, deliveries } = it.start()
    expect(await snapshots.createSnapshot(it.name)).toMatchObject({ committed: true })
    expect(() => deliveries.listProjectDeliveries(it.name)).toThrow('交付记录已损坏')
    // The damaged file is neither repaired nor replaced by an empty one.
    expect(readFileSync(file).equals(bytes)).toBe(true)
  }
})
