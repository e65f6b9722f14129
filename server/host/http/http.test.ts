/*
 * Drives the assembled HTTP server from outside and checks what its hooks, guards and parsers do
 * to requests before and after a route runs. Most tests inject requests without a socket and mount
 * small echo routes, so that a status or code shows which guard answered. Tests that depend on
 * real connections or a real port listen first. A test starts its server through the shared
 * helper, and the hook after it ends that server.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { Agent, get } from 'node:http'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import type { FastifyPluginAsync } from 'fastify'
import { afterEach, expect, test, vi } from 'vitest'
import type { Variables } from '../../base/processes/processes.ts'
import type { Mounts } from './index.ts'
import { createTestHttp, type TestHttp } from './testHttp.ts'

let fixture: TestHttp
/**
 * Only the latest fixture is remembered for the cleanup, so a test should start one server: a
 * second call would leave the first one running.
 */
const start = async (variables: Variables = {}, mounts: Partial<Mounts> = {}) => {
  fixture = await createTestHttp(variables, mounts)
  return fixture
}
afterEach(() => fixture.end())

const anna = { authorization: 'Bearer anna' }
const answering =
  (path: string): FastifyPluginAsync =>
  async (app) => {
    // JSON drops undefined fields, so a missing body is turned into null to stay visible in the
    // answer.
    app.all(path, async ({ body }) => ({ body: body ?? null }))
  }

test('each group of routes stands behind its own guards', async () => {
  const { app } = await start(
    {},
    {
      beforeOriginGate: [answering('/api/preview')],
      open: [answering('/api/open')],
      signedIn: [answering('/api/own/:key')],
    },
  )
  const foreign = { origin: 'https://elsewhere.test' }
  const status = async (url: string, headers = {}) => (await app.inject({ url, headers })).statusCode
  // A sandboxed page sends the origin "null". It passes here because this group is mounted ahead
  // of the origin check that refuses the foreign origin below.
  expect(await status('/api/preview', { origin: 'null' })).toBe(200)
  expect(await status('/api/open')).toBe(200)
  expect(await status('/api/open', foreign)).toBe(403)
  expect(await status('/api/own/a')).toBe(401)
  expect(await status('/api/own/a', { ...anna, ...foreign })).toBe(403)
  // The key is 500 characters long. Fastify's router by default matches no parameter above 100 and
  // would answer 404, so this holds the server to a higher limit.
  expect(await status(`/api/own/${'long-path-'.repeat(50)}`, anna)).toBe(200)
  for (const url of ['/api/config', '/api/diagnostics/logs', '/api/metrics']) {
    expect(await status(url)).toBe(401)
    expect(await status(url, anna)).toBe(200)
  }
})

test('whoever looks for a fault sees each request, and nothing that opens something', async () => {
  const { app, env } = await start()
  await app.inject({ url: '/api/health' })
  expect(env.logged.join()).not.toContain('[HTTP]')
  env.setLogLevel('debug')
  await app.inject({ url: '/api/own?token=stolen' })
  // No route has this path, yet the request is logged, and the value of its token is replaced
  // before it reaches the line.
  expect(env.logged.at(-1)).toMatch(/^debug \[HTTP\] GET \/api\/own\?token=REDACTED 404 \d+ ms$/)
})

test('a refused origin is told so, and its secrets stay out of the log', async () => {
  const { app, env } = await start({ ALLOWED_ORIGINS: ' https://page.test , ' })
  const refused = await app.inject({
    url: '/api/health?token=stolen',
    headers: { ...anna, origin: 'https://elsewhere.test' },
  })
  expect(refused.statusCode).toBe(403)
  expect(refused.json()).toEqual({ success: false, code: 'CORS_ORIGIN_DENIED', error: 'Origin not allowed' })
  expect(refused.headers.vary).toBe('Origin')
  // The log names the refused origin, so that whoever runs the server can see what to allow, but
  // neither the token in the URL nor the one in the header.
  expect(env.logged.join()).toContain('https://elsewhere.test')
  expect(env.logged.join()).not.toMatch(/stolen|anna/)

  // A preflight carries no token, and must pass before the session is asked for.
  const preflight = await app.inject({
    method: 'OPTIONS',
    url: '/api/config',
    headers: { origin: 'https://page.test', 'access-control-request-method': 'DELETE' },
  })
  expect(preflight.statusCode).toBe(204)
  expect(preflight.headers).toMatchObject({
    'access-control-allow-origin': 'https://page.test',
    'access-control-allow-credentials': 'true',
    'access-control-expose-headers': expect.stringContaining('content-disposition'),
    'access-control-allow-headers': 'Content-Type, Authorization, X-Requested-With, x-api-key',
  })
})

