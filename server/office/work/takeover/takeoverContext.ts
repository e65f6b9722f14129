import type { RoomTakeover } from '../../../agent/rooms/index.ts'
import type { TakeoverRun } from '../../../agent/runs/index.ts'
import type { TakeoverContext, WorkContext } from '../service/context.ts'

/** In the name of the conversation from which the job was taken over, and in the words that were said there. */
export function takeoverServiceContext(run: TakeoverRun): WorkContext {
  const { takeoverId, scope, inboundText } = run
  return {
    userId: scope.userId,
    projectName: scope.workspaceId,
    sessionId: scope.conversationId,
    clientRequestId: `takeover:${takeoverId}`,
    userMessage: inboundText,
    takeover: {
      takeoverId,
      kind: run.kind as RoomTakeover['kind'],
      trigger: run.trigger as TakeoverContext['trigger'],
      scope: { ...scope },
      inboundMessageId: run.inboundMessageId ?? '',
      inboundText,
      inboundFileRefs: run.inboundFileRefs,
      active: !run.revoked,
    },
  }
}
