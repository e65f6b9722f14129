import type { SDKMessage } from '../../../runs/agentSdk.ts'
import type { BackgroundTask } from '../frames/backgroundWork.ts'
import type { AutonomousTurn } from '../frames/liveTurnRouter.ts'
import type { LiveSessionRuntime } from './liveSessionRuntime.ts'

export interface SinkContext<Context> {
  runtime: LiveSessionRuntime<Context>
  /** Names the process, for what has to be told apart from its successor's. */
  processEpoch: string
  /** Of the last turn, which has ended. */
  turnContext: Context | null
}

export interface AutonomousContext<Context> extends SinkContext<Context> {
  autonomous: AutonomousTurn | null
  /** True for the first frame of a turn. */
  autonomousStarted: boolean
}

export interface ProcessClosed<Context> extends SinkContext<Context> {
  reason: string
  /** What it was still working on. */
  orphanedBackground: readonly BackgroundTask[]
}

/** Takes what an agent says while no run listens. */
export interface BackgroundSink<Context> {
  onTaskFact?(message: SDKMessage, context: SinkContext<Context>): unknown
  onAutonomousMessage?(message: SDKMessage, context: AutonomousContext<Context>): unknown
  onAutonomousResult?(message: SDKMessage, context: AutonomousContext<Context>): unknown
  onProcessClosed?(closed: ProcessClosed<Context>): unknown
}
