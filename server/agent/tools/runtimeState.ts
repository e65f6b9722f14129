import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Mcp } from '../../outside/mcp/index.ts'
import { describeRuntimeHints } from '../intents/runtimeHints.ts'
import type { Live } from '../live/index.ts'
import type { RuntimeToolProjection } from './projection/runtimeToolProjection.ts'
import { PRESET_MCP_SERVER_NAMES } from './servers/frame/systemServerNames.ts'

/** What the host tells a session about its current turn; filled anew at every turn. */
export interface RuntimeGatewayContext {
  projection?: RuntimeToolProjection | null
  /** The names of the servers that the agent program got. */
  mountedMcpServers?: readonly string[]
  runtimeHints?: Readonly<Record<string, unknown>> | null
  agentConfig?: {
    model?: string | null
    source?: string | null
    providerId?: string | null
    baseUrl?: string | null
  } | null
  approvalPreset?: string | null
  permissionMode?: string | null
  planMode?: boolean
  workspacePath?: string | null
}

type Answer = { ok: true; data: Record<string, unknown> } | { ok: false; error: string }

/** What an agent may know about its own run, in place of the files in which the system keeps its state. */
export interface RuntimeState {
  /** Which tools the run has, and why. */
  describeRuntimeState(
    context: RuntimeGatewayContext,
    input?: { includeHiddenToolPacks?: boolean },
  ): Promise<Answer>
  /** How the run is configured, without anything that opens something. */
  showAgentConfigSummary(context: RuntimeGatewayContext): Promise<Answer>
  /** Which tool servers the run should have, and which it has: one of them or all. */
  getMcpServerStatus(context: RuntimeGatewayContext, input?: { serverId?: string }): Promise<Answer>
}

export interface RuntimeStateNeeds {
  live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
  mcp: Pick<Mcp, 'commandExists' | 'createSystemManagedPresetMcpServer'>
}

const NO_PROJECTION: Answer = { ok: false, error: 'This session has no tool projection to describe.' }

export function createRuntimeState(env: Environment, needs: RuntimeStateNeeds): RuntimeState {
  return {
    async describeRuntimeState(context, { includeHiddenToolPacks = false } = {}) {
      const { projection } = context
      if (!projection) return NO_PROJECTION
      return {
        ok: true,
        data: {
          ...summaryOf(projection),
          scopeType: projection.scopeType,
          taskIntent: projection.taskIntent ?? null,
          mountedMcpServers: [...(context.mountedMcpServers ?? [])],
          ...(includeHiddenToolPacks && { hiddenToolPacks: projection.hiddenToolPacks }),
          unavailable: projection.unavailable,
          nextRunHints: describeRuntimeHints(context.runtimeHints),
        },
      }
    },

    async showAgentConfigSummary({ projection, agentConfig, ...context }) {
      const { environment = null, managed } = needs.live.getRuntimeEnvironmentSnapshot()
      return {
        ok: true,
        data: {
          model: agentConfig?.model ?? null,
          provider: {
            source: agentConfig?.source ?? null,
            id: agentConfig?.providerId ?? null,
            host: hostOf(agentConfig?.baseUrl),
          },
          permissionMode: context.permissionMode ?? null,
          approvalPreset: context.approvalPreset ?? null,
          planMode: context.planMode === true,
          runtime: { environment, managed },
          toolProjection: projection ? summaryOf(projection) : null,
        },
      }
    },

    async getMcpServerStatus({ projection, ...context }, { serverId } = {}) {
      if (!projection) return NO_PROJECTION
      const mounted = new Set(context.mountedMcpServers)
      const known = new Set([...Object.keys(projection.mcpServers).map(mountedName), ...mounted])
      const asked = serverId === undefined ? [...known] : [mountedName(serverId)]
      const servers = asked
        .filter((id) => known.has(id))
        .map(async (id) => ({
          id,
          projected: projection.mcpServers[publishedName(id)] === true,
          mounted: mounted.has(id),
          unavailableReason: projection.unavailable[publishedName(id)] ?? null,
          ...(PRESET_MCP_SERVER_NAMES.has(id) && {
            commandReady: await isCommandReady(id, context.workspacePath ?? ''),
          }),
        }))
      return { ok: true, data: { servers: await Promise.all(servers) } }
    },
  }

  async function isCommandReady(serverId: string, workspacePath: string): Promise<boolean> {
    const folders = { workspacePath, appHomeDir: env.paths.getAppHomeDir() }
    try {
      const { command } = needs.mcp.createSystemManagedPresetMcpServer(serverId, folders)
      return command ? await needs.mcp.commandExists(command) : false
    } catch (error) {
      env.log.warn('[RuntimeGateway] Could not look at the program of', serverId, messageOf(error))
      return false
    }
  }
}

function summaryOf(projection: RuntimeToolProjection): Record<string, unknown> {
  const { actorType, policyMode, projectionReason, enabledToolPacks } = projection
  return { actorType, policyMode, projectionReason, enabledToolPacks }
}

/** The mail server is the one that a projection lists under another name than the agent program. */
const mountedName = (published: string) => (published === 'email' ? 'mail' : published)
const publishedName = (mounted: string) => (mounted === 'mail' ? 'email' : mounted)

/** An address may carry a key; its host never does. */
function hostOf(address: string | null | undefined): string | null {
  return address && URL.canParse(address) ? new URL(address).host : null
}
