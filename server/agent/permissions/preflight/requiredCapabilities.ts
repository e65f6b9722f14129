/*
 * Builds the list of capabilities for a run from three sources in a fixed order: workspace access,
 * hints found in the user's message, and what the request names itself. It only gathers them; no
 * capability is granted or refused here.
 */
import { createPermissionCapability, type PermissionCapability } from '../approval/permissionRecords.ts'
import { SAFE_READ_TOOLS, WORKSPACE_WRITE_TOOLS } from '../approval/toolLists.ts'
import type { PreflightContext } from './preflightRequest.ts'

// `\b` knows Latin letters only; Chinese words stand without blanks between them.
const NETWORK_HINT = /https?:\/\/|联网|网络|\b(web|browser|fetch|search|api)\b/i
const PROCESS_HINT = /命令|执行|\b(bash|shell|npm|node|python|git)\b/i

/** What a run will need, as far as its preset and its words tell. */
export function resolveRequiredCapabilities(
  context: Pick<PreflightContext, 'planMode' | 'approvalPreset' | 'userMessage' | 'requestedCapabilities'>,
): PermissionCapability[] {
  const { planMode, approvalPreset, userMessage, requestedCapabilities } = context
  const workspace = { capability: 'filesystem', target: 'workspace', scope: { paths: ['./'] } }
  const hinted = { duration: 'once', metadata: { source: 'intent-hint' } }

  const capabilities = [
    createPermissionCapability({
      ...workspace,
      mode: 'read',
      metadata: { source: 'preflight-default', tools: SAFE_READ_TOOLS },
    }),
  ]
  // In plan mode no write is listed, as listing one would lead to a denial.
  if (!planMode) {
    capabilities.push(
      createPermissionCapability({
        ...workspace,
        mode: 'write',
        riskLevel: approvalPreset === 'ask' ? 'medium' : 'low',
        metadata: { source: 'approval-preset', tools: WORKSPACE_WRITE_TOOLS },
      }),
    )
  }
  if (NETWORK_HINT.test(userMessage)) {
    capabilities.push(
      createPermissionCapability({
        ...hinted,
        capability: 'network',
        target: 'domain-set',
        mode: 'read',
        scope: { domains: ['*'] },
        riskLevel: 'medium',
      }),
    )
  }
  // `用bash跑一下` matches, since Chinese characters count as non-word characters and leave a boundary
  // around `bash`.
  if (!planMode && PROCESS_HINT.test(userMessage)) {
    capabilities.push(
      createPermissionCapability({
        ...hinted,
        capability: 'process',
        target: 'system-command',
        mode: 'execute',
        scope: { commands: ['*'] },
        riskLevel: 'high',
      }),
    )
  }
  // Requested entries are appended unchanged, so the same capability may occur twice.
  return [...capabilities, ...requestedCapabilities]
}
