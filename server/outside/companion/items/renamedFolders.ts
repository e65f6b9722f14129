/*
 * Gives the items of a project's routine runs the ids that go with a new folder name, in a single
 * transaction.
 */
import type { CompanionStore } from '../store/index.ts'

const TABLES = ['tp_items', 'tp_attention', 'tp_promises', 'tp_deliveries']

interface Parts {
  store: CompanionStore
  inBreak<T>(work: () => Promise<T>): Promise<T>
}

/** The runs of routines are known by the name of their folder: without this, devices would have each of them twice. */
export const createFollowFolderName =
  ({ store, inBreak }: Parts) =>
  (projectName: string, name: string): Promise<void> =>
    inBreak(async () =>
      store.inTransaction(() => {
        // Run r1 under the name b becomes routine:b:r1. Rows that already have their new id are
        // left out, so a repeated call changes nothing.
        const renamed = store
          .prepare<{ before: string; now: string }>(`
            SELECT item_id AS before, 'routine:' || @name || ':' || (source_ref ->> '$.runId') AS now FROM tp_items
            WHERE kind = 'routine' AND speaker ->> '$.workspaceId' = @projectName AND item_id <> now
          `)
          .all({ projectName, name })
        for (const table of TABLES) {
          // A row that already sits at the new id gives way where ids are unique, instead of
          // failing the whole transaction.
          const rename = store.prepare(
            `UPDATE OR REPLACE ${table} SET item_id = @now WHERE item_id = @before`,
          )
          for (const item of renamed) rename.run(item)
        }
        if (renamed.length > 0) store.renewLedgerEpoch()
      }),
    )
