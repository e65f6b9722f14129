/*
 * Turns what a caller says of an output into a stored request and takes that request on to its
 * publication. A submission first looks for a request it repeats; otherwise it waits for the
 * workspace's turn, settles declaration and scope, stores the request, captures and seals the
 * contents, and hands over to `processInTurn`. Preparing stores an open request without contents,
 * which a later submission completes. The request's phase in the store is the shared state: an
 * existing request is written to only while it is open, so an undo or a cancellation in between is
 * never overwritten.
 */
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import type { Capture } from '../content/capture.ts'
import { findDeletedInTheWay } from '../content/deletedScopes.ts'
import { getDeliveryBudgets } from '../content/limits.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { SnapshotPlace } from '../content/snapshotPlace.ts'
import { type ContractValidation, contractBindingFromValidation } from '../declaration/contractBinding.ts'
import {
  type DeliveryDeclaration,
  declarationDigest,
  normalizeDeliveryDeclaration,
} from '../declaration/declaration.ts'
import type { DeliveryManifest } from '../declaration/manifest.ts'
import {
  type ActiveScope,
  findScopeConflicts,
  resolveDeclarationScope,
  type Scope,
  scopeOf,
  scopeOfDeclaration,
} from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryEvents } from '../events.ts'
import type { DeliveryStore, DeliveryStores } from '../store/deliveryStores.ts'
import type { DeliveryRequest, RequestOrigin, RequestPatch } from '../store/requests.ts'
import type { PublicationBaseline } from '../store/undoOperations.ts'
import { newId } from '../store/workspaceDatabase.ts'
import { describeFailure, type Processing } from './processing.ts'
import { type DeliveryReceipt, describeDeliveryRequest } from './receipts.ts'
import type { createStorageGuard } from './storageGuard.ts'

interface Requester extends Workspace {
  sessionId?: string | null | undefined
  runId?: string | null | undefined
  actor?: unknown
  /**
   * A call with a key that is stored already gets the request of the earlier call, not a second
   * one.
   */
  idempotencyKey?: string | null | undefined
}

export interface PrepareInput extends Requester {
  source: unknown
  title?: string | undefined
  summary?: string | undefined
}

export interface SubmitInput extends Requester {
  origin?: RequestOrigin | undefined
  /** Left out with a handle, which has its own. */
  source?: unknown
  title?: string | undefined
  summary?: string | undefined
  /** A handle that was prepared earlier. */
  requestId?: string | null | undefined
  /** What the skills' contracts say of this output. */
  contract?: { validation: ContractValidation; artifactType: string } | undefined
  /** Reads from a protection point, and goes by how far the deliveries were then. */
  snapshot?: { place: SnapshotPlace; ref: string; baseline: PublicationBaseline } | undefined
}

/** The way into the deliveries, for scripts, tools and the end of a run. */
export interface Submission {
  /** Fixes what will be written, before it is written. */
  prepareDeliveryOutput(input: PrepareInput): DeliveryReceipt
  /**
   * Delivers one output. Fails only for who uses the key or the handle of somebody else; every other failure is kept
   * with the request and told in its receipt.
   */
  submitDeliveryOutput(input: SubmitInput): Promise<DeliveryReceipt>
}

interface Parts extends Pick<Processing, 'processInTurn' | 'seal'> {
  /**
   * Stored as `leaseOwner` with each request that is made here.
   */
  owner: string
  stores: DeliveryStores
  places: Places
  capture: Capture
  storageGuard: ReturnType<typeof createStorageGuard>
  events: DeliveryEvents
}

