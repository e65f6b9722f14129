/*
 * Turns a policy into the flat lists of paths, commands and domains that its enforcer works with.
 * Scopes are collected per kind of capability, a missing scope is widened to a default, and
 * duplicates are dropped. No policy at all gives empty lists.
 */
import type { PermissionCapability } from '../../../permissions/approval/permissionRecords.ts'
import type { EngineEnforcementPlan, EnginePolicy } from '../../request/engine/enginePolicy.ts'

/** What a policy's capabilities come to as paths, commands and domains, for whoever enforces it. */
export function buildHostEnforcementPlan({
  policy,
}: {
  policy?: EnginePolicy | null | undefined
}): EngineEnforcementPlan {
  const capabilities = policy?.capabilities ?? []
  const isOpen = policy?.approvalPreset === 'full_access' && policy.planMode !== true
  // Without `modes` a capability counts whatever its own modes are; with them, one mode in common
  // is enough.
  const scopesOf = (kind: string, member: keyof PermissionCapability['scope'], modes?: readonly string[]) =>
    capabilities
      .filter(
        ({ capability, mode }) => capability === kind && (!modes || mode.some((it) => modes.includes(it))),
      )
      .flatMap(({ scope }) => given(scope[member], member === 'paths' ? './' : '*'))
  const pathsFor = (...modes: string[]) => {
    const paths = scopesOf('filesystem', 'paths', modes)
    // An open policy gets `./` only where no path was named: with `docs` named for reading,
    // reading stays at `docs` and writing becomes `./`.
    return unique(isOpen ? given(paths, './') : paths)
  }
  const anything = isOpen ? ['*'] : []

  const allowedReadPaths = pathsFor('read')
  const allowedWritePaths = pathsFor('write', 'delete', 'manage')
  return {
    allowedPaths: unique([...allowedReadPaths, ...allowedWritePaths]),
    allowedReadPaths,
    allowedWritePaths,
    allowedCommands: unique([...scopesOf('process', 'commands'), ...anything]),
    allowedDomains: unique([...scopesOf('network', 'domains'), ...anything]),
    mustUseBroker: true,
    requireRuntimeCheck: ['node', 'python', 'git'],
    source: 'claude-adapter',
  }
}

/**
 * An empty list counts as no list, so a capability with `paths: []` comes to `./`.
 */
const given = (list: unknown, otherwise: string): string[] =>
  Array.isArray(list) && list.length > 0 ? list : [otherwise]

const unique = (list: readonly string[]) => [...new Set(list)]
