/*
 * Keeps in memory how far the installation for each pair of person and organisation has come.
 * Whoever begins a run gets a handle that writes into the stored state, while readers get a copy
 * with the elapsed time worked out. Stages, log lines and error texts pass through redaction
 * before they are kept.
 */
import { randomUUID } from 'node:crypto'
import { redact } from '../../../base/text/redaction.ts'
import { CHANNELS, type ChannelName } from './deliveryLists.ts'

interface Bucket {
  total: number
  ok: number
  failed: number
  removed: number
  /** Whether it is known how much there is to do. */
  planned: boolean
}

/** How far an installation has come, as the first run shows it. */
export interface ProvisionState {
  status: 'running' | 'done' | 'failed'
  /** What is being done. */
  stage: string
  startedAt: number
  elapsedMs: number
  error: string | null
  channels: Record<ChannelName, Bucket>
  logTail: string[]
  failures: { channel: ChannelName; key: string; name: string; error: string }[]
}

interface Running extends Omit<ProvisionState, 'elapsedMs'> {
  endedAt: number | null
}

const MOST_STATES = 20
const MOST_LINES = 40

export type ProvisionStates = ReturnType<typeof createProvisionStates>

export function createProvisionStates() {
  const states = new Map<string, Running>()
  // As JSON the two parts can't run together: "1" with "23" differs from "12" with "3". The user
  // ids 7 and "7" give the same key.
  const keyOf = (userId: unknown, orgId: unknown) => JSON.stringify([String(userId), orgId])

  return {
    /** Null when nothing has been installed for them since the server began. */
    getProvisionState(userId: unknown, orgId: string): ProvisionState | null {
      const state = states.get(keyOf(userId, orgId))
      if (!state) return null
      // A clone, so that no reader can change the running state. The time stands still once a run
      // has ended: begun at 1000 and ended at 4000, it stays 3000.
      const { endedAt, ...rest } = structuredClone(state)
      return { ...rest, elapsedMs: (endedAt ?? Date.now()) - state.startedAt }
    },

    begin(userId: unknown, orgId: string) {
      const bucket = (): Bucket => ({ total: 0, ok: 0, failed: 0, removed: 0, planned: false })
      const state: Running = {
        status: 'running',
        stage: '',
        startedAt: Date.now(),
        endedAt: null,
        error: null,
        channels: Object.fromEntries(CHANNELS.map((name) => [name, bucket()])) as Running['channels'],
        logTail: [],
        failures: [],
      }
      const key = keyOf(userId, orgId)
      // A Map keeps the place of a key that is set again, so the old state is deleted for the new
      // one to count as the youngest.
      states.delete(key)
      // Only an ended run gives way. While all 20 are still running, the map grows beyond its
      // limit.
      const oldest = [...states].find(([, { endedAt }]) => endedAt !== null)
      if (states.size >= MOST_STATES && oldest) states.delete(oldest[0])
      states.set(key, state)

      const say = (words: string) => {
        state.stage = withoutSecrets(words)
        state.logTail = [...state.logTail, state.stage].slice(-MOST_LINES)
      }
      // The channels are the live object, so a count raised through the handle shows at the next
      // reading.
      return {
        id: randomUUID(),
        say,
        channels: state.channels,
        fail(failure: ProvisionState['failures'][number]) {
          state.channels[failure.channel].failed++
          state.failures.push({ ...failure, error: withoutSecrets(failure.error) })
          say(`${failure.name}：${failure.error}`)
        },
        // Only null means done: even an empty text ends the run as failed. Single failures told
        // before don't change the status by themselves.
        end(error: string | null = null) {
          state.status = error === null ? 'done' : 'failed'
          state.error = error && withoutSecrets(error)
          state.endedAt = Date.now()
        },
      }
    },
  }
}

const withoutSecrets = (words: string) => String(redact(words))

export type ProvisionRun = ReturnType<ProvisionStates['begin']>
