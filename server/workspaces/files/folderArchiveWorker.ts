/*
 * Packs a folder into a ZIP archive inside a worker thread and sends it to the worker's stdout
 * while it grows. The tree is walked depth first: each item goes out as header and data and is
 * noted in `entries`, from which the directory at the end is written. Everything passes through
 * `write`, which gathers small parts and keeps `position`, the source of the offsets. The steps
 * have to be awaited one after another: two items written at the same time would mix their bytes
 * and spoil the offsets.
 */
import { isAscii, isUtf8 } from 'node:buffer'
import { once } from 'node:events'
import { createReadStream, lstatSync, readdirSync, readFileSync, readlinkSync, type Stats } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { workerData } from 'node:worker_threads'
import { crc32, createDeflateRaw, deflateRawSync } from 'node:zlib'
import { codeOf } from '../../base/errors.ts'
import { opennessOf } from '../../base/files/systemPaths.ts'

/** Larger files are compressed piece by piece. */
const READ_AT_ONCE_BYTES = 8 * 1024 * 1024
const READ_BYTES = 512 * 1024
/** What is handed over together: each time the server has to take it. */
const HANDED_OVER_BYTES = 64 * 1024

const HIGHEST = { level: 9 }
const STORED = 0
const DEFLATED = 8
const NAME_IS_UTF8 = 0x800
const SIZES_FOLLOW = 0x8
const MADE_ON_UNIX = 0x033f
const FOLDER_ATTRIBUTE = 0x10
/** From here on a value stands in a longer field of its own. */
const LONG = 0xffffffff
const MANY = 0xffff
const PLAIN_VERSION = 20
const LONG_VERSION = 45

interface Entry {
  name: Buffer
  status: Stats
  offset: number
  method: number
  crc: number
  packed: number
  size: number
  sizesFollow: boolean
}

const entries: Entry[] = []
let position = 0
let waiting: Buffer[] = []
let waitingBytes = 0

const { folder, way } = workerData as { folder: string; way: string }
await addContents(Buffer.from(folder), Buffer.alloc(0))
await writeDirectory()
await handOver()

async function write(...parts: Buffer[]): Promise<void> {
  for (const part of parts) {
    waiting.push(part)
    waitingBytes += part.length
    position += part.length
  }
  if (waitingBytes >= HANDED_OVER_BYTES) await handOver()
}

/** Goes on when the client has taken it. */
async function handOver(): Promise<void> {
  const bytes = Buffer.concat(waiting)
  waiting = []
  waitingBytes = 0
  if (bytes.length > 0 && !process.stdout.write(bytes)) await once(process.stdout, 'drain')
}

/** Paths are bytes: not every name is a text. */
async function addContents(folder: Buffer, prefix: Buffer): Promise<void> {
  for (const name of readdirSync(folder, { encoding: 'buffer' })) {
    // A folder that goes after its own entry was written, but before it is listed, stays in as an
    // empty one. The listing of the topmost folder lies outside this `try`, so if that is missing,
    // the worker fails.
    try {
      await addItem(Buffer.concat([folder, Buffer.from('/'), name]), Buffer.concat([prefix, name]))
    } catch (error) {
      // The workspace may be at work: what has gone since the folder was listed is no part of it any more.
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
}

async function addItem(path: Buffer, name: Buffer): Promise<void> {
  if (opennessOf(`${way}/${name}`) === 'closed') return
  // Without following links, so that none is taken for the folder or file it leads to. What is
  // none of the three kinds below, such as a socket, gets no entry.
  const status = lstatSync(path)
  if (status.isDirectory()) {
    const folderName = Buffer.concat([name, Buffer.from('/')])
    await addBytes(folderName, status, Buffer.alloc(0))
    await addContents(path, folderName)
  } else if (status.isSymbolicLink()) {
    await addBytes(name, status, readlinkSync(path, { encoding: 'buffer' }))
  } else if (status.isFile()) {
    if (status.size <= READ_AT_ONCE_BYTES) await addBytes(name, status, readFileSync(path))
    else await addStream(name, status, path)
  }
}

async function addBytes(name: Buffer, status: Stats, bytes: Buffer): Promise<void> {
  const deflated = deflateRawSync(bytes, HIGHEST)
  // Empty content deflates to more than nothing, so folders and empty files are stored with a size
  // of 0.
  const isSmaller = deflated.length < bytes.length
  const packed = isSmaller ? deflated : bytes
  const entry: Entry = {
    name,
    status,
    offset: position,
    method: isSmaller ? DEFLATED : STORED,
    crc: crc32(bytes),
    packed: packed.length,
    size: bytes.length,
    sizesFollow: false,
  }
  await write(localHeader(entry), packed)
  entries.push(entry)
}

async function addStream(name: Buffer, status: Stats, path: Buffer): Promise<void> {
  const entry: Entry = {
    name,
    status,
    offset: position,
    method: DEFLATED,
    crc: 0,
    packed: 0,
    size: 0,
    sizesFollow: true,
  }
  await write(localHeader(entry))
  // Each stage waits for the next, so a slow client also halts the reading, and the file is never
  // in memory as a whole. Checksum and sizes are summed up on the way.
  await pipeline(
    createReadStream(path, { highWaterMark: READ_BYTES }),
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        entry.crc = crc32(chunk, entry.crc)
        entry.size += chunk.length
        yield chunk
      }
    },
    createDeflateRaw({ ...HIGHEST, chunkSize: HANDED_OVER_BYTES }),
    async (chunks: AsyncIterable<Buffer>) => {
      for await (const chunk of chunks) {
        entry.packed += chunk.length
        await write(chunk)
      }
    },
  )
  // The width has to be the one the header announced, so the choice rests on the same status and
  // not on the sizes counted since.
  const sizes = mayBeLong(entry) ? longs(entry.packed, entry.size) : words(entry.packed, entry.size)
  await write(words(0x08074b50, entry.crc), sizes)
  entries.push(entry)
}

