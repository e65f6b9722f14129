/*
 * Gathers what was settled for a run, from its built options, place, environment and mounted
 * servers, into one flat record and writes it to the log as JSON. It returns nothing and changes
 * none of the parts, so it belongs after all of them are complete. The effort decision comes along
 * to tell where the logged depth has its origin.
 */
import type { Log } from '../../../../base/log.ts'
import type { ClaudeRunOptions } from '../../types.ts'
import type { AgentEnvironment } from './agentEnvironment.ts'
import type { MountedServers } from './mountedServers.ts'
import type { RunPlace } from './runPlace.ts'

/** Where the depth of a run's thinking came from. */
export interface EffortDecision {
  /**
   * The log line doesn't read this: it takes the depth from `options.effort`, and only the source
   * and the skill from here.
   */
  effort: string | null
  /**
   * Null when neither chose. With `options.effort` set the line then says 'channel', and without
   * it null.
   */
  source: 'request' | 'skill' | null
  skillName: string | null
}

/** The one line by which a run's configuration can be understood later. No credential ever stands in it. */
export function logRunOptions(
  log: Log,
  built: ClaudeRunOptions,
  {
    place,
    agent,
    mounted,
    effort,
  }: {
    place: RunPlace
    agent: AgentEnvironment
    mounted: MountedServers
    effort: EffortDecision
  },
): void {
  const { options, runtimeToolProjection: projection, modelVisionCapability: vision } = built
  const { env } = agent
  // `JSON.stringify` leaves out keys that are undefined, such as `home` without a HOME. Those with
  // a fallback stay in the line. The key and the token enter only as booleans.
  const line = {
    workingDir: built.workingDir,
    userId: place.userId,
    home: env.HOME,
    model: options.model ?? 'default',
    supportsVision: vision.supportsVision,
    visionSource: vision.source,
    ocrServers: built.ocrCapableMcpServerNames,
    providerSource: agent.resolved.source,
    providerId: agent.resolved.providerId,
    baseUrl: agent.resolved.baseUrl,
    hasApiKey: Boolean(env.ANTHROPIC_API_KEY),
    hasBearerToken: Boolean(env.ANTHROPIC_AUTH_TOKEN),
    hasModelVariable: Boolean(env.ANTHROPIC_MODEL),
    hostModelMayServe: agent.hostModelMayServe,
    permissionMode: options.permissionMode ?? 'default',
    effort: options.effort ?? null,
    effortSource: effort.source ?? (options.effort ? 'channel' : null),
    effortSkill: effort.skillName,
    interactionSettings: built.interactionSettings,
    policyMode: built.workspaceRuntimePolicyMode,
    projectionReason: projection.projectionReason,
    enabledToolPacks: projection.enabledToolPacks,
    hiddenToolPacks: projection.hiddenToolPacks,
    mcpServers: mounted.names,
    alwaysOnTools: projection.alwaysOnTools,
    livenessTimeoutMs: built.livenessTimeoutMs,
    toolSilenceTimeoutMs: built.toolSilenceTimeoutMs,
    remoteMcpProxies: mounted.proxied,
    additionalDirectories: options.additionalDirectories ?? [],
  }
  log.info('[AgentDiag] buildClaudeOptions', JSON.stringify(line))
}
