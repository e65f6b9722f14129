/*
 * Looks up registered files and their versions, and turns rows into the shapes that the rest of
 * the store works with. Each method asks isOn before it prepares a statement, so the tables aren't
 * touched while the ledger is off. Lookups by path normalise it first, because registration stores
 * paths in that form. The methods keep no state and write nothing; the writing side calls some of
 * them to decide whether contents are already known.
 */
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { clampLimit } from '../../datasets/valueText.ts'
import { distinct, textOrNull } from '../../ledger/facts/normalise.ts'
import {
  type FileObject,
  type FileVersion,
  type FileVersionRow,
  SELECT_OBJECT,
  SELECT_VERSION,
  toFileVersion,
} from './fileRecords.ts'
import type { FilesDatabase } from './filesDatabase.ts'

/**
 * Both members may come straight from a caller: the path is normalised by whoever uses the place,
 * and a workspace that yields no text finds nothing.
 */
export interface FilePlace {
  workspaceId: string | null | undefined
  path: unknown
}

/**
 * Bounds the "?" marks in one IN list. Paths beyond it are dropped without an error, so a path
 * that is absent from the answer isn't proof that no file is registered there.
 */
const MAX_PATHS = 200
const MAX_FILE_SUMMARY_IDS = 50

/**
 * Three values give "?, ?, ?". Only their number enters the SQL text; the values themselves are
 * bound separately.
 */
const placeholders = (values: readonly unknown[]) => values.map(() => '?').join(', ')
const limitOf = (asked: number | undefined, usual: number, most: number) =>
  clampLimit(asked, { usual, most, zeroIsUsual: true })

export type FileReads = ReturnType<typeof createFileReads>

