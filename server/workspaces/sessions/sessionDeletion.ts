import { readdir, rm, unlink } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Live } from '../../agent/live/index.ts'
import type { Progress } from '../../agent/progress/index.ts'
import type { RoomScope, Rooms } from '../../agent/rooms/index.ts'
import type { Runs } from '../../agent/runs/index.ts'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { isPlainName, resolveLinks } from '../../base/files/pathInside.ts'
import { removeEmptyFolders } from '../../base/files/removeEmptyFolders.ts'
import { ownersFor } from '../../base/installation/multiUserMode.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { refusal } from './errors.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'
import type { SessionRecords } from './sessionRecords.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'
import { agentFolderName, type TranscriptFolders } from './transcriptFolders.ts'
import type { TranscriptTimes } from './transcriptTimes.ts'

type RoomStore = Rooms['sessionRoomStore']

export interface DeletedSessionsNeeds {
  rooms: { sessionRoomStore: Pick<RoomStore, 'isSessionDeleted'> }
}

export interface SessionDeletionNeeds {
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'abortSessionRoom'> & {
    sessionRoomStore: Pick<
      RoomStore,
      'beginDeletion' | 'cancelDeletion' | 'listBegunDeletions' | 'deleteSession' | 'deleteWorkspace'
    >
  }
  runs: Pick<Runs, 'barRuns' | 'clearRuns'>
  live: Pick<Live, 'removeCommandOutputs' | 'removeToolLogs'>
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  progress: Pick<Progress, 'resolveProgressId'> & {
    telemetry: Pick<Progress['telemetry'], 'forgetWords'>
    progressEventStore: Pick<Progress['progressEventStore'], 'owner' | 'delete'>
    taskExecutionStore: Pick<Progress['taskExecutionStore'], 'deleteConversation'>
  }
}

/** Removes sessions with their rooms, when nobody is at work in them any more. */
export interface SessionDeletion {
  deleteSession(projectName: string, sessionId: string, userId?: UserId): Promise<void>
  /** Goes on with the deletions that a kill or a failure has cut off. */
  finishSessionDeletions(): Promise<void>
  /** Stops the work in these users' rooms of a workspace, and keeps new work out of it until this is done. */
  holdingWorkspace<T>(projectName: string, users: Iterable<string>, work: () => Promise<T>): Promise<T>
  /** Removes the workspace's own transcripts. False when some are left: a later try can go on. */
  clearSessions(projectName: string, userId: UserId): Promise<boolean>
  /** Removes what is kept under the workspace's key, its folder of transcripts and its rooms, and what is left empty. */
  forgetWorkspace(projectName: string, userId: UserId, folder?: string): Promise<void>
}

interface Parts
  extends DeletedSessions,
    SessionTranscripts,
    Pick<SessionRecords, 'parseJsonlSessions'>,
    Pick<TranscriptTimes, 'forgetTranscriptTimes'>,
    Pick<SessionMetadataStore, 'removeSessionMetadata' | 'forgetWorkspaceMetadata'>,
    Pick<TranscriptFolders, 'getReadableOwners' | 'getKeyedFolder' | 'getReadableClaudeProjectsDirs'> {}