export function createSubmission(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  parts: Parts,
): Submission {
  const { stores, places, capture, storageGuard, events, owner, processInTurn, seal } = parts

  /**
   * One attempt, in the workspace's turn; null when somebody has used the same key meanwhile, whose request then counts.
   * Between two waits nothing is taken for granted: an undo or another process may have ended the request.
   */
  async function submitInTurn(input: SubmitInput): Promise<DeliveryRequest | null> {
    const store = stores.of(input.projectName)
    // Looked up again, because another call may have stored or finished this request while this
    // one waited for its turn.
    const handle = findStored(store, input)
    if (handle && handle.phase !== 'open') return handle
    let request = handle
    // Grows with each step below, so that a failure is stored with as much of the source as was
    // known by then.
    let known: RequestPatch = {}
    try {
      if (handle) assertSameSource(handle, input)
      const place = input.snapshot?.place ?? places.workspace(input)
      let declaration = handle?.declaration ?? declare(input)
      // Also a folder whose manifest is faulty is told by its name.
      known = describeDeclaration(declaration)
      // The first declaration is needed to know which folder to read the manifest from; the second
      // takes the manifest in. A handle keeps the declaration it was prepared with.
      if (!handle?.declaration && declaration.source.kind === 'directory') {
        declaration = declare(input, await place.readManifest(declaration.source.root))
        known = describeDeclaration(declaration)
      }
      // Read after the wait for the manifest, so that scopes that came or went meanwhile are
      // counted.
      const activeScopes = store.listActiveScopes()
      const aim = resolveDeclarationScope(declaration, activeScopes)
      if (aim.kind === 'member_ref') {
        // Fails for a file that isn't there.
        await place.open(declaration).list(getDeliveryBudgets(variables))
        // The file belongs to a folder that is delivered already, so nothing is captured. With
        // out/w delivered, out/w/data/a.json is stored as the member data/a.json of that delivery.
        const { deliveryId, memberPath } = aim
        return save(store, input, handle, { ...known, phase: 'member_ref', deliveryId, memberPath })
      }
      // The scope found may be wider than the one asked for: the entry file of a delivered folder
      // stands for the whole folder. So the description is made anew.
      known = describeDeclaration(aim.declaration)
      const scope = scopeOfDeclaration(aim.declaration)
      assertFree(scope, activeScopes, input)

      // The baseline says how far the deliveries were when this output began: at the protection
      // point, at the handle's preparation, or else now. Taking the present one for a handle would
      // hide what was published since it was prepared.
      const baseline =
        input.snapshot?.baseline ??
        (handle?.input && 'baseline' in handle.input
          ? handle.input.baseline
          : store.capturePublicationBaseline())
      const accepted = save(store, input, handle, {
        ...known,
        phase: input.snapshot ? 'accepted' : 'open',
        input: input.snapshot ? { mode: 'snapshot', ref: input.snapshot.ref } : { baseline },
        expectedStateSeq: baseline.states[scope.key] ?? 0,
        epoch: baseline.epoch,
      })
      if (!accepted) return null
      // From here on a failure is written into this request; before, the catch block would have
      // made a new one.
      request = accepted
      // A snapshot isn't captured here; its place is passed on to `processInTurn`. A handle may
      // have been ended during the waits above, and then there is nothing to capture for.
      if (!input.snapshot && accepted.phase === 'open') {
        const captured = await capture(place, aim.declaration, storageGuard(store))
        // The capture takes time, so the phase is named again: a request that was cancelled
        // meanwhile must not be sealed.
        seal(store, accepted.requestId, captured, { phases: ['open'] })
      }
      // The await matters: without it a rejection would leave this function past the catch block
      // and never be stored.
      return await processInTurn(input, accepted.requestId, input.snapshot?.place)
    } catch (error) {
      // If no request exists yet, one is inserted as failed, so that the caller still gets a
      // receipt. One that has left the open phase stays as it is, and is returned that way.
      const failure = describeFailure(log, error)
      events.countDeliveryEvent('failed', { code: failure.errorCode })
      return save(store, input, request, { ...known, ...failure, phase: 'failed' })
    }
  }

  /** Writes into the open request, or makes one. Null when the key belongs to another request by now. */
  function save(
    store: DeliveryStore,
    input: SubmitInput,
    request: DeliveryRequest | null,
    patch: RequestPatch & { phase: DeliveryRequest['phase']; epoch?: number },
  ): DeliveryRequest | null {
    if (request) {
      // The epoch is set when a request is made and not changed later, so a handle keeps the one
      // from its preparation.
      const { epoch: _, ...changes } = patch
      // Whatever has ended it has the last word.
      store.updateRequest(request.requestId, changes, { phases: ['open'] })
      return store.getRequest(request.requestId)
    }
    const { sessionId = null, runId = null, actor = null, idempotencyKey = null, origin = 'tool' } = input
    const requestId = newId('dreq')
    const stored = store.insertRequest({
      requestId,
      sessionId,
      runId,
      actor,
      idempotencyKey,
      origin,
      leaseOwner: owner,
      ...patch,
    })
    // When the key is taken, the store gives back the request that has it. The fresh id tells
    // whether the insert was ours.
    return stored.requestId === requestId ? stored : null
  }

  return {
    prepareDeliveryOutput(input) {
      const { projectName, workspacePath, source, title, summary, idempotencyKey = null } = input
      if (!projectName) throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '缺少工作空间')
      const store = stores.of(projectName)
      const known = store.getRequestByIdempotencyKey(idempotencyKey)
      if (known) return describeDeliveryRequest(store, known)
      const extraSystemPrefixes = places.systemPrefixesFor(workspacePath)
      const declaration = normalizeDeliveryDeclaration({ source, title, summary }, { extraSystemPrefixes })
      const scope = scopeOfDeclaration(declaration)
      const { sessionId = null, runId = null, actor = null } = input
      // Open requests of other runs block their folders, though nothing is published from them
      // yet. Those of the same run don't count. With out/w open for r-1, r-2 can't prepare
      // out/w/inner.
      const handles = store.listRequestsByPhase(['open']).filter((request) => request.runId !== runId)
      const handleScopes = handles.map(({ sourceKind, sourceKey }) => scopeOf(sourceKind!, sourceKey!))
      assertFree(scope, store.listActiveScopes(), input, handleScopes)
      // Taken before the output is written; `submitInTurn` reads it back from the handle's input.
      const baseline = store.capturePublicationBaseline()
      const handle = store.insertRequest({
        sessionId,
        runId,
        actor,
        idempotencyKey,
        leaseOwner: owner,
        origin: 'prepare',
        phase: 'open',
        input: { baseline },
        ...describeDeclaration(declaration),
        epoch: baseline.epoch,
        expectedStateSeq: baseline.states[scope.key] ?? 0,
      })
      return describeDeliveryRequest(store, handle)
    },

    async submitDeliveryOutput(input) {
      const { projectName } = input
      if (!projectName) throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '缺少工作空间')
      // What has been answered already needn't wait for the workspace's turn.
      const store = stores.of(projectName)
      let request = findStored(store, input)
      if (!request || request.phase === 'open') {
        // After a null, the next pass finds the other request by its key. It returns that one, or
        // goes on with it if it is still open.
        do {
          request = await stores.inTurn(projectName, () => submitInTurn(input))
        } while (!request)
      }
      return describeDeliveryRequest(store, request)
    },
  }

  function declare(
    { source, title, summary, contract, workspacePath }: SubmitInput,
    manifest: DeliveryManifest | null = null,
  ): DeliveryDeclaration {
    const extraSystemPrefixes = places.systemPrefixesFor(workspacePath)
    const binding = contractBindingFromValidation(contract?.validation, contract?.artifactType)
    const asked = { source, title, summary, contractBinding: binding }
    return normalizeDeliveryDeclaration(asked, { manifest, extraSystemPrefixes })
  }
}

