import type { Environment } from '../../../base/environment.ts'
import { localTime } from '../localTime.ts'

export interface QuietWindow {
  active: boolean
  /** The first moment after it. */
  endsAt: string | null
}

/** When nobody is disturbed, by the clocks of where people live. */
export interface QuietHours {
  /** The quiet hours in which a moment lies. */
  quietWindow(ms: number): QuietWindow
  isQuietAt(time: string | null | undefined): boolean
}

const NIGHT = '22:00-08:00'
const FORM = /^([01]\d|2[0-3]):([0-5]\d)-([01]\d|2[0-3]):([0-5]\d)$/
const AWAKE: QuietWindow = { active: false, endsAt: null }

export function createQuietHours(
  { variables }: Pick<Environment, 'variables'>,
  timeZone?: string,
): QuietHours {
  const given = FORM.exec(variables.COMPANION_QUIET_HOURS?.trim() ?? '') ?? FORM.exec(NIGHT)!
  const [fromHour, fromMinute, untilHour, untilMinute] = given.slice(1).map(Number)
  const from = { hour: fromHour!, minute: fromMinute!, second: 0, millisecond: 0 }
  const until = { ...from, hour: untilHour!, minute: untilMinute! }
  const isPastMidnight = until.hour * 60 + until.minute < from.hour * 60 + from.minute

  function quietWindow(ms: number): QuietWindow {
    const now = localTime(ms, timeZone)
    // The night that began yesterday may go on.
    for (const day of [now.minus({ days: 1 }), now]) {
      const end = (isPastMidnight ? day.plus({ days: 1 }) : day).set(until)
      if (day.set(from) <= now && now < end) {
        return { active: true, endsAt: new Date(end.toMillis()).toISOString() }
      }
    }
    return AWAKE
  }

  return {
    quietWindow,
    isQuietAt(time) {
      const ms = Date.parse(time ?? '')
      return Number.isFinite(ms) && quietWindow(ms).active
    },
  }
}
