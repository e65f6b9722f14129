import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Skills } from '../../../office/skills/index.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import { unsupported } from '../content/capture.ts'
import { hasContentsOf } from '../content/heldScope.ts'
import type { MemberIndexes } from '../content/memberIndexes.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { SnapshotPlace } from '../content/snapshotPlace.ts'
import { normalizeDeliveryDeclaration, scopePathOf } from '../declaration/declaration.ts'
import { discoverDeclarationCandidates, scopeOf } from '../declaration/scopes.ts'
import type { DeliveryEvents } from '../events.ts'
import type { RunDeliveryRef, RunReads } from '../reads/runReads.ts'
import { type Processing, pointOf } from '../requests/processing.ts'
import { describeDeliveryRequest } from '../requests/receipts.ts'
import type { Submission, SubmitInput } from '../requests/submission.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import { CLAIMABLE } from '../store/requests.ts'
import type { Revision } from '../store/revisions.ts'
import type { PublicationBaseline } from '../store/undoOperations.ts'
import {
  createFindKeptOutDeclarations,
  type FindKeptOutDeclarations,
  type KeptOutDeclaration,
  type KeptOutNeeds,
} from './keptOutDeclarations.ts'
import { createFindMovedFolders } from './movedFolders.ts'
import {
  type ContractReceipt,
  normalizeSkillContracts,
  type ObligationsNeeds,
  type RunOfSkills,
  recordUnmetDeliveryObligations,
  type UnmetObligation,
} from './obligations.ts'

export interface RunEndNeeds extends ObligationsNeeds, KeptOutNeeds {
  skills: ObligationsNeeds['skills'] & Pick<Skills, 'matchDeliveryScopes' | 'renderContractTitle'>
  snapshots: KeptOutNeeds['snapshots'] & Pick<Snapshots, 'listSnapshotChanges' | 'readSnapshotCaptureContext'>
}

export interface FinishedRun extends RunOfSkills, Workspace {
  sessionId: string
  /** The protection points between which the run lies. Without the first nothing counts as changed by it. */
  preRef: string | null
  postRef: string
  /** Without it nobody looks for declarations that no protection point holds. */
  startedAt?: number | undefined
  /** Waited for when it is the run's turn: what its scripts are still handing in belongs to it. */
  beforeFinalize?: Promise<unknown>
}

export interface FinalizedRun {
  deliveryRefs: RunDeliveryRef[]
  receipts: ContractReceipt[]
  missing: UnmetObligation[]
  /** What the run has delivered and then changed again. */
  sourceChanged: { deliveryId: string; path: string }[]
}

/** Decides what a run has formally delivered, once it is over. */
export interface RunEnd {
  /**
   * Publishes what the run has declared in its files or what its skills had promised, as it was at the run's end. The
   * runs of a workspace come in the order in which they are handed in, which has to be that of their points.
   */
  finalizeRunDeliveries(run: FinishedRun): Promise<FinalizedRun>
  findKeptOutDeclarations: FindKeptOutDeclarations
  /** For a run without protection points: only what is missing. */
  recordRunDeliveryObligations(run: RunOfSkills): UnmetObligation[]
  /** Shows what a run has delivered in the session that had no id until now. */
  bindRunDeliverySession(projectName: string, runId: string, sessionId: string): string[]
  /** Reads what still depends on protection points that are about to be put away; fails when something is left. */
  sealSnapshotInputsBeforeRotation(projectName: string, workspacePath: string): Promise<number>
}

interface Parts extends Submission, Pick<Processing, 'processDeliveryRequest'> {
  stores: DeliveryStores
  places: Places
  reads: RunReads
  events: DeliveryEvents
  indexes: MemberIndexes
}

