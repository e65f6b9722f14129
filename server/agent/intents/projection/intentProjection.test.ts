/*
 * Checks the path from a run request to its tools, reason, fields and guidance with small
 * definitions made up for each test. The helper builds the intents from them and resolves a
 * request before projecting it or asking for its reason. What it opens is collected in a shared
 * list and ended after each test. Messages trigger the patterns, while actor, trust and hints
 * enter through other properties of the run.
 */
import { afterEach, expect, test } from 'vitest'
import type { IntentDefinition } from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'
import { createTestIntents, testIntent } from '../testIntents.ts'

const opened: (() => Promise<void>)[] = []
// Taking the entries out with splice empties the list, so the next test does not end the same
// intents twice.
afterEach(async () => {
  for (const end of opened.splice(0)) await end()
})

function createProjector(...definitions: IntentDefinition[]) {
  const { intents, end } = createTestIntents({ definitions })
  opened.push(end)
  const project = (run: RunRequest) => intents.projectIntentExposure(intents.resolveIntents(run))
  const reason = (run: RunRequest) => intents.resolveIntentProjectionReason(intents.resolveIntents(run))
  return { intents, project, reason }
}

test('intents that share a server are mounted once, with the tools of those that hit', () => {
  // Both definitions name the same server and pack but their own tools, so merging has a duplicate
  // to remove: a, b and b, c become a, b, c.
  const shared = (key: string, word: RegExp, tools: string[]) =>
    testIntent(key, {
      exposure: { mcpServer: 'excel', toolPack: 'sheets', tools: () => tools },
      sources: { fast: [word] },
    })
  const { project } = createProjector(
    shared('read', /看/, ['a', 'b']),
    shared('write', /改/, ['b', 'c']),
    testIntent('git', { sources: { fast: [/分支/] }, legacy: { projection: { exposureToolsKey: false } } }),
  )
  expect(project({ userMessage: '看完再改' })).toMatchObject({
    mcpServers: { excel: true, git: false },
    enabledToolPacks: ['sheets'],
    hiddenToolPacks: ['git'],
    toolPacks: { sheets: { tools: ['a', 'b', 'c'] } },
    taskScopedTools: ['a', 'b', 'c'],
    runtimeExposureTools: { sheets: ['a', 'b', 'c'] },
  })
  expect(project({ userMessage: '改一下分支' }).taskScopedTools).toEqual(['b', 'c', 'mcp__git__tool'])
  const nothing = project({ userMessage: '你好' })
  expect(nothing.mcpServers).toEqual({ excel: false, git: false })
  // Without a hit the pack keeps its name with an empty list, which tells guidance that no tool is
  // there; a missing list would count as no restriction.
  expect(nothing.runtimeExposureTools).toEqual({ sheets: [] })
})

test('an intent brings others along as far as gates, trust and actors let it', () => {
  const { intents, project } = createProjector(
    testIntent('sheets', {
      exposure: { alsoEnables: ['runtime', 'artifact', 'memory'] },
      sources: { fast: [/表格/] },
      availability: (readGate) => readGate('sheets'),
    }),
    testIntent('runtime', {
      availability: (readGate) => readGate('runtime'),
      unavailableReason: 'no_runtime',
    }),
    testIntent('artifact', { trust: { untrustedChannel: 'deny' } }),
    testIntent('memory', { exposure: { excludeActors: ['mivo'] } }),
  )
  const run = { userMessage: '做个表格', actorType: 'workspace_agent' }
  const enabled = (more: RunRequest = {}) => {
    const { enabled: flags, unavailable } = project({ ...run, ...more })
    return [Object.keys(flags).filter((key) => flags[key]), unavailable]
  }
  expect(enabled()).toEqual([['sheets', 'runtime', 'artifact', 'memory'], {}])
  expect(enabled({ actorType: 'mivo' })).toEqual([['sheets', 'runtime', 'artifact'], {}])
  expect(enabled({ untrustedChannel: true })).toEqual([['sheets', 'runtime', 'memory'], {}])
  // The link is recorded before trust and actor are checked, so artifact still names sheets
  // although it was denied.
  expect(project({ ...run, untrustedChannel: true }).enabledBy.artifact).toEqual(['sheets'])

  let asked = 0
  intents.registerIntentAvailabilityGate('runtime', () => {
    asked += 1
    return false
  })
  // A closed gate takes away runtime alone and leaves its declared reason; the others brought
  // along by sheets stay.
  expect(enabled()).toEqual([['sheets', 'artifact', 'memory'], { runtime: 'no_runtime' }])
  expect(enabled({ userMessage: '你好' })).toEqual([[], {}])
  // The greeting enables nothing, so runtime's gate is not reached a second time.
  expect(asked).toBe(1)
  // When the gate of sheets itself is closed, it brings nothing along. Runtime is then not called
  // for and leaves no reason, and sheets declares none of its own.
  intents.registerIntentAvailabilityGate('sheets', () => false)
  expect(enabled()).toEqual([[], {}])
})