export function createSessionDeletion(
  env: Environment,
  needs: SessionDeletionNeeds,
  parts: Parts,
): SessionDeletion {
  async function holding<T>(releases: (() => void)[], work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } finally {
      for (const release of releases) release()
    }
  }

  /** Transcripts of earlier releases may hold several sessions; those stay for the sake of the others. */
  async function belongsTo(sessionId: string, file: string): Promise<boolean> {
    if (basename(file) !== `${sessionId}.jsonl`) return false
    return (await parts.parseJsonlSessions(file)).every((session) => session.id === sessionId)
  }

  async function deleteProgress(sessionId: string, userId: string): Promise<void> {
    const { progressEventStore, taskExecutionStore, resolveProgressId } = needs.progress
    if (String(progressEventStore.owner(sessionId)?.user_id ?? '') !== userId) return
    // Before the progress is gone, and with it the way from the session to its conversation.
    const progressId = resolveProgressId(sessionId)
    try {
      await taskExecutionStore.deleteConversation(progressId)
    } catch (error) {
      env.log.warn('[TaskExecutions] session delete degraded:', messageOf(error))
    }
    await progressEventStore.delete(sessionId)
  }

  function listBegun(): RoomScope[] {
    const begun = needs.rooms.sessionRoomStore.listBegunDeletions()
    return begun.ok ? begun.scopes : []
  }

  /** Without its transcript a session is gone, whatever the rooms know. */
  function record(scope: RoomScope, isProven: boolean): void {
    const recorded = needs.rooms.sessionRoomStore.deleteSession({ scope })
    if (recorded.ok) return
    const { reason } = recorded
    const session = `the session ${scope.conversationId}`
    if (!isProven && reason !== 'store-unavailable') throw notDeleted(session, reason)
    env.log.warn(`The rooms have not recorded the deletion of ${session}:`, reason)
  }

  async function deleteSession(projectName: string, sessionId: string, userId?: UserId): Promise<void> {
    if (!isPlainName(sessionId)) throw refusal('INVALID_SESSION_ID')
    const rooms = needs.rooms.sessionRoomStore
    const scope = { ...workspaceScope(projectName, userId), conversationId: sessionId }
    const runs = { projectName, conversation: { id: sessionId, userId: scope.userId } }
    await holding([needs.rooms.abortSessionRoom(scope), needs.runs.barRuns(runs)], async () => {
      await needs.runs.clearRuns(runs)
      const files = await parts.findSessionTranscriptFiles(projectName, sessionId, userId)
      const own = await Promise.all(files.map((file) => belongsTo(sessionId, file)))
      // Anybody may name an id. The transcript proves whose the rest is; written down, the proof outlasts it.
      const isProven = files.length > 0 || listBegun().some((begun) => isDeepStrictEqual(begun, scope))
      // Under the former key of a renamed workspace it would only seem to be gone.
      if (!isProven && !(await needs.catalogue.resolveProjectFullPath(projectName))) {
        throw refusal('SESSION_NOT_IN_PROJECT')
      }
      if (files.length > 0) {
        const begun = rooms.beginDeletion({ scope })
        // One that loses its whole transcript is gone, whatever the rooms know.
        if (!begun.ok && !own.every(Boolean)) throw notDeleted(`the session ${sessionId}`, begun.reason)
      }
      const restore = parts.noteDeletion(projectName, sessionId, userId)
      let hasLostTranscript = false
      try {
        // First: whoever has no proof may be refused, which must cost nobody anything.
        if (!isProven) record(scope, isProven)
        await removeTranscripts(files.filter((_, index) => own[index]))
        await parts.forgetTranscriptTimes(files)
        hasLostTranscript = own.every(Boolean)
        const workingDir = await needs.catalogue.resolveProjectFullPath(projectName)
        if (isProven) {
          if (workingDir) await needs.live.removeToolLogs(workingDir, sessionId)
          await env.departures.conversation.tell({ projectName, sessionIds: [sessionId], userId })
        }
        await needs.live.removeCommandOutputs({ userId: scope.userId, workingDir }, sessionId)
        await parts.removeSessionMetadata(projectName, sessionId, userId)
        for (const owner of ownersFor(env.variables, scope.userId)) {
          await needs.progress.telemetry.forgetWords({ projectName, sessionId, userId: owner })
        }
        await deleteProgress(sessionId, scope.userId)
        // Last: once it is recorded, nobody looks for what is left of it.
        if (isProven) record(scope, isProven)
      } catch (error) {
        restore()
        // Nobody sees what has lost its transcript: the next start goes on with it.
        if (!hasLostTranscript) rooms.cancelDeletion({ scope })
        throw error
      }
    })
  }

  return {
    deleteSession,

    async finishSessionDeletions() {
      for (const { workspaceId, conversationId, userId } of listBegun()) {
        await deleteSession(workspaceId, conversationId, userId).catch((error) =>
          env.log.warn(`The session ${conversationId} is not wholly deleted yet:`, messageOf(error)),
        )
      }
    },

    holdingWorkspace: async (projectName, users, work) => {
      const scopes = [...users].map((userId) => workspaceScope(projectName, userId))
      const rooms = scopes.map((scope) => needs.rooms.abortSessionRoom(scope, true))
      return holding([...rooms, needs.runs.barRuns({ projectName })], work)
    },

    async clearSessions(projectName, userId) {
      try {
        const files = await parts.getWorkspaceTranscriptFiles(projectName, userId)
        if (files.length === 0) return true
        const sessionIds = files.map((file) => basename(file, '.jsonl'))
        await removeTranscripts(files)
        await parts.forgetTranscriptTimes(files)
        await env.departures.conversation.tell({ projectName, sessionIds, userId })
        for (const sessionId of sessionIds) parts.noteDeletion(projectName, sessionId, userId)
        env.log.info(`Cleared ${files.length} session files from project ${projectName}`)
        return true
      } catch (error) {
        env.log.warn(`Cannot clear every session of ${projectName}:`, messageOf(error))
        return false
      }
    },

    async forgetWorkspace(projectName, userId, folder) {
      const scope = workspaceScope(projectName, userId)
      const [own] = parts.getReadableOwners(userId)
      await rm(parts.getKeyedFolder(projectName, own), { recursive: true, force: true })
      parts.forgetWorkspaceMetadata(projectName, userId)
      // The agent program goes by the real path, whatever links lead there.
      const names = folder ? [folder, await resolveLinks(folder)].map(agentFolderName) : []
      for (const dir of parts.getReadableClaudeProjectsDirs(userId)) {
        for (const name of names) await removeEmptyFolders(join(dir, name))
      }
      await needs.progress.telemetry.forgetWords({ projectName, userId: scope.userId })
      if (!needs.rooms.isSessionRoomEnabled()) return
      const deletion = needs.rooms.sessionRoomStore.deleteWorkspace({ scope })
      if (!deletion.ok) throw notDeleted(`the rooms of ${projectName}`, deletion.reason)
    },
  }
}

