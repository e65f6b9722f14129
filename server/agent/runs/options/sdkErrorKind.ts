import { messageOf } from '../../../base/errors.ts'
import { fieldsOf } from '../request/fieldsOf.ts'

/** Why a run has ended for good, in the words of its record. */
export type NativeSdkErrorKind =
  | 'budget_exceeded'
  | 'max_turns_exceeded'
  | 'structured_output_invalid'
  | 'checkpoint_error'
  | 'fork_error'
  | 'provider_error'

/** The first word that a message contains decides. */
const MESSAGE_WORDS: readonly [string, NativeSdkErrorKind][] = [
  ['budget', 'budget_exceeded'],
  ['turn', 'max_turns_exceeded'],
  ['structured', 'structured_output_invalid'],
  ['schema', 'structured_output_invalid'],
  ['checkpoint', 'checkpoint_error'],
  ['rewind', 'checkpoint_error'],
  ['fork', 'fork_error'],
]

const SUBTYPE_WORDS: readonly [string, NativeSdkErrorKind][] = [
  ['max_turns', 'max_turns_exceeded'],
  ['budget', 'budget_exceeded'],
  ['structured_output', 'structured_output_invalid'],
]

export function classifyNativeSdkError(error: unknown): NativeSdkErrorKind {
  return kindIn(messageOf(error), MESSAGE_WORDS) ?? 'provider_error'
}

/** Of a run that ended on a result, a thrown error, or both; null when neither tells of a failure. */
export function resolveSdkTerminalErrorKind(
  resultMessage: unknown,
  error?: unknown,
): NativeSdkErrorKind | null {
  const { subtype } = fieldsOf(resultMessage)
  const known = typeof subtype === 'string' ? kindIn(subtype, SUBTYPE_WORDS) : null
  return known ?? (error === undefined || error === null ? null : classifyNativeSdkError(error))
}

function kindIn(text: string, words: typeof MESSAGE_WORDS): NativeSdkErrorKind | null {
  const lowered = text.toLowerCase()
  return words.find(([word]) => lowered.includes(word))?.[1] ?? null
}
