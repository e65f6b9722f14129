import { open } from 'node:fs/promises'
import { codeOf } from '../../../base/errors.ts'

const TAIL_BYTES = 8 * 1024 * 1024

/** The whole lines within the last 8 MiB of a file; none when there is no file. */
export async function readRecentLines(path: string, tailBytes = TAIL_BYTES): Promise<string[]> {
  let file: Awaited<ReturnType<typeof open>>
  try {
    file = await open(path)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
  try {
    const { size } = await file.stat()
    const start = Math.max(0, size - tailBytes)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n')
    // What precedes the first line feed began before the part that was read.
    return (start > 0 ? lines.slice(1) : lines).filter((line) => line !== '')
  } finally {
    await file.close()
  }
}
