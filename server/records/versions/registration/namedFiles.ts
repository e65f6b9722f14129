import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { textOrNull } from '../../ledger/facts/normalise.ts'
import type { BoundOrganisation } from '../../ledger/index.ts'
import type { FileBlobs } from '../blobs/fileBlobs.ts'
import type { FileVersionBytes } from '../contents/versionBytes.ts'
import { citeFile } from '../store/citeFile.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileOrigin } from '../store/fileRecords.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import type { FileWrites } from '../store/fileWrites.ts'
import type {
  FileRegistration,
  KnownContent,
  Registration,
  RegistrationContext,
  RegistrationSummary,
} from './registerFile.ts'

export interface NamedFilesNeeds {
  ledger: Pick<BoundOrganisation, 'readOrgId'>
}

interface Place {
  workspaceId: string
  workspacePath: string
}

type Id = string | number | null | undefined

interface Upload extends Place {
  userId?: Id
  conversationId?: string | null | undefined
}

/** A registered file as a delivery or a mail refers to it. */
export interface FileVersionRef {
  fileId: string
  version: number
  cite: string
}

/** What a mail carries, as it was frozen before the mail went out. */
export interface MailAttachment {
  /** In the workspace; "delivery:…" for a version that was attached by reference. */
  path?: string | null | undefined
  /** Where a delivered file came from; a whole bundle came from no one file. */
  sourcePath?: string | null | undefined
  sha256?: string | null | undefined
  size?: number | null | undefined
  content?: unknown
}

const MAX_UPLOADS = 200

export type NamedFiles = ReturnType<typeof createNamedFiles>

