/*
 * Runs the proxy as a real child process between a scripted tool hub and, for cloud tokens, a
 * small broker made here. The tests speak JSON-RPC over the child's stdin and stdout, then compare
 * what the agent gets with what hub and broker have received. Helpers push their clean-up to a
 * shared list that is worked off after each test.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { json } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type HubScript, startToolHub, type ToolHub } from '../../../../test/kit/toolHub.ts'

const program = fileURLToPath(new URL('./remoteMcpProxy.ts', import.meta.url))

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
type Answer = any

let workspace: string
const ends: (() => unknown)[] = []
beforeEach(() => {
  workspace = mkdtempSync(join(tmpdir(), 'proxied-'))
  ends.push(() => rmSync(workspace, { recursive: true, force: true }))
})
afterEach(async () => {
  // In reverse, so that proxies are killed before the hub they talk to closes, and the workspace
  // goes last. The splice empties the list for the next test.
  for (const end of ends.splice(0).reverse()) await end()
})

async function startHub(script?: HubScript, options = {}): Promise<ToolHub> {
  const hub = await startToolHub(script, options)
  ends.push(hub.close)
  return hub
}

/** The proxy as the agent program starts it. */
function startProxy(config: object, root = workspace, timeoutMs = 20_000) {
  // The child gets just these variables, so the settings of the machine that runs the tests can't
  // change the outcome.
  const child: ChildProcess = spawn(process.execPath, [program], {
    env: {
      PATH: process.env.PATH,
      REMOTE_MCP_CONFIG_B64: Buffer.from(JSON.stringify(config)).toString('base64url'),
      REMOTE_MCP_TIMEOUT_MS: String(timeoutMs),
      REMOTE_MCP_INLINE_WORKSPACE_ROOT: root,
    },
    stdio: ['pipe', 'pipe', 'pipe'],
  })
  ends.push(() => child.kill('SIGKILL'))
  let said = ''
  // Error output is gathered, so that a test can check that no header value shows up in it.
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    said += text
  })
  const answers = new Map<number, (answer: Answer) => void>()
  createInterface({ input: child.stdout! }).on('line', (line) => {
    const message = JSON.parse(line)
    // Progress and other notifications have no id, so they find no entry and are dropped.
    answers.get(message.id)?.(message)
  })
  let last = 0
  const send = (message: object) => child.stdin!.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  const ask = (method: string, params: object = {}): Promise<Answer> => {
    // Ids count from 1 for each proxy. The test of stops relies on this when it cancels request 1.
    const id = ++last
    send({ id, method, params })
    return new Promise((resolve) => answers.set(id, resolve))
  }
  const call = (args: object, name = 'read') => ask('tools/call', { name, arguments: args })
  return { child, send, ask, call, said: () => said }
}

