import type { Now } from '../../../../contracts/body/now.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { CompanionStore } from '../store/index.ts'
import type { QuietHours } from '../telling/quietHours.ts'
import { deriveBodyNow, deriveWorkbenchNow } from './deriveNow.ts'
import { loadNowInputs } from './nowInputs.ts'
import type { Promises } from './promises.ts'

/** The one small record of how things stand for a user. It is never stored, only worked out. */
export interface NowPublisher {
  /** For the workbench, or with `homeBase: false` for a device. */
  compute(ownerUserId: string, options?: { homeBase?: boolean }): Now
  /** Something has changed: the pages hear of it, once for several changes in a row. */
  schedule(ownerUserId: string): void
  /** At once, whether or not it is new; for a page that has just come. */
  publishNow(ownerUserId: string): void
  stop(): void
}

interface Parts {
  store: CompanionStore
  promises: Pick<Promises, 'readPromise'>
  quietHours: QuietHours
  /** To all pages of the user. */
  notifyUser(ownerUserId: string, message: { type: 'oza-now'; now: Now }): void
  /** Whether the user has a page open. */
  isWatched(ownerUserId: string): boolean
  reachOf(ownerUserId: string): Now['reach'] | null
  inviteOf(ownerUserId: string): boolean
  /** Null outside the first days with a device. */
  startersOf(ownerUserId: string): Now['starters'] | null
  /** Devices may have something to fetch, also when the record is the same. */
  onChanged(ownerUserId: string): void
  log: Log
  now(): number
}

const COALESCE_MS = 200

export function createNowPublisher(parts: Parts): NowPublisher {
  const { store, promises, log } = parts
  const { quietWindow, isQuietAt } = parts.quietHours
  const published = new Map<string, string>()
  const timers = new Map<string, NodeJS.Timeout>()

  /** Without it the record has a line less. */
  function ask<Answer>(question: (ownerUserId: string) => Answer, ownerUserId: string): Answer | null {
    try {
      return question(ownerUserId)
    } catch (error) {
      log.warn('[Touchpoints] now goes on without:', messageOf(error))
      return null
    }
  }

  const compute: NowPublisher['compute'] = (ownerUserId, { homeBase = true } = {}) => {
    const nowMs = parts.now()
    const inputs = loadNowInputs(store, promises, ownerUserId, nowMs)
    const moment = { ...inputs, nowMs, quietHours: quietWindow(nowMs).active, isQuietAt }
    if (homeBase) {
      return deriveWorkbenchNow(moment, {
        reach: ask(parts.reachOf, ownerUserId),
        invite: ask(parts.inviteOf, ownerUserId) === true,
      })
    }
    return deriveBodyNow(moment, inputs.neverHandedOff ? (ask(parts.startersOf, ownerUserId) ?? null) : null)
  }

  function publish(ownerUserId: string, isForced: boolean): void {
    try {
      if (!parts.isWatched(ownerUserId)) return
      const now = compute(ownerUserId)
      const print = JSON.stringify({ ...now, asOf: '' })
      if (!isForced && published.get(ownerUserId) === print) return
      published.set(ownerUserId, print)
      parts.notifyUser(ownerUserId, { type: 'oza-now', now })
    } catch (error) {
      log.warn('[Touchpoints] now publish failed', messageOf(error))
    }
  }

  return {
    compute,
    schedule(ownerUserId) {
      if (timers.has(ownerUserId)) return
      const timer = setTimeout(() => {
        timers.delete(ownerUserId)
        publish(ownerUserId, false)
        ask(parts.onChanged, ownerUserId)
      }, COALESCE_MS)
      timers.set(ownerUserId, timer.unref())
    },
    publishNow: (ownerUserId) => publish(ownerUserId, true),
    stop() {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
    },
  }
}
