import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Deliveries, RunDeliveries, RunOfSkills } from '../../../../records/deliveries/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { DiffFile, WorkspaceSnapshotService } from '../../../../workspaces/snapshots/index.ts'
import type { ActiveRuns } from '../activeRuns.ts'
import type { Turn } from '../openRun.ts'
import { actorOf } from '../protectionPoints.ts'
import type { RunReports } from '../runReports.ts'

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
const LISTED_FILES = 100
const NOTHING_DELIVERED: RunDeliveries = { deliveryRefs: [], receipts: [], missing: [] }

/** Tells what a run has changed since its protection point, after its end; a quiet run tells nothing. */
export type EmitRunChangeSummary = (turn: Turn, postRef: string | null) => Promise<void>

export function createEmitRunChangeSummary(
  log: Log,
  needs: ChangeSummaryNeeds,
  { reports, activeRuns }: { reports: RunReports; activeRuns: ActiveRuns },
): EmitRunChangeSummary {
  async function finishDeliveries(
    run: RunOfSkills & { sessionId: string },
    turn: Turn,
    postRef: string | null,
  ): Promise<RunDeliveries> {
    const { deliveries } = needs
    const { projectName, runId, sessionId } = run
    const closed = deliveries.closeDeliveryRun(runId)
    if (postRef) {
      const preRef = turn.protection.runPreSnapshotRef
      // Handed in at once: the runs of a workspace are finished in the order of their points.
      return deliveries.finalizeRunDeliveries({
        ...run,
        preRef,
        postRef,
        workspacePath: turn.built.workingDir,
        beforeFinalize: closed,
      })
    }
    await closed
    deliveries.bindRunDeliverySession(projectName, runId, sessionId)
    return {
      missing: deliveries.recordRunDeliveryObligations(run),
      deliveryRefs: deliveries.listRunDeliveryRefs(projectName, runId),
      receipts: deliveries.listRunDeliveryReceipts(projectName, runId),
    }
  }

  async function describeChanges(
    turn: Turn,
    { sessionId, projectName, runId }: RunOfSkills & { sessionId: string },
    postRef: string,
  ): Promise<ChangeSummary | null> {
    const { protection, built, reply, userId, conversationId } = turn
    const preRef = protection.runPreSnapshotRef!
    const options = { base: postRef, maxFiles: MAX_DIFF_FILES }
    const diff = await needs.snapshots.diffSnapshot(projectName, preRef, options)
    if (diff.totalFiles === 0) return null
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
      concurrentRuns: activeRuns.hasConcurrentSnapshotRun(turn),
      undone: false,
      createdAt: new Date().toISOString(),
    }
    const { snapshotOutcomeCard } = built.resolvedAgentConfig.runtime
    const classified = needs.deliveries.applyRunOutcomeFields(summary, {
      diffFiles,
      runId,
      enabled: snapshotOutcomeCard !== false,
      assistantText: reply.assistantMessageSnippets.join('\n\n'),
    })
    return needs.versions.registerRunChangeSummaryFiles({
      summary: classified,
      diffFiles,
      postRef,
      runId,
      conversationId,
      userId,
      workspaceId: projectName,
      workspacePath: built.workingDir,
      employeeId: built.employeeContext?.employeeId ?? null,
      skillRef: [...new Set(built.turnRef.invokedSkills)].join(';') || null,
    })
  }

  return async (turn, postRef) => {
    const { projectName, runId, userId, built, protection } = turn
    if (!projectName) return
    try {
      const sessionId = turn.sessionId ?? turn.conversationId
      const engaged = built.turnRef.skillEngagementLedger?.engaged ?? []
      const run = {
        projectName,
        sessionId,
        runId,
        actor: { type: 'agent', name: actorOf(turn) },
        skillContracts: built.skillDeliveryContracts.filter(({ skillName }) => engaged.includes(skillName)),
      }
      // Large files take long to register, and nobody should wait for their deliveries until then.
      const [delivered, changes] = await Promise.all([
        // What the run has changed, and how to take it back, is told all the same.
        finishDeliveries(run, turn, postRef).catch((error) => {
          log.warn('[Delivery] the deliveries of a run are unknown', { runId, error: messageOf(error) })
          return NOTHING_DELIVERED
        }),
        postRef ? describeChanges(turn, run, postRef) : null,
      ])
      const summary = needs.deliveries.applyDeliveryRefsToSummary(
        changes ??
          needs.deliveries.buildDeliveryOnlySummary({
            sessionId,
            projectName,
            runId,
            postRef,
            preRef: protection.runPreSnapshotRef,
          }),
        delivered,
      )
      if (!changes && !hasDeliveryFacts(summary)) return
      await needs.sessions
        .upsertSessionRunChangeSummary(projectName, sessionId, { ...summary }, userId)
        .catch((error) =>
          log.warn('[Delivery] missing summary persist failed', { runId, error: messageOf(error) }),
        )
      reports.tellPage(turn, { type: 'run-change-summary', ...summary })
    } catch (error) {
      log.warn('[Delivery] obligation check skipped', { runId, error: messageOf(error) })
    }
  }
}

const hasDeliveryFacts = (summary: ChangeSummary): boolean =>
  [
    summary.deliveryRefs,
    summary.deliveryFailures,
    summary.deliveryPending,
    summary.deliverySourceChanged,
  ].some((facts) => facts !== undefined && facts.length > 0)