export function createRunEnd(env: Environment, needs: RunEndNeeds, parts: Parts): RunEnd {
  const { paths, stateFiles } = env
  const { stores, places, reads, events, indexes, submitDeliveryOutput } = parts
  const findMovedFolders = createFindMovedFolders(places, stores, indexes)
  const findKeptOutDeclarations = createFindKeptOutDeclarations(env, needs, places, reads)

  async function baselineOf({ projectName, workspacePath, postRef }: FinishedRun) {
    const options = places.pointsOf(projectName)
    const context = await needs.snapshots
      .readSnapshotCaptureContext(workspacePath, postRef, options)
      .catch(() => null)
    return (context?.delivery ?? { epoch: 0, states: {} }) as PublicationBaseline
  }

  function bindRunDeliverySession(projectName: string, runId: string, sessionId: string): string[] {
    const store = runId && sessionId ? stores.existing(projectName) : null
    if (!store) return []
    const moved = store.transact(() => {
      const deliveryIds = store.moveRunOccurrences(runId, sessionId)
      for (const deliveryId of deliveryIds) store.announce(deliveryId, 'occurrence', [sessionId])
      return deliveryIds
    })
    if (moved.length > 0) events.dispatchDeliveryOutbox(projectName)
    return moved
  }

  /** Nobody will complete them any more, and until they end they keep others from their folders. */
  function endHandles(projectName: string, runId: string): void {
    const store = stores.existing(projectName)
    const requests = store?.listRequestsByPhase(['open', 'published'], { runId }) ?? []
    for (const handle of requests.filter(({ phase }) => phase === 'open')) {
      const { sourceKind, sourceKey } = handle
      const published = requests.findLast(
        (request) =>
          request.phase === 'published' &&
          request.sourceKind === sourceKind &&
          request.sourceKey === sourceKey,
      )
      const end = published
        ? ({ phase: 'merged', mergedInto: published.requestId } as const)
        : ({ phase: 'cancelled' } as const)
      store!.updateRequest(handle.requestId, end, { phases: ['open'] })
    }
  }

  /** The card tells of it like of every other delivery that has failed. */
  function refuse(
    { projectName, sessionId, runId, actor }: FinishedRun,
    { root, ignored }: KeptOutDeclaration,
  ): ContractReceipt {
    const store = stores.of(projectName)
    const declaration = normalizeDeliveryDeclaration({ source: { kind: 'directory', root } })
    const { code, message, details } = unsupported(ignored, ' 被保护点的忽略规则排除')
    const request = store.insertRequest({
      idempotencyKey: `kept-out:${runId}:${root}`,
      sessionId,
      runId,
      actor,
      declaration,
      origin: 'discovery',
      phase: 'failed',
      sourceKind: 'directory',
      sourceKey: root,
      errorCode: code,
      errorDetail: { message, ...details },
    })
    return describeDeliveryRequest(store, request)
  }

  async function finalize(run: FinishedRun, baseline: PublicationBaseline): Promise<FinalizedRun> {
    const { projectName, workspacePath, sessionId, runId, actor, preRef, postRef } = run
    bindRunDeliverySession(projectName, runId, sessionId)
    // What a killed process had accepted for the run, or what had to wait: the card would call it pending for ever.
    for (const { requestId } of stores.existing(projectName)?.listRequestsByPhase(CLAIMABLE, { runId }) ??
      []) {
      await parts.processDeliveryRequest(projectName, requestId, { workspacePath })
    }
    const options = places.pointsOf(projectName)
    const changes =
      preRef && preRef !== postRef
        ? await needs.snapshots.listSnapshotChanges(workspacePath, preRef, postRef, options)
        : []
    const place = places.snapshot(run, postRef)
    // A faulty manifest is one: to submit it tells what is wrong.
    const isDeclared = (root: string) =>
      place.readManifest(root).then(
        (manifest) => ({ isDeclared: manifest !== null, title: manifest?.title ?? '' }),
        () => ({ isDeclared: true, title: '' }),
      )
    const submit = (
      what: string,
      output: Pick<SubmitInput, 'origin' | 'source' | 'title'>,
      point = { place, ref: postRef },
    ) =>
      submitDeliveryOutput({
        projectName,
        workspacePath,
        sessionId,
        runId,
        actor,
        ...output,
        idempotencyKey: `run-end:${runId}:${point.ref}:${what}`,
        snapshot: { ...point, baseline },
      })

    const made: ContractReceipt[] = []
    const store = stores.existing(projectName)
    const changedPaths = changes.map(({ path }) => path)
    const moved = await findMovedFolders(run, changedPaths, place).catch((error) => {
      env.log.warn('[Delivery] renamed folders could not be followed', { runId, error: messageOf(error) })
      return []
    })
    for (const { to } of moved.filter(({ isOlderThanRun }) => isOlderThanRun)) {
      // First as the run has found it, so that an undo of the run has something to go back to.
      const point = { place: places.snapshot(run, preRef!), ref: preRef! }
      await submit(`moved:${to}`, { origin: 'discovery', source: { kind: 'directory', root: to } }, point)
    }
    const candidates = discoverDeclarationCandidates({
      changedPaths,
      preparedScopes: (store?.listRequestsByPhase(['open'], { runId }) ?? []).map((handle) =>
        scopeOf(handle.sourceKind!, handle.sourceKey!),
      ),
      activeScopes: store?.listActiveScopes() ?? [],
    })
    for (const { kind, path, key } of candidates) {
      if (!(await isDeclared(path)).isDeclared) continue
      made.push(await submit(key, { origin: 'discovery', source: { kind, root: path } }))
    }
    for (const { deliveryId, to } of moved)
      store!.leaveToSuccessor(deliveryId, { kind: 'directory', path: to })

    const keptOut = run.startedAt ? await findKeptOutDeclarations({ ...run, startedAt: run.startedAt }) : []
    // One that is kept out in part has been tried by now.
    const tried = made.map(({ source }) => source && scopePathOf(source))
    made.push(...keptOut.filter(({ root }) => !tried.includes(root)).map((found) => refuse(run, found)))

    const promised = normalizeSkillContracts(run.skillContracts).flatMap((promise) =>
      needs.skills.matchDeliveryScopes(promise.contract, changes).map((path) => ({ ...promise, path })),
    )
    await place.readAhead(promised.map(({ path }) => path)).catch(() => {})
    for (const { skillName, contract, key, path } of promised) {
      const manifest = contract.kind === 'directory' ? await isDeclared(path) : null
      const entry = manifest?.isDeclared ? {} : { entry: contract.entry }
      const receipt = await submit(`${key}:${path}`, {
        origin: 'skill_contract',
        source: manifest ? { kind: 'directory', root: path, ...entry } : { kind: 'file', path },
        // What the folder says of itself comes first.
        title: manifest?.title ? '' : needs.skills.renderContractTitle(contract, path),
      })
      made.push({ ...receipt, skillName, contractPath: contract.path })
    }

    endHandles(projectName, runId)
    const known = new Set(made.map(({ requestId }) => requestId))
    const others = reads.listRunDeliveryReceipts(projectName, runId)
    const receipts = [...made, ...others.filter(({ requestId }) => !known.has(requestId))]
    return {
      deliveryRefs: reads.listRunDeliveryRefs(projectName, runId),
      receipts,
      missing: recordUnmetDeliveryObligations(needs, { stores, reads, events }, run, receipts),
      sourceChanged: await listChangedSources(run, place),
    }
  }

  async function listChangedSources({ projectName, runId, postRef }: FinishedRun, place: SnapshotPlace) {
    const store = stores.existing(projectName)
    const latest = new Map<string, number>()
    for (const { delivery_id, revision } of store?.listRunOccurrences(runId) ?? []) {
      latest.set(delivery_id, Math.max(revision, latest.get(delivery_id) ?? 0))
    }
    const delivered = [...latest].flatMap(([deliveryId, number]) => {
      const revision = store!.getRevision(deliveryId, number)
      const request = store!.getRequest(revision?.createdByRequest)
      // What was read from this very point needn't be read again.
      const isKnown = revision?.kind === 'withdraw' || (request && pointOf(request) === postRef)
      return isKnown ? [] : { deliveryId, revision, path: store!.getDelivery(deliveryId)!.sourceKey }
    })
    // Without it each is read by itself, and tells what is wrong.
    await place.readAhead(delivered.map(({ path }) => path)).catch(() => {})
    const changed: FinalizedRun['sourceChanged'] = []
    for (const { deliveryId, revision, path } of delivered) {
      if (!(await isAsPublished(revision, place))) changed.push({ deliveryId, path })
    }
    return changed
  }

  async function isAsPublished(revision: Revision | null, place: SnapshotPlace): Promise<boolean> {
    if (!revision?.declaration) return false
    try {
      return await hasContentsOf(await place.readHeld(revision.declaration), revision, indexes)
    } catch {
      return false
    }
  }

  return {
    findKeptOutDeclarations,
    bindRunDeliverySession,

    async finalizeRunDeliveries(run) {
      const { projectName, beforeFinalize } = run
      // Read at once: a later run that changes nothing renews it, and would speak for what it has seen itself.
      const baseline = baselineOf(run)
      const place = join(paths.getProjectStateDir(projectName), 'ends of runs')
      return stateFiles.inTurn(place, async () => {
        await beforeFinalize
        return finalize(run, await baseline)
      })
    },

    recordRunDeliveryObligations(run) {
      const { projectName, runId } = run
      endHandles(projectName, runId)
      const receipts = reads.listRunDeliveryReceipts(projectName, runId)
      return recordUnmetDeliveryObligations(needs, { stores, reads, events }, run, receipts)
    },

    async sealSnapshotInputsBeforeRotation(projectName, workspacePath) {
      const store = stores.existing(projectName)
      let sealed = 0
      for (const { requestId } of store?.listUnsealedSnapshotRefs() ?? []) {
        const request = await parts.processDeliveryRequest(projectName, requestId, { workspacePath })
        if (request?.indexHash) sealed++
      }
      if (!store || store.listUnsealedSnapshotRefs().length === 0) return sealed
      throw new AppError('SNAPSHOT_INPUT_PINNED', '已受理交付仍依赖保护点，禁止轮转')
    },
  }
}
