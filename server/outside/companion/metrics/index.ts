import type { Progress } from '../../../agent/progress/index.ts'
import type { Log } from '../../../base/log.ts'
import type { CompanionStore } from '../store/index.ts'
import { computeWeek, weekOf } from './weekFigures.ts'

/** Whoever comes back to the workbench opens first what a device has told them, or it has told them nothing new. */
const WORKBENCH_RETURN_WINDOW_MS = 30_000
/** By then every notice has left, or is on its way. */
const OWED_SETTLE_MS = 15 * 60_000

export interface MetricsNeeds {
  progress: { telemetry: Progress['telemetry'] }
}

interface OverduePromise {
  promiseId: string
  itemId: string
  ownerUserId: string
  dueAt: string
}

interface Parts {
  store: CompanionStore
  /** Promises that are over, and of which nobody was told. */
  unspokenOverdue(): OverduePromise[]
  /** Whether there is any way to tell the owner something. */
  isReachable(ownerUserId: string): boolean
  log: Log
  now(): number
}

export type CompanionMetrics = ReturnType<typeof createCompanionMetrics>

/** Whether the assistant keeps its word. Nothing in here changes what it does. */
export function createCompanionMetrics({ progress }: MetricsNeeds, parts: Parts) {
  const { store, log, now } = parts
  const { prepare } = store
  const { telemetry } = progress
  /** When each owner has come back, until they have opened something. */
  const returns = new Map<string, number>()
  const warnedOf = new Set<string>()

  function warnOnce(about: string, words: string, itemId: string): void {
    if (warnedOf.has(about)) return
    warnedOf.add(about)
    log.warn(words, itemId)
  }

  function weekFigures(ownerUserId: string, ms: number) {
    const { startMs: fromMs, endMs: toMs, weekStart } = weekOf(ms)
    const window = { ownerUserId, fromMs, toMs }
    return { weekStart, metrics: { ...computeWeek(store, window), ...telemetry.getOzaEventStats(window) } }
  }

  return {
    sayAccepted: (ownerUserId: string, ms: number): void =>
      void telemetry.recordOzaSayAccept({ ownerUserId, ms, at: now() }),

    workbenchOpened: (ownerUserId: string): void => void returns.set(ownerUserId, now()),

    /** Null for anything but the first conversation after a return. */
    workbenchEntered(ownerUserId: string, conversationId: string): boolean | null {
      const returnedAt = returns.get(ownerUserId)
      if (returnedAt === undefined) return null
      returns.delete(ownerUserId)
      if (now() - returnedAt > WORKBENCH_RETURN_WINDOW_MS) return null
      const told = prepare(
        `SELECT 1 FROM tp_items JOIN tp_deliveries USING (item_id) JOIN tp_bodies USING (body_id)
         WHERE tp_items.owner_user_id = ? AND status = 'sent'
           AND EXISTS (SELECT 1 FROM json_each(source_ref, '$.conversationIds') WHERE value = ?)`,
      ).get(ownerUserId, conversationId)
      const hit = told !== undefined
      telemetry.recordOzaWorkbenchReturn({ ownerUserId, hit, at: now() })
      return hit
    },

    /** How many promises have lapsed without a word. There should be none. */
    checkLapses(): number {
      const lapses = parts.unspokenOverdue()
      for (const lapse of lapses) {
        telemetry.recordOzaPromiseLapse({ ...lapse, at: now() })
        warnOnce(lapse.promiseId, '[Touchpoints] a promise lapsed without a word:', lapse.itemId)
      }
      return lapses.length
    },

    /** How many notices are owed to owners who can be told, and are not on their way. There should be none. */
    checkOwed(): number {
      const reachable = new Map<string, boolean>()
      const isReachable = (ownerUserId: string) => {
        const known = reachable.get(ownerUserId) ?? parts.isReachable(ownerUserId)
        reachable.set(ownerUserId, known)
        return known
      }
      const dangling = prepare<{ item_id: string; revision: number; owner_user_id: string }>(
        `SELECT told.item_id, told.revision, owner_user_id
         FROM tp_attention AS told JOIN tp_items USING (item_id)
         WHERE owed_kind IS NOT NULL AND owed_settled IS NULL AND phase = 'closed' AND closed_at <= ?
           AND NOT EXISTS (
             SELECT 1 FROM tp_deliveries AS sent WHERE sent.item_id = told.item_id
               AND sent.revision = told.revision AND status IN ('held', 'queued', 'failed'))`,
      )
        .all(new Date(now() - OWED_SETTLE_MS).toISOString())
        .filter(({ owner_user_id: ownerUserId }) => isReachable(ownerUserId))
      for (const { item_id: itemId, revision } of dangling) {
        warnOnce(`${itemId}#${revision}`, '[Touchpoints] an owed notice was never sent:', itemId)
      }
      return dangling.length
    },

    /** Keeps the figures of this week and of the last one, which ends while nobody looks. */
    rollup(): number {
      const owners = prepare<{ owner: string }>(
        `SELECT owner_user_id AS owner FROM tp_items UNION SELECT owner_user_id FROM tp_inbound
         UNION SELECT owner_user_id FROM tp_bodies`,
      ).all()
      const present = now()
      const weeks = [present, weekOf(present).startMs - 1]
      const saved = owners.flatMap(({ owner: ownerUserId }) =>
        weeks.map((ms) =>
          telemetry.saveOzaWeeklyMetrics({ ownerUserId, ...weekFigures(ownerUserId, ms), at: present }),
        ),
      )
      return saved.filter(Boolean).length
    },

    /** The present week first, as it is so far. */
    report(ownerUserId: string, weeks: number) {
      const { weekStart, metrics } = weekFigures(ownerUserId, now())
      const saved = telemetry.listOzaWeeklyMetrics({ ownerUserId, weeks })
      const earlier = saved.filter((week) => week.weekStart !== weekStart)
      return [{ weekStart, live: true, ...metrics }, ...earlier].slice(0, weeks)
    },
  }
}
