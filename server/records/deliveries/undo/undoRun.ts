import { createHash } from 'node:crypto'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import type { MemberIndexes } from '../content/memberIndexes.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { DeliveryEvents } from '../events.ts'
import type { DeliveryStore, DeliveryStores } from '../store/deliveryStores.ts'
import { isWithOtherServer } from '../store/owner.ts'
import type { UndoOperation } from '../store/undoOperations.ts'
import {
  type ReconciledDelivery,
  type ReconcileNeeds,
  reconcileDeliveriesAfterRollback,
} from './reconcile.ts'
import {
  createRunCards,
  isLasting,
  type RunCards,
  type RunCardsNeeds,
  summarizeDeliveryReconcile,
} from './runCards.ts'

export interface UndoNeeds extends RunCardsNeeds {
  snapshots: RunCardsNeeds['snapshots'] &
    ReconcileNeeds['snapshots'] &
    Pick<
      Snapshots,
      | 'assertNobodyAtWork'
      | 'getWorkspaceSnapshotHead'
      | 'rollbackSnapshot'
      | 'findRollback'
      | 'diffWorkspaceSnapshot'
      | 'noteUndoEnded'
    >
  companion: {
    nudgeTouchpoints(kind: 'undo', projectName: string): void
  }
}

/** Writes to the card of the run that is undone. */
type MarkUndone = (mark: Record<string, unknown>) => Promise<unknown>

export interface UndoInput extends Workspace {
  markSummaryUndone?: MarkUndone
  /** Both are absent when the workspace goes back to a protection point by itself. */
  sessionId?: string | null
  runId?: string | null
  targetRef: string
  actor: string
  userId: string
  /** Makes a repeated request the same operation. A run's undo is known by the run. */
  operationId?: string | null
  /** How often the run has been undone and brought back. */
  undoGeneration?: number
}

export type UndoResult = Record<string, unknown> & { conflict?: boolean; reason?: string }

/** Takes the files of a workspace back together with what was delivered from them. */
export interface Undo extends Pick<RunCards, 'bringCardsUpToDate'> {
  /**
   * Until it ends, nothing else is published and no protection point is taken. A refusal is an answer: the files are
   * rolled back, and whatever came after that is left alone. So is one that says `isPending`: the files are back, and
   * the deliveries and cards follow as soon as the disk lets them. A failure has touched nothing, and can be repeated.
   */
  undoRunWithDeliveries(input: UndoInput): Promise<UndoResult>
  /** Ends what a crash or a failure has left, except for what this process is working on. */
  resumeUndoOps(workspace: Workspace): Promise<void>
  /** For whoever deletes the workspace: an undo goes on to write after the files are back. */
  untilUndosEnd(projectName: string): Promise<void>
}

const REMAINING_PATHS_SHOWN = 20
/** What kept an undo from being written down is often over by then. */
const RESUME_SOON_MS = 2000

