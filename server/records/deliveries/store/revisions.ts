/*
 * Keeps the present state of a delivery in one row and its history in numbered revisions, and
 * moves both on together in a single step. A publication first checks the fence of its request,
 * the epoch, a running undo and the expected state, then conflicts with other active scopes, and
 * only after that writes. An undo adds revisions in the same way, but only for the operation that
 * holds the workspace. Publishing, undoing and handing over to a successor each run in a
 * transaction that also records who saw the result and announces it.
 */
import type { ContractBinding } from '../declaration/contractBinding.ts'
import type { DeliveryDeclaration } from '../declaration/declaration.ts'
import {
  type ActiveScope,
  findScopeConflicts,
  type Scope,
  type ScopeConflict,
  scopeOf,
} from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES } from '../deliveryError.ts'
import type { Occurrences } from './occurrences.ts'
import type { Outbox } from './outbox.ts'
import type { Requests } from './requests.ts'
import type { UndoOperations } from './undoOperations.ts'
import { newId, now, readJson, toJson, type WorkspaceDatabase } from './workspaceDatabase.ts'

export interface Delivery {
  id: string
  workspaceId: string
  sourceKind: Scope['kind']
  sourceKey: string
  /**
   * Zero only between the insertion of the row and its first revision, both of which happen in one
   * transaction.
   */
  currentRevision: number
  /** One more with every revision. Whoever publishes says on which state the work was based. */
  stateSeq: number
  /**
   * A withdrawn delivery keeps its row, so publishing the same source again goes on with its id
   * and its numbers.
   */
  status: 'active' | 'withdrawn'
  createdAt: string
  updatedAt: string
}

/** The file of the entry, by its own identity. */
export interface EntryFileRef {
  fileId: string
  version: number
  cite: string
}

export type RevisionContract = { status: 'not_applicable' } | ({ status: 'bound' } & ContractBinding)

/** What a revision consists of; a withdrawal has none of it. */
export interface RevisionContent {
  declaration: DeliveryDeclaration | null
  indexHash: string | null
  treeDigest: string | null
  revisionDigest: string | null
  entry: string | null
  title: string | null
  summary: string | null
  fileCount: number | null
  totalBytes: number | null
  contract: RevisionContract | null
}

export interface Revision extends RevisionContent {
  deliveryId: string
  revision: number
  kind: 'publish' | 'withdraw' | 'restore'
  stateSeq: number
  /**
   * Set only when an undo brings content back; the content itself is copied into this revision.
   */
  restoredFromRevision: number | null
  /** Earlier revisions whose effect this one takes back. */
  undoes: number[]
  entryFileRef: EntryFileRef | null
  /** A request, or an undo operation and the delivery, with a colon in between. */
  createdByRequest: string | null
  createdAt: string
}

interface Cause {
  sessionId: string | null
  runId: string | null
  origin: string
}

/** The delivery of a file under its former name, and what it held, as it reads under the new one. */
export interface FormerDelivery {
  deliveryId: string
  content: RevisionContent
}

export interface PublishCommit extends Cause, RevisionContent {
  requestId: string
  /**
   * Has to equal the one stored with the request. A later `claimRequest` raises that one, and this
   * commit then ends as `fenced`.
   */
  fence: number
  /** When the contents were accepted. An undo since then has the last word. */
  epoch: number
  scope: Scope
  /** Goes on as this one. */
  former: FormerDelivery | null
  /** Deliveries in its way that nobody can make any more. */
  replaces: readonly string[]
  /**
   * Zero for a source that has no delivery yet. A withdrawn delivery still counts, with the number
   * it had reached.
   */
  expectedStateSeq: number
}

export interface UndoCommit extends Cause {
  opId: string
  deliveryId: string
  expectedStateSeq: number
  undoes: number[]
  /** Whose content comes back; none withdraws the delivery. */
  restored: Revision | null
}

/**
 * Only `published` and `superseded` end the request. With `fenced` and `conflict` nothing has been
 * written, and what becomes of the request is up to the caller.
 */
export type PublishOutcome =
  | { status: 'published'; deliveryId: string; revision: number }
  /** Somebody else has the request. */
  | { status: 'fenced' }
  /** The delivery, or the whole workspace, has gone on since. */
  | { status: 'superseded' }
  | { status: 'conflict'; conflicts: ScopeConflict[] }

