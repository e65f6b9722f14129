import { createWriteStream } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { readJsonlLines } from '../transcript/readJsonlLines.ts'
import { entryAt } from './pathExists.ts'

/** So that a file isn't written anew for the lines of a single day. */
const SLACK_MS = 30 * 86_400_000
const TIMESTAMP = /"timestamp":"([^"]+)"/

/**
 * Takes the lines from before that moment out of a file to which `appendLine` adds them, each with its `timestamp`.
 * Whoever calls this sees to it that nobody adds any meanwhile.
 */
export async function forgetOldLines(path: string, oldest: Date): Promise<void> {
  const entry = await entryAt(path)
  // A pipe in its place would never end.
  if (!entry?.isFile()) return
  if (!(await beginsBefore(path, oldest.getTime() - SLACK_MS))) return
  const prepared = `${path}.kept`
  await rm(prepared, { force: true })
  try {
    const target = createWriteStream(prepared, { flags: 'wx', mode: entry.mode, flush: true })
    await pipeline(linesSince(path, oldest.getTime()), target)
    await rename(prepared, path)
  } catch (error) {
    await rm(prepared, { force: true })
    throw error
  }
}

const timeOf = (line: string) => Date.parse(TIMESTAMP.exec(line)?.[1] ?? '')

async function beginsBefore(path: string, time: number): Promise<boolean> {
  for await (const lines of readJsonlLines(path)) {
    // A power cut may have torn the first one.
    const first = lines.map(timeOf).find((each) => each > 0)
    if (first !== undefined) return first < time
  }
  return false
}

async function* linesSince(path: string, time: number): AsyncGenerator<string> {
  let isRecent = false
  for await (const lines of readJsonlLines(path)) {
    const from = isRecent ? 0 : lines.findIndex((line) => timeOf(line) >= time)
    if (from < 0) continue
    isRecent = true
    yield lines
      .slice(from)
      .map((line) => `${line}\n`)
      .join('')
  }
}