test('a page may show what it has fetched with its token, and run only what the server has', async () => {
  const { app } = await start()
  const { headers } = await app.inject('/')
  const policy = String(headers['content-security-policy'])
  for (const kind of ['connect', 'font', 'frame', 'img', 'media', 'worker']) {
    // The pattern can't run past a semicolon, so blob: has to stand in the very directive that is
    // named, not in a later one.
    expect(policy).toMatch(new RegExp(`;${kind}-src 'self'[^;]* blob:`))
  }
  // Here the semicolon follows 'self' at once: a blob: or any other source added to script-src
  // would fail the test.
  expect(policy).toMatch(/^default-src 'self';.*;script-src 'self';/)
})

test('bodies arrive as JSON, as nothing and as a form; a broken one is refused', async () => {
  const { app } = await start({}, { open: [answering('/echo')] })
  const post = async (type: string, payload: string) =>
    (await app.inject({ method: 'POST', url: '/echo', headers: { 'content-type': type }, payload })).json()
  // Twenty million characters are far above Fastify's default limit of 1 MiB, but they are one
  // single value, so the check for too many values has nothing to object to.
  const large = 'x'.repeat(20_000_000)
  expect((await post('application/json', JSON.stringify({ large }))).body.large).toHaveLength(large.length)
  expect(await post('application/json', '')).toEqual({ body: null })
  expect(await post('application/x-www-form-urlencoded', 'a=1&b=%E9%97%AE')).toEqual({
    body: { a: '1', b: '问' },
  })
  expect(await post('application/json', '{"a":')).toEqual({ error: expect.any(String) })
})

test('a full disk is named, and any other fault stays in the log', async () => {
  const failing: FastifyPluginAsync = async (app) => {
    app.get('/:code', async ({ params }) => {
      // The path becomes the code of the error: /ENOSPC throws a full disk and /EIO another fault.
      // Both carry a file path in their message, which the general answer for /EIO must not
      // repeat.
      throw Object.assign(new Error('write /home/anna/notes.txt'), params)
    })
    const tell = (path: string, error: string) =>
      app.get(path, async (_request, reply) => reply.code(400).send({ success: false, error, code: 'OWN' }))
    // These words are the database's own, so they count as a full disk without a look at the free
    // space, and 400 becomes 507.
    tell('/own-words', 'SqliteError: database or disk is full')
    // These words may speak of another machine's disk, so the free space here decides. The answer
    // stays as it is only where at least 100 MiB are free, which this test therefore needs.
    tell('/of-others', 'The database said: could not extend file: No space left on device')
  }
  const { app } = await start({}, { open: [failing] })
  const full = await app.inject('/ENOSPC')
  expect([full.statusCode, full.json().error]).toEqual([507, expect.stringContaining('disk is full')])
  const own = await app.inject('/own-words')
  expect(own.statusCode).toBe(507)
  expect(own.json()).toEqual({ success: false, error: full.json().error, code: 'DISK_FULL' })
  const ofOthers = await app.inject('/of-others')
  expect([ofOthers.statusCode, ofOthers.json().code]).toEqual([400, 'OWN'])
  expect((await app.inject('/EIO')).json()).toEqual({ error: 'Internal server error' })
})

test('answers are compressed, event streams never', async () => {
  const frames: FastifyPluginAsync = async (app) => {
    app.get('/frames', async (_request, reply) =>
      reply.type('text/event-stream; charset=utf-8').send(Readable.from(['data: 1\n\n'.repeat(500)])),
    )
    app.get('/list', async () => ({ list: 'x'.repeat(5000) }))
  }
  const { app } = await start({}, { open: [frames] })
  const headers = { 'accept-encoding': 'gzip' }
  expect((await app.inject({ url: '/list', headers })).headers['content-encoding']).toBe('gzip')
  const stream = await app.inject({ url: '/frames', headers })
  expect(stream.headers['content-encoding']).toBeUndefined()
  // One frame has 9 characters, and 500 of them make 4,500: the stream arrives whole and unpacked.
  expect(stream.body).toHaveLength(4500)
})

