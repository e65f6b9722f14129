import { Cron } from 'croner'
import { DEFAULT_TIMEZONE, type Schedule } from '../../../../contracts/routines/routine.ts'
import { messageOf } from '../../../base/errors.ts'

/** The points in time that an expression names, in its time zone and with its daylight-saving rules. */
export interface Occurrences {
  /** The first one after a time; null when there is none any more. */
  after(time: number): number | null
  /** The last one that isn't after a time. */
  upTo(time: number): number | null
}

/** Fails for anything but five fields. An unknown time zone shows at the first question. */
export function occurrencesOf(expression: string, timezone: string): Occurrences {
  const fields = expression.trim().split(/\s+/).length
  // A sixth one would mean seconds.
  if (fields !== 5) throw new Error(`要有 5 段，这里有 ${fields} 段`)
  const cron = new Cron(expression, { timezone, mode: '5-part', paused: true })
  return {
    after: (time) => cron.nextRun(new Date(time))?.getTime() ?? null,
    // They lie on whole minutes, and the search leaves out the point at which it begins.
    upTo: (time) => cron.previousRuns(1, new Date(time + 1))[0]?.getTime() ?? null,
  }
}

/** The five fields for a schedule; null when it lacks something or is none that comes again. */
export function toCronExpression(schedule: Schedule | string | null | undefined): string | null {
  if (!schedule) return null
  if (typeof schedule === 'string') return schedule
  const { type, expression } = schedule
  if (type === 'once') return null
  if (type === 'cron' && expression) return expression
  const time = parseTime(schedule.time)
  if (!time) return null
  const clock = `${time.minute} ${time.hour}`
  if (type === 'daily') return `${clock} * * *`
  if (type === 'weekly') {
    const day = wholeBetween(schedule.dayOfWeek, 0, 6)
    return day === null ? null : `${clock} * * ${day}`
  }
  if (type === 'monthly') {
    const day = wholeBetween(schedule.dayOfMonth, 1, 31)
    return day === null ? null : `${clock} ${day} * *`
  }
  return null
}

export function parseTime(text: unknown): { hour: number; minute: number } | null {
  const [, hours, minutes] = /^\s*(\d+)\s*:\s*(\d+)\s*$/.exec(typeof text === 'string' ? text : '') ?? []
  const hour = wholeBetween(hours, 0, 23)
  const minute = wholeBetween(minutes, 0, 59)
  return hour === null || minute === null ? null : { hour, minute }
}

/** Whether the expression is one of five fields that will come true some day. */
export function validateCronExpression(
  expression: unknown,
  timezone = DEFAULT_TIMEZONE,
): { ok: true } | { ok: false; error: string } {
  if (typeof expression !== 'string' || expression.trim() === '') {
    return { ok: false, error: 'cron 表达式不能为空' }
  }
  try {
    if (occurrencesOf(expression, timezone).after(Date.now()) !== null) return { ok: true }
    return { ok: false, error: '没有下一次触发时间' }
  } catch (error) {
    return { ok: false, error: messageOf(error) || 'cron 表达式非法' }
  }
}

function wholeBetween(value: unknown, least: number, most: number): number | null {
  const text = typeof value === 'number' ? String(value) : typeof value === 'string' ? value.trim() : ''
  const number = /^\d+$/.test(text) ? Number(text) : Number.NaN
  return number >= least && number <= most ? number : null
}
