import { getSystemToolMetadataForMcpToolName } from '../../tools/registry/systemToolRegistry.ts'

/**
 * Without the tools that need a confirmation token. What the engine may let through by itself never reaches the
 * host, so that such a tool would only ever answer its preview.
 */
export function pruneConfirmationTokenGatedMcpTools(allowedTools: string[]): string[] {
  const isGated = (rule: string) =>
    getSystemToolMetadataForMcpToolName(rule.replace(/\(.*$/s, ''))?.audit.requiresConfirmationId === true
  const kept = allowedTools.filter((rule) => !isGated(rule))
  return kept.length < allowedTools.length ? kept : allowedTools
}
