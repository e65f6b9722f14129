/*
 * Checks how context is cut to a character budget, how a manifest hashes it, and which settings
 * files a channel may read. Text is measured when a source is made and again whenever it is cut,
 * so the expected counts include the truncation mark.
 */
import { expect, it } from 'vitest'
import { createContextManifest, createContextSource, fitContextSources } from './contextManifest.ts'
import { resolveSettingSources } from './nativeOptions.ts'

const source = (id: string, precedence: number, text: string) => createContextSource({ id, precedence, text })

it('cuts the least important context first, and never through a character', () => {
  expect(createContextSource({ text: 'x'.repeat(100), budgetChars: 50 })).toMatchObject({
    text: `${'x'.repeat(18)}\n[context truncated]`,
    chars: 38,
    truncated: true,
  })
  expect(createContextSource({ text: 'x'.repeat(100), budgetChars: 100 }).truncated).toBe(false)

  // Together 60,000 characters, since each emoji counts as two, so 17,999 are too many. Source c
  // gives way alone: its room of 2,001 less the reserve of 32 leaves 1,969, an odd count that
  // splits an emoji.
  const given = [source('c', 3, '😀'.repeat(10_000)), source('a', 1, 'a'.repeat(20_000)), null]
  const fitted = fitContextSources([...given, source('b', 1, 'b'.repeat(20_000))], 42_001)
  expect(fitted.map(({ id, truncated }) => [id, truncated])).toEqual([
    ['a', false],
    ['b', false],
    ['c', true],
  ])
  expect(fitted[2]!.text.isWellFormed()).toBe(true)
  expect(fitted.reduce((sum, { chars }) => sum + chars, 0)).toBeLessThanOrEqual(42_001)
  // Two of them have to give way when there is almost no room.
  expect(fitContextSources(given, 10).map(({ chars }) => chars)).toEqual([10, 0])
})

it('recognises the same context by its hash', () => {
  const sources = [source('a', 1, 'first'), source('b', 2, 'second')]
  const manifest = createContextManifest({ sources, conversationId: 'c1' })
  const hashOf = (fields: object) =>
    createContextManifest({ sources, conversationId: 'c1', ...fields }).contextHash
  // Sources are sorted before hashing and the provider's reference is left out, so neither changes
  // the hash.
  expect(hashOf({ sources: sources.toReversed(), providerConversationRef: 's2' })).toBe(manifest.contextHash)
  expect(hashOf({ sources: [sources[0], source('b', 2, 'Second')] })).not.toBe(manifest.contextHash)
  expect(JSON.stringify(manifest)).not.toContain('second')
})

it('keeps the settings of a person from runs that an outsider drives', () => {
  const sourcesOf = (
    channel: Parameters<typeof resolveSettingSources>[0]['channel'],
    untrustedChannel = false,
  ) => resolveSettingSources({ channel, untrustedChannel }).join()
  // Email is restricted even without the untrusted flag.
  expect([sourcesOf('email'), sourcesOf('interactive', true)]).toEqual(['project', 'project'])
  expect([sourcesOf('delegated'), sourcesOf('takeover')]).toEqual(['project,user', 'project,local'])
})
