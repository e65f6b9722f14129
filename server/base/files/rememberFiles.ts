import { lstatSync, readdirSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'

/** Nobody else is served meanwhile. */
const LOOKS_IN_A_ROW = 250

/**
 * Whether no file lies at a path but the one that lay there before, unchanged. Asked right before a replacement that
 * happens at once, nothing can come in between that the server saves: `replaceFile` puts it into its place at once, too.
 * A file that was moved aside is found at `now`.
 */
export type IsUntouched = (path: string | Buffer, now?: string | Buffer) => boolean

interface RememberOptions {
  /** Passes over what is written on in a file. One that was saved anew as a whole is another. */
  mayGrow?: boolean
}

/** Remembers how files look, and those in folders. */
export async function rememberFiles(
  paths: readonly (string | Buffer)[],
  { mayGrow = false }: RememberOptions = {},
): Promise<IsUntouched> {
  const looks = new Map<string, string>()
  const rest = paths.map(bytesOf)
  let count = 0
  for (let path = rest.pop(); path; path = rest.pop()) {
    if (++count % LOOKS_IN_A_ROW === 0) await nextTurn()
    const look = lookAt(path, mayGrow)
    if (look) looks.set(path.toString('latin1'), look)
    else for (const each of entriesOrNone(path)) rest.push(each)
  }
  return (path, now = path) => {
    const look = lookAt(now, mayGrow)
    return look === null || look === looks.get(bytesOf(path).toString('latin1'))
  }
}

/** Null where there is no file. */
function lookAt(path: string | Buffer, mayGrow: boolean): string | null {
  try {
    const status = lstatSync(path, { bigint: true, throwIfNoEntry: false })
    if (!status || status.isDirectory()) return null
    const { ino, birthtimeNs, size, mtimeNs } = status
    return (mayGrow ? [ino, birthtimeNs] : [ino, birthtimeNs, size, mtimeNs]).join(' ')
  } catch {
    // Whoever may not look there can't remove anything either, and hears why.
    return null
  }
}

/** Not every name is a text. */
export const bytesOf = (path: string | Buffer) => (typeof path === 'string' ? Buffer.from(path) : path)

/** The paths of all that lies in a folder. */
export function entriesIn(folder: string | Buffer): Buffer[] {
  const start = Buffer.concat([bytesOf(folder), Buffer.from('/')])
  return readdirSync(folder, 'buffer').map((name) => Buffer.concat([start, name]))
}

function entriesOrNone(path: Buffer): Buffer[] {
  try {
    return entriesIn(path)
  } catch {
    return []
  }
}
