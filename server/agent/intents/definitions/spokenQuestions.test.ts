/*
 * These tests put everyday questions to the full set of intents and check which tools, guidance
 * and reasons come back. Two fixtures are shared by the tests: `open`, where the tools have
 * something to work on, and `closed`, where the gates for files, ledger, records and memory are
 * shut. The table drives one test through match, follow-up, closed gate and assistant; the others
 * cover messages from outside and the wording of the guidance.
 */
import { afterAll, expect, test } from 'vitest'
import type { RunRequest } from '../runRequest.ts'
import { MEMORY_ASK_DISABLED_GUIDANCE, MEMORY_ASK_GUIDANCE } from './assistantTools.ts'
import { LEDGER_ASK_GUIDANCE } from './ledger.ts'
import { RECORD_ASK_GUIDANCE, RECORD_ASK_NO_TABLES_GUIDANCE } from './records.ts'
import { agent, createTestDefinitions, mivo } from './testDefinitions.ts'
import { FILE_ASK_GUIDANCE } from './workspaceTools.ts'

const open = createTestDefinitions()
/**
 * Each replaced need shuts one gate: no registered files, 0 confirmed facts, 0 records, and a
 * memory state that is not ok.
 */
const closed = createTestDefinitions({
  needs: {
    versions: { hasRegisteredFiles: () => false },
    ledger: { countConfirmedFacts: () => ({ totalConfirmed: 0 }) },
    datasets: {
      collectDatasetDeclarations: () => ({ declarations: [], usage: {}, conflicts: [] }),
      getRecordStoreSummary: () => ({ count: 0 }),
    },
    memory: { resolveMemoryGovernanceState: () => ({ ok: false }) },
  },
})
afterAll(async () => {
  await open.end()
  await closed.end()
})

/**
 * `reason` is what a shut gate must report, `says` a tool name that the guidance may contain only
 * while the tools are there, and `withoutAny` a phrase expected in their absence, or null where
 * none is checked. The order of `tools` matters, since the arrays are compared element by element.
 */
const ASKED = [
  {
    userMessage: '把张三的部门改成财务部,记下来',
    key: 'record-ask',
    server: 'records',
    reason: 'no_tables',
    tools: [
      'list_datasets',
      'describe_dataset',
      'query_records',
      'propose_record',
      'adopt_record',
      'discard_record',
      'save_record',
      'import_records',
    ],
    says: 'save_record',
    withoutAny: '还没有任何表',
  },
  {
    userMessage: '台账里有他吗',
    key: 'ledger-ask',
    server: 'ledger',
    reason: 'no_confirmed_records',
    tools: ['query_ledger'],
    says: 'query_ledger',
    withoutAny: null,
  },
  {
    userMessage: '你记了我什么',
    key: 'memory-ask',
    server: 'employee-memory',
    reason: 'memory_disabled',
    tools: ['recall_memories', 'forget_memory'],
    says: 'recall_memories',
    withoutAny: '没有开启记忆',
  },
  {
    userMessage: '这份报告定稿了吗',
    key: 'file-ask',
    server: 'workspace-files',
    reason: 'no_files',
    tools: ['describe_file', 'finalize_file'],
    says: 'describe_file',
    withoutAny: null,
  },
]

test.each(ASKED)(
  '$userMessage: brings $server',
  ({ userMessage, key, server, reason, tools, says, withoutAny }) => {
    const run = { ...agent, userMessage }
    const { fields, mcpServers, runtimeExposureTools, guidance } = open.project(run)
    expect(fields[key]).toMatchObject({ matchedBy: 'fast_pattern' })
    expect(mcpServers[server]).toBe(true)
    expect(runtimeExposureTools[server]).toEqual(tools.map((tool) => `mcp__${server}__${tool}`))
    expect(guidance).toContain(says)

    // The next question is worded otherwise and still finds the tools.
    const hint = { ...(fields[key] as object), availableNextRun: true }
    // The match comes from the hint of the previous run, and `matchedBy` keeps the value recorded
    // there instead of naming the hint as its source.
    const followUp = open.project({ ...agent, userMessage: '那李四呢', runtimeHints: { [key]: hint } })
    expect(followUp.mcpServers[server]).toBe(true)
    expect(followUp.fields[key]).toMatchObject({ matchedBy: 'fast_pattern' })

    // `unavailable` must hold this key alone: the other three shut gates are not reported, because
    // the message did not ask for what they guard.
    const without = closed.project(run)
    expect([without.mcpServers[server], without.unavailable]).toEqual([false, { [key]: reason }])
    expect(without.guidance).not.toContain(says)
    if (withoutAny) expect(without.guidance).toContain(withoutAny)

    // Spreading `mivo` last overrides the actor type. The intent is still recognised, but its
    // server stays off, so the exclusion acts on exposure and not on matching.
    const assistant = open.project({ ...run, ...mivo })
    expect(assistant.fields[key]).not.toBeNull()
    expect(assistant.mcpServers[server]).toBe(false)
  },
)

test.each<[string, string]>([
  ['把附件定稿', 'file-ask'],
  ['忘掉关于张总的事', 'memory-ask'],
  ['把这笔付款记下来', 'record-ask'],
])('an outsider who writes %s gets no tools for it', (userMessage, key) => {
  // The words still match, yet the match may neither expose tools nor carry over to the next run.
  // What stays mounted does not depend on the message.
  const run: RunRequest = { ...agent, externalChannel: 'email', userMessage }
  expect(open.intents.resolveIntent(key, run)?.match).toMatchObject({
    matched: true,
    exposable: false,
    ratchet: false,
  })
  expect(open.mounted(run)).toEqual(['snapshot', 'routine-admin', 'academy'])
})

test('users are spoken to without the words of the code', () => {
  const lines = [
    RECORD_ASK_GUIDANCE,
    RECORD_ASK_NO_TABLES_GUIDANCE,
    LEDGER_ASK_GUIDANCE,
    MEMORY_ASK_GUIDANCE,
    MEMORY_ASK_DISABLED_GUIDANCE,
    FILE_ASK_GUIDANCE,
  ]
  // Tool names and camelCase identifiers are cut out first, as the model needs them in the
  // guidance; otherwise `list_datasets` would trip the ban on "dataset".
  const spoken = lines.join().replace(/\b[a-z]+_[a-z_]+\b|\b[a-z]+[A-Z]\w*/g, '')
  expect(spoken).not.toMatch(
    /数据集|科目|uri|fact|ledger|dataset|红冲|凭据|结账|blob|commit|hash|文档中心|快照/i,
  )
})
