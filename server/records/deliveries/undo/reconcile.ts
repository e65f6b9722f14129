import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import { entryOf, unsupported } from '../content/capture.ts'
import { type HeldScope, hasContentsOf } from '../content/heldScope.ts'
import type { MemberIndexes } from '../content/memberIndexes.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { SnapshotPlace } from '../content/snapshotPlace.ts'
import { normalizeDeliveryDeclaration, revisionDigestOf } from '../declaration/declaration.ts'
import type { DeliveryManifest } from '../declaration/manifest.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { isBelow } from '../paths.ts'
import type { DeliveryStore } from '../store/deliveryStores.ts'
import type { Delivery, Revision } from '../store/revisions.ts'
import type { UndoOperation } from '../store/undoOperations.ts'

interface UndoneRun {
  opId: string
  sessionId: string
  runId: string
}

/** What a rollback has meant for one delivery. */
export interface ReconciledDelivery {
  deliveryId: string
  /** After a conflict the delivery is as it was, and a person has to decide. */
  outcome: 'withdrawn' | 'restored' | 'conflict'
  revision: number | null
  restoredFrom?: number | null
  reason: string | null
  detail?: Record<string, unknown>
  /** The runs whose undo this takes back. */
  revertedUndos?: UndoneRun[]
}

export interface ReconcileNeeds {
  snapshots: Pick<Snapshots, 'listSnapshotChanges'>
}

/** What a scope holds after the rollback; null when there is nothing that could be delivered. */
interface FoundScope {
  held: HeldScope
  manifest: DeliveryManifest | null
}

/**
 * Brings the deliveries in line with the files that a rollback has touched: what is gone is withdrawn, what has come
 * back is restored, and nothing is ever published. Done again after a crash, it answers the same.
 */
export async function reconcileDeliveriesAfterRollback(
  needs: ReconcileNeeds,
  { places, indexes }: { places: Places; indexes: MemberIndexes },
  store: DeliveryStore,
  workspace: Workspace,
  operation: UndoOperation,
): Promise<ReconciledDelivery[]> {
  const backupRef = operation.backupRef!
  const afterRef = operation.afterRef!
  const options = places.pointsOf(workspace.projectName)
  const deliveries = store.listDeliveries()
  if (deliveries.length === 0 || backupRef === afterRef) return []
  const { listSnapshotChanges } = needs.snapshots
  const changes = await listSnapshotChanges(workspace.workspacePath, backupRef, afterRef, options)
  const place = places.snapshot(workspace, afterRef)
  const items: ReconciledDelivery[] = []
  for (const delivery of deliveries) {
    const isTouched = changes.some(({ path }) =>
      delivery.sourceKind === 'file' ? path === delivery.sourceKey : isBelow(path, delivery.sourceKey),
    )
    const item = isTouched ? await reconcile(store, { place, indexes }, delivery, operation) : null
    if (item) items.push(item)
  }
  return items
}

async function reconcile(
  store: DeliveryStore,
  { place, indexes }: { place: SnapshotPlace; indexes: MemberIndexes },
  delivery: Delivery,
  operation: UndoOperation,
): Promise<ReconciledDelivery | null> {
  const { id: deliveryId, currentRevision } = delivery
  const current = store.getRevision(deliveryId, currentRevision)!
  if (current.createdByRequest === `${operation.opId}:${deliveryId}`) return describe(store, current)
  const contents = store
    .listRevisions(deliveryId)
    .filter(({ kind }) => kind !== 'withdraw')
    .reverse()
  const isActive = delivery.status === 'active'

  const found = await readScope(place, contents[0]!).catch((error) => {
    // What the files themselves are like won't change; everything else may be better next time.
    if (error instanceof DeliveryError && !isPointGone(error)) return error
    throw error
  })
  const conflict = (reason: string, more: Record<string, unknown> = {}): ReconciledDelivery | null => {
    if (!isActive) return null
    const candidates = contents.map(({ revision, treeDigest }) => ({ revision, treeDigest }))
    return { deliveryId, outcome: 'conflict', revision: null, reason, detail: { candidates, ...more } }
  }
  if (found instanceof DeliveryError) return conflict('scope_unreadable', { code: found.code })
  if (!found && !isActive) return null
  const restored = found && (await findRestored(contents, found, indexes))
  if (found && !restored) return conflict('no_matching_revision')
  if (restored && isActive && restored.revision === currentRevision) return null

  const revision = store.transact(() => {
    const undone = store.listUndoneRevisions(deliveryId)
    const undoes = store
      .listRevisions(deliveryId)
      .map(({ revision }) => revision)
      .filter((number) => number > (restored?.revision ?? 0) && !undone.has(number))
    const runId = operation.runId ? `undo:${operation.runId}` : 'undo'
    const cause = { sessionId: operation.sessionId, runId, origin: 'undo' }
    const number = store.commitUndo({
      opId: operation.opId,
      deliveryId,
      expectedStateSeq: delivery.stateSeq,
      undoes,
      ...cause,
      restored: restored ?? null,
    })
    // Their sessions have seen the withdrawal last, and would go on showing it.
    for (const { sessionId } of findUndoOrigins(store, deliveryId, undoes)) {
      const requestId = `${operation.opId}:${deliveryId}`
      store.addOccurrence({ ...cause, sessionId, deliveryId, revision: number, requestId })
    }
    return number
  })
  return describe(store, store.getRevision(deliveryId, revision)!)
}

