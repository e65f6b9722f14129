import { once } from 'node:events'
import { PassThrough, Readable } from 'node:stream'
import { endProcess } from '../../base/processes/processes.ts'
import { invalidObject, readFailed } from './errors.ts'
import { isNote } from './largeFiles.ts'
import type { SnapshotRepository } from './repository.ts'

const fullObjectId = /^[0-9a-f]{40,64}$/i
const ERROR_TEXT_KEPT = 8192

/**
 * The bytes of one stored object, at the reader's pace. It ends well only when git did: the end of the data
 * alone could be the end of a damaged object.
 */
export function openSnapshotBlobStream(repository: SnapshotRepository, objectId: string): Readable {
  if (!fullObjectId.test(objectId)) throw invalidObject()
  const { repoDir, large } = repository
  if (isNote(repoDir, objectId)) return Readable.from(large.read(objectId), { objectMode: false })
  const child = repository.start(['cat-file', 'blob', objectId])
  let errorText = ''
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    errorText = (errorText + text).slice(-ERROR_TEXT_KEPT)
  })
  const completion = once(child, 'close').then(
    ([code]) => {
      if (code !== 0) throw readFailed(errorText.trim() || `git cat-file exited ${code}`)
    },
    (error) => {
      throw readFailed('git cat-file could not be started', error)
    },
  )
  // Somebody asks for it at the end of the data, or not at all.
  completion.catch(() => {})

  // Read from the start: what a process that has ended left unread would be thrown away.
  const buffered = child.stdout!.pipe(new PassThrough())
  async function* bytes() {
    yield* buffered
    await completion
  }
  const stream = Readable.from(bytes(), { objectMode: false })
  stream.once('close', () => void endProcess(child))
  return stream
}
