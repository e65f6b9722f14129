/*
 * Runs parseMail on the order in `workerData`, off the main thread, and posts back one message:
 * the parsed mail, or the text of the error.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../../../base/errors.ts'
import type { WorkerMessage } from '../../../../base/processes/runWorker.ts'
import type { ParsedMail } from './inboundMail.ts'
import { type MailOrder, parseMail } from './parseMail.ts'

const answer = (message: WorkerMessage<ParsedMail>) => parentPort!.postMessage(message)

parseMail(workerData as MailOrder).then(
  (result) => answer({ result }),
  (error) => answer({ error: messageOf(error) }),
)
