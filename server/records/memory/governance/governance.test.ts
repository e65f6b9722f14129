/*
 * Runs the stores for suppressions, traces and equivalence clusters against SQLite files in a
 * temporary environment, together with the adjudication by a model and the noting of sources. The
 * stores are built once and shared by the tests. They get the database path from `env.variables`
 * and the person from `owner`, so changing either of these redirects stores that already exist. A
 * test changes hands by assigning `owner` halfway, and what it expects next is what the new person
 * may see.
 */
import { writeFileSync } from 'node:fs'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { normalizeContextItem } from '../service/contextItem.ts'
import { createAdjudication, extractItemTitle, parseClusterResponse } from './adjudication.ts'
import { createEquivalenceClusters } from './equivalence.ts'
import { createGovernanceDatabase } from './governanceDatabase.ts'
import { createMemorySources } from './memoryDiff.ts'
import { createSuppressions } from './suppressions.ts'
import { createMemoryTraces } from './traces.ts'

const env = createTestEnvironment()
afterAll(env.end)

let files = 0
let owner = 'anna'
const database = createGovernanceDatabase(env, () => owner)
const suppressions = createSuppressions(env, database, () => owner)
const traces = createMemoryTraces(env, database, () => owner)
const clusters = createEquivalenceClusters(env, database, () => owner)
const by = { actor: 'anna', reason: null }

// A new path gives the next test an empty database without building the stores again, because the
// path is read anew whenever a store opens its database. `owner` goes back to anna since some
// tests end as ben.
beforeEach(() => {
  files += 1
  owner = 'anna'
  env.variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH = `${env.root}/${files}.db`
})

const TEA = 'viking://user/memories/preferences/tea.md'
const PROFILE = 'viking://user/memories/profile.md'

test('a memory is stopped for its owner alone, under whichever of its addresses', () => {
  // Three addresses, but two memories: the one with `u-1` is normalized to TEA, so the set below
  // has two members.
  suppressions.suppressMemories(['viking://user/u-1/memories/preferences/tea.md', TEA, PROFILE], by)
  expect(suppressions.getActiveSuppressedUriSet()).toEqual(new Set([TEA, PROFILE]))
  // Only addresses whose stop was really lifted come back in `restored`. `other.md` was never
  // stopped, so its update changes no row.
  expect(suppressions.restoreMemories([TEA, 'viking://user/memories/other.md'], by).restored).toEqual([TEA])
  // Stopping TEA again reuses its row and clears `restored_at`. That is why two suppressions are
  // in force further down, not three.
  suppressions.suppressMemories([TEA], by)
  owner = 'ben'
  expect(suppressions.getActiveSuppressedUriSet()).toEqual(new Set())
  // PROFILE is still stopped for anna, but the update also asks for the owner, so ben can't lift
  // it.
  expect(suppressions.restoreMemories([PROFILE], by).restored).toEqual([])
  owner = 'anna'
  expect(suppressions.listSuppressions()).toHaveLength(2)
  const actionsOn = (uri: string) =>
    suppressions.listGovernanceAudit().flatMap((entry) => (entry.uri === uri ? entry.action : []))
  // The row of a memory holds just its latest state; the audit keeps all three steps, the latest
  // first.
  expect(actionsOn(TEA)).toEqual(['suppress', 'restore', 'suppress'])
  // A limit of 0 is raised to 1, so exactly one entry comes back.
  expect(suppressions.listGovernanceAudit({ limit: 0 })).toMatchObject([{ actor: 'anna', reason: null }])
  owner = 'ben'
  expect(suppressions.listGovernanceAudit()).toEqual([])
})

