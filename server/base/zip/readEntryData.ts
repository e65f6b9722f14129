/*
 * Cuts the packed bytes of one entry out of the archive, unpacks them and returns them only if
 * length and checksum agree with the central directory. Every refusal is a `ZipError` that names
 * the entry.
 */
import { promisify } from 'node:util'
import { crc32, inflateRaw } from 'node:zlib'
import { codeOf, messageOf } from '../errors.ts'
import type { ZipEntry } from './readZipEntries.ts'
import { ZipError } from './zipError.ts'

const LOCAL_HEADER = { signature: 0x04034b50, bytes: 30 }
const STORED = 0
const DEFLATED = 8

const inflate = promisify<Uint8Array, { maxOutputLength: number }, Buffer>(inflateRaw)

/** The contents of one entry, proven to be what the central directory promises. */
export async function readEntryData(bytes: Uint8Array, entry: ZipEntry): Promise<Uint8Array> {
  const data = await unpack(packedData(bytes, entry), entry)
  // The cap on inflating stops only what is too long. Data that is too short, stored data, and a
  // single byte where 0 were declared are caught here.
  if (data.length !== entry.size) throw wrongLength(entry)
  if (crc32(data) !== entry.crc) throw new ZipError(`条目 CRC 校验失败:${entry.name}`)
  return data
}

function packedData(bytes: Uint8Array, { name, localOffset, compressedSize }: ZipEntry): Uint8Array {
  // A view of the same memory, not a copy; the offset matters when `bytes` is itself part of a
  // larger buffer.
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (
    localOffset + LOCAL_HEADER.bytes > archive.length ||
    archive.readUInt32LE(localOffset) !== LOCAL_HEADER.signature
  ) {
    throw new ZipError(`条目本地头损坏:${name}`)
  }
  // The name and extra field are measured by the local header, as their lengths may differ from
  // the directory's. At offset 0, a 5-byte name without extras gives 35.
  const start =
    localOffset +
    LOCAL_HEADER.bytes +
    archive.readUInt16LE(localOffset + 26) +
    archive.readUInt16LE(localOffset + 28)
  if (start + compressedSize > archive.length) throw new ZipError(`条目数据越界:${name}`)
  return archive.subarray(start, start + compressedSize)
}

async function unpack(packed: Uint8Array, entry: ZipEntry): Promise<Uint8Array> {
  // Still a view into the archive, so changing the archive would change this too.
  if (entry.method === STORED) return packed
  if (entry.method !== DEFLATED) throw new ZipError(`不支持的压缩方式 ${entry.method}:${entry.name}`)
  try {
    // Never more than was declared: the limits of the whole archive were checked against that.
    return await inflate(packed, { maxOutputLength: Math.max(1, entry.size) })
  } catch (cause) {
    if (codeOf(cause) === 'ERR_BUFFER_TOO_LARGE') throw wrongLength(entry)
    throw new ZipError(`条目解压失败:${entry.name}(${messageOf(cause)})`, 'BAD_BUNDLE', cause)
  }
}

const wrongLength = (entry: ZipEntry) => new ZipError(`条目长度与中央目录不符:${entry.name}`)
