import { readFile, stat } from 'node:fs/promises'
import { type ExtractLimits, extractZipTo } from '../zip/extractZipTo.ts'
import { ZipError } from '../zip/zipError.ts'
import { extractTarTo } from './extractTarTo.ts'

/** A ZIP archive is read as a whole. */
const LARGEST_ZIP_BYTES = 512 * 1024 * 1024

/**
 * Unpacks an archive that nobody vouches for, `.zip`, `.tgz` or `.tar.gz` by its name, into a new or empty folder.
 * Links and names that lead elsewhere are refused. Extract into a staging folder and move that into place: a
 * refusal can leave something behind.
 */
export async function extractArchiveTo(
  archivePath: string,
  targetDir: string,
  limits: ExtractLimits = {},
): Promise<{ files: number; bytes: number }> {
  const kind = /\.[^./\\]*$/.exec(archivePath)?.[0].toLowerCase() ?? ''
  if (kind === '.tgz' || kind === '.gz') return extractTarTo(archivePath, targetDir, limits)
  if (kind !== '.zip') throw new ZipError(`Unsupported archive format: ${kind}`, 'UNSUPPORTED_ARCHIVE')
  const { size } = await stat(archivePath)
  if (size > LARGEST_ZIP_BYTES) throw new ZipError(`归档过大(${size} 字节)`, 'BUNDLE_TOO_LARGE')
  return extractZipTo(await readFile(archivePath), targetDir, limits)
}