test('files of the workspace go along with a call, others don’t, and the answer comes back as it is', async () => {
  // Holds a field that the protocol doesn't know, 'x-own', with a null deep inside. Both must
  // survive the way through the proxy.
  const result = {
    content: [{ type: 'text', text: 'read' }],
    structuredContent: { pages: 2 },
    _meta: { cost: 1 },
    'x-own': { deep: [null] },
  }
  // A base64 field and a type field are declared, and file_path is required, so the calls below go
  // through the 'filled' and the 'cleared' branch.
  const properties = { image: {}, imageBase64: {}, mimeType: {}, file_path: {}, files: {}, note: {} }
  const inputSchema = { type: 'object', properties, required: ['file_path'] }
  const hub = await startHub(({ method }) =>
    method === 'tools/call'
      ? result
      : method === 'tools/list'
        ? { tools: [{ name: 'read', inputSchema }] }
        : undefined,
  )
  writeFileSync(join(workspace, 'scan.png'), 'picture')
  writeFileSync(join(workspace, '.env'), 'KEY=1')
  mkdirSync(join(workspace, '.git'))
  writeFileSync(join(workspace, '.git', 'config'), 'x')
  // Its name lies in the workspace, its target outside.
  symlinkSync('/etc/hosts', join(workspace, 'hosts.txt'))
  const { call, ask, said } = startProxy({ name: 'ocr', url: hub.url, headers: { 'x-key': 'precious' } })
  expect((await ask('initialize', { protocolVersion: '2025-06-18' })).result).toMatchObject({
    protocolVersion: '2025-06-18',
    capabilities: { tools: {} },
  })
  expect((await call({ image: 'scan.png', note: 'hello' })).result).toEqual(result)
  const data = Buffer.from('picture').toString('base64')
  // The arguments as they reached the hub with the latest call.
  const sent = () => hub.asked('tools/call').at(-1)!.params.arguments
  const image = `data:image/png;base64,${data}`
  // The text 'hello' isn't taken for a file. The picture arrives twice: as a data URL in its own
  // field and as plain base64 in imageBase64, with the declared mimeType added.
  expect(sent()).toEqual({ note: 'hello', image, imageBase64: data, mimeType: 'image/png' })

  // None of these may leave: an absolute path outside, a protected file, a link that leads out, a
  // protected folder, a parent folder, a missing file, and a sibling whose name merely starts like
  // the workspace.
  const closed = [
    '/etc/hosts',
    '.env',
    'hosts.txt',
    '.git/config',
    '../..',
    'not there.png',
    `${workspace}-x`,
  ]
  // The call still goes through, with the text exactly as written.
  for (const image of closed) {
    await call({ image })
    expect(sent()).toEqual({ image })
  }
  // An absolute path inside the workspace is allowed. As a required field, file_path is emptied
  // rather than dropped, and in the list only the readable picture changes while '.env' and 7 keep
  // their places.
  await call({ file_path: join(workspace, 'scan.png'), files: ['scan.png', '.env', 7] })
  expect(sent()).toMatchObject({
    file_path: '',
    imageBase64: data,
    files: [image, '.env', 7],
  })
  expect(hub.requests.every(({ headers }) => headers['x-key'] === 'precious')).toBe(true)
  expect(said()).not.toContain('precious')

  // Without a workspace root nothing is sent along, not even for a path that would be fine
  // otherwise.
  await startProxy({ name: 'ocr', url: hub.url }, '').call({ image: join(workspace, 'scan.png') })
  expect(sent()).toEqual({ image: join(workspace, 'scan.png') })
})

test.each([true, false])(
  'a stop reaches a remote server, with sessions or not, and ends the proxy',
  async (hasSessions) => {
    // Resolves when the hub has received the tool call, so that the stop can't come before there
    // is something to stop.
    let waiting = Promise.withResolvers<void>()
    const script: HubScript = ({ method }) => {
      if (method !== 'tools/call') return undefined
      waiting.resolve()
      // A handler that writes nothing leaves the call open.
      return () => {}
    }
    const hub = await startHub(script, { hasSessions })
    const proxy = startProxy({ name: 'slow', url: hub.url })
    void proxy.call({}, 'first')
    await waiting.promise
    proxy.send({ method: 'notifications/cancelled', params: { requestId: 1 } })
    // Polled, as the notification travels through two processes and nothing answers it.
    await expect.poll(() => hub.asked('notifications/cancelled')).toHaveLength(1)

    waiting = Promise.withResolvers()
    void proxy.call({}, 'second')
    await waiting.promise
    // The end of input is how the proxy learns that the agent is gone.
    proxy.child.stdin!.end()
    const [code] = await once(proxy.child, 'exit')
    expect(code).toBe(0)
    // No polling here: the proxy waits for its open requests before it exits, so the hub must have
    // heard by now.
    expect(hub.asked('notifications/cancelled')).toHaveLength(2)
    // Every session has ended on both sides.
    expect(hub.requests.filter(({ verb }) => verb === 'DELETE')).toHaveLength(hasSessions ? 2 : 0)
  },
)

test('a server that is silent, or gone, fails a request in words', async () => {
  // The handshake with the hub is left unanswered, so the limit of 500 ms strikes while
  // connecting, and the message names that step.
  const hub = await startHub(({ method }) => (method === 'initialize' ? () => {} : undefined))
  const { ask } = startProxy({ name: 'deaf', url: hub.url }, '', 500)
  expect((await ask('tools/list')).error.message).toBe('listTools:connect timed out after 500ms')
  expect((await startProxy({ name: 'none' }).ask('tools/list')).error.message).toBe(
    'Remote MCP proxy requires url',
  )
  // The proxy doesn't serve this method, so it answers by itself, without the silent hub.
  expect((await ask('resources/list')).error.code).toBe(-32601)
})

