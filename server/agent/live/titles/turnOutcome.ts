import type { SDKResultMessage } from '../../runs/agentSdk.ts'

/** How a turn has ended, as far as the texts about its conversation care. */
export interface TurnOutcome {
  resultMessage: Pick<SDKResultMessage, 'subtype' | 'is_error'> | null
  /** The user has stopped it. */
  aborted: boolean
}

export function endedWell({ resultMessage }: Pick<TurnOutcome, 'resultMessage'>): boolean {
  return !!resultMessage && !resultMessage.is_error && !/^error/i.test(resultMessage.subtype)
}
