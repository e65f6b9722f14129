import type { Environment } from '../../../base/environment.ts'
import { toToolInput } from '../approval/toolInput.ts'
import { permissionAuditPath } from './permissionAudit.ts'
import { readRecentLines } from './readRecentLines.ts'

/** How often the system decided, how often a person did, and how often nobody was there to be asked. */
export interface AuditCounters {
  ask: number
  allow: number
  deny: number
  userAllow: number
  userDeny: number
  headlessFailures: number
}

export interface PermissionAuditSummary {
  totals: AuditCounters
  byCategory: Record<string, AuditCounters>
  byTool: Record<string, AuditCounters>
  byPreset: Record<string, AuditCounters>
}

export interface SummaryFilter {
  sinceMs: number
  conversationId?: string | null
}

/** Counts the recent events. Lines that can't be read are left out. */
export async function summarizePermissionAudit(
  env: Environment,
  { sinceMs, conversationId }: SummaryFilter,
): Promise<PermissionAuditSummary> {
  const totals = counters()
  const [byCategory, byTool, byPreset] = [new Counts(), new Counts(), new Counts()]
  for (const line of await readRecentLines(permissionAuditPath(env))) {
    const event = parseEvent(line)
    if (!(Date.parse(String(event.occurredAt)) >= sinceMs)) continue
    if (conversationId && event.conversationId !== conversationId) continue
    const counter = counterOf(event)
    if (!counter) continue
    const { category, approvalPreset } = toToolInput(event.metadata)
    totals[counter]++
    byCategory.add(category, counter)
    byTool.add(event.toolName, counter)
    byPreset.add(approvalPreset, counter)
  }
  return {
    totals,
    byCategory: Object.fromEntries(byCategory),
    byTool: Object.fromEntries(byTool),
    byPreset: Object.fromEntries(byPreset),
  }
}

const counters = (): AuditCounters => ({
  ask: 0,
  allow: 0,
  deny: 0,
  userAllow: 0,
  userDeny: 0,
  headlessFailures: 0,
})

function parseEvent(line: string) {
  try {
    return toToolInput(JSON.parse(line))
  } catch {
    return {}
  }
}

function counterOf({
  decision,
  source,
  metadata,
}: ReturnType<typeof toToolInput>): keyof AuditCounters | null {
  if (decision !== 'allow' && decision !== 'deny' && decision !== 'ask') return null
  if (decision === 'deny' && toToolInput(metadata).headless === true) return 'headlessFailures'
  if (source !== 'user' || decision === 'ask') return decision
  return decision === 'allow' ? 'userAllow' : 'userDeny'
}

class Counts extends Map<string, AuditCounters> {
  /** An event without a key counts in the totals only. */
  add(key: unknown, counter: keyof AuditCounters): void {
    if (typeof key !== 'string' || key === '') return
    const entry = this.get(key) ?? counters()
    entry[counter]++
    this.set(key, entry)
  }
}
