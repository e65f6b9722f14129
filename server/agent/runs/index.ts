import type { Environment } from '../../base/environment.ts'
import { type AgentSdk, loadAgentSdk } from './agentSdk.ts'
import { createDecisions, type DecisionsNeeds } from './decisions/index.ts'
import { agentErrors } from './errors/index.ts'
import {
  type CommandSessionGuard,
  type CommandSessionGuardNeeds,
  createCommandSessionGuard,
} from './guard/index.ts'
import { createHooks, type ToolHooksNeeds } from './hooks/index.ts'
import { createMcpServers, type McpServersNeeds } from './mcp/index.ts'
import { createToolServers, type ToolServersNeeds } from './mcp/toolServers/toolServers.ts'
import { createOptions, type OptionsNeeds } from './options/index.ts'
import { type AgentProcessesNeeds, createAgentProcesses } from './process/index.ts'
import { resolveRunChannel } from './request/channels/resolveRunChannel.ts'
import {
  createRunCapabilities,
  type RunCapabilities,
  type RunCapabilitiesNeeds,
} from './request/channels/runCapabilities.ts'
import type { RunChannel } from './request/channels/runChannel.ts'
import {
  type ConversationRegistry,
  createConversationRegistry,
} from './request/conversations/conversationRegistry.ts'
import { createKavroSessionStore } from './request/conversations/sessionStore.ts'
import { type AgentEngineAdapter, engineDefaults } from './request/engine/engineAdapter.ts'
import * as engineCapabilities from './request/engine/engineCapabilities.ts'
import { createEnginePolicies, type EnginePolicyNeeds } from './request/engine/enginePolicy.ts'
import { engineRecords } from './request/engine/engineRecords.ts'
import { createPrewarmRuntime, type PrewarmNeeds } from './request/engine/prewarmRuntime.ts'
import {
  createClaudeRunOrchestrator,
  type OrchestratorNeeds,
  type RunBody,
} from './request/engine/runOrchestrator.ts'
import { createRunEventSink, isRunEventSink, type MessageSink } from './request/events/runEventSink.ts'
import {
  createEmitCompatibilityEvent,
  type EmitCompatibilityEvent,
  type WireMessagesNeeds,
} from './request/events/wireMessages.ts'
import {
  normalizeRunRequest,
  normalizeToolResultRequest,
  type RunPayload,
  type RunRequest,
  type ToolResultPayload,
  type ToolResultRequest,
} from './request/runRequest.ts'
import { createTurns, type Turns, type TurnsNeeds } from './turn/index.ts'
import type { BuildClaudeOptions } from './types.ts'

/** What it takes to receive a run, whoever then has the turn. */
export type RunFrameNeeds = EnginePolicyNeeds &
  OrchestratorNeeds &
  PrewarmNeeds &
  RunCapabilitiesNeeds &
  CommandSessionGuardNeeds &
  WireMessagesNeeds & {
    assistant: {
      /**
       * Lets a user into a conversation that belongs to one of the assistant's duties, when it is theirs to
       * see: waits for its turn, resumes the right session and follows it. Everything else passes as it is.
       */
      withProactiveInteractive<Result>(
        request: RunPayload,
        sink: MessageSink,
        execute: (request: RunPayload, sink: MessageSink) => Promise<Result>,
      ): Promise<Result>
    }
  }

export type RunsNeeds = RunFrameNeeds &
  AgentProcessesNeeds &
  McpServersNeeds &
  ToolServersNeeds &
  ToolHooksNeeds &
  DecisionsNeeds &
  OptionsNeeds &
  TurnsNeeds

/** The agent's turns: who may have one, what is asked of it, what it reports, and how it is stopped. */
export interface Runs extends RunFrame, AgentEngineAdapter, Pick<Turns, 'endRuns'> {
  getActiveEngineBackend(): string
  engineCapabilities: typeof engineCapabilities
  createKavroSessionStore: typeof createKavroSessionStore
}

