import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { runWorker } from '../../../../base/processes/runWorker.ts'
import { evaluateSenderAuthentication } from '../admission/senderAuth.ts'
import type { Arrival } from './arrivals.ts'
import type { InboundMail, ParsedMail } from './inboundMail.ts'
import type { MailOrder } from './parseMail.ts'

/** A mail that is larger is not fetched; its headers are. */
export const LARGEST_MAIL = 50 * 1024 * 1024
const HEADER_BYTES = 256 * 1024
export const bytesToFetch = (size: number) => (size > LARGEST_MAIL ? HEADER_BYTES : LARGEST_MAIL)

const LIMIT_MS = 60_000
const MAX_HEAP_MB = 512

type Fetched = Pick<Arrival, 'arrived_at' | 'id' | 'mailbox' | 'size' | 'tries' | 'uid' | 'uid_validity'>

/** Reads a mail that was fetched into this folder. Of one whose parts can't be read there are still its headers. */
export async function readArrival(
  env: Pick<Environment, 'closing' | 'log' | 'variables'>,
  { id, mailbox, uid_validity: validity, uid, size, tries, arrived_at: arrivedAt }: Fetched,
  folder: string,
): Promise<{ mail: InboundMail; isWhole: boolean }> {
  const parse = (onlyHeaders: boolean) =>
    runWorker<ParsedMail>(env, {
      entry: new URL('./parseMailWorker.ts', import.meta.url),
      workerData: {
        file: join(folder, 'mail'),
        folder: join(folder, 'parts'),
        onlyHeaders,
      } satisfies MailOrder,
      timeoutMs: LIMIT_MS,
      maxHeapMb: MAX_HEAP_MB,
    })

  let isWhole = size <= LARGEST_MAIL && tries < 2
  const { from, authenticationResults, messageId, date, ...parsed } = await parse(!isWhole).catch(
    async (error) => {
      if (!isWhole) throw error
      env.log.warn('[Mail] Of a mail only the headers can be read:', id, messageOf(error))
      isWhole = false
      return parse(true)
    },
  )
  const mail = {
    ...parsed,
    // Without an id of its own it has that of its place.
    messageId: messageId || `<${validity}.${uid}@${mailbox.split(' ')[0]!.split('@').at(-1)}>`,
    from: from[0] ?? '',
    date: date ?? arrivedAt,
    size,
    senderAuth: evaluateSenderAuthentication({ from, authenticationResults }, env.variables),
  }
  return { mail, isWhole }
}
