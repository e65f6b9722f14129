import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { WorkspaceSnapshotService } from '../../../workspaces/snapshots/index.ts'
import type { InterruptedRuns } from './completion/interruptedRuns.ts'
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
  { onDegraded, emitStatus, untilSecured }: RunReports & Pick<InterruptedRuns, 'untilSecured'>,
): ProtectionPoints {
  async function capture(turn: Turn, phase: 'pre' | 'post', limitMs: number): Promise<string | null> {
    const { projectName, runId, conversationId, built } = turn
    if (!built.snapshotSettings.enabled || !projectName) return null
    try {
      // Named by the run alone: whoever has the workspace next sees its points, and not what was said.
      const taken = await needs.snapshots.createRunSnapshot(projectName, {
        runId,
        phase,
        limitMs,
        actor: actorOf(turn),
        sessionId: turn.sessionId ?? conversationId,
      })
      if (phase === 'pre' && taken.leftOut) tell(turn, notYetProtected(taken.leftOut))
      return taken.committed ? taken.commitId : taken.headCommit
    } catch (error) {
      const facts = { projectName, conversationId, phase, error: messageOf(error) }
      log.warn(`[RunSnapshot] ${phase}-run snapshot skipped`, facts)
      onDegraded(turn, { kind: 'snapshot', phase, error: facts.error })
      if (phase === 'pre') tell(turn, `这一轮没有保护点，改动无法一键恢复：${reasonOf(error)}`)
      return null
    }
  }

  /** Whoever relies on going back has to know before the agent changes anything. */
  const tell = (turn: Turn, message: string) => emitStatus(turn, { message, can_interrupt: true })

  return {
    async captureRunPreSnapshot(turn) {
      const { preTimeoutMs } = turn.built.snapshotSettings
      await untilSecured(turn.projectName)
      turn.protection.runPreSnapshotRef = await capture(turn, 'pre', preTimeoutMs)
    },
    captureRunPostSnapshot: (turn) =>
      capture(turn, 'post', POST_LIMIT_FACTOR * turn.built.snapshotSettings.preTimeoutMs),
  }
}

const REASONS: Readonly<Record<string, string>> = {
  SNAPSHOT_DISK_FULL: '磁盘空间不足',
  ENOSPC: '磁盘空间不足',
  SNAPSHOT_TIMEOUT: '文件太多，没来得及保存',
  SNAPSHOT_LOCK_TIMEOUT: '工作空间正忙',
  GIT_UNAVAILABLE: '这台电脑上没有 git',
}

const reasonOf = (error: unknown) => REASONS[codeOf(error) ?? ''] ?? messageOf(error)

const notYetProtected = (paths: string[]) =>
  `还没来得及存进保护点，这一轮对它的改动可能无法恢复：${paths.slice(0, 3).join('、')}${paths.length > 3 ? ` 等 ${paths.length} 个文件` : ''}`

/** As whom a run writes. */
export const actorOf = ({ built }: Turn): string => built.employeeContext?.name || 'agent'