/** Nothing is found while the ledger is off. */
export function createFileReads({ isOn, prepare }: FilesDatabase) {
  function readPaths(paths: unknown): string[] {
    return distinct(paths, normalizeFilePath).slice(0, MAX_PATHS)
  }

  return {
    findFileByPath(place: FilePlace): FileObject | null {
      const workspaceId = textOrNull(place.workspaceId)
      const path = normalizeFilePath(place.path)
      // A path that can't be normalised finds nothing here, whereas registering one throws.
      if (!isOn() || !workspaceId || !path) return null
      return (
        prepare<FileObject>(`${SELECT_OBJECT} WHERE workspace_id = ? AND path = ?`).get(workspaceId, path) ??
        null
      )
    },

    /** By the paths in their normal form; only those of registered files, and at most 200. */
    findFilesByPaths(places: {
      workspaceId: string | null | undefined
      paths: string | readonly string[]
    }): Map<string, FileObject> {
      const workspaceId = textOrNull(places.workspaceId)
      const paths = readPaths(places.paths)
      if (!isOn() || !workspaceId || paths.length === 0) return new Map()
      const files = prepare<FileObject>(
        `${SELECT_OBJECT} WHERE workspace_id = ? AND path IN (${placeholders(paths)})`,
      ).all(workspaceId, ...paths)
      return new Map(files.map((file) => [file.path, file]))
    },

    /** The file that last had one of its versions at a path, whatever it is called now. */
    findFilesByHistoricalPaths(places: {
      workspaceId: string | null | undefined
      paths: string | readonly string[]
    }): Map<string, FileObject> {
      const workspaceId = textOrNull(places.workspaceId)
      const paths = readPaths(places.paths)
      if (!isOn() || !workspaceId || paths.length === 0) return new Map()
      // The file's columns show it as it is now, while formerPath is where the version lay. If X
      // had a version at "a.md", moved to "b.md", and Y was then registered at "a.md", the rows
      // come as X, Y and the map keeps Y. One file can stand under several paths. A move alone
      // adds no version, so the new path isn't found here because of it.
      const files = prepare<FileObject & { formerPath: string }>(
        `SELECT file.*, earlier.path AS formerPath FROM file_versions AS earlier
         JOIN (${SELECT_OBJECT} WHERE workspace_id = ?) AS file ON file.id = earlier.file_id
         WHERE earlier.path IN (${placeholders(paths)}) ORDER BY earlier.created_at, earlier.id`,
      ).all(workspaceId, ...paths)
      // The latest comes last, and stays.
      return new Map(files.map(({ formerPath, ...file }) => [formerPath, file]))
    },

    /** The most recently changed first. */
    listFileObjects({
      workspaceId,
      limit,
    }: {
      workspaceId: string
      limit?: number | undefined
    }): FileObject[] {
      if (!isOn()) return []
      // The times are ISO texts in UTC, so their text order is their order in time; rowid settles
      // ties. Registering the same contents again doesn't by itself move a present file up.
      return prepare<FileObject>(
        `${SELECT_OBJECT} WHERE workspace_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT ?`,
      ).all(workspaceId, limitOf(limit, 100, 1000))
    },

    /** Every one of a workspace, for whoever compares them with the disk. */
    listAllFiles: (workspaceId: string): FileObject[] =>
      isOn() ? prepare<FileObject>(`${SELECT_OBJECT} WHERE workspace_id = ?`).all(workspaceId) : [],

    // The hash is compared as given, so it must already be trimmed and in lower case, as
    // registration stores it. A missing file keeps its current hash, hence the condition on
    // presence.
    findPresentFilesByHash: (workspaceId: string, contentHash: string): FileObject[] =>
      isOn()
        ? prepare<FileObject>(
            `${SELECT_OBJECT} WHERE current_hash = ? AND workspace_id = ? AND presence = 'present'`,
          ).all(contentHash, workspaceId)
        : [],

    /** What lies in a folder, at any depth, by path. */
    listFilesUnderPrefix({
      workspaceId,
      prefix,
      limit,
    }: {
      workspaceId: string
      prefix: string
      limit?: number | undefined
    }): FileObject[] {
      const folder = normalizeFilePath(prefix)
      // A prefix that normalises to nothing gives an empty list, not the whole workspace.
      if (!isOn() || !folder) return []
      // "0" follows "/", so that these are all the texts that begin with the folder and a "/".
      return prepare<FileObject>(
        `${SELECT_OBJECT} WHERE workspace_id = ? AND path > ? AND path < ? ORDER BY path LIMIT ?`,
      ).all(workspaceId, `${folder}/`, `${folder}0`, limitOf(limit, 50_000, 100_000))
    },

    getFileObject(id: string | null | undefined): FileObject | null {
      if (!isOn()) return null
      // A null id needs no check of its own, since "id = NULL" matches no row in SQL.
      return prepare<FileObject>(`${SELECT_OBJECT} WHERE id = ?`).get(textOrNull(id)) ?? null
    },

    /** By id, for at most 50 of them. */
    getFileObjects(ids: readonly string[]): Map<string, FileObject> {
      const known = distinct(ids, textOrNull).slice(0, MAX_FILE_SUMMARY_IDS)
      if (!isOn() || known.length === 0) return new Map()
      const files = prepare<FileObject>(`${SELECT_OBJECT} WHERE id IN (${placeholders(known)})`).all(...known)
      // Ids without a file, like those beyond the cap, are left out of the map.
      return new Map(files.map((file) => [file.id, file]))
    },

    /** The newest first. */
    listFileVersions(fileId: string, { limit }: { limit?: number | undefined } = {}): FileVersion[] {
      if (!isOn()) return []
      return prepare<FileVersionRow>(`${SELECT_VERSION} WHERE file_id = ? ORDER BY version DESC LIMIT ?`)
        .all(fileId, limitOf(limit, 20, 200))
        .map(toFileVersion)
    },

    getFileVersion(fileId: string, version: unknown): FileVersion | null {
      // Versions count from 1. A text such as "2" isn't converted but finds nothing, and so does
      // 1.5.
      if (!isOn() || !Number.isSafeInteger(version) || Number(version) < 1) return null
      const row = prepare<FileVersionRow>(`${SELECT_VERSION} WHERE file_id = ? AND version = ?`).get(
        fileId,
        version,
      )
      return row ? toFileVersion(row) : null
    },

    /** The latest version with these contents. */
    findVersionByHash(fileId: string, contentHash: string): FileVersion | null {
      if (!isOn()) return null
      // Contents that went from A to B and back to A can stand as versions 1 and 3; this picks 3.
      // The hash is brought to its stored form first.
      const row = prepare<FileVersionRow>(
        `${SELECT_VERSION} WHERE file_id = ? AND content_hash = ? ORDER BY version DESC LIMIT 1`,
      ).get(fileId, contentHash.trim().toLowerCase())
      return row ? toFileVersion(row) : null
    },

    /** Those whose bytes aren't kept yet, of at most the given size, the newest first. */
    listUnstoredVersions({
      workspaceId,
      maxBytes,
      limit,
    }: {
      workspaceId: string
      maxBytes: number
      limit: number
    }): Pick<FileVersion, 'fileId' | 'version'>[] {
      if (!isOn()) return []
      // Only the file knows its workspace, hence the join. Ordering goes by the row id, because
      // version numbers count within one file and can't be compared across files. The size is
      // checked before the limit applies, so large versions don't use up places. A version leaves
      // this list once it is marked as stored; until then the next call can return it again. Files
      // that are missing are included.
      return prepare<Pick<FileVersion, 'fileId' | 'version'>>(
        `SELECT held.file_id AS fileId, held.version
         FROM file_versions AS held JOIN file_objects AS file ON file.id = held.file_id
         WHERE held.stored = 0 AND file.workspace_id = ? AND held.size_bytes <= ?
         ORDER BY held.id DESC LIMIT ?`,
      ).all(workspaceId, maxBytes, limit)
    },
  }
}
