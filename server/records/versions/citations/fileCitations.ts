/*
 * Collects the files a reply links to or mentions by path, records them as references of that
 * reply and looks up the facts that finalized them. Afterwards it has the bytes of each cited
 * version kept as a blob, one after the other. Only files that `recordFileReferences` has noted go
 * on to the later steps. A failure anywhere is logged and answered with an empty result, so the
 * caller gets no rejection.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { WorkspaceList } from '../../../workspaces/catalogue/index.ts'
import { parseFileCite } from '../../ledger/cites.ts'
import type { FileVersionBytes } from '../contents/versionBytes.ts'
import type { Finalizations } from '../signing/finalizations.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileReferences } from '../store/fileReferences.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import { findRegisteredPathMentions } from './pathMentions.ts'

export interface FileCitationsNeeds {
  catalogue: Pick<WorkspaceList, 'resolveProjectFullPath'>
}

interface Reply {
  /** The addresses of the links to files in it. */
  fileHrefs: readonly string[]
  text: string
  workspaceId: string | null
  workspacePath: string
  /** The run. */
  sourceRef: string
  runId: string | null
  conversationId: string | null
  employeeId: string | null
  userId: string | null
}

/** As many files as a workspace's list has. */
const MENTIONABLE_FILES = 1000

/** Keeps which files a reply rests on, and answers the facts that vouch for them. */
export type PersistFileCitations = (reply: Reply) => Promise<{ recorded: number; factIds: string[] }>

export function createPersistFileCitations(
  { log }: Pick<Environment, 'log'>,
  needs: FileCitationsNeeds,
  parts: {
    database: FilesDatabase
    reads: FileReads
    references: FileReferences
    finalizations: Pick<Finalizations, 'resolveFinalizedFactIdForCitation'>
    contents: Pick<FileVersionBytes, 'persistVersionBlob'>
  },
): PersistFileCitations {
  const { database, reads, references, finalizations, contents } = parts

  function listCited({ fileHrefs, text, workspaceId }: Reply) {
    // An address that isn't a file citation parses to nothing and drops out here.
    const linked = fileHrefs.flatMap((href) => parseFileCite(href) ?? [])
    const files = workspaceId && text ? reads.listFileObjects({ workspaceId, limit: MENTIONABLE_FILES }) : []
    // A path in a text names no version, hence null, which stands for the current one further
    // down.
    const mentioned = findRegisteredPathMentions(text, files).map(({ id }) => ({ fileId: id, version: null }))
    const items = [...linked, ...mentioned]
    // The same file counts once per version: two links to version 3 of `f1` share the key `f1@3`
    // and become one item, while a mere mention of it has the key `f1@null` and stays beside them.
    return [...new Map(items.map((item) => [`${item.fileId}@${item.version}`, item])).values()]
  }

  return async (reply) => {
    try {
      if (!reply.sourceRef || !database.hasRegisteredFiles()) return { recorded: 0, factIds: [] }
      const items = listCited(reply)
      if (items.length === 0) return { recorded: 0, factIds: [] }
      const noted = references.recordFileReferences({ ...reply, items, sourceKind: 'assistant_message' })
      const known = items.filter(({ fileId }) => noted.fileIds.includes(fileId))
      const factIds = known.flatMap((item) => finalizations.resolveFinalizedFactIdForCitation(item) ?? [])
      // What a reply rests on must not depend on the protection points.
      for (const { fileId, version } of known) {
        const file = reads.getFileObject(fileId)
        // A link may pin an older version, and then that one is kept, not the current one.
        const cited = version ?? file?.currentVersion
        if (!file || !cited) continue
        // A reply may also rest on a file of another workspace.
        const workspacePath =
          file.workspaceId === reply.workspaceId
            ? reply.workspacePath
            : await needs.catalogue.resolveProjectFullPath(file.workspaceId)
        // The outcome isn't looked at: a version that can't be kept still counts as cited, and its
        // facts are still answered.
        await contents.persistVersionBlob({ fileId, version: cited, workspacePath })
      }
      // Several items can lead to the same fact, for instance a link and a mention of one file, so
      // the ids are made distinct.
      return { recorded: noted.recorded, factIds: [...new Set(factIds)] }
    } catch (error) {
      const details = { sourceRef: reply.sourceRef, error: messageOf(error) }
      log.warn('[FileIntegration] citation persist skipped', details)
      return { recorded: 0, factIds: [] }
    }
  }
}
