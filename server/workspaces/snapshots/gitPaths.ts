import { isUtf8 } from 'node:buffer'
import { join } from 'node:path'
import { dirname } from 'node:path/posix'

/**
 * Paths as git lists them, with a zero byte after each. Most names are UTF-8, but archives from elsewhere
 * leave others behind, and those files want to come back too: each foreign byte becomes a character that no
 * text can have, and that byte again on its way to git or to the disk.
 */
export function decodeList(output: Buffer): string[] {
  const parts = output.toString().split('\0')
  if (!isUtf8(output)) {
    let start = 0
    for (const index of parts.keys()) {
      const end = output.indexOf(0, start)
      parts[index] = decode(output.subarray(start, end === -1 ? output.length : end))
      start = end + 1
    }
  }
  return parts.filter(Boolean)
}

export function encodeList(paths: readonly string[]): Buffer {
  return Buffer.concat(paths.flatMap((path) => [encode(path), ZERO]))
}

/** Where such a path lies below a folder, for the functions of `node:fs`. */
export function onDisk(folder: string, path: string): string | Buffer {
  return path.isWellFormed() ? join(folder, path) : Buffer.concat([Buffer.from(`${folder}/`), encode(path)])
}

/** Every folder that leads to one of the paths, without the workspace itself. */
export function foldersOf(paths: readonly string[]): Set<string> {
  const folders = new Set<string>()
  for (const path of paths) {
    let folder = dirname(path)
    while (folder !== '.' && !folders.has(folder)) {
      folders.add(folder)
      folder = dirname(folder)
    }
  }
  return folders
}

const ZERO = Buffer.of(0)
const FOREIGN_BYTE = 0xdc00

function decode(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  let text = ''
  for (let at = 0; at < bytes.length; ) {
    const size = [1, 2, 3, 4].find((length) => isUtf8(bytes.subarray(at, at + length)))
    text += size ? bytes.toString('utf8', at, at + size) : String.fromCharCode(FOREIGN_BYTE + bytes[at]!)
    at += size ?? 1
  }
  return text
}

function encode(path: string): Buffer {
  if (path.isWellFormed()) return Buffer.from(path)
  return Buffer.concat(
    Array.from(path, (character) =>
      character.isWellFormed() ? Buffer.from(character) : Buffer.of(character.charCodeAt(0) - FOREIGN_BYTE),
    ),
  )
}
