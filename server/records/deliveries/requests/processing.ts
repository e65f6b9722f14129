/*
 * Takes a request under a lease, captures its contents from a protection point, seals them by hash
 * and publishes them as a revision. The path runs through processInTurn: claim, catch up with
 * newer states, capture unless already sealed, publish unless merged, and put off whatever throws.
 * The steps hand their results on through the store, so a later step reads the request again
 * instead of trusting an older copy. The fence from the claim goes along as a condition of the
 * writes, which ties them to that claim.
 */
import { functionAtFirstUse } from '../../../base/async/atFirstUse.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import type { Versions } from '../../versions/index.ts'
import { type Capture, type Captured, entryOf } from '../content/capture.ts'
import { findDeletedInTheWay } from '../content/deletedScopes.ts'
import { findMember, type MemberIndexes } from '../content/memberIndexes.ts'
import type { Places } from '../content/places.ts'
import type { SnapshotPlace } from '../content/snapshotPlace.ts'
import { revisionDigestOf } from '../declaration/declaration.ts'
import { scopeOf } from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError, type DeliveryErrorCode } from '../deliveryError.ts'
import type { DeliveryEvents } from '../events.ts'
import type { DeliveryStore, DeliveryStores } from '../store/deliveryStores.ts'
import { isWithOtherServer } from '../store/owner.ts'
import { CLAIMABLE, type DeliveryRequest, LEASE_MS, type RequestPhase } from '../store/requests.ts'
import type { EntryFileRef, RevisionContract } from '../store/revisions.ts'
import type { FormerNameNeeds } from './formerName.ts'
import type { createStorageGuard } from './storageGuard.ts'

export interface ProcessingNeeds extends FormerNameNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  snapshots: Pick<Snapshots, 'isEarlierSnapshot'>
  versions: FormerNameNeeds['versions'] & Pick<Versions, 'registerDeliveredEntry'>
}

export interface ProcessingParts {
  /** This process, in the leases of its requests. */
  owner: string
  stores: DeliveryStores
  places: Places
  capture: Capture
  indexes: MemberIndexes
  storageGuard: ReturnType<typeof createStorageGuard>
  events: DeliveryEvents
}

/** Brings requests from their acceptance to their publication, as far as each can come. */
export interface Processing {
  /** Goes on with a request wherever it stands. Answers how it stands now. */
  processDeliveryRequest(
    projectName: string,
    requestId: string,
    options?: { workspacePath?: string },
  ): Promise<DeliveryRequest | null>
  /** The same for whoever has the workspace's turn already, and perhaps the protection point at hand. */
  processInTurn(
    workspace: { projectName: string; workspacePath: string | null },
    requestId: string,
    place?: SnapshotPlace,
  ): Promise<DeliveryRequest>
  /** Keeps what was captured with its request, unless another one stands for the same. False when it has ended. */
  seal(
    store: DeliveryStore,
    requestId: string,
    captured: Captured,
    only: { fence?: number; phases?: readonly RequestPhase[] },
  ): boolean
}

/** With doubled waits, the last attempt is some three hours after the first. */
const MAX_ATTEMPTS = 12
const RETRY_BASE_MS = 5000

/**
 * The module is imported on demand; the import at the top brings in its types alone.
 */
const findFormerDelivery = functionAtFirstUse(
  async () => (await import('./formerName.ts')).findFormerDelivery,
)

/** What the end of a run has found by itself: it never overrules what somebody delivered expressly. */
export const isFoundAtRunEnd = ({ origin }: Pick<DeliveryRequest, 'origin'>): boolean =>
  origin === 'discovery' || origin === 'skill_contract'

