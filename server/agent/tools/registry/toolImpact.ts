import { isRecord } from '../../../../contracts/isRecord.ts'
import { parseMcpToolName } from './mcpToolName.ts'
import type { OperationImpact, SystemToolEntry } from './systemToolEntry.ts'
import { getSystemToolMetadataForMcpToolName } from './systemToolRegistry.ts'

/** What one call does to the product. */
export interface SystemToolImpact {
  /** Whether the table has the tool. */
  known: boolean
  operationImpact: OperationImpact | 'unknown'
  /** Only what the table declares; never concluded from the impact. */
  requiresConfirmation: boolean
  /** Concluded from the impact: the call writes, which the approval preset judges. */
  highImpact: boolean
  metadata: SystemToolEntry | null
  confirmationExemptReason?: 'connector_policy_required'
}

const READING_WORD = /(?:^|_)(?:list|get|read|inspect|preview|describe|metadata|search|find)(?:_|$)/i
const WRITING_WORD =
  /(?:^|_)(?:write|save|append|update|delete|remove|clear|create|add|insert|rename|move|copy|merge|unmerge|format|set|protect|unprotect|replace|overwrite|batch|export)(?:_|$)/i

/**
 * Judges a call by its tool. The input counts for three: a connector that the organisation prescribes can't be
 * refused, and a change that won't be made yet needs no yes, so there is nothing to ask the user; and a fact in a
 * person's name is their word, not the agent's.
 */
export function classifyToolImpact(
  toolName: unknown,
  toolInput: unknown,
  isPrescribedConnector: (key: string) => boolean,
  canChangeDatabase: (toolInput: unknown) => boolean = () => true,
): SystemToolImpact {
  const parsed = parseMcpToolName(toolName)
  const metadata = getSystemToolMetadataForMcpToolName(toolName)
  const known = metadata !== null
  const speaksForSomebody =
    parsed?.server === 'ledger' &&
    parsed.tool === 'record_fact' &&
    isRecord(toolInput) &&
    toolInput.actorKind === 'human'
  const requiresConfirmation =
    metadata !== null && (metadata.requiresConfirmation || metadata.destructive || speaksForSomebody)

  if (parsed?.server === 'connector-activation' && parsed.tool === 'activate_connector') {
    const key = isRecord(toolInput) && typeof toolInput.key === 'string' ? toolInput.key.trim() : ''
    if (key !== '' && isPrescribedConnector(key)) {
      return {
        known: true,
        operationImpact: metadata?.audit.operationImpact ?? 'config_change',
        requiresConfirmation: false,
        highImpact: false,
        metadata,
        confirmationExemptReason: 'connector_policy_required',
      }
    }
  }

  const isChange = parsed?.server === 'database' && parsed.tool === 'execute_database_mutation'
  if (isChange && !canChangeDatabase(toolInput)) {
    return { known, operationImpact: 'read_only', requiresConfirmation: false, highImpact: false, metadata }
  }

  if (parsed?.server === 'excel') {
    const reads = READING_WORD.test(parsed.tool) && !WRITING_WORD.test(parsed.tool)
    const operationImpact = reads ? 'read_only' : 'read_write'
    return { known, operationImpact, requiresConfirmation, highImpact: !reads, metadata }
  }

  const operationImpact = metadata?.audit.operationImpact ?? 'unknown'
  const writes = operationImpact !== 'unknown' && operationImpact !== 'read_only'
  return {
    known,
    operationImpact,
    requiresConfirmation,
    highImpact: requiresConfirmation || writes,
    metadata,
  }
}
