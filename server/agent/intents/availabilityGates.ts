import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'

export const FILES_PRESENT_GATE = 'files.present'
export const LEDGER_PRESENT_GATE = 'ledger.present'
export const RECORDS_PRESENT_GATE = 'records.present'
export const MEMORY_GOVERNANCE_GATE = 'memory.governance'
export const MAIL_SEND_AVAILABILITY_GATE = 'mail.send'
export const ROUTINE_HOSTING_GATE = 'routine.hosting'

/** Whether a capability can be used on this installation, asked by name so that nobody loads the capability for it. */
export interface AvailabilityGates {
  /**
   * `check` is asked on every run that would mount the tools, so it has to be synchronous and cheap. It replaces
   * an earlier one. Returns what takes it out again.
   */
  registerIntentAvailabilityGate(name: string, check: () => boolean): () => void
  /** Null when nobody knows. A check that fails counts as false: a gate protects. */
  readIntentAvailabilityGate(name: string): boolean | null
}

export function createAvailabilityGates(
  log: Pick<Log, 'warn'>,
  known: Readonly<Record<string, () => boolean>> = {},
): AvailabilityGates {
  const checks = new Map(Object.entries(known))
  return {
    registerIntentAvailabilityGate(name, check) {
      if (typeof name !== 'string' || name.trim() === '' || typeof check !== 'function') {
        throw new TypeError('[IntentAvailability] 闸门需要名字与同步判定函数')
      }
      checks.set(name, check)
      return () => {
        if (checks.get(name) === check) checks.delete(name)
      }
    },
    readIntentAvailabilityGate(name) {
      const check = checks.get(name)
      if (!check) return null
      try {
        return check() === true
      } catch (error) {
        log.warn('[IntentAvailability] Gate check failed', { name, error: messageOf(error) })
        return false
      }
    },
  }
}
