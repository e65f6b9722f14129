/*
 * Sets up the progress subsystem for tests, with a test environment and neighbours that record
 * calls instead of acting on them. The sample request and turn are defaults that tests pass on or
 * override. Sessions, restarts and direct database access all share one environment and one set of
 * neighbours, so what one instance stored or reported can be checked through another.
 */
import { join } from 'node:path'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { createProgress, type ProgressNeeds } from './index.ts'
import type { ProgressSessionOptions } from './sessions/progressSession.ts'
import type { DecisionRequest } from './state/progressEvent.ts'

export const PERMISSION: DecisionRequest = {
  protocol: 'permission_request',
  schemaVersion: 1,
  toolName: 'Write',
  input: { type: 'permission_request', toolName: 'Write', action: 'write', target: 'a.txt' },
}

export const TURN: ProgressSessionOptions = {
  conversationId: 'talk',
  runId: 'run-1',
  userId: 1,
  projectName: 'sales',
  capabilities: { taskProgress: true, decisionProjection: true },
}

/** Neighbours that write down what they are told. */
export function createTestNeighbours() {
  const nudges: string[] = []
  const audits: Record<string, unknown>[] = []
  // The neighbours read this object at each call, so a test can change reach or origin while a
  // session is open.
  const user = { reach: 'none' as string | null, origin: null as string | null }
  const needs = asNeighbours<ProgressNeeds>({
    permissions: { auditPermissionEvent: async (fields) => void audits.push(fields) },
    companion: {
      nudgeTouchpoints: (kind, key) => void nudges.push(`${kind} ${key}`),
      reachOf: () => user.reach,
    },
    sessions: { getSessionMetadata: async () => ({ origin: { kind: user.origin } }) },
  })
  return { needs, nudges, audits, user }
}

export function createTestProgress({ now = Date.now }: { now?: () => number } = {}) {
  const env = createTestEnvironment()
  const neighbours = createTestNeighbours()
  const progress = createProgress(env, neighbours.needs, { now })
  // Opened when asked for, so a test that never looks inside doesn't open the file here.
  const database = () => env.databases.open(join(env.paths.getSorvaneDir(), 'progress.db'))
  return {
    ...neighbours,
    env,
    progress,
    database,
    open: (options: Partial<ProgressSessionOptions> = {}) =>
      progress.openProgressSession({ ...TURN, ...options }),
    /** A second server process on the same files, as far as this subsystem can tell. */
    restart: () => createProgress(env, neighbours.needs, { now }),
    /** Lets every write of an event fail until the function that it answers is called. */
    breakWrites() {
      // The trigger is part of the database file, so it also stops writes after a restart() until
      // it is dropped. The progress_events table must exist by then. ABORT undoes the failing
      // insert and reports 'disk full' as its error.
      database().exec(
        `CREATE TRIGGER broken BEFORE INSERT ON progress_events BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
      )
      return () => void database().exec('DROP TRIGGER broken')
    },
    end: env.end,
  }
}
