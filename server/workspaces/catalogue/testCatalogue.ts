/*
 * Builds a catalogue for tests over a temporary environment: sessions, place and git are the real
 * ones, the other needs are small fakes that answer at once. Catalogue and sessions need each
 * other, so the sessions get theirs through a getter. What comes back shares `needs` with the
 * catalogue, and tests replace members of it to hold up a step or to listen in. Call `end` after
 * each test to end the environment.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { buildRuntimeHint, fileEvidence } from '../../agent/intents/runtimeHints.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { GlobalSettings } from '../../host/settings/globalSettings.ts'
import { createGit, type GitNeeds } from '../git/index.ts'
import { createPlace } from '../place/index.ts'
import { createSessions, type Sessions } from '../sessions/index.ts'
import { createNeighbours, turnOf } from '../sessions/testSessions.ts'
import { type CatalogueNeeds, createCatalogue } from './index.ts'
import { encodeProjectKey } from './projectKey.ts'

/** A catalogue on a temporary workspace root, with real sessions. */
export function createTestCatalogue() {
  const env = createTestEnvironment()
  // Every broadcast lands here in order, until a test puts its own `broadcastToUser` into `needs`.
  const sent: { userId: number | string; message: { type?: string; changeType?: string } }[] = []
  const { neighbours, roomsDeleted, held } = createNeighbours()
  const sessions = createSessions(env, {
    ...neighbours,
    // Has to be a getter: `catalogue` is a `const` further down, and reading it here at once would
    // throw a ReferenceError.
    get catalogue() {
      return catalogue
    },
  })

  const needs: CatalogueNeeds & { sessions: Sessions } = {
    sessions,
    place: createPlace(env),
    runs: { clearRuns: async () => {}, listActiveConversations: () => [], untilAtRest: async () => {} },
    playbooks: {
      planWorkspaceLifecycle: async ({ action }) => ({ id: `plan-${action}` }),
      // Purges straight away and hands back what `purge` returns, so a deletion takes place
      // without a separate lifecycle step.
      executeWorkspaceLifecycle: ({ purge }) => purge(),
    },
    sockets: {
      connectedClients: [{ user: { userId: 1 } }, { user: { userId: 1 } }],
      broadcastToUser: (userId, message) => void sent.push({ userId, message: message as object }),
    },
    git: createGit(env, {} as GitNeeds),
    assistant: {
      // Throws, so whatever prepares the assistant's workspace has to cope without these
      // resources.
      resolveMivoImplementationDir() {
        throw new Error('Mivo implementation resources unavailable')
      },
    },
    intents: { buildRuntimeHint, fileEvidence },
    routines: {
      listRoutines: async () => ({ tasks: [] }),
      registerTaskWorkspace: async () => {},
      removeTaskWorkspace: async () => {},
    },
    settings: { loadGlobalSettings: async () => ({ agent: {} }) as GlobalSettings },
    memory: {
      getMemoryGovernanceDbPath: () => join(env.paths.getSorvaneDir(), 'memory-governance.db'),
      listSuppressions: () => [],
    },
    progress: {
      taskExecutionStore: { deleteProject: () => [] },
      progressEventStore: { deleteProject() {} },
    },
    snapshots: {
      warmSnapshotRepo: async () => ({ workspacePath: '', repoDir: '' }),
      forgetProtectionPoints: (_projectName, _folder, removeFolder) => removeFolder(),
      whileAtRest: (_projectName, _folder, work) => work(),
    },
  }
  const catalogue = createCatalogue(env, needs)

  return {
    env,
    root: env.root,
    needs,
    sent,
    roomsDeleted,
    held,
    catalogue,
    // The key is made from the absolute path, so it only fits the root of this one environment.
    keyOf: (folder: string) => encodeProjectKey(join(env.root, folder)),
    /** Writes files below the root; a path that ends in "/" makes an empty folder. */
    write(...paths: string[]) {
      for (const path of paths) {
        const target = join(env.root, path)
        mkdirSync(path.endsWith('/') ? target : dirname(target), { recursive: true })
        // The content is the path itself: `sales/a.txt` holds the text "sales/a.txt", so files
        // differ and none is empty.
        if (!path.endsWith('/')) writeFileSync(target, path)
      }
    },
    /** A transcript that a workspace has from an earlier release, in a folder named by its key. */
    addSession(folder: string, sessionId: string, userId?: string) {
      const key = encodeProjectKey(join(env.root, folder))
      const transcripts = join(env.paths.getUserClaudeProjectsDir(userId), key)
      // One JSON object to a line, each with its own newline, hence the join with nothing between.
      const lines = turnOf(sessionId, 'words').map((entry) => `${JSON.stringify(entry)}\n`)
      mkdirSync(transcripts, { recursive: true })
      writeFileSync(join(transcripts, `${sessionId}.jsonl`), lines.join(''))
      return join(transcripts, `${sessionId}.jsonl`)
    },
    // Sorted, since `readdir` promises no order.
    filesOf: async (folder: string) => (await readdir(join(env.root, folder))).sort(),
    end: () => env.end(),
  }
}

export type TestCatalogue = ReturnType<typeof createTestCatalogue>
