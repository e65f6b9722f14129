import { confirmationContextRequired } from '../errors.ts'

/** Whose turn a confirmation belongs to. It comes from the host, never from a tool's input. */
export interface ConfirmationContext {
  userId: string | number
  conversationId: string
  runId: string
  workspaceId?: string | null
  /** Somebody is there to answer a card. */
  interactive: boolean
  actorType?: string
  scopeType?: string
}

/** Fails unless the context says whose run in which conversation a plan would belong to. */
export function assertConfirmationContext(
  context: ConfirmationContext | null | undefined,
): asserts context is ConfirmationContext {
  const isComplete = context && String(context.userId ?? '') !== '' && context.conversationId && context.runId
  if (!isComplete) throw confirmationContextRequired()
}
