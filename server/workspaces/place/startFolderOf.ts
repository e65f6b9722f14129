import { open } from 'node:fs/promises'
import { resolve } from 'node:path'

/** How much of a transcript is read to learn where its session was started. */
const HEAD_BYTES = 64 * 1024

/** The folder in which the agent worked; null for a transcript that has hardly begun. */
export async function startFolderOf(transcript: string): Promise<string | null> {
  const file = await open(transcript)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    const found = /"cwd":("(?:[^"\\]|\\.)*")/.exec(buffer.toString('utf8', 0, bytesRead))
    return found ? resolve(JSON.parse(found[1]!)) : null
  } finally {
    await file.close()
  }
}
