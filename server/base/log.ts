import { inspect } from 'node:util'
import { redact } from './text/redaction.ts'

/** Plain lines; an area tag in brackets stands in front of what a subsystem reports. */
export interface Log {
  info(message: string, ...details: unknown[]): void
  warn(message: string, ...details: unknown[]): void
  error(message: string, ...details: unknown[]): void
}

/** Where finished lines go. */
export type LogSink = (level: 'info' | 'warn' | 'error', line: string) => void

const toConsole: LogSink = (level, line) => {
  const stream = level === 'info' ? process.stdout : process.stderr
  stream.write(`${line}\n`)
}

/** Every line passes the redactor, so that no caller has to remember it. */
export function createLog(sink: LogSink = toConsole): Log {
  const write =
    (level: 'info' | 'warn' | 'error') =>
    (message: string, ...details: unknown[]) =>
      sink(level, [message, ...details].map(inWords).join(' '))
  return { info: write('info'), warn: write('warn'), error: write('error') }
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
