import type { Environment } from '../../../base/environment.ts'
import type { ResolvedIntents } from '../../intents/intentEngine.ts'
import type { IntentMatch } from '../../intents/ladder/intentMatch.ts'
import type { ProjectedTools } from '../../intents/projection/guidance.ts'
import type { ProjectedIntents } from '../../intents/projection/intentProjection.ts'
import type { RunRequest } from '../../intents/runRequest.ts'
import { ALWAYS_ON_SYSTEM_MCP_TOOLS } from '../registry/systemToolRegistry.ts'

/** Part of the fingerprint by which warm agent processes are told apart: other contents need another version. */
const PROJECTION_VERSION = 'system-mcp-phase5.4'

/** What the reason is called when no intent names one. */
const GENERAL_WORK = 'general_development'

/** Which tool servers and tools a run gets, and why. */
export interface RuntimeToolProjection {
  version: string
  actorType: string
  scopeType: string
  policyMode: string
  alwaysOnTools: string[]
  taskScopedTools: string[]
  allowedTools: string[]
  disallowedTools: string[]
  mcpServers: Record<string, boolean>
  enabledToolPacks: string[]
  hiddenToolPacks: string[]
  projectionReason: string
  unavailable: Record<string, string>
  runtimeExposure: { mcpServers: Record<string, boolean>; tools: Record<string, string[]> }
  /** For the judge's caller only: neither prompt texts nor fingerprints may be made of it. */
  intents: IntentMatch[]
  /** The fields that the intent definitions publish. */
  [field: string]: unknown
}

export interface ProjectionLogContext {
  conversationId?: string | null
  projectName?: string | null
  workspacePath?: string | null
}

export interface ToolProjections {
  /** Decides the tool surface of a run from its intents. The same run always gives the same record. */
  createRuntimeToolProjection(run?: RunRequest): RuntimeToolProjection
  /** What the prompt says about the mounted tools; empty when there is nothing to say. */
  renderRuntimeToolProjectionPrompt(projection: RuntimeToolProjection): string
  logRuntimeToolProjection(projection: RuntimeToolProjection, context?: ProjectionLogContext): void
}

export interface ProjectionNeeds {
  intents: {
    resolveIntents(run: RunRequest): ResolvedIntents
    projectIntentExposure(resolved: ResolvedIntents): ProjectedIntents
    resolveIntentProjectionReason(resolved: ResolvedIntents): string | null
    renderIntentGuidanceLines(projection: ProjectedTools): readonly string[]
  }
  permissions: {
    scopeTypeForActor(actorType: string): string
    resolveWorkspaceRuntimePolicyMode(run: object): string
  }
}

export function createToolProjections(env: Environment, needs: ProjectionNeeds): ToolProjections {
  return {
    createRuntimeToolProjection: (run = {}) => project(needs, run),

    renderRuntimeToolProjectionPrompt(projection) {
      const lines = needs.intents.renderIntentGuidanceLines(projection)
      return lines.length === 0
        ? ''
        : ['System MCP guidance:', ...lines.map((line) => `- ${line}`)].join('\n')
    },

    logRuntimeToolProjection(projection, context = {}) {
      env.log.info('[RuntimeToolProjection]', {
        conversationId: context.conversationId ?? null,
        projectName: context.projectName ?? null,
        workspacePath: context.workspacePath ?? null,
        actorType: projection.actorType,
        scopeType: projection.scopeType,
        taskIntent: projection.taskIntent ?? null,
        projectionReason: projection.projectionReason,
        policyMode: projection.policyMode,
        mcpServers: Object.keys(projection.mcpServers).filter((server) => projection.mcpServers[server]),
        alwaysOnTools: projection.alwaysOnTools,
        taskScopedTools: projection.taskScopedTools,
        hiddenToolPacks: projection.hiddenToolPacks,
      })
    },
  }
}

function project(needs: ProjectionNeeds, run: RunRequest): RuntimeToolProjection {
  const actorType = run.actorType || 'workspace_agent'
  // Packs that stay with every actor but some would be lost on a run that names none.
  const resolved = needs.intents.resolveIntents({ ...run, actorType })
  const exposure = needs.intents.projectIntentExposure(resolved)
  const alwaysOnTools = [...ALWAYS_ON_SYSTEM_MCP_TOOLS]
  const taskScopedTools = unique(exposure.taskScopedTools)
  const mcpServers = { workspace: true, ...exposure.mcpServers }
  const tools = { workspace: alwaysOnTools, ...exposure.runtimeExposureTools }
  return {
    version: PROJECTION_VERSION,
    actorType,
    scopeType: needs.permissions.scopeTypeForActor(actorType),
    policyMode: needs.permissions.resolveWorkspaceRuntimePolicyMode(run),
    alwaysOnTools,
    taskScopedTools,
    allowedTools: unique([...alwaysOnTools, ...taskScopedTools]),
    disallowedTools: [],
    mcpServers,
    enabledToolPacks: unique(['workspace', ...exposure.enabledToolPacks]),
    hiddenToolPacks: unique(exposure.hiddenToolPacks),
    projectionReason: needs.intents.resolveIntentProjectionReason(resolved) ?? GENERAL_WORK,
    ...exposure.fields,
    unavailable: { ...exposure.unavailable },
    runtimeExposure: {
      mcpServers: { ...mcpServers },
      // Copies, because a server that turns out to be missing is taken out of the run's record later.
      tools: Object.fromEntries(Object.entries(tools).map(([pack, names]) => [pack, [...names]])),
    },
    intents: resolved.matches.filter((match) => match.matched || match.candidate || match.suppressed),
  }
}

const unique = (names: readonly string[]) => [...new Set(names)]
