/*
 * Resolves the file links and the plain paths of a text to short descriptions of the files. Links
 * go through `resolveFileRefSummaries`, which sorts them into summaries and missing ones. Paths go
 * through `resolveFilePathRefs`, which tries present paths first and former ones afterwards. Both
 * check visibility for the organisation before they describe a file, and both take the presence
 * from `whereaboutsOf` and the state from `deriveFileState`, so a link and a path to the same file
 * agree.
 */
import { type FileKind, fileKindLabel } from '../../../base/fileKinds/fileKinds.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { parseFileCite } from '../../ledger/cites.ts'
import { distinct } from '../../ledger/facts/normalise.ts'
import type { ActorNames } from '../../ledger/index.ts'
import { type Finalizations, isFileVisibleToOrg } from '../signing/finalizations.ts'
import type { SentFacts } from '../signing/sentFacts.ts'
import { citeFile } from '../store/citeFile.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject } from '../store/fileRecords.ts'
import {
  deriveFileState,
  describeFileResponsibility,
  type FileResponsibility,
  type FileState,
  type WhereaboutsNeeds,
  whereaboutsOf,
} from './fileState.ts'

export interface FileRefsNeeds extends WhereaboutsNeeds {
  ledger: Pick<ActorNames, 'createActorNameResolver'>
}

/** What is shown of a cited file. */
export interface FileRefSummary {
  id: string
  name: string
  kind: FileKind
  kindLabel: string
  state: FileState
  presence: FileObject['presence']
  /** The cited one. */
  version: number
  currentVersion: number
  pinnedVersion: number | null
  finalizedVersion: number | null
  sentCount: number
  responsible: FileResponsibility
}

/** A path in a text that turned out to be a known file. */
export interface FilePathRef {
  id: string
  href: string
  state: FileState
  presence: FileObject['presence']
  version: number
  name: string
  kindLabel: string
  /** The file isn't called so any more; `path` is its present one. */
  historical?: true
  path?: string
}

/**
 * No more sendings than this are asked for, so a `sentCount` of 50 may stand for more.
 */
const COUNTED_SENDINGS = 50

export type FileRefs = ReturnType<typeof createFileRefs>

/** Tells what links and paths in a text stand for. What isn't visible is missing like what doesn't exist. */
export function createFileRefs(
  needs: FileRefsNeeds,
  parts: { reads: FileReads; finalizations: Finalizations; sentFacts: SentFacts },
) {
  const { reads, finalizations, sentFacts } = parts

  return {
    async resolveFileRefSummaries({
      hrefs,
      orgId,
    }: {
      hrefs: readonly string[]
      orgId: string | null
    }): Promise<{ summaries: Record<string, FileRefSummary>; missing: string[] }> {
      const summaries: Record<string, FileRefSummary> = {}
      // Spreading the null of an address that isn't a citation adds nothing. Such an entry keeps
      // its `href` alone and ends up among the missing.
      const cited = hrefs.map((href) => ({ href, ...parseFileCite(href) }))
      const files = reads.getFileObjects(cited.flatMap(({ fileId }) => fileId ?? []))
      // With no file found, the resolver of names isn't even created.
      if (files.size === 0) return { summaries, missing: [...hrefs] }
      const nameOf = await needs.ledger.createActorNameResolver()
      for (const { href, fileId = '', version: pinned = null } of cited) {
        const file = files.get(fileId)
        // A link to version 5 of a file whose current version is 3 is missing, like an unknown
        // file. A link without a version counts as 0 here and passes.
        if (!file || !isFileVisibleToOrg(file, orgId) || (pinned ?? 0) > file.currentVersion) continue
        const { id, name, kind, currentVersion } = file
        const { presence } = await whereaboutsOf(needs, file)
        const finalized = finalizations.readFinalization(id)
        // Who is responsible is told from the current version, even where the link pins an older
        // one.
        const current = reads.getFileVersion(id, currentVersion)
        // The key is the address as it was written, so two different links to one file each get a
        // summary.
        summaries[href] = {
          id,
          name,
          kind,
          kindLabel: fileKindLabel(kind),
          state: deriveFileState(file, finalized),
          presence,
          version: pinned ?? currentVersion,
          currentVersion,
          pinnedVersion: pinned,
          finalizedVersion: finalized?.version ?? null,
          sentCount: sentFacts.listFileSentFacts(id, { limit: COUNTED_SENDINGS }).length,
          responsible: describeFileResponsibility(file, { finalized, current }, nameOf),
        }
      }
      // `hasOwn` keeps an address such as `constructor` from being found on the prototype of the
      // object.
      return { summaries, missing: hrefs.filter((href) => !Object.hasOwn(summaries, href)) }
    },

    /**
     * By the paths in their normal form. A former path finds its file only while nothing else lies there: other
     * contents must not be taken for that file.
     */
    async resolveFilePathRefs({
      workspaceId,
      paths,
      orgId,
      isPathOnDisk,
    }: {
      workspaceId: string
      paths: readonly string[]
      orgId: string | null
      isPathOnDisk: ((path: string) => Promise<boolean>) | null
    }): Promise<Record<string, FilePathRef>> {
      const resolved: Record<string, FilePathRef> = {}
      async function add(
        path: string,
        file: FileObject,
        former: Pick<FilePathRef, 'historical' | 'path'> = {},
      ) {
        // Left out without a sign, so the caller can't tell a hidden file from a path that is
        // unknown.
        if (!isFileVisibleToOrg(file, orgId)) return
        const { id, currentVersion: version, name, kind } = file
        const { presence } = await whereaboutsOf(needs, file)
        const state = deriveFileState(file, finalizations.readFinalization(id))
        const { citeHref: href } = citeFile(file)
        resolved[path] = {
          id,
          href,
          state,
          presence,
          version,
          name,
          kindLabel: fileKindLabel(kind),
          ...former,
        }
      }
      const known = reads.findFilesByPaths({ workspaceId, paths })
      for (const [path, file] of known) await add(path, file)
      // Without a way to look at the disk, former paths aren't tried at all, since nobody could
      // tell whether something else lies there now.
      if (isPathOnDisk) {
        const unknown = distinct(paths, normalizeFilePath).filter((path) => !known.has(path))
        // A check that fails counts as "something lies there", so in doubt a former path stays
        // unresolved.
        const onDisk = await Promise.all(unknown.map((path) => isPathOnDisk(path).catch(() => true)))
        // `Promise.all` keeps the order, so the index leads from each path to its own answer.
        const gone = unknown.filter((_, index) => !onDisk[index])
        for (const [path, file] of reads.findFilesByHistoricalPaths({ workspaceId, paths: gone })) {
          // The entry stands under the former path, the one in the text, and carries the present
          // one. If `a.pdf` became `b.pdf`, the key is `a.pdf` and `path` is `b.pdf`.
          await add(path, file, { historical: true, path: file.path })
        }
      }
      return resolved
    },
  }
}
