import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { InboundMailbox } from '../../connectors/index.ts'
import type { Arrival, Arrivals } from './fetching/arrivals.ts'
import { type ImapMailbox, openImapMailbox, type WaitingMail } from './fetching/imapMailbox.ts'
import { bytesToFetch } from './fetching/readArrival.ts'
import type { HandleMail, TaskCounts } from './handleMail.ts'
import type { Tidy } from './tidying.ts'

/** What people see of the fetching. */
export interface CoordinatorStatus {
  isRunning: boolean
  stats: { totalEmails: number; processedEmails: number; failedEmails: number; lastCheckTime: string | null }
  /** Null where the operator wants no mails fetched. */
  taskStats: TaskCounts | null
  lastCheckTime: string | null
  /** Why no mail could be fetched at the last look. */
  lastError: string | null
}

/** To which a mail was sent. */
type Mailbox = { id: string; address: string }

const DAY_MS = 86_400_000
const DEFAULT_INTERVAL_MS = 60_000
const SHORTEST_INTERVAL_MS = 1000
const LONGEST_INTERVAL_MS = DAY_MS
/** The others have their turn at the next look: a mailbox may be full when it is connected. */
const MAILS_AT_ONCE = 10
/** Before a mail is handled again that has failed on our side; each pause is twice as long as the one before. */
const FIRST_PAUSE_MS = 60_000
const LONGEST_PAUSE_MS = 3_600_000

