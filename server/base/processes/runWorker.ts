import { Worker } from 'node:worker_threads'
import type { Environment } from '../environment.ts'
import { AppError, messageOf } from '../errors.ts'

interface WorkerRun {
  /** The file with the worker's code, which posts one message: what it has worked out, or its error's text. */
  entry: URL
  workerData: unknown
  /** It is ended then, in the middle of whatever it does. */
  timeoutMs: number
  /** Of what its code holds. Buffers don't count, so check the size of what comes in. */
  maxHeapMb: number
}

export type WorkerMessage<Result> = { result: Result } | { error: string }

/** Fails with `WORKER_TIMEOUT` or `WORKER_FAILED`. */
export async function runWorker<Result>(
  { closing }: Pick<Environment, 'closing'>,
  { entry, workerData, timeoutMs, maxHeapMb }: WorkerRun,
): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Result>()
  const fail = (error: unknown) => reject(new AppError('WORKER_FAILED', messageOf(error), { cause: error }))
  let worker: Worker
  try {
    worker = new Worker(entry, { workerData, resourceLimits: { maxOldGenerationSizeMb: maxHeapMb } })
  } catch (error) {
    fail(error)
    return promise
  }
  const forget = closing.add('a worker', async () => void (await worker.terminate()))
  const timer = setTimeout(() => reject(new AppError('WORKER_TIMEOUT', 'The time is up')), timeoutMs)
  timer.unref()
  worker
    .once('message', (message: WorkerMessage<Result>) =>
      'error' in message ? fail(message.error) : resolve(message.result),
    )
    .once('error', fail)
    .once('exit', (code) => fail(new Error(`The worker ended early (${code})`)))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    await worker.terminate()
    forget()
  }
}
