import { once } from 'node:events'
import { Readable } from 'node:stream'
import { Worker } from 'node:worker_threads'
import type { Environment } from '../../base/environment.ts'

/**
 * A ZIP archive of everything in a folder, made while it is read. Links stay links, so that nothing from
 * outside gets in. What can't be read breaks the archive off: nothing is left out silently but what the system keeps for
 * itself.
 */
export function createFolderArchive(
  { closing }: Pick<Environment, 'closing'>,
  folder: string,
  way: string,
): Readable {
  // To compress tens of thousands of files would keep everybody else waiting.
  const worker = new Worker(new URL('folderArchiveWorker.ts', import.meta.url), {
    workerData: { folder, way },
    stdout: true,
  })
  const forget = closing.add('the archive of a folder', () => worker.terminate().then(() => {}))
  const ended = once(worker, 'exit')
  // Somebody asks for it at the end of the data, or not at all.
  ended.catch(() => {})

  async function* bytes() {
    yield* worker.stdout
    // It fails with what the worker has thrown; one that the end of the server has cut off only says so here.
    const [code] = await ended
    if (code !== 0) throw new Error('The archive was not finished')
  }
  const archive = Readable.from(bytes(), { objectMode: false })
  archive.once('close', () => {
    forget()
    void worker.terminate()
  })
  return archive
}
