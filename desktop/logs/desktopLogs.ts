import type { ChildProcess } from 'node:child_process'
import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { messageOf } from '../../server/base/errors.ts'
import { redactDesktopLog } from './redactDesktopLog.ts'
import { processTerminal, type Terminal } from './terminal.ts'

export type LogLevel = 'INFO' | 'WARN' | 'ERROR'

/** The shell's own log and the one of the server's output. Writing never fails towards its caller. */
export interface DesktopLogs {
  folder: string
  mainLogPath: string
  serverLogPath: string
  logMain(level: LogLevel, message: unknown): void
  logServer(message: unknown): void
  /**
   * Keeps what the server prints, and shows it where the shell was started. The answer tells the last error
   * that it has printed so far.
   */
  attachServerLogs(child: ChildProcess): () => string
}

/** A full file is kept beside the new one, under its name and this ending, until the next one is full. */
const PREDECESSOR = '.1'
const LOG_MAX_BYTES = 10 * 1024 * 1024

export function createDesktopLogs(
  folder: string,
  terminal: Terminal = processTerminal,
  maxBytes = LOG_MAX_BYTES,
): DesktopLogs {
  const mainLogPath = join(folder, 'desktop-main.log')
  const serverLogPath = join(folder, 'embedded-server.log')
  const logStreams = new Map<string, { file: number; size: number }>()

  function getLogStream(path: string) {
    const known = logStreams.get(path)
    if (known) return known
    mkdirSync(dirname(path), { recursive: true })
    const file = openSync(path, 'a')
    const stream = { file, size: fstatSync(file).size }
    logStreams.set(path, stream)
    return stream
  }

  /** The next line opens the file again. */
  function closeLogStream(path: string): void {
    const stream = logStreams.get(path)
    logStreams.delete(path)
    if (stream) closeSync(stream.file)
  }

  function appendLog(path: string, level: LogLevel, message: unknown): void {
    const line = Buffer.from(`[${new Date().toISOString()}] [${level}] ${redactDesktopLog(message)}\n`)
    try {
      const stream = getLogStream(path)
      // At once: the last lines before an end are the ones that explain it.
      appendFileSync(stream.file, line)
      stream.size += line.length
      if (stream.size < maxBytes) return
      closeLogStream(path)
      renameSync(path, path + PREDECESSOR)
    } catch (error) {
      terminal.err(`[desktop-log-error] ${messageOf(error)}\n`)
      try {
        closeLogStream(path)
      } catch {}
    }
  }

  const logServer = (message: unknown) => appendLog(serverLogPath, 'INFO', message)

  /** Line by line: a secret that arrives in two pieces would be recognised in neither. */
  function capture(output: Readable | null, take: (line: string) => void): void {
    if (!output) return
    createInterface({ input: output, crlfDelay: Number.POSITIVE_INFINITY }).on('line', (line) => {
      const text = redactDesktopLog(line).trimEnd()
      if (text !== '') take(text)
    })
  }

  return {
    folder,
    mainLogPath,
    serverLogPath,
    logMain: (level, message) => appendLog(mainLogPath, level, message),
    logServer,
    attachServerLogs(child) {
      let lastError = ''
      capture(child.stdout, (line) => {
        logServer(line)
        terminal.out(`[embedded-server] ${line}\n`)
      })
      capture(child.stderr, (line) => {
        lastError = line
        logServer(`[stderr] ${line}`)
        terminal.err(`[embedded-server] ${line}\n`)
      })
      return () => lastError
    },
  }
}
