/*
 * Collects what the user has said in a conversation from two sources, the session's transcript and
 * the messages of the room, and merges them by time. The full list keeps each text whole. The
 * reader built on it takes the newest requests within a count and a character budget and gives
 * them back oldest first. A transcript that cannot be read is logged and counts as empty, so the
 * room's words still come through.
 */
import { visibleText } from '../../../agent/rooms/context/recentRoomContext.ts'
import type { RoomScope, Rooms } from '../../../agent/rooms/index.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { sortByTime } from '../../../base/transcript/sortByTime.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'

export interface RoomRequestsNeeds {
  rooms: Pick<Rooms, 'sessionRoomStore'>
  sessions: Pick<Sessions, 'getRecentSessionMessages'>
}

/** Something that the user has asked for, to the employee or beside the conversation. */
interface RoomRequest {
  /**
   * Prefixed with its source, `session:` or `room:`; null for a transcript entry whose uuid is not
   * a string.
   */
  ref: string | null
  source: 'session' | 'room'
  text: string
  at: string | null
}

/** The user's own words in a conversation, the oldest first; of long ones the beginning. */
export type ReadRoomRequests = (
  scope: RoomScope,
  options?: { limit?: unknown },
) => Promise<{ ok: true; requests: RoomRequest[]; truncated: boolean }>

const MOST_REQUESTS = 30
const REQUEST_CHARS = 2000
const ALL_CHARS = 20_000

/** All of the user's own words there, and whole. */
export function createListRoomRequests(log: Log, needs: RoomRequestsNeeds) {
  async function listSaid({ workspaceId, conversationId, userId }: RoomScope): Promise<RoomRequest[]> {
    try {
      const { entries } = await needs.sessions.getRecentSessionMessages(workspaceId, conversationId, userId)
      return entries.flatMap((entry): RoomRequest[] => {
        const shown = visibleText(entry)
        if (shown?.role !== 'user') return []
        const { uuid } = recordOf(entry)
        const ref = typeof uuid === 'string' ? `session:${uuid}` : null
        return [{ ref, source: 'session', text: shown.content, at: shown.timestamp }]
      })
    } catch (error) {
      log.warn('[Takeover] transcript not readable:', conversationId, messageOf(error))
      return []
    }
  }

  function listAsked(scope: RoomScope): RoomRequest[] {
    const listed = needs.rooms.sessionRoomStore.listMessages({ scope })
    // A store that refuses to list gives no rows instead of an error.
    return (listed.ok ? listed.messages : [])
      .filter((row) => row.author_kind === 'user' && row.status === 'complete' && row.mirror_of === null)
      .map((row) => ({
        ref: `room:${row.message_id}`,
        source: 'room',
        text: row.content,
        at: row.created_at,
      }))
  }

  return async (scope: RoomScope): Promise<RoomRequest[]> => {
    const said = [...(await listSaid(scope)), ...listAsked(scope)]
    // `sortByTime` goes by a `timestamp` field, so `at` is copied into one and the copy is taken
    // off again afterwards.
    const inOrder = sortByTime(said.map((request) => ({ ...request, timestamp: request.at })))
    return inOrder.map(({ timestamp: _, ...request }) => request)
  }
}

export function createReadRoomRequests(log: Log, needs: RoomRequestsNeeds): ReadRoomRequests {
  const listRoomRequests = createListRoomRequests(log, needs)

  return async (scope, { limit } = {}) => {
    const all = await listRoomRequests(scope)
    const wanted = Number.parseInt(String(limit), 10)
    // Kept within 1 and 30: "2" gives 2, "0" gives 1, "500" gives 30, and a missing or unreadable
    // limit gives 30. It must not become 0, because `slice(-0)` would return the whole list.
    const count = Number.isNaN(wanted) ? MOST_REQUESTS : Math.min(MOST_REQUESTS, Math.max(1, wanted))
    const requests: RoomRequest[] = []
    let left = ALL_CHARS
    // Goes from the newest back, so that the budget runs out on the oldest: ten requests of 2000
    // characters use up the 20 000, and an eleventh is left out. `unshift` restores the order of
    // time.
    for (const request of all.slice(-count).reverse()) {
      if (left <= 0) break
      const text = firstCharacters(request.text, Math.min(REQUEST_CHARS, left))
      left -= text.length
      requests.unshift({ ...request, text })
    }
    return { ok: true, requests, truncated: requests.length < all.length }
  }
}
