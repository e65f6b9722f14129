import { closeSync, fstatSync, openSync, readdirSync, readSync } from 'node:fs'
import { join } from 'node:path'

/** Large files as the pieces that they consist of. Files that are alike in part share pieces. */
export type Piece = [sha256: string, bytes: number]

/** Where a piece lies. */
export interface PlacedPiece {
  bundle: string
  offset: number
  bytes: number
}

/** The name of a bundle that is whole, and what is added to it until then. */
export const BUNDLE = '.pieces'
export const UNFINISHED = '.part'
const LENGTH_BYTES = 4

/**
 * Pieces lie many in a file, since to wait for the disk is what takes long: first their bytes, then the list of them,
 * then how long that is.
 */
export function endOfBundle(pieces: readonly Piece[]): Buffer {
  const list = Buffer.from(JSON.stringify(pieces))
  const length = Buffer.alloc(LENGTH_BYTES)
  length.writeUInt32LE(list.length)
  return Buffer.concat([list, length])
}

/** Answers every piece of a folder by its hash. Only bundles that are new are looked into: there may be thousands. */
export function createPieceFinder(folder: string): () => ReadonlyMap<string, PlacedPiece> {
  const found = new Map<string, PlacedPiece>()
  const seen = new Set<string>()
  return () => {
    const bundles = listBundles(folder)
    // None is ever removed: this is another repository in the place of the old one.
    if (seen.difference(new Set(bundles)).size > 0) {
      found.clear()
      seen.clear()
    }
    for (const bundle of bundles) {
      const pieces = seen.has(bundle) ? null : readEnd(join(folder, bundle))
      if (!pieces) continue
      seen.add(bundle)
      let offset = 0
      for (const [sha256, bytes] of pieces) {
        found.set(sha256, { bundle, offset, bytes })
        offset += bytes
      }
    }
    return found
  }
}

function listBundles(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith(BUNDLE))
  } catch {
    return []
  }
}

/** What can't be read is as good as not there: then the pieces are written anew. */
function readEnd(path: string): Piece[] | null {
  try {
    return readList(path)
  } catch {
    return null
  }
}

function readList(path: string): Piece[] {
  const descriptor = openSync(path, 'r')
  try {
    const { size } = fstatSync(descriptor)
    const read = (bytes: number, at: number) => {
      const buffer = Buffer.alloc(bytes)
      readSync(descriptor, buffer, 0, bytes, at)
      return buffer
    }
    const listBytes = read(LENGTH_BYTES, size - LENGTH_BYTES).readUInt32LE()
    return JSON.parse(read(listBytes, size - LENGTH_BYTES - listBytes).toString())
  } finally {
    closeSync(descriptor)
  }
}
