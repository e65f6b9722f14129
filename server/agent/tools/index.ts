/*
 * Assembles the agent's tool functions into one object, the entry point for the rest of the
 * server. The registry's functions go in as they are, while projections, allowed tools, workspace
 * capabilities and runtime state come from factories that all receive the same environment and
 * needs. Two functions that take their needs as arguments are wrapped here, so that callers don't
 * have to supply them.
 */
import type { Environment } from '../../base/environment.ts'
import type { Connectors } from '../../outside/connectors/index.ts'
import type { RuntimeHint } from '../intents/index.ts'
import { type AllowedTools, type ChannelNeeds, createAllowedTools } from './allowedTools.ts'
import {
  type CapabilityNeeds,
  createWorkspaceCapabilities,
  type WorkspaceCapabilities,
} from './capabilities/workspaceCapabilities.ts'
import { mergeJudgedArtifactUserIntent } from './projection/judgedArtifacts.ts'
import {
  createToolProjections,
  extractIntentRatchetHints,
  type ProjectionNeeds,
  type RatchetNeeds,
  type RuntimeToolProjection,
  type ToolProjections,
  type WordsFrom,
} from './projection/runtimeToolProjection.ts'
import {
  getSystemToolMetadata,
  getSystemToolUserLabel,
  listConfirmationGatedMcpToolNames,
  listSystemMcpToolNames,
  listSystemTools,
} from './registry/systemToolRegistry.ts'
import { classifyToolImpact, type SystemToolImpact } from './registry/toolImpact.ts'
import { createRuntimeState, type RuntimeState, type RuntimeStateNeeds } from './runtimeState.ts'

export type { AllowedTools } from './allowedTools.ts'
export type { BuiltInTool, ToolAnnotations, ToolAnswer } from './builtInTool.ts'
export type { InvokedSkill, SkillCapability } from './capabilities/skills.ts'
export type { WorkspaceCapabilitySnapshot } from './capabilities/workspaceCapabilitySnapshot.ts'
export type { RuntimeToolProjection, WordsFrom } from './projection/runtimeToolProjection.ts'
export type { SystemToolAudit, SystemToolEntry } from './registry/systemToolEntry.ts'
export type { SystemToolImpact } from './registry/toolImpact.ts'
export type { RuntimeGatewayContext } from './runtimeState.ts'

/**
 * In an intersection, properties of the same name are intersected too: the one `connectors` object
 * must offer the methods named here as well as the prompt renderers that CapabilityNeeds asks for.
 */
export type ToolsNeeds = CapabilityNeeds &
  ProjectionNeeds &
  RatchetNeeds &
  ChannelNeeds &
  RuntimeStateNeeds & {
    connectors: Pick<Connectors, 'canMutationExecute' | 'isConnectorActivationConfirmationExempt'>
  }

/** The table of the built-in tools; it never changes while the server runs. */
const registry = {
  listSystemTools,
  getSystemToolMetadata,
  getSystemToolUserLabel,
  listSystemMcpToolNames,
  listConfirmationGatedMcpToolNames,
}

/**
 * Taken from the object itself, so a function added to `registry` becomes part of Tools without a
 * second declaration.
 */
type Registry = typeof registry

/** Which tools there are, which of them a run gets, and what it is told about them and its workspace. */
export interface Tools extends Registry, ToolProjections, AllowedTools, WorkspaceCapabilities, RuntimeState {
  /** What one call does to the product, and whether it has to be confirmed. */
  classifySystemMcpToolImpact(toolName: unknown, toolInput?: unknown): SystemToolImpact
  mergeJudgedArtifactUserIntent: typeof mergeJudgedArtifactUserIntent
  /** What a run leaves to its conversation, so that an earned tool pack stays; null for nothing. */
  extractIntentRatchetHints(
    projection: RuntimeToolProjection,
    existingHints: Record<string, unknown> | null | undefined,
    run: WordsFrom,
  ): Record<string, RuntimeHint> | null
}

export function createTools(env: Environment, needs: ToolsNeeds): Tools {
  // With spreads, a later part silently replaces an earlier member of the same name, so names must
  // stay distinct across the parts. Spreading also copies methods off the object that a factory
  // returned: inside them, `this` would be the combined object.
  return {
    ...registry,
    mergeJudgedArtifactUserIntent,
    ...createToolProjections(env, needs),
    ...createAllowedTools(env, needs),
    ...createWorkspaceCapabilities(env, needs),
    ...createRuntimeState(env, needs),
    // The connector methods are called through arrow functions because passing them bare would
    // lose `connectors` as their `this`.
    classifySystemMcpToolImpact: (toolName, toolInput) =>
      classifyToolImpact(
        toolName,
        toolInput,
        (key) => needs.connectors.isConnectorActivationConfirmationExempt(key),
        (input) => needs.connectors.canMutationExecute(input),
      ),
    extractIntentRatchetHints: (projection, existingHints, run) =>
      extractIntentRatchetHints(needs, projection, existingHints, run),
  }
}
