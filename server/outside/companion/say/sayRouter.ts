import { createHash, randomBytes } from 'node:crypto'
import type { SayRequest, SayResult } from '../../../../contracts/body/say.ts'
import { validateSayRequest, validateSayResult } from '../../../../contracts/body/validators.ts'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Log } from '../../../base/log.ts'
import { refusal } from '../refusal.ts'
import type { CompanionStore, InboundRow } from '../store/index.ts'
import { NO_WORDS } from './forgetSaid.ts'
import type { Outcome, Progress, Routing } from './routing.ts'
import { SAY_LINES, toLine } from './sayLines.ts'
import { createSaidThings, resultOf } from './sayStates.ts'
import type { Uploads } from './uploads.ts'

export interface SayRouterParts {
  store: CompanionStore
  routing: Routing
  uploads: Pick<Uploads, 'markReferenced' | 'resolve'>
  /** To the device, if it listens. */
  push(bodyId: string, result: SayResult): boolean
  /** Reads an item anew where it is kept. */
  reconcileOne(kind: 'answer' | 'work', key: string): Promise<unknown>
  /** How long somebody waits in silence: for their turn, and for the way that it takes. */
  queueWaitMs: number
  judgeTimeoutMs: number
  now(): number
}

interface Body {
  bodyId: string
  ownerUserId: string
}

const RESTART_REQUEUE_WINDOW_MS = 10 * 60_000
const SAY_RESULT_WINDOW_MS = 24 * 3_600_000
const RESULTS_AT_ONCE = 50
/** Who taps on the result finds its page, unless that takes longer. */
const ITEM_WAIT_MS = 2000

/**
 * Takes in what somebody says on a device: written down and answered at once, with no call to anybody else. What
 * becomes of it is decided afterwards, one thing of an owner after the other.
 */
export interface SayRouter {
  /** Fails with what the device understands. */
  accept(body: Body, request: unknown): { requestId: string; received: true; at: string }
  /** For a start: takes up what the last process had not finished. */
  recover(): { requeued: number; lost: number }
  /** What a device has not confirmed yet, for its next synchronisation. */
  resultsFor(bodyId: string): SayResult[]
  /** Whether this was the final word, and the device can have it. */
  ack(bodyId: string, requestId: string): boolean
  /** From now on nothing is taken in, begun or written; the next start goes on. */
  stop(): void
}

