/*
 * Puts the agent's runs together in the order in which their parts depend on each other: the frame
 * that receives a request, the decisions on top of it, then the turns and the prewarming. Each
 * part is handed the functions of those before it instead of importing them. The builder of the
 * agent's options is passed on as a function that loads its module when first called. The running
 * of a turn itself stays inside and is reached from here through runCommand.
 */
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { toUserFacingRuntimeMessage } from './agentErrors.ts'
import { createDecisions, type Decisions, type DecisionsNeeds } from './decisions/index.ts'
import type { EquipmentNeeds } from './equipment.ts'
import {
  createMivoPrewarmService,
  createPrewarmRuntime,
  type MivoPrewarmNeeds,
  type MivoPrewarmService,
  type PrewarmNeeds,
} from './prewarm.ts'
import {
  type CommandSessionGuard,
  type CommandSessionGuardNeeds,
  createCommandSessionGuard,
} from './request/commandSessionGuard.ts'
import { type ConversationRegistry, createConversationRegistry } from './request/conversationRegistry.ts'
import {
  createRunCapabilities,
  type RunCapabilities,
  type RunCapabilitiesNeeds,
} from './request/runCapabilities.ts'
import { type RunChannel, resolveRunChannel } from './request/runChannel.ts'
import {
  createEmitCompatibilityEvent,
  createTellPage,
  type EmitCompatibilityEvent,
  type TellPage,
  type WireMessagesNeeds,
} from './request/runEvents.ts'
import {
  normalizeRunRequest,
  normalizeToolResultRequest,
  type RunPayload,
  type RunRequest,
  type ToolResultPayload,
  type ToolResultRequest,
} from './request/runRequest.ts'
import { createTurns, type Turns, type TurnsNeeds } from './turn/index.ts'
import { createRunCommand, type RunCommand, type RunCommandNeeds } from './turn/runCommand.ts'
import type { BuildClaudeOptions } from './types.ts'

export type { ConfiguredMcpServer } from './mcp/external/configuredServer.ts'
export type { MakeTools, ToolServerActor, ToolServerRun } from './mcp/toolServers/toolServerRun.ts'
export type { EffortLevel } from './options/native/effort.ts'
export type { RunCapabilities, TakeoverRun, WorkRun } from './request/runCapabilities.ts'
export type { UnattendedTriggerType } from './request/runChannel.ts'
export type { MessageSink, StreamedText } from './request/runEvents.ts'
export type { RunPayload } from './request/runRequest.ts'

export type { PreparedSession, Turn } from './turn/index.ts'

/** What it takes to receive a run, whoever then has the turn. */
export type RunFrameNeeds = RunCapabilitiesNeeds & CommandSessionGuardNeeds & WireMessagesNeeds

/**
 * One object meets the needs of every part, so createRuns can pass it on whole and each part takes
 * what its own type names.
 */
export type RunsNeeds = RunFrameNeeds &
  RunCommandNeeds &
  PrewarmNeeds &
  MivoPrewarmNeeds &
  EquipmentNeeds &
  DecisionsNeeds &
  TurnsNeeds

/** The agent's turns: who may have one, what is asked of it, what it reports, and how it is stopped. */
export interface Runs
  extends RunFrame,
    MivoPrewarmService,
    Omit<Turns, 'executeTurn'>,
    Pick<Decisions, 'forgetGrantsOfToolServer' | 'submitToolResult'> {
  runCommand: RunCommand
}

/** What the other folders of this subsystem build on. */
export interface RunFrame extends ConversationRegistry, RunCapabilities, CommandSessionGuard {
  normalizeRunRequest(payload: RunPayload): RunRequest
  normalizeToolResultRequest(payload: ToolResultPayload): ToolResultRequest
  resolveRunChannel(request: RunRequest): RunChannel
  emitCompatibilityEvent: EmitCompatibilityEvent
  tellPage: TellPage
}

/**
 * Makes the registry and the capabilities once and ties them into the returned functions. A second
 * frame would have a registry of its own and know nothing of the conversations in this one.
 */
function createRunFrame(env: Environment, needs: RunFrameNeeds): RunFrame {
  const capabilities = createRunCapabilities(needs)
  const conversations = createConversationRegistry()
  // A workspace that arrives with a former identity has its conversations dropped under the old
  // project name: with a former name of "sales", those of "sales" go. One without a past leaves
  // the registry as it is.
  env.arrivals.workspace.add(({ formerly }) => {
    if (formerly) conversations.forgetConversationsOf(formerly.projectName)
  })
  // The same function is returned and handed to createTellPage, so both ways to the page word
  // runtime errors alike.
  const emitCompatibilityEvent = createEmitCompatibilityEvent(needs, toUserFacingRuntimeMessage)
  return {
    ...capabilities,
    ...conversations,
    ...createCommandSessionGuard(env, needs, conversations),
    // The environment's variables are bound here, so callers pass the payload alone and can't
    // normalise two requests by different settings.
    normalizeRunRequest: (payload) => normalizeRunRequest(payload, env.variables),
    normalizeToolResultRequest: (payload) => normalizeToolResultRequest(payload, env.variables),
    // Bound to this frame's capabilities, because the channel depends on them as well as on the
    // request.
    resolveRunChannel: (request) => resolveRunChannel(request, capabilities),
    emitCompatibilityEvent,
    tellPage: createTellPage(env.log, emitCompatibilityEvent),
  }
}

/** Each folder after those on which it builds. */
export function createRuns(env: Environment, needs: RunsNeeds): Runs {
  const frame = createRunFrame(env, needs)
  const decisions = createDecisions(env, needs, frame)
  // On equal names the later spread wins, so a decision function would hide one of the frame.
  const parts = { ...frame, ...decisions }
  // The import waits for the first build of options, so creating the runs neither loads the module
  // nor fails on it.
  const loadEquipment = atFirstUse(async () => {
    const { createEquipment } = await import('./equipment.ts')
    return createEquipment(env, needs, parts)
  })
  // A plain function, so that the turns and the prewarming can be given it before any equipment
  // exists. If the loading fails, the build that asked for it rejects, not createRuns.
  const buildClaudeOptions: BuildClaudeOptions = async (request) =>
    (await loadEquipment()).buildClaudeOptions(request)
  // Taken out of the rest so that the spread below doesn't hand it to callers, which the type Runs
  // leaves out too.
  const { executeTurn, ...turns } = createTurns(env, needs, { ...parts, buildClaudeOptions })
  // Uses the same builder as real turns, so options for a prewarmed process come about in the same
  // way. It gets the frame without the decisions.
  const prewarmRuntime = createPrewarmRuntime(needs, { ...frame, buildClaudeOptions })
  // Two functions of the decisions are named one by one; spreading the whole object would make the
  // others public.
  return {
    ...frame,
    ...turns,
    ...createMivoPrewarmService(env.log, needs, prewarmRuntime),
    forgetGrantsOfToolServer: decisions.forgetGrantsOfToolServer,
    submitToolResult: decisions.submitToolResult,
    runCommand: createRunCommand(needs, { ...frame, executeTurn }),
  }
}