export function createProcessing(
  { log }: Pick<Environment, 'log'>,
  needs: ProcessingNeeds,
  { owner, stores, places, capture, indexes, storageGuard, events }: ProcessingParts,
): Processing {
  /** Reads the contents from their protection point. What takes longer than a lease keeps it. */
  async function captureFromPoint(
    store: DeliveryStore,
    workspacePath: string | null,
    { requestId, input, declaration }: DeliveryRequest,
    fence: number,
    known: SnapshotPlace | undefined,
  ): Promise<void> {
    const { projectName } = store
    // Sealed requests skip this method, so what remains without a snapshot, a folder or a
    // declaration can't be read. This code isn't one that putOff retries, so the request fails at
    // once.
    if (!workspacePath || input?.mode !== 'snapshot' || !declaration) {
      throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE, '工作空间不可读')
    }
    // Renewing at a third of the lease leaves time for another try when one renewal fails. The
    // error is caught here because nothing awaits a timer's callback, and a throw from it would be
    // an uncaught exception.
    const renewal = setInterval(() => {
      try {
        store.renewLease(requestId, fence)
      } catch (error) {
        log.warn('[Delivery] a lease could not be renewed', { requestId, error: messageOf(error) })
      }
    }, LEASE_MS / 3)
    try {
      // A place handed in by the caller spares opening the same point again.
      const place = known ?? places.snapshot({ projectName, workspacePath }, input.ref)
      const captured = await capture(place, declaration, storageGuard(store))
      // The answer can be ignored: processInTurn reads the request again and sees whether it was
      // sealed, merged or left alone.
      seal(store, requestId, captured, { fence })
    } finally {
      // Also after a failed capture, or the timer would go on renewing a lease that putOff has
      // given back.
      clearInterval(renewal)
    }
  }

  /** The outputs of a run follow each other between the same two points. */
  let lastCompared = { refs: '', isEarlier: false }
  // Remembers just the last pair, keyed by project and both refs. The new answer is stored after
  // the await, so a failed comparison isn't remembered.
  async function isEarlier(store: DeliveryStore, workspacePath: string, earlier: string, later: string) {
    const refs = `${store.projectName} ${earlier} ${later}`
    if (lastCompared.refs !== refs) {
      const options = places.pointsOf(store.projectName)
      const answer = await needs.snapshots.isEarlierSnapshot(workspacePath, earlier, later, options)
      lastCompared = { refs, isEarlier: answer }
    }
    return lastCompared.isEarlier
  }

  // Looking for a twin, claiming the key and writing the phase share one transaction, so that two
  // requests for the same contents can't both decide that they are the first.
  const seal: Processing['seal'] = (store, requestId, { indexHash, totalBytes }, only) =>
    store.transact(() => {
      const request = store.getRequest(requestId)!
      const { declaration, runId, sourceKind, sourceKey, input, origin } = request
      const sourceRef = input?.mode === 'snapshot' ? { sourceRef: input.ref } : {}
      // The run is part of the key: the same file with the same contents from two runs makes two
      // requests that don't merge, while a repeated request within one run does.
      const dedupeKey = contentHash([
        store.projectName,
        runId,
        sourceKind,
        sourceKey,
        request.declarationDigest,
        indexHash,
      ])
      // The ref of the snapshot is kept beside the sealed contents, because catchUp still asks for
      // the point of requests that were sealed long ago.
      const sealed = {
        input: { mode: 'sealed' as const, indexHash, totalBytes, ...sourceRef },
        indexHash,
        treeDigest: indexHash,
        revisionDigest: revisionDigestOf(declaration!, indexHash),
      }
      // An explicit twin comes first. When there is one, the key isn't claimed, so this request
      // doesn't hold it while standing aside.
      const explicit = findExplicitTwin(store, { ...request, ...sealed })
      const twin = explicit ?? store.claimDedupeKey(dedupeKey, requestId)
      // A merged request is done and gives up its lease; the twin's delivery and revision are
      // copied as they stand now. A sealed one keeps the lease, since publishing follows under the
      // same claim.
      const written = twin
        ? store.updateRequest(
            requestId,
            {
              ...sealed,
              phase: 'merged',
              mergedInto: twin.requestId,
              deliveryId: twin.deliveryId,
              revision: twin.revision,
              leaseOwner: null,
              leaseUntil: null,
            },
            only,
          )
        : store.updateRequest(requestId, { ...sealed, phase: 'sealed', dedupeKey }, only)
      // Nothing was written under the given conditions, so nothing is counted either.
      if (!written) return false
      if (twin) {
        events.countDeliveryEvent('merged', { origin, ...(explicit && { reason: 'explicit_run_revision' }) })
      } else {
        events.countDeliveryEvent('accepted', { origin })
      }
      return true
    })

  /**
   * The state on which a request from the end of a run is based. Runs that follow each other quickly are looked at
   * after both have ended: what was published from an older state of the files doesn't stand in the way of a newer one.
   */
  async function catchUp(
    store: DeliveryStore,
    workspacePath: string | null,
    request: DeliveryRequest,
    fence: number,
  ): Promise<void> {
    // The walk needs the revisions in rising order of stateSeq. With an expected state of 3 and
    // later revisions 4, found at a run's end from an earlier point, and 5, delivered expressly,
    // it accepts 4, stops at 5 and leaves 4 as the expected state.
    const delivery = store.findDeliveryBySource(request.sourceKind!, request.sourceKey!)
    const ref = pointOf(request)
    if (!workspacePath || !delivery || !ref || !isFoundAtRunEnd(request)) return
    let expected = request.expectedStateSeq ?? 0
    for (const { kind, stateSeq, createdByRequest } of store.listRevisions(delivery.id)) {
      if (stateSeq <= expected) continue
      const before = store.getRequest(createdByRequest)
      const refBefore = before && pointOf(before)
      // An undo, an express delivery or a revision without a known point ends the walk. Going on
      // past it would let this request build on a state that it must not overrule.
      if (kind !== 'publish' || !refBefore || !isFoundAtRunEnd(before)) break
      // The same point on both sides is accepted without asking the snapshots.
      if (refBefore !== ref && !(await isEarlier(store, workspacePath, refBefore, ref))) break
      expected = stateSeq
    }
    // It goes into the store because seal and publish read the expected state from there, not from
    // the request held by the caller.
    store.updateRequest(request.requestId, { expectedStateSeq: expected }, { fence })
  }

  async function publish(
    store: DeliveryStore,
    workspacePath: string | null,
    requestId: string,
    fence: number,
  ): Promise<void> {
    // Read anew, for it now has the hashes from seal and the expected state from catchUp.
    const request = store.getRequest(requestId)!
    const { declaration, indexHash, treeDigest, revisionDigest, sourceKind, sourceKey, input } = request
    const index = await indexes.loadMemberIndex(indexHash!)
    const scope = scopeOf(sourceKind!, sourceKey!)
    const former = await findFormerDelivery(needs, indexes, { store, workspacePath, scope, index })
    // The commit gets everything in one call and answers with a status. Without a folder nobody
    // can tell which files were deleted, so no older scope is offered for replacement.
    const outcome = store.commitPublish({
      requestId,
      fence,
      epoch: request.epoch,
      scope,
      former,
      replaces: workspacePath ? findDeletedInTheWay(workspacePath, scope, store.listActiveScopes()) : [],
      expectedStateSeq: request.expectedStateSeq ?? 0,
      declaration,
      indexHash,
      treeDigest,
      revisionDigest,
      entry: entryOf(declaration!),
      title: declaration!.title,
      summary: declaration!.summary,
      fileCount: index.members.length,
      totalBytes: input?.mode === 'sealed' ? input.totalBytes : null,
      contract: contractOf(request),
      sessionId: request.sessionId,
      runId: request.runId,
      origin: request.origin,
    })
    // Being superseded is a regular end and is merely counted. A conflict is thrown, so that
    // putOff writes it down as failed with the overlapping scopes in its details.
    if (outcome.status === 'superseded') {
      events.countDeliveryEvent('superseded', { origin: request.origin })
    } else if (outcome.status === 'conflict') {
      throw new DeliveryError(
        DELIVERY_ERROR_CODES.SCOPE_CONFLICT,
        `输出范围 ${sourceKey} 与已有交付范围重叠`,
        { conflicts: outcome.conflicts },
      )
    } else if (outcome.status === 'published') {
      // Comes after the commit, because the identity is attached to a revision that exists by
      // then.
      await bridgeRevisionEntry(store, outcome.deliveryId, outcome.revision, request)
    }
  }

  /** Gives the entry file its own identity, so that answers can cite it. A delivery is one without it, too. */
  async function bridgeRevisionEntry(
    store: DeliveryStore,
    deliveryId: string,
    number: number,
    { runId, sessionId }: Pick<DeliveryRequest, 'runId' | 'sessionId'>,
  ): Promise<EntryFileRef | null> {
    const { projectName } = store
    try {
      const revision = store.getRevision(deliveryId, number)
      if (!revision?.indexHash || !revision.declaration) return null
      // A second call finds the identity already set and registers nothing.
      if (revision.entryFileRef) return revision.entryFileRef
      const { source } = revision.declaration
      const member = findMember(await indexes.loadMemberIndex(revision.indexHash), revision.entry!)
      if (!member) return null
      // Members of a folder have paths relative to its root: root "out" and member "a/b.txt" give
      // "out/a/b.txt".
      const fileRef = await needs.versions.registerDeliveredEntry({
        workspaceId: projectName,
        relPath: source.kind === 'file' ? source.path : `${source.root}/${member.path}`,
        contentHash: member.sha256,
        sizeBytes: member.sizeBytes,
        runId,
        conversationId: sessionId,
      })
      if (fileRef) store.setRevisionEntryFileRef(deliveryId, number, fileRef)
      return fileRef
    } catch (error) {
      // Swallowed on purpose: thrown further, it would reach putOff, which would treat a published
      // request as failed.
      const facts = { projectName, deliveryId, revision: number, error: messageOf(error) }
      log.warn('[Delivery] entry file bridge skipped', facts)
      return null
    }
  }

  /** What may be better later is tried again, at growing intervals; the rest has failed. */
  function putOff(
    store: DeliveryStore,
    { requestId, attempt }: DeliveryRequest,
    fence: number,
    error: unknown,
  ) {
    // Unknown errors come back as STORAGE_UNAVAILABLE and thus count as passing. Other codes, such
    // as a scope conflict, fail at the first attempt.
    const { errorCode, errorDetail } = describeFailure(log, error)
    const canPass = errorCode === DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE && attempt < MAX_ATTEMPTS
    // Attempt 1 waits 5 s, attempt 2 10 s, attempt 3 20 s, and attempt 11 5120 s. Attempt 12 waits
    // no more and fails; the waits add up to 10235 s.
    const wait = RETRY_BASE_MS * 2 ** (Math.max(attempt, 1) - 1)
    const written = store.updateRequest(
      requestId,
      {
        errorCode,
        errorDetail,
        leaseOwner: null,
        leaseUntil: null,
        phase: canPass ? 'retry_wait' : 'failed',
        nextAttemptAt: canPass ? new Date(Date.now() + wait).toISOString() : null,
      },
      { fence },
    )
    if (written) events.countDeliveryEvent(canPass ? 'retry' : 'failed', { code: errorCode })
  }

  /** Whoever was killed in the middle of it doesn't come back before the lease ends. */
  function takeFromTheDead(store: DeliveryStore, requestId: string): void {
    // The lease is taken away under the fence just read, so a claim made in between isn't undone.
    // A missing request has no owner and ends here, too.
    const { leaseOwner = null, fence } = store.getRequest(requestId) ?? {}
    if (leaseOwner === null || leaseOwner === owner || isWithOtherServer(leaseOwner, owner)) return
    store.updateRequest(requestId, { leaseOwner: null, leaseUntil: null }, { fence, phases: CLAIMABLE })
  }

  // The caller must hold the project's turn. The dead owner's lease has to go before the claim,
  // which it would otherwise block until it ends.
  const processInTurn: Processing['processInTurn'] = async (workspace, requestId, place) => {
    const { projectName, workspacePath } = workspace
    const store = stores.of(projectName)
    takeFromTheDead(store, requestId)
    const fence = store.claimRequest(requestId, owner)
    // Not to be had now, whether it has ended, waits or is held elsewhere; the answer is how it
    // stands.
    if (fence === null) return store.getRequest(requestId)!
    const request = store.getRequest(requestId)!
    try {
      // Must precede the sealing: the search for an explicit twin compares the expected state with
      // that of the delivery.
      await catchUp(store, workspacePath, request, fence)
      // After a failed publication the sealed contents are still there, and a retry goes straight
      // to publishing.
      if (!request.indexHash) await captureFromPoint(store, workspacePath, request, fence, place)
      // The capture may have merged the request, or written nothing, in which case there is no
      // hash and nothing to publish.
      const { phase, indexHash } = store.getRequest(requestId)!
      if (indexHash && phase !== 'merged') await publish(store, workspacePath, requestId, fence)
    } catch (error) {
      putOff(store, request, fence, error)
    }
    events.dispatchDeliveryOutbox(projectName)
    return store.getRequest(requestId)!
  }

  return {
    seal,
    processInTurn,
    processDeliveryRequest: (projectName, requestId, { workspacePath } = {}) =>
      stores.inTurn(projectName, async () => {
        // Asked before anything else, so that a project without a store isn't given one for an
        // unknown request.
        if (!stores.existing(projectName)?.getRequest(requestId)) return null
        // The folder may be null. Sealed contents can be published all the same; unsealed ones
        // fail as unavailable.
        const folder = workspacePath ?? (await needs.catalogue.resolveProjectFullPath(projectName))
        return processInTurn({ projectName, workspacePath: folder }, requestId)
      }),
  }
}

