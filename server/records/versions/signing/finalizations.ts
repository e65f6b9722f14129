import { toFingerprint } from '../../../base/data/canonicalJson.ts'
import { AppError } from '../../../base/errors.ts'
import type {
  AuditContext,
  Fact,
  FactQueries,
  FactTypes,
  FactWrites,
  Provenance,
} from '../../ledger/index.ts'
import type { FileVersionBytes } from '../contents/versionBytes.ts'
import type { FileRegistration, RegistrationContext } from '../registration/registerFile.ts'
import { citeFile } from '../store/citeFile.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject, FileVersion } from '../store/fileRecords.ts'
import { ensureFileFactTypes, FILE_FINALIZED } from './fileFacts.ts'

export interface FinalizationsNeeds {
  ledger: Pick<FactTypes, 'getFactType' | 'registerFactType'> &
    Pick<FactWrites, 'correctFact' | 'recordFact'> &
    Pick<FactQueries, 'findActiveFact'>
}

/** The signature under a file that stands. It covers the contents of its version and nothing later. */
export interface Finalization {
  fact: Fact
  version: number
  contentHash: string
}

/** A version that can be signed: its bytes are there. */
export interface PreparedFinalization {
  file: FileObject
  version: FileVersion
  /** What is signed now. */
  previous: Finalization | null
  read: { buffer: Buffer }
}

export type Finalizations = ReturnType<typeof createFinalizations>

/** A file is a draft until a person signs one of its versions. */
export function createFinalizations(
  needs: FinalizationsNeeds,
  parts: { reads: FileReads; registration: FileRegistration; contents: FileVersionBytes },
) {
  const { reads, registration, contents } = parts

  function readFinalization(fileId: string): Finalization | null {
    const fact = needs.ledger.findActiveFact({ factType: FILE_FINALIZED, subjectKey: fileId })
    // Nobody else can write these facts.
    return fact && { ...(fact.payload as { version: number; contentHash: string }), fact }
  }

  return {
    readFinalization,

    /**
     * The file as it is now, ready to be signed. What was changed unnoticed becomes a version first, so that
     * whoever names an older one hears of it.
     */
    async prepareFinalize({
      fileId,
      version: wanted,
      workspaceId,
      workspacePath,
      orgId,
      ctx,
    }: {
      fileId: string
      version?: number | undefined
      workspaceId: string
      workspacePath: string | null
      orgId: string | null
      ctx: RegistrationContext
    }): Promise<PreparedFinalization> {
      const known = reads.getFileObject(fileId)
      if (!known || !isFileVisibleToOrg(known, orgId)) throw fileNotFound()
      // The weakest origin: who signs a file hasn't made it.
      const place = { workspaceId, workspacePath, relPath: known.path }
      await registration.registerWorkspaceFile({ ...place, origin: 'on_demand', ctx })
      const file = reads.getFileObject(fileId)
      const version = file && reads.getFileVersion(fileId, file.currentVersion)
      if (!version) throw fileNotFound()
      if (wanted !== undefined && wanted !== version.version) throw fileChanged(version.version)
      const read = await contents.readVersionBytes(file, version, { workspacePath })
      if (!read.ok) throw versionUnavailable(version.version)
      return { file, version, previous: readFinalization(fileId), read }
    },

    /** Tells what a yes will do. The same state gives the same words, since previews are compared. */
    buildFinalizeSummaryLine({
      file: { name },
      version: { version },
      previous,
    }: Pick<PreparedFinalization, 'file' | 'version' | 'previous'>): string {
      if (previous?.version === version) return `「${name}」第 ${version} 版已经是定稿，不需要再确认。`
      return previous
        ? `确认后「${name}」的定稿从第 ${previous.version} 版改为第 ${version} 版，之前的定稿保留在更正记录里。`
        : `确认后「${name}」第 ${version} 版定稿，员工以后引用它时会带上这一版；之后再改是新的草稿。`
    },

    /** Signs what was prepared, for a person whom the host knows. */
    async commitFinalize({
      prepared,
      note,
      confirmedBy,
      confirmationRef,
      workspacePath,
      provenance = {},
      auditContext,
    }: {
      prepared: PreparedFinalization
      note: string | null
      confirmedBy: string
      confirmationRef: string
      workspacePath: string | null
      provenance?: Partial<Provenance>
      auditContext: AuditContext
    }) {
      const { file, version, previous, read } = prepared
      const { ledger } = needs
      if (!ensureFileFactTypes(ledger)) {
        throw new AppError('FILE_LEDGER_DISABLED', '台账通道已关闭，无法定稿。', { statusCode: 400 })
      }
      const { fileId, contentHash } = version
      const which = { fileId, version: version.version }
      const kept = await contents.persistVersionBlob({ ...which, workspacePath, buffer: read.buffer })
      const answer = {
        ok: true as const,
        ...citeFile(file, version.version),
        version: version.version,
        previous,
        fingerprint: toFingerprint(contentHash),
        stored: kept.stored || version.stored,
      }

      const standing = readFinalization(fileId)
      if (standing?.version === version.version && standing.contentHash === contentHash) {
        return { ...answer, alreadyFinalized: true, corrected: false, fact: standing.fact }
      }
      const { name, path, kind } = file
      const signature = {
        payload: { ...which, contentHash, size: version.sizeBytes, name, path, kind, note },
        actorKind: 'human',
        confirmedBy,
        confirmationRef,
        auditContext,
        systemWrite: true,
        ...provenance,
        workspaceId: provenance.workspaceId ?? file.workspaceId,
      }
      const signed = standing
        ? ledger.correctFact({ ...signature, factId: standing.fact.id, reason: '再定稿：定稿版本更新' })
        : ledger.recordFact({ ...signature, factType: FILE_FINALIZED, subjectKey: fileId })
      if (!signed.ok) {
        throw new AppError('FILE_FINALIZE_FAILED', '台账没有接收这次定稿。', { statusCode: 400 })
      }
      return { ...answer, alreadyFinalized: false, corrected: standing !== null, fact: signed.fact }
    },

    /** The fact that vouches for exactly the cited version; an earlier signature doesn't cover a later one. */
    resolveFinalizedFactIdForCitation({
      fileId,
      version,
    }: {
      fileId: string
      version: number | null
    }): string | null {
      const finalized = readFinalization(fileId)
      const cited = version ?? reads.getFileObject(fileId)?.currentVersion
      return finalized && finalized.version === cited ? finalized.fact.id : null
    },
  }
}

/** What belongs to another organisation is answered like what doesn't exist. */
export function isFileVisibleToOrg(
  { ownerOrgId }: Pick<FileObject, 'ownerOrgId'>,
  orgId: string | null | undefined,
): boolean {
  return !ownerOrgId || ownerOrgId === orgId
}

const fileNotFound = () => new AppError('FILE_NOT_FOUND', '没有找到这份文件。', { statusCode: 404 })

const fileChanged = (current: number) =>
  new AppError('FILE_CHANGED', `这份文件在这之后改过，现在是第 ${current} 版。请打开看过再定稿。`, {
    statusCode: 409,
  })

const versionUnavailable = (version: number) =>
  new AppError('FILE_VERSION_UNAVAILABLE', `第 ${version} 版的内容已不可用，不能定稿。`, { statusCode: 409 })
