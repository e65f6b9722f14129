import { inspect } from 'node:util'
import { redact } from './text/redaction.ts'

/** Plain lines; an area tag in brackets stands in front of what a subsystem reports. */
export interface Log {
  info(message: string, ...details: unknown[]): void
  warn(message: string, ...details: unknown[]): void
  error(message: string, ...details: unknown[]): void
}

const LEVELS = ['debug', 'info', 'warn', 'error'] as const
type LogLevel = (typeof LEVELS)[number]

interface ServerLog extends Log {
  /** What only helps to find a fault, and is left out until people ask for it. */
  debug: Log['info']
  /** Leaves out what is below a level from now on; a word that names none means "info". */
  setLevel(name: string): void
}

/** Where finished lines go. */
export type LogSink = (level: LogLevel, line: string) => void

const toConsole: LogSink = (level, line) => {
  const stream = level === 'warn' || level === 'error' ? process.stderr : process.stdout
  stream.write(`${line}\n`)
}

/** Every line passes the redactor, so that no caller has to remember it. */
export function createLog(sink: LogSink = toConsole): ServerLog {
  let lowest = LEVELS.indexOf('info')
  const write =
    (level: LogLevel) =>
    (message: string, ...details: unknown[]) => {
      if (LEVELS.indexOf(level) >= lowest) sink(level, [message, ...details].map(inWords).join(' '))
    }
  return {
    debug: write('debug'),
    info: write('info'),
    warn: write('warn'),
    error: write('error'),
    setLevel(name) {
      const level = LEVELS.find((each) => each === name.toLowerCase()) ?? 'info'
      lowest = LEVELS.indexOf(level)
    },
  }
}

/** A log whose lines begin with the name of the service that writes them. */
export function createLogger(serviceName: string, log: Log): Log {
  const tag = `[${serviceName}]`
  return {
    info: (message, ...details) => log.info(`${tag} ${message}`, ...details),
    warn: (message, ...details) => log.warn(`${tag} ${message}`, ...details),
    error: (message, ...details) => log.error(`${tag} ${message}`, ...details),
  }
}

function inWords(value: unknown): string {
  const safe = redact(value)
  return typeof safe === 'string' ? safe : inspect(safe, { depth: 6, breakLength: Number.POSITIVE_INFINITY })
}
