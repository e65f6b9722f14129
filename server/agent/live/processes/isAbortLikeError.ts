import { isRecord } from '../../../../contracts/isRecord.ts'

const STOP_CODES = new Set(['ABORT_ERR', 'EPIPE', 'ERR_STREAM_DESTROYED', 'ERR_STREAM_WRITE_AFTER_END'])

const STOP_PHRASES = [
  'conversation aborted',
  'interactive request aborted',
  'aborted by user',
  'operation aborted',
  'the operation was aborted',
  // An answer came after the agent program had left.
  'cannot write to terminated process',
  'not ready for writing',
  'failed to write to process stdin',
  'write after end',
]

const EXIT = /claude code process (?:exited with code (\d+)|terminated by signal (\w+))/i
/** How the program ends when it is asked to: by itself with 128 and the signal's number, or by the signal. */
const ORDERLY_EXITS = new Set(['0', '130', '143', 'SIGINT', 'SIGTERM'])

/** Whether an error only tells that a run was stopped, or that its process had ended before. Nobody reports it. */
export function isAbortLikeError(error: unknown): boolean {
  const { name, code, message: told = error } = isRecord(error) ? error : {}
  if (name === 'AbortError' || STOP_CODES.has(String(code))) return true
  const message = typeof told === 'string' ? told : ''
  // What the program complained about is quoted behind its exit, and may speak of anything.
  const exit = EXIT.exec(message)
  if (exit) return ORDERLY_EXITS.has(exit[1] ?? exit[2] ?? '')
  const lowered = message.toLowerCase()
  return STOP_PHRASES.some((phrase) => lowered.includes(phrase))
}