function describe(store: DeliveryStore, revision: Revision): ReconciledDelivery {
  const { deliveryId, revision: number, kind, restoredFromRevision, undoes } = revision
  if (kind === 'withdraw') return { deliveryId, outcome: 'withdrawn', revision: number, reason: null }
  return {
    deliveryId,
    outcome: 'restored',
    revision: number,
    restoredFrom: restoredFromRevision,
    reason: null,
    revertedUndos: findUndoOrigins(store, deliveryId, undoes),
  }
}

/** The undos of runs by which these revisions came about, each once. */
function findUndoOrigins(
  store: DeliveryStore,
  deliveryId: string,
  revisions: readonly number[],
): UndoneRun[] {
  const found = new Map<string, UndoneRun>()
  for (const number of revisions) {
    const createdBy = store.getRevision(deliveryId, number)?.createdByRequest ?? ''
    const opId = createdBy.slice(0, createdBy.lastIndexOf(':'))
    const { sessionId, runId } = (opId.startsWith('dundo') && store.getUndoOp(opId)) || {}
    if (sessionId && runId) found.set(opId, { opId, sessionId, runId })
  }
  return [...found.values()]
}

async function readScope(place: SnapshotPlace, { declaration }: Revision): Promise<FoundScope | null> {
  const { source } = declaration!
  const manifest = source.kind === 'directory' ? await place.readManifest(source.root) : null
  const held = await place.readHeld(declaration!).catch((error) => {
    if (isUnavailable(error) && !isPointGone(error)) return null
    throw error
  })
  // A folder that was there before the delivery may stay; without the entry there is no delivery.
  const entry = manifest?.entry ?? entryOf(declaration!)
  if (held?.members.some(({ path }) => path === entry)) return { held, manifest }
  if (held?.isKeptOut(entry)) throw unsupported(entry, ' 被保护点的忽略规则排除')
  return null
}

const isUnavailable = (error: unknown): error is DeliveryError =>
  error instanceof DeliveryError && error.code === DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE

/** Not a path in it, but the whole protection point. */
const isPointGone = (error: DeliveryError) => isUnavailable(error) && !error.details.path

/** The newest revision that is what the scope holds. */
async function findRestored(
  revisions: readonly Revision[],
  { held, manifest }: FoundScope,
  indexes: MemberIndexes,
) {
  for (const revision of revisions) {
    if (!isDeclaredBy(manifest, revision)) continue
    // One whose list of members is lost can't be told from others, and is no reason to fail.
    if (await hasContentsOf(held, revision, indexes).catch(() => false)) return revision
  }
  return null
}

/**
 * The manifest tells only what its author wrote. A title that came with the submission, and the binding to a contract,
 * are no part of the files, and are taken from the revision itself.
 */
function isDeclaredBy(manifest: DeliveryManifest | null, revision: Revision): boolean {
  const { declaration, treeDigest } = revision
  if (!manifest || declaration?.source.kind !== 'directory') return true
  const { root } = declaration.source
  const declared = normalizeDeliveryDeclaration({ source: { kind: 'directory', root } }, { manifest })
  const { title, summary, contractBinding } = declaration
  const expected = {
    ...declared,
    title: manifest.title || title || revision.title || '',
    summary: manifest.summary || summary,
    contractBinding,
  }
  return revision.revisionDigest === revisionDigestOf(expected, treeDigest!)
}
