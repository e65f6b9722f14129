import { AppError } from '../errors.ts'

/** No list of models and no reply is nearly as long. */
const MOST_BYTES = 16 * 1024 * 1024

/** Breaks an answer off that goes on and on: it would fill the memory of everybody. */
export function limitAnswer(answer: Response, mostBytes = MOST_BYTES): Response {
  if (!answer.body) return answer
  let left = mostBytes
  const limited = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      left -= chunk.byteLength
      if (left >= 0) controller.enqueue(chunk)
      else controller.error(new AppError('ANSWER_TOO_LONG', `The server sends more than ${mostBytes} bytes`))
    },
  })
  const { status, statusText, headers } = answer
  return new Response(answer.body.pipeThrough(limited), { status, statusText, headers })
}
