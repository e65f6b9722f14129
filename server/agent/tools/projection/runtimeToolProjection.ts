import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import type { IntentMatch, Intents, RunRequest, RuntimeHint } from '../../intents/index.ts'
import { buildRuntimeHint, fileEvidence } from '../../intents/runtimeHints.ts'
import type { Permissions } from '../../permissions/index.ts'
import { ALWAYS_ON_SYSTEM_MCP_TOOLS } from '../registry/systemToolRegistry.ts'

/** Part of the fingerprint by which warm agent processes are told apart: other contents need another version. */
const PROJECTION_VERSION = 'system-mcp-phase5.4'

/** What the reason is called when no intent names one. */
const GENERAL_WORK = 'general_development'

/** Whose words a run goes by: those of its user, unless one of these is set. */
export interface WordsFrom {
  untrustedChannel?: boolean | null
  externalChannel?: string | null
}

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
  intents: Pick<
    Intents,
    'resolveIntents' | 'projectIntentExposure' | 'resolveIntentProjectionReason' | 'renderIntentGuidanceLines'
  >
  permissions: Pick<Permissions, 'scopeTypeForActor' | 'resolveWorkspaceRuntimePolicyMode'>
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

export interface RatchetNeeds {
  intents: Pick<Intents, 'listIntentRatchetRules'>
  permissions: Pick<Permissions, 'isUntrustedExternalChannel'>
}

/**
 * The intents whose tool packs stay mounted in the conversation's later runs: those that this run has earned
 * and the conversation doesn't hold yet. Null when there are none.
 */
export function extractIntentRatchetHints(
  needs: RatchetNeeds,
  projection: RuntimeToolProjection,
  existingHints: Record<string, unknown> | null | undefined,
  run: WordsFrom,
): Record<string, RuntimeHint> | null {
  // An outsider's words must not widen the tools of later runs.
  if (needs.permissions.isUntrustedExternalChannel(run)) return null
  const at = new Date()
  const hints: Record<string, RuntimeHint> = {}
  for (const { key, excludeMatchedBy } of needs.intents.listIntentRatchetRules()) {
    const field = projection[key]
    const kept = existingHints?.[key]
    if (!isRecord(field) || (isRecord(kept) && kept.availableNextRun === true)) continue
    const matchedBy = textOr(field.matchedBy, 'keyword_intent')
    if (excludeMatchedBy.includes(matchedBy)) continue
    hints[key] = buildRuntimeHint(key, {
      matchedBy,
      reason: textOr(field.reason, `${key} intent matched in a previous run`),
      evidence: fileEvidence(field),
      at,
    })
  }
  return Object.keys(hints).length > 0 ? hints : null
}

function textOr(value: unknown, otherwise: string): string {
  return typeof value === 'string' && value !== '' ? value : otherwise
}
