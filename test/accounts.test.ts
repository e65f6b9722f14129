/*
 * Checks registration, passwords, tokens, sockets and shutdown against a running server, through
 * the requests that a client would send. The tests share one server and depend on their order: the
 * first creates its account, the second gives it a new password, and the later ones read that
 * account with the sign-in left by those before. The last test starts a server of its own, because
 * it stops and restarts it.
 */
import { spawnSync } from 'node:child_process'
import { request as httpRequest } from 'node:http'
import { fileURLToPath } from 'node:url'
import jwt from 'jsonwebtoken'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningServer, startServer } from './kit/startServer.ts'

/**
 * Given to the server as well, so that tokens signed here pass its signature check and fail for
 * the intended reason alone.
 */
const SECRET = 'a secret that only this test knows, and long'
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ JWT_SECRET: SECRET })
})
afterAll(() => server.stop())

/**
 * Sends exactly the token it is given, so that refused ones can be compared by status, header and
 * body.
 */
const ask = async (token: string) => {
  const answer = await fetch(`${server.url}/api/auth/user`, { headers: { authorization: `Bearer ${token}` } })
  const reauth = answer.headers.get('x-kavro-reauth')
  return { status: answer.status, reauth, body: (await answer.json()) as { error?: string } }
}

test('two registrations at once give one account', async () => {
  const register = (username: string) =>
    server.request('POST', '/api/auth/register', { username, password: 'long enough' })
  const answers = await Promise.all(['first', 'second'].map(register))
  // Either of the two may win, so the statuses are sorted and the winner is looked up by its
  // answer.
  expect(answers.map((answer) => answer.status).sort()).toEqual([200, 403])

  const winner = (await answers.find((answer) => answer.ok)!.json()) as { user: { username: string } }
  await server.signIn({ username: winner.user.username, password: 'long enough' })
  const { user } = await server.json('GET', '/api/auth/user')
  expect(user.username).toBe(winner.user.username)
})

test('whoever runs the server renews a forgotten password while it runs', async () => {
  const { user } = await server.json('GET', '/api/auth/user')
  const program = fileURLToPath(new URL('../server/host/accounts/newPassword.ts', import.meta.url))
  // Hands over the password on standard input, runs the program with the server's own variables
  // and answers the exit code.
  const renew = (input: string, more = {}) =>
    spawnSync(process.execPath, [program], { env: { ...server.variables, ...more }, input }).status
  // This password is long enough; it is refused because the variable marks the caller as an
  // agent's process.
  expect(renew('that of an agent\n', { KAVRO_AGENT_PROCESS: 'a' })).toBe(1)
  // Run from left to right: the short one is refused, the other accepted. The newline at the end
  // doesn't become part of the password, as the sign-in below shows.
  expect([renew('short\n'), renew('quite another one\n')]).toEqual([1, 0])
  await expect(server.signIn({ username: user.username, password: 'long enough' })).rejects.toThrow('401')
  await server.signIn({ username: user.username, password: 'quite another one' })
})

test('a forged, an expired and a foreign token are told apart', async () => {
  const { user } = await server.json('GET', '/api/auth/user')
  const claims = { userId: user.id, username: user.username, authMode: 'local' }
  const forged = jwt.sign(claims, 'another secret')
  // `exp` counts seconds since 1970, so 1 lies long past while the signature is right.
  const expired = jwt.sign({ ...claims, exp: 1 }, SECRET)
  // Signature and user id are right, but the name isn't the one that belongs to this id.
  const foreign = jwt.sign({ ...claims, username: 'of another installation' }, SECRET)

  expect(await ask(forged)).toMatchObject({ status: 403, reauth: null })
  // Forged and expired share the status 403; only the header tells a client that signing in again
  // will help.
  expect(await ask(expired)).toMatchObject({ status: 403, reauth: '1' })
  expect(await ask(foreign)).toMatchObject({ status: 401, body: { reauth: true } })
  await expect(server.openSocket({ token: forged })).rejects.toThrow('401')
  // What lets somebody in never stands in the log.
  for (const token of [forged, expired, foreign]) expect(server.output()).not.toContain(token)
})

test('a tab that reconnects replaces its older socket', async () => {
  const first = await server.openSocket({ clientInstanceId: 'tab' })
  const other = await server.openSocket({ clientInstanceId: 'another tab' })
  const second = await server.openSocket({ clientInstanceId: 'tab' })
  // `closed` settles when the server ends the socket. The tab with the other id and the newer
  // socket must both remain open, which is `readyState` 1.
  expect(await first.closed).toEqual({ code: 4000, reason: 'Replaced by new connection' })
  expect([other, second].map(({ socket }) => socket.readyState)).toEqual([1, 1])
  await Promise.all([other.close(), second.close()])
})

test('a stop in the middle of a request loses nothing, and ten open pages don’t hold it up', async () => {
  const own = await startServer()
  await own.signIn()
  // Ten different ids, as equal ones would replace each other. Nobody closes these sockets, so the
  // shutdown has to cope with them.
  await Promise.all(Array.from({ length: 10 }, (_, tab) => own.openSocket({ clientInstanceId: `${tab}` })))
  const { key } = await own.addWorkspace('letters')

  // The body arrives in two halves, with the stop in between.
  const begun = Promise.withResolvers<() => void>()
  const body = JSON.stringify({ filePath: 'letter.txt', content: 'every word of it' })
  const token = await own.signIn()
  const answered = new Promise<number>((resolve, reject) => {
    const path = `/api/projects/${encodeURIComponent(key)}/file`
    // With `expect` the server answers the headers before any body is sent, which proves that the
    // request has reached it.
    const headers = {
      authorization: `Bearer ${token}`,
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(body),
      expect: '100-continue',
    }
    const request = httpRequest(own.url + path, { method: 'PUT', headers }, (answer) => {
      answer.resume()
      resolve(answer.statusCode ?? 0)
    })
    request.on('error', reject)
    // The first 20 characters end after `letter.`, in the middle of the file name. The rest is
    // handed out as a function, so that the test decides when it is sent.
    request.on('continue', () => {
      request.write(body.slice(0, 20))
      begun.resolve(() => request.end(body.slice(20)))
    })
    request.flushHeaders()
  })
  const finish = await begun.promise
  const stopped = own.stop()
  // The second half may go out only once the shutdown has begun; sent earlier, the request could
  // be over before the stop.
  await expect.poll(own.output, { interval: 1 }).toContain('starting graceful shutdown')
  finish()
  expect({ code: await stopped, answered: await answered }).toEqual({ code: 0, answered: 200 })

  // The status alone doesn't prove that the file was kept, so a restarted server has to read it
  // back.
  const again = await own.restart()
  await again.signIn()
  const file = await again.json('GET', `/api/projects/${encodeURIComponent(key)}/file?filePath=letter.txt`)
  expect(file.content).toBe('every word of it')
  await again.stop()
})
