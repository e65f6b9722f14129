import { createHash } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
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

export interface UndoNeeds {
  snapshots: ReconcileNeeds['snapshots'] &
    Pick<
      Snapshots,
      'getWorkspaceSnapshotHead' | 'rollbackSnapshot' | 'diffWorkspaceSnapshot' | 'isEarlierSnapshot'
    >
  sessions: Pick<Sessions, 'markSessionRunChangeSummaryUndone' | 'markSessionRunChangeSummaryUndoReverted'>
}

interface WriteBacks {
  /** For the card of the run that is undone. */
  markSummaryUndone?: (mark: Record<string, unknown>) => Promise<unknown>
  /** For the card of a run whose earlier undo this has taken back; the card belongs to `userId`. */
  markUndoReverted?: (run: {
    sessionId: string
    runId: string
    userId?: string | null
    patch: Record<string, unknown>
  }) => Promise<unknown>
}

export interface UndoInput extends Workspace, WriteBacks {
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
export interface Undo {
  /**
   * Until it ends, nothing else is published and no protection point is taken. A refusal is an answer: the files are
   * rolled back, and whatever came after that is left alone.
   */
  undoRunWithDeliveries(input: UndoInput): Promise<UndoResult>
  /** Ends what a crash or a failure has left, except for what this process is working on. */
  resumeUndoOps(workspace: Workspace): Promise<void>
}

const REMAINING_PATHS_SHOWN = 20
/** Nobody brings back a run that was undone longer ago than so many others. */
const RUNS_LOOKED_AT = 50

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
    try {
      const options = places.pointsOf(projectName)
      const headBefore = await snapshots.getWorkspaceSnapshotHead(workspacePath, options)
      store.updateUndoOp(opId, { headBefore })
      const reason = `undo run ${runId ?? ''}`.trim()
      const rollback = await snapshots.rollbackSnapshot(projectName, targetRef, {
        actor,
        reason,
        sessionId,
        runId,
      })
      const { backupRef, commitId: afterRef = backupRef } = rollback
      store.updateUndoOp(opId, { phase: 'rolled_back', backupRef, afterRef, result: { rollback } })
    } catch (error) {
      // It was never its turn, and nothing was touched: the same request can be made again.
      if (codeOf(error) === 'SNAPSHOT_LOCK_TIMEOUT') store.abandonUndoOperation(opId)
      else store.finishUndoOperation(opId, { phase: 'conflict', error: messageOf(error) })
      throw error
    }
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
    { markSummaryUndone, markUndoReverted }: WriteBacks,
  ): Promise<UndoResult> {
    const operation = store.getUndoOp(opId)!
    const reason = await findObstacle(store, workspace, operation)
    if (reason) {
      store.finishUndoOperation(opId, { phase: 'conflict', error: reason })
      return { opId, conflict: true, reason, deliveries: [], partial: true }
    }
    const { targetRef, backupRef, afterRef, runId } = operation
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
    if (markUndoReverted) {
      await reportRevertedUndos(store, workspacePath, operation, deliveries, markUndoReverted)
    }
    store.finishUndoOperation(opId, { phase: 'done', result, error: null })
    events.dispatchDeliveryOutbox(projectName)
    return result
  }

  /** Whether the files of an undone run are in the protection point: it lies between the run and its undo. */
  async function holdsRun(
    { projectName }: DeliveryStore,
    workspacePath: string,
    ref: string,
    { targetRef: before, backupRef: last }: UndoOperation,
  ): Promise<boolean> {
    const isEarlier = (earlier: string, later: string) =>
      needs.snapshots.isEarlierSnapshot(workspacePath, earlier, later, places.pointsOf(projectName))
    if (ref === last) return true
    return last !== null && (await isEarlier(before, ref)) && (await isEarlier(ref, last))
  }

  /** Runs count as undone no longer once their files or their deliveries are back. */
  async function reportRevertedUndos(
    store: DeliveryStore,
    workspacePath: string,
    { opId: revertedByOp, targetRef }: UndoOperation,
    deliveries: readonly ReconciledDelivery[],
    markUndoReverted: NonNullable<WriteBacks['markUndoReverted']>,
  ): Promise<void> {
    const warn = (runId: string | null, error: unknown) => {
      const facts = { opId: revertedByOp, runId, error: messageOf(error) }
      log.warn('[Delivery] undo revert write-back failed', facts)
    }
    const runs = new Map<string, { opIds: Set<string>; restored: object[] }>()
    const entryOf = ({ sessionId, runId }: Pick<UndoOperation, 'sessionId' | 'runId'>) => {
      const key = JSON.stringify([sessionId, runId])
      const entry = runs.get(key) ?? { opIds: new Set(), restored: [] }
      runs.set(key, entry)
      return entry
    }
    for (const { deliveryId, revision, restoredFrom = null, revertedUndos = [] } of deliveries) {
      for (const undone of revertedUndos) {
        const entry = entryOf(undone)
        entry.opIds.add(undone.opId)
        entry.restored.push({ deliveryId, revision, restoredFrom })
      }
    }
    // Also a run that had delivered nothing.
    for (const undone of store.listRunUndos({ limit: RUNS_LOOKED_AT })) {
      try {
        if (await holdsRun(store, workspacePath, targetRef, undone)) entryOf(undone).opIds.add(undone.opId)
      } catch (error) {
        warn(undone.runId, error)
      }
    }

    const revertedAt = new Date().toISOString()
    for (const { opIds, restored } of runs.values()) {
      const undoOpIds = [...opIds]
      const { sessionId, runId, userId } = store.getUndoOp(undoOpIds[0]!)!
      try {
        const patch = { revertedAt, revertedByOp, undoOpIds, restored }
        await markUndoReverted({ sessionId: sessionId!, runId: runId!, userId, patch })
      } catch (error) {
        warn(runId, error)
      }
    }
  }

  /** The same cards that the routes write to. */
  function writeBacksOf(projectName: string, { sessionId, runId, userId }: UndoOperation): WriteBacks {
    const { sessions } = needs
    return {
      markSummaryUndone: async (mark) => {
        if (!sessionId || !runId || !userId) return
        await sessions.markSessionRunChangeSummaryUndone(projectName, sessionId, runId, mark, userId)
      },
      markUndoReverted: async (run) => {
        const owner = run.userId ?? userId
        if (!owner) return
        const markReverted = sessions.markSessionRunChangeSummaryUndoReverted
        await markReverted(projectName, run.sessionId, run.runId, run.patch, owner)
      },
    }
  }

  return {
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
        return finishUndoOp(store, input, opId, input)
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
          if (phase === 'started') {
            const error = '撤销中断：无法确认文件回滚是否完成，请核对保护点'
            store.finishUndoOperation(opId, { phase: 'conflict', error })
          } else {
            const writeBacks = writeBacksOf(projectName, operation)
            await holding(store, opId, () => finishUndoOp(store, workspace, opId, writeBacks))
          }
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

/** As much as the run's card keeps. */
function summarizeDeliveryReconcile(items: readonly ReconciledDelivery[]) {
  return items.map(({ deliveryId, outcome, revision, restoredFrom = null, reason }) => ({
    deliveryId,
    outcome,
    revision,
    restoredFrom,
    reason,
  }))
}
