import { createHash, randomUUID } from 'node:crypto'
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import jwt from 'jsonwebtoken'
import { startLoopbackServer } from './loopbackServer.ts'

export interface CloudMember {
  sub: string
  org_id: string
  email?: string
  name?: string
}

interface CloudRequest {
  /** Method and path, without the query. */
  what: string
  headers: IncomingHttpHeaders
  // biome-ignore lint/suspicious/noExplicitAny: tests look into bodies of every shape
  body: any
}

/** An organisation's cloud on loopback, as docs/cloud.md describes it. */
export interface ScriptedCloud {
  url: string
  /** What a server needs to let people sign in through it. */
  variables: Record<string, string>
  requests: CloudRequest[]
  /** Who is signed in on the cloud's own pages; nobody confirms a sign-in while it is null. */
  member: CloudMember | null
  /** What the organisation configures for everybody. */
  configuration: Record<string, unknown>
  /** Members who are no longer accepted, by their subject. */
  dismissed: Set<string>
  /** The tool servers that the organisation publishes. */
  published: object[]
  /** What its feed says, in order; a place in it is the number of events before it. */
  events: unknown[]
  /** By which it knows that an installation is its member's. */
  bindingId: string
  /** The names of archives that its storage has, without asking who wants them. */
  bundles: Map<string, Uint8Array>
  /** How the configuration names an archive: by an address that is another one each time, and its sum. */
  bundle(name: string, contents: Uint8Array): { bundle_url: string; checksum: string }
  /** Breaks off every connection. */
  isDown: boolean
  /** What it says when a device is to be woken; null never answers. */
  wakeAnswer: object | null
  /** Takes requests about published tool servers, and never answers them. */
  isHanging: boolean
  close(): Promise<void>
}

const ENTITLEMENTS_LIFE = '1h'
export const WAKE = 'POST /api/instances/self/wakes'

