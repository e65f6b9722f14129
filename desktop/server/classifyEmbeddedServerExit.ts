import type { LogLevel } from '../logs/desktopLogs.ts'

interface ServerExit {
  code: number | null
  signal: string | null
  isRestarting: boolean
  isQuitting: boolean
}

/** Tells an end that was asked for from one after which the application can't go on. */
export function classifyEmbeddedServerExit({ code, signal, isRestarting, isQuitting }: ServerExit): {
  level: LogLevel
  expected: boolean
  shouldQuit: boolean
} {
  const expected = isRestarting || isQuitting || (code === 0 && !signal)
  return { level: expected ? 'INFO' : 'ERROR', expected, shouldQuit: !expected }
}
