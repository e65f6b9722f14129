import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'
import { classifyFileKind } from '../../../base/fileKinds/fileKinds.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { textOrNull } from '../../ledger/facts/normalise.ts'
import { LEDGER_DISABLED, type LedgerDisabled } from '../../ledger/vocabulary.ts'
import {
  hashInvalid,
  originInvalid,
  ownerMismatch,
  pathInvalid,
  sizeInvalid,
  workspaceRequired,
} from './errors.ts'
import type { FilePlace, FileReads } from './fileReads.ts'
import {
  type FileObject,
  type FileOrigin,
  type FileVersion,
  ORIGIN_RANK,
  type ProvenanceInput,
} from './fileRecords.ts'
import type { FilesDatabase } from './filesDatabase.ts'

export interface FileVersionInput extends ProvenanceInput {
  workspaceId: string
  path: string
  contentHash: string
  sizeBytes: number
  mimeType?: string | null | undefined
  origin: FileOrigin
  snapshotRef?: string | null | undefined
  /** The protection point from before the change. */
  formerRef?: string | null | undefined
  ownerOrgId?: string | null | undefined
  /**
   * For bytes that were frozen elsewhere: contents that the file had before are that version, and don't pose as
   * its newest one.
   */
  reuseExistingVersion?: boolean | undefined
}

export interface RegisteredVersion {
  ok: true
  file: FileObject
  /** The one that has the given contents. */
  version: FileVersion
  created: boolean
  versioned: boolean
  unchanged: boolean
}

export type FileWrites = ReturnType<typeof createFileWrites>