/** The protection point from which the contents come; none when they were read from the folder. */
export const pointOf = ({ input }: DeliveryRequest): string | null =>
  input?.mode === 'snapshot' ? input.ref : input?.mode === 'sealed' ? (input.sourceRef ?? null) : null

/** Expressly delivered by the same run, with the same contents: its title stands, whatever a skill promised. */
function findExplicitTwin(store: DeliveryStore, request: DeliveryRequest): DeliveryRequest | null {
  const { origin, runId, sourceKind, sourceKey, treeDigest, expectedStateSeq, epoch } = request
  if (origin !== 'skill_contract' || !runId) return null
  const delivery = store.findDeliveryBySource(sourceKind!, sourceKey!)
  // The twin has to be what the delivery shows right now: same state, same epoch, same contents.
  // Otherwise merging would point to a revision that has been replaced or withdrawn.
  if (delivery?.status !== 'active' || delivery.stateSeq !== expectedStateSeq) return null
  if (store.getPublicationControl().epoch !== epoch) return null
  if (store.getRevision(delivery.id, delivery.currentRevision)?.treeDigest !== treeDigest) return null
  for (const occurrence of store.listRunOccurrences(runId)) {
    // Other revisions that the run has left behind don't count, even of the same delivery.
    if (occurrence.delivery_id !== delivery.id || occurrence.revision !== delivery.currentRevision) continue
    const twin = store.getRequest(occurrence.request_id)
    if (twin?.phase === 'published' && twin.runId === runId && !isFoundAtRunEnd(twin)) return twin
  }
  return null
}

function contractOf({ declaration }: DeliveryRequest): RevisionContract {
  const binding = declaration?.contractBinding
  return binding ? { status: 'bound', ...binding } : { status: 'not_applicable' }
}

/** An error of ours names no path and no table to whoever delivers; the log has it in full. */
export function describeFailure(
  log: Environment['log'],
  error: unknown,
): { errorCode: DeliveryErrorCode; errorDetail: Record<string, unknown> } {
  // The message and details of a DeliveryError reach the receipt as they are, so they must be fit
  // for whoever delivers.
  if (error instanceof DeliveryError) {
    return { errorCode: error.code, errorDetail: { message: error.message, ...error.details } }
  }
  log.error('[Delivery] a delivery could not be kept:', error)
  return {
    errorCode: DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE,
    errorDetail: { message: '交付内容暂时无法封存' },
  }
}