/** The deliveries of a workspace and their history, to which only these two ways lead. */
export interface Revisions {
  /**
   * Publishes what a request has sealed and ends the request, in one transaction: after a crash there is all of it
   * or nothing. The same content as the current revision is published without a new one.
   */
  commitPublish(commit: PublishCommit): PublishOutcome
  /** Withdraws or restores a delivery while the undo operation holds the workspace. Answers the new revision. */
  commitUndo(commit: UndoCommit): number
  /** Withdraws a delivery that goes on as another one, which its sessions see in its place. */
  leaveToSuccessor(deliveryId: string, successor: Pick<Scope, 'kind' | 'path'>): void
  /**
   * Null finds nothing, because in SQL a comparison with NULL never holds; the same goes for the
   * revision number in `getRevision`.
   */
  getDelivery(deliveryId: string | null): Delivery | null
  findDeliveryBySource(kind: string, key: string): Delivery | null
  getRevision(deliveryId: string, revision: number | null): Revision | null
  /** The first one first. */
  listRevisions(deliveryId: string): Revision[]
  /** The newest that isn't a withdrawal. */
  getLatestContentRevision(deliveryId: string, options?: { atOrBelow?: number }): Revision | null
  /** The numbers of those that a later one took back, unless that was itself taken back. */
  listUndoneRevisions(deliveryId: string): Set<number>
  listActiveScopes(): ActiveScope[]
  listDeliveries(): Delivery[]
  setRevisionEntryFileRef(deliveryId: string, revision: number, fileRef: EntryFileRef | null): boolean
  /** The last changed first, after the cursor: the time of the change, a vertical bar and the id. */
  listProjectDeliveryRows(options: { afterUpdatedAt: string | null; limit: number }): Delivery[]
}

/**
 * The aliases are the field names of `Delivery`, so rows are handed out as they are. A new field
 * needs its column here.
 */
const SELECT_DELIVERY = `
  SELECT id, workspace_id AS workspaceId, source_kind AS sourceKind, source_key AS sourceKey,
    current_revision AS currentRevision, state_seq AS stateSeq, status, created_at AS createdAt,
    updated_at AS updatedAt
  FROM deliveries`

/**
 * Four of these columns arrive as JSON text under the names of their fields, and `toRevision` has
 * to parse them before a row is a `Revision`.
 */
const SELECT_REVISION = `
  SELECT delivery_id AS deliveryId, revision, kind, state_seq AS stateSeq, declaration_json AS declaration,
    index_hash AS indexHash, tree_digest AS treeDigest, revision_digest AS revisionDigest, entry, title, summary,
    file_count AS fileCount, total_bytes AS totalBytes, restored_from_revision AS restoredFromRevision,
    undoes_json AS undoes, contract_json AS contract, entry_file_ref_json AS entryFileRef,
    created_by_request AS createdByRequest, created_at AS createdAt
  FROM delivery_revisions`

type JsonField = 'declaration' | 'undoes' | 'contract' | 'entryFileRef'
type RevisionRow = Omit<Revision, JsonField> & Record<JsonField, string | null>

/**
 * Spelled out in full because the insert in `append` names each of these fields as a parameter and
 * needs a value for it, even if that is null.
 */
const NO_CONTENT: RevisionContent = {
  declaration: null,
  indexHash: null,
  treeDigest: null,
  revisionDigest: null,
  entry: null,
  title: null,
  summary: null,
  fileCount: null,
  totalBytes: null,
  contract: null,
}

