import type { PolicyCircumstances } from '../../permissions/runtimePolicy/readRules.ts'
import type { RuntimeToolProjection } from '../../tools/projection/runtimeToolProjection.ts'
import type { McpServerConfig, Options } from '../agentSdk.ts'
import type { EnterpriseConnectorMount } from '../mcp/external/remoteProxy.ts'
import type { RunChannel } from '../request/channels/runChannel.ts'
import type { ConversationRegistry } from '../request/conversations/conversationRegistry.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { SessionBridges } from '../request/session/sessionBridges.ts'
import type { SessionTurnRef } from '../request/session/sessionTurnRef.ts'
import type { EmployeeContext, InteractionSettings } from '../types.ts'
import type { RunMcpTimeouts } from './policies/interactionSettings.ts'
import type { RunPlace } from './run/runPlace.ts'
import type { ConnectorPlan } from './run/workspaceMaterial.ts'
import type { McpToolDeferPlan } from './toolSearch/mcpToolDefer.ts'
import type { ToolListsParts } from './tools/toolLists.ts'
import type { PersistRuntimeHints } from './tools/toolSurface.ts'

/** What the options of a run take from its siblings. */
export interface OptionsParts
  extends ToolListsParts,
    Pick<ConversationRegistry, 'getTriageScriptDecision' | 'setTriageScriptDecision'> {
  resolveRunChannel(request: RunRequest): RunChannel
  persistRuntimeHints: PersistRuntimeHints
  /** May take servers out of the projection that turn out to be unavailable. */
  buildMcpServers(run: McpServersRun): Promise<McpServersOfRun>
  createToolHooks(run: ToolHooksRun): NonNullable<Options['hooks']>
  createSpawnHook(run: SpawnHookRun): NonNullable<Options['spawnClaudeCodeProcess']>
  /** Puts in the callbacks that reach whichever turn runs now. */
  installSessionBridgeShells(options: Options, bridges: SessionBridges, turnRef: SessionTurnRef): Options
}

/** Outlives the turn that it is made for, as far as the agent's process does: turns are read from `turnRef`. */
interface ProcessScoped {
  workingDir: string
  turnRef: SessionTurnRef
}

export interface McpServersRun extends ProcessScoped {
  request: RunRequest
  place: RunPlace
  channel: RunChannel
  projection: RuntimeToolProjection
  connectorActivation: ConnectorPlan
  enterpriseConnectorMounts: readonly EnterpriseConnectorMount[]
  employee?: EmployeeContext | null
  interactionSettings: InteractionSettings
  sessionBridges: SessionBridges
}

export interface McpServersOfRun {
  servers: Record<string, McpServerConfig>
  toolDeferPlan: McpToolDeferPlan
}

export interface ToolHooksRun extends ProcessScoped {
  sessionBridges: SessionBridges
  /** By what the runtime policy judges a call of the turn that runs now. */
  readPolicyCircumstances(): Promise<PolicyCircumstances>
}

export interface SpawnHookRun extends ProcessScoped {
  request: RunRequest
  runtimeMcpTimeoutEnv: RunMcpTimeouts
}