/** Files that become known because somebody uploads, saves, delivers, mails or asks about them. */
export function createNamedFiles(
  { log }: Pick<Environment, 'log'>,
  needs: NamedFilesNeeds,
  parts: {
    database: FilesDatabase
    reads: FileReads
    writes: FileWrites
    blobs: FileBlobs
    registration: FileRegistration
    contents: Pick<FileVersionBytes, 'persistVersionBlob'>
  },
) {
  const { database, reads, writes, blobs, registration, contents } = parts

  const registerUploadedFile = ({
    userId,
    conversationId,
    ...file
  }: Upload & { relPath: string; known?: KnownContent | null | undefined }): Promise<Registration> =>
    registration.registerWorkspaceFile({
      ...file,
      origin: 'user_upload',
      ctx: {
        conversationId,
        actorType: 'user',
        actorId: textOrNull(userId),
        ownerOrgId: needs.ledger.readOrgId(),
      },
    })

  return {
    registerUploadedFile,

    /** At most 200; answers those that are known now, by the given paths. */
    async registerUploadedFiles({
      relPaths,
      ...upload
    }: Upload & { relPaths: readonly string[] }): Promise<Map<string, RegistrationSummary>> {
      const registered = new Map<string, RegistrationSummary>()
      try {
        for (const relPath of relPaths.slice(0, MAX_UPLOADS)) {
          const result = await registerUploadedFile({ ...upload, relPath })
          if (result.ok) registered.set(relPath, result.registration)
        }
      } catch (error) {
        const { workspaceId } = upload
        log.warn('[FileIntegration] upload registration skipped', { workspaceId, error: messageOf(error) })
      }
      return registered
    },

    /** Written by the employee whose session it was, else by the user, unless the caller knows better. */
    registerArtifactFile({
      userId,
      origin = 'artifact_save',
      known,
      workspaceId,
      workspacePath,
      relPath,
      ...ctx
    }: Place &
      Omit<RegistrationContext, 'ownerOrgId'> & {
        relPath: string
        origin?: FileOrigin | undefined
        userId?: Id
        known?: KnownContent | null | undefined
      }): Promise<Registration> {
      const { employeeId, actorType, actorId } = ctx
      return registration.registerWorkspaceFile({
        workspaceId,
        workspacePath,
        relPath,
        origin,
        known,
        ctx: {
          ...ctx,
          actorType: actorType ?? (employeeId ? 'employee' : 'user'),
          actorId: actorId === undefined ? (employeeId ?? textOrNull(userId)) : actorId,
          ownerOrgId: needs.ledger.readOrgId(),
        },
      })
    },

    /** The file as it is now; one that is known already gets a new version if it has changed. */
    registerOnDemand: (file: Place & { relPath: string; ctx: RegistrationContext }): Promise<Registration> =>
      registration.registerWorkspaceFile({ ...file, origin: 'on_demand' }),

    /** The entry file of a delivery, whose bytes were sealed with it; null when they aren't there. */
    async registerDeliveredEntry(entry: {
      workspaceId: string
      relPath: string
      contentHash: string
      sizeBytes: number
      runId: string | null
      /** The delivery's session. */
      conversationId: string | null
    }): Promise<FileVersionRef | null> {
      const { runId, conversationId, ...file } = entry
      const { contentHash, sizeBytes } = file
      try {
        if (!database.isOn() || (await blobs.getBlobSize(contentHash)) !== sizeBytes) return null
        const registered = await registration.registerKnownFile({
          ...file,
          origin: 'artifact',
          reuseExistingVersion: true,
          maxBytes: sizeBytes,
          ctx: { runId, conversationId, actorType: 'platform', actorId: null },
        })
        if (!registered.ok) return null
        const { fileId, version, cite } = registered.registration
        if (!registered.version.stored) writes.markVersionStored(fileId, version)
        return { fileId, version, cite }
      } catch (error) {
        const { workspaceId } = entry
        const details = { workspaceId, error: messageOf(error) }
        log.warn('[FileIntegration] delivery entry registration skipped', details)
        return null
      }
    },

    /** Tells which attachments are known files. Nothing is registered: the mail may never be sent. */
    lookupAttachmentIdentities<Attachment extends MailAttachment>(mail: {
      workspaceId: string
      attachments: readonly Attachment[]
    }): (Attachment & Partial<FileVersionRef>)[] {
      const { workspaceId, attachments } = mail
      try {
        if (!database.hasRegisteredFiles()) return [...attachments]
        return attachments.map((attachment) => {
          const { path, sha256 } = attachment
          const file = path && sha256 ? reads.findFileByPath({ workspaceId, path }) : null
          const version = file && reads.findVersionByHash(file.id, sha256!)?.version
          if (!version) return attachment
          return { ...attachment, fileId: file.id, version, cite: citeFile(file, version).cite }
        })
      } catch {
        return [...attachments]
      }
    },

    /** After a mail was sent: its attachments become known as they went out, and are kept. */
    async registerMailAttachments({
      workspaceId,
      workspacePath,
      attachments,
      ctx,
    }: Place & {
      attachments: readonly MailAttachment[]
      ctx: { conversationId?: string | null | undefined; runId?: string | null | undefined }
    }): Promise<(FileVersionRef & { path: string })[]> {
      const registered: (FileVersionRef & { path: string })[] = []
      try {
        for (const { path, sourcePath, sha256, size, content } of attachments) {
          const relPath = path?.startsWith('delivery:') ? sourcePath : path
          if (!path || !relPath || !sha256) continue
          const buffer = Buffer.isBuffer(content) ? content : undefined
          const result = await registration.registerKnownFile({
            workspaceId,
            relPath,
            contentHash: sha256,
            sizeBytes: size ?? buffer?.length ?? 0,
            origin: 'mail_attachment',
            reuseExistingVersion: true,
            ctx: { ...ctx, actorType: 'platform', actorId: null },
          })
          if (!result.ok) continue
          const { fileId, version, cite } = result.registration
          await contents.persistVersionBlob({ fileId, version, workspacePath, buffer })
          registered.push({ path, fileId, version, cite })
        }
      } catch (error) {
        const details = { workspaceId, error: messageOf(error) }
        log.warn('[FileIntegration] mail attachment registration skipped', details)
      }
      return registered
    },
  }
}
