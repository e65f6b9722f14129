import { createHash, type Hash } from 'node:crypto'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError, codeOf } from '../../../base/errors.ts'

const MOST_BYTES = 200 * 1024 * 1024
const MOST_FILES = 10_000

/** The same on every machine, whatever its language: fingerprints are compared between installations. */
const { compare } = new Intl.Collator('en')

/** Marks of the platform belong to a copy, not to what was copied. */
export const isOutsideRelease = (name: string) => name.startsWith('.kavro') || name === '.git'

/** The fingerprint of what a folder holds; null when there is none. */
export async function directoryHash(directory: string): Promise<string | null> {
  try {
    await stat(directory)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  }
  const hash = createHash('sha256')
  await addFolder(hash, directory, '', { bytes: 0, files: 0 })
  return hash.digest('hex')
}

async function addFolder(
  hash: Hash,
  folder: string,
  way: string,
  seen: { bytes: number; files: number },
): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true })
  for (const entry of entries.sort((one, other) => compare(one.name, other.name))) {
    if (isOutsideRelease(entry.name)) continue
    const path = join(folder, entry.name)
    const name = `${way}/${entry.name}`
    if (entry.isSymbolicLink()) throw refusal('技能内容含符号链接，无法建立可信更新指纹')
    if (entry.isDirectory()) await addFolder(hash, path, name, seen)
    if (!entry.isFile()) continue
    seen.bytes += (await stat(path)).size
    seen.files += 1
    if (seen.bytes > MOST_BYTES || seen.files > MOST_FILES) throw refusal('技能指纹检查超过大小限制')
    hash.update(name).update(await readFile(path))
  }
}

const refusal = (message: string) => new AppError('FINGERPRINT_REFUSED', message, { statusCode: 422 })
