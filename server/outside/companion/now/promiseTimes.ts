import type { DateTime } from 'luxon'
import { localTime } from '../localTime.ts'
import type { PromiseRow } from '../store/index.ts'

/** When somebody is at work, by the clocks of where they live. Monday is 1, and Sunday 7. */
export interface WorkHours {
  workStart: string
  workEnd: string
  workDays: readonly number[]
  timeZone?: string
}

/** Everybody's. */
const OFFICE: WorkHours = { workStart: '09:00', workEnd: '18:00', workDays: [1, 2, 3, 4, 5] }

/** By when a user hears back, and how that is said. */
export interface PromisedTime extends Pick<PromiseRow, 'label' | 'basis'> {
  dueAt: string
}

const HOUR_MS = 60 * 60_000
/** So much of a day has to be left for something to come of it. */
const NEAR_END_MS = 2 * HOUR_MS
const DAYS_AHEAD = 14
const SAMPLES = 5
const WEEKDAYS = ['周一', '周二', '周三', '周四', '周五', '周六', '周日']

export const isoOf = (ms: number) => new Date(ms).toISOString()

/** The end of this working day, or the beginning of the next one. */
export function slotPromise(atMs: number, hours: WorkHours = OFFICE): PromisedTime {
  const now = localTime(atMs, hours.timeZone)
  const isWorkDay = (day: DateTime) => hours.workDays.includes(day.weekday)
  const end = atClock(now, hours.workEnd)
  if (isWorkDay(now) && end - atMs >= NEAR_END_MS) {
    return { dueAt: isoOf(end), label: '今天下班前', basis: 'slot' }
  }
  for (let ahead = 1; ahead <= DAYS_AHEAD; ahead++) {
    const day = now.plus({ days: ahead })
    if (!isWorkDay(day)) continue
    const label = ahead === 1 && isWorkDay(now) ? '明早' : `${WEEKDAYS[day.weekday - 1]}早上`
    return { dueAt: isoOf(atClock(day, hours.workStart)), label, basis: 'slot' }
  }
  return { dueAt: isoOf(atMs + 24 * HOUR_MS), label: '明天', basis: 'slot' }
}

function atClock(day: DateTime, time: string): number {
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  return day.set({ hour, minute, second: 0, millisecond: 0 }).toMillis()
}

/** By how long such work has taken lately, the newest first; null where that isn't clearly earlier than the slot. */
export function historyPromise(
  atMs: number,
  durationsMs: readonly number[],
  slot: PromisedTime,
): PromisedTime | null {
  const samples = durationsMs
    .filter((duration) => duration > 0 && Number.isFinite(duration))
    .slice(0, SAMPLES)
  if (samples.length < SAMPLES) return null
  const usual = samples.toSorted((one, other) => one - other)[Math.round((SAMPLES - 1) * 0.75)]!
  const hours = Math.max(1, Math.ceil((usual * 1.5) / HOUR_MS))
  const due = atMs + hours * HOUR_MS
  if (due > Date.parse(slot.dueAt) - HOUR_MS) return null
  return { dueAt: isoOf(due), label: `${hours} 小时内`, basis: 'history' }
}

/** The next slot after a promise that can't be kept. */
export function laterSlot(nowMs: number, missedDueAt: string): PromisedTime {
  let slot = slotPromise(nowMs)
  for (let tries = 0; tries < 4 && slot.dueAt <= missedDueAt; tries++) {
    slot = slotPromise(Date.parse(slot.dueAt) + 60_000)
  }
  return slot
}

/** How long before its time a promise is given up. */
export const leadMs = ({ due_at, made_at }: Pick<PromiseRow, 'due_at' | 'made_at'>): number =>
  Math.min((Date.parse(due_at) - Date.parse(made_at)) / 5, HOUR_MS / 2)
