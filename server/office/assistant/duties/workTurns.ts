import { AppError } from '../../../base/errors.ts'

/**
 * Who is at a work now: the assistant by itself, or its user. Neither may come in between the other. Only this process
 * knows; one server works on a data folder, and a killed one is at nothing any more.
 */
export interface WorkTurns {
  /** For the assistant. Null while somebody else is at it; the answer is called at the end. */
  take(workKey: string): Leave | null
  /**
   * For a turn of the user, which goes before whatever the assistant begins later. Their turns share the work: the
   * conversation has a queue of its own. Answers at once when there is nothing to wait for.
   */
  enter(workKey: string, wait: { signal?: AbortSignal | undefined; onWait(): void }): Leave | Promise<Leave>
  isFree(workKey: string): boolean
  /** Whether its user is talking about it at this moment. */
  hasUser(workKey: string): boolean
}

type Leave = () => void

/** As many as a conversation has elsewhere: one that comes next, and one behind it. */
const MOST_WAITING = 2

export function createWorkTurns(): WorkTurns {
  /** How many turns of the user are at it; null for the assistant. */
  const taken = new Map<string, { users: number | null; waiting: Set<() => void> }>()

  function join(workKey: string): Leave {
    const present = taken.get(workKey) ?? { users: 0, waiting: new Set() }
    present.users = (present.users ?? 0) + 1
    taken.set(workKey, present)
    return () => {
      present.users! -= 1
      if (present.users === 0) taken.delete(workKey)
    }
  }

  return {
    isFree: (workKey) => !taken.has(workKey),
    hasUser: (workKey) => Boolean(taken.get(workKey)?.users),

    take(workKey) {
      if (taken.has(workKey)) return null
      const waiting = new Set<() => void>()
      taken.set(workKey, { users: null, waiting })
      return () => {
        taken.delete(workKey)
        for (const begin of waiting) begin()
      }
    },

    enter(workKey, { signal, onWait }) {
      const present = taken.get(workKey)
      if (!present || present.users !== null) return join(workKey)
      const { waiting } = present
      if (waiting.size >= MOST_WAITING) throw workBusy()
      return new Promise((resolve, reject) => {
        const stop = () => {
          waiting.delete(begin)
          reject(new AppError('ABORT_ERR', 'The message was taken back'))
        }
        const begin = () => {
          signal?.removeEventListener('abort', stop)
          // Joined right here: nothing the assistant begins comes in between.
          resolve(join(workKey))
        }
        if (signal?.aborted) return stop()
        signal?.addEventListener('abort', stop, { once: true })
        waiting.add(begin)
        onWait()
      })
    },
  }
}

export const workBusy = () =>
  new AppError('PROACTIVE_WORK_BUSY', 'Oza 正在处理这项工作，请稍后重试；本次操作尚未执行。', {
    statusCode: 409,
  })
