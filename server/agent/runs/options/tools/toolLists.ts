import type { Permissions } from '../../../permissions/index.ts'
import type { AllowedTools, SystemToolEntry } from '../../../tools/index.ts'
import { mcpToolName } from '../../../tools/registry/mcpToolName.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { InteractionSettings, ToolSettings } from '../../types.ts'
import type { ToolSurface } from './toolSurface.ts'
import { wordsOf } from './toolSurface.ts'

const INSTRUCTIONS_SERVER = 'mivo-instructions'

/**
 * The agent program offers its search only to whoever names it, and leaves the rest to the shell, which a run
 * that plans or does a duty hasn't got. Outside the workspace the host is still asked.
 */
const SEARCH_RULES = ['Grep(./**)', 'Glob(./**)']

export interface ToolListsNeeds<ConnectorPlan> {
  tools: AllowedTools & { listSystemTools(filters?: { server?: string }): SystemToolEntry[] }
  permissions: Pick<Permissions, 'preApprovedRules'>
  connectors: {
    pruneAllowedToolsForSkippedConnectors(allowedTools: string[], plan: ConnectorPlan): string[]
  }
}

export interface ToolListsParts {
  disableNativeAskUserQuestionTools(disallowedTools: readonly string[]): string[]
  ensureInteractiveHostTools(
    allowedTools: readonly string[],
    settings: Pick<InteractionSettings, 'askUserQuestion'>,
  ): string[]
  pruneConfirmationTokenGatedMcpTools(allowedTools: string[]): string[]
  pruneAllowedToolsForUnavailableProjection(
    allowedTools: string[],
    projection: ToolSurface['projection'],
  ): string[]
}

/**
 * The rules by which the engine settles calls before it asks the host. A tool that it runs by itself never gets
 * a confirmation, so no tool that needs one may be among the allowed.
 */
export function buildToolLists<ConnectorPlan>(
  needs: ToolListsNeeds<ConnectorPlan>,
  parts: ToolListsParts,
  run: {
    request: RunRequest
    surface: ToolSurface
    toolSettings: ToolSettings
    interactionSettings: InteractionSettings
    material: { connectorActivation: ConnectorPlan }
    /** The deny rules as the engine writes them, its own included. */
    deniedTools: readonly string[]
  },
): { allowedTools: string[]; disallowedTools: string[] } {
  const { request, surface, toolSettings, interactionSettings } = run
  const { projection, snapshot } = surface
  const words = wordsOf(request)
  const projected = needs.tools.extendAllowedToolsForRuntimeProjection(
    toolSettings.allowedTools,
    projection,
    words,
  )
  const extended = needs.tools.extendAllowedToolsForWorkspaceCapabilities(projected, snapshot, words)
  const approved = [
    ...SEARCH_RULES,
    ...needs.permissions.preApprovedRules(toolSettings.approvalPreset, extended),
    ...(projection.actorType === 'mivo' ? instructionTools(needs) : []),
  ]
  const interactive = parts.ensureInteractiveHostTools([...new Set(approved)], interactionSettings)
  const allowedTools = needs.connectors.pruneAllowedToolsForSkippedConnectors(
    parts.pruneAllowedToolsForUnavailableProjection(
      parts.pruneConfirmationTokenGatedMcpTools(interactive),
      projection,
    ),
    run.material.connectorActivation,
  )
  return { allowedTools, disallowedTools: parts.disableNativeAskUserQuestionTools(run.deniedTools) }
}

/** What the user told the assistant to do from now on; only to take something up needs a confirmation. */
const instructionTools = ({ tools }: Pick<ToolListsNeeds<never>, 'tools'>) =>
  tools
    .listSystemTools({ server: INSTRUCTIONS_SERVER })
    .filter(({ audit }) => !audit.requiresConfirmationId)
    .map(({ server, name }) => mcpToolName(server, name))
