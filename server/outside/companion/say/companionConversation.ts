import { stat } from 'node:fs/promises'
import type { Rooms } from '../../../agent/rooms/index.ts'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { numberSetting } from '../../../base/text/numberSetting.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { CompanionStore } from '../store/index.ts'
import type { Place } from './sayStates.ts'

export interface CompanionConversationNeeds {
  rooms: { sessionRoomStore: Pick<Rooms['sessionRoomStore'], 'isSessionDeleted'> }
  sessions: Pick<
    Sessions,
    'getSessionTranscriptFiles' | 'setSessionDisplayNameIfAbsent' | 'setSessionOriginIfAbsent'
  >
}

const COMPANION_TITLE = '随身'
export const COMPANION_ORIGIN = { kind: 'companion' }
const ROTATE_BYTES = 4 * 1024 * 1024

/**
 * The one conversation that an owner has with the assistant on all their devices. It lies in the assistant's workspace
 * like any other, where they may go on with it.
 */
export interface CompanionConversation {
  /** Null when the next thing that is said begins a new one: there is none, it was deleted, or it has grown too long. */
  ensure(ownerUserId: string): Promise<Place | null>
  /** Never fails: the turn that has begun it goes on. */
  adopt(ownerUserId: string, place: Place): Promise<void>
  /** False when another one has taken its place. */
  clear(ownerUserId: string, sessionId?: string): boolean
  /** Where it was, whether or not it is still there. */
  locate(ownerUserId: string): Place | null
}

export function createCompanionConversation(
  { variables, log }: Pick<Environment, 'log' | 'variables'>,
  needs: CompanionConversationNeeds,
  store: Pick<CompanionStore, 'deleteMeta' | 'readMeta' | 'writeMeta'>,
  now: () => number,
): CompanionConversation {
  const keyOf = (ownerUserId: string) => `companion:${ownerUserId}`

  function locate(ownerUserId: string): Place | null {
    const place = recordOf(parseJson(store.readMeta(keyOf(ownerUserId)) ?? ''))
    const [projectName, sessionId] = [stringOf(place.projectName), stringOf(place.sessionId)]
    return projectName && sessionId ? { projectName, sessionId } : null
  }

  async function isUsable({ projectName, sessionId }: Place, userId: string): Promise<boolean> {
    const scope = { conversationId: sessionId, workspaceId: projectName, userId }
    if (needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true) return false
    const files = await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, userId)
    const sizes = await Promise.all(
      files.map((file) =>
        stat(file).then(
          ({ size }) => size,
          () => 0,
        ),
      ),
    )
    const limit = numberSetting(variables.COMPANION_ROTATE_BYTES, ROTATE_BYTES)
    return files.length > 0 && sizes.reduce((sum, size) => sum + size, 0) <= limit
  }

  return {
    locate,

    async ensure(ownerUserId) {
      const place = locate(ownerUserId)
      try {
        return place && (await isUsable(place, ownerUserId)) ? place : null
      } catch (error) {
        log.warn('[Touchpoints] companion check failed:', messageOf(error))
        return null
      }
    },

    async adopt(ownerUserId, { projectName, sessionId }) {
      const createdAt = new Date(now()).toISOString()
      const { sessions } = needs
      try {
        store.writeMeta(keyOf(ownerUserId), JSON.stringify({ projectName, sessionId, createdAt }))
        await sessions.setSessionOriginIfAbsent(projectName, sessionId, COMPANION_ORIGIN, ownerUserId)
        await sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, COMPANION_TITLE, ownerUserId)
      } catch (error) {
        log.warn('[Touchpoints] companion conversation not adopted:', messageOf(error))
      }
    },

    clear(ownerUserId, sessionId) {
      const place = locate(ownerUserId)
      if (!place || (sessionId && sessionId !== place.sessionId)) return false
      store.deleteMeta(keyOf(ownerUserId))
      return true
    },
  }
}
