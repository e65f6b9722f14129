import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lookup } from 'mime-types'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import type { WorkspaceSnapshotService } from '../../../workspaces/snapshots/index.ts'
import { citeFile } from '../store/citeFile.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject, FileOrigin, FileVersion, ProvenanceInput } from '../store/fileRecords.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import type { FileWrites, RegisteredVersion } from '../store/fileWrites.ts'
import { resolveWorkspaceFile, whyNotRegistrable } from './registrable.ts'
import type { Renames } from './renames.ts'

/** Why a file gets no identity. */
export type Refusal =
  | 'ledger_disabled'
  | 'invalid_path'
  | 'system_path'
  | 'forbidden_segment'
  | 'credential_file'
  | 'no_workspace'
  | 'outside_workspace'
  | 'not_found'
  | 'not_a_file'
  | 'too_large'
  | 'register_failed'

/** What others keep of a registration. */
export interface RegistrationSummary {
  fileId: string
  version: number
  contentHash: string
  /** The link that stands for this very version in a text. */
  cite: string
  citeHref: string
  created: boolean
  versioned: boolean
  unchanged: boolean
}

export type Registration =
  | { ok: true; registration: RegistrationSummary; file: FileObject; version: FileVersion }
  | { ok: false; reason: Refusal; disabled?: true; message?: string }

/** From whom and in which run a version comes, and whose it is. */
export interface RegistrationContext extends ProvenanceInput {
  ownerOrgId?: string | null | undefined
}

/** A fingerprint that the caller has already worked out. */
export interface KnownContent {
  hash: string
  size: number
}

interface Subject {
  workspaceId: string
  relPath: string
  origin: FileOrigin
  ctx?: RegistrationContext | undefined
  snapshotRef?: string | null | undefined
  /** The protection point from before the change, unless it is the latest. */
  formerRef?: string | null | undefined
  reuseExistingVersion?: boolean | undefined
  maxBytes?: number | undefined
}

/** Larger files aren't read: a registration must stay a side matter. */
export const MAX_REGISTER_FILE_BYTES = 64 * 1024 * 1024

export interface FileRegistrationNeeds {
  snapshots: Pick<WorkspaceSnapshotService, 'headRef'>
}

export type FileRegistration = ReturnType<typeof createFileRegistration>

/** Registers files. It happens beside what the caller is about, so that every failure is an answer. */
export function createFileRegistration(
  { log }: Pick<Environment, 'log'>,
  needs: FileRegistrationNeeds,
  parts: { database: FilesDatabase; reads: FileReads; writes: FileWrites; renames: Renames },
) {
  const { isOn } = parts.database

  /** People's files are secured before they are replaced. */
  async function findFormerRef({ workspaceId, relPath }: Subject, { hash }: KnownContent) {
    const file = parts.reads.findFileByPath({ workspaceId, path: relPath })
    if (!file || file.currentHash === hash) return null
    return needs.snapshots.headRef(workspaceId).catch(() => null)
  }

  async function register(subject: Subject, { hash, size }: KnownContent): Promise<Registration> {
    const { relPath, ctx = {}, maxBytes: _, ...rest } = subject
    const path = normalizeFilePath(relPath)
    const { workspaceId, origin } = subject
    // What somebody uploads is a file of its own.
    if (origin !== 'user_upload') {
      await parts.renames.findFileByNewName({ workspaceId, path, contentHash: hash })
    }
    const registered = parts.writes.registerFileVersion({
      ...rest,
      path,
      contentHash: hash,
      sizeBytes: size,
      mimeType: lookup(path) || null,
      ...versionContext(ctx),
    })
    if (!registered.ok) return DISABLED
    const { file, version } = registered
    return { ok: true, registration: summarizeRegistration(registered), file, version }
  }

  function failed(what: string, { workspaceId, relPath }: Subject, error: unknown): Registration {
    const message = messageOf(error)
    log.warn(`[FileRegistry] ${what}`, { workspaceId, path: relPath, error: message })
    return { ok: false, reason: 'register_failed', message }
  }

  return {
    /** A file as it lies in the workspace now. */
    async registerWorkspaceFile(
      subject: Subject & { workspacePath: string | null; known?: KnownContent | null | undefined },
    ): Promise<Registration> {
      const { workspacePath, known, ...rest } = subject
      const { workspaceId, relPath, maxBytes = MAX_REGISTER_FILE_BYTES } = rest
      try {
        if (!isOn()) return DISABLED
        const reason = whyNotRegistrable(relPath)
        if (reason) return { ok: false, reason }
        const found = await resolveWorkspaceFile(workspacePath, relPath)
        if (!found.ok) return found
        const { abs, size } = found
        if (size > Math.min(maxBytes, MAX_REGISTER_FILE_BYTES)) {
          log.info('[FileRegistry] file too large to register, skipped', { workspaceId, path: relPath, size })
          return { ok: false, reason: 'too_large' }
        }
        const content = known?.hash ? known : await hashFile(abs)
        const { formerRef = await findFormerRef(rest, content) } = rest
        return await register({ ...rest, formerRef }, content)
      } catch (error) {
        return failed('register failed', subject, error)
      }
    },

    /** Bytes that were hashed elsewhere. Nothing is read, so the caller may allow any size. */
    async registerKnownFile(
      subject: Subject & { contentHash: string; sizeBytes: number },
    ): Promise<Registration> {
      const { contentHash: hash, sizeBytes: size, ...rest } = subject
      try {
        if (!isOn()) return DISABLED
        const reason = whyNotRegistrable(rest.relPath)
        if (reason) return { ok: false, reason }
        if (size > (rest.maxBytes ?? MAX_REGISTER_FILE_BYTES)) return { ok: false, reason: 'too_large' }
        return await register(rest, { hash, size })
      } catch (error) {
        return failed('register known failed', subject, error)
      }
    },
  }
}

const DISABLED = { ok: false, reason: 'ledger_disabled', disabled: true } as const

/** Who wrote it is the employee of the run, or else the platform, unless the caller knows better. */
function versionContext(ctx: RegistrationContext) {
  const { employeeId = null } = ctx
  return {
    ...ctx,
    actorType: ctx.actorType ?? (employeeId ? 'employee' : 'platform'),
    actorId: ctx.actorId === undefined ? employeeId : ctx.actorId,
  }
}

function summarizeRegistration({ file, version, ...outcome }: RegisteredVersion): RegistrationSummary {
  const { created, versioned, unchanged } = outcome
  return {
    fileId: file.id,
    version: version.version,
    contentHash: version.contentHash,
    ...citeFile(file, version.version),
    created,
    versioned,
    unchanged,
  }
}

export async function hashFile(path: string): Promise<KnownContent> {
  const digest = createHash('sha256')
  let size = 0
  for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 })) {
    digest.update(chunk)
    size += chunk.length
  }
  return { hash: digest.digest('hex'), size }
}