test('a file of an earlier release keeps what was stopped, for whoever has the key now', () => {
  // Writes the old tables by hand, without an `owner` column, before a store has opened this path.
  // The first read below then runs the upgrade.
  const old = new Sqlite(env.variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH)
  old.exec(`
    CREATE TABLE memory_suppressions
      (uri TEXT PRIMARY KEY, suppressed_by TEXT, reason TEXT, suppressed_at INTEGER, restored_at INTEGER);
    INSERT INTO memory_suppressions VALUES ('${TEA}', 'anna', 'cold', 5, NULL);
    CREATE TABLE memory_equivalence
      (uri TEXT PRIMARY KEY, cluster_id TEXT, decided_by TEXT, decided_at INTEGER);
    INSERT INTO memory_equivalence VALUES ('${TEA}', '${TEA}', 'm', 5);
    CREATE TABLE memory_injection_log (uri TEXT, conversation_id TEXT, injected_at INTEGER);
    CREATE TABLE memory_governance_audit
      (id INTEGER PRIMARY KEY AUTOINCREMENT, action TEXT NOT NULL, uri TEXT NOT NULL, actor TEXT, reason TEXT,
       conversation_id TEXT, created_at INTEGER NOT NULL);
    INSERT INTO memory_governance_audit VALUES (7, 'suppress', '${TEA}', 'anna', 'cold', NULL, 5);
  `)
  old.close()
  expect(suppressions.listSuppressions()).toMatchObject([{ uri: TEA, reason: 'cold', suppressedAt: 5 }])
  // The old table had no `first_seen_at`. The upgrade adds it without a value, hence null.
  expect(clusters.getEquivalenceClusterMap().get(TEA)).toEqual({ clusterId: TEA, firstSeenAt: null })
  suppressions.restoreMemories([TEA], by)
  // The old entry keeps its id 7 through the rebuild, and the numbering goes on from there: the
  // restore gets 8.
  expect(suppressions.listGovernanceAudit()).toMatchObject([{ id: 8 }, { id: 7, reason: 'cold' }])
  // The old injection log had no `workspace_id`, so this works only when the rebuilt table has all
  // the present columns. The address given twice counts as two injections.
  traces.recordInjections([TEA, TEA], { conversationId: 'new', workspaceId: 'w', source: 'ask' })
  traces.aliasInjectionConversation('new', 'talk')
  expect(traces.getInjectionsForConversation('talk')).toMatchObject([{ uri: TEA, times: 2 }])
  traces.forgetTraces('workspace_id', 'w')
  expect(traces.getInjectionStats(TEA).times).toBe(0)
})

// With three memories, a group of one is dropped as it joins nothing. A number out of range (4), a
// memory in two groups (2) or plain prose voids the whole answer, which is null and not an empty
// list.
test.each([
  ['```json\n{"clusters":[[2],[1,3]]}\n```', [[1, 3]]],
  ['{"clusters": []}', []],
  ['{"clusters": [[1,4]]}', null],
  ['{"clusters": [[1,2],[2,3]]}', null],
  ['The first two are the same.', null],
])('a model’s answer counts as a whole or not at all: %s', (answer, groups) => {
  expect(parseClusterResponse(answer, 3)).toEqual(groups)
})

