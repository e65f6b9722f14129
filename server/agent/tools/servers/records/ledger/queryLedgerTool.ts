/*
 * Answers questions about confirmed facts, either with the directory of accounts or with a page of
 * facts. A call without a usable filter gets the directory. Otherwise the time bounds and the
 * workspace are turned into what the ledger stores, the ledger is queried, and the rows are
 * dressed with names and cites. The page is then cut to what the model gets to see, and when rows
 * were left out the answer says at which offset to go on.
 */
import { z } from 'zod'
import { AppError } from '../../../../../base/errors.ts'
import { shrinkRecordToFit } from '../../../../../records/datasets/reads/queryBudget.ts'
import {
  type BuiltInTool,
  defineBuiltInTool,
  MOST_ANSWER_CHARACTERS,
  toolAnswer,
} from '../../../builtInTool.ts'
import { READ_ONLY } from '../../frame/toolCallLog.ts'
import {
  createShowFacts,
  createWorkspaceNames,
  LEDGER_MCP_SERVER_NAME,
  type LedgerServerNeeds,
  type LedgerSession,
} from './ledgerSession.ts'

/**
 * The handler gathers these as its remaining `filters` and trims each value to see whether it says
 * anything, so only strings belong here.
 */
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
      // `{ subjectKey: ' ' }` is no filter. Paging and `includeInactive` aren't counted either, as
      // they narrow nothing down to an account or subject.
      const isFiltered = Object.values(filters).some((value) => value?.trim())
      if (listTypes || !isFiltered) return toolAnswer({ ok: true, data: describeAccounts(needs) })

      const { workspaceId } = filters
      // The bounds are read before anything is queried, so an unreadable one ends the call without
      // rows.
      const window = { from: readTimeBound('from', filters.from), to: readTimeBound('to', filters.to) }
      const place = { workspaceId: workspaceId && (await workspaces.keyOf(workspaceId)) }
      const status = includeInactive ? 'all' : 'active'
      // The order matters: `window` and `place` replace the raw texts of the same names in
      // `filters`.
      const found = needs.ledger.queryFacts({ ...filters, ...window, ...place, status, limit, offset })
      const isPlaced = found.facts.some((fact) => fact.workspaceId)
      // The catalogue is read only when a row has a workspace to name.
      const names = isPlaced ? await workspaces.readNames() : new Map<string, string>()
      const showFacts = createShowFacts(needs, await needs.ledger.createActorNameResolver(), names)
      const { facts: all, ...page } = found
      const facts = fitFacts(showFacts(all))
      // False when all rows fit, which then spreads to nothing, so `nextOffset` appears only on a
      // page that was cut.
      const rest = facts.length < all.length && restOf(facts.length, found)
      return toolAnswer({ ok: true, data: { mode: 'facts', includeInactive, ...page, ...rest, facts } })
    },
  })
}

function restOf(returned: number, { total, offset = 0 }: { total: number; offset?: number }) {
  // Counted from the rows returned and not from `limit`: 2 rows from offset 4 go on at 6. Adding
  // the limit would skip the rows that were cut.
  const nextOffset = offset + returned
  const notice = `本页按体积上限只放了 ${returned} 条（共 ${total} 条）。下一页用 offset=${nextOffset}，不要按 limit 推算。`
  return { nextOffset, notice }
}

/** Which accounts there are, and how full each is. */
function describeAccounts({ ledger }: Pick<LedgerServerNeeds, 'ledger'>) {
  const { facts: totals, byFactType } = ledger.getLedgerSummary()
  const countsOf = new Map(byFactType.map((counts) => [counts.factType, counts]))
  const factTypes = ledger.listFactTypes().map(({ type, createdAt: _, ...account }) => {
    // An account without facts has no entry in the summary, and is listed with zeros and no last
    // confirmation.
    const { total = 0, active = 0, lastConfirmedAt = null } = countsOf.get(type) ?? {}
    return { factType: type, ...account, total, active, lastConfirmedAt }
  })
  const hint =
    factTypes.length === 0
      ? 'The ledger has no registered accounts yet. Accounts come from a skill contract declaration or from an operator — never from a tool call argument.'
      : 'Call this tool again with factType and/or subjectKey to read the rows of one account.'
  return { enabled: true, mode: 'fact_types', factTypes, totals, hint }
}

const day = z.iso.date()
/**
 * Takes a time with an offset as well as one without, such as `2026-08-31T19:00`, which is then
 * local.
 */
const moment = z.iso.datetime({ offset: true, local: true })

/**
 * A bound as the model gives it; null for none. A day is one of this machine's calendar and belongs to the window
 * whole. What can't be read is refused, since the window would be wider without it.
 */
function readTimeBound(name: 'from' | 'to', value: string | undefined): Date | null {
  const text = value?.trim()
  if (!text) return null
  if (day.safeParse(text).success) {
    // The time is added because `Date` reads a bare day as UTC but a day with a time as local. The
    // last millisecond makes `to` include its whole day.
    return new Date(`${text}T${name === 'from' ? '00:00:00.000' : '23:59:59.999'}`)
  }
  if (moment.safeParse(text).success) return new Date(text)
  throw new AppError(
    'LEDGER_TIME_WINDOW_INVALID',
    `时间窗参数 ${name} 解析失败（收到 "${value}"）。请传 ISO 8601（如 2026-08-31 或 2026-08-31T00:00:00Z）后重查——本次查询未执行，不能当作该时间段的结果。`,
    { statusCode: 400 },
  )
}

/** As many facts as the model gets to see, but at least one, so that the next page begins further on. */
function fitFacts<Shown extends object>(facts: readonly Shown[]) {
  const fitting: ReturnType<typeof shrinkRecordToFit<Shown>>[] = []
  let room = MOST_ANSWER_CHARACTERS
  for (const fact of facts) {
    // The comma is the one that parts the facts in the JSON list.
    const characters = JSON.stringify(fact).length + ','.length
    // With room for 100, facts of 60, 30 and 30 characters take 61 and 31, which leaves 8, and the
    // third ends the page. The loop stops rather than skips, since `nextOffset` needs an unbroken
    // run of rows.
    if (characters > room && fitting.length > 0) break
    // Only the first fact can be too large here. Shrinking it drives `room` below zero, so the
    // next one ends the loop.
    fitting.push(characters > room ? shrinkRecordToFit(fact, room) : fact)
    room -= characters
  }
  return fitting
}
