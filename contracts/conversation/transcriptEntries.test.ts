/*
 * Checks both classifiers with entries that differ only in type, message or flag, since the text
 * plays no part.
 */
import { expect, test } from 'vitest'
import { isSdkBookkeepingTranscriptEntry, isSdkSyntheticTranscriptEntry } from './transcriptEntries.ts'

test('the agent program’s own entries are no conversation, those of later versions included', () => {
  const message = { role: 'user', content: 'git status' }
  // An 'api-request' type counts even without a message; an unknown type such as 'progress' counts
  // only with one, which is why it also stands in the other list.
  const bookkeeping = [
    { type: 'api-request' },
    { type: 'api-request-blob', message },
    { type: 'progress', message },
  ]
  const others = [
    { type: 'user', message },
    { type: 'summary', message },
    { type: 'progress' },
    { message },
    null,
    'x',
  ]
  for (const entry of bookkeeping) expect(isSdkBookkeepingTranscriptEntry(entry), entry.type).toBe(true)
  for (const entry of others)
    expect(isSdkBookkeepingTranscriptEntry(entry), JSON.stringify(entry)).toBe(false)
})

test('what the agent program wrote in the user’s name is told apart', () => {
  for (const mark of ['isMeta', 'isSynthetic', 'isCompactSummary']) {
    expect(isSdkSyntheticTranscriptEntry({ type: 'user', [mark]: true }), mark).toBe(true)
    // The flag must be true; its mere presence is not enough.
    expect(isSdkSyntheticTranscriptEntry({ type: 'user', [mark]: false }), mark).toBe(false)
  }
})
