import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { type CatalogueNeeds, createCatalogue } from './index.ts'
import { encodeProjectKey } from './projectKey.ts'
import { userIdText } from './workspace.ts'

/** A catalogue on a temporary workspace root, with neighbours that keep sessions as plain files. */
export function createTestCatalogue() {
  const env = createTestEnvironment()
  const sent: { userId: number; message: { type?: string; changeType?: string } }[] = []
  const roomsDeleted: object[] = []
  const held = { now: 0, ever: 0 }
  const transcriptsOf = (key: string, userId: string | null) =>
    join(env.paths.getUserClaudeProjectsDir(userId ?? undefined), key)
  const sessionsIn = (key: string, userId: string | null) => {
    try {
      return readdirSync(transcriptsOf(key, userId)).filter((name) => name.endsWith('.jsonl'))
    } catch {
      return []
    }
  }

  const needs: CatalogueNeeds = {
    sessions: {
      getProjectDirCandidates: (key, userId) => [
        transcriptsOf(key, userId),
        transcriptsOf(`-${key}`, userId),
      ],
      getScopedClaudeProjectsDir: (userId) => env.paths.getUserClaudeProjectsDir(userId ?? undefined),
      async getSessionsSummary(key, _limit, _offset, userId) {
        const sessions = sessionsIn(key, userId).map((name) => ({ id: basename(name, '.jsonl') }))
        return { sessions, hasMore: false, total: sessions.length, isLightweight: true, hasArchived: false }
      },
      getSessions: async (key, _limit, _offset, userId) => ({ total: sessionsIn(key, userId).length }),
      listAllSessionJsonlFiles: async () => [],
      getSessionTranscriptFiles: async (key, sessionId, userId) =>
        sessionsIn(key, userId)
          .filter((name) => name === `${sessionId}.jsonl`)
          .map((name) => join(transcriptsOf(key, userId), name)),
      getWorkspaceTranscriptFiles: async (key, userId) =>
        sessionsIn(key, userId).map((name) => join(transcriptsOf(key, userId), name)),
      parseJsonlSessions: async (file) => [{ id: basename(file, '.jsonl') }],
      removeSessionMetadata: async () => true,
      clearProjectDirectoryCache() {},
      extractProjectDirectory: async (key) => {
        throw new Error(`No folder for ${key}`)
      },
      loadSessionMetadata: async () => ({}),
      getSessionRunChangeSummaries: async () => [],
      markSessionRunChangeSummaryUndone: async () => null,
      markSessionRunChangeSummaryUndoReverted: async () => null,
      async publishProjectSnapshots({ userIds, getProjects, send, extra }) {
        for (const userId of userIds) {
          send(userId, { ...extra, type: 'projects_updated', projects: await getProjects(userId) })
        }
      },
    },
    rooms: {
      isSessionRoomEnabled: () => true,
      abortSessionRoom() {
        held.now++
        held.ever++
        return () => held.now--
      },
      sessionRoomStore: {
        deleteSession: ({ scope }) => ({ ok: roomsDeleted.push(scope) > 0 }),
        deleteWorkspace: ({ scope }) => ({ ok: roomsDeleted.push(scope) > 0 }),
      },
    },
    playbooks: {
      planWorkspaceLifecycle: async ({ action }) => ({ id: `plan-${action}` }),
      executeWorkspaceLifecycle: ({ purge }) => purge(),
    },
    sockets: {
      connectedClients: [{ user: { userId: 1 } }, { user: { userId: 1 } }, { user: null }],
      broadcastToUser: (userId, message) => sent.push({ userId, message }),
    },
    git: { getDefaultGitAuthor: () => ({ name: 'Kavro User', email: 'user@localhost' }) },
    assistant: {
      resolveMivoImplementationDir() {
        throw new Error('Mivo implementation resources unavailable')
      },
    },
    intents: {
      buildRuntimeHint: (_key, { at, ...hint }) => ({
        availableNextRun: true,
        ...hint,
        ...(at && { updatedAt: new Date(at).toISOString() }),
      }),
      fileEvidence: ({ matchedFiles, matchedExtensions }) => ({ matchedFiles, matchedExtensions }),
    },
    routines: { listRoutines: async () => ({ tasks: [] }) },
    settings: { loadGlobalSettings: async () => ({}) },
    memory: {
      getMemoryGovernanceDbPath: () => join(env.paths.getSorvaneDir(), 'memory-governance.db'),
      listSuppressions: () => [],
    },
    progress: {
      taskExecutionStore: { deleteProject() {} },
      progressEventStore: { deleteProject() {} },
    },
    snapshots: { warmSnapshotRepo: async () => {} },
    files: { clearProjectFileCache() {}, reconcileFilesAfterRestore() {} },
    deliveries: {
      undoRunWithDeliveries: async () => ({}),
      aggregateProjectDeliverables: async () => {
        throw new Error('not used')
      },
    },
  }

  return {
    env,
    root: env.root,
    needs,
    sent,
    roomsDeleted,
    held,
    catalogue: createCatalogue(env, needs),
    keyOf: (folder: string) => encodeProjectKey(join(env.root, folder)),
    /** Writes files below the root; a path that ends in "/" makes an empty folder. */
    write(...paths: string[]) {
      for (const path of paths) {
        const target = join(env.root, path)
        mkdirSync(path.endsWith('/') ? target : dirname(target), { recursive: true })
        if (!path.endsWith('/')) writeFileSync(target, path)
      }
    },
    addSession(folder: string, sessionId: string, userId?: string) {
      const transcripts = transcriptsOf(encodeProjectKey(join(env.root, folder)), userIdText(userId))
      mkdirSync(transcripts, { recursive: true })
      writeFileSync(join(transcripts, `${sessionId}.jsonl`), '{}\n')
      return join(transcripts, `${sessionId}.jsonl`)
    },
    filesOf: async (folder: string) => (await readdir(join(env.root, folder))).sort(),
    end: () => env.end(),
  }
}

export type TestCatalogue = ReturnType<typeof createTestCatalogue>
