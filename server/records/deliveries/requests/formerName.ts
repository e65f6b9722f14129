/*
 * Offers the publication an older delivery to continue when a delivered file turns out to be a
 * renamed one. Candidates are active file deliveries whose file has left the disk; the one with a
 * revision of the same file identity wins. Its latest content is rewritten for the new path and
 * handed back, and linking the two is left to the caller's commit.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Versions } from '../../versions/index.ts'
import { entryOf } from '../content/capture.ts'
import { buildMemberIndex, type MemberIndex, type MemberIndexes } from '../content/memberIndexes.ts'
import { type DeliveryDeclaration, revisionDigestOf } from '../declaration/declaration.ts'
import type { Scope } from '../declaration/scopes.ts'
import type { DeliveryStore } from '../store/deliveryStores.ts'
import type { FormerDelivery } from '../store/revisions.ts'

export interface FormerNameNeeds {
  versions: Pick<Versions, 'findFileByNewName'>
}

/**
 * Finds the delivery of the same file under the name that it had before. Its contents begin the new one, so that an undo
 * has something to go back to.
 */
export async function findFormerDelivery(
  { versions }: FormerNameNeeds,
  { loadMemberIndex, storeMemberIndex }: MemberIndexes,
  {
    store,
    workspacePath,
    scope,
    index,
  }: {
    store: DeliveryStore
    workspacePath: string | null
    scope: Scope
    index: MemberIndex
  },
): Promise<FormerDelivery | null> {
  if (!workspacePath || scope.kind !== 'file') return null
  // A path with an active delivery of its own goes on with that one.
  if (store.findDeliveryBySource('file', scope.path)?.status === 'active') return null
  // If the old file still exists, the new one may be a copy, and the old delivery keeps its own
  // history.
  const gone = store
    .listActiveScopes()
    .filter(({ kind, path }) => kind === 'file' && !existsSync(join(workspacePath, path)))
  if (gone.length === 0) return null
  const contentHash = index.members[0]!.sha256
  const place = { workspaceId: store.projectName, path: scope.path }
  // A file without an identity is delivered, too.
  const file = await versions.findFileByNewName({ ...place, contentHash }).catch(() => null)
  // Without a file both ids may be undefined and so be equal, which is why the search below runs
  // behind "file &&".
  const isOfFile = ({ deliveryId }: { deliveryId: string }) =>
    store.listRevisions(deliveryId).some(({ entryFileRef }) => entryFileRef?.fileId === file?.id)
  const former = file && gone.find(isOfFile)
  const revision = former && store.getLatestContentRevision(former.deliveryId)
  if (!revision?.indexHash || !revision.declaration) return null

  const source = { kind: 'file' as const, path: scope.path }
  const entry = entryOf({ source })
  // Without a title of its own it is called like its file.
  const title = revision.title === revision.entry ? entry : revision.title
  const declaration: DeliveryDeclaration = { ...revision.declaration, source, title: title ?? entry }
  const { members } = await loadMemberIndex(revision.indexHash)
  // The member keeps its hash and size, and just its path changes. That gives another index hash,
  // so the revision digest has to be computed anew as well.
  const indexHash = await storeMemberIndex(buildMemberIndex([{ ...members[0]!, path: entry }]))
  const revisionDigest = revisionDigestOf(declaration, indexHash)
  const renamed = { declaration, title, entry, indexHash, treeDigest: indexHash, revisionDigest }
  return { deliveryId: former!.deliveryId, content: { ...revision, ...renamed } }
}
