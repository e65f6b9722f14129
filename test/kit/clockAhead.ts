/**
 * Loaded into the server before anything else. Each SIGUSR2 sets its wall clock ahead by five minutes; its timers go on
 * as before.
 */
const STEP_MS = 5 * 60_000
const RealDate = Date
let ahead = 0
globalThis.Date = class extends RealDate {
  constructor(...given: []) {
    if (given.length > 0) super(...given)
    else super(RealDate.now() + ahead)
  }
  static override now = () => RealDate.now() + ahead
} as DateConstructor
process.on('SIGUSR2', () => {
  ahead += STEP_MS
})