/** Has to be known before the first byte is read; the file may grow a little until the last. */
function mayBeLong({ sizesFollow, status }: Entry): boolean {
  // A file of 3,900,000,000 bytes lies above 0.9 * LONG, about 3,865,470,565, and gets long fields
  // though short ones would still do. That leaves some 429 million bytes to grow.
  return sizesFollow && status.size > LONG * 0.9
}

function localHeader(entry: Entry): Buffer {
  const { name, packed, size, sizesFollow } = entry
  const isLong = mayBeLong(entry)
  const unknown = isLong ? LONG : 0
  const extra = isLong ? Buffer.concat([shorts(1, 16), longs(0, 0)]) : Buffer.alloc(0)
  return Buffer.concat([
    words(0x04034b50),
    shorts(isLong ? LONG_VERSION : PLAIN_VERSION),
    shared(entry),
    sizesFollow ? words(unknown, unknown) : words(packed, size),
    shorts(name.length, extra.length),
    name,
    extra,
  ])
}

/** What an entry's own header and the directory both say of it. */
function shared({ name, status: { mtime }, method, crc, sizesFollow }: Entry): Buffer {
  const flags = (sizesFollow ? SIZES_FOLLOW : 0) | (isUtf8(name) && !isAscii(name) ? NAME_IS_UTF8 : 0)
  // Seven bits hold the year, hence the limits: 2107 - 1980 = 127. In the time, seconds are halved
  // to fit five bits, so 13:45:30 becomes (13 << 11) | (45 << 5) | 15 = 28079, and an odd second
  // is lost.
  const year = Math.min(Math.max(mtime.getFullYear(), 1980), 2107) - 1980
  const time = (mtime.getHours() << 11) | (mtime.getMinutes() << 5) | (mtime.getSeconds() >> 1)
  const date = (year << 9) | ((mtime.getMonth() + 1) << 5) | mtime.getDate()
  return Buffer.concat([shorts(flags, method, time, date), words(crc)])
}

async function writeDirectory(): Promise<void> {
  const start = position
  for (const entry of entries) {
    const { name, status, packed, size, offset } = entry
    // Only what overflows goes into the extra field, in this order. A size of 5,000,000,000 with a
    // small packed size and offset takes 4 + 8 = 12 extra bytes, while `words` writes LONG into
    // the short field.
    const long = [size, packed, offset].filter((value) => value >= LONG)
    const extra =
      long.length > 0 ? Buffer.concat([shorts(1, 8 * long.length), longs(...long)]) : Buffer.alloc(0)
    // The mode is multiplied, not shifted: for a plain file with mode 0o100644 the result is
    // 2,175,008,768, which `<<` would turn into a negative number that can't be written as an
    // unsigned one.
    await write(
      words(0x02014b50),
      shorts(MADE_ON_UNIX, long.length > 0 ? LONG_VERSION : PLAIN_VERSION),
      shared(entry),
      words(packed, size),
      shorts(name.length, extra.length, 0, 0, 0),
      words(status.mode * 0x10000 + (status.isDirectory() ? FOLDER_ATTRIBUTE : 0), offset),
      name,
      extra,
    )
  }
  const end = position
  const size = end - start
  const count = entries.length
  // The limits themselves count as too large, since they mark a longer field: 65,535 entries
  // already need the longer records. These begin at `end`, which is why it is taken before they
  // are written.
  if (count >= MANY || end >= LONG) {
    await write(words(0x06064b50), longs(44), shorts(MADE_ON_UNIX, LONG_VERSION), words(0, 0))
    await write(longs(count, count, size, start), words(0x07064b50, 0), longs(end), words(1))
  }
  await write(words(0x06054b50), shorts(0, 0, count, count), words(size, start), shorts(0))
}

/** Numbers of two bytes each; one that is too large stands for the longer field that has it. */
function shorts(...values: number[]): Buffer {
  const buffer = Buffer.alloc(2 * values.length)
  for (const [at, value] of values.entries()) buffer.writeUInt16LE(Math.min(value, MANY), 2 * at)
  return buffer
}

/** The same with four bytes. */
function words(...values: number[]): Buffer {
  const buffer = Buffer.alloc(4 * values.length)
  for (const [at, value] of values.entries()) buffer.writeUInt32LE(Math.min(value, LONG), 4 * at)
  return buffer
}

function longs(...values: number[]): Buffer {
  const buffer = Buffer.alloc(8 * values.length)
  for (const [at, value] of values.entries()) buffer.writeBigUInt64LE(BigInt(value), 8 * at)
  return buffer
}
