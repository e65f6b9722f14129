import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, open, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../../../base/errors.ts'
import { parseRowsJson } from '../../writes/parseRowsJson.ts'

const MAX_FILE_BYTES = 32 * 1024 * 1024

/** A file that a package names, with the fingerprint that its contents must have. */
export interface ListedFile {
  path: string
  sha256: string
}

/** SHA-256 of bytes or of a text, as 64 lower-case hexadecimal digits. */
export function masterDataHash(contents: string | Uint8Array): string {
  return createHash('sha256').update(contents).digest('hex')
}

/** Whatever is wrong with a package of master data, in words for whoever maintains it. */
export function invalidPackage(message: string, cause?: unknown): AppError {
  return new AppError('MASTER_DATA_INVALID', message, { statusCode: 422, cause })
}

/** True for a path that stays below the folder that it is joined to. */
export function isPackagePath(path: string): boolean {
  return !path.includes('\\') && path.split('/').every((part) => !['', '.', '..'].includes(part))
}

/** Paths inside a release are relative to the folder of its manifest, which may be the root. */
export function joinPackagePath(folder: string, path: string): string {
  return folder === '.' ? path : `${folder}/${path}`
}

/** The bytes of a file below the master-data root. Packages come from outside, so no path and no link leads away. */
export async function readPackageFile(masterRoot: string, path: string): Promise<Buffer> {
  if (!isPackagePath(path)) throw invalidPackage('Invalid master-data path')
  let target = await realpath(masterRoot)
  for (const part of path.split('/')) {
    target = join(target, part)
    if ((await lstat(target)).isSymbolicLink()) {
      throw invalidPackage('Master-data symlinks are not allowed')
    }
  }
  const file = await open(target, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    if ((await file.stat()).size > MAX_FILE_BYTES) {
      throw invalidPackage('Master-data metadata/file exceeds size limit')
    }
    return await file.readFile()
  } finally {
    await file.close()
  }
}

/** The same for a file whose fingerprint is known: other contents are refused. */
export async function readListedFile(masterRoot: string, { path, sha256 }: ListedFile): Promise<Buffer> {
  const bytes = await readPackageFile(masterRoot, path)
  if (masterDataHash(bytes) !== sha256) throw invalidPackage(`Master-data hash mismatch: ${path}`)
  return bytes
}

export function parsePackageJson(bytes: Uint8Array, path: string): unknown {
  try {
    return parseRowsJson(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch (cause) {
    throw invalidPackage(`Master-data file is no JSON: ${path}`, cause)
  }
}
