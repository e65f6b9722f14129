import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createComplaints } from '../../../base/complaints.ts'
import type { Database } from '../../../base/data/databases.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { createOccurrences, type Occurrences } from './occurrences.ts'
import { createOutbox, type Outbox } from './outbox.ts'
import { createRequests, type Requests } from './requests.ts'
import { createRevisions, type Revisions } from './revisions.ts'
import { createDeliverySchema } from './schema.ts'
import { createUndoOperations, type UndoOperations } from './undoOperations.ts'
import type { WorkspaceDatabase } from './workspaceDatabase.ts'

const DELIVERY_DB_FILENAME = 'deliveries.sqlite'
/** The code of every failure that comes from a file which can't be read any more. */
export const DELIVERIES_DAMAGED = 'DELIVERIES_DAMAGED'

/** The deliveries of one workspace. Everything in it is synchronous: what one call decides nobody comes between. */
export interface DeliveryStore
  extends Requests,
    Revisions,
    Occurrences,
    Outbox,
    UndoOperations,
    Pick<WorkspaceDatabase, 'projectName' | 'transact' | 'read'> {}

export interface DeliveryStores {
  /** For whoever writes: makes the file of a workspace that has none. */
  of(projectName: string): DeliveryStore
  /** For whoever only looks: null in a workspace without deliveries, and nothing is made. */
  existing(projectName: string): DeliveryStore | null
  /**
   * Lets the contents of a workspace be sealed and published one after the other: each sees what the one before has
   * left, so that newer contents are never taken for outdated ones, and the budget is never spent twice.
   */
  inTurn<T>(projectName: string, work: () => Promise<T>): Promise<T>
  /** The keys of all workspaces that have deliveries. */
  listProjectsWithDeliveries(): string[]
  remove(projectName: string): Promise<void>
}

export function createDeliveryStores({ paths, databases, stateFiles, log }: Environment): DeliveryStores {
  const stores = new Map<string, DeliveryStore>()
  const complaints = createComplaints()
  const pathOf = (projectName: string) => join(paths.getProjectStateDir(projectName), DELIVERY_DB_FILENAME)

  function open(path: string): Database {
    try {
      return databases.open(path, createDeliverySchema)
    } catch (cause) {
      if (!/^SQLITE_(NOTADB|CORRUPT)/.test(codeOf(cause) ?? '')) throw cause
      const message = '这个工作空间的交付记录已损坏，文件已原样保留，请联系管理员恢复'
      throw new AppError(DELIVERIES_DAMAGED, message, { statusCode: 503, cause })
    }
  }

  function of(projectName: string): DeliveryStore {
    if (!projectName) throw new Error('projectName is required for delivery store')
    let store = stores.get(projectName)
    if (!store) {
      const path = pathOf(projectName)
      store = createStore({
        projectName,
        prepare: prepareOnce(() => open(path)),
        transact: (work) => open(path).transaction(work).immediate(),
        read: (work) => open(path).transaction(work)(),
      })
      stores.set(projectName, store)
    }
    return store
  }

  /** The folder's name can't be turned back into the key, which every row of the file knows. */
  function keyIn(path: string): string | [] {
    try {
      const tables = ['deliveries', 'delivery_requests', 'delivery_undo_ops']
      const ofAny = tables.map((table) => `(SELECT workspace_id FROM ${table} LIMIT 1)`).join(', ')
      const key = open(path).prepare<[], string | null>(`SELECT coalesce(${ofAny})`).pluck().get()
      complaints.settle(path)
      return key ?? []
    } catch (error) {
      if (complaints.isNew(path, error)) {
        log.warn('[Delivery] a delivery database could not be opened', { path, error: messageOf(error) })
      }
      return []
    }
  }

  return {
    of,
    existing: (projectName) => (projectName && existsSync(pathOf(projectName)) ? of(projectName) : null),

    inTurn: (projectName, work) => stateFiles.inTurn(pathOf(projectName), work),

    listProjectsWithDeliveries() {
      const folder = paths.getSystemProjectsDir()
      if (!existsSync(folder)) return []
      const files = readdirSync(folder).map((name) => join(folder, name, DELIVERY_DB_FILENAME))
      return files.filter((path) => existsSync(path)).flatMap(keyIn)
    },

    remove: (projectName) =>
      stateFiles.inTurn(pathOf(projectName), async () => {
        const path = pathOf(projectName)
        databases.close(path)
        for (const end of ['', '-wal', '-shm', '-journal']) await rm(path + end, { force: true })
      }),
  }
}

function createStore(database: WorkspaceDatabase): DeliveryStore {
  const requests = createRequests(database)
  const occurrences = createOccurrences(database)
  const outbox = createOutbox(database, occurrences)
  const undoOperations = createUndoOperations(database)
  const parts = { ...requests, ...occurrences, ...outbox, ...undoOperations }
  const { projectName, transact, read } = database
  return { ...parts, ...createRevisions(database, parts), projectName, transact, read }
}
