import { stat } from 'node:fs/promises'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { RoomsNeeds } from './needs.ts'
import { deriveSessionParticipants, type RoomParticipant } from './participants.ts'
import type { SessionRoomStore } from './store/sessionRoomStore.ts'
import { type RoomScope, roomUserId, type UserId } from './vocabulary.ts'

/** A conversation that was found to exist and to belong to the user. */
export interface VerifiedRoom extends RoomScope {
  projectPath: string
  /** Of the workspace. */
  displayName: string
  employeeId: string | null
  employeeName: string | null
  /** Where the conversation came from, if not from the chat. */
  origin: { kind: string; workId?: string } | null
  participants: RoomParticipant[]
}

interface RoomRequest {
  projectName: string
  sessionId: string
}

/** Null when the user has no such conversation. */
export type RoomResolver = (request: RoomRequest, userId: UserId) => Promise<VerifiedRoom | null>

export function createRoomResolver(
  env: Environment,
  needs: RoomsNeeds,
  store: SessionRoomStore,
): RoomResolver {
  async function readMetadata(projectName: string, sessionId: string, userId: string) {
    try {
      return await needs.sessions.getSessionMetadata(projectName, sessionId, userId)
    } catch (error) {
      env.log.warn('[SessionRoom] session metadata not readable', { error: messageOf(error) })
      return undefined
    }
  }

  async function readDisplayName(projectName: string): Promise<string | null> {
    try {
      const name = (await needs.catalogue.loadProjectConfig())[projectName]?.displayName
      return typeof name === 'string' && name !== '' ? name : null
    } catch {
      return null
    }
  }

  return async ({ projectName, sessionId }, user) => {
    const userId = roomUserId(user)
    const { options, rejected } = await needs.runs.sanitizeCommandSessionOptions(
      { projectName, sessionId },
      { source: 'room-send', rejectInvalid: true, userId: user },
    )
    // The guard may have dropped the session or put another in its place.
    if (rejected || !options.cwd || options.sessionId !== sessionId) return null
    const scope = { conversationId: sessionId, workspaceId: projectName, userId }
    if (store.isSessionDeleted({ scope }) === true) return null

    // An id that is only bound to the workspace has no conversation yet.
    const [transcript] = await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, userId)
    if (!transcript) return null
    const meta = await readMetadata(projectName, sessionId, userId)
    const createdAt = meta?.createdAt || (await writtenFirstAt(transcript))
    const derived = deriveSessionParticipants({ createdAt }, meta, userId, store.available)
    return {
      ...scope,
      projectPath: options.cwd,
      displayName: options.projectDisplayName || (await readDisplayName(projectName)) || projectName,
      employeeId: meta?.employeeId ?? null,
      employeeName: meta?.employeeName ?? null,
      origin: meta?.origin ?? null,
      participants: needs.assistant.mivoParticipants(sessionId, derived),
    }
  }
}

/** Not every disk tells when a file was made, and a copy was made later than it was written. */
async function writtenFirstAt(path: string): Promise<string | null> {
  const file = await stat(path).catch(() => null)
  return file && new Date(Math.min(file.birthtimeMs || file.mtimeMs, file.mtimeMs)).toISOString()
}