export function createUndo(
  { log, closing }: Pick<Environment, 'log' | 'closing'>,
  needs: UndoNeeds,
  {
    owner,
    stores,
    places,
    events,
    indexes,
  }: {
    owner: string
    stores: DeliveryStores
    places: Places
    events: DeliveryEvents
    indexes: MemberIndexes
  },
): Undo {
  const { retellRunCards, bringCardsUpToDate } = createRunCards({ log }, needs, { stores, places })
  const inHand = new Map<string, { projectName: string; ended: Promise<void> }>()
  /** Whoever wants to undo waits for what is being finished. */
  const resuming = createKeyedTurns()
  /** A caller may choose the same id in two workspaces. */
  const nameOf = ({ projectName }: DeliveryStore, opId: string) => `${opId} of ${projectName}`

  async function holding<T>(store: DeliveryStore, opId: string, work: () => Promise<T>): Promise<T> {
    const { projectName } = store
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    inHand.set(nameOf(store, opId), { projectName, ended })
    try {
      return await work()
    } finally {
      inHand.delete(nameOf(store, opId))
      end()
      needs.snapshots.noteUndoEnded(projectName)
    }
  }

  /** The files are back when it answers; if it fails, none was touched. */
  async function rollBack(store: DeliveryStore, opId: string, input: UndoInput) {
    const { projectName, workspacePath, sessionId = null, runId = null, targetRef, actor } = input
    const { snapshots } = needs
    try {
      const options = places.pointsOf(projectName)
      const headBefore = await snapshots.getWorkspaceSnapshotHead(workspacePath, options)
      store.updateUndoOp(opId, { headBefore })
      const reason = `undo run ${runId ?? ''}`.trim()
      const cause = { actor, reason, sessionId, runId }
      return await snapshots.rollbackSnapshot(projectName, targetRef, cause)
    } catch (error) {
      try {
        store.abandonUndoOperation(opId)
      } catch (left) {
        log.warn('[Delivery] an undo that has touched nothing is still there', {
          opId,
          error: messageOf(left),
        })
        resumeSoon(input)
      }
      throw error
    }
  }

  /** Cut off during the rollback, nobody heard whether it went well; the protection points tell. */
  async function confirmRollback(store: DeliveryStore, operation: UndoOperation): Promise<boolean> {
    // It is written down before anything else.
    if (!operation.headBefore) return false
    const rollback = await needs.snapshots.findRollback(store.projectName, operation)
    if (!rollback) return false
    const { backupRef, commitId: afterRef } = rollback
    store.updateUndoOp(operation.opId, {
      phase: 'rolled_back',
      backupRef,
      afterRef,
      result: { rollback: { rolledBack: true, ...rollback } },
    })
    return true
  }

  /** Takes an operation to its end from wherever it stands. Null for one that has touched nothing. */
  async function complete(
    store: DeliveryStore,
    workspace: Workspace,
    opId: string,
    markSummaryUndone: MarkUndone,
  ): Promise<UndoResult | null> {
    const operation = store.getUndoOp(opId)!
    // Only telling the pages has failed, who hear of it with the next change.
    if (operation.phase === 'done') return operation.result
    if (operation.phase === 'started' && !(await confirmRollback(store, operation))) {
      store.abandonUndoOperation(opId)
      return null
    }
    return finishUndoOp(store, workspace, opId, markSummaryUndone)
  }

  function resumeSoon({ projectName, workspacePath }: Workspace): void {
    const timer = setTimeout(() => {
      forget()
      void resumeUndoOps({ projectName, workspacePath })
    }, RESUME_SOON_MS).unref()
    const forget = closing.add('an undo that has to be finished', () => clearTimeout(timer))
  }

  /** Why the deliveries can't follow the files any more; null when they can. */
  async function findObstacle(
    store: DeliveryStore,
    { projectName, workspacePath }: Workspace,
    { opId, epoch, baseline, afterRef }: UndoOperation,
  ): Promise<string | null> {
    const control = store.getPublicationControl()
    if (!baseline || control.activeUndo !== opId || control.epoch !== epoch) return '撤销基线已失效'
    const options = places.pointsOf(projectName)
    const head = await needs.snapshots.getWorkspaceSnapshotHead(workspacePath, options)
    if (head !== afterRef) return '工作空间在撤销后已推进'
    const since = await needs.snapshots.diffWorkspaceSnapshot(workspacePath, afterRef!, null, {
      ...options,
      maxFiles: 1,
    })
    return since.totalFiles > 0 ? '工作空间在撤销后存在新修改' : null
  }

  async function finishUndoOp(
    store: DeliveryStore,
    workspace: Workspace,
    opId: string,
    markSummaryUndone: MarkUndone,
  ): Promise<UndoResult> {
    const operation = store.getUndoOp(opId)!
    const { targetRef, backupRef, runId } = operation
    const rolledBack = { opId, ref: targetRef, backupRef }
    // Once the deliveries have followed, what is done in the workspace since doesn't matter.
    const reason = operation.phase === 'reconciled' ? null : await findObstacle(store, workspace, operation)
    if (reason) {
      // The deliveries stay as they are, but the files are back, and the cards offer the way forward again.
      await retellRunCards(workspace, { ...rolledBack, deliveries: [], partial: true })
      store.finishUndoOperation(opId, { phase: 'conflict', error: reason })
      return { opId, conflict: true, reason, deliveries: [], partial: true }
    }
    const result =
      operation.phase === 'reconciled' ? operation.result! : await reconcile(store, workspace, operation)
    const { rollback: _, ...told } = result
    const deliveries = result.deliveries as ReconciledDelivery[]
    const partial = result.partial as boolean
    if (runId) {
      const deliveryReconcile = summarizeDeliveryReconcile(deliveries)
      const mark = { backupRef, undoneAt: new Date().toISOString(), undoPartial: partial, deliveryReconcile }
      await markSummaryUndone(mark).catch((error) => {
        if (!isLasting(error)) throw error
        log.warn('[Delivery] an undone run keeps its card', { runId, error: messageOf(error) })
      })
    }
    await retellRunCards(workspace, { ...rolledBack, deliveries, partial })
    store.finishUndoOperation(opId, { phase: 'done', result: told, error: null })
    events.dispatchDeliveryOutbox(workspace.projectName)
    needs.companion.nudgeTouchpoints('undo', workspace.projectName)
    return told
  }

  async function reconcile(
    store: DeliveryStore,
    workspace: Workspace,
    operation: UndoOperation,
  ): Promise<Record<string, unknown>> {
    const { opId, targetRef, backupRef, afterRef } = operation
    const { projectName, workspacePath } = workspace
    const { listSnapshotChanges } = needs.snapshots
    const options = places.pointsOf(projectName)
    const remaining = await listSnapshotChanges(workspacePath, targetRef, afterRef!, options)
    let deliveries: ReconciledDelivery[]
    try {
      deliveries = await reconcileDeliveriesAfterRollback(
        needs,
        { places, indexes },
        store,
        workspace,
        operation,
      )
    } catch (error) {
      store.updateUndoOp(opId, { error: messageOf(error) })
      throw error
    }
    const rollback = operation.result?.rollback as Record<string, unknown>
    const result = {
      ...rollback,
      opId,
      backupRef,
      afterRef,
      partial: remaining.length > 0,
      remainingPaths: remaining.slice(0, REMAINING_PATHS_SHOWN).map(({ path }) => path),
      deliveries,
      deliveryReconcile: deliveries,
      deliveryConflicts: deliveries.filter(({ outcome }) => outcome === 'conflict').length,
      rollback,
    }
    store.updateUndoOp(opId, { phase: 'reconciled', result })
    return result
  }

  /** The same card that the route writes to; its page has heard nothing yet. */
  const markUndoneOf =
    (projectName: string, { sessionId, runId, userId }: UndoOperation): MarkUndone =>
    async (mark) => {
      if (!sessionId || !runId || !userId) return
      const { listRunChangeSummaries, markSessionRunChangeSummaryUndone } = needs.sessions
      const cards = await listRunChangeSummaries(projectName)
      const present = cards.find(({ summary }) => summary.runId === runId)?.summary
      // What another undo has taken back lies in its backup, and in no later one.
      const kept = present?.undone && present.backupRef ? { backupRef: present.backupRef } : {}
      const all = { ...mark, ...kept }
      const card = await markSessionRunChangeSummaryUndone(projectName, sessionId, runId, all, userId)
      if (card) needs.sockets.broadcastToUser(userId, { type: 'run-change-summary', ...card })
    }

  const resumeUndoOps: Undo['resumeUndoOps'] = (workspace) =>
    resuming(workspace.projectName, async () => {
      const { projectName } = workspace
      const store = stores.existing(projectName)
      for (const operation of store?.listUnfinishedUndoOps() ?? []) {
        const { opId } = operation
        if (inHand.has(nameOf(store!, opId)) || isWithOtherServer(operation.owner, owner)) continue
        const markUndone = markUndoneOf(projectName, operation)
        try {
          await holding(store!, opId, () => complete(store!, workspace, opId, markUndone))
        } catch (error) {
          log.warn('[Delivery] an undo could not be finished', { projectName, opId, error: messageOf(error) })
        }
      }
    })

  return {
    bringCardsUpToDate,
    resumeUndoOps,

    async untilUndosEnd(projectName) {
      const undos = [...inHand.values()].filter((undo) => undo.projectName === projectName)
      await Promise.all(undos.map(({ ended }) => ended))
    },

    async undoRunWithDeliveries(input) {
      const { projectName, sessionId = null, runId = null, targetRef, userId } = input
      // Asked first: to begin one ends whatever is being delivered.
      await needs.snapshots.assertNobodyAtWork(projectName)
      await resumeUndoOps(input)
      const store = stores.of(projectName)
      const request = { opId: operationIdOf(input), sessionId, runId, targetRef, userId, owner }
      const { operation, created } = store.beginUndoOperation(request)
      const { opId, phase, result, error } = operation
      if (!created) {
        if (phase === 'done') return result!
        throw phase === 'conflict'
          ? new AppError('UNDO_CONFLICT', error || 'Undo operation requires reconciliation')
          : new AppError('UNDO_IN_PROGRESS', 'Undo operation is already in progress')
      }
      return holding(store, opId, async () => {
        const { isUnrecorded, ...rollback } = await rollBack(store, opId, input)
        const { backupRef, commitId: afterRef = backupRef } = rollback
        const told = { ...rollback, opId, backupRef, afterRef, deliveries: [], deliveryConflicts: 0 }
        const markUndone = input.markSummaryUndone ?? markUndoneOf(projectName, operation)
        const finish = async () => {
          if (!isUnrecorded && store.getUndoOp(opId)?.phase === 'started') {
            store.updateUndoOp(opId, { phase: 'rolled_back', backupRef, afterRef, result: { rollback } })
          }
          return complete(store, input, opId, markUndone)
        }
        try {
          const finished = await finish().catch(finish)
          return finished ?? told
        } catch (error) {
          // The files are back, which nobody should hear is a failure.
          log.warn('[Delivery] an undo is finished later', { projectName, opId, error: messageOf(error) })
          resumeSoon(input)
          return { ...told, isPending: true }
        }
      })
    },
  }
}

/** Null for a rollback that nobody will ask for again by the same id. */
function operationIdOf({
  operationId,
  sessionId = null,
  runId = null,
  targetRef,
  undoGeneration = 0,
}: UndoInput): string | null {
  if (operationId || !runId) return operationId || null
  const parts = [sessionId, runId, targetRef, ...(undoGeneration > 0 ? [undoGeneration] : [])]
  return `dundo_${createHash('sha256').update(JSON.stringify(parts)).digest('hex')}`
}
