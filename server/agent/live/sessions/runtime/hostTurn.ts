import type { SDKMessage, SDKResultMessage } from '../../../runs/agentSdk.ts'

/** How a turn has ended; without a result when it was called off before the agent began with it. */
export type TurnEnd =
  { type: 'result'; message: SDKResultMessage } | { type: 'result'; message: null; cancelled: true }

export interface HostTurnOptions<Context> {
  turnContext: Context | null
  /** Gets every frame of the turn; the next one waits for it. */
  handler: (message: SDKMessage) => unknown
  /** Until it settles, the conversation's next turn may not write. */
  hostBoundary: PromiseLike<unknown> | null
}

/** One turn of the host in a live session. */
export interface HostTurn<Context = unknown> extends HostTurnOptions<Context> {
  readonly startedAt: number
  readonly done: Promise<TurnEnd>
  isBoundaryPending: boolean
  settled: boolean
  /** Words of the user that were added while it ran. */
  steerCount: number
  resolve(end: TurnEnd): void
  reject(error: unknown): void
}

export function createHostTurn<Context>(
  options: HostTurnOptions<Context>,
  startedAt: number,
): HostTurn<Context> {
  const { promise: done, resolve, reject } = Promise.withResolvers<TurnEnd>()
  // Its run may have left already; a closed session must not end the server.
  done.catch(() => {})
  const isBoundaryPending = options.hostBoundary !== null
  return { ...options, startedAt, done, isBoundaryPending, settled: false, steerCount: 0, resolve, reject }
}
