/*
 * Packs a playbook folder into one zip named by id and version, and puts a receipt beside it that
 * ties the fingerprint of the source to the checksum of the zip. A call validates the manifest and
 * the release, fingerprints the folder, and then either proves that a zip already there holds the
 * same contents or writes a new one. A new zip grows under a temporary name and gets its real one
 * only after the source has been fingerprinted again. The receipt comes last, so a zip without one
 * is checked by unpacking it.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { link, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { extractArchiveTo } from '../../../base/archives/extractArchiveTo.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { withStaging } from '../../../base/files/replaceFolder.ts'
import { fingerprintManifest, validatePlaybookManifest } from '../manifest/manifest.ts'
import { directoryHash, isOutsideRelease } from './directoryHash.ts'
import { assertPlaybookRelease, type ReleaseReport } from './validateRelease.ts'

export interface PackagedRelease {
  zipPath: string
  sizeBytes: number
  sha256: string
  validation: ReleaseReport
  manifestHash: string
  /** It was packed before. */
  reused: boolean
}

/** One archive for each version, for good: others already know it by its contents. */
export async function packagePlaybookRelease({
  dir,
  outDir,
  poolDirectory,
  strict = true,
}: {
  dir: string
  outDir: string
  poolDirectory?: string | null
  strict?: boolean
}): Promise<PackagedRelease> {
  const way = relative(resolve(dir), resolve(outDir))
  // An empty result means the source itself and "out" a folder inside it: both are refused, while
  // "../out" passes. An absolute result comes from another drive on Windows. A zip inside the
  // source would change the very fingerprint it is checked against.
  if (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)) {
    throw refusal('发布输出目录必须位于蓝图源目录之外')
  }
  const manifest = validatePlaybookManifest(JSON.parse(await readFile(join(dir, 'playbook.json'), 'utf8')))
  const validation = await assertPlaybookRelease({ manifest, dir }, { poolDirectory, strict })
  const contentHash = await directoryHash(dir)
  const name = `${manifest.meta.id}-${manifest.meta.version}.zip`
  // The name must stay a single path segment, or the zip would land outside outDir. The SemVer
  // check doesn't cover this, as it is skipped when strict is false.
  if (basename(name) !== name || name.includes('\\')) throw refusal('Invalid release version')
  await mkdir(outDir, { recursive: true })

  const zipPath = join(outDir, name)
  const receiptPath = `${zipPath}.release.json`
  const answer = async (reused: boolean, sha256: string): Promise<PackagedRelease> => {
    const { size: sizeBytes } = await stat(zipPath)
    return { zipPath, sizeBytes, sha256, validation, manifestHash: fingerprintManifest(manifest), reused }
  }
  // With "wx" the write fails if a receipt is there, so none is overwritten, even when two calls
  // run at once.
  const writeReceipt = (sha256: string) =>
    writeFile(receiptPath, JSON.stringify({ contentHash, sha256, validation }, null, 2), {
      mode: 0o600,
      flag: 'wx',
    })

  // It lies beside the zip because a hard link can't cross file systems; the random part keeps
  // parallel calls apart.
  const staging = `${zipPath}.${randomUUID()}.tmp`
  try {
    if (await pathExists(zipPath)) {
      const sha256 = await sha256Of(zipPath)
      const receipt = await readReceipt(receiptPath)
      if (receipt) {
        // Both have to match: the first fails when the source has changed under the same version,
        // the second when the zip has.
        if (receipt.contentHash !== contentHash || receipt.sha256 !== sha256) throw immutable()
        return await answer(true, sha256)
      }
      // A kill came between the archive and its receipt.
      const packed = await withStaging(zipPath, async (folder) => {
        await extractArchiveTo(zipPath, folder)
        return directoryHash(folder)
      }).catch(() => null)
      // An archive that can't be unpacked gives null, which equals no fingerprint and is refused
      // like a wrong one.
      if (packed !== contentHash) throw immutable()
      await writeReceipt(sha256)
      return await answer(true, sha256)
    }
    await writeArchive(dir, staging)
    // A file edited while it was being packed would leave a zip that doesn't match contentHash.
    if ((await directoryHash(dir)) !== contentHash) throw refusal('发布源在打包期间发生变化，请重新验收')
    // Fails when somebody else was quicker.
    await link(staging, zipPath)
    const sha256 = await sha256Of(zipPath)
    await writeReceipt(sha256)
    return await answer(false, sha256)
  } finally {
    // After the link both names lead to the same data, so this takes away only the temporary one.
    await rm(staging, { force: true })
  }
}

async function writeArchive(dir: string, path: string): Promise<void> {
  const { ZipArchive } = await import('archiver')
  const archive = new ZipArchive({ zlib: { level: 9 } })
  for (const name of await listFiles(dir)) {
    const path = join(dir, name)
    // Scripts are called by their names where it is applied, too.
    const isProgram = ((await stat(path)).mode & 0o111) !== 0
    // Modes are reduced to two: 0o750 has an execute bit, so it becomes 0o755, and 0o600 becomes
    // 0o644.
    archive.file(path, { name, mode: isProgram ? 0o755 : 0o644 })
  }
  // Both have to run together: the archive can only finish while the pipeline is reading from it.
  await Promise.all([pipeline(archive, createWriteStream(path, { flags: 'wx' })), archive.finalize()])
}

/**
 * Leaves out the same names as directoryHash, so that the unpacked zip gets the fingerprint of its
 * source. Empty folders are lost, but they don't count there either.
 */
async function listFiles(folder: string, way = ''): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  const found = await Promise.all(
    entries
      .filter(({ name }) => !isOutsideRelease(name))
      .map((entry) => {
        if (entry.isDirectory()) return listFiles(join(folder, entry.name), `${way}${entry.name}/`)
        return entry.isFile() ? [way + entry.name] : []
      }),
  )
  return found.flat()
}

async function sha256Of(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

async function readReceipt(path: string): Promise<Record<string, unknown> | null> {
  try {
    return recordOf(JSON.parse(await readFile(path, 'utf8')))
  } catch (error) {
    // Only a missing receipt leads to the check by unpacking; one that can't be read or parsed
    // ends the call.
    if (codeOf(error) === 'ENOENT') return null
    throw error
  }
}

const refusal = (message: string) => new AppError('PLAYBOOK_RELEASE_REFUSED', message, { statusCode: 400 })
const immutable = () =>
  new AppError(
    'PLAYBOOK_RELEASE_IMMUTABLE',
    'PLAYBOOK_RELEASE_IMMUTABLE: 同一版本已存在不同或未验证的发布包，请使用新版本号',
    { statusCode: 409 },
  )
