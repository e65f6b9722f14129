/*
 * Checks how a run's projection is built, what it adds to the allowed tools, which hints outlive
 * the run and how the judge's verdicts are merged. The intents are replaced by fixed answers, so
 * the tests show what the tools module makes of them and not how words are recognised. A fresh set
 * of tools serves each test, because the fake records the requests that it gets.
 */
import { afterEach, describe, expect, it } from 'vitest'
import type { IntentMatch, RunRequest } from '../../intents/index.ts'
import { ALWAYS_ON_SYSTEM_MCP_TOOLS } from '../registry/systemToolRegistry.ts'
import { createTestTools } from '../testTools.ts'

const GIT = 'mcp__git__get_git_summary'
const MAIL = { externalChannel: 'email' }

/**
 * Starts from an intent that didn't match; each case states only what differs.
 */
const match = (key: string, fields: Partial<IntentMatch> = {}): IntentMatch => ({
  key,
  matched: false,
  matchedBy: null,
  canonicalMatchedBy: null,
  source: null,
  exposable: false,
  ratchet: false,
  reason: '',
  ...fields,
})

/** Intents that recognise git, a workbook and a panel that somebody may want. */
function createRecognised() {
  // Collects the requests that reach the intents, so that a test can see what the projection
  // passed on.
  const asked: RunRequest[] = []
  // One of each kind: matched, not matched, open for the judge, and a candidate that the judge
  // can't be asked about.
  const matches = [
    match('git', { matched: true }),
    match('email'),
    match('evidence.workspace', { candidate: { key: 'evidence.workspace', criterion: '?' } }),
    match('evidence.foreign', { candidate: { key: 'evidence.foreign', criterion: '?' }, judgeable: false }),
  ]
  const artifact = {
    matchedBy: 'spreadsheet_intent',
    intent: {
      fastMatches: [{ artifactType: 'evidence.finding', matchedBy: 'fast_pattern', quote: '核对' }],
      candidates: [{ artifactType: 'evidence.workspace' }, { artifactType: 'evidence.foreign' }],
      suppressed: [],
    },
  }
  // What the ratchet rules below look up by key. `document` is null, so its rule has nothing to
  // keep; `spreadsheet` has no reason, so the default text is used.
  const fields = {
    git: { matchedBy: 'message_keyword', reason: 'git was named' },
    spreadsheet: { matchedBy: 'referenced_file', matchedFiles: ['a.xlsx'], matchedExtensions: ['.xlsx'] },
    artifact,
    document: null,
  }
  const rule = (key: string, excludeMatchedBy: string[] = []) => ({
    key,
    recommendedToolPack: key,
    recommendedMcpServer: key,
    excludeMatchedBy,
  })
  const test = createTestTools({
    intents: {
      readIntentAvailabilityGate: () => null,
      resolveIntents(run) {
        asked.push(run ?? {})
        return { matches, byKey: {}, context: { untrusted: false, actorType: null, snapshot: null } }
      },
      projectIntentExposure: () => ({
        exposed: {},
        enabled: {},
        enabledBy: {},
        unavailable: { email: 'mailbox_not_connected' },
        mcpServers: { git: true, email: false },
        enabledToolPacks: ['git'],
        hiddenToolPacks: ['email'],
        toolPacks: {},
        // A pack may name a tool that is there anyway.
        taskScopedTools: [GIT, ALWAYS_ON_SYSTEM_MCP_TOOLS[0]!],
        runtimeExposureTools: { git: [GIT] },
        fields,
      }),
      resolveIntentProjectionReason: () => 'git_message_keyword',
      // Depends on the git server being on, which lets a test switch the guidance off through the
      // projection.
      renderIntentGuidanceLines: ({ mcpServers }) =>
        mcpServers?.git ? ['Use git tools.', 'Not the shell.'] : [],
      // The artifact rule excludes the very `matchedBy` that the artifact field carries, so this
      // intent is found but not kept.
      listIntentRatchetRules: () => [
        rule('git'),
        rule('document'),
        rule('spreadsheet'),
        rule('artifact', ['spreadsheet_intent']),
      ],
    },
  })
  return { ...test, asked }
}

let test = createRecognised()
afterEach(async () => {
  await test.end()
  test = createRecognised()
})

