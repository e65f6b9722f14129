import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { CompanionStore, NoteRow } from '../store/index.ts'

const LISTED_AT_ONCE = 50

export interface Note {
  id: string
  text: string
  createdAt: string
}

export type Notes = ReturnType<typeof createNotes>

/** What somebody wanted to be told of once they are back at the workbench. */
export function createNotes({ prepare }: Pick<CompanionStore, 'prepare'>) {
  return {
    /** One for each thing said; false when it is there already. */
    add: (note: { inboundId: string; ownerUserId: string; text: string; at: string }): boolean =>
      insertRow<NoteRow>(
        prepare,
        'tp_notes',
        { inbound_id: note.inboundId, owner_user_id: note.ownerUserId, text: note.text, created_at: note.at },
        'INSERT OR IGNORE',
      ),

    listPending: (ownerUserId: string): Note[] =>
      prepare<Note>(
        `SELECT inbound_id AS id, text, created_at AS createdAt FROM tp_notes
         WHERE owner_user_id = ? AND delivered_at IS NULL ORDER BY created_at, inbound_id LIMIT ?`,
      ).all(ownerUserId, LISTED_AT_ONCE),

    /** Only when they have arrived: an answer may get lost. */
    markDelivered: (notes: readonly Note[], at: string): void =>
      void prepare(
        `UPDATE tp_notes SET delivered_at = ?
         WHERE inbound_id IN (SELECT value FROM json_each(?)) AND delivered_at IS NULL`,
      ).run(at, JSON.stringify(notes.map(({ id }) => id))),
  }
}
