import type { FileKind } from '../../../base/fileKinds/fileKinds.ts'

/** From where a version comes, with its weight: the heavier one tells more about the same content. */
export const ORIGIN_RANK = {
  run_output: 5,
  user_upload: 4,
  artifact_save: 3,
  edit: 3,
  artifact: 2,
  mail_attachment: 1,
  on_demand: 0,
} as const

export type FileOrigin = keyof typeof ORIGIN_RANK

export type FileReferenceSourceKind =
  'assistant_message' | 'artifact' | 'mail_outbox' | 'run_change_summary' | 'record'

/** A file with an identity of its own, whatever becomes of its name and its contents. */
export interface FileObject {
  id: string
  /** The key of the workspace in which it lies. */
  workspaceId: string
  /** Relative to the workspace, with "/". */
  path: string
  name: string
  kind: FileKind
  mimeType: string | null
  /** Null while it is nobody's in particular, and everybody may see it. */
  ownerOrgId: string | null
  currentVersion: number
  currentHash: string | null
  presence: 'present' | 'missing'
  origin: FileOrigin
  createdAt: string
  updatedAt: string
}

/** Who made a version, and in which run. */
export interface FileProvenance {
  runId: string | null
  conversationId: string | null
  employeeId: string | null
  skillRef: string | null
  actorType: string | null
  actorId: string | null
}

/** As callers give it: whatever isn't said is nobody's. */
export type ProvenanceInput = { [Member in keyof FileProvenance]?: string | null | undefined }

export interface FileVersion extends FileProvenance {
  id: number
  fileId: string
  version: number
  contentHash: string
  sizeBytes: number
  mimeType: string | null
  /** Its bytes are kept for good. */
  stored: boolean
  /** The protection point that holds its bytes for the time being. */
  snapshotRef: string | null
  /** Where it lies there when it had been moved by then; null when that is `path`. */
  snapshotPath: string | null
  /** Where the file lay then; null for versions of an early release. */
  path: string | null
  origin: FileOrigin
  createdAt: string
}

/** Where a file was cited. */
export interface FileReference {
  id: string
  fileId: string
  /** Null means the version that is current whenever somebody looks. */
  version: number | null
  sourceKind: FileReferenceSourceKind
  /** What cites it: a run, an artifact, a mail. */
  sourceRef: string
  runId: string | null
  conversationId: string | null
  workspaceId: string | null
  employeeId: string | null
  userId: string | null
  citedAt: string
}

export type FileVersionRow = Omit<FileVersion, 'stored'> & { stored: number }

export const SELECT_OBJECT = `SELECT id, workspace_id AS workspaceId, path, name, kind,
  NULLIF(mime_type, '') AS mimeType, NULLIF(owner_org_id, '') AS ownerOrgId, current_version AS currentVersion,
  current_hash AS currentHash, presence, origin, created_at AS createdAt, updated_at AS updatedAt
  FROM file_objects`

export const SELECT_VERSION = `SELECT id, file_id AS fileId, version, content_hash AS contentHash,
  size_bytes AS sizeBytes, NULLIF(mime_type, '') AS mimeType, stored, NULLIF(snapshot_ref, '') AS snapshotRef,
  snapshot_path AS snapshotPath, NULLIF(path, '') AS path, origin, NULLIF(run_id, '') AS runId,
  NULLIF(conversation_id, '') AS conversationId, NULLIF(employee_id, '') AS employeeId,
  NULLIF(skill_ref, '') AS skillRef, NULLIF(actor_type, '') AS actorType, NULLIF(actor_id, '') AS actorId,
  created_at AS createdAt
  FROM file_versions`

export const toFileVersion = (row: FileVersionRow): FileVersion => ({ ...row, stored: row.stored === 1 })
