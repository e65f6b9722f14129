import type { IncomingMessage, ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { startLoopbackServer } from './loopbackServer.ts'

interface StoredMemory {
  /** Below the memories of its person, "preferences/tea.md" for instance. */
  path: string
  text: string
}

interface MemorySession {
  id: string
  /** What it was begun with. */
  body: Record<string, unknown>
  // biome-ignore lint/suspicious/noExplicitAny: tests look into messages of every shape
  messages: any[]
  /** How many messages it had at each commit. */
  commits: number[]
}

/** Whoever has a key. */
export interface RememberedPerson {
  name: string
  memories: StoredMemory[]
  sessions: Map<string, MemorySession>
}

interface MemoryRequest {
  /** Method and path, without the query. */
  what: string
  key: string
  // biome-ignore lint/suspicious/noExplicitAny: tests look into bodies of every shape
  body: any
  query: URLSearchParams
}

/** "hang" never answers, "break off" does the work and loses the answer; a number is the status of a refusal. */
type Mood = 'break off' | 'hang' | number | { delayMs: number } | undefined

/** The memory service on loopback. It outlives the servers that speak to it. */
export interface ScriptedMemory {
  url: string
  /** What a server needs to know to use it with this key. */
  variablesFor(key: string): Record<string, string>
  people: Record<string, RememberedPerson>
  requests: MemoryRequest[]
  /** How it takes a request. */
  mood(request: MemoryRequest): Mood
  /** What the extraction of an archive says it has done. */
  diffOf(archiveUri: string): object
  /** Everything that anybody has ever sent, as one text. */
  heard(): string
  close(): Promise<void>
}

type Answer = [status: number, result: unknown]
const NOT_FOUND: Answer = [404, null]

export async function startScriptedMemory(names: readonly string[] = ['anna']): Promise<ScriptedMemory> {
  const { url, close } = await startLoopbackServer((incoming, response) => void answer(incoming, response))
  const keyOf = (name: string) => `memory-key-of-${name}`
  const memory: ScriptedMemory = {
    url,
    variablesFor: (key) => ({
      OPENVIKING_ENABLED: 'true',
      OPENVIKING_BASE_URL: url,
      OPENVIKING_API_KEY: key,
      OPENVIKING_MEMORY_ENABLED: 'true',
      OPENVIKING_MEMORY_RETRIEVAL_ENABLED: 'true',
      OPENVIKING_MEMORY_ARCHIVE_ENABLED: 'true',
    }),
    people: Object.fromEntries(
      names.map((name) => [keyOf(name), { name, memories: [], sessions: new Map() }]),
    ),
    requests: [],
    mood: () => undefined,
    diffOf: () => ({ operations: { adds: [], updates: [], deletes: [] } }),
    heard: () => JSON.stringify(memory.requests),
    close,
  }

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams: query } = new URL(incoming.url ?? '', url)
    const text = await readText(incoming).catch(() => '')
    const key = String(incoming.headers['x-api-key'] ?? '')
    const body = text ? JSON.parse(text) : undefined
    const request = { what: `${incoming.method} ${decodeURIComponent(pathname)}`, key, body, query }
    memory.requests.push(request)
    const mood = memory.mood(request)
    if (mood === 'hang') return
    if (typeof mood === 'object') await wait(mood.delayMs)
    const person = memory.people[key]
    const [status, result] =
      typeof mood === 'number' ? [mood, null] : person ? serve(person, request) : [401, null]
    if (mood === 'break off') return void incoming.socket.destroy()
    const envelope =
      status < 400 ? { status: 'ok', result } : { status: 'error', code: status, message: 'no' }
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(envelope))
  }

  function serve(person: RememberedPerson, { what, body, query }: MemoryRequest): Answer {
    const inSession = /^(GET|POST) \/api\/v1\/sessions\/([^/]+)(?:\/(messages|commit))?$/.exec(what)
    if (inSession) return serveSession(person, inSession[2]!, inSession[3], body)
    if (what.startsWith('GET /api/v1/tasks/')) return [200, { status: 'completed' }]
    // A key's own user is also called "~".
    const uri = (query.get('uri') ?? '').replace('viking://user/~/', `viking://user/${person.name}/`)
    switch (what) {
      case 'POST /api/v1/sessions': {
        const id = body.session_id ?? `session-${person.name}-${person.sessions.size + 1}`
        if (person.sessions.has(id)) return [409, null]
        person.sessions.set(id, { id, body, messages: [], commits: [] })
        return [200, { session_id: id, uri: `viking://sessions/${id}` }]
      }
      case 'POST /api/v1/search/search':
        return [200, { memories: person.memories.slice(0, body.limit).map(hitOf(person)), resources: [] }]
      case 'GET /health':
        return [200, { account_id: 'a-1', user_id: person.name, role: 'user', auth_mode: 'key' }]
      case 'GET /api/v1/fs/tree': {
        const nodes = nodesBelow(person, uri)
        return nodes.length > 0 ? [200, nodes] : NOT_FOUND
      }
      case 'GET /api/v1/fs/stat': {
        const node = nodesBelow(person, uri)[0]
        return node ? [200, node] : NOT_FOUND
      }
      case 'GET /api/v1/content/read': {
        if (uri.endsWith('/memory_diff.json')) return [200, JSON.stringify(memory.diffOf(uri))]
        const found = person.memories.find(({ path }) => addressOf(person, path) === uri)
        return found ? [200, found.text] : NOT_FOUND
      }
      default:
        return NOT_FOUND
    }
  }

  function serveSession(
    person: RememberedPerson,
    id: string,
    part: string | undefined,
    body: unknown,
  ): Answer {
    const session = person.sessions.get(id)
    if (!session) return NOT_FOUND
    if (part === 'messages') session.messages.push(body)
    if (part !== 'commit') return [200, { session_id: id, message_count: session.messages.length }]
    session.commits.push(session.messages.length)
    const archive = `archive_${String(session.commits.length).padStart(3, '0')}`
    const archive_uri = `viking://user/${person.name}/sessions/${id}/history/${archive}`
    return [200, { status: 'accepted', task_id: `task-${id}-${session.commits.length}`, archive_uri }]
  }

  return memory
}

const addressOf = ({ name }: RememberedPerson, path: string) => `viking://user/${name}/memories/${path}`

const hitOf = (person: RememberedPerson) => (stored: StoredMemory, at: number) => ({
  uri: addressOf(person, stored.path),
  score: 0.9 - at / 100,
  abstract: stored.text,
  overview: '',
  context_type: 'memory',
})

/** The memory of this address, or those in this folder. */
function nodesBelow(person: RememberedPerson, uri: string) {
  return person.memories
    .map(({ path, text }) => ({
      uri: addressOf(person, path),
      isDir: false,
      size: text.length,
      modTime: '2026-08-16T08:00:00Z',
      abstract: text,
    }))
    .filter((node) => node.uri === uri || node.uri.startsWith(`${uri}/`))
}
