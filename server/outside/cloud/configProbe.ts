import { createComplaints } from '../../base/complaints.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { ConfigLook } from './configLook.ts'

const USUAL_INTERVAL_SEC = 300
const SHORTEST_INTERVAL_SEC = 30
/** A timer for longer than this would fire at once. */
const LONGEST_INTERVAL_SEC = 2_147_483

interface Parts extends Pick<ConfigLook, 'look'> {
  isKavroOAuthConfigured(): boolean
}

export type ProbeStart =
  | { started: true; intervalMs: number }
  | { started: false; reason: 'already-running' | 'disabled' | 'cloud-not-configured' }

/** Asks the cloud now and then whether the organisation has changed something for the member. */
export function createConfigProbe(env: Environment, parts: Parts) {
  let stop: (() => void) | null = null

  function startConfigProbe(): ProbeStart {
    if (stop) return { started: false, reason: 'already-running' }
    if (!parts.isKavroOAuthConfigured()) return { started: false, reason: 'cloud-not-configured' }
    const seconds = intervalSeconds(env.variables.KAVRO_CONFIG_PROBE_INTERVAL)
    if (seconds === 0) return { started: false, reason: 'disabled' }

    let isStopped = false
    const complaints = createComplaints()
    const ask = async () => {
      try {
        await parts.look()
        complaints.settle('look')
      } catch (error) {
        if (isStopped || !complaints.isNew('look', error)) return
        env.log.warn('[KavroCloud] The configuration could not be compared:', messageOf(error))
      }
    }
    const timer = setInterval(() => void ask(), seconds * 1000).unref()
    const forget = env.closing.add('the configuration probe', stopConfigProbe)
    stop = () => {
      isStopped = true
      clearInterval(timer)
      forget()
    }
    // What has changed while the server was off is in force before the first run.
    void ask()
    return { started: true, intervalMs: seconds * 1000 }
  }

  function stopConfigProbe(): void {
    stop?.()
    stop = null
  }

  return { startConfigProbe }
}

/** Nothing for 0, which switches the probe off. */
function intervalSeconds(setting: string | undefined): number {
  const seconds = setting?.trim() ? Number(setting) : Number.NaN
  if (seconds === 0) return 0
  if (!(seconds > 0)) return USUAL_INTERVAL_SEC
  return Math.min(LONGEST_INTERVAL_SEC, Math.max(SHORTEST_INTERVAL_SEC, seconds))
}
