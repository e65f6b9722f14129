import { type Stats, stat, statSync } from 'node:fs'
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

/** For so long the answers are awaited on the spot. */
const PATIENCE_MS = 10

/** In the order given; what is no file, is empty, or has just gone is left out. */
export async function describeFiles(paths: string[]): Promise<TranscriptFile[]> {
  // A workspace has thousands of them. While the system knows the answers, handing a question to another thread
  // takes longer than the answer; when it has to ask the disk, nobody else may wait for it.
  const found: (Stats | undefined)[] = []
  const deadline = performance.now() + PATIENCE_MS
  while (found.length < paths.length && performance.now() < deadline) {
    found.push(statNow(paths[found.length]!))
  }
  found.push(...(await statLater(paths.slice(found.length))))

  const files: TranscriptFile[] = []
  for (const [index, path] of paths.entries()) {
    const status = found[index]
    if (!status?.isFile() || status.size === 0) continue
    const sessionId = path.slice(path.lastIndexOf(sep) + 1, -ENDING.length)
    files.push({ path, sessionId, changedAt: status.mtimeMs, size: status.size })
  }
  return files
}

function statNow(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

/** With callbacks, which take a fifth of the time that promises need. */
function statLater(paths: string[]): Promise<(Stats | undefined)[]> {
  return new Promise((resolve) => {
    const found: (Stats | undefined)[] = new Array(paths.length)
    let left = paths.length
    if (left === 0) resolve(found)
    for (const [index, path] of paths.entries()) {
      stat(path, (error, status) => {
        if (!error) found[index] = status
        if (--left === 0) resolve(found)
      })
    }
  })
}
