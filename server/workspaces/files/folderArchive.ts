import { once } from 'node:events'
import { lstat, open, readdir, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { codeOf } from '../../base/errors.ts'

/**
 * A ZIP archive of everything in a folder, made while it is read. Links stay links, so that nothing from
 * outside gets in. What can't be read breaks the archive off: nothing is left out silently.
 */
export async function createFolderArchive(folder: string): Promise<Readable> {
  // Seventy modules that the start would otherwise have to load.
  const { ZipArchive } = await import('archiver')
  const archive = new ZipArchive({ zlib: { level: 9 } })
  const closed = new AbortController()
  archive.once('close', () => closed.abort())

  /** One entry after the other, so that a large folder waits on the disk and not in memory. */
  async function add(append: () => unknown): Promise<void> {
    const added = once(archive, 'entry', { signal: closed.signal })
    append()
    await added
  }

  async function addItem(path: string, way: string): Promise<void> {
    const item = await lstat(path)
    const name = toEntryName(way)
    const data = { name, date: item.mtime, mode: item.mode }
    if (item.isDirectory()) {
      await add(() => archive.append('', { ...data, type: 'directory' }))
      await addContents(path, `${way}/`)
    } else if (item.isSymbolicLink()) {
      const target = await readlink(path)
      await add(() => archive.symlink(name, target, item.mode))
    } else if (item.isFile()) {
      const contents = (await open(path)).createReadStream()
      contents.once('error', (error) => archive.destroy(error))
      await add(() => archive.append(contents, data)).finally(() => contents.destroy())
    }
  }

  async function addContents(path: string, prefix: string): Promise<void> {
    for (const name of await readdir(path)) {
      try {
        await addItem(join(path, name), prefix + name)
      } catch (error) {
        // The workspace may be at work: what has gone since the folder was listed is no part of it any more.
        if (codeOf(error) !== 'ENOENT') throw error
      }
    }
  }

  addContents(folder, '')
    .then(() => archive.finalize())
    .catch((error: Error) => archive.destroy(error))
  return archive
}

/** The writer takes letters before a colon for the name of a drive, and would cut them off. */
function toEntryName(way: string): string {
  return /^\w+:/.test(way) ? `./${way}` : way
}
