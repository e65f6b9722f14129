import { open } from 'node:fs/promises'

const LINE_FEED = 0x0a
const CHUNK_BYTES = 256 * 1024
const LONGEST_LINE = 1024 * 1024

/**
 * Reads a file in pieces that end with a line, without decoding anything. Answers false, and stops, at a line
 * that is too long for that. A piece is only valid until the call returns.
 */
export async function readWholeLines(file: string, take: (bytes: Buffer) => void): Promise<boolean> {
  const handle = await open(file, 'r')
  try {
    let chunk = Buffer.allocUnsafe(CHUNK_BYTES)
    let filled = 0
    for (;;) {
      if (filled === chunk.length) {
        if (filled >= LONGEST_LINE) return false
        chunk = Buffer.concat([chunk], 2 * chunk.length)
      }
      const { bytesRead } = await handle.read(chunk, filled, chunk.length - filled)
      filled += bytesRead
      const end = bytesRead === 0 ? filled : chunk.lastIndexOf(LINE_FEED, filled - 1) + 1
      if (end > 0) take(chunk.subarray(0, end))
      if (bytesRead === 0) return true
      chunk.copyWithin(0, end, filled)
      filled -= end
    }
  } finally {
    await handle.close()
  }
}
