import { messageOf } from '../../base/errors.ts'

/** Stretches this long don't coincide by chance. */
const STRETCH = 12

/**
 * The beginning of a foreign text as it may stand in the log. Gateways and HTTP clients like to quote the
 * request in their errors, and neither a person's words nor a key belong there.
 */
export function excerptWithout(sent: unknown, text: string, length = 200): string {
  // Pictures are long, and no words.
  const words = JSON.stringify(sent, (name, value) => (name === 'data' ? undefined : value)) ?? ''
  const start = text.slice(0, length + STRETCH)
  const shown = start.split('')
  for (let at = 0; at + STRETCH <= start.length; at++) {
    if (words.includes(start.slice(at, at + STRETCH))) shown.fill('\0', at, at + STRETCH)
  }
  return shown.slice(0, length).join('').replace(/\0+/g, '…')
}

/** An error in words, with the cause that HTTP clients hide beneath it. */
export function explain(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined
  return cause === undefined ? messageOf(error) : `${messageOf(error)}: ${messageOf(cause)}`
}
