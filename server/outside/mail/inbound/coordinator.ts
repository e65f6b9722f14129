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
import { LARGEST_MAIL } from './fetching/readArrival.ts'
import type { HandleMail, TaskCounts } from './handleMail.ts'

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

const DEFAULT_INTERVAL_MS = 60_000
const SHORTEST_INTERVAL_MS = 1000
const LONGEST_INTERVAL_MS = 86_400_000
/** The others have their turn at the next look: a mailbox may be full when it is connected. */
const MAILS_AT_ONCE = 10
const HEADER_BYTES = 256 * 1024
const RETENTION_MS = 90 * 86_400_000

/** Looks into the mailbox from time to time, for as long as somebody wants it, also while it can't be reached. */
export function createCoordinator(
  env: Pick<Environment, 'log' | 'paths'>,
  { arrivals, handleMail }: { arrivals: Arrivals; handleMail: HandleMail },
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

  async function handle(arrival: Arrival, mailbox: { id: string; address: string }): Promise<void> {
    stats.totalEmails++
    try {
      await handleMail.processEmail(arrival, mailbox)
      stats.processedEmails++
    } catch (error) {
      stats.failedEmails++
      log.error('[Mail] A mail could not be handled; the next start tries it again:', arrival.id, error)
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
      await inbox.download(uid, join(folder, 'mail'), size > LARGEST_MAIL ? HEADER_BYTES : LARGEST_MAIL)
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
    hasSettled = true
    arrivals.forgetBefore(new Date(Date.now() - RETENTION_MS))
    await handleMail.removeOrphans()
    const left = Object.groupBy(arrivals.listUnfinished(), ({ state }) => state)
    // New mails don't wait for it.
    void tellSenders(left.admitted ?? [])
    for (const arrival of left.fetched ?? []) {
      await handle(arrival, { id: connectorInstanceId, address: address.toLowerCase() })
    }
  }

  async function tellSenders(interrupted: readonly Arrival[]): Promise<void> {
    for (const arrival of interrupted) {
      await handleMail
        .settle(arrival)
        .catch((error) => log.error('[Mail] The sender of a mail could not be told:', arrival.id, error))
    }
  }

  async function look(config: InboundMailbox, interval: number, signal: AbortSignal): Promise<void> {
    let inbox: ImapMailbox | null = null
    const close = () => inbox?.close()
    signal.addEventListener('abort', close)
    await settle(config)
    while (!signal.aborted) {
      stats.lastCheckTime = new Date().toISOString()
      try {
        if (!inbox?.isOpen) inbox = await openImapMailbox(env, config)
        await checkAndProcessEmails(inbox, config, signal)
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
