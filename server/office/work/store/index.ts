import { closeSync, existsSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { createComplaints } from '../../../base/complaints.ts'
import type { Database } from '../../../base/data/databases.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Clock } from '../../routines/index.ts'
import { type Attempts, createAttempts } from './attempts.ts'
import { createWorkChanges, type StoreParts } from './changes.ts'
import { createEpochs, type Epochs } from './epochs.ts'
import { createHandoffDrafts, type HandoffDrafts } from './handoffDrafts.ts'
import { createWorkLookups, type WorkLookups } from './lookups.ts'
import { createSchema } from './migrations.ts'
import { createPhases, type Phases } from './phases.ts'
import { createRemovedWorkspaces, type RemovedWorkspaces } from './removedWorkspaces.ts'
import { createReports, type Reports } from './reports.ts'
import { createRevisions, type Revisions } from './revisions.ts'
import { createRouting, type Routing } from './routing.ts'
import { assertNotNewer } from './schema.ts'
import { createSupplements, type Supplements } from './supplements.ts'
import { createWaiting, type Waiting } from './waiting.ts'

export type { QueuedAttempt } from './changes.ts'
export type * from './records.ts'
export type { RevisionEffect } from './revisions.ts'
export type { Parked } from './waiting.ts'

export interface WorkStoreNeeds {
  companion: {
    /** Tells that an item may have changed. Never fails and never waits. */
    nudgeTouchpoints(kind: 'work', key: string): void
  }
}

/**
 * The delegated works of this installation: what was agreed, who does it, how far it is and where its result goes.
 * What a run did stands in the run database of its workspace, and what it delivered with the deliveries.
 *
 * Each operation is one transaction, refused by a `WorkError` or carried out as a whole. Nothing in here waits, so
 * whatever takes time is done before.
 */
export interface WorkStore
  extends Phases,
    Attempts,
    Revisions,
    Waiting,
    Supplements,
    Reports,
    WorkLookups,
    HandoffDrafts,
    RemovedWorkspaces,
    Epochs,
    Routing {}

const FILE_NAME = 'continuous-work.db'

export function createWorkStore(
  env: Environment,
  needs: WorkStoreNeeds,
  clock: Pick<Clock, 'now'>,
): WorkStore {
  const database = createDatabaseOpener(env)
  const parts: StoreParts = {
    prepare: prepareOnce(database),
    now: () => new Date(clock.now()).toISOString(),
    nudge: (workId) => needs.companion.nudgeTouchpoints('work', workId),
    // Whoever reads first and writes then must not find the file taken in between.
    inTransaction: (work) => database().transaction(work).immediate(),
  }
  const changes = createWorkChanges(parts)
  return {
    ...createPhases(parts, changes),
    ...createAttempts(parts, changes),
    ...createRevisions(parts, changes),
    ...createWaiting(parts, changes),
    ...createSupplements(parts, changes),
    ...createReports(parts, changes),
    ...createWorkLookups(parts),
    ...createHandoffDrafts(parts),
    ...createRemovedWorkspaces(parts),
    ...createEpochs(parts),
    ...createRouting(parts),
  }
}

/** A file that can't be used costs the delegated works, and nothing else. */
function createDatabaseOpener({ databases, paths, log }: Environment): () => Database {
  const complaints = createComplaints()
  let present: Database | null = null
  return () => {
    const file = join(paths.getSorvaneDir(), FILE_NAME)
    try {
      // Opening alone already writes into a file.
      if (!present?.open) assertNotNewer(readVersion(file))
      present = databases.open(file, createSchema)
      complaints.settle(file)
      return present
    } catch (error) {
      if (error instanceof WorkError || codeOf(error)?.match(/^SQLITE_(?:BUSY|LOCKED)/)) throw error
      if (complaints.isNew(file, error)) {
        log.error('[ContinuousWork] The works cannot be read:', file, messageOf(error))
      }
      throw new WorkError(
        'WORK_TARGET_UNAVAILABLE',
        '委托工作的记录现在打不开，没有改动它。其他功能不受影响。',
        {},
        { cause: error },
      )
    }
  }
}

/** From the head of an SQLite file; 0 for a new one, and for anything else. */
function readVersion(file: string): number {
  if (!existsSync(file)) return 0
  const head = Buffer.alloc(64)
  const descriptor = openSync(file, 'r')
  try {
    readSync(descriptor, head, 0, head.length, 0)
  } finally {
    closeSync(descriptor)
  }
  return head.toString('latin1', 0, 15) === 'SQLite format 3' ? head.readUInt32BE(60) : 0
}
