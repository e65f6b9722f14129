/*
 * Prepares a workspace ahead of its first run. The payload is normalized, its flags are looked up
 * and a preflight is run; then the options are built and go with the SDK's startup function to
 * prewarmMcpRuntime, whose result is returned unchanged. The order matters, since the options are
 * built from the flags and the preflight's result.
 */
import type { FlagContext, RuntimeFlagSnapshot } from '../../../../host/settings/featureFlags.ts'
import type { RunPreflight } from '../../../permissions/preflight/runPreflight.ts'
import type { AgentSdk, Options } from '../../agentSdk.ts'
import type { BuildClaudeOptions } from '../../types.ts'
import type { RunPayload, RunRequest } from '../runRequest.ts'

export interface PrewarmNeeds {
  settings: { getRuntime30FlagSnapshot(context: FlagContext): RuntimeFlagSnapshot }
  permissions: { runPreflight: RunPreflight }
  live: {
    prewarmMcpRuntime(request: {
      startup: AgentSdk['startup']
      options: Options
      workspaceId: string | null
      projectionHash: string | null
    }): Promise<PrewarmResult>
  }
}

export interface PrewarmResult {
  enabled: true
  warmed: boolean
  reason: string | null
  error?: string
}

interface Parts {
  normalizeRunRequest(payload: RunPayload): RunRequest
  buildClaudeOptions: BuildClaudeOptions
  loadAgentSdk(): Promise<AgentSdk>
}

export function createPrewarmRuntime(needs: PrewarmNeeds, parts: Parts) {
  return async (payload: RunPayload): Promise<PrewarmResult> => {
    const request = parts.normalizeRunRequest(payload)
    const { projectName = null, userId, triggerType } = request
    // An empty workspaceId falls back too: "" with projectName "sales" gives "sales".
    const workspaceId = request.workspaceId || projectName
    const channel = request.channel ?? 'interactive'
    const context = { workspaceId, projectName, userId, channel, triggerType }
    const flags = needs.settings.getRuntime30FlagSnapshot(context)
    // Both the preflight and the options builder get this marked copy, so either can tell
    // prewarming from a real run.
    const prewarm = { ...request, runtime30Prewarm: true }

    const preflight = await needs.permissions.runPreflight({
      ...prewarm,
      workspacePath: request.cwd || request.projectPath,
      engine: 'claude',
    })
    // A block is an ordinary answer, not an error, and comes before the SDK is loaded. Other next
    // actions carry on, while a step that rejects makes the whole call reject.
    if (preflight.nextAction === 'abort' || preflight.nextAction === 'install-runtime') {
      return { enabled: true, warmed: false, reason: 'preflight_blocked' }
    }
    const { options, projectionHash } = await parts.buildClaudeOptions({
      ...prewarm,
      __runtime30: { flags, preflight },
    })
    const { startup } = await parts.loadAgentSdk()
    // A process belongs to the run that has warmed it, and nobody knows the future run yet: without a run of
    // its own this call starts none, and the workspace's only place for one stays free.
    return needs.live.prewarmMcpRuntime({ startup, options, workspaceId, projectionHash })
  }
}
