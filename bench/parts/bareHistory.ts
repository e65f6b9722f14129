import { open } from 'node:fs/promises'

const CHUNK_BYTES = 1024 * 1024
const LINE_FEED = 0x0a

/** Scans a transcript for its lines, parses those that belong to the conversation, and counts them. */
export async function parseLines(path: string): Promise<number> {
  const file = await open(path, 'r')
  let chunk = Buffer.allocUnsafe(CHUNK_BYTES)
  let filled = 0
  let entries = 0
  for (;;) {
    const { bytesRead } = await file.read(chunk, filled, chunk.length - filled)
    if (bytesRead === 0) break
    filled += bytesRead
    let from = 0
    for (let to = chunk.indexOf(LINE_FEED); to !== -1 && to < filled; to = chunk.indexOf(LINE_FEED, from)) {
      const line = chunk.toString('utf8', from, to)
      // What was sent to the model stands there once more, and is no part of any history.
      if (!line.startsWith('{"type":"api-request') && JSON.parse(line)) entries++
      from = to + 1
    }
    chunk.copyWithin(0, from, filled)
    filled -= from
    if (filled === chunk.length) chunk = Buffer.concat([chunk], 2 * chunk.length)
  }
  await file.close()
  return entries
}
