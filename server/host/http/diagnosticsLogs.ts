import { type FileHandle, open } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import type { Variables } from '../../base/processes/processes.ts'

const DEFAULT_LINES = 120
const CHUNK_BYTES = 64 * 1024

/** The log files of the desktop shell and of this server's output, as far as the shell has named them. */
export function resolveDiagnosticsLogPaths(variables: Variables): { desktop: string; server: string } {
  const folder = variables.KAVRO_DESKTOP_LOG_DIR
  const inFolder = (name: string) => (folder ? join(folder, name) : '')
  return {
    desktop: variables.KAVRO_DESKTOP_MAIN_LOG_PATH || inFolder('desktop-main.log'),
    server: variables.KAVRO_DESKTOP_SERVER_LOG_PATH || inFolder('embedded-server.log'),
  }
}

/** How many lines a query may have; what is no number gives the default. */
export function clampLines(lines: unknown): number {
  const count = Number.parseInt(String(lines), 10)
  return Number.isNaN(count) ? DEFAULT_LINES : Math.min(400, Math.max(10, count))
}

/** The last lines of a log that has text in them; empty for a log that isn't there. */
export async function readLogTail(path: string, lines = DEFAULT_LINES): Promise<string> {
  if (!isAbsolute(path)) return ''
  try {
    await using file = await open(path, 'r')
    return (await lastLines(file, clampLines(lines))).join('\n')
  } catch {
    return ''
  }
}

/** Read from the end: a log that nobody cuts grows far beyond what fits into memory. */
async function lastLines(file: FileHandle, count: number): Promise<string[]> {
  const { size } = await file.stat()
  for (let length = CHUNK_BYTES; ; length *= 2) {
    const start = Math.max(0, size - length)
    const bytes = Buffer.alloc(size - start)
    const { bytesRead } = await file.read(bytes, 0, bytes.length, start)
    const lines = bytes.toString('utf8', 0, bytesRead).split(/\r?\n/)
    // The chunk may begin within a line, or within a character.
    if (start > 0) lines.shift()
    const filled = lines.filter((line) => line !== '')
    if (start === 0 || filled.length >= count) return filled.slice(-count)
  }
}
