import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codeOf } from '../errors.ts'
import { isPathInside } from '../files/pathInside.ts'
import { readEntryData } from './readEntryData.ts'
import { readZipEntries, type ZipEntry } from './readZipEntries.ts'
import { safeEntryPath } from './safeEntryPath.ts'
import { ZipError } from './zipError.ts'

const ANY_EXECUTE_BIT = 0o111

export interface ExtractLimits {
  /** Of the unpacked files: a small archive can hold a very large one. */
  maxTotalBytes?: number
  maxEntries?: number
}

/**
 * Unpacks an archive that nobody vouches for into a new or empty folder. It stops at the first entry that is
 * not in order and leaves what it has written, so extract into a staging folder and move that into place.
 */
export async function extractZipTo(
  bytes: Uint8Array,
  targetDir: string,
  { maxTotalBytes = 512 * 1024 * 1024, maxEntries = 5000 }: ExtractLimits = {},
): Promise<{ files: number; bytes: number }> {
  const entries = readZipEntries(bytes)
  checkLimits(entries, maxTotalBytes, maxEntries)

  const written = { files: 0, bytes: 0 }
  for (const entry of entries) {
    const path = destinationOf(entry, targetDir)
    if (entry.isDirectory) {
      await mkdir(path, { recursive: true })
      continue
    }
    const data = await readEntryData(bytes, entry)
    await mkdir(dirname(path), { recursive: true })
    // The second of two would be all that is left, also where the disk takes capital letters for small ones.
    await writeFile(path, data, { flag: 'wx' }).catch((error) => {
      throw codeOf(error) === 'EEXIST' ? new ZipError(`条目重名:${entry.name}`) : error
    })
    // Some file systems know no such permissions.
    if (entry.unixMode & ANY_EXECUTE_BIT) await chmod(path, 0o755).catch(() => {})
    written.files++
    written.bytes += data.length
  }
  return written
}

function checkLimits(entries: readonly ZipEntry[], maxTotalBytes: number, maxEntries: number): void {
  if (entries.length > maxEntries) {
    throw new ZipError(`条目数超限(${entries.length} > ${maxEntries})`, 'BUNDLE_TOO_LARGE')
  }
  let total = 0
  for (const entry of entries) if (!entry.isDirectory) total += entry.size
  if (total > maxTotalBytes) {
    throw new ZipError(`解压后体积超限(${total} > ${maxTotalBytes})`, 'BUNDLE_TOO_LARGE')
  }
}

function destinationOf(entry: ZipEntry, targetDir: string): string {
  // A link could lead the next entries out of the folder.
  if (entry.isSymlink) throw new ZipError(`bundle 含符号链接条目:${entry.name}`, 'ZIP_SLIP_DETECTED')
  const path = join(targetDir, safeEntryPath(entry.name))
  if (!isPathInside(targetDir, path)) {
    throw new ZipError(`条目逃出目标目录:${entry.name}`, 'ZIP_SLIP_DETECTED')
  }
  return path
}
