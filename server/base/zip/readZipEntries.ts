import { isUtf8 } from 'node:buffer'
import { ZipError } from './zipError.ts'

const END_RECORD = { signature: 0x06054b50, bytes: 22 }
const DIRECTORY_HEADER = { signature: 0x02014b50, bytes: 46 }
const LONGEST_COMMENT = 0xffff
/** Stands where the real value is kept in the records of a Zip64 archive. */
const SEE_ZIP64 = 0xffffffff

const FILE_TYPE_BITS = 0xf000
const SYMBOLIC_LINK = 0xa000

export interface ZipEntry {
  /** As the archive has it; only `safeEntryPath` makes a path of it. */
  name: string
  method: number
  compressedSize: number
  size: number
  crc: number
  localOffset: number
  isDirectory: boolean
  isSymlink: boolean
  unixMode: number
}

/**
 * What an archive in memory says that it holds. The sizes come from the central directory, because a
 * streaming archiver leaves them out of the entries' own headers.
 */
export function readZipEntries(bytes: Uint8Array): ZipEntry[] {
  if (!(bytes instanceof Uint8Array) || bytes.length < END_RECORD.bytes) {
    throw new ZipError('不是有效的 zip(长度不足)')
  }
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const end = findEndRecord(archive)
  const count = archive.readUInt16LE(end + 10)
  const directorySize = archive.readUInt32LE(end + 12)
  const directoryOffset = archive.readUInt32LE(end + 16)
  if (count === 0xffff || directoryOffset === SEE_ZIP64 || directorySize === SEE_ZIP64) {
    throw new ZipError('不支持 Zip64 归档')
  }
  if (directoryOffset + directorySize > archive.length) {
    throw new ZipError('中央目录越界(包已损坏或被截断)')
  }

  const entries: ZipEntry[] = []
  let at = directoryOffset
  for (let index = 0; index < count; index++) {
    const { entry, next } = readHeader(archive, at)
    entries.push(entry)
    at = next
  }
  return entries
}

/** Searched from the back: a comment of any length may follow the record. */
function findEndRecord(archive: Buffer): number {
  const last = archive.length - END_RECORD.bytes
  for (let at = last; at >= Math.max(0, last - LONGEST_COMMENT); at--) {
    if (archive.readUInt32LE(at) === END_RECORD.signature) return at
  }
  throw new ZipError('不是有效的 zip(未找到中央目录结尾记录)')
}

function readHeader(archive: Buffer, at: number): { entry: ZipEntry; next: number } {
  if (
    at + DIRECTORY_HEADER.bytes > archive.length ||
    archive.readUInt32LE(at) !== DIRECTORY_HEADER.signature
  ) {
    throw new ZipError('中央目录记录损坏')
  }
  if (archive.readUInt16LE(at + 8) & 1) throw new ZipError('不支持加密的 zip 条目')
  const compressedSize = archive.readUInt32LE(at + 20)
  const size = archive.readUInt32LE(at + 24)
  const localOffset = archive.readUInt32LE(at + 42)
  if ([compressedSize, size, localOffset].includes(SEE_ZIP64)) throw new ZipError('不支持 Zip64 归档')

  const nameEnd = at + DIRECTORY_HEADER.bytes + archive.readUInt16LE(at + 28)
  const name = decodeName(archive.subarray(at + DIRECTORY_HEADER.bytes, nameEnd))
  const unixMode = archive.readUInt16LE(at + 40)
  const entry = {
    name,
    method: archive.readUInt16LE(at + 10),
    compressedSize,
    size,
    crc: archive.readUInt32LE(at + 16),
    localOffset,
    isDirectory: /[/\\]$/.test(name),
    isSymlink: (unixMode & FILE_TYPE_BITS) === SYMBOLIC_LINK,
    unixMode,
  }
  return { entry, next: nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32) }
}

/** Archives from Chinese Windows have their names in its own letters, and say nothing of it. */
function decodeName(bytes: Buffer): string {
  return isUtf8(bytes) ? bytes.toString() : new TextDecoder('gb18030').decode(bytes)
}