export function createRevisions(
  database: WorkspaceDatabase,
  {
    getRequest,
    updateRequest,
    getPublicationControl,
    addOccurrence,
    listSessionsOf,
    announce,
  }: Requests & UndoOperations & Occurrences & Outbox,
): Revisions {
  const { projectName, prepare, transact } = database

  const getDelivery: Revisions['getDelivery'] = (deliveryId) =>
    prepare<Delivery>(`${SELECT_DELIVERY} WHERE id = ?`).get(deliveryId) ?? null

  // Finds withdrawn deliveries too, on which publishing relies: a second row for the same source
  // would break the unique key of the table.
  const findDeliveryBySource: Revisions['findDeliveryBySource'] = (kind, key) =>
    prepare<Delivery>(`${SELECT_DELIVERY} WHERE source_kind = ? AND source_key = ?`).get(kind, key) ?? null

  const selectRevisions = (rest: string, ...values: unknown[]): Revision[] =>
    prepare<RevisionRow>(`${SELECT_REVISION} ${rest}`)
      .all(...values)
      .map(toRevision)

  const getRevision: Revisions['getRevision'] = (deliveryId, revision) =>
    selectRevisions('WHERE delivery_id = ? AND revision = ?', deliveryId, revision)[0] ?? null

  const listDeliveries = () => prepare<Delivery>(`${SELECT_DELIVERY} ORDER BY source_key, source_kind`).all()

  // The left join keeps an active delivery in the list even if its current revision can't be
  // found; entry and declaration are null then.
  const listActiveScopes = (): ActiveScope[] =>
    prepare<{
      kind: Scope['kind']
      path: string
      id: string
      entry: string | null
      declaration: string | null
    }>(`
      SELECT source_kind AS kind, source_key AS path, id, entry, declaration_json AS declaration
      FROM deliveries LEFT JOIN delivery_revisions ON delivery_id = id AND revision = current_revision
      WHERE status = 'active' ORDER BY source_key, source_kind`)
      .all()
      .map(({ kind, path, id, entry, declaration }) => ({
        ...scopeOf(kind, path),
        deliveryId: id,
        entry,
        declaration: readJson(declaration),
      }))

  // The row starts with the defaults of the table: active, revision 0, state 0. Callers have to
  // `append` in the same transaction, or an active delivery without any content would remain. The
  // first publication thus becomes revision 1 with state 1.
  function createDelivery({ kind, path }: Scope): Delivery {
    const id = newId('dlv')
    const time = now()
    prepare(`
      INSERT INTO deliveries (id, workspace_id, source_kind, source_key, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?)`).run(id, projectName, kind, path, time, time)
    return getDelivery(id)!
  }

  /** Adds a revision and makes it the current one, which is how a delivery changes. */
  function append(
    { id, currentRevision, stateSeq }: Delivery,
    kind: Revision['kind'],
    content: RevisionContent,
    {
      createdBy,
      undoes = [],
      restoredFrom = null,
    }: { createdBy: string; undoes?: number[]; restoredFrom?: number | null },
  ): number {
    // Counts on from the row passed in, which therefore has to be freshly read. With a stale one
    // the number would exist already, and the primary key would refuse the insert.
    const revision = currentRevision + 1
    const time = now()
    // The content is spread first so that the values below win. A restored revision brings its own
    // `revision`, `kind`, `stateSeq` and `undoes`, which must not get into the new row.
    prepare(`
      INSERT INTO delivery_revisions
        (delivery_id, revision, kind, state_seq, declaration_json, index_hash, tree_digest, revision_digest, entry,
         title, summary, file_count, total_bytes, restored_from_revision, undoes_json, contract_json,
         created_by_request, created_at)
      VALUES (@id, @revision, @kind, @stateSeq, @declaration, @indexHash, @treeDigest, @revisionDigest, @entry,
        @title, @summary, @fileCount, @totalBytes, @restoredFrom, @undoes, @contract, @createdBy, @time)`).run(
      {
        ...content,
        id,
        revision,
        kind,
        stateSeq: stateSeq + 1,
        restoredFrom,
        createdBy,
        time,
        declaration: toJson(content.declaration),
        contract: toJson(content.contract),
        undoes: undoes.length > 0 ? toJson(undoes) : null,
      },
    )
    // Raising `state_seq` here is what makes publications and undos that were based on the former
    // state fail their check.
    prepare(
      'UPDATE deliveries SET current_revision = ?, state_seq = ?, status = ?, updated_at = ? WHERE id = ?',
    ).run(revision, stateSeq + 1, kind === 'withdraw' ? 'withdrawn' : 'active', time, id)
    return revision
  }

  // The revision names its successor instead of a request, so `createdByRequest` can't be looked
  // up as a request id here.
  function withdrawFor(successorId: string, delivery: Delivery): void {
    append(delivery, 'withdraw', NO_CONTENT, { createdBy: `successor:${successorId}` })
    announce(delivery.id, 'withdrawn')
  }

  // Also called by `goOnAs` inside the transaction of `commitPublish`, so it has to work nested in
  // another one.
  const leaveToSuccessor: Revisions['leaveToSuccessor'] = (deliveryId, { kind, path }) =>
    transact(() => {
      const delivery = getDelivery(deliveryId)
      const successor = findDeliveryBySource(kind, path)
      const isHeld = getPublicationControl().activeUndo !== null
      // Does nothing, without an error, unless both are active and no undo runs. A second call
      // therefore changes nothing, as the delivery is withdrawn by then.
      if (isHeld || delivery?.status !== 'active' || successor?.status !== 'active') return
      withdrawFor(successor.id, delivery)
      const seen = { runId: null, deliveryId: successor.id, revision: successor.currentRevision }
      // Each session that knew the old delivery gets an occurrence of the successor's current
      // revision, so that it doesn't lose sight of the work. No run or request is named, since
      // none produced it.
      for (const sessionId of listSessionsOf(deliveryId)) {
        addOccurrence({ ...seen, sessionId, requestId: null, origin: 'successor' })
      }
      announce(successor.id, 'occurrence')
    })

  // Puts the former content under the new scope first, because `leaveToSuccessor` only withdraws
  // in favour of an active successor. With a new name, revision 1 holds the former content and the
  // publication that follows becomes revision 2, or stays at 1 if its digest is the same.
  function goOnAs(scope: Scope, { deliveryId, content }: FormerDelivery): void {
    if (getDelivery(deliveryId)?.status !== 'active') return
    const delivery = findDeliveryBySource(scope.kind, scope.path) ?? createDelivery(scope)
    append(delivery, 'publish', content, { createdBy: `formerly:${deliveryId}` })
    leaveToSuccessor(deliveryId, scope)
  }

  return {
    getDelivery,
    findDeliveryBySource,
    leaveToSuccessor,
    getRevision,
    listActiveScopes,
    listDeliveries,

    commitPublish: (commit) =>
      transact(() => {
        const { requestId, fence, scope, expectedStateSeq, sessionId, runId, origin } = commit
        // A request that doesn't exist ends here as well, since its fence is undefined. This comes
        // before any write, so a worker that was overtaken can't even mark the request as
        // superseded.
        if (getRequest(requestId)?.fence !== fence) return { status: 'fenced' }
        const currentStateSeq = findDeliveryBySource(scope.kind, scope.path)?.stateSeq ?? 0
        const { epoch, activeUndo } = getPublicationControl()
        // Say the work was based on state 4: if another publication has raised it to 5 since, this
        // one is superseded, whatever it contains.
        if (activeUndo || epoch !== commit.epoch || currentStateSeq !== expectedStateSeq) {
          updateRequest(requestId, {
            phase: 'superseded',
            errorCode: DELIVERY_ERROR_CODES.SUPERSEDED,
            errorDetail: { expectedStateSeq, currentStateSeq },
            leaseOwner: null,
            leaseUntil: null,
          })
          return { status: 'superseded' }
        }
        const isReplaced = ({ deliveryId }: ActiveScope) => commit.replaces.includes(deliveryId)
        // Read once, before anything is written, and used again below for the withdrawals.
        const activeScopes = listActiveScopes()
        const conflicts = findScopeConflicts(
          scope,
          activeScopes.filter((other) => !isReplaced(other)),
        )
        // Has to come before `goOnAs`, which already writes: returning later would leave those
        // writes in place, as a return doesn't undo a transaction.
        if (conflicts.length > 0) return { status: 'conflict', conflicts }

        if (commit.former) goOnAs(scope, commit.former)
        // Looked up only now, since `goOnAs` may have created this delivery or added a revision to
        // it.
        const delivery = findDeliveryBySource(scope.kind, scope.path)
        const current = delivery && getRevision(delivery.id, delivery.currentRevision)
        // A withdrawn delivery never counts as unchanged. Publishing its old content again needs a
        // new revision to make it active.
        const isUnchanged = delivery?.status === 'active' && current?.revisionDigest === commit.revisionDigest
        const { id } = delivery ?? createDelivery(scope)
        const revision = isUnchanged
          ? delivery.currentRevision
          : append(getDelivery(id)!, 'publish', commit, { createdBy: requestId })
        // The scopes come from the list read above, but each delivery is read anew, because
        // `append` counts on from its present numbers.
        for (const other of activeScopes.filter(isReplaced)) withdrawFor(id, getDelivery(other.deliveryId)!)
        // Recorded even if the content is unchanged: another session or run may have made the same
        // thing. Only when that occurrence is new is there something to announce.
        const isNew = addOccurrence({ sessionId, runId, deliveryId: id, revision, requestId, origin })
        if (!isUnchanged) announce(id, 'published')
        else if (isNew) announce(id, 'occurrence')
        // Needs no condition on the fence, which was checked in this same transaction. Errors of
        // earlier attempts are cleared.
        updateRequest(requestId, {
          phase: 'published',
          deliveryId: id,
          revision,
          errorCode: null,
          errorDetail: null,
          leaseOwner: null,
          leaseUntil: null,
        })
        return { status: 'published', deliveryId: id, revision }
      }),

    commitUndo: ({ opId, deliveryId, expectedStateSeq, undoes, restored, ...cause }) =>
      transact(() => {
        const delivery = getDelivery(deliveryId)
        // Throws instead of answering an outcome, unlike publishing: the operation is supposed to
        // hold the workspace, so a changed state means its plan no longer fits.
        if (getPublicationControl().activeUndo !== opId || delivery?.stateSeq !== expectedStateSeq) {
          throw new Error(`The undo ${opId} no longer holds the delivery ${deliveryId}`)
        }
        // One operation can change several deliveries, so its id alone wouldn't tell their
        // revisions apart.
        const requestId = `${opId}:${deliveryId}`
        // History isn't cut off. If revision 3 is undone and 2 comes back, revision 4 is added
        // with the content of 2, `restoredFromRevision` 2 and `undoes` [3].
        const revision = restored
          ? append(delivery, 'restore', restored, {
              createdBy: requestId,
              undoes,
              restoredFrom: restored.revision,
            })
          : append(delivery, 'withdraw', NO_CONTENT, { createdBy: requestId, undoes })
        addOccurrence({ ...cause, deliveryId, revision, requestId })
        announce(deliveryId, restored ? 'restored' : 'withdrawn')
        return revision
      }),

    listRevisions: (deliveryId) => selectRevisions('WHERE delivery_id = ? ORDER BY revision', deliveryId),

    // Restored revisions count, as they carry content of their own. Without a bound the search
    // starts at the newest.
    getLatestContentRevision: (deliveryId, { atOrBelow = Number.MAX_SAFE_INTEGER } = {}) =>
      selectRevisions(
        "WHERE delivery_id = ? AND revision <= ? AND kind <> 'withdraw' ORDER BY revision DESC LIMIT 1",
        deliveryId,
        atOrBelow,
      )[0] ?? null,

    // Goes from the newest to the oldest, so whether a revision was itself undone is known before
    // its own undoing counts. If 4 undid 3 and 5 undid 4, then 5 adds 4, 4 is skipped, and 3 is in
    // effect again: the answer is {4}.
    listUndoneRevisions(deliveryId) {
      const undone = new Set<number>()
      const sql =
        'SELECT revision, undoes_json AS undoes FROM delivery_revisions WHERE delivery_id = ? ORDER BY revision DESC'
      for (const row of prepare<{ revision: number; undoes: string | null }>(sql).all(deliveryId)) {
        if (undone.has(row.revision)) continue
        for (const number of readJson<number[]>(row.undoes) ?? []) undone.add(number)
      }
      return undone
    },

    // The one change made to a revision after its insertion. It raises no state, so it doesn't
    // supersede work under way.
    setRevisionEntryFileRef: (deliveryId, revision, fileRef) =>
      prepare(
        'UPDATE delivery_revisions SET entry_file_ref_json = ? WHERE delivery_id = ? AND revision = ?',
      ).run(toJson(fileRef), deliveryId, revision).changes > 0,

    // The cursor is compared as text in the same order as the sorting, which needs times of equal
    // length. The id separates deliveries changed at the same moment, and the row at the cursor
    // isn't repeated.
    listProjectDeliveryRows: ({ afterUpdatedAt, limit }) =>
      prepare<Delivery>(`
        ${SELECT_DELIVERY} WHERE @after IS NULL OR updated_at || '|' || id < @after
        ORDER BY updated_at DESC, id DESC LIMIT @limit`).all({ after: afterUpdatedAt, limit }),
  }
}

/**
 * `append` stores an empty `undoes` as null, which becomes an empty list again here.
 */
function toRevision(row: RevisionRow): Revision {
  return {
    ...row,
    declaration: readJson(row.declaration),
    undoes: readJson(row.undoes) ?? [],
    contract: readJson(row.contract),
    entryFileRef: readJson(row.entryFileRef),
  }
}
