/*
 * Picks out the files whose text contains at least one of the mentions and posts a single message
 * to the parent thread: the list, or the error's text if anything throws.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../base/errors.ts'
import type { WorkerMessage } from '../../base/processes/runWorker.ts'
import type { MentionsInput } from './findMentions.ts'
import { readTextBytes } from './rewriteTextFiles.ts'

const { files, mentions } = workerData as MentionsInput

let message: WorkerMessage<string[]>
try {
  const hasMention = (file: string) => {
    const text = readTextBytes(file)
    return text !== null && mentions.some((name) => text.includes(name))
  }
  message = { result: files.filter(hasMention) }
} catch (error) {
  message = { error: messageOf(error) }
}
parentPort?.postMessage(message)
