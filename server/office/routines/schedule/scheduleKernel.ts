import { isTimeZone } from '../../../../contracts/isTimeZone.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type Clock, isoOf, MAX_TIMER_MS } from '../clock.ts'

/** Something that is due at a time. */
export interface ScheduleEntry {
  /** In epoch milliseconds; null while there is nothing to wait for. */
  nextFireAt: number | null
  /** Called once for each time that has come. It sets the next one before it does anything that can fail. */
  fire(now: number): void
  /** The wall clock was set back: what lay ahead lies hours further off now. */
  replan?(now: number): void
}

/** An instant at which something happens once. */
export interface OnceSchedule {
  type: string
  /** With its date, time and offset. */
  at?: string
  timezone?: string
}

/** Any number of entries behind one timer, which is armed for the earliest of them. */
export interface ScheduleKernel {
  /** Takes the place of an entry with the same key. Takes effect with `rearm`. */
  set(key: string, entry: ScheduleEntry): void
  delete(key: string): void
  /**
   * Fires once, and again every half minute as long as it fails. What is registered already stays as it is, so that
   * its owner may do it again at every look.
   */
  registerOnce(once: { id: string; schedule: OnceSchedule; fire(now: number): Promise<unknown> }): void
  rearm(): void
  /** Drops every entry and takes none any more, until it is started again. */
  stopAll(): void
  start(): void
}

const SELF_CHECK_INTERVAL_MS = 5 * 60_000
const ONCE_RETRY_MS = 30_000
/** An earliest time that lies further back has been slept through. */
const OVERDUE_MS = 1000
/** Smaller corrections of the clock happen all the time. */
const STEP_BACK_MS = 60_000

export function createScheduleKernel(
  { log, metrics }: Pick<Environment, 'log' | 'metrics'>,
  clock: Clock,
): ScheduleKernel {
  const entries = new Map<string, ScheduleEntry>()
  let disarm = () => {}
  let armedFor: number | null = null
  let endSelfCheck: (() => void) | null = null
  let isStopped = false
  let lastLook = { now: clock.now(), elapsed: clock.elapsed() }

  function earliestNextFireAt(): number | null {
    let earliest: number | null = null
    for (const { nextFireAt } of entries.values()) {
      if (nextFireAt !== null && (earliest === null || nextFireAt < earliest)) earliest = nextFireAt
    }
    return earliest
  }

  function rearm(): void {
    disarm()
    disarm = () => {}
    armedFor = earliestNextFireAt()
    if (armedFor === null) return
    const delay = Math.min(Math.max(0, armedFor - clock.now()), MAX_TIMER_MS)
    disarm = clock.after(delay, tick)
  }

  /** A timer that ends early, or was clamped, finds nothing due and is armed again. */
  function tick(): void {
    noticeStepBack()
    const now = clock.now()
    for (const [key, entry] of [...entries]) {
      if (entry.nextFireAt === null || entry.nextFireAt > now) continue
      try {
        entry.fire(now)
      } catch (error) {
        log.error('[ScheduleKernel] tick failed:', key, messageOf(error))
      }
    }
    rearm()
  }

  function noticeStepBack(): void {
    const look = { now: clock.now(), elapsed: clock.elapsed() }
    const gained = look.now - lastLook.now - (look.elapsed - lastLook.elapsed)
    lastLook = look
    if (gained > -STEP_BACK_MS) return
    log.warn(`[ScheduleKernel] 系统时钟被调回 ${Math.round(-gained / 1000)} 秒，重新推算触发时间`)
    for (const entry of entries.values()) entry.replan?.(look.now)
  }

  /** Timers sleep with the machine, and no timer hears that the clock was set. */
  function startSelfCheck(): void {
    if (endSelfCheck) return
    lastLook = { now: clock.now(), elapsed: clock.elapsed() }
    const check = () => {
      endSelfCheck = clock.after(SELF_CHECK_INTERVAL_MS, check)
      noticeStepBack()
      const earliest = earliestNextFireAt()
      const isOverdue = earliest !== null && earliest < clock.now() - OVERDUE_MS
      if (!isOverdue && earliest === armedFor) return
      const [due, armed] = [earliest, armedFor].map((time) => (time === null ? null : isoOf(time)))
      log.warn('[ScheduleKernel] 自检发现武装状态偏差，重建 timer', { due, armed })
      metrics.incrementMetric('task.schedule.selfcheck_repair')
      rearm()
    }
    endSelfCheck = clock.after(SELF_CHECK_INTERVAL_MS, check)
  }

  function set(key: string, entry: ScheduleEntry): void {
    if (isStopped) return
    entries.set(key, entry)
    startSelfCheck()
  }

  return {
    set,
    delete: (key) => void entries.delete(key),
    rearm,

    registerOnce({ id, schedule, fire }) {
      const { type, at = '', timezone } = schedule
      const instant = Date.parse(at)
      if (type !== 'once' || Number.isNaN(instant)) throw new Error('Invalid once schedule')
      if (timezone !== undefined && !isTimeZone(timezone))
        throw new RangeError(`Invalid time zone: ${timezone}`)
      const key = `once:${id}`
      if (entries.has(key)) return
      const entry: ScheduleEntry = {
        nextFireAt: instant,
        fire(now) {
          entry.nextFireAt = null
          const isStill = () => entries.get(key) === entry
          Promise.try(() => fire(now))
            .then(() => {
              if (isStill()) entries.delete(key)
            })
            .catch((error) => {
              log.warn('[ScheduleKernel] once retry:', messageOf(error))
              entry.nextFireAt = clock.now() + ONCE_RETRY_MS
              if (isStill()) rearm()
            })
        },
      }
      set(key, entry)
      rearm()
    },

    start() {
      isStopped = false
    },
    stopAll() {
      isStopped = true
      disarm()
      endSelfCheck?.()
      entries.clear()
      disarm = () => {}
      ;[endSelfCheck, armedFor] = [null, null]
    },
  }
}
