import type { RoomEvent } from './participantExecutor.ts'

export type RoomResult = { ok: true } | { ok: false; reason: string }

export type Publish = (event: RoomEvent) => void

/** One question as the page sent it, and its answer. */
interface RoomRequest {
  fingerprint: string
  /** Everything but the deltas. */
  events: RoomEvent[]
  /** Who sent the question again while it was being answered. */
  followers: Set<Publish>
  isRunning: boolean
  result: Promise<RoomResult>
}

/**
 * What was asked under which request id. A page that lost its connection sends a question again and gets
 * what it has missed; the question is answered once. One that was refused may be asked again.
 */
export interface RoomRequests {
  /** Null when the id is new; "conflict" when it stands for another question. */
  replay(id: string, fingerprint: string, publish: Publish): Promise<RoomResult> | 'conflict' | null
  /** Null while every place is taken by a question that is being answered. */
  start(
    id: string,
    fingerprint: string,
    publish: Publish,
    answer: (publish: Publish) => Promise<RoomResult>,
  ): Promise<RoomResult> | null
}

export function createRoomRequests(maxRequests: number): RoomRequests {
  const requests = new Map<string, RoomRequest>()

  function makePlace(): boolean {
    if (requests.size < maxRequests) return true
    const finished = requests.entries().find(([, request]) => !request.isRunning)
    return finished !== undefined && requests.delete(finished[0])
  }

  return {
    replay(id, fingerprint, publish) {
      const request = requests.get(id)
      if (!request) return null
      if (request.fingerprint !== fingerprint) return 'conflict'
      for (const event of request.events) publish(event)
      if (request.isRunning) request.followers.add(publish)
      return request.result
    },

    start(id, fingerprint, publish, answer) {
      if (!makePlace()) return null
      const events: RoomEvent[] = []
      const followers = new Set<Publish>()
      const publishAndKeep = (event: RoomEvent) => {
        publish(event)
        if (event.type.endsWith('-delta')) return
        events.push(event)
        for (const follow of followers) follow(event)
      }
      const result = run()
      const request: RoomRequest = { fingerprint, events, followers, isRunning: true, result }
      requests.set(id, request)
      return result

      async function run(): Promise<RoomResult> {
        let outcome: RoomResult | undefined
        try {
          outcome = await answer(publishAndKeep)
          return outcome
        } finally {
          request.isRunning = false
          followers.clear()
          if (!outcome?.ok) requests.delete(id)
        }
      }
    },
  }
}
