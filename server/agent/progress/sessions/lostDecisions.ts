import { isRecord } from '../../../../contracts/isRecord.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Permissions } from '../../permissions/index.ts'
import type { Decision } from '../state/progressState.ts'
import type { ProgressRecords } from '../store/progressRecords.ts'
import type { Conversations } from './conversations.ts'

export interface LostDecisionNeeds {
  permissions: Pick<Permissions, 'auditPermissionEvent'>
}

interface Parts {
  needs: LostDecisionNeeds
  conversations: Conversations
  records: ProgressRecords
  /** This server process. */
  executor: string
  log: Log
  now(): number
}

/**
 * Ends decisions whose waiter is gone. What a turn waits for is a promise in its process: nobody can take it
 * up again, so that an answer would go nowhere.
 */
export function createLostDecisions({ needs, conversations, records, executor, log, now }: Parts) {
  function endDecision(id: string, decision: Decision): void {
    const at = now()
    const { owner, kind } = decision
    const isPermission = kind === 'permission'
    const resolution = decision.deadlineAt <= at ? 'timeout' : 'orphaned'
    const data = {
      id: decision.id,
      resolution,
      source: 'recovery',
      decision: isPermission ? 'deny' : null,
    } as const
    conversations.record(id, { type: 'wait.end', runId: owner.runId, data }, at)
    if (!isPermission) return
    const { input, toolName = null } = decision.request
    void needs.permissions.auditPermissionEvent({
      eventType: 'permission.decision_settled',
      conversationId: owner.conversationId,
      workspaceId: owner.workspaceId,
      runId: owner.runId,
      toolName: isRecord(input) && typeof input.toolName === 'string' ? input.toolName : toolName,
      decision: 'deny',
      source: 'recovery',
      metadata: { decisionId: decision.id, resolution },
    })
  }

  function endAll(id: string, isLost: (decision: Decision) => boolean): void {
    const { waits, decisions, runId } = conversations.state(id)
    for (const wait of waits.filter(({ owned }) => !owned)) {
      const data = { id: wait.id, resolution: 'orphaned', source: 'recovery' } as const
      conversations.record(id, { type: 'wait.end', runId: runId!, data })
    }
    for (const decision of Object.values(decisions)) {
      if (!decision.resolution && isLost(decision)) endDecision(id, decision)
    }
  }

  return {
    /** Of a conversation without a running turn. */
    endLostDecisions: (id: string) => endAll(id, () => true),

    /** Those of every earlier server process. One conversation that can't be read keeps nobody else waiting. */
    recoverProgressDecisions(): void {
      for (const id of records.cutOffWhileWaiting()) {
        try {
          endAll(id, (decision) => decision.owner.executor !== executor)
        } catch (error) {
          log.warn('[TaskProgress] decisions could not be recovered', {
            id,
            reason: codeOf(error) ?? 'failed',
          })
        }
      }
    },
  }
}
