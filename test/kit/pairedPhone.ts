import { createHash, randomBytes } from 'node:crypto'
import { PHONE } from '../../contracts/body/testPhone.ts'
import type { RunningServer } from './startServer.ts'

const API = '/api/companion/v1'

export interface BodyEvent {
  event: string
  // biome-ignore lint/suspicious/noExplicitAny: tests look into events of every shape
  data: any
}

/** A device with tokens of its own, and nothing of the page's session. */
export interface PairedPhone {
  bodyId: string
  refreshToken: string
  wakeReadToken: string | null
  accessToken: string
  /** Paths below the address for devices; a plain object goes as a JSON body. */
  request(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Response>
  /** The parsed answer, whatever its status. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every shape
  json(method: string, path: string, body?: unknown): Promise<any>
  /** Events in their order; it ends when the server ends the stream. */
  listen(): Promise<AsyncGenerator<BodyEvent>>
}

/** What the app makes up before it sends its user to the cloud. */
export function beginPairing() {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

/** The way of the phone's browser: to the cloud, back to the server, and on into the app. */
export async function handOff(
  server: RunningServer,
  cloudUrl: string,
  challenge: string,
  redirect = 'oza://paired',
): Promise<{ status: number; location: URL | null; text: string }> {
  const returnTo = `${server.url}${API}/auth/handoff?${new URLSearchParams({ challenge, redirect })}`
  const login = `${cloudUrl.replace(/\/$/, '')}/login?${new URLSearchParams({ return_to: returnTo })}`
  const sentBack = await fetch(login, { redirect: 'manual' })
  const answer = await fetch(sentBack.headers.get('location')!, { redirect: 'manual' })
  const location = answer.headers.get('location')
  return { status: answer.status, location: location ? new URL(location) : null, text: await answer.text() }
}

export async function pairPhone(
  server: RunningServer,
  cloudUrl: string,
  declaration: object = PHONE,
): Promise<PairedPhone> {
  const { verifier, challenge } = beginPairing()
  const { location } = await handOff(server, cloudUrl, challenge)
  const grant = location?.searchParams.get('grant')
  const body = JSON.stringify({ grant, verifier, declaration, label: 'A phone' })
  const headers = { 'content-type': 'application/json' }
  const answer = await fetch(`${server.url}${API}/auth/token`, { method: 'POST', headers, body })
  if (!answer.ok) throw new Error(`The phone was not paired: ${await answer.text()}`)
  return phoneWith(server, (await answer.json()) as PairedPhone)
}

/** The same device at another server, one that has been restarted for instance. */
export function phoneWith(
  { url }: Pick<RunningServer, 'url'>,
  tokens: Pick<PairedPhone, 'accessToken' | 'bodyId' | 'refreshToken' | 'wakeReadToken'>,
): PairedPhone {
  const { bodyId, refreshToken, wakeReadToken, accessToken } = tokens
  const phone: PairedPhone = {
    bodyId,
    refreshToken,
    wakeReadToken,
    accessToken,
    request(method, path, body, headers = {}) {
      const isForm = body instanceof FormData
      const type = body === undefined || isForm ? {} : { 'content-type': 'application/json' }
      return fetch(`${url}${API}${path}`, {
        method,
        headers: { authorization: `Bearer ${phone.accessToken}`, ...type, ...headers },
        ...(body !== undefined && { body: isForm ? body : JSON.stringify(body) }),
      })
    },
    async json(method, path, body) {
      const text = await (await phone.request(method, path, body)).text()
      return text ? JSON.parse(text) : undefined
    },
    async listen() {
      const answer = await phone.request('GET', '/stream')
      return eventsOf(answer)
    },
  }
  return phone
}

async function* eventsOf(answer: Response): AsyncGenerator<BodyEvent> {
  let text = ''
  for await (const chunk of answer.body!.pipeThrough(new TextDecoderStream())) {
    text += chunk
    const frames = text.split('\n\n')
    text = frames.pop()!
    for (const frame of frames) {
      const [, event = '', data = ''] = /^event: (.*)\ndata: (.*)$/.exec(frame) ?? []
      yield { event, data: JSON.parse(data) }
    }
  }
}
