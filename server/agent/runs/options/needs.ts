/*
 * Declares in one type what the code that builds a run's options needs from the rest of the
 * program. It joins the needs of the single steps with a few that are listed here directly, so one
 * object can be handed to all of them. Its imports are types only and leave nothing behind at run
 * time.
 */
import type { GlobalSettings } from '../../../host/settings/globalSettings.ts'
import type { createEngineProjection } from '../../permissions/approval/engineProjection.ts'
import type { PolicyMode } from '../../permissions/runtimePolicy/policyMode.ts'
import type { SkillCapability } from '../../tools/capabilities/skills.ts'
import type { RuntimeToolProjection, WordsFrom } from '../../tools/projection/runtimeToolProjection.ts'
import type { RunPromptNeeds } from './prompt/runPrompt.ts'
import type { AgentEnvironmentNeeds } from './run/agentEnvironment.ts'
import type { EffortDecision } from './run/logRunOptions.ts'
import type { RunPlaceNeeds } from './run/runPlace.ts'
import type { RunVisionNeeds } from './run/runVision.ts'
import type { TurnEquipmentNeeds } from './run/turnEquipment.ts'
import type { ConnectorPlan, WorkspaceMaterialNeeds } from './run/workspaceMaterial.ts'
import type { ToolListsNeeds } from './tools/toolLists.ts'
import type { ToolSurfaceNeeds } from './tools/toolSurface.ts'

/**
 * An intersection: the object given has to satisfy every part at once, and a member named in two
 * parts must fit both. A new need of one step therefore becomes a compile error wherever this
 * object is put together.
 */
export type OptionsNeeds = RunPlaceNeeds &
  AgentEnvironmentNeeds &
  WorkspaceMaterialNeeds &
  ToolSurfaceNeeds &
  ToolListsNeeds<ConnectorPlan> &
  RunPromptNeeds &
  RunVisionNeeds &
  TurnEquipmentNeeds & {
    settings: { loadGlobalSettings(): Promise<GlobalSettings> }
    /**
     * Taken from the return type of the factory, so a changed signature there shows up here at
     * compile time.
     */
    permissions: Pick<
      ReturnType<typeof createEngineProjection>,
      'projectApprovalPolicyToClaude' | 'buildConfirmationGateFlagSettings'
    > & {
      resolveWorkspaceRuntimePolicyMode(run: unknown): PolicyMode
      isUntrustedExternalChannel(run: WordsFrom): boolean
    }
    skills: {
      /** What the request asks for, else the deepest level that a skill declares. */
      resolveRunEffort(request: { requested: unknown; skills: readonly SkillCapability[] }): EffortDecision
    }
    live: {
      /** The forms of the folder's path by which tools may name it. */
      runScratchDirAliases(folder: string | null): string[]
      /** Describes the host's own tool servers of a run, so that equal surfaces have equal hashes. */
      buildMcpProjectionPlan(facts: {
        projection: RuntimeToolProjection
        workspaceId: string | null
        /**
         * The "*" is a plain string beside the list, so tell them apart before calling array
         * methods; `includes` exists on both.
         */
        actorScope: { actorType: string; scopeType: string; allowedWorkspaceIds: '*' | null }
        capabilitySnapshotVersion: string
        activationVersion: string | number | null
      }): { projectionHash: string }
    }
  }