describe('the tools of a run', () => {
  it('are the resident ones and those that its intents bring', () => {
    const projection = test.tools.createRuntimeToolProjection({ userMessage: '看看分支' })
    // Has to come before the second projection below, which adds another request. The actor type
    // wasn't given by the test: it is the default.
    expect(test.asked).toEqual([{ userMessage: '看看分支', actorType: 'workspace_agent' }])
    // The task-scoped tools name a resident tool again, yet it must appear once: arrays in
    // toMatchObject have to agree in length and order.
    expect(projection).toMatchObject({
      actorType: 'workspace_agent',
      scopeType: 'workspace',
      allowedTools: [...ALWAYS_ON_SYSTEM_MCP_TOOLS, GIT],
      disallowedTools: [],
      mcpServers: { workspace: true, git: true, email: false },
      enabledToolPacks: ['workspace', 'git'],
      hiddenToolPacks: ['email'],
      projectionReason: 'git_message_keyword',
      unavailable: { email: 'mailbox_not_connected' },
      git: { matchedBy: 'message_keyword' },
      runtimeExposure: { tools: { workspace: ALWAYS_ON_SYSTEM_MCP_TOOLS, git: [GIT] } },
    })
    // 'email' is gone, being neither matched nor a candidate. The candidate that can't be judged
    // stays.
    expect(projection.intents.map((intent) => intent.key)).toEqual([
      'git',
      'evidence.workspace',
      'evidence.foreign',
    ])
    // Equal text for equal input means that nothing like a time or a random id gets in, and that
    // the keys keep their order.
    expect(JSON.stringify(test.tools.createRuntimeToolProjection({ userMessage: '看看分支' }))).toBe(
      JSON.stringify(projection),
    )
    expect(test.tools.renderRuntimeToolProjectionPrompt(projection)).toBe(
      'System MCP guidance:\n- Use git tools.\n- Not the shell.',
    )
    // The prompt follows the projection as it is when rendered; without lines the heading
    // disappears too.
    projection.mcpServers.git = false
    expect(test.tools.renderRuntimeToolProjectionPrompt(projection)).toBe('')
  })

  // The git tool is in the first list already and must not be added twice. An empty list stays
  // empty instead of being filled with the resident tools, and a run from an external mail channel
  // keeps just its own.
  it.each([
    ['a trusted run', ['Read', GIT], {}, ['Read', GIT, ...ALWAYS_ON_SYSTEM_MCP_TOOLS]],
    ['a run without a list', [], {}, []],
    ['a run that outsiders write to', ['Read'], MAIL, ['Read']],
  ])('join the list of %s', (_, own, run, expected) => {
    const projection = test.tools.createRuntimeToolProjection({})
    expect(test.tools.extendAllowedToolsForRuntimeProjection(own, projection, run)).toEqual(expected)
  })
})

describe('what a run leaves to its conversation', () => {
  it('keeps what was earned, once, with one time', () => {
    const projection = test.tools.createRuntimeToolProjection({})
    const hints = test.tools.extractIntentRatchetHints(projection, {}, {})
    expect(hints).toMatchObject({
      git: { availableNextRun: true, matchedBy: 'message_keyword', reason: 'git was named' },
      spreadsheet: { matchedBy: 'referenced_file', evidence: { matchedFiles: ['a.xlsx'] } },
    })
    // Four rules, two hints: `document` has no field and `artifact` is excluded by how it was
    // matched.
    expect(Object.keys(hints!)).toEqual(['git', 'spreadsheet'])
    // All hints of one extraction share the date that was taken before the loop.
    expect(hints!.git!.updatedAt).toBe(hints!.spreadsheet!.updatedAt)
    // Handing the hints back as existing ones leaves nothing new, and the answer is null rather
    // than an empty object.
    expect(test.tools.extractIntentRatchetHints(projection, hints, {})).toBeNull()
  })

  it('keeps nothing that outsiders asked for', () => {
    const projection = test.tools.createRuntimeToolProjection({})
    // The same projection as above, so the channel alone makes the difference.
    expect(test.tools.extractIntentRatchetHints(projection, {}, MAIL)).toBeNull()
  })
})

describe('panels that the judge was asked about', () => {
  it('adds only what was asked and confirmed', () => {
    const projection = test.tools.createRuntimeToolProjection({})
    // The order matters: confirmed requests are appended in the order of the questions, not of the
    // decisions.
    const questions = [
      { key: 'email', group: null },
      { key: 'evidence.finding', group: 'artifact' },
      { key: 'evidence.workspace', group: 'artifact' },
      { key: 'evidence.declined', group: 'artifact' },
    ]
    // 'evidence.invented' has a verdict but no question, so the merge never looks it up.
    const decisions = {
      email: { matched: true },
      'evidence.finding': { matched: true, quote: 'again' },
      'evidence.workspace': { matched: true, quote: '摆出来核对' },
      'evidence.declined': { matched: false },
      'evidence.invented': { matched: true },
    }
    // 'email' falls out for its group and 'evidence.declined' for its verdict. 'evidence.finding'
    // was already found by the words alone, so it keeps its own quote and the judge's 'again' is
    // ignored. That leaves 'evidence.workspace' as the one addition.
    expect(test.tools.mergeJudgedArtifactUserIntent(projection, { questions, decisions })).toEqual([
      { artifactType: 'evidence.finding', matchedBy: 'fast_pattern', quote: '核对' },
      { artifactType: 'evidence.workspace', matchedBy: 'intent_arbiter', quote: '摆出来核对' },
    ])
  })
})
