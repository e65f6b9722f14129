import { createHash } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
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
import { createRunCards, type RunCards, type RunCardsNeeds, summarizeDeliveryReconcile } from './runCards.ts'

export interface UndoNeeds extends RunCardsNeeds {
  snapshots: RunCardsNeeds['snapshots'] &
    ReconcileNeeds['snapshots'] &
    Pick<
      Snapshots,
      'getWorkspaceSnapshotHead' | 'rollbackSnapshot' | 'findRollback' | 'diffWorkspaceSnapshot'
    >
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
   * rolled back, and whatever came after that is left alone.
   */
  undoRunWithDeliveries(input: UndoInput): Promise<UndoResult>
  /** Ends what a crash or a failure has left, except for what this process is working on. */
  resumeUndoOps(workspace: Workspace): Promise<void>
}

const REMAINING_PATHS_SHOWN = 20

export function createUndo(
  { log }: Pick<Environment, 'log'>,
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
  const inHand = new Set<string>()
  /** A caller may choose the same id in two workspaces. */
  const nameOf = ({ projectName }: DeliveryStore, opId: string) => `${opId} of ${projectName}`

  async function holding<T>(store: DeliveryStore, opId: string, work: () => Promise<T>): Promise<T> {
    inHand.add(nameOf(store, opId))
    try {
      return await work()
    } finally {
      inHand.delete(nameOf(store, opId))
    }
  }

  async function rollBack(store: DeliveryStore, opId: string, input: UndoInput): Promise<void> {
    const { projectName, workspacePath, sessionId = null, runId = null, targetRef, actor } = input
    const { snapshots } = needs
    let rollback: Awaited<ReturnType<typeof snapshots.rollbackSnapshot>>
    try {
      const options = places.pointsOf(projectName)
      const headBefore = await snapshots.getWorkspaceSnapshotHead(workspacePath, options)
      store.updateUndoOp(opId, { headBefore })
      const reason = `undo run ${runId ?? ''}`.trim()
      rollback = await snapshots.rollbackSnapshot(projectName, targetRef, {
        actor,
        reason,
        sessionId,
        runId,
      })
    } catch (error) {
      // It was never its turn, and nothing was touched: the same request can be made again.
      if (codeOf(error) === 'SNAPSHOT_LOCK_TIMEOUT') store.abandonUndoOperation(opId)
      else store.finishUndoOperation(opId, { phase: 'conflict', error: messageOf(error) })
      throw error
    }
    // The files are back: if the disk has no room for saying so, the next pass learns it from the protection points.
    const { backupRef, commitId: afterRef = backupRef } = rollback
    store.updateUndoOp(opId, { phase: 'rolled_back', backupRef, afterRef, result: { rollback } })
  }

  /** Killed during the rollback, the process never heard whether it went well; the protection points tell. */
  async function confirmRollback(store: DeliveryStore, operation: UndoOperation): Promise<boolean> {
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
    markSummaryUndone: MarkUndone | undefined,
  ): Promise<UndoResult> {
    const operation = store.getUndoOp(opId)!
    const { targetRef, backupRef, afterRef, runId } = operation
    const reason = await findObstacle(store, workspace, operation)
    if (reason) {
      store.finishUndoOperation(opId, { phase: 'conflict', error: reason })
      // The deliveries stay as they are, but the files are back, and the cards offer the way forward again.
      await retellRunCards(workspace, { opId, ref: targetRef, backupRef, deliveries: [], partial: true })
      return { opId, conflict: true, reason, deliveries: [], partial: true }
    }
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
    const result: UndoResult = {
      ...rollback,
      opId,
      backupRef,
      afterRef,
      partial: remaining.length > 0,
      remainingPaths: remaining.slice(0, REMAINING_PATHS_SHOWN).map(({ path }) => path),
      deliveries,
      deliveryReconcile: deliveries,
      deliveryConflicts: deliveries.filter(({ outcome }) => outcome === 'conflict').length,
    }
    store.updateUndoOp(opId, { phase: 'reconciled', result: { ...result, rollback } })
    if (runId && markSummaryUndone) {
      await markSummaryUndone({
        backupRef,
        undoneAt: new Date().toISOString(),
        undoPartial: result.partial,
        deliveryReconcile: summarizeDeliveryReconcile(deliveries),
      })
    }
    await retellRunCards(workspace, {
      opId,
      ref: targetRef,
      backupRef,
      deliveries,
      partial: remaining.length > 0,
    })
    store.finishUndoOperation(opId, { phase: 'done', result, error: null })
    events.dispatchDeliveryOutbox(projectName)
    return result
  }

  /** The same card that the route writes to. */
  const markUndoneOf =
    (projectName: string, { sessionId, runId, userId }: UndoOperation): MarkUndone =>
    async (mark) => {
      if (!sessionId || !runId || !userId) return
      await needs.sessions.markSessionRunChangeSummaryUndone(projectName, sessionId, runId, mark, userId)
    }

  return {
    bringCardsUpToDate,

    async undoRunWithDeliveries(input) {
      const { projectName, sessionId = null, runId = null, targetRef, userId } = input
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
        await rollBack(store, opId, input)
        return finishUndoOp(store, input, opId, input.markSummaryUndone)
      })
    },

    async resumeUndoOps(workspace) {
      const { projectName } = workspace
      const store = stores.existing(projectName)
      if (!store) return
      for (const operation of store.listUnfinishedUndoOps()) {
        const { opId, phase } = operation
        if (inHand.has(nameOf(store, opId)) || isWithOtherServer(operation.owner, owner)) continue
        try {
          if (phase === 'started' && !(await confirmRollback(store, operation))) {
            const error = '撤销中断：无法确认文件回滚是否完成，请核对保护点'
            store.finishUndoOperation(opId, { phase: 'conflict', error })
            continue
          }
          const markUndone = markUndoneOf(projectName, operation)
          await holding(store, opId, () => finishUndoOp(store, workspace, opId, markUndone))
        } catch (error) {
          log.warn('[Delivery] an undo could not be finished', { projectName, opId, error: messageOf(error) })
        }
      }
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
