import { PassThrough } from 'node:stream'
import { endProcess } from '../../base/processes/processes.ts'
import { invalidObject, readFailed } from './errors.ts'
import { isNote, readNote } from './largeFiles.ts'
import type { SnapshotRepository } from './repository.ts'

const fullObjectId = /^[0-9a-f]{40,64}$/i
const ERROR_TEXT_KEPT = 8192
const LINE_FEED = 10

export interface StoredBlob {
  size: number
  /** Read to its end before the next one comes. */
  bytes: AsyncIterable<Buffer>
}

/**
 * The bytes of many stored objects, in the order of their ids. One git reads them all: to start one for each takes a
 * hundred times as long. What is missing or damaged fails and never counts as empty.
 */
export async function* readSnapshotBlobs(
  repository: SnapshotRepository,
  objectIds: readonly string[],
): AsyncGenerator<StoredBlob> {
  if (!objectIds.every((id) => fullObjectId.test(id))) throw invalidObject()
  if (objectIds.length === 0) return
  const { repoDir } = repository
  const large = new Set(objectIds.filter((id) => isNote(repoDir, id)))
  const input = objectIds.map((id) => (large.has(id) ? '' : `${id}\n`)).join('')
  const child = repository.start(['cat-file', '--batch', '--buffer'], { input })
  let errorText = ''
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    errorText = (errorText + text).slice(-ERROR_TEXT_KEPT)
  })
  // Read from the start: what a process that has ended left unread would be thrown away.
  const chunks: AsyncIterator<Buffer> = child.stdout!.pipe(new PassThrough())[Symbol.asyncIterator]()
  let rest: Buffer = Buffer.alloc(0)
  async function readOn(): Promise<void> {
    const { value, done } = await chunks.next()
    if (done) throw readFailed(errorText.trim() || 'git cat-file ended early')
    rest = rest.length === 0 ? value : Buffer.concat([rest, value])
  }

  try {
    for (const objectId of objectIds) {
      if (large.has(objectId)) {
        const { size } = (await readNote(repoDir, objectId))!
        yield { size, bytes: repository.large.read(objectId) }
        continue
      }
      while (!rest.includes(LINE_FEED)) await readOn()
      const end = rest.indexOf(LINE_FEED)
      const heading = rest.toString('latin1', 0, end)
      rest = rest.subarray(end + 1)
      const size = Number(/^[0-9a-f]+ blob (\d+)$/i.exec(heading)?.[1] ?? Number.NaN)
      if (Number.isNaN(size)) throw readFailed(`${objectId} could not be read: ${heading}`)

      let left = size
      async function* bytes(): AsyncGenerator<Buffer> {
        while (left > 0) {
          if (rest.length === 0) await readOn()
          const piece = rest.subarray(0, left)
          rest = rest.subarray(piece.length)
          left -= piece.length
          yield piece
        }
      }
      yield { size, bytes: bytes() }
      if (left > 0) throw new Error('Each object has to be read to its end')
      if (rest.length === 0) await readOn()
      rest = rest.subarray(1)
    }
  } finally {
    void endProcess(child)
  }
}
