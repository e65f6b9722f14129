import type { RoomScope } from '../../../agent/rooms/index.ts'
import type { RuntimeUserContext } from '../../../host/identity/index.ts'

/** Who asks, from where and in which words: only the host knows it, and no model can claim it. */
export interface WorkContext {
  userId: string | number | null
  userContext?: RuntimeUserContext | null | undefined
  /** The workspace and conversation of the present turn. */
  projectName?: string | null
  sessionId?: string | null
  /** The key of the user's message: the same one again is the same request. */
  clientRequestId?: string | null
  /** What the user said in this turn; in a takeover what set it off. */
  userMessage?: string
  takeover?: TakeoverContext | null
  /** Nobody asked: a duty that runs in the background. */
  proactive?: boolean
  /** It came by mail or another way that anybody can use. */
  untrusted?: boolean
}

export interface TakeoverContext {
  takeoverId: string
  kind: 'follow' | 'revise' | 'handoff'
  trigger: 'mouth' | 'menu'
  scope: RoomScope
  inboundMessageId: string
  inboundText: string
  inboundFileRefs: readonly unknown[]
  /** Whether it still holds. */
  active: boolean
}
