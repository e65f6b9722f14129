/*
 * Drives the client over real HTTP against a loopback server whose answers are scripted. The
 * server notes each request in asked, so a test can tell how many were sent as well as how they
 * ended. Both lists are shared by the tests: asked is emptied before each one, and each sets
 * answers itself.
 */
import type { ServerResponse } from 'node:http'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startLoopbackServer } from '../../../../test/kit/loopbackServer.ts'
import { createLog } from '../../../base/log.ts'
import { createMemoryConfig } from './memoryConfig.ts'
import { createOpenVikingClient } from './openVikingClient.ts'

type Answer = (response: ServerResponse) => void

let service: Awaited<ReturnType<typeof startLoopbackServer>>
const asked: string[] = []
let answers: Answer[] = []
const says =
  (status: number, body: unknown): Answer =>
  (response) =>
    void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
const ok = says(200, { status: 'ok', result: { memories: [] } })
const hang: Answer = () => {}

beforeAll(async () => {
  service = await startLoopbackServer((request, response) => {
    asked.push(`${request.method} ${request.url}`)
    // The last answer stays in place and serves all further requests.
    const answer = answers.length > 1 ? answers.shift() : answers[0]
    answer!(response)
  })
})
afterAll(() => service.close())
beforeEach(() => {
  // Emptied in place, since the server keeps pushing into this same array.
  asked.length = 0
})

/** For those whom nobody answers; whoever gets an answer may wait for it on a busy machine. */
const IMPATIENT_MS = 1000

const log = createLog(() => {})
function createClient(timeoutMs = 60_000) {
  // The source is "env", which is off by default; without this variable the client would count as
  // not configured and send nothing.
  const getConfig = createMemoryConfig(
    { log, variables: { OPENVIKING_ENABLED: 'yes' } },
    {
      memoryOwner: () => 'anna',
      isOfMemoryOwner: () => true,
      resolveOpenVikingCredentialState: () => ({
        source: 'env',
        baseUrl: `${service.url}//`,
        apiKey: 'secret',
        tenantId: null,
        userId: null,
      }),
    },
  )
  return createOpenVikingClient(log, { ...getConfig(), timeoutMs })
}

// The last column counts requests. A search has one retry, used for a failed connection or a 502,
// but not for a timeout or for an answer that would not change.
test.each([
  ['a failure in a good answer', [says(200, { status: 'error', code: 'X' })], 'OPENVIKING_ENVELOPE_ERROR', 1],
  ['nothing there', [says(404, {})], 'OPENVIKING_NOT_FOUND', 1],
  ['a refused request', [says(422, { message: 'no' })], 'OPENVIKING_HTTP_ERROR', 1],
  [
    'another address',
    [(r: ServerResponse) => void r.writeHead(307, { location: '/x' }).end()],
    'OPENVIKING_UNAVAILABLE',
    2,
  ],
  ['no answer, which a turn waits for', [hang], 'OPENVIKING_TIMEOUT', 1],
  ['a proxy that fails once', [says(502, {}), ok], null, 2],
])('%s', async (_, given, code, tries) => {
  answers = given
  const searching = createClient(given.includes(hang) ? IMPATIENT_MS : undefined).search({ query: 'x' })
  if (code) await expect(searching).rejects.toMatchObject({ code })
  else expect(await searching).toEqual({ memories: [] })
  expect(asked).toHaveLength(tries)
})

// Unlike a search, addMessage also repeats after a timeout: the first request runs into its limit
// of 1000 ms, and the second follows 300 ms later.
test('what comes after a turn is tried again when nobody has answered', async () => {
  answers = [hang, ok]
  await createClient(IMPATIENT_MS).addMessage('s 1', { role: 'user', parts: [] })
  expect(asked).toEqual(Array(2).fill('POST /api/v1/sessions/s%201/messages'))
})

// The search goes out first and the other two wait for its outcome. After the 401 they fail
// without being sent.
test('a refused key is sent once, however many ask at the same time', async () => {
  answers = [says(401, {})]
  const client = createClient()
  const results = await Promise.allSettled([client.search({}), client.createSession(), client.health()])
  expect(results.map(({ status }) => status)).toEqual(Array(3).fill('rejected'))
  expect(asked).toHaveLength(1)
  expect(client.isConfigured()).toBe(false)
})

test('addresses name the user, and ids stay ids', async () => {
  answers = [ok]
  const client = createClient()
  await client.statContext('viking://user/memories/profile.md')
  // Cuts off "GET " to leave the path.
  expect(new URL(asked[0]!.slice(4), service.url).searchParams.get('uri')).toBe(
    'viking://user/~/memories/profile.md',
  )
  // Refused before anything is sent, so the count below stays at 1.
  await expect(client.getSession('..')).rejects.toMatchObject({ statusCode: 400 })
  expect(asked).toHaveLength(1)
})
