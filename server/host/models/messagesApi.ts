import { createHash } from 'node:crypto'
import { limitAnswer } from '../../base/http/limitAnswer.ts'
import type { Variables } from '../../base/processes/processes.ts'

const OFFICIAL_ENDPOINT = 'https://api.anthropic.com'

/** One turn of a conversation as the Messages API takes it. */
export interface ChatMessage {
  role: 'user' | 'assistant'
  content: string | readonly object[]
}

/** The credential header that an agent environment implies; null when it holds none. */
export function buildAuthHeaders(env: Variables): Record<string, string> | null {
  if (env.ANTHROPIC_API_KEY) return { 'x-api-key': env.ANTHROPIC_API_KEY }
  if (env.ANTHROPIC_AUTH_TOKEN) return { Authorization: `Bearer ${env.ANTHROPIC_AUTH_TOKEN}` }
  return null
}

/** True for the model vendor's own API, which is also where an empty base URL leads. */
export function isOfficialEndpoint(baseUrl: string): boolean {
  return baseUrl.trim() === '' || hostOf(baseUrl) === hostOf(OFFICIAL_ENDPOINT)
}

/** The host in lower case, with its port; empty for what is no URL. */
export function hostOf(baseUrl: string): string {
  const url = URL.parse(baseUrl.trim() || OFFICIAL_ENDPOINT)
  return url?.host ?? ''
}

export function messagesEndpoint(baseUrl: string): string {
  return `${(baseUrl.trim() || OFFICIAL_ENDPOINT).replace(/\/+$/, '')}/v1/messages`
}

/**
 * A model's name as endpoints know it. The agent program marks a large context window by a suffix such as
 * `[1m]` and takes it off before it sends the name; an endpoint would refuse it.
 */
export function toEndpointModel(name: string): string {
  return name.trim().replace(/\s*\[\d+[km]\]$/i, '')
}

export async function postMessages(
  fetchImpl: typeof fetch,
  endpoint: string,
  auth: Record<string, string>,
  body: object,
  signal: AbortSignal,
): Promise<Response> {
  const answer = await fetchImpl(endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'anthropic-version': '2023-06-01', ...auth },
    body: JSON.stringify(body),
    // It would take the key along.
    redirect: 'error',
    signal,
  })
  return limitAnswer(answer)
}

export interface PromptImage {
  mediaType: string
  /** Base64. */
  data: string
}

const ACCEPTED_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

/** The images that the Messages API takes; the others are left out. */
export function normalizeImages(images: unknown): PromptImage[] {
  if (!Array.isArray(images)) return []
  return images.flatMap((image: Partial<PromptImage> | null) => {
    const mediaType = String(image?.mediaType ?? '')
      .trim()
      .toLowerCase()
    const data = String(image?.data ?? '').trim()
    return ACCEPTED_TYPES.has(mediaType) && /^[A-Za-z0-9+/]+={0,2}$/.test(data) ? [{ mediaType, data }] : []
  })
}

export function digestImages(images: readonly PromptImage[]): string {
  const text = images.map(({ mediaType, data }) => `${mediaType}\0${data}`).join('\u0001')
  return createHash('sha256').update(text).digest('hex')
}

export function toImageBlock({ mediaType, data }: PromptImage) {
  return { type: 'image', source: { type: 'base64', media_type: mediaType, data } }
}
