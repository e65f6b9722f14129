import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Artifacts } from '../../../records/artifacts/index.ts'
import type { StopHookInput } from '../../live/agentSdk.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'

interface ToolUse {
  toolName: string
  toolInput: unknown
}

export interface ArtifactObligationNeeds {
  artifacts: Pick<
    Artifacts,
    | 'detectSkillEngagement'
    | 'listEngagementTrackedSkillNames'
    | 'listUnfulfilledArtifactObligations'
    | 'recordSkillEngagement'
    | 'recordStageEvidence'
    | 'renderObligationStopReminder'
  >
}

/** Follows what a turn owes its user: which skills really work in it, how far, and what they have to show for it. */
export interface ArtifactObligations {
  noteToolCall(turn: SessionTurnRef, call: ToolUse): void
  noteToolSuccess(turn: SessionTurnRef, call: ToolUse): void
  /** What the agent is told when it wants to stop too early; null when it may. */
  remind(
    turn: SessionTurnRef,
    stop: Pick<StopHookInput, 'stop_hook_active' | 'background_tasks'>,
  ): string | null
}

const CREATE_ARTIFACT = mcpToolName('artifact', 'create_artifact')

export function createArtifactObligations(log: Log, needs: ArtifactObligationNeeds): ArtifactObligations {
  /** Keeping account never costs a tool call or a turn. */
  function tryTo<Result>(what: string, act: () => Result): Result | null {
    try {
      return act()
    } catch (error) {
      log.warn(`[ArtifactObligation] ${what} degraded:`, messageOf(error))
      return null
    }
  }

  function findOpen(turn: SessionTurnRef) {
    const { artifactTriggerFacts, skillEngagementLedger, returnedArtifactTypes } = turn
    return needs.artifacts.listUnfulfilledArtifactObligations({
      triggerFacts: artifactTriggerFacts,
      createdArtifactTypes: turn.artifactRunLedger?.created ?? [],
      engagedSkillNames: skillEngagementLedger?.engaged ?? [],
      returnedArtifactTypes,
      stageReachedKeys: skillEngagementLedger?.stageReached ?? [],
    })
  }

  return {
    noteToolCall: (turn, call) =>
      void tryTo('skill engagement', () => {
        const skillNames = needs.artifacts.listEngagementTrackedSkillNames(turn)
        const engaged = needs.artifacts.detectSkillEngagement({ ...call, skillNames })
        needs.artifacts.recordSkillEngagement(turn.skillEngagementLedger, engaged)
      }),
    noteToolSuccess: (turn, call) =>
      void tryTo('stage evidence', () =>
        needs.artifacts.recordStageEvidence(turn.skillEngagementLedger, {
          ...call,
          triggerFacts: turn.artifactTriggerFacts,
        }),
      ),
    remind(turn, stop) {
      // Once is enough: whoever still doesn't deliver has said why.
      if (stop.stop_hook_active || turn.artifactTriggerFacts.length === 0) return null
      // What runs in the background may bring it, and the turn that hears of its end is asked again.
      if (turn.backgroundLaunches?.size && stop.background_tasks?.length) return null
      const mayNotCreate =
        turn.request?.planMode || turn.runPermissionLedger?.deniedTools.includes(CREATE_ARTIFACT)
      if (mayNotCreate) return null
      return tryTo('stop check', () => {
        const open = findOpen(turn)
        return open.length > 0 ? needs.artifacts.renderObligationStopReminder(open) : null
      })
    },
  }
}
