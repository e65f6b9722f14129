/*
 * Tests the building of memory blocks against a service, a session store and rules that live in
 * plain variables. beforeEach replaces these variables, while the builder is made once and reaches
 * them through closures at each call. A test sets the service's answers, the suppressions or the
 * clock, then looks at the block and at `asked`, the list of calls that got through to the
 * service.
 */
import { afterAll, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { ClusterMap } from '../governance/equivalence.ts'
import type { OpenVikingServices } from '../service/memoryServices.ts'
import { createRetrievalBreaker } from '../service/retrievalBreaker.ts'
import { createBuildMemoryBlock, type MemoryBlock, moveKeptBlock } from './memoryBlock.ts'

const env = createTestEnvironment()
afterAll(env.end)

/**
 * These URIs have a user segment, `u`, that the suppressions and clusters below leave out, so the
 * tests also depend on both spellings being brought to one form.
 */
const at = (path: string) => `viking://user/u/memories/${path}`
const hit = (path: string, abstract: string, score: number) => ({ uri: at(path), abstract, score })

let service: Record<string, (...given: never[]) => unknown>
let suppressed: Set<string>
let clusters: ClusterMap
let asked: string[]
let kept: Map<unknown, unknown>
let now: number
let services: OpenVikingServices

const needs = {
  sessions: {
    getConversationMemorySnapshot: async (id: unknown) => kept.get(id) ?? null,
    async setConversationMemorySnapshot(id: unknown, block: unknown) {
      kept.set(id, block)
      return null
    },
    async deleteConversationMemorySnapshot(id: unknown) {
      kept.delete(id)
      return null
    },
  },
}
/**
 * Adjudication is a stub that answers at once, so no model is asked and clusters come from the
 * tests alone.
 */
const buildMemoryBlock = createBuildMemoryBlock(env, needs, {
  suppressions: { getActiveSuppressedUriSet: () => suppressed },
  clusters: { getEquivalenceClusterMap: () => clusters },
  adjudicateMemoryEquivalence: async () => ({ adjudicated: false, reason: 'disabled' }),
})

beforeEach(() => {
  now = 0
  asked = []
  kept = new Map()
  suppressed = new Set()
  clusters = new Map()
  service = { search: () => ({}), recall: () => ({}) }
  // The name is noted before the answer is made, so a call that throws counts too. The answer is
  // looked up at call time, which lets a test replace it after this setup.
  const ask = (name: string) => async () => {
    asked.push(name)
    return service[name]!()
  }
  // Recall is off, so a test that wants it must switch it on. The cache is on, but takes effect
  // only for requests with a conversationId.
  const memory = {
    retrievalEnabled: true,
    recallEnabled: false,
    cacheEnabled: true,
    retrievalLimit: 8,
    blockMaxChars: 2000,
    recallQuotas: {},
  }
  services = {
    config: { owner: 'anna', timeoutMs: 5000, memory, retrieval: { scoreThreshold: 0 } },
    client: {
      isConfigured: () => true,
      search: ask('search'),
      recall: ask('recall'),
      getLastCall: () => null,
    },
    breaker: createRetrievalBreaker(() => now),
  } as unknown as OpenVikingServices
})

test('of what says the same only the best is told, and what was stopped takes nothing with it', async () => {
  service.search = () => ({
    memories: [
      hit('events/2026/08/16/a.md', '# 交付改到九月', 0.95),
      hit('events/2026/08/17/b.md', '# 交付改到十月', 0.6),
      hit('preferences/c.md', '# 项目周报 结论', 0.9),
      hit('preferences/d.md', '# 项目周报,结论。', 0.8),
      hit('experiences/e.md', '# 分页取数', 0.99),
      hit('entities/f.md', 'Directory abstract is not ready', 0.99),
    ],
    resources: [{ uri: 'viking://account/resources/g', overview: '价目表', score: 0.9 }],
  })
  const same = { clusterId: 'x', firstSeenAt: 1 }
  const dates = ['16/a.md', '17/b.md'].map((name) => `viking://user/memories/events/2026/08/${name}`)
  clusters = new Map(dates.map((uri) => [uri, same]))
  // The header is a title and an empty line; slice(2) leaves the bullets.
  const textOf = async () => (await buildMemoryBlock(services, { query: '交付' })).text.split('\n').slice(2)
  const others = ['- 历史记忆：# 项目周报 结论', '- 知识库：价目表']
  // Of the clustered events the one of 08/17 is told, although it scores 0.6 against 0.95, and it
  // stands last by that score. Item d repeats c but for punctuation; e and f are not told despite
  // 0.99.
  expect(await textOf()).toEqual([...others, '- 历史记忆：# 交付改到十月'])
  // With b and c stopped, a and d return. Suppression therefore has to come before the choice
  // among equals, or the stopped ones would have pushed out their doubles first.
  suppressed = new Set([dates[1]!, 'viking://user/memories/preferences/c.md'])
  expect(await textOf()).toEqual([
    '- 历史记忆：# 交付改到九月',
    '- 知识库：价目表',
    '- 历史记忆：# 项目周报,结论。',
  ])
})

test('there is room for one memory in any case', async () => {
  service.search = () => ({ memories: [hit('a.md', '长'.repeat(500), 0.9), hit('b.md', '短', 0.8)] })
  const { text, items, meta } = await buildMemoryBlock(services, { query: 'x', maxChars: 30 })
  // The 500 characters are clipped to 180, the ellipsis included. That is far beyond the 30
  // allowed, and yet the first item stays while the second is dropped.
  expect(text).toBe(`## 与当前工作相关的历史记忆\n\n- 历史记忆：${'长'.repeat(179)}…`)
  expect(items).toHaveLength(1)
  expect(meta).toMatchObject({ truncated: true, includedCount: 1, totalCandidates: 2 })
})

test('what the service has written itself is taken only when nothing has to be left out', async () => {
  services.config.memory.recallEnabled = true
  service.recall = () => ({ rendered: '- 乌龙茶', entries: [hit('tea.md', '茶', 1)] })
  // The service's text has no heading of its own, so the common header is put before it.
  expect((await buildMemoryBlock(services, { query: 'x' })).text).toMatch(/^## .*\n\n- 乌龙茶$/)
  // One entry under cases/ is enough to reject the whole text. The search that follows finds
  // nothing, hence the empty block.
  service.recall = () => ({ rendered: '- 经验', entries: [hit('cases/1.md', '例', 1)] })
  expect((await buildMemoryBlock(services, { query: 'x' })).text).toBe('')
  // The suppression has nothing to do with the query, but as long as there is one, recall is not
  // even tried.
  suppressed = new Set(['viking://user/memories/other.md'])
  await buildMemoryBlock(services, { query: 'x' })
  // The first build asks recall, the second recall and then search, the third search alone.
  expect(asked).toEqual(['recall', 'recall', 'search', 'search'])
})

test('a kept block goes with its conversation, loses what was stopped since, and is nobody else’s', async () => {
  service.search = () => ({ memories: [hit('a.md', '甲', 0.9), hit('b.md', '乙', 0.8)] })
  const ask = (conversationId = 'talk'): Promise<MemoryBlock> =>
    buildMemoryBlock(services, { query: 'x', conversationId })
  await ask('begun')
  await moveKeptBlock(needs, 'begun', 'talk')
  expect([...kept.keys()]).toEqual(['talk'])
  suppressed = new Set(['viking://user/memories/a.md'])
  // Comes from the kept block: the text is written anew from the items that remain, and the
  // service is not asked a second time.
  expect(await ask()).toMatchObject({
    text: expect.not.stringContaining('甲'),
    meta: { suppressedRemoved: 1 },
  })
  expect(asked).toHaveLength(1)
  // The block kept under `talk` belongs to anna, so for ben it does not count and the search runs
  // again.
  services = { ...services, config: { ...services.config, owner: 'ben' } }
  await ask()
  expect(asked).toHaveLength(2)
})

test('a service that fails twice is left alone for a minute', async () => {
  service.search = () => {
    throw new Error('down')
  }
  const ask = async () => (await buildMemoryBlock(services, { query: 'x' })).meta
  await ask()
  // The second failure still reaches the service. It opens the circuit, and the third request is
  // answered without a call, which is why `asked` stays at two.
  expect(await ask()).toEqual({ error: 'down' })
  expect(await ask()).toMatchObject({ circuitOpen: true })
  expect(asked).toHaveLength(2)
  // The breaker reads this variable as its clock, so the minute passes without waiting.
  now = 60_001
  service.search = () => ({})
  expect(await ask()).not.toHaveProperty('error')
})