test('the exposable hit of the highest priority names the reason', () => {
  const { reason } = createProjector(
    testIntent('sheets', {
      priority: 10,
      exposure: { excludeActors: ['mivo'] },
      sources: { fast: [/表格/] },
    }),
    testIntent('git', { priority: 1, sources: { fast: [/分支/] } }),
    testIntent('endless', { priority: Number.POSITIVE_INFINITY, sources: { actor: ['robot'] } }),
    testIntent('console', {
      priority: Number.POSITIVE_INFINITY,
      sources: { actor: ['admin', 'robot'] },
      legacy: { projection: { reason: 'console_tools' } },
    }),
    testIntent('task', {
      priority: 0,
      sources: { explicit: '*' },
      legacy: { view: 'value', defaultValue: 'general', projection: { reason: 'view' } },
    }),
  )
  const userMessage = '把分支列成表格'
  expect(reason({ userMessage, actorType: 'workspace_agent' })).toBe('sheets_fast_pattern')
  // The excluded actor makes the hit of sheets unexposable, so priority 10 is passed over and git
  // speaks with priority 1.
  expect(reason({ userMessage, actorType: 'mivo' })).toBe('git_fast_pattern')
  expect(reason({ userMessage, actorType: 'admin' })).toBe('console_tools')
  // Both endless priorities hit for this actor. Infinity minus Infinity is NaN, so the sort treats
  // them as equal and keeps the order of definition, which puts endless before console.
  expect(reason({ userMessage, actorType: 'robot' })).toBe('endless_actor')
  // A reason taken from the view needs no hit, so the default value of task answers when nothing
  // else does.
  expect(reason({})).toBe('general')
})

test('fields carry the published view, a candidate or what the definition makes of the run', () => {
  const { project } = createProjector(
    testIntent('mail', {
      sources: { fast: [/邮件/], recall: { hints: ['发给'], criterion: '是否要发邮件' } },
      legacy: { projection: { field: 'view', fieldName: 'email', candidateField: 'emailCandidate' } },
    }),
    testIntent('one', { group: 'panels', sources: { fast: [/核对/] } }),
    testIntent('umbrella', {
      exposure: { alsoEnables: [] },
      legacy: {
        projection: {
          field: ({ groupMatches, viewOf, enabled }) => [
            groupMatches('panels').length,
            viewOf('one'),
            enabled,
          ],
        },
      },
    }),
  )
  // The group counts 1 although its member did not hit, because unmatched entries are among the
  // matches too. A view read through viewOf keeps its verdict, while the published email has lost
  // it.
  expect(project({ userMessage: '发邮件' }).fields).toEqual({
    email: { matchedBy: 'fast_pattern', reason: 'mail keyword found in user message' },
    emailCandidate: null,
    umbrella: [1, { matched: false, matchedBy: null, reason: '' }, false],
  })
  // The recall hint 发给 makes mail a candidate but no match, so the two fields swap: the view is
  // null and the candidate is filled.
  expect(project({ userMessage: '把结论发给张总' }).fields).toMatchObject({
    email: null,
    emailCandidate: { key: 'mail', criterion: '是否要发邮件' },
  })
})

test('guidance speaks while its own tools are there, whoever mounted them', () => {
  const memory = (key: string, tool: string) =>
    testIntent(key, {
      exposure: { mcpServer: 'memory', toolPack: 'memory', tools: () => [tool] },
      sources: { fast: [/记得/] },
      unavailableReason: 'memory_disabled',
      // The blank second line must be dropped from the guidance, as the expected lists below show.
      guidance: ({ present, unavailableReason }) => (present ? [`use ${tool}`, ' '] : unavailableReason),
    })
  const { intents } = createProjector(memory('ask', 'recall'), memory('routine', 'read'))
  const lines = (tools: string[], mounted = true) =>
    intents.renderIntentGuidanceLines({
      mcpServers: { memory: mounted },
      runtimeExposure: { tools: { memory: tools } },
      unavailable: mounted ? {} : { ask: 'memory_disabled' },
    })
  // The server is mounted for both, but the list holds only the tool of ask. Routine is told it is
  // not present and has no reason to give, so it stays silent.
  expect(lines(['recall'])).toEqual(['use recall'])
  expect(lines(['recall', 'read'])).toEqual(['use recall', 'use read'])
  expect(lines([], false)).toEqual(['memory_disabled'])
  // Without a tool list the mounted server is enough, and both speak.
  expect(intents.renderIntentGuidanceLines({ mcpServers: { memory: true } })).toEqual([
    'use recall',
    'use read',
  ])
})

test('what is kept for later runs is named by its field, and the time of a hint changes nothing', () => {
  const { intents, project } = createProjector(
    testIntent('sheets', {
      exposure: { mcpServer: 'excel' },
      sources: { fast: [/表格/] },
      ratchet: { enabled: true, excludeMatchedBy: ['email_channel'] },
      legacy: { projection: { toolPackName: 'spreadsheet', field: 'view' } },
    }),
    testIntent('git', { ratchet: { enabled: false } }),
  )
  // The key stays sheets because 'view' says what the field holds, not its name. The pack takes
  // its overriding name, the server falls back to the exposure, and git is left out because its
  // ratchet is off.
  expect(intents.listIntentRatchetRules()).toEqual([
    {
      key: 'sheets',
      recommendedToolPack: 'spreadsheet',
      recommendedMcpServer: 'excel',
      excludeMatchedBy: ['email_channel'],
    },
  ])
  // This message does not contain 表格, so the hint alone has to bring the server back. Comparing
  // the serialized projections also catches a difference in key order.
  const later = ['2026-01-01', '2026-02-02'].map((at) => {
    const hint = intents.buildRuntimeHint('sheets', { matchedBy: 'fast_pattern', at })
    return JSON.stringify(project({ userMessage: '那另一份呢', runtimeHints: { sheets: hint } }))
  })
  expect(later[0]).toBe(later[1])
  // Two equally empty projections would pass the comparison above, so this makes sure the hint had
  // an effect.
  expect(later[0]).toContain('"excel":true')
})
