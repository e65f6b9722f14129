import { isRecord } from '../../../../contracts/isRecord.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import type { BoundOrganisation } from '../../ledger/index.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileReferences } from '../store/fileReferences.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import type { FileWrites } from '../store/fileWrites.ts'
import type { FileRegistration, RegistrationSummary } from './registerFile.ts'
import { whyNotRegistrable } from './registrable.ts'
import type { Renames } from './renames.ts'

export interface RunFilesNeeds {
  ledger: Pick<BoundOrganisation, 'readOrgId'>
}

interface FinishedRun {
  /** What the run has changed; a renamed file is a deleted and an added one. */
  diffFiles: readonly { path: string; status: string }[]
  workspaceId: string
  workspacePath: string
  /** The protection point that holds the files as the run left them. */
  postRef: string
  runId: string
  conversationId: string | null
  employeeId: string | null
  skillRef: string | null
  userId: string | null
}

/** What is read of a run's change summary, and what is added to. */
interface ChangeSummary {
  /** The protection point from before the run. */
  preRef?: string | null
  files: readonly unknown[]
  deliverables: readonly unknown[]
}

/** The summary of a run doesn't wait any longer for the identities of its files. */
const RUN_REGISTRATION_LIMIT_MS = 20_000

export type RunFiles = ReturnType<typeof createRunFiles>

/**
 * After a run its results become known, and files that are known get their new versions. What it only worked with
 * stays without an identity.
 */
export function createRunFiles(
  { log }: Pick<Environment, 'log'>,
  needs: RunFilesNeeds,
  parts: {
    database: FilesDatabase
    reads: FileReads
    writes: FileWrites
    references: FileReferences
    registration: FileRegistration
    renames: Renames
  },
) {
  const { database, reads, writes } = parts

  async function registerRunFiles(
    run: FinishedRun,
    deliverablePaths: ReadonlySet<string>,
    preRef: string | null,
  ): Promise<Map<string, RegistrationSummary>> {
    const { workspaceId, workspacePath, postRef, runId, conversationId, employeeId, skillRef } = run
    const changes = run.diffFiles
      .filter(({ path }) => !whyNotRegistrable(path))
      .map(({ path, status }) => ({ path: normalizeFilePath(path), status }))
    const pathsOf = (statuses: string) =>
      changes.filter(({ status }) => statuses.includes(status)).map(({ path }) => path)
    const deleted = pathsOf('D')
    const gone = deleted.flatMap((path) => reads.findFileByPath({ workspaceId, path }) ?? [])
    const moved = await parts.renames.followMoves(run, gone, pathsOf('A'))
    for (const path of deleted) if (!moved.has(path)) writes.markFileMissing({ workspaceId, path }, preRef)

    const ctx = { runId, conversationId, employeeId, skillRef, ownerOrgId: needs.ledger.readOrgId() }
    const registered = new Map<string, RegistrationSummary>()
    for (const relPath of pathsOf('AMT')) {
      if (!deliverablePaths.has(relPath) && !reads.findFileByPath({ workspaceId, path: relPath })) continue
      const result = await parts.registration.registerWorkspaceFile({
        workspaceId,
        workspacePath,
        relPath,
        ctx,
        origin: 'run_output',
        snapshotRef: postRef,
        formerRef: preRef,
      })
      if (result.ok) registered.set(relPath, result.registration)
    }
    return registered
  }

  async function decorate<Summary extends ChangeSummary>(
    summary: Summary,
    run: FinishedRun,
  ): Promise<Summary> {
    if (!database.isOn()) return summary
    const deliverablePaths = new Set(summary.deliverables.map(pathOf).filter(Boolean))
    if (deliverablePaths.size === 0 && !database.hasRegisteredFiles()) return summary
    const registered = await registerRunFiles(run, deliverablePaths, summary.preRef ?? null)
    if (registered.size === 0) return summary
    parts.references.recordFileReferences({
      items: [...registered.values()],
      sourceKind: 'run_change_summary',
      ...run,
      sourceRef: run.runId,
    })
    const withIdentity = (row: unknown) => {
      const { fileId, version, cite } = registered.get(pathOf(row)) ?? {}
      return fileId ? { ...(row as object), fileId, version, cite } : row
    }
    return {
      ...summary,
      files: summary.files.map(withIdentity),
      deliverables: summary.deliverables.map(withIdentity),
    }
  }

  return {
    /**
     * Answers the summary with the identities of its files. A registration that takes too long goes on, and the
     * summary goes out without them.
     */
    async registerRunChangeSummaryFiles<Summary extends ChangeSummary>({
      summary,
      ...run
    }: FinishedRun & { summary: Summary }): Promise<Summary> {
      try {
        return await withTimeout(decorate(summary, run), RUN_REGISTRATION_LIMIT_MS)
      } catch (error) {
        const { workspaceId, runId } = run
        const details = { workspaceId, runId, error: messageOf(error) }
        log.warn('[FileIntegration] run change registration skipped', details)
        return summary
      }
    },
  }
}

const pathOf = (row: unknown): string => (isRecord(row) ? normalizeFilePath(row.path) : '')