/** Looks into the mailbox from time to time, for as long as somebody wants it, also while it can't be reached. */
export function createCoordinator(
  env: Pick<Environment, 'log' | 'paths'>,
  { arrivals, handleMail, tidy }: { arrivals: Arrivals; handleMail: HandleMail; tidy: Tidy },
) {
  const { log } = env
  const stats: CoordinatorStatus['stats'] = {
    totalEmails: 0,
    processedEmails: 0,
    failedEmails: 0,
    lastCheckTime: null,
  }
  let lastError: string | null = null
  let running: { config: InboundMailbox; stop: AbortController; loop: Promise<void> } | null = null
  let hasSettled = false
  /** Their fetching has failed: the others go first. */
  const stubborn = new Set<number>()
  /** Their handling has failed on our side. The next start would take them up as well. */
  const postponed = new Map<string, { mailbox: Mailbox; pauseMs: number; dueAt: number }>()
  let tidiedAt = Number.NEGATIVE_INFINITY

  async function handle(arrival: Arrival, mailbox: Mailbox): Promise<void> {
    const { id } = arrival
    const before = postponed.get(id)
    if (!before) stats.totalEmails++
    try {
      await handleMail.processEmail(arrival, mailbox)
      stats.processedEmails++
      if (before) stats.failedEmails--
      postponed.delete(id)
    } catch (error) {
      if (!before) stats.failedEmails++
      postpone(id, mailbox)
      log.error('[Mail] A mail could not be handled; it is tried again later:', id, error)
    }
  }

  function postpone(id: string, mailbox: Mailbox): void {
    const before = postponed.get(id)
    const pauseMs = before ? Math.min(2 * before.pauseMs, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS
    postponed.set(id, { mailbox, pauseMs, dueAt: performance.now() + pauseMs })
  }

  async function handlePostponed(): Promise<void> {
    for (const [id, mailbox] of handleMail.takeFailed()) {
      stats.processedEmails--
      stats.failedEmails++
      postpone(id, mailbox)
    }
    for (const [id, { mailbox, dueAt }] of [...postponed]) {
      const arrival = dueAt <= performance.now() && arrivals.find(id)
      if (arrival) await handle(arrival, mailbox)
    }
  }

  /** On the disk first; only then is it marked as read. */
  async function fetch(
    inbox: ImapMailbox,
    { uid, size }: WaitingMail,
    place: Pick<Arrival, 'mailbox' | 'uid_validity'>,
  ): Promise<Arrival> {
    const id = randomUUID()
    const folder = handleMail.folderOf(id)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    try {
      await inbox.download(uid, join(folder, 'mail'), bytesToFetch(size))
    } catch (error) {
      stubborn.add(uid)
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    stubborn.delete(uid)
    const arrival: Arrival = {
      id,
      state: 'fetched',
      ...place,
      uid,
      size,
      tries: 0,
      arrived_at: new Date().toISOString(),
      message_id: null,
      sender: null,
      verdict: null,
      is_reply: 0,
      is_answered: 0,
      task: null,
    }
    arrivals.insert(arrival)
    return arrival
  }

  async function checkAndProcessEmails(
    inbox: ImapMailbox,
    { address, imap, connectorInstanceId }: InboundMailbox,
    signal: AbortSignal,
  ): Promise<void> {
    const { uidValidity, mails } = await inbox.listUnread(MAILS_AT_ONCE)
    const place = { mailbox: `${address} ${imap!.host}`, uid_validity: uidValidity }
    const isStubborn = ({ uid }: WaitingMail) => Number(stubborn.has(uid))
    for (const waiting of mails.sort((one, other) => isStubborn(one) - isStubborn(other))) {
      if (signal.aborted) return
      const isKnown = arrivals.isKnown({ ...place, ...waiting })
      const arrival = isKnown ? null : await fetch(inbox, waiting, place).catch(unlessGone)
      const marked = inbox.markAsRead(waiting.uid)
      // Whatever becomes of the line: what was fetched is not fetched again.
      await marked.catch(() => {})
      if (arrival) await handle(arrival, { id: connectorInstanceId, address: address.toLowerCase() })
      await marked
    }
  }

  /** Somebody has deleted it meanwhile. */
  function unlessGone(error: unknown): null {
    if (codeOf(error) !== 'MAIL_GONE') throw error
    return null
  }

  /** Once in a process: what the last one has left. */
  async function settle({ address, connectorInstanceId }: InboundMailbox): Promise<void> {
    if (hasSettled) return
    await handleMail.removeOrphans()
    hasSettled = true
    const mailbox = { id: connectorInstanceId, address: address.toLowerCase() }
    const left = Object.groupBy(arrivals.listUnfinished(), ({ state }) => state)
    // New mails don't wait until their senders are told.
    void handleAll(left.admitted ?? [], mailbox)
    await handleAll([...(left.waiting ?? []), ...(left.fetched ?? [])], mailbox)
  }

  async function handleAll(all: readonly Arrival[], mailbox: Mailbox): Promise<void> {
    for (const arrival of all) await handle(arrival, mailbox)
  }

  async function look(config: InboundMailbox, interval: number, signal: AbortSignal): Promise<void> {
    let inbox: ImapMailbox | null = null
    const close = () => inbox?.close()
    signal.addEventListener('abort', close)
    while (!signal.aborted) {
      stats.lastCheckTime = new Date().toISOString()
      try {
        if (!inbox?.isOpen) inbox = await openImapMailbox(env, config)
        // Not before there is a line: nobody could be answered.
        await settle(config)
        await handlePostponed()
        await checkAndProcessEmails(inbox, config, signal)
        if (performance.now() - tidiedAt > DAY_MS) {
          tidiedAt = performance.now()
          await tidy()
        }
        lastError = null
      } catch (error) {
        if (signal.aborted) break
        lastError = messageOf(error)
        log.warn('[Mail] No mail could be fetched; the next look tries again:', lastError)
        close()
      }
      await pause(interval, undefined, { signal, ref: false }).catch(() => {})
    }
    close()
  }

  /** What goes on is finished: a mail that was fetched has to be where it belongs. */
  async function stop(): Promise<void> {
    const ended = running
    running = null
    ended?.stop.abort()
    await ended?.loop
  }

  return {
    stop,

    /** Answers at once. With the same configuration it goes on as before. */
    start(config: InboundMailbox): number {
      const interval = intervalOf(config.runtime.checkInterval)
      if (running && isDeepStrictEqual(running.config, config)) return interval
      const before = stop()
      const controller = new AbortController()
      const loop = before
        .then(() => look(config, interval, controller.signal))
        .catch((error) => log.error('[Mail] Mails are not fetched any more:', error))
      running = { config, stop: controller, loop }
      return interval
    },

    getStatus: (): CoordinatorStatus => ({
      isRunning: running !== null,
      stats: { ...stats },
      taskStats: handleMail.countTasks(),
      lastCheckTime: stats.lastCheckTime,
      lastError,
    }),
  }
}

function intervalOf(given: number): number {
  const interval = Number.isFinite(given) && given > 0 ? given : DEFAULT_INTERVAL_MS
  return Math.min(Math.max(interval, SHORTEST_INTERVAL_MS), LONGEST_INTERVAL_MS)
}
