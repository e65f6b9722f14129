import { isRecord } from '../isRecord.ts'

/**
 * Which entries of an agent transcript are conversation. Decided by an entry's structure alone, never by
 * its text: the agent's own entries quote the user and would otherwise turn up as the user's bubbles.
 */

const CONVERSATION_TYPES: readonly string[] = ['user', 'assistant', 'system', 'summary', 'result']

/**
 * Whether the agent program wrote the entry for its own bookkeeping. Types that later versions add count
 * too: they carry a message, but under a type that no conversation has.
 */
export function isSdkBookkeepingTranscriptEntry(entry: unknown): boolean {
  if (!isRecord(entry)) return false
  const type = typeof entry.type === 'string' ? entry.type : ''
  if (type.startsWith('api-request')) return true
  return Boolean(entry.message) && type !== '' && !CONVERSATION_TYPES.includes(type)
}

/** Whether the agent program wrote the entry in the user's name: an instruction or a summary for the model. */
export function isSdkSyntheticTranscriptEntry(entry: unknown): boolean {
  return (
    isRecord(entry) &&
    (entry.isMeta === true || entry.isSynthetic === true || entry.isCompactSummary === true)
  )
}
