import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { RoomScope } from '../../agent/rooms/index.ts'
import { summarizeRoomMetrics } from '../../agent/rooms/roomMetrics.ts'
import { AppError } from '../../base/errors.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import type { Workspace } from '../catalogue/workspace.ts'
import { createSessions, type SessionsNeeds } from './index.ts'
import type { Participant } from './sessionIdentity.ts'
import { agentFolderName } from './transcriptFolders.ts'

const MINUTE_MS = 60_000

interface TurnOptions {
  minutesAgo?: number
  cwd?: string
  answer?: unknown
}

/** What the agent program writes about one question and its answer. */
export function turnOf(sessionId: string, words: unknown, options: TurnOptions = {}): object[] {
  // The words go into the question unchanged, whatever their type, while the default answer turns
  // them into text. Pass an answer of your own when the words are a list of parts.
  const { minutesAgo = 0, cwd, answer = [{ type: 'text', text: `You said: ${words}` }] } = options
  // The answer carries this time and the question one second less, so the two keep their order.
  // With `minutesAgo` 5 the answer is dated 300,000 ms back and the question 301,000 ms.
  const end = Date.now() - minutesAgo * MINUTE_MS
  const start = { parentUuid: null, isSidechain: false }
  const facts = { ...(cwd && { cwd }), sessionId, version: '2.1.300' }
  const about = (time: number) => ({
    uuid: crypto.randomUUID(),
    timestamp: new Date(time).toISOString(),
    ...facts,
  })
  return [
    { ...start, type: 'user', message: { role: 'user', content: words }, ...about(end - 1000) },
    { ...start, message: { role: 'assistant', content: answer }, type: 'assistant', ...about(end) },
  ]
}

/**
 * The catalogue is left out because it depends on the workspaces that a test adds.
 */
type Neighbours = Omit<SessionsNeeds, 'catalogue'>

/** What sessions ask of neighbours: they know nothing unless a test teaches them. */
export function createNeighbours() {
  // A conversation moves from `begun` to `deleted`, or drops out of `begun` again when the
  // deletion is cancelled.
  const deleted = new Set<string>()
  const begun = new Map<string, RoomScope>()
  const roomsDeleted: object[] = []
  // `now` falls again when a hold is released, `ever` doesn't: a test can thus tell that a room
  // was held even after it has been let go.
  const held = { now: 0, ever: 0 }
  const participant = (kind: Participant['kind'], id: string, role: Participant['role']): Participant => ({
    kind,
    id,
    name: id,
    role,
    joinedAt: '2026-01-01T00:00:00.000Z',
    brainRef: null,
  })
  const neighbours: Neighbours = {
    artifacts: { forgetSessionArtifacts() {}, branchSessionArtifacts: async () => {} },
    rooms: {
      isSessionRoomEnabled: () => true,
      abortSessionRoom() {
        held.now++
        held.ever++
        // Each call of the release counts, so a second one for the same hold would take `now` too
        // low.
        return () => held.now--
      },
      sessionRoomStore: {
        // A deletion that has merely begun already counts as deleted here; cancelling it makes the
        // session visible again.
        isSessionDeleted: ({ scope }) => deleted.has(scope.conversationId) || begun.has(scope.conversationId),
        beginDeletion({ scope }) {
          begun.set(scope.conversationId, scope)
          return { ok: true }
        },
        cancelDeletion({ scope }) {
          begun.delete(scope.conversationId)
          return { ok: true }
        },
        listBegunDeletions: () => ({ ok: true, scopes: [...begun.values()] }),
        deleteSession({ scope }) {
          begun.delete(scope.conversationId)
          deleted.add(scope.conversationId)
          roomsDeleted.push(scope)
          return { ok: true, persisted: true, deleted: 0, failedTakeovers: [] }
        },
        deleteWorkspace({ scope }) {
          // Goes into the same list as the scopes of single sessions, but leaves `begun` and
          // `deleted` as they are.
          roomsDeleted.push(scope)
          return { ok: true, persisted: true, deleted: 0 }
        },
        listMetricRows: () => ({ ok: true, rows: [], deliveries: [] }),
      },
      // Fields of the value win over the defaults; with null or undefined a guest with an empty id
      // remains.
      normalizeGuestParticipant: (value) => ({
        ...participant('user', '', 'guest'),
        ...(value as Participant),
      }),
      deriveSessionParticipants: (_session, entry, userId) => [
        participant('user', String(userId), 'founder'),
        ...((entry?.participants ?? []) as Participant[]),
      ],
      // Sorts a new list, so neither argument changes. Timestamps are compared as text, which
      // gives the order of time for ISO dates in the same form; at equal ones `messages` come
      // before `extra`.
      mergeRoomTimeline: (messages, extra) =>
        [...messages, ...extra].sort((a, b) => String(a.timestamp).localeCompare(String(b.timestamp))),
      createSessionRoomResolver: () => async () => null,
      readRoomPopulation: async () => ({ sessions: [], asOf: '' }),
      summarizeRoomMetrics,
    },
    live: { removeCommandOutputs: async () => {}, removeToolLogs: async () => {} },
    runs: { barRuns: () => () => {}, clearRuns: async () => {} },
    progress: {
      telemetry: { forgetWords: async () => {} },
      restoreProgressHistory: (_id, _userId, messages = []) => ({ messages, progressSnapshots: [] }),
      resolveProgressId: (id) => id,
      progressEventStore: { owner: () => null, delete() {} },
      taskExecutionStore: { deleteConversation() {} },
    },
    work: { continuousWorkService: { originDeletionGuard: () => ({ activeWorks: 0, roles: [] }) } },
    assistant: {
      sessionVisibility: () => null,
      sessionVisibilitySnapshot: () => ({ isVisible: () => true }),
      annotateSessionEntry: (_id, entry) => entry,
      mivoParticipants: (_id, participants) => participants,
    },
    files: { clearProjectFileCache() {}, reconcileFilesAfterRestore() {} },
    deliveries: {
      branchSessionDeliveries() {},
      undoRunWithDeliveries: async () => ({}),
      // Rejects instead of answering with something empty, so that a test which gets here by
      // accident notices.
      aggregateProjectDeliverables: async () => {
        throw new Error('not used')
      },
    },
  }
  return { neighbours, deleted, roomsDeleted, held }
}

