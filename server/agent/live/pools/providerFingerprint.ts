import type { Options } from '../agentSdk.ts'

/**
 * What the agent program fixes when it starts. The access to the model enters with its form only, never with a
 * credential. In the live scope the model and the permission mode stay out: a running process can be told to
 * change them.
 */
export function buildProviderFingerprint(
  options: Options,
  { scope = 'warm' }: { scope?: 'warm' | 'live' } = {},
): string {
  const { env = {}, model, permissionMode, canUseTool, effort } = options
  const isLive = scope === 'live'
  return [
    isLive ? 'live-controlled-model' : model || 'default',
    env.ANTHROPIC_BASE_URL ?? '',
    env.ANTHROPIC_AUTH_TOKEN ? 'token' : 'key',
    isLive ? 'live-controlled-permission-mode' : permissionMode || 'default',
    // Started without it, a process refuses every call that needs an approval, and nobody sees a card.
    canUseTool ? 'perm-bridge' : 'no-perm-bridge',
    options.allowDangerouslySkipPermissions === true ? 'bypass-capable' : 'no-bypass-capability',
    `effort:${effort || 'default'}`,
    env.CLAUDE_CODE_ENABLE_TASKS ?? '',
    env.CLAUDE_CODE_ENABLE_TODO_TOOLS ?? '',
    env.CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS ?? '',
    options.perTaskStopAffordance === true ? 'per-task-stop' : 'interrupt-stops-agents',
  ].join('|')
}
