import { isJsonObject, listOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import type { RunChangeSummary, Sessions } from '../../../workspaces/sessions/index.ts'
import type { SnapshotStep, Snapshots } from '../../../workspaces/snapshots/index.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import type { ReconciledDelivery } from './reconcile.ts'

export interface RunCardsNeeds {
  snapshots: Pick<Snapshots, 'listSnapshotSteps'>
  sessions: Pick<
    Sessions,
    'listRunChangeSummaries' | 'markSessionRunChangeSummaryUndone' | 'markSessionRunChangeSummaryUndoReverted'
  >
  sockets: Pick<Sockets, 'broadcastToUser'>
}

/** What a rollback has brought. */
interface Rollback {
  /** Null for one that an agent has made by itself. */
  opId: string | null
  /** The protection point whose files lie in the workspace now. */
  ref: string
  backupRef: string | null
  deliveries: readonly ReconciledDelivery[]
  partial: boolean
}

/**
 * Brings the cards of all runs in line with the files: a rollback takes back whatever came after its target, and brings
 * back what an earlier one had taken.
 */
export interface RunCards {
  /** Fails when a card could not be told that may be told later: without it nobody can take the rollback back. */
  retellRunCards(workspace: Workspace, rollback: Rollback): Promise<void>
  /**
   * For a run that has just got its card and had begun at this point: an agent may have rolled the workspace back in it,
   * or a user since its end.
   */
  bringCardsUpToDate(workspace: Workspace, preRef: string): Promise<void>
}

export function createRunCards(
  { log }: Pick<Environment, 'log'>,
  needs: RunCardsNeeds,
  { stores, places }: { stores: Pick<DeliveryStores, 'existing'>; places: Pick<Places, 'pointsOf'> },
): RunCards {
  const { sessions } = needs
  const warn = (runId: string | null, error: unknown) =>
    log.warn('[Delivery] undo revert write-back failed', { runId, error: messageOf(error) })
  function passOver(runId: string | null, error: unknown): void {
    if (!isLasting(error)) throw error
    warn(runId, error)
  }
  const listSteps = ({ projectName, workspacePath }: Workspace) =>
    needs.snapshots.listSnapshotSteps(workspacePath, places.pointsOf(projectName))

  const retellRunCards: RunCards['retellRunCards'] = async (workspace, rollback) => {
    const { projectName } = workspace
    const { opId, ref, backupRef, deliveries, partial } = rollback
    const time = new Date().toISOString()

    function describeRevert(card: RunChangeSummary) {
      const ofRun = ({ sessionId, runId }: { sessionId: string; runId: string }) =>
        sessionId === card.sessionId && runId === card.runId
      const restored = deliveries.filter(({ revertedUndos = [] }) => revertedUndos.some(ofRun))
      // The one that has marked the card, also where it had taken no delivery back.
      const marking = stores.existing(projectName)?.findUndoByBackup(card.backupRef ?? null)
      const origins = restored.flatMap(({ revertedUndos = [] }) => revertedUndos.filter(ofRun))
      return {
        revertedAt: time,
        revertedByOp: opId,
        undoOpIds: [...new Set([...origins, ...(marking ? [marking] : [])].map((undone) => undone.opId))],
        restored: restored.map(({ deliveryId, revision, restoredFrom = null }) => ({
          deliveryId,
          revision,
          restoredFrom,
        })),
      }
    }

    function describeUndo(card: RunChangeSummary, presence: Presence) {
      const own = listOf(card.deliveryRefs).flatMap((ref) => (isJsonObject(ref) ? ref.deliveryId : []))
      const touched = deliveries.filter(({ deliveryId }) => own.includes(deliveryId))
      const undoPartial = partial || presence === 'part'
      const deliveryReconcile = summarizeDeliveryReconcile(touched)
      return { backupRef, undoneAt: time, undoPartial, deliveryReconcile }
    }

    /** Null for a card that says what is true. */
    async function mark(userId: string, card: RunChangeSummary, presence: Presence | null) {
      const { sessionId, runId } = card
      if (card.undone === true) {
        const revert = describeRevert(card)
        if (presence !== 'all' && revert.restored.length === 0) return null
        const markReverted = sessions.markSessionRunChangeSummaryUndoReverted
        return markReverted(projectName, sessionId, runId, revert, userId)
      }
      if (presence === null || presence === 'all') return null
      const undo = describeUndo(card, presence)
      return sessions.markSessionRunChangeSummaryUndone(projectName, sessionId, runId, undo, userId)
    }

    const cards = await sessions.listRunChangeSummaries(projectName).catch((error) => {
      passOver(null, error)
      return []
    })
    if (cards.length === 0) return
    const findPresence = createFindPresence(await listSteps(workspace), ref)
    for (const { userId, summary } of cards) {
      try {
        const changed = await mark(userId, summary, findPresence(summary))
        // Pages know the message from the run's end, and take the latest of a run for its card.
        if (changed) needs.sockets.broadcastToUser(userId, { type: 'run-change-summary', ...changed })
      } catch (error) {
        passOver(summary.runId, error)
      }
    }
  }

  return {
    retellRunCards,

    async bringCardsUpToDate(workspace, preRef) {
      try {
        const steps = await listSteps(workspace)
        const last = steps.findIndex(({ rolledBackTo }) => rolledBackTo !== null)
        const begin = steps.findIndex(({ commitId }) => commitId === preRef)
        if (last === -1 || last >= begin) return
        const backup = steps.slice(last + 1).find(({ isHalfway }) => !isHalfway)
        const backupRef = backup?.commitId ?? null
        const { opId = null, result } =
          stores.existing(workspace.projectName)?.findUndoByBackup(backupRef) ?? {}
        const { deliveries = [], partial = false } = (result ?? {}) as Partial<Rollback>
        const ref = steps[0]!.commitId
        await retellRunCards(workspace, { opId, ref, backupRef, deliveries, partial })
      } catch (error) {
        warn(null, error)
      }
    },
  }
}

/** A refusal, of a damaged file for instance, won't be another one later; a full disk may have room by then. */
export const isLasting = (error: unknown): boolean => error instanceof AppError

/** How much of what a run did is in the files: "part" of one in whose midst a protection point was taken. */
type Presence = 'all' | 'part' | 'none'

/**
 * Tells of a run what the files at a protection point still have of it. They have grown from the points before; after a
 * rollback from those before its target, and from nothing that lies in between. Null where nobody knows any more.
 */
export function createFindPresence(steps: readonly SnapshotStep[], ref: string) {
  const placeOf = (wanted: string | null | undefined) =>
    wanted ? steps.findIndex(({ commitId }) => commitId.startsWith(wanted)) : -1
  const grownFrom = new Set<number>()
  const start = placeOf(ref)
  for (let place = start; place !== -1 && place < steps.length; ) {
    grownFrom.add(place)
    const { rolledBackTo } = steps[place]!
    place = rolledBackTo === null ? place + 1 : placeOf(rolledBackTo)
  }
  return ({ preRef, postRef }: Pick<RunChangeSummary, 'preRef' | 'postRef'>): Presence | null => {
    const end = placeOf(postRef)
    if (start === -1 || end === -1) return null
    if (grownFrom.has(end)) return 'all'
    return end < start && start < placeOf(preRef) ? 'part' : 'none'
  }
}

/** As much as the card of a run keeps. */
export function summarizeDeliveryReconcile(items: readonly ReconciledDelivery[]) {
  return items.map(({ deliveryId, outcome, revision, restoredFrom = null, reason }) => ({
    deliveryId,
    outcome,
    revision,
    restoredFrom,
    reason,
  }))
}
