import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { AppError } from '../../server/base/errors.ts'

const TEXT_LIMIT = 4096

/**
 * Asks a server on this machine. The time limit holds for the whole answer and fails with `TIMEOUT`; a text
 * beyond what the shell's small questions are answered with is given up and comes as null.
 */
export async function requestServer(
  port: number,
  path: string,
  timeoutMs: number,
): Promise<{ status: number | undefined; text: string | null }> {
  const signal = AbortSignal.timeout(timeoutMs)
  const request = get({ host: '127.0.0.1', port, path, agent: false, signal })
  // What fails after the answer has begun is told by the answer too.
  request.on('error', () => {})
  try {
    const [answer] = (await once(request, 'response')) as [IncomingMessage]
    const status = answer.statusCode
    let text = ''
    for await (const chunk of answer.setEncoding('utf8')) {
      text += chunk
      if (text.length > TEXT_LIMIT) return { status, text: null }
    }
    return { status, text }
  } catch (error) {
    throw signal.aborted ? new AppError('TIMEOUT', 'timeout') : error
  }
}
