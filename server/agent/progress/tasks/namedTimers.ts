import type { Closing } from '../../../base/closing.ts'

/** One timer a name. They end with the server and don't keep it running. */
export interface NamedTimers {
  has(name: string): boolean
  /** Takes the place of the timer of that name. */
  set(name: string, milliseconds: number, run: () => void): void
  cancel(name: string): void
}

export function createNamedTimers(closing: Closing): NamedTimers {
  const timers = new Map<string, { timer: NodeJS.Timeout; forget: () => void }>()

  function cancel(name: string): void {
    const entry = timers.get(name)
    timers.delete(name)
    clearTimeout(entry?.timer)
    entry?.forget()
  }

  return {
    has: (name) => timers.has(name),
    cancel,
    set(name, milliseconds, run) {
      cancel(name)
      const timer = setTimeout(() => {
        cancel(name)
        run()
      }, milliseconds).unref()
      timers.set(name, { timer, forget: closing.add(`the timer ${name}`, () => cancel(name)) })
    },
  }
}