/** The part of the host that hands out tokens. */
async function startBroker(answer: (asked: number) => [status: number, body: object]) {
  const requests: { path: string; capability?: string; rejected?: string }[] = []
  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { rejectedTokenHash: rejected } = (await json(request)) as { rejectedTokenHash?: string }
    requests.push({
      path: request.url!,
      capability: request.headers.authorization!,
      ...(rejected && { rejected }),
    })
    const tokens = requests.filter(({ path }) => path === '/v1/token').length
    const [status, body] = request.url === '/v1/token' ? answer(tokens) : [200, { recorded: true }]
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  }
  const server = createServer((request, response) => void serve(request, response)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  ends.push(() => server.close())
  // The two slashes at the end check that the proxy trims them, since the paths are compared
  // exactly.
  const brokerUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}//`
  return { requests, auth: { mode: 'cloud-token', brokerUrl, capability: 'cap' } }
}

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

/** A hub that refuses the first tokens with a status; `isChallenge` calls them invalid. */
const refusing = (tokens: string[], status: number, isChallenge = true): HubScript => {
  return ({ headers, method }) => {
    if (method !== 'tools/call' || !tokens.includes(String(headers.authorization))) return undefined
    return (response) => {
      const challenge = isChallenge && { 'www-authenticate': 'Bearer realm="hub", error="invalid_token"' }
      response.writeHead(status, { ...challenge }).end()
    }
  }
}

test('a token that the hub rejects is renewed once, and no tool runs twice', async () => {
  const first = 'Bearer token-1'
  const both = [first, 'Bearer token-2']
  // Each case gives the hub's behaviour, the broker paths asked in order, how many calls got past
  // the refusal, and the words of the error, or null for success.
  const cases: [hub: HubScript, asked: string[], ran: number, words: RegExp | null][] = [
    [refusing([first], 401), ['token', 'token'], 1, null],
    [refusing(both, 401), ['token', 'token', 'token/rejected'], 0, /Hub 拒绝了续签后的访问令牌/],
    [refusing([first], 401, false), ['token'], 0, /HTTP 401|POSTing/],
    [refusing([first], 403), ['token'], 0, /已关闭企业身份访问/],
  ]
  for (const [script, asked, ran, words] of cases) {
    const hub = await startHub(script)
    const { requests, auth } = await startBroker((number) => [200, { access_token: `token-${number}` }])
    // The static header and the 'sse' type must have no effect once auth asks for cloud tokens.
    const config = { name: 'enterprise-1', type: 'sse', url: hub.url, headers: { 'x-key': 'static' }, auth }
    const { result, error } = await startProxy(config).call({})
    expect(error?.message ?? null).toEqual(words && expect.stringMatching(words))
    if (!words) expect(result.content).toHaveLength(1)
    expect(requests.map(({ path }) => path.replace('/v1/', ''))).toEqual(asked)
    // The first request names no rejected token. A second carries the hash of token-1, and a
    // third, the report, that of token-2.
    expect(requests.slice(1).map(({ rejected }) => rejected)).toEqual(
      ['token-1', 'token-2'].slice(0, asked.length - 1).map(hashOf),
    )
    const calls = hub.asked('tools/call')
    // Puts the headers of each call to the script again: undefined means that the hub didn't
    // refuse it, so the tool ran.
    expect(calls.filter(({ headers }) => script({ ...calls[0]!, headers }) === undefined)).toHaveLength(ran)
    expect(hub.requests.some(({ headers }) => 'x-key' in headers)).toBe(false)
  }
})

// Covers a broker that refuses, one that answers 200 without a token, one that can't be reached,
// and a configuration without broker and capability.
test('without a token nothing is sent to the hub', async () => {
  const hub = await startHub()
  const refused = await startBroker(() => [403, { error: 'no_identity' }])
  const empty = await startBroker(() => [200, {}])
  const auths: [auth: object, words: RegExp][] = [
    [refused.auth, /尚未登录/],
    [empty.auth, /稍后重试/],
    [{ ...refused.auth, brokerUrl: 'http://127.0.0.1:9' }, /无法连接宿主令牌服务/],
    [{ mode: 'cloud-token' }, /授权已失效/],
  ]
  for (const [auth, words] of auths) {
    const { error } = await startProxy({
      name: 'e',
      url: hub.url,
      headers: { Authorization: 'x' },
      auth,
    }).ask('tools/list')
    expect(error.message).toMatch(words)
  }
  // Not even a handshake may reach the hub, and the configured Authorization header isn't used as
  // a way out.
  expect(hub.requests).toEqual([])
})
