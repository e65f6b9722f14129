import { type Stats, stat } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { sep } from 'node:path'
import { codeOf } from '../../base/errors.ts'

const ENDING = '.jsonl'

export interface TranscriptFile {
  path: string
  /** The file's name without its ending: the session whose transcript it is. */
  sessionId: string
  /** When it was last written to, in milliseconds. */
  changedAt: number
  size: number
}

/** None for a folder that isn't there. */
export async function transcriptsIn(folder: string, isWanted = isTranscriptName): Promise<string[]> {
  const names = await readdir(folder).catch((error) => {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  })
  return names.filter(isWanted).map((name) => folder + sep + name)
}

/** Earlier releases of the agent program filed what its helpers did beside the sessions: those are left out. */
export function isTranscriptName(name: string): boolean {
  return name.endsWith(ENDING) && !name.startsWith('agent-')
}

/** In the order given; what is no file, is empty, or has just gone is left out. */
export function describeFiles(paths: string[]): Promise<TranscriptFile[]> {
  return new Promise((resolve) => {
    const facts: (Stats | undefined)[] = new Array(paths.length)
    let left = paths.length
    const finish = () =>
      resolve(
        paths.flatMap((path, index) => {
          const found = facts[index]
          if (!found?.isFile() || found.size === 0) return []
          const sessionId = path.slice(path.lastIndexOf(sep) + 1, -ENDING.length)
          return [{ path, sessionId, changedAt: found.mtimeMs, size: found.size }]
        }),
      )
    if (left === 0) finish()
    // A workspace has thousands of them: with callbacks this takes a fifth of the time that promises need.
    for (const [index, path] of paths.entries()) {
      stat(path, (error, found) => {
        if (!error) facts[index] = found
        if (--left === 0) finish()
      })
    }
  })
}
