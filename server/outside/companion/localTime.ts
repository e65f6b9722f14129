import { createRequire } from 'node:module'
import type { DateTime } from 'luxon'

const require = createRequire(import.meta.url)

/** Where the installation's users live, wherever the server stands. */
export const TIME_ZONE = 'Asia/Shanghai'

/** What the clocks of a place show. Their calendar is loaded when somebody asks for the first time. */
export function localTime(ms: number, timeZone = TIME_ZONE): DateTime {
  const { DateTime } = require('luxon') as typeof import('luxon')
  return DateTime.fromMillis(ms, { zone: timeZone })
}
