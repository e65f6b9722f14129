/*
 * Declares, with types alone, the contract between the code that assembles a run's agent options
 * and the siblings it draws on. One side is a set of functions that build tool servers, hooks and
 * the process spawner; the other is the host services the assembly needs. The three run types
 * passed to those builders share a working directory and a turn reference, because what they
 * produce can still be called after the first turn is over. Services are narrowed with Pick, so a
 * test or caller has to supply just the methods named.
 */
import type { Settings } from '../../../host/settings/index.ts'
import type { Skills } from '../../../office/skills/index.ts'
import type { McpServerConfig, Options } from '../../live/agentSdk.ts'
import type { Live, RunMcpTimeouts, SessionBridges } from '../../live/index.ts'
import type { createEngineProjection, PolicyCircumstances, PolicyMode } from '../../permissions/index.ts'
import type { RuntimeToolProjection, WordsFrom } from '../../tools/index.ts'
import type { EnterpriseConnectorMount } from '../mcp/external/remoteProxy.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { RunChannel } from '../request/runChannel.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'
import type { EmployeeContext, InteractionSettings } from '../types.ts'
import type { McpToolDeferPlan } from './mcpToolDefer.ts'
import type { RunPromptNeeds } from './prompt.ts'
import type { AgentEnvironmentNeeds } from './run/agentEnvironment.ts'
import type { RunPlace, RunPlaceNeeds } from './run/runPlace.ts'
import type { RunVisionNeeds } from './run/runVision.ts'
import type { TurnEquipmentNeeds } from './run/turnEquipment.ts'
import type { ConnectorPlan, WorkspaceMaterialNeeds } from './run/workspaceMaterial.ts'
import type { ToolListsNeeds, ToolListsParts } from './tools/toolLists.ts'
import type { PersistRuntimeHints, ToolSurfaceNeeds } from './tools/toolSurface.ts'

/** What the options of a run take from its siblings. */
export interface OptionsParts
  extends ToolListsParts,
    Pick<ConversationRegistry, 'getTriageScriptDecision' | 'setTriageScriptDecision'> {
  resolveRunChannel(request: RunRequest): RunChannel
  persistRuntimeHints: PersistRuntimeHints
  /** May take servers out of the projection that turn out to be unavailable. */
  buildMcpServers(run: McpServersRun): Promise<McpServersOfRun>
  /**
   * NonNullable takes undefined out of the optional field's type, so an implementation has to
   * return hooks even when it has nothing to add; the same holds for the spawn hook.
   */
  createToolHooks(run: ToolHooksRun): NonNullable<Options['hooks']>
  createSpawnHook(run: SpawnHookRun): NonNullable<Options['spawnClaudeCodeProcess']>
  /** Puts in the callbacks that reach whichever turn runs now. */
  installSessionBridgeShells(options: Options, bridges: SessionBridges, turnRef: SessionTurnRef): Options
}

/** Outlives the turn that it is made for, as far as the agent's process does: turns are read from `turnRef`. */
interface ProcessScoped {
  workingDir: string
  /**
   * Hold on to the reference and read the turn at the moment of a call. A turn copied out while
   * the options are built would leave later calls tied to the first one.
   */
  turnRef: SessionTurnRef
}

export interface McpServersRun extends ProcessScoped {
  request: RunRequest
  place: RunPlace
  channel: RunChannel
  /**
   * Shared with the caller and open to change by buildMcpServers, so what depends on the available
   * servers should be read from it after that promise has resolved.
   */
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
  /**
   * Milliseconds as decimal text, since they are meant for environment variables.
   */
  runtimeMcpTimeoutEnv: RunMcpTimeouts
}

/**
 * An intersection adds up fields of the same name: where two parts both ask for `skills`, the
 * object passed in must satisfy both picks. A new need can therefore be declared beside the code
 * that uses it.
 */
export type OptionsNeeds = RunPlaceNeeds &
  AgentEnvironmentNeeds &
  WorkspaceMaterialNeeds &
  ToolSurfaceNeeds &
  ToolListsNeeds<ConnectorPlan> &
  RunPromptNeeds &
  RunVisionNeeds &
  TurnEquipmentNeeds & {
    settings: Pick<Settings, 'loadGlobalSettings'>
    permissions: Pick<
      ReturnType<typeof createEngineProjection>,
      'projectApprovalPolicyToClaude' | 'buildConfirmationGateFlagSettings'
    > & {
      resolveWorkspaceRuntimePolicyMode(run: unknown): PolicyMode
      isUntrustedExternalChannel(run: WordsFrom): boolean
    }
    skills: Pick<Skills, 'readMountedSkillNamesSync' | 'resolveRunEffort'>
    live: Pick<Live, 'runScratchDirAliases'>
  }
