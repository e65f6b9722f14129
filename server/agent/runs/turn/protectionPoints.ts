import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { withTimeout } from '../../../base/withTimeout.ts'
import type { WorkspaceSnapshotService } from '../../../workspaces/snapshots/index.ts'
import type { Turn } from './openRun.ts'
import type { RunReports } from './runReports.ts'

export interface ProtectionNeeds {
  snapshots: Pick<WorkspaceSnapshotService, 'createRunSnapshot'>
}

/** The states of the workspace between which a run's changes lie. Without them the run goes on all the same. */
export interface ProtectionPoints {
  captureRunPreSnapshot(turn: Turn): Promise<void>
  /** Null where it can't be had. */
  captureRunPostSnapshot(turn: Turn): Promise<string | null>
}

/** The second point finds less to read than the first; longer than this nobody waits for their next turn. */
const POST_LIMIT_FACTOR = 4

export function createProtectionPoints(
  log: Log,
  needs: ProtectionNeeds,
  { onDegraded }: RunReports,
): ProtectionPoints {
  async function capture(turn: Turn, phase: 'pre' | 'post', limitMs: number): Promise<string | null> {
    const { projectName, runId, conversationId, built } = turn
    if (!built.snapshotSettings.enabled || !projectName) return null
    try {
      // Named by the run alone: whoever has the workspace next sees its points, and not what was said.
      const point = needs.snapshots.createRunSnapshot(projectName, {
        runId,
        phase,
        actor: actorOf(turn),
        sessionId: turn.sessionId ?? conversationId,
      })
      const timeout = { code: 'SNAPSHOT_TIMEOUT', message: `run-${phase} snapshot timeout` }
      const taken = await withTimeout(point, limitMs, timeout)
      return taken.committed ? taken.commitId : taken.headCommit
    } catch (error) {
      const facts = { projectName, conversationId, phase, error: messageOf(error) }
      log.warn(`[RunSnapshot] ${phase}-run snapshot skipped`, facts)
      onDegraded(turn, { kind: 'snapshot', phase, error: facts.error })
      return null
    }
  }

  return {
    async captureRunPreSnapshot(turn) {
      const { preTimeoutMs } = turn.built.snapshotSettings
      turn.protection.runPreSnapshotRef = await capture(turn, 'pre', preTimeoutMs)
    },
    captureRunPostSnapshot: (turn) =>
      capture(turn, 'post', POST_LIMIT_FACTOR * turn.built.snapshotSettings.preTimeoutMs),
  }
}

/** As whom a run writes. */
export const actorOf = ({ built }: Turn): string => built.employeeContext?.name || 'agent'
