import type { AgentFrame } from '../frames/liveTurnRouter.ts'

const IDLE_BUFFER_LIMIT = 20

export interface IdleMessage {
  at: number
  type: string
  subtype: string | null
  sessionId: string | null
}

/** The latest frames that belonged to no turn, for diagnostics: what they were, never what they said. */
export class IdleMessages {
  count = 0
  readonly latest: IdleMessage[] = []

  note(message: AgentFrame, at: number): void {
    this.count += 1
    if (this.latest.length === IDLE_BUFFER_LIMIT) this.latest.shift()
    this.latest.push({
      at,
      type: message.type,
      subtype: ('subtype' in message && message.subtype) || null,
      sessionId: ('session_id' in message && message.session_id) || null,
    })
  }
}