/** The request that this call repeats or completes. A key of another run or session opens nothing. */
function findStored(store: DeliveryStore, input: SubmitInput): DeliveryRequest | null {
  const { requestId, idempotencyKey, runId, sessionId } = input
  const handle = store.getRequest(requestId)
  if (requestId && !handle) throw new DeliveryError(DELIVERY_ERROR_CODES.NOT_FOUND, '没有这个请求')
  // The key goes before the handle. A key that isn't stored yet leaves the handle to stand for
  // both.
  const stored = store.getRequestByIdempotencyKey(idempotencyKey) ?? handle
  for (const request of [handle, stored]) {
    if (!request) continue
    // A request without a run is open to callers from any run. One that has a run needs the same
    // one, and a caller without a run doesn't match it.
    const isOfOtherRun = request.runId !== null && request.runId !== (runId ?? null)
    // Sessions are compared only when both sides name one.
    const isOfOtherSession =
      request.sessionId !== null && Boolean(sessionId) && request.sessionId !== sessionId
    if (isOfOtherRun || isOfOtherSession) {
      throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '幂等键属于另一个运行或会话')
    }
  }
  // Comes after the checks above, so that a request of somebody else is refused as such. If the
  // handle is one request and the key another, neither is chosen.
  if (handle && stored?.requestId !== handle.requestId) {
    throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_CONFLICT, '幂等键与输出句柄不一致')
  }
  return stored
}

function assertSameSource({ declaration }: DeliveryRequest, { source }: SubmitInput): void {
  // A handle can be submitted without naming the source again; its own declaration then counts.
  if (source === undefined || source === null || !declaration) return
  const named = normalizeDeliveryDeclaration({ source }).source
  const isSame = scopeOfDeclaration({ source: named }).key === scopeOfDeclaration(declaration).key
  // An entry that the caller leaves out is no difference. One that is named has to be the
  // handle's.
  const hasOtherEntry =
    isJsonObject(source) &&
    Boolean(source.entry) &&
    named.kind === 'directory' &&
    declaration.source.kind === 'directory' &&
    named.entry !== declaration.source.entry
  if (isSame && !hasOtherEntry) return
  throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '输出句柄是为另一个范围准备的')
}

function assertFree(
  scope: Scope,
  activeScopes: readonly ActiveScope[],
  { workspacePath }: Workspace,
  handleScopes: readonly Scope[] = [],
): void {
  // Deliveries that this lookup returns don't stand in the way. Scopes of handles are added
  // unfiltered, since their files may not have been written yet.
  const deleted = findDeletedInTheWay(workspacePath, scope, activeScopes)
  const standing = activeScopes.filter(({ deliveryId }) => !deleted.includes(deliveryId))
  const conflicts = findScopeConflicts(scope, [...standing, ...handleScopes])
  if (conflicts.length === 0) return
  throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_CONFLICT, `输出范围 ${scope.path} 与已有交付范围重叠`, {
    conflicts,
  })
}

/**
 * Kind and path are stored apart from the declaration, so that `prepareDeliveryOutput` can rebuild
 * the scopes of open requests from them.
 */
function describeDeclaration(declaration: DeliveryDeclaration) {
  const { kind: sourceKind, path: sourceKey } = scopeOfDeclaration(declaration)
  return { sourceKind, sourceKey, declaration, declarationDigest: declarationDigest(declaration) }
}