test('who signs in or uploads too often has to wait, whatever the request claims', async () => {
  const uploads = answering('/api/projects/:projectName/upload-files')
  const { app } = await start(
    { UPLOAD_RATE_LIMIT: '2', TRUSTED_PROXIES: '10.0.0.0/24' },
    { signIn: [answering('/api/auth/login')], signedIn: [uploads] },
  )
  const post = (url: string, remoteAddress: string, client?: string) =>
    app.inject({
      method: 'POST',
      url,
      remoteAddress,
      headers: { ...anna, ...(client && { 'x-forwarded-for': client }) },
    })
  const upload = (from: string, client?: string) => post('/api/projects/a/upload-files', from, client)
  await upload('192.0.2.7')
  // The second upload claims another client, yet uses up the limit of 2: an address that is no
  // known proxy is counted as itself, whatever its header says.
  expect((await upload('192.0.2.7', '192.0.2.1')).headers['ratelimit-remaining']).toBe('0')
  const refused = await upload('192.0.2.7', '192.0.2.2')
  expect(refused.statusCode).toBe(429)
  expect(refused.json()).toEqual({ error: 'Too many file uploads, please try again later.' })
  expect(refused.headers['x-ratelimit-limit']).toBeUndefined()
  // Known proxies speak for others, and whoever works on this machine uploads as much as they like.
  for (const client of ['198.51.100.1', '198.51.100.2', '198.51.100.3']) {
    expect((await upload('10.0.0.5', client)).statusCode).toBe(200)
    expect((await upload('127.0.0.1')).statusCode).toBe(200)
  }

  // Of the 31 tries, 16 spell the path with an escaped letter and 15 plainly, each with another
  // claimed client. Exactly one refusal means that they share one count with room for 30; counted
  // by spelling, none would be refused.
  const tries = Array.from({ length: 31 }, (_, count) =>
    post(count % 2 ? '/api/auth/login' : '/api/auth/%6cogin', '192.0.2.7', `198.51.100.${count}`),
  )
  const statuses = (await Promise.all(tries)).map(({ statusCode }) => statusCode)
  expect(statuses.filter((status) => status === 429)).toHaveLength(1)
  // Whoever has waited may try again, although somebody has put the clock back.
  const [past, later] = [Date.now() - 3_600_000, performance.now() + 901_000]
  vi.spyOn(Date, 'now').mockReturnValue(past)
  // The steady clock moves on by 15 minutes and one second while the date goes back an hour. A
  // wait measured by the date would not be over yet.
  vi.spyOn(performance, 'now').mockReturnValue(later)
  const again = await post('/api/auth/login', '192.0.2.7')
  // The clocks are restored before the expectation, so that its failure can't leave them false for
  // the tests that follow.
  vi.restoreAllMocks()
  expect(again.statusCode).not.toBe(429)
})

test.each(['production', undefined])('no other website signs anybody in (%s)', async (mode) => {
  const { app } = await start(
    { NODE_ENV: mode, ALLOWED_ORIGINS: 'https://work.example' },
    { signIn: [answering('/api/auth/register')] },
  )
  const codeOf = async (host: string, origin?: string, remoteAddress = '127.0.0.1') => {
    const headers = { host, ...(origin && { origin }) }
    const answer = await app.inject({ method: 'POST', url: '/api/auth/register', headers, remoteAddress })
    // The echo route answers without a code, so undefined means that the request got through the
    // guards.
    return answer.json().code
  }
  expect(await codeOf('localhost:3001', 'https://elsewhere.example')).toBe('CORS_ORIGIN_DENIED')
  // Its name leads to this machine now.
  const renamed = ['elsewhere.example:3001', 'http://elsewhere.example:3001'] as const
  // Host and origin agree here, so comparing the two would find nothing wrong. On a connection
  // from this machine the name itself has to be known.
  expect(await codeOf(...renamed)).toBe('HOST_DENIED')
  // Without an origin there is nothing to compare at all, and the host is still refused.
  expect(await codeOf(renamed[0])).toBe('HOST_DENIED')

  for (const name of ['localhost', '127.0.0.1', '[::1]']) {
    expect(await codeOf(`${name}:3001`, `http://${name}:3001`)).toBeUndefined()
  }
  // A host counts as known when it belongs to an allowed origin.
  expect(await codeOf('work.example', 'https://work.example')).toBeUndefined()
  // From another machine an unlisted name such as box is accepted, as long as the origin matches
  // it.
  expect(await codeOf('box:3001', 'http://box:3001', '192.0.2.7')).toBeUndefined()
  const ofBuildTool = await codeOf('localhost:3001', 'http://localhost:5173')
  // The other port makes this a different origin, which is let in only outside production.
  expect(ofBuildTool).toBe(mode === 'production' ? 'CORS_ORIGIN_DENIED' : undefined)
})

test.runIf(process.platform === 'linux')('nor by the address of this machine in its network', async () => {
  const { http } = await start({ HOST: '127.0.0.2' }, { signIn: [answering('/api/auth/register')] })
  const { port } = new URL(await http.listen())
  const statusFor = async (name: string) => {
    const headers = { host: `${name}:${port}` }
    const place = { host: '127.0.0.2', localAddress: '127.0.0.2', port, path: '/api/auth/register' }
    const [answer] = await once(get({ ...place, headers }), 'response')
    // An unread body would keep the connection busy, so it is thrown away.
    answer.resume()
    return answer.statusCode
  }
  expect(await statusFor('elsewhere.example')).toBe(403)
  expect(await statusFor('127.0.0.2')).toBe(200)
})

