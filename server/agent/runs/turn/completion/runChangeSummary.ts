/*
 * Settles what a finished run has delivered and works out what it has changed, side by side, then
 * merges both into one summary. The summary is stored with the session, sent to the page, and
 * followed by an update of the delivery cards. Either half may fail without taking the other with
 * it. Each failure is logged and turns the final answer to false, while the promise itself still
 * resolves.
 */
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Deliveries, RunDeliveries } from '../../../../records/deliveries/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { DiffFile, WorkspaceSnapshotService } from '../../../../workspaces/snapshots/index.ts'
import type { ReadyMessage } from '../../request/runEvents.ts'
import type { ClosedRun } from './endedRuns.ts'

/** What a run has changed and delivered. Several subsystems add to it what they know. */
export interface ChangeSummary {
  sessionId: string
  projectName: string
  runId: string
  preRef: string | null
  postRef: string | null
  stat: { totalFiles: number; [count: string]: unknown }
  files: readonly unknown[]
  deliverables: readonly unknown[]
  concurrentRuns: boolean
  undone: boolean
  createdAt: string
  deliveryRefs?: readonly unknown[]
  deliveryFailures?: readonly unknown[]
  deliveryPending?: readonly unknown[]
  deliverySourceChanged?: readonly unknown[]
}

export interface ChangeSummaryNeeds {
  snapshots: Pick<WorkspaceSnapshotService, 'diffSnapshot'>
  sessions: Pick<Sessions, 'upsertSessionRunChangeSummary'>
  deliveries: Pick<
    Deliveries,
    | 'closeDeliveryRun'
    | 'bindRunDeliverySession'
    | 'finalizeRunDeliveries'
    | 'recordRunDeliveryObligations'
    | 'listRunDeliveryRefs'
    | 'listRunDeliveryReceipts'
    | 'buildDeliveryOnlySummary'
    | 'applyDeliveryRefsToSummary'
    | 'applyRunOutcomeFields'
    | 'bringCardsUpToDate'
  >
  versions: {
    registerRunChangeSummaryFiles(run: {
      summary: ChangeSummary
      diffFiles: readonly DiffFile[]
      workspaceId: string
      workspacePath: string
      postRef: string
      runId: string
      conversationId: string
      employeeId: string | null
      skillRef: string | null
      userId: string
    }): Promise<ChangeSummary>
  }
}

/** More changed files than this are only counted. */
const MAX_DIFF_FILES = 5000
/**
 * Limits only the list within the summary. With 250 changed files the summary lists the first 100,
 * while classifying and registering still get all 250.
 */
const LISTED_FILES = 100
const NOTHING_DELIVERED: RunDeliveries = { deliveryRefs: [], receipts: [], missing: [] }

/**
 * Tells what a run has changed since its protection point, after its end; a quiet run tells nothing. Never fails, and
 * answers false when something of it could not be had or kept.
 */
export type EmitRunChangeSummary = (
  run: ClosedRun,
  tellPage: (event: ReadyMessage) => void,
) => Promise<boolean>

