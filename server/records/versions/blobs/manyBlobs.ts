import { open } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import type { Environment } from '../../../base/environment.ts'

/** A file as it was read, with what tells whether it has changed before or since. */
export interface ReadFile {
  hash: string
  size: number
  ino: number
  mtimeMs: number
}

export interface WriteOrder {
  incoming: string
  folder: string
  paths: readonly string[]
}

export interface Written {
  /** Null for a file that couldn't be read, or changed meanwhile. */
  files: (ReadFile | null)[]
  temporary: string[]
}

const FLUSHED_AT_ONCE = 4

/**
 * Puts many small files into the blob store. They are read and written in a thread of their own and flushed together:
 * one after the other, the disk would be waited for at each of them. Nothing stands under its hash before its
 * contents are safe.
 */
export async function putManyFiles(
  { closing, processes }: Pick<Environment, 'closing' | 'processes'>,
  order: WriteOrder,
): Promise<Written['files']> {
  const worker = new Worker(new URL('./manyBlobsWorker.ts', import.meta.url))
  const forget = closing.add('the writing of many files', async () => void (await worker.terminate()))
  const ask = <Answer>(message: WriteOrder | 'place') =>
    new Promise<Answer>((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('The thread ended early')))
      worker.postMessage(message)
    })
  try {
    const { files, temporary } = await ask<Written>(order)
    const isFlushed =
      process.platform === 'linux' &&
      (await processes.run('sync', ['-f', order.incoming]).then(
        ({ code }) => code === 0,
        () => false,
      ))
    if (!isFlushed) await mapInOrder(temporary, FLUSHED_AT_ONCE, flush)
    await ask('place')
    return files
  } finally {
    forget()
    await worker.terminate()
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}
