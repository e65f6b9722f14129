import { messageOf } from './errors.ts'

/** What was said of things that go wrong at every round, so that the log has it once. */
export interface Complaints {
  /** False as long as it goes wrong with the same words. */
  isNew(about: string, error: unknown): boolean
  /** It goes well again, and whatever comes now is new. */
  settle(about: string): void
}

export function createComplaints(): Complaints {
  const said = new Map<string, string>()
  return {
    isNew(about, error) {
      const words = messageOf(error)
      if (said.get(about) === words) return false
      said.set(about, words)
      return true
    },
    settle: (about) => void said.delete(about),
  }
}