/** What the agent program keeps of a session beside its transcript, under its id. */
const KEPT_ASIDE = ['debug', 'file-history', 'session-env', 'tasks', 'todos']

const FILES_AT_ONCE = 16

/** With the folders beside them, in which the agent program keeps what the sessions' helpers did. */
async function removeTranscripts(files: readonly string[]): Promise<void> {
  for (const [folder, own] of Map.groupBy(files, dirname)) {
    const ids = new Set(own.map((file) => basename(file, '.jsonl')))
    await removeFrom(folder, (name) => ids.has(name))
    for (const place of KEPT_ASIDE) {
      await removeFrom(resolve(folder, '../..', place), (name) => beginsWithOneOf(ids, name))
    }
    // Last: they are what a later try looks for.
    await mapInOrder(own, FILES_AT_ONCE, async (file) => {
      await unlink(file).catch((error) => {
        if (codeOf(error) !== 'ENOENT') throw error
      })
    })
  }
}

async function removeFrom(folder: string, isOwn: (name: string) => boolean): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  await mapInOrder(names.filter(isOwn), FILES_AT_ONCE, (name) =>
    rm(join(folder, name), { recursive: true, force: true }),
  )
}

/** Whether a name is an id, or has one in front of a dash or a dot. */
function beginsWithOneOf(ids: ReadonlySet<string>, name: string): boolean {
  return (
    ids.has(name) || Array.from(name.matchAll(/[-.]/g)).some(({ index }) => ids.has(name.slice(0, index)))
  )
}

const notDeleted = (what: string, reason: string) =>
  new AppError('NOT_DELETED', `Could not delete ${what}: ${reason}`)

/** Whether a session was deleted: then it is gone, even while a file of others still has it. */
export type IsSessionDeleted = (projectName: string, sessionId: string, userId: UserId) => boolean

export interface DeletedSessions {
  isSessionDeleted: IsSessionDeleted
  /** From now on nobody writes about the session, unless the answer is called. A title may come a minute too late. */
  noteDeletion(projectName: string, sessionId: string, userId: UserId): () => void
}

export function createDeletedSessions(env: Environment, needs: DeletedSessionsNeeds): DeletedSessions {
  const noted = new Set<string>()
  return {
    isSessionDeleted(projectName, sessionId, userId) {
      const scope = roomScope(projectName, sessionId, userId)
      if (noted.has(JSON.stringify(scope))) return true
      try {
        return needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true
      } catch (error) {
        env.log.warn('The rooms could not tell whether a session was deleted:', messageOf(error))
        return false
      }
    },
    noteDeletion(projectName, sessionId, userId) {
      const key = JSON.stringify(roomScope(projectName, sessionId, userId))
      noted.add(key)
      return () => void noted.delete(key)
    },
  }
}

/** A session under the names that the rooms have for it. */
export function roomScope(projectName: string, sessionId: string, userId: UserId) {
  return { conversationId: sessionId, workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}

function workspaceScope(projectName: string, userId: UserId) {
  if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
  return { workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}