export async function startScriptedCloud(
  configuration: Record<string, unknown> = {},
  member: CloudMember = { sub: 'm-1', org_id: 'org-1', email: 'anna@example.com', name: '安娜' },
): Promise<ScriptedCloud> {
  const codes = new Map<string, { member: CloudMember; state: string | null; returnTo: string }>()
  const instances = new Map<string, { token: string; member: CloudMember }>()
  /** Tokens of installations that were renewed since. */
  const outdated = new Set<unknown>()

  const { url, close } = await startLoopbackServer((incoming, response) => void answer(incoming, response))

  const cloud: ScriptedCloud = {
    url,
    variables: { KAVRO_CLOUD_URL: `${url}/`, KAVRO_ENC_KEY: 'k'.repeat(32) },
    requests: [],
    member,
    configuration,
    dismissed: new Set(),
    published: [],
    events: [],
    bindingId: 'b-1',
    bundles: new Map(),
    bundle(name, contents) {
      cloud.bundles.set(name, contents)
      const checksum = `sha256:${createHash('sha256').update(contents).digest('hex')}`
      return { bundle_url: `${url}/storage/${name}`, checksum }
    },
    isDown: false,
    isHanging: false,
    wakeAnswer: { accepted: true, ref: 'w-1' },
    close,
  }

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    if (cloud.isDown) return void incoming.socket.destroy()
    const { pathname, searchParams } = new URL(incoming.url ?? '', url)
    const text = await readText(incoming)
    const request = {
      what: `${incoming.method} ${pathname}`,
      headers: incoming.headers,
      body: text ? JSON.parse(text) : undefined,
    }
    cloud.requests.push(request)
    if (request.what === 'GET /login') {
      response.writeHead(302, { location: sendBack(searchParams) }).end()
      return
    }
    if (cloud.isHanging && pathname.startsWith('/api/tembry/')) return
    if (!cloud.wakeAnswer && request.what === WAKE) return
    if (pathname.startsWith('/storage/')) {
      const contents = cloud.bundles.get(decodeURIComponent(pathname.slice('/storage/'.length)))
      response.writeHead(contents ? 200 : 404).end(contents)
      return
    }
    const [status, body] = serve(request, searchParams)
    response.writeHead(status, { 'content-type': 'application/json' })
    response.end(body && JSON.stringify(body))
  }

  function sendBack(query: URLSearchParams): string {
    const [returnTo, state] = [query.get('return_to')!, query.get('state')]
    const back = new URL(returnTo)
    if (state) back.searchParams.set('state', state)
    if (cloud.member) {
      const code = randomUUID()
      codes.set(code, { member: cloud.member, state, returnTo })
      back.searchParams.set('code', code)
    } else {
      back.searchParams.set('error', 'access_denied')
    }
    return back.href
  }

  function serve(
    { what, headers, body }: CloudRequest,
    query: URLSearchParams,
  ): [status: number, body?: object] {
    const instanceId = headers['x-kavro-instance-id']
    const instance = instances.get(String(instanceId))
    const isKnown = instance?.token === headers['x-kavro-instance-token']
    if (what === 'POST /api/auth/handoff')
      return exchange(body, instanceId, isKnown ? instance?.member : null)
    if (what === 'GET /api/entitlements') {
      const token = jwt.decode(headers.authorization?.split(' ')[1] ?? '') as CloudMember | null
      return token && !cloud.dismissed.has(token.sub) ? [200, configurationOf(token)] : [401]
    }
    if (what === 'GET /api/tembry/connectors' || what === 'POST /api/tembry/tokens') {
      const token = jwt.decode(headers.authorization?.split(' ')[1] ?? '') as CloudMember | null
      if (!token || cloud.dismissed.has(token.sub)) return [401]
      if (!body) return [200, { connectors: cloud.published }]
      return [200, { access_token: `access-${randomUUID()}`, token_type: 'Bearer', expires_in: 600 }]
    }
    if (outdated.has(headers['x-kavro-instance-token'])) return [409, { error: 'instance_unknown' }]
    if (!instance || !isKnown || cloud.dismissed.has(instance.member.sub)) return [401]
    if (what === 'POST /api/entitlements/refresh') return [200, { data: configurationOf(instance.member) }]
    if (/^(PUT|DELETE) \/api\/instances\/self\/wake-addresses\/./.test(what)) return [204]
    if (what === WAKE) return [200, cloud.wakeAnswer!]
    if (/^PUT \/api\/instances\/self\/(mail-bindings|playbook-applications)\/./.test(what)) return [204]
    if (what === 'POST /api/instances/self/events/acknowledge') return [204]
    if (what === 'GET /api/instances/self/events') {
      const events = cloud.events.slice(Number(query.get('after') ?? 0))
      return [200, { binding_id: cloud.bindingId, cursor: String(cloud.events.length), events }]
    }
    return [404]
  }

  function exchange(
    { code, verifier, return_to }: Record<string, string>,
    instanceId: unknown,
    owner: CloudMember | null | undefined,
  ): [status: number, body?: object] {
    const issued = codes.get(code ?? '')
    codes.delete(code ?? '')
    const state = createHash('sha256')
      .update(verifier ?? '')
      .digest('base64url')
    // Devices begin without a state: they have no browser that could keep one.
    const isProven = issued?.state === null || (issued?.state === state && issued.returnTo === return_to)
    if (!issued || !isProven || cloud.dismissed.has(issued.member.sub))
      return [401, { error: 'invalid_code' }]
    if (instanceId && owner?.sub !== issued.member.sub) return [409, { error: 'instance_taken' }]
    // Every exchange renews the token, and the former is good for nothing from then on.
    if (owner) outdated.add(instances.get(String(instanceId))!.token)
    const instance = {
      id: owner ? String(instanceId) : randomUUID(),
      token: `instance-secret-${randomUUID()}`,
    }
    instances.set(instance.id, { token: instance.token, member: issued.member })
    const entitlements_token = jwt.sign(issued.member, 'of the cloud', { expiresIn: ENTITLEMENTS_LIFE })
    return [200, { user: issued.member, entitlements_token, instance }]
  }

  /** Addresses of the storage are signed for whoever asks, and run out. */
  const configurationOf = ({ sub, org_id }: CloudMember) => {
    const sign = (name: string, value: unknown) =>
      name === 'bundle_url' ? `${value}?signature=${randomUUID()}` : value
    const text = JSON.stringify({ company_id: 'c-1', ...cloud.configuration, sub, org_id }, sign)
    return { entitlements: JSON.parse(text) }
  }

  return cloud
}
