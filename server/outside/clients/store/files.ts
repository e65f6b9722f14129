/*
 * Keeps the records of clients' files in client_files; a record holds a path, not the content.
 * Listing and fetching are bound to one user in one workspace and turn their rows into ClientFile
 * through fileOf, while deletion goes by the file id alone.
 */
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import type { ClientPlace } from './tasks.ts'
import { toSeconds } from './times.ts'

export interface ClientFile {
  fileId: string
  filename: string
  /** Relative to the workspace, which may move. */
  storagePath: string
  size: number
  mimeType: string | null
  purpose: string | null
  /** In seconds. */
  createdAt: number
}

interface Row {
  file_id: string
  filename: string
  storage_path: string
  size: number
  mime_type: string | null
  purpose: string | null
  created_at: string | null
}

export type ClientFiles = ReturnType<typeof createClientFiles>

export function createClientFiles(prepare: Prepare) {
  return {
    // The named parameters are filled from the properties of the same names, so renaming a field
    // in ClientPlace or ClientFile breaks the statement.
    createClientFile(file: ClientPlace & Omit<ClientFile, 'createdAt'>): void {
      prepare(
        `INSERT INTO client_files
           (file_id, workspace_id, user_id, filename, storage_path, size, mime_type, purpose)
         VALUES (@fileId, @workspaceId, @userId, @filename, @storagePath, @size, @mimeType, @purpose)`,
      ).run(file)
    },

    listClientFiles: ({ workspaceId, userId }: ClientPlace): ClientFile[] =>
      prepare<Row>('SELECT * FROM client_files WHERE workspace_id = ? AND user_id = ? ORDER BY id DESC')
        .all(workspaceId, userId)
        .map(fileOf),

    // Another user's file gives null just as an unknown id does, so a caller can't tell the two
    // apart.
    getClientFile(fileId: string, { workspaceId, userId }: ClientPlace): ClientFile | null {
      const row = prepare<Row>(
        'SELECT * FROM client_files WHERE file_id = ? AND workspace_id = ? AND user_id = ?',
      ).get(fileId, workspaceId, userId)
      return row ? fileOf(row) : null
    },

    deleteClientFile: (fileId: string): void =>
      void prepare('DELETE FROM client_files WHERE file_id = ?').run(fileId),
  }
}

/**
 * A created_at that is null or can't be read becomes 0, not null.
 */
const fileOf = (row: Row): ClientFile => ({
  fileId: row.file_id,
  filename: row.filename,
  storagePath: row.storage_path,
  size: row.size,
  mimeType: row.mime_type,
  purpose: row.purpose,
  createdAt: toSeconds(row.created_at),
})
