import { randomBytes } from 'node:crypto'
import { chmod, mkdir, open, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

interface WriteOptions {
  /** Exactly these permissions, whatever the process's mask says. */
  mode?: number
  encoding?: BufferEncoding
}

/**
 * Replaces a file as a whole: a reader sees the old contents or the new ones, and a process killed in
 * between leaves the old file standing.
 */
export async function writeFileAtomic(
  path: string,
  contents: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const target = resolve(path)
  const folder = dirname(target)
  const mode = options.mode ?? 0o664
  const temporary = temporaryPathFor(target)
  await mkdir(folder, { recursive: true })
  const file = await open(temporary, 'wx', mode)
  try {
    try {
      await file.writeFile(contents, { encoding: options.encoding ?? 'utf8' })
      await file.sync()
    } finally {
      await file.close()
    }
    await chmod(temporary, mode).catch(() => {})
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await flushFolder(folder)
}

/** Hidden, and of nobody else. A name that fills what file systems allow, 255 bytes, leaves no room for more. */
export function temporaryPathFor(path: string): string {
  const name = basename(path)
  const start = Buffer.byteLength(name) > 200 ? name.slice(0, 60) : name
  return join(dirname(path), `.${start}.tmp-${process.pid}-${randomBytes(6).toString('hex')}`)
}

/** The JSON text of the value, indented, with a line feed at its end. */
export async function writeJsonFileAtomic(
  path: string,
  value: unknown,
  options: WriteOptions & { indent?: number } = {},
): Promise<void> {
  await writeFileAtomic(path, `${JSON.stringify(value, null, options.indent ?? 2)}\n`, options)
}

/** Lets the rename survive a power loss; some network file systems refuse, which harms nothing. */
export async function flushFolder(folder: string): Promise<void> {
  try {
    const handle = await open(folder, 'r')
    try {
      await handle.sync()
    } finally {
      await handle.close()
    }
  } catch {}
}
