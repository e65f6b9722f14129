/*
 * Unpacks a gzipped tar in two passes over the same file. The first reads the headers, throws the
 * contents away and applies the rules and limits; only if it passes does the second let `tar`
 * write. The returned counts come from the first pass, so the archive has to stay unchanged in
 * between. Failures of either pass go through `badArchive`, which decides what the caller sees.
 */
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import type { ReadEntry } from 'tar'
import { codeOf, messageOf } from '../errors.ts'
import type { ExtractLimits } from '../zip/extractZipTo.ts'
import { safeEntryPath } from '../zip/safeEntryPath.ts'
import { ZipError } from '../zip/zipError.ts'

/**
 * A list of what is allowed: links, devices, pipes and types not known here are refused by falling
 * outside both lists.
 */
const FILES: readonly string[] = ['File', 'OldFile', 'ContiguousFile']
const FOLDERS: readonly string[] = ['Directory', 'GNUDumpDir']

/** Looks through a compressed tar archive first, so that one that is refused writes nothing. */
export async function extractTarTo(
  archivePath: string,
  targetDir: string,
  { maxTotalBytes = 512 * 1024 * 1024, maxEntries = 5000 }: ExtractLimits = {},
): Promise<{ files: number; bytes: number }> {
  const found = { entries: 0, files: 0, bytes: 0 }
  await inspect(archivePath, (entry) => {
    if (!FILES.includes(entry.type) && !FOLDERS.includes(entry.type)) {
      throw new ZipError(`bundle 含链接或特殊条目:${entry.path}`, 'ZIP_SLIP_DETECTED')
    }
    const path = withoutDot(entry.path)
    // An empty name is the packed folder itself, which is the target and has no path to check.
    if (path !== '') safeEntryPath(path)
    // Folders count towards `maxEntries`, though not as files. Sizes come from the header, so an
    // oversized entry is refused before its content is read. Exactly reaching a limit is allowed.
    found.entries++
    if (FILES.includes(entry.type)) {
      found.files++
      found.bytes += entry.size
    }
    if (found.entries > maxEntries) throw tooLarge(`条目数超限(> ${maxEntries})`)
    if (found.bytes > maxTotalBytes) throw tooLarge(`解压后体积超限(> ${maxTotalBytes})`)
  })

  const { extract } = await import('tar')
  await extract({
    file: archivePath,
    cwd: targetDir,
    strict: true,
    preserveOwner: false,
    noMtime: true,
    // Used for its side effect: it sees an entry before it is written and replaces the mode. 4711
    // becomes 755 and 640 becomes 644, so special bits are lost.
    filter(_path, entry) {
      const isProgram = !!((entry as ReadEntry).mode! & 0o111)
      // A folder that nobody may enter could never be removed again.
      ;(entry as ReadEntry).mode = isProgram || FOLDERS.includes((entry as ReadEntry).type) ? 0o755 : 0o644
      return true
    },
  }).catch((error) => {
    throw badArchive(error)
  })
  return { files: found.files, bytes: found.bytes }
}

/** Stops at the first entry that is refused: what follows may unpack to any size. */
async function inspect(archivePath: string, check: (entry: ReadEntry) => void): Promise<void> {
  const { Parser } = await import('tar')
  // Holds the first failure until the loop below can throw it from within the pipeline.
  let failure: unknown
  const parser = new Parser({
    strict: true,
    onReadEntry(entry) {
      try {
        if (!failure) check(entry)
      } catch (error) {
        failure = error
      }
      // Discards the content. An entry that nobody reads would hold up the parser, and its end
      // would never come.
      entry.resume()
    },
  })
  parser.on('error', (error) => {
    failure ??= error
  })
  // Listened for before the first write, so that the event can't be missed.
  const ended = new Promise((resolve) => parser.once('end', resolve))
  try {
    await pipeline(createReadStream(archivePath), createGunzip(), async (chunks: AsyncIterable<Buffer>) => {
      for await (const chunk of chunks) {
        parser.write(chunk)
        // Throwing here makes the pipeline destroy the file stream and the decompression with it.
        if (failure) throw failure
      }
      parser.end()
      if (!failure) await ended
      if (failure) throw failure
    })
  } catch (error) {
    throw badArchive(error)
  }
}

/** Whoever packs the folder "." gets such names. */
const withoutDot = (path: string) => path.replace(/^(\.\/)+|^\.$/, '')

const tooLarge = (words: string) => new ZipError(words, 'BUNDLE_TOO_LARGE')

function badArchive(error: unknown): unknown {
  // System errors such as ENOSPC say nothing about the archive and pass unchanged. A zlib code
  // such as Z_DATA_ERROR doesn't fit the pattern and becomes BAD_BUNDLE.
  const isOurs = error instanceof ZipError || /^E[A-Z]+$/.test(codeOf(error) ?? '')
  return isOurs ? error : new ZipError(`不是有效的 tar.gz(${messageOf(error)})`, 'BAD_BUNDLE', error)
}