export function createEmitRunChangeSummary(log: Log, needs: ChangeSummaryNeeds): EmitRunChangeSummary {
  async function finishDeliveries(run: ClosedRun): Promise<RunDeliveries> {
    const { deliveries } = needs
    const { projectName, runId, sessionId, postRef, isCutOff } = run
    // Started but not yet awaited, because the two ways below wait for it differently: one passes
    // the promise on, the other awaits it.
    const closed = deliveries.closeDeliveryRun(runId)
    // Finalizing needs the point after the run, and a run that was cut off is not finalized even
    // if it has one.
    if (postRef && !isCutOff) {
      // Handed in at once: the runs of a workspace are finished in the order of their points.
      return deliveries.finalizeRunDeliveries({ ...run, postRef, beforeFinalize: closed })
    }
    // The closing must be through before the deliveries are bound to the session and read. The
    // obligations are recorded first in the object below, ahead of the listing of refs and
    // receipts.
    await closed
    deliveries.bindRunDeliverySession(projectName, runId, sessionId)
    return {
      missing: deliveries.recordRunDeliveryObligations(run),
      deliveryRefs: deliveries.listRunDeliveryRefs(projectName, runId),
      receipts: deliveries.listRunDeliveryReceipts(projectName, runId),
    }
  }

  async function describeChanges(run: ClosedRun): Promise<ChangeSummary | null> {
    const { projectName, sessionId, runId, preRef, postRef, concurrentRuns, ...facts } = run
    // A comparison takes both points. Null means that there are no changes to tell, which is no
    // failure.
    if (!preRef || !postRef) return null
    const options = { base: postRef, maxFiles: MAX_DIFF_FILES }
    const diff = await needs.snapshots.diffSnapshot(projectName, preRef, options)
    if (diff.totalFiles === 0) return null
    // Takes the files out of the diff, so that stat holds the counts without carrying the whole
    // list along.
    const { files: diffFiles, ...stat } = diff
    const summary: ChangeSummary = {
      sessionId,
      projectName,
      runId,
      preRef,
      postRef,
      stat: { ...stat, deliverableCount: 0, userModifiedCount: 0 },
      files: diffFiles.slice(0, LISTED_FILES),
      deliverables: [],
      concurrentRuns,
      undone: false,
      createdAt: new Date().toISOString(),
    }
    // Gets the full diffFiles rather than the shortened list in the summary, so files beyond the
    // first hundred are classified as well.
    const classified = needs.deliveries.applyRunOutcomeFields(summary, {
      diffFiles,
      runId,
      enabled: facts.isSorted,
      assistantText: facts.reply,
      artifactFileRefs: facts.artifactFiles,
    })
    const { userId, workspacePath, employeeId, skillRef } = facts
    // What this answers is the summary that gets stored and shown, not the one passed in.
    return needs.versions.registerRunChangeSummaryFiles({
      summary: classified,
      diffFiles,
      postRef,
      runId,
      conversationId: sessionId,
      userId,
      workspaceId: projectName,
      workspacePath,
      employeeId,
      skillRef,
    })
  }

  return async (run, tellPage) => {
    const { projectName, sessionId, runId, userId, preRef, postRef } = run
    let isWhole = true
    // Both logs and lowers the flag, so each caught failure shows in the returned answer without
    // stopping the steps after it.
    const complain = (what: string, error: unknown) => {
      isWhole = false
      log.warn(`[Delivery] ${what}`, { runId, error: messageOf(error) })
    }
    try {
      // Large files take long to register, and nobody should wait for their deliveries until then.
      const [delivered, changes] = await Promise.all([
        // What the run has changed, and how to take it back, is told all the same.
        finishDeliveries(run).catch((error) => {
          complain('the deliveries of a run are unknown', error)
          return NOTHING_DELIVERED
        }),
        // And so is what it has delivered.
        describeChanges(run).catch((error) => {
          complain('the changes of a run are unknown', error)
          return null
        }),
      ])
      // Where no changes are known, a summary of deliveries alone takes their place, so a run that
      // delivered something without changing files is still told.
      const summary = needs.deliveries.applyDeliveryRefsToSummary(
        changes ??
          needs.deliveries.buildDeliveryOnlySummary({ sessionId, projectName, runId, postRef, preRef }),
        delivered,
      )
      // A quiet run ends here, unsaved and untold. The answer may still be false, if the silence
      // comes from a half that failed.
      if (!changes && !hasDeliveryFacts(summary)) return isWhole
      // A failed save is noted but does not keep the page from hearing of the changes.
      await needs.sessions
        .upsertSessionRunChangeSummary(projectName, sessionId, { ...summary }, userId)
        .catch((error) => complain('missing summary persist failed', error))
      tellPage({ type: 'run-change-summary', ...summary })
      // Comes after the page has been told, so a failure here cannot hold back the summary.
      // Without a point before the run it is left out.
      if (preRef) await needs.deliveries.bringCardsUpToDate(run, preRef)
    } catch (error) {
      complain('obligation check skipped', error)
    }
    return isWhole
  }
}

/**
 * An empty list counts as nothing, just like a missing one: deliveryRefs of [] alone leaves the
 * run quiet.
 */
const hasDeliveryFacts = (summary: ChangeSummary): boolean =>
  [
    summary.deliveryRefs,
    summary.deliveryFailures,
    summary.deliveryPending,
    summary.deliverySourceChanged,
  ].some((facts) => facts !== undefined && facts.length > 0)