test('the access log tells who asked for what, without what would let its reader in', async () => {
  const { app, env } = await start()
  const agent = 'a "browser"'
  await app.inject({
    url: '/api/health?token=stolen&page=2',
    headers: {
      'user-agent': agent,
      referer: 'http://x/?code=stolen',
      'x-forwarded-for': '10.9.9.9, 10.0.0.7',
    },
  })
  // Lines wait in memory for up to 250 ms. Closing writes them out, so the file can be read
  // without a pause.
  await env.closing.closeAll()
  const log = readFileSync(join(env.paths.getSystemDir(), 'logs', 'access.log'), 'utf8')
  // Of the two forwarded addresses the last is logged, since the nearest proxy added it; the one
  // before it is only a claim. The quotes in the agent are escaped and can't end their field.
  expect(log).toMatch(
    /^10\.0\.0\.7 - - \[\d\d\/\w{3}\/\d{4}:\d\d:\d\d:\d\d \+0000\] "GET \/api\/health\?token=REDACTED&page=2 HTTP\/1\.1" 200 \d+ "http:\/\/x\/\?code=REDACTED" "a \\"browser\\""\n$/,
  )
})

test('the page learns how it reaches the server, also through a proxy', async () => {
  const { app, http, env } = await start({ KAVRO_BUILD_SHA: 'unknown', RPC_ENABLED: 'true' })
  await http.listen()
  const config = async (headers = {}) =>
    (await app.inject({ url: '/api/config', headers: { ...anna, host: 'box:80', ...headers } })).json()
  const direct = await config()
  expect(direct).toMatchObject({ wsUrl: 'ws://box:80', publicBaseUrl: 'http://box:80', rpcVersion: '2.0' })
  const proxied = { 'x-forwarded-proto': 'https', 'x-forwarded-host': 'work.test' }
  // The forwarded protocol changes both addresses, but the forwarded host only the public one: the
  // socket address keeps the Host header.
  expect(await config(proxied)).toMatchObject({
    wsUrl: 'wss://box:80',
    publicBaseUrl: 'https://work.test',
  })
  const health = (await app.inject('/api/health')).json()
  expect(health).toMatchObject({ ok: true, status: 'healthy', buildSha: null })
  expect(health.port).toBeGreaterThan(0)
  expect([health.port, health.instanceId]).toEqual([direct.serverPort, direct.instanceId])
  // Whoever serves others hears where.
  expect(env.logged.join()).toContain(`Listening at http://127.0.0.1:${health.port}`)
})

test('a stop lets running requests finish, and waits neither for idle connections nor for streams', async () => {
  // Two gates fix the order: one tells that the slow route has begun, the other holds it until the
  // stop is under way.
  const begun = Promise.withResolvers<void>()
  const goOn = Promise.withResolvers<void>()
  const slow: FastifyPluginAsync = async (app) => {
    app.get('/slow', async () => {
      begun.resolve()
      await goOn.promise
      return 'saved'
    })
    app.get('/endless', async (_request, reply) =>
      reply.type('text/event-stream').send(
        new Readable({
          read() {
            // A new frame is pushed only once the buffer is empty, and null never is, so this
            // stream doesn't end by itself.
            if (this.readableLength === 0) setTimeout(() => this.push(': ping\n\n'), 20)
          },
        }),
      ),
    )
  }
  const { http } = await start({}, { open: [slow] })
  const address = await http.listen()
  const agent = new Agent({ keepAlive: true })
  const ask = (path: string) =>
    new Promise<string>((resolve) => {
      get(`${address}${path}`, { agent }, (answer) => {
        let body = ''
        answer.on('data', (text) => {
          body += text
          // The endless answer has no end to wait for, so its first data settles the promise. When
          // the stop later cuts it off, the empty error handler keeps that from failing the run.
          if (path === '/endless') resolve('open')
        })
        answer.on('end', () => resolve(body)).on('error', () => {})
      }).on('error', () => resolve('broken off'))
    })
  // The agent keeps this connection open after the answer, which gives the stop an idle one to
  // deal with.
  await ask('/api/health')
  expect(await ask('/endless')).toBe('open')
  const saved = ask('/slow')
  // Without this wait the stop could come before the request has reached its route.
  await begun.promise

  // Awaiting this here would hang: the stop waits for the slow request, which goes on only after
  // the gate opens below.
  const closed = http.close()
  await pause(100)
  goOn.resolve()
  expect(await saved).toBe('saved')
  await closed
  expect(await ask('/api/health')).toBe('broken off')
  agent.destroy()
})