/** Sessions on a temporary workspace root. */
export function createTestSessions(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  const { neighbours, deleted, roomsDeleted, held } = createNeighbours()
  const folders = new Map<string, string>()
  const broadcasts: string[] = []
  const needs: SessionsNeeds = {
    ...neighbours,
    catalogue: {
      resolveProjectFullPath: async (key) => folders.get(String(key)) ?? null,
      loadProjectConfig: async () => ({}),
      // The slash keeps out the folder itself and neighbours with a longer name: `/r/a` finds
      // `/r/a/b`, but not `/r/ab`.
      findNestedWorkspaces: async (folder) =>
        [...folders.values()].filter((other) => other.startsWith(`${folder}/`)),
      // An unknown key is an error with status 404 here, whereas `resolveProjectFullPath` answers
      // null for it.
      async getProjectByName(key) {
        const folder = folders.get(String(key))
        if (folder) return { fullPath: folder } as Workspace
        throw new AppError('PROJECT_NOT_FOUND', 'Project not found', { statusCode: 404 })
      },
      broadcastProjectsUpdated: async (changeType) => void broadcasts.push(changeType),
    },
  }

  return {
    env,
    needs,
    broadcasts,
    deleted,
    roomsDeleted,
    held,
    sessions: createSessions(env, needs),
    /** Makes a folder below the root a workspace and answers its key. */
    addWorkspace(name: string): string {
      const folder = join(env.root, name)
      mkdirSync(folder, { recursive: true })
      // Both lookups of the catalogue read this map, so a workspace can be added after the
      // sessions were created.
      folders.set(encodeProjectKey(folder), folder)
      return encodeProjectKey(folder)
    },
    folderOf: (key: string) => folders.get(key)!,
    /** Writes a transcript as the agent program does; `folder` is where it files the workspace's sessions. */
    writeTranscript(
      key: string,
      sessionId: string,
      entries: (object | string)[],
      options: { folder?: string; userId?: string; minutesAgo?: number } = {},
    ): string {
      // The workspace is looked up only when no `folder` is given; then the key must come from
      // `addWorkspace`.
      const { folder = agentFolderName(folders.get(key)!), userId = '1', minutesAgo = 0 } = options
      const file = join(env.paths.getUserClaudeProjectsDir(userId), folder, `${sessionId}.jsonl`)
      // A string is written as it stands, which lets a test put broken or half-written lines into
      // the file.
      const lines = entries.map((entry) => (typeof entry === 'string' ? entry : JSON.stringify(entry)))
      mkdirSync(dirname(file), { recursive: true })
      // Replaces an earlier transcript of the same session. Even without entries a line break is
      // written, so the file is never empty.
      writeFileSync(file, `${lines.join('\n')}\n`)
      const time = (Date.now() - minutesAgo * MINUTE_MS) / 1000
      // Has to follow the writing, which would set the time to now again. `utimesSync` takes
      // seconds, hence the division by 1000.
      utimesSync(file, time, time)
      return file
    },
    end: () => env.end(),
  }
}

export type TestSessions = ReturnType<typeof createTestSessions>
