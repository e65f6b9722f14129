import type { BackgroundSink } from '../../../live/sessions/runtime/backgroundSink.ts'
import type { TaskExecutions } from '../../../progress/tasks/index.ts'
import type { Telemetry } from '../../../progress/telemetry/index.ts'
import type { NoteTaskFact } from '../messages/taskFacts.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'

export interface BackgroundSinkNeeds {
  progress: {
    taskExecutions: Pick<TaskExecutions, 'closeTaskProcess'>
    telemetry: Pick<Telemetry, 'addRunBackgroundCost' | 'recordSdkSessionCost'>
  }
}

export type LiveBackgroundSink = BackgroundSink<Turn>

/** Takes what an agent says after its run has gone. The agent keeps the words themselves in the transcript. */
export function createLiveBackgroundSink(
  needs: BackgroundSinkNeeds,
  { safeEmitCompatibilityEvent }: RunReports,
  noteTaskFact: NoteTaskFact,
): LiveBackgroundSink {
  return {
    onTaskFact(message, { turnContext: turn, processEpoch }) {
      if (turn) noteTaskFact(turn, message, processEpoch)
    },

    /** What the agent spends by itself belongs to the run that gave it the work, not to the user's next one. */
    onAutonomousResult(message, { turnContext: turn, runtime }) {
      if (!turn || message.type !== 'result') return
      const { userId, runId, projectName, built, marks } = turn
      const cost = needs.progress.telemetry.recordSdkSessionCost({
        ...{ userId, runId, workspaceId: projectName ?? built.workingDir },
        sessionId: message.session_id || runtime.providerConversationRef,
        totalCostUsd: message.total_cost_usd,
        isNewSession: false,
      })
      const before = marks.lastRunCostUsd
      if (cost !== null && before !== null && cost > before) {
        needs.progress.telemetry.addRunBackgroundCost({ runId, costUsd: cost - before })
      }
      marks.lastRunCostUsd = cost
      // A page that shows the conversation reads it anew.
      safeEmitCompatibilityEvent(turn, {
        type: 'background-turn',
        ...{ sessionId: turn.latestProviderConversationRef, phase: 'completed', runId },
        isError: message.is_error,
      })
    },

    onProcessClosed({ processEpoch, reason, turnContext }) {
      const conversationId = turnContext?.conversationId ?? null
      needs.progress.taskExecutions.closeTaskProcess({ conversationId, processEpoch, reason })
    },
  }
}
