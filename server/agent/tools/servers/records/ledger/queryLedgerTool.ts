import { z } from 'zod'
import { type BuiltInTool, defineBuiltInTool, toolAnswer } from '../../../builtInTool.ts'
import { READ_ONLY } from '../../frame/declareTool.ts'
import { createShowFacts } from './factView.ts'
import { fitFacts } from './fitFacts.ts'
import { LEDGER_MCP_SERVER_NAME, type LedgerServerNeeds, type LedgerSession } from './ledgerSession.ts'
import { readTimeBound } from './timeWindow.ts'
import { createWorkspaceNames } from './workspaceNames.ts'

const ROW_FILTERS = {
  factType: z.string().optional().describe('An account, as the directory names it'),
  subjectKey: z.string().optional().describe("Natural key of the subject, by the account's subjectKeyRule"),
  from: z.string().optional().describe('Confirmed on or after this ISO 8601 date or time'),
  to: z.string().optional().describe('Confirmed on or before this ISO 8601 date or time'),
  workspaceId: z.string().optional().describe('Workspace in which it was written, by key or name'),
  employeeId: z.string().optional(),
  runId: z.string().optional(),
  conversationId: z.string().optional(),
  skillRef: z.string().optional(),
}

const INPUT = {
  listTypes: z.boolean().optional().describe('List the accounts instead of facts'),
  ...ROW_FILTERS,
  includeInactive: z.boolean().optional().describe('Also facts that were corrected or withdrawn'),
  limit: z.number().optional().describe('50 by default, at most 500'),
  offset: z.number().optional(),
}

export function createQueryLedgerTool({ log, needs, actor }: LedgerSession): BuiltInTool {
  const workspaces = createWorkspaceNames(log, needs, actor.userId)

  return defineBuiltInTool(LEDGER_MCP_SERVER_NAME, {
    name: 'query_ledger',
    description:
      'Read the facts that the organisation has confirmed, each with who confirmed it. Without a filter it answers the directory of accounts.',
    inputSchema: INPUT,
    annotations: READ_ONLY,
    async handler({ listTypes, includeInactive = false, limit, offset, ...filters }) {
      const isFiltered = Object.values(filters).some((value) => value?.trim())
      if (listTypes || !isFiltered) return toolAnswer({ ok: true, data: describeAccounts(needs) })

      const { workspaceId } = filters
      const window = { from: readTimeBound('from', filters.from), to: readTimeBound('to', filters.to) }
      const place = { workspaceId: workspaceId && (await workspaces.keyOf(workspaceId)) }
      const status = includeInactive ? 'all' : 'active'
      const found = needs.ledger.queryFacts({ ...filters, ...window, ...place, status, limit, offset })
      const isPlaced = found.facts.some((fact) => fact.workspaceId)
      const names = isPlaced ? await workspaces.readNames() : new Map<string, string>()
      const showFacts = createShowFacts(needs, await needs.ledger.createActorNameResolver(), names)
      const { facts: all, ...page } = found
      const facts = fitFacts(showFacts(all))
      const rest = facts.length < all.length && restOf(facts.length, found)
      return toolAnswer({ ok: true, data: { mode: 'facts', includeInactive, ...page, ...rest, facts } })
    },
  })
}

function restOf(returned: number, { total, offset = 0 }: { total: number; offset?: number }) {
  const nextOffset = offset + returned
  const notice = `本页按体积上限只放了 ${returned} 条（共 ${total} 条）。下一页用 offset=${nextOffset}，不要按 limit 推算。`
  return { nextOffset, notice }
}

/** Which accounts there are, and how full each is. */
function describeAccounts({ ledger }: Pick<LedgerServerNeeds, 'ledger'>) {
  const { facts: totals, byFactType } = ledger.getLedgerSummary()
  const countsOf = new Map(byFactType.map((counts) => [counts.factType, counts]))
  const factTypes = ledger.listFactTypes().map(({ type, createdAt: _, ...account }) => {
    const { total = 0, active = 0, lastConfirmedAt = null } = countsOf.get(type) ?? {}
    return { factType: type, ...account, total, active, lastConfirmedAt }
  })
  const hint =
    factTypes.length === 0
      ? 'The ledger has no registered accounts yet. Accounts come from a skill contract declaration or from an operator — never from a tool call argument.'
      : 'Call this tool again with factType and/or subjectKey to read the rows of one account.'
  return { enabled: true, mode: 'fact_types', factTypes, totals, hint }
}
