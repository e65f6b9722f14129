import type { Variables } from '../../../base/processes/processes.ts'
import { toToolInput } from '../approval/toolInput.ts'

/** Whether the policy keeps quiet, advises, or refuses the calls that it would advise against. */
export type PolicyMode = 'off' | 'warn' | 'enforce'

/** The mode of a run, from wherever its options name one, else from the environment. */
export function resolveWorkspaceRuntimePolicyMode(variables: Variables, run: unknown): PolicyMode {
  const options = toToolInput(run)
  const execution = toToolInput(options.executionPolicy)
  const workspaceMode = (policy: unknown) => toToolInput(toToolInput(policy).workspace).mode
  return normalizePolicyMode(
    options.mode ??
      options.workspacePolicyMode ??
      workspaceMode(options.runtimePolicy) ??
      execution.workspaceRuntimePolicyMode ??
      workspaceMode(execution.runtimePolicy) ??
      variables.WORKSPACE_RUNTIME_POLICY_MODE ??
      variables.AGENT_WORKSPACE_RUNTIME_POLICY_MODE,
  )
}

export function normalizePolicyMode(value: unknown): PolicyMode {
  const mode = String(value ?? '')
    .trim()
    .toLowerCase()
  if (['off', 'disabled', 'disable', 'false', '0'].includes(mode)) return 'off'
  return ['enforce', 'deny', 'block'].includes(mode) ? 'enforce' : 'warn'
}
