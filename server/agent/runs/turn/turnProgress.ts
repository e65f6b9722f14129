/*
 * Opens a progress session when a turn begins and wraps it in a runtime, which is kept on the turn
 * and on its turn reference. Snapshots from the session go to the page through the run's reports.
 * When the run ends, the runtime found on it is settled and closed; a run without one passes
 * through untouched.
 */
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { Artifacts } from '../../../records/artifacts/index.ts'
import type { Progress } from '../../progress/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { OpenRun, Turn } from './openRun.ts'
import type { RunReports } from './runReports.ts'

export interface TurnProgressNeeds {
  progress: Pick<Progress, 'createProgressRuntime' | 'openProgressSession'> & {
    telemetry: Pick<Progress['telemetry'], 'getTypicalDuration'>
  }
  artifacts: Pick<Artifacts, 'detectSkillEngagement'>
}

/** Follows a turn for its page, where the page asked for it; its cards are part of that. */
export interface TurnProgress {
  begin(turn: Turn): void
  /**
   * Takes an open run rather than a turn, so a run that never got its built options can be ended
   * too.
   */
  end(run: OpenRun, outcome: string): void
}

export function createTurnProgress(
  needs: TurnProgressNeeds,
  parts: Pick<ConversationRegistry, 'bindConversationProject'> & { reports: RunReports },
): TurnProgress {
  return {
    begin(turn) {
      const { request, built, runId, conversationId, userId, projectName } = turn
      const { capabilities, triggerType } = request
      // Either capability is enough. With neither, progressRuntime stays unset, which end and the
      // live status lines both allow for.
      if (!capabilities?.taskProgress && !capabilities?.decisionProjection) return
      const { turnRef, workingDir, employeeContext } = built
      // Read once here: the runtime and the engagement check below keep this array, even if the
      // turn reference is given another later.
      const contracts = turnRef.progressContracts
      const session = needs.progress.openProgressSession({
        conversationId,
        runId,
        userId,
        projectName,
        capabilities,
        deliveryRunId: runId,
        // Somebody else's page may make up the same name for a conversation of theirs.
        knownAs: [...turn.handle.aliases].filter((id) => !isTemporarySessionId(id)),
        trigger: triggerType ?? 'interactive',
        emit: (data) => parts.reports.tellPage(turn, { type: 'progress.snapshot', data }),
      })
      const { telemetry } = needs.progress
      turn.progressRuntime = needs.progress.createProgressRuntime({
        session,
        workingDir,
        contracts,
        detectEngagement: (toolName, toolInput) =>
          needs.artifacts.detectSkillEngagement({
            toolName,
            toolInput,
            skillNames: contracts.map(({ skillName }) => skillName),
          }),
        estimateTypical: (skillId) =>
          telemetry.getTypicalDuration({ skillId, triggerType, employeeId: employeeContext?.employeeId }),
      })
      // Both places hold the same runtime, so whoever reaches it through the turn reference sees
      // the same progress.
      turnRef.progressRuntime = turn.progressRuntime
      // Answers to its cards may name the conversation by the id under which its progress is kept.
      const projectPath = request.projectPath ?? workingDir
      parts.bindConversationProject(session.conversationId, { projectName, projectPath, userId })
    },

    // Meant to be called once for a run: progressRuntime stays set, so a second call would repeat
    // all the steps.
    end({ progressRuntime }, outcome) {
      if (!progressRuntime) return
      // Evidence is settled while the session is still open; the outcome is recorded next, and
      // disposal comes last.
      progressRuntime.finalizeEvidence()
      progressRuntime.session.close(outcome)
      progressRuntime.session.dispose()
    },
  }
}