/** Histories only grow: a file keeps its id and its versions when it is moved, changed back or deleted. */
export function createFileWrites(
  { isOn, hasRegisteredFiles, prepare, write }: FilesDatabase,
  reads: FileReads,
) {
  const now = () => new Date().toISOString()

  /** Whether it was the other way before. */
  function setPresence(place: FilePlace, presence: FileObject['presence']): boolean {
    if (!isOn()) return false
    const path = normalizeFilePath(place.path)
    const { changes } = prepare(
      `UPDATE file_objects SET presence = @presence, updated_at = @now
       WHERE workspace_id = @workspaceId AND path = @path AND presence <> @presence`,
    ).run({ presence, now: now(), workspaceId: textOrNull(place.workspaceId), path })
    return changes > 0
  }

  function createFile({ workspaceId, path, mimeType, ownerOrgId, origin }: Checked): string {
    const id = `file_${randomUUID()}`
    prepare(
      `INSERT INTO file_objects (id, workspace_id, path, name, kind, mime_type, owner_org_id, origin, created_at, updated_at)
       VALUES (@id, @workspaceId, @path, @name, @kind, @mimeType, @ownerOrgId, @origin, @now, @now)`,
    ).run({
      id,
      workspaceId,
      path,
      mimeType,
      ownerOrgId,
      origin,
      now: now(),
      name: posix.basename(path),
      kind: classifyFileKind(path),
    })
    return id
  }

  function appendVersion(fileId: string, version: number, given: Checked): void {
    prepare(
      `INSERT INTO file_versions
         (file_id, version, content_hash, size_bytes, mime_type, snapshot_ref, origin, run_id, conversation_id,
          employee_id, skill_ref, actor_type, actor_id, created_at, path)
       VALUES
         (@fileId, @version, @contentHash, @sizeBytes, @mimeType, @snapshotRef, @origin, @runId, @conversationId,
          @employeeId, @skillRef, @actorType, @actorId, @now, @path)`,
    ).run({ ...given, fileId, version, now: now() })
    prepare(
      `UPDATE file_objects SET current_version = @version, current_hash = @contentHash,
         mime_type = COALESCE(@mimeType, mime_type) WHERE id = @fileId`,
    ).run({ fileId, version, contentHash: given.contentHash, mimeType: given.mimeType })
  }

  /** What a file was until it changed lies at the protection point from before. */
  function noteFormer({ id, path, currentVersion }: FileObject, ref: string | null): void {
    if (!ref) return
    prepare(
      `UPDATE file_versions SET snapshot_ref = ?, snapshot_path = ?
       WHERE file_id = ? AND version = ? AND COALESCE(snapshot_ref, '') = ''`,
    ).run(ref, path, id, currentVersion)
  }

  /** The same contents came from another side, which may know more about them. */
  function completeVersion(version: FileVersion, given: Checked): void {
    const isStronger = ORIGIN_RANK[given.origin] > ORIGIN_RANK[version.origin]
    const [first, second] = isStronger ? [given, version] : [version, given]
    // Who did it is told by both fields or by none.
    const { actorType, actorId } = first.actorType ? first : second
    prepare(
      `UPDATE file_versions SET snapshot_ref = @snapshotRef, snapshot_path = @snapshotPath, path = @path,
         origin = @origin, run_id = @runId, conversation_id = @conversationId, employee_id = @employeeId,
         skill_ref = @skillRef, actor_type = @actorType, actor_id = @actorId WHERE id = @id`,
    ).run({
      id: version.id,
      // The newer point stays longer, and surely has it.
      snapshotRef: given.snapshotRef ?? version.snapshotRef,
      snapshotPath: given.snapshotRef ? given.path : version.snapshotPath,
      path: version.path ?? given.path,
      origin: first.origin,
      runId: first.runId ?? second.runId,
      conversationId: first.conversationId ?? second.conversationId,
      employeeId: first.employeeId ?? second.employeeId,
      skillRef: first.skillRef ?? second.skillRef,
      actorType,
      actorId,
    })
  }

  /** The version that has the given contents already, if the registration means it. */
  function findSame(file: FileObject, { contentHash, reuseExistingVersion }: Checked): FileVersion | null {
    if (reuseExistingVersion) return reads.findVersionByHash(file.id, contentHash)
    return file.currentHash === contentHash ? reads.getFileVersion(file.id, file.currentVersion) : null
  }

  return {
    noteFormer,

    /** Makes contents known as a version of the file at a path. Refuses what is no such path, hash or size. */
    registerFileVersion(input: FileVersionInput): RegisteredVersion | LedgerDisabled {
      if (!isOn()) return LEDGER_DISABLED
      const given = check(input)
      return write(() => {
        const known = reads.findFileByPath(given)
        if (known?.ownerOrgId && given.ownerOrgId && known.ownerOrgId !== given.ownerOrgId)
          throw ownerMismatch()
        const fileId = known?.id ?? createFile(given)
        const same = known && findSame(known, given)
        const version = same?.version ?? (known?.currentVersion ?? 0) + 1
        if (same) completeVersion(same, given)
        else {
          if (known) noteFormer(known, given.formerRef)
          appendVersion(fileId, version, given)
        }
        if (!same || known?.presence === 'missing' || (given.ownerOrgId && !known?.ownerOrgId)) {
          prepare(
            `UPDATE file_objects SET presence = 'present', updated_at = @now,
               owner_org_id = COALESCE(NULLIF(owner_org_id, ''), @ownerOrgId) WHERE id = @fileId`,
          ).run({ fileId, ownerOrgId: given.ownerOrgId, now: now() })
        }
        return {
          ok: true as const,
          file: reads.getFileObject(fileId)!,
          version: reads.getFileVersion(fileId, version)!,
          created: !known,
          versioned: !same,
          unchanged: !!same,
        }
      })
    },

    markFileMissing(place: FilePlace, formerRef: string | null = null): boolean {
      const isNew = setPresence(place, 'missing')
      const file = isNew && reads.findFileByPath(place)
      if (file) noteFormer(file, formerRef)
      return isNew
    },
    markFilePresent: (place: FilePlace) => setPresence(place, 'present'),

    /** Only the name changes. Nothing is merged: where another file is registered, both stay, and it answers false. */
    moveFileObject(move: { workspaceId: string; fromPath: string; toPath: string }): boolean {
      const { workspaceId } = move
      const path = normalizeFilePath(move.toPath)
      if (!isOn() || !path) return false
      return write(() => {
        const file = reads.findFileByPath({ workspaceId, path: move.fromPath })
        if (!file || reads.findFileByPath({ workspaceId, path })) return false
        prepare(
          'UPDATE file_objects SET path = @path, name = @name, kind = @kind, updated_at = @now WHERE id = @id',
        ).run({
          id: file.id,
          path,
          name: posix.basename(path),
          kind: classifyFileKind(path),
          now: now(),
        })
        return true
      })
    },

    /** Whether the version wasn't marked before. */
    markVersionStored(fileId: string, version: number): boolean {
      if (!isOn()) return false
      const mark = prepare(
        'UPDATE file_versions SET stored = 1 WHERE file_id = ? AND version = ? AND stored = 0',
      )
      return mark.run(fileId, version).changes > 0
    },

    /** For a workspace that is deleted: a new one in its place must not begin with its files. */
    forgetWorkspaceFiles(workspaceId: string): void {
      if (!hasRegisteredFiles()) return
      write(() => {
        const ofWorkspace = 'file_id IN (SELECT id FROM file_objects WHERE workspace_id = ?)'
        prepare(`DELETE FROM file_references WHERE ${ofWorkspace}`).run(workspaceId)
        prepare(`DELETE FROM file_versions WHERE ${ofWorkspace}`).run(workspaceId)
        prepare('DELETE FROM file_objects WHERE workspace_id = ?').run(workspaceId)
      })
    },
  }
}

/** An input that holds, in the form in which it is stored. */
type Checked = Required<{
  [Member in keyof FileVersionInput]: Exclude<FileVersionInput[Member], undefined>
}>

function check(input: FileVersionInput): Checked {
  const workspaceId = textOrNull(input.workspaceId)
  if (!workspaceId) throw workspaceRequired()
  const path = normalizeFilePath(input.path)
  if (!path) throw pathInvalid(input.path)
  const contentHash = input.contentHash.trim().toLowerCase()
  if (!/^[0-9a-f]{64}$/.test(contentHash)) throw hashInvalid()
  const { sizeBytes, origin, reuseExistingVersion = false } = input
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 0) throw sizeInvalid()
  if (!Object.hasOwn(ORIGIN_RANK, origin)) throw originInvalid(origin)
  return {
    workspaceId,
    path,
    contentHash,
    sizeBytes,
    origin,
    reuseExistingVersion,
    mimeType: textOrNull(input.mimeType),
    snapshotRef: textOrNull(input.snapshotRef),
    formerRef: textOrNull(input.formerRef),
    ownerOrgId: textOrNull(input.ownerOrgId),
    runId: textOrNull(input.runId),
    conversationId: textOrNull(input.conversationId),
    employeeId: textOrNull(input.employeeId),
    skillRef: textOrNull(input.skillRef),
    actorType: textOrNull(input.actorType),
    actorId: textOrNull(input.actorId),
  }
}