test('a model is asked once which memories record the same fact', async () => {
  // Only the first call fails. Once this queue is empty, the model stub gives the same good answer
  // to the calls that follow.
  const answers = [{ ok: false, degraded: { reason: 'timeout' } }]
  const prompts: (string | undefined)[] = []
  const runOneShotMessages = async ({ prompt }: { prompt?: string | undefined }) => {
    prompts.push(prompt)
    return (answers.shift() ?? { ok: true, text: '{"clusters":[[1,2]]}', model: 'm' }) as never
  }
  const adjudicate = createAdjudication(env, { models: { runOneShotMessages } }, clusters)
  const items = ['a', 'b', 'c'].map((name, at) =>
    normalizeContextItem(
      { uri: `viking://user/memories/events/${name}.md`, abstract: `# ${name}` },
      at,
      'memory',
    ),
  )
  const ask = () => adjudicate(items, { whose: 'anna' })
  expect(await ask()).toEqual({ adjudicated: false, reason: 'timeout' })
  // Both calls start in the same tick, so the second finds the first still running and gives up
  // without asking the model. Three rows are written for one group, because `c` is recorded too,
  // in a cluster of its own.
  expect(await Promise.all([ask(), ask()])).toEqual([
    { adjudicated: true, groups: 1, written: 3 },
    { adjudicated: false, reason: 'in-flight' },
  ])
  expect(await ask()).toEqual({ adjudicated: false, reason: 'all-adjudicated' })
  const [a, b, c] = items.map(({ uri }) => uri!)
  // Stopping `b` marks its cluster as affected, while `a` itself stays unsuppressed.
  suppressions.suppressMemories([b!], by)
  expect(clusters.listEquivalenceClusters()).toMatchObject([
    {
      clusterId: a,
      decidedBy: 'm',
      members: [
        { uri: a, suppressed: false },
        { uri: b, suppressed: true },
      ],
      suppressedByPropagation: true,
    },
    { clusterId: c, members: [{ uri: c }], suppressedByPropagation: false },
  ])
  // Nobody pays for an answer that can't be kept.
  const damaged = `${env.root}/damaged.db`
  writeFileSync(damaged, 'no database, '.repeat(100))
  env.variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH = damaged
  expect(await ask()).toMatchObject({ adjudicated: false })
  // Five calls, but two prompts: the one that timed out and the one that succeeded. The others
  // stopped before they reached the model.
  expect(prompts).toEqual(Array(2).fill('1. [memory] a\n2. [memory] b\n3. [memory] c'))
  // Without an abstract the title comes from the file name, with its percent-encoding decoded and
  // `.md` taken off.
  expect(extractItemTitle({ abstract: '', uri: 'viking://user/memories/%E8%8C%B6.md' })).toBe('茶')
})

test('the sources of memories are noted once the service has looked through an archive', async () => {
  // The first check finds the task running and the second finds it completed, so the loop has to
  // go round twice.
  const states = ['running', 'completed']
  // The empty entry in `adds` has no address and must be dropped. The time stands only at the top,
  // so the entries have to inherit it.
  const diff = {
    extracted_at: '2026-08-16',
    operations: {
      adds: [{ uri: 'viking://user/u/memories/preferences/tea.md', after: 'A' }, {}],
      deletes: [{ uri: PROFILE, deleted_content: 'C' }],
    },
  }
  const read: string[] = []
  const client = {
    config: { owner: 'anna' },
    isConfigured: () => true,
    getTask: async () => ({ status: states.shift() }),
    // In any order, and with files among them.
    listContext: async () => [
      { isDir: true, name: 'archive_002' },
      { isDir: true, name: 'archive_001' },
      { isDir: false, name: 'archive_003.txt' },
    ],
    readContent: async (uri: string) => {
      read.push(uri)
      return JSON.stringify(diff)
    },
  } as never
  const { backfillSources } = createMemorySources(env, traces, 1)
  // `archiveUri` is null, which forces the search through the session's history.
  const archive = { client, taskId: 't', sessionRef: 's', archiveUri: null, conversationId: 'talk' }
  // Somebody else has the installation by the time at which the service is done.
  const done = backfillSources(archive)
  // `backfillSources` is still in its first wait here, so the record is written while ben is
  // present. It must be filed under the client's owner, anna.
  owner = 'ben'
  await done
  expect(traces.getSourcesForUri(TEA)).toEqual([])
  owner = 'anna'
  // `archive_002` wins although it was listed first, and `archive_003.txt` is passed over because
  // it is no directory.
  expect(read).toEqual(['viking://user/sessions/s/history/archive_002/memory_diff.json'])
  expect(traces.getSourcesForUri(TEA)).toMatchObject([
    { op: 'add', conversationId: 'talk', extractedAt: '2026-08-16' },
  ])
  expect(traces.getSourcesForUri(PROFILE)).toMatchObject([{ op: 'delete' }])
})
