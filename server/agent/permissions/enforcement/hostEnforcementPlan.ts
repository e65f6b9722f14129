import { resolve } from 'node:path'
import type { PermissionCapability } from '../approval/permissionRecords.ts'
import { commandOf, firstText, toToolInput } from '../approval/toolInput.ts'
import { NETWORK_TOOLS } from '../approval/toolLists.ts'
import { filePathOf, resolveToolPath } from '../paths/pathScope.ts'

/** A run's capabilities as paths, commands and domains. */
export interface HostEnforcementPlan {
  allowedPaths: string[]
  allowedReadPaths: string[]
  allowedWritePaths: string[]
  allowedCommands: string[]
  allowedDomains: string[]
  requireRuntimeCheck: string[]
  mustUseBroker: true
  source: 'local-host'
}

export function buildLocalHostEnforcementPlan(
  policy: { capabilities?: readonly PermissionCapability[] } | null | undefined,
  workspacePath: string,
): HostEnforcementPlan {
  const capabilities = policy?.capabilities ?? []
  const ofKind = (kind: string) => capabilities.filter(({ capability }) => capability === kind)
  const pathsFor = (...modes: string[]) =>
    ofKind('filesystem')
      .filter(({ mode }) => mode.some((granted) => modes.includes(granted)))
      .flatMap(({ scope }) => given(scope.paths, './').map((path) => resolve(workspacePath, path)))

  const allowedReadPaths = unique(pathsFor('read'))
  const allowedWritePaths = unique(pathsFor('write', 'delete', 'manage'))
  return {
    allowedPaths: unique([...allowedReadPaths, ...allowedWritePaths]),
    allowedReadPaths,
    allowedWritePaths,
    allowedCommands: unique(ofKind('process').flatMap(({ scope }) => given(scope.commands, '*'))),
    allowedDomains: unique(ofKind('network').flatMap(({ scope }) => given(scope.domains, '*'))),
    requireRuntimeCheck: ['node', 'python', 'git'],
    mustUseBroker: true,
    source: 'local-host',
  }
}

/** The plan with what an approved call works on. */
export function extendHostEnforcementPlanForApprovedTool(
  plan: HostEnforcementPlan,
  call: { toolName: string; input?: unknown; workingDir: string },
): HostEnforcementPlan {
  const { toolName } = call
  const input = toToolInput(call.input)
  const add = (list: readonly string[], value: string) => unique([...list, value])

  if (['Read', 'LS', 'Write', 'Edit', 'MultiEdit'].includes(toolName)) {
    const path = resolveToolPath(filePathOf(input) || (toolName === 'LS' ? '.' : ''), call.workingDir)
    if (!path) return plan
    const list = toolName === 'Read' || toolName === 'LS' ? 'allowedReadPaths' : 'allowedWritePaths'
    return { ...plan, allowedPaths: add(plan.allowedPaths, path), [list]: add(plan[list], path) }
  }
  if (toolName === 'Bash') {
    const command = commandOf(input)
    return command ? { ...plan, allowedCommands: add(plan.allowedCommands, command) } : plan
  }
  if (NETWORK_TOOLS.includes(toolName)) {
    const address = firstText(input, ['url', 'uri', 'query'])
    const domain = URL.parse(address)?.hostname || '*'
    return { ...plan, allowedDomains: add(plan.allowedDomains, domain) }
  }
  return plan
}

const given = (list: readonly string[] | undefined, otherwise: string) => (list?.length ? list : [otherwise])

const unique = (list: readonly string[]) => [...new Set(list)]
