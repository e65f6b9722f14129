import { closeSync, openSync, read } from 'node:fs'
import { promisify } from 'node:util'

const LINE_FEED = 0x0a
const LONGEST_LINE = 1024 * 1024

const readInto = promisify(read)

/**
 * Reads the first so many bytes of a file in pieces that end with a line, without decoding anything. Answers
 * false, and stops, at a line that is too long for that. A piece is only valid until the call returns.
 */
export async function readWholeLines(
  file: string,
  size: number,
  take: (bytes: Buffer) => void,
): Promise<boolean> {
  // Whoever knows the size has just asked about the file: only its bytes may still have to come from the disk.
  const descriptor = openSync(file, 'r')
  try {
    const chunk = Buffer.allocUnsafe(Math.min(size, LONGEST_LINE))
    let filled = 0
    for (let left = size; left > 0; ) {
      if (filled === chunk.length) return false
      const wanted = Math.min(left, chunk.length - filled)
      const { bytesRead } = await readInto(descriptor, chunk, filled, wanted, null)
      filled += bytesRead
      // Nothing comes when the file was cut short meanwhile.
      left = bytesRead === 0 ? 0 : left - bytesRead
      const end = left === 0 ? filled : chunk.lastIndexOf(LINE_FEED, filled - 1) + 1
      if (end > 0) take(chunk.subarray(0, end))
      chunk.copyWithin(0, end, filled)
      filled -= end
    }
    return true
  } finally {
    closeSync(descriptor)
  }
}