/** What the other folders of this subsystem build on. */
export interface RunFrame extends ConversationRegistry, RunCapabilities, CommandSessionGuard {
  normalizeRunRequest(payload: RunPayload): RunRequest
  normalizeToolResultRequest(payload: ToolResultPayload): ToolResultRequest
  resolveRunChannel(request: RunRequest): RunChannel
  emitCompatibilityEvent: EmitCompatibilityEvent
  /** An error of the engine in the words that users get to see. */
  toUserFacingRuntimeMessage(text: string): string
}

/** What they contribute. */
export interface RunParts extends Pick<Turns, 'endRuns'> {
  loadAgentSdk(): Promise<AgentSdk>
  /** One turn, from its preparation to its clean-up. */
  executeLegacy: RunBody
  buildClaudeOptions: BuildClaudeOptions
  /** Takes the place of the engine's answers to what it can't do. */
  operations: Partial<Pick<AgentEngineAdapter, keyof typeof engineDefaults>>
}

/** The one place where they join in, each after those on which it builds. */
function createParts(env: Environment, needs: RunsNeeds, frame: RunFrame): RunParts {
  const processes = createAgentProcesses(env, needs, agentErrors)
  const toolServers = createToolServers(needs, env)
  const servers = createMcpServers(env, needs, { ...frame, ...processes }, toolServers)
  const hooks = createHooks(env, needs, { ...frame, ...servers })
  const decisions = createDecisions(env, needs, frame)
  const parts = { ...frame, ...processes, ...servers, ...hooks, ...decisions, loadAgentSdk }
  const { buildClaudeOptions } = createOptions(env, needs, parts)
  const { executeLegacy, endRuns, operations } = createTurns(env, needs, { ...parts, buildClaudeOptions })
  const { submitToolResult, buildHostEnforcementPlan } = decisions
  return {
    ...{ loadAgentSdk, buildClaudeOptions, executeLegacy, endRuns },
    operations: { ...operations, submitToolResult, buildHostEnforcementPlan },
  }
}

export function createRuns(env: Environment, needs: RunsNeeds, given: Partial<RunParts> = {}): Runs {
  const capabilities = createRunCapabilities(needs)
  const conversations = createConversationRegistry()
  const { toUserFacingRuntimeMessage } = agentErrors
  const frame: RunFrame = {
    ...capabilities,
    ...conversations,
    ...createCommandSessionGuard(env, needs, conversations),
    normalizeRunRequest: (payload) => normalizeRunRequest(payload, env.variables),
    normalizeToolResultRequest: (payload) => normalizeToolResultRequest(payload, env.variables),
    resolveRunChannel: (request) => resolveRunChannel(request, capabilities),
    emitCompatibilityEvent: createEmitCompatibilityEvent(needs, toUserFacingRuntimeMessage),
    toUserFacingRuntimeMessage,
  }
  const parts = { ...createParts(env, needs, frame), ...given }
  const operations = { ...engineDefaults, ...parts.operations }
  const orchestrator = createClaudeRunOrchestrator(needs, { ...frame, ...parts })

  return {
    ...frame,
    createKavroSessionStore,
    getActiveEngineBackend: () => operations.backend,
    endRuns: parts.endRuns,
    engineCapabilities,

    ...engineRecords,
    ...createEnginePolicies(needs, operations.buildHostEnforcementPlan),
    prewarmRuntime: createPrewarmRuntime(needs, { ...frame, ...parts }),
    runCommand: (request, sink) =>
      needs.assistant.withProactiveInteractive(request, sink, (admitted, socket) => {
        // A caller of the house may listen to the side channel with a sink of its own.
        const eventSink = isRunEventSink(socket) ? socket : createRunEventSink(socket)
        return orchestrator.run({ request: admitted, eventSink })
      }),
    ...operations,
  }
}