export function createSayRouter(log: Log, parts: SayRouterParts): SayRouter {
  const { store, routing, now } = parts
  const { prepare } = store
  const things = createSaidThings(store)
  const inOwnersTurn = createKeyedTurns()
  const stopping = new AbortController()
  const { signal } = stopping
  const iso = () => new Date(now()).toISOString()

  /** Stored first: a device that isn't there gets it with its next synchronisation. */
  function hand(bodyId: string, inboundId: string, say: SayResult): void {
    const checked = validateSayResult(say)
    if (!checked.ok) log.warn('[Touchpoints] say result off contract:', checked.issues.slice(0, 3))
    if (parts.push(bodyId, say)) things.amend(inboundId, { sayHanded: true })
  }

  /** What is going on; never after it is over. */
  function tell(row: InboundRow, line1: string, route: SayResult['route'] = null): void {
    const { inbound_id: inboundId, request_id: requestId } = row
    const say = { requestId, route, itemId: null, line1: toLine(line1), line2: null, pending: true }
    if (signal.aborted || !things.move(inboundId, 'note', { say, sayHanded: false })) return
    hand(row.body_id, inboundId, say)
  }

  /** To whoever has heard nothing at all until now; for a timer. */
  function tellThinking({ inbound_id }: InboundRow): void {
    if (signal.aborted) return
    try {
      const row = things.read(inbound_id)
      if (row && !resultOf(row).say) tell(row, SAY_LINES.thinking)
    } catch (error) {
      log.warn('[Touchpoints] nobody was told to wait:', inbound_id, error)
    }
  }

  async function finish(row: InboundRow, outcome: Outcome): Promise<void> {
    if (signal.aborted) return
    const { inbound_id: inboundId, request_id: requestId } = row
    const { route, line1, line2, itemId = null, reason, result } = outcome
    const say: SayResult = {
      requestId,
      route,
      itemId,
      line1: toLine(line1),
      line2: toLine(line2),
      pending: false,
      ...(reason && { reason }),
    }
    const end = route === 'refused' ? 'refuse' : 'settle'
    const known = { ...result, pendingRoom: null, say, sayHanded: false, sayAcked: false }
    if (!things.move(inboundId, end, known, { route, settled_at: iso() })) return
    const [, kind, key = ''] = /^(answer|work):(.+)$/.exec(itemId ?? '') ?? []
    if (kind) {
      const reading = parts.reconcileOne(kind as 'answer' | 'work', key)
      await withTimeout(reading, ITEM_WAIT_MS).catch(() => {})
    }
    if (!signal.aborted) hand(row.body_id, inboundId, say)
  }

  async function process({ inbound_id }: InboundRow): Promise<void> {
    if (signal.aborted || !things.move(inbound_id, 'begin')) return
    const row = things.read(inbound_id)!
    const progress: Progress = {
      signal,
      tell: (line1, route) => tell(row, line1, route),
      note: (result) => void (signal.aborted || things.move(inbound_id, 'note', result)),
    }
    const timer = setTimeout(tellThinking, parts.judgeTimeoutMs, row).unref()
    try {
      await finish(row, await routing.route(row, progress))
    } finally {
      clearTimeout(timer)
    }
  }

  /** Whatever goes wrong, its owner hears that it did. */
  async function guarded(row: InboundRow, work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch (error) {
      if (signal.aborted) return
      log.warn('[Touchpoints] say failed:', row.inbound_id, error)
      await finish(row, { route: 'refused', line1: SAY_LINES.failed }).catch((again) =>
        log.warn('[Touchpoints] say waits for the next start:', row.inbound_id, again),
      )
    }
  }

  function enqueue(row: InboundRow, before?: Promise<void>): void {
    const timer = setTimeout(tellThinking, parts.queueWaitMs, row).unref()
    void inOwnersTurn(row.owner_user_id, async () => {
      clearTimeout(timer)
      await before
      await guarded(row, () => process(row))
    })
  }

  /** Who says "stop" doesn't wait for what they want to stop. Everything else keeps its place meanwhile. */
  function begin(row: InboundRow): void {
    const stopping = guarded(row, async () => {
      const stopped = await routing.stopByWord(row)
      if (stopped) await finish(row, stopped)
    })
    enqueue(row, stopping)
  }

  const findSaid = ({ bodyId }: Pick<Body, 'bodyId'>, requestId: string) =>
    prepare<InboundRow>('SELECT * FROM tp_inbound WHERE body_id = ? AND request_id = ?').get(
      bodyId,
      requestId,
    )

  /** The first question on whose page this one was asked. */
  function findParent(ownerUserId: string, { context }: SayRequest): string | null {
    const [, rootId] = /^answer:(.+)$/.exec(context?.itemId ?? '') ?? []
    const root = prepare<Pick<InboundRow, 'inbound_id'>>(
      `SELECT inbound_id FROM tp_inbound
       WHERE inbound_id = ? AND owner_user_id = ? AND parent_inbound_id IS NULL AND route = 'answer'`,
    ).get(rootId ?? '', ownerUserId)
    return root?.inbound_id ?? null
  }

  function takeIn({ bodyId, ownerUserId }: Body, request: SayRequest): { row: InboundRow; isNew: boolean } {
    const { requestId, text, attachments, voice, context, starter, via } = request
    const fingerprint = fingerprintOf(request)
    const known = findSaid({ bodyId }, requestId)
    if (known && known.fingerprint !== fingerprint) throw refusal('request_conflict')
    if (known) return { row: known, isNew: false }
    insertRow<InboundRow>(prepare, 'tp_inbound', {
      inbound_id: `in_${randomBytes(8).toString('hex')}`,
      request_id: requestId,
      body_id: bodyId,
      owner_user_id: ownerUserId,
      fingerprint,
      payload: JSON.stringify({ text, attachments, voice, context, starter, via }),
      parent_inbound_id: findParent(ownerUserId, request),
      received_at: iso(),
    })
    return { row: findSaid({ bodyId }, requestId)!, isNew: true }
  }

  return {
    accept(body, given) {
      if (signal.aborted) throw refusal('instance_busy')
      const request = validateSayRequest(given)
      if (!request.ok) throw refusal('invalid_request')
      const { attachments, voice, requestId } = request.value
      const uploadIds = [...attachments, ...(voice ? [voice.uploadId] : [])]
      if (!parts.uploads.resolve(body.ownerUserId, uploadIds)) throw refusal('invalid_request')
      const { row, isNew } = store.inTransaction(() => takeIn(body, request.value))
      if (isNew) {
        parts.uploads.markReferenced(uploadIds)
        setImmediate(begin, row)
      }
      return { requestId, received: true, at: row.received_at }
    },

    recover() {
      const left = prepare<InboundRow>(
        `SELECT * FROM tp_inbound WHERE state IN ('received', 'judging') ORDER BY received_at, inbound_id`,
      ).all()
      const isRecent = ({ received_at, payload }: InboundRow) =>
        payload !== NO_WORDS && now() - Date.parse(received_at) <= RESTART_REQUEUE_WINDOW_MS
      const [recent, old] = [left.filter(isRecent), left.filter((row) => !isRecent(row))]
      for (const row of old) {
        void guarded(row, () => finish(row, { route: 'refused', line1: SAY_LINES.restartLost }))
      }
      for (const row of recent) {
        things.move(row.inbound_id, 'resume', {}, { attempt: row.attempt + 1 })
        enqueue(row)
      }
      return { requeued: recent.length, lost: old.length }
    },

    resultsFor(bodyId) {
      const rows = prepare<InboundRow>(
        `SELECT * FROM tp_inbound
         WHERE body_id = ? AND received_at >= ? AND result -> '$.say' IS NOT NULL
           AND coalesce(result ->> '$.sayAcked', 0) = 0
         ORDER BY received_at, inbound_id LIMIT ${RESULTS_AT_ONCE}`,
      ).all(bodyId, new Date(now() - SAY_RESULT_WINDOW_MS).toISOString())
      return rows.map((row) => {
        const { say, sayHanded } = resultOf(row)
        if (!sayHanded) things.amend(row.inbound_id, { sayHanded: true })
        return say!
      })
    },

    ack(bodyId, requestId) {
      const row = findSaid({ bodyId }, requestId)
      const { say, sayHanded } = row ? resultOf(row) : {}
      if (!row || !sayHanded || say?.pending !== false) return false
      things.amend(row.inbound_id, { sayAcked: true })
      return true
    },

    stop: () => stopping.abort(),
  }
}

/** What was said under an id once stays the same, also for devices of a version that knew less to say. */
function fingerprintOf({ text, attachments, voice, context, starter, via }: SayRequest): string {
  const said = JSON.stringify([text, attachments, voice?.uploadId ?? null, context?.itemId ?? null])
  const more = `${starter ? `starter:${starter}` : ''}${via ? `via:${via}` : ''}`
  return createHash('sha256')
    .update(said + more)
    .digest('hex')
}
