/*
 * Records which sources cite which files, and lists those citations for a file. Recording first
 * reduces the input to one version per file, then drops ids without a registered file, and inserts
 * the rest within a single write. The table's uniqueness over file, source kind and source
 * reference makes it harmless to record the same source again.
 */
import { randomUUID } from 'node:crypto'
import { clampLimit } from '../../datasets/valueText.ts'
import { textOrNull } from '../../ledger/facts/normalise.ts'
import type { FileReference, FileReferenceSourceKind } from './fileRecords.ts'
import type { FilesDatabase } from './filesDatabase.ts'

interface FileReferencesInput {
  items: readonly { fileId: string; version?: number | null | undefined }[]
  sourceKind: FileReferenceSourceKind
  sourceRef: string
  runId?: string | null | undefined
  conversationId?: string | null | undefined
  workspaceId?: string | null | undefined
  employeeId?: string | null | undefined
  userId?: string | number | null | undefined
}

const MAX_FILE_REFERENCE_IDS = 100

export type FileReferences = ReturnType<typeof createFileReferences>

/** The trail of what rests on which files. */
export function createFileReferences({ isOn, prepare, write }: FilesDatabase) {
  return {
    /**
     * Answers how many are new, since the same source counts once, and the ids that have a file: a model may have made
     * the others up.
     */
    recordFileReferences(input: FileReferencesInput): { recorded: number; fileIds: string[] } {
      const cited = new Map<string, number | null>()
      for (const { fileId, version } of input.items) {
        // The first mention of a file wins: version 2 followed by version 5 stays 2. Asking has()
        // rather than looking at the value matters, because a first mention without a version is
        // kept as null and mustn't be replaced by a later number.
        if (!cited.has(fileId)) cited.set(fileId, version ?? null)
      }
      // The cap counts distinct ids before their existence is checked, so unknown ids take up
      // places too.
      const items = [...cited].slice(0, MAX_FILE_REFERENCE_IDS)
      if (!isOn() || items.length === 0) return { recorded: 0, fileIds: [] }
      // Shared by all rows of this call, which therefore have the same citedAt.
      const source = {
        sourceKind: input.sourceKind,
        sourceRef: input.sourceRef,
        citedAt: new Date().toISOString(),
        runId: textOrNull(input.runId),
        conversationId: textOrNull(input.conversationId),
        workspaceId: textOrNull(input.workspaceId),
        employeeId: textOrNull(input.employeeId),
        userId: textOrNull(input.userId),
      }
      return write(() => {
        const exists = prepare('SELECT 1 FROM file_objects WHERE id = ?')
        const found = items.filter(([fileId]) => exists.get(fileId) !== undefined)
        // On a conflict the earlier row stays as it is, with its version and time: a source that
        // cited version 2 and now cites 3 remains recorded with 2.
        const insert = prepare(
          `INSERT INTO file_references
             (id, file_id, version, source_kind, source_ref, run_id, conversation_id, workspace_id, employee_id,
              user_id, cited_at)
           VALUES (@id, @fileId, @version, @sourceKind, @sourceRef, @runId, @conversationId, @workspaceId,
             @employeeId, @userId, @citedAt)
           ON CONFLICT (file_id, source_kind, source_ref) DO NOTHING`,
        )
        // A new row counts as 1 change and a conflict as 0. With three existing files of which one
        // was already cited by this source, recorded is 2 while fileIds still names all three.
        const recorded = found.reduce(
          (sum, [fileId, version]) =>
            sum + insert.run({ ...source, fileId, version, id: `fref_${randomUUID()}` }).changes,
          0,
        )
        return { recorded, fileIds: found.map(([fileId]) => fileId) }
      })
    },

    /** The newest first. */
    listFileReferences(fileId: string, { limit }: { limit?: number | undefined } = {}): FileReference[] {
      if (!isOn()) return []
      // Citations recorded together share their time, so rowid decides between them and the later
      // insert comes first.
      return prepare<FileReference>(
        `SELECT id, file_id AS fileId, version, source_kind AS sourceKind, source_ref AS sourceRef,
           run_id AS runId, conversation_id AS conversationId, workspace_id AS workspaceId,
           employee_id AS employeeId, user_id AS userId, cited_at AS citedAt
         FROM file_references WHERE file_id = ? ORDER BY cited_at DESC, rowid DESC LIMIT ?`,
      ).all(fileId, clampLimit(limit, { usual: 20, most: 200, zeroIsUsual: true }))
    },
  }
}
