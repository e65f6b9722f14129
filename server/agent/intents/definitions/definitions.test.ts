/*
 * Checks the definitions together, as a run sees them after projection: which packs are mounted
 * for whom, which tools and fields they bring, and what the guidance says. The tests share one set
 * of intents and vary only the run, apart from the routine hosting switch, which one test flips
 * and puts back. The last test goes through every listed definition and checks rules that a new
 * one must keep as well.
 */
import { afterAll, expect, test } from 'vitest'
import type { CapabilitySnapshot, RunRequest } from '../runRequest.ts'
import { agent, createTestDefinitions, mivo } from './testDefinitions.ts'

/**
 * Read through a closure at each check, so a test can change it after the definitions were
 * created.
 */
let isHosted = true
const { intents, needs, project, mounted, end } = createTestDefinitions({
  needs: { routines: { isRoutineHostingAvailable: () => isHosted } },
})
afterAll(end)

/**
 * The order counts, because the lists of mounted packs are compared as a whole.
 */
const CONSOLE = ['workspace-admin', 'knowledge', 'system-monitor', 'employee-admin', 'skill-admin']

test('who acts decides on the packs that are always there, and outsiders reach no artifacts', () => {
  for (const [channel, artifact] of [
    [{}, ['artifact']] as const,
    [{ externalChannel: 'webhook' }, []] as const,
  ]) {
    // The outside channel takes the artifact tools from both actors and nothing else.
    expect(mounted({ ...agent, ...channel })).toEqual(['snapshot', ...artifact, 'routine-admin', 'academy'])
    expect(mounted({ ...mivo, ...channel })).toEqual([...artifact, ...CONSOLE, 'academy'])
    // Without an actor nothing is mounted, not even academy, which is open to every kind of actor.
    expect(mounted(channel)).toEqual([])
  }
  // The agent gets the one tool for handing over, while the assistant has the wider pack, listing
  // included.
  expect(project(agent).runtimeExposureTools.artifact).toEqual(['mcp__artifact__create_artifact'])
  expect(project(mivo).runtimeExposureTools.artifact).toContain('mcp__artifact__list_artifacts')
  expect(project(agent).taskScopedTools).toContain('mcp__academy__report_lesson_progress')
  const assistant = project(mivo)
  expect(assistant.taskScopedTools).toContain('mcp__academy__record_triage_choice')
  expect(assistant.reason).toBe('mivo_system_management')
  expect(assistant.guidance).toBe('')
  // These packs are left out of the exposed tools by key, although the console packs and academy
  // are mounted for the assistant.
  for (const pack of [...CONSOLE, 'routine-admin', 'academy']) {
    expect(assistant.runtimeExposureTools).not.toHaveProperty(pack)
  }
})

test('databases come with the tools that their connectors allow, and no hint brings them', () => {
  const withDatabase = (database: boolean, tools: string[]): RunRequest => ({
    ...agent,
    workspaceCapabilitySnapshot: {
      runtimeExposure: { mcpServers: { database }, tools: { database: tools } },
    },
    runtimeHints: { database: true, ledger: true },
  })
  const tools = (run: RunRequest) => project(run).runtimeExposureTools.database
  // The snapshot has to expose the server. An allowed tool and a hint from an earlier run are not
  // enough.
  expect(tools(withDatabase(false, ['query_database']))).toEqual([])
  expect(tools(withDatabase(true, ['query_database', 'mcp__database__change_rows']))).toEqual([
    'mcp__database__query_database',
    'mcp__database__change_rows',
  ])
  // With no tools listed, the read-only ones of the pack are used, so the mutation tool must be
  // missing.
  const readable = tools(withDatabase(true, []))
  expect(readable).toContain('mcp__database__query_database')
  expect(readable).not.toContain('mcp__database__execute_database_mutation')
  expect(mounted(withDatabase(false, []))).not.toContain('ledger')
})

test('connectors can be activated where there are any', () => {
  const field = (connectorActivation: RunRequest['connectorActivation']) => {
    const { fields, mcpServers } = project({ ...agent, connectorActivation })
    // The server is mounted exactly when the field is filled, which is checked for each state
    // passed in.
    expect(mcpServers['connector-activation']).toBe(fields.connectorActivation !== null)
    return fields.connectorActivation
  }
  const [crm, erp] = [{ key: 'crm' }, { key: 'erp' }]
  expect(field(null)).toBeNull()
  expect(field({ available: [] })).toBeNull()
  expect(
    field({ available: [crm, erp], unactivated: [crm], mountKeys: new Set(['erp']), enforced: true }),
  ).toEqual({ enforced: true, available: 2, mounted: 1, unactivated: ['crm'] })
  // Only the value true enforces activation, so the string "yes" counts as false. Missing keys
  // give 0 mounted and an empty list.
  expect(field({ available: [crm], enforced: 'yes' as never })).toEqual({
    enforced: false,
    available: 1,
    mounted: 0,
    unactivated: [],
  })
})

test('skills that need the ledger or business records bring the tools, though not to the assistant', () => {
  const factType = (description: string) => ({ type: 'invoice.checked', description })
  // Two skills declare the same fact type, and the one listed second comes first by name. The
  // third lists a fact type without requiring the ledger.
  const skills: NonNullable<CapabilitySnapshot['capabilities']>['skills'] = [
    { name: 'b-skill', requiresLedger: true, ledgerFactTypes: [factType('second')] },
    { name: 'a-skill', requiresLedger: true, ledgerFactTypes: [factType('first')] },
    { name: 'c-skill', ledgerFactTypes: [{ type: 'undeclared' }], datasetUsage: ['roster'] },
  ]
  const run = (actor: RunRequest, more = skills) =>
    project({ ...actor, workspaceCapabilitySnapshot: { capabilities: { skills: more } } })

  const { fields, mcpServers, guidance } = run(agent)
  // The shared fact type appears once, with the description of a-skill, while the skill names keep
  // the order of the snapshot. The type of c-skill is left out.
  expect(fields.ledger).toMatchObject({
    skillNames: ['b-skill', 'a-skill'],
    factTypes: [{ type: 'invoice.checked', description: 'first', declaredBy: 'a-skill' }],
  })
  expect(fields.records).toMatchObject({ matchedBy: 'skill_dataset_usage', skillNames: ['c-skill'] })
  expect(mcpServers).toMatchObject({ ledger: true, records: true })
  expect(guidance).toContain('一条已确认的记录')
  expect(guidance).toContain('业务记录的说法')

  // This skill declares the dataset that c-skill merely uses, so the match is now reported as a
  // declaration and names both skills.
  const owner = { name: 'owner', datasetDeclarations: [{ id: 'roster' }] }
  expect(run(agent, [...skills, owner]).fields.records).toMatchObject({
    matchedBy: 'skill_dataset_declaration',
    skillNames: ['c-skill', 'owner'],
    declarations: [skills[2], owner],
  })
  // The need is still recorded in the field for the assistant. Only the servers stay off.
  expect(run(mivo).fields.ledger).not.toBeNull()
  expect(run(mivo).mcpServers).toMatchObject({ ledger: false, records: false })
  // A view without a match keeps its full shape with empty lists and objects, so readers need no
  // null checks for them.
  expect(intents.resolveIntentView('records', agent)).toEqual({
    matched: false,
    matchedBy: null,
    reason: '',
    skillNames: [],
    declarations: [],
    usage: {},
    conflicts: [],
  })
})

test('a routine run reads the experiences that were found for it', () => {
  const run = { ...agent, triggerType: 'routine', routineContext: { experienceCount: 2 } }
  const { runtimeExposureTools, guidance } = project(run)
  expect(runtimeExposureTools['employee-memory']).toEqual(['mcp__employee-memory__read_experience'])
  expect(guidance).toContain('read_experience')
  // Each change breaks one condition alone: the actor, the trigger or the number of experiences.
  for (const change of [mivo, { triggerType: 'chat' }, { routineContext: { experienceCount: 0 } }]) {
    expect(mounted({ ...run, ...change })).not.toContain('employee-memory')
  }
})

test('where routines do not run, the agent says so and sets up no schedule', () => {
  expect(project(agent).guidance).toContain('mcp__routine-admin__list_routines')
  // Switched back right after the projection and before the assertions, so that a failing one
  // cannot leave hosting off for later tests.
  isHosted = false
  const { mcpServers, unavailable, guidance } = project(agent)
  isHosted = true
  expect(mcpServers['routine-admin']).toBe(false)
  expect(unavailable).toEqual({ 'routine-admin': 'routine_hosting_unavailable' })
  expect(guidance).toContain('云端工作台')
  expect(guidance).not.toContain('mcp__routine-admin')
})

test('every definition holds what the projection relies on', () => {
  for (const definition of intents.listIntentDefinitions()) {
    const { key, exposure, ratchet, guidance, sources, arbiter, legacy } = definition
    // Without an exposure there are no tools to keep or explain, so neither ratchet nor guidance
    // is allowed. The key is part of the comparison to name the culprit on failure.
    if (!exposure) expect([key, ratchet?.enabled ?? false, guidance]).toEqual([key, false, undefined])
    else {
      const { mcpServer, toolPack } = exposure
      // Called with no snapshot at all, a definition must still name at least one tool, or the set
      // of prefixes below would be empty and fail.
      const names = exposure.tools({ snapshot: null, actorType: 'workspace_agent' }, needs)
      // Cutting at the last double underscore turns mcp__mail__send_email into mcp__mail. All
      // names of a definition must share the prefix of its own server.
      const prefixes = new Set(names.map((name) => name.slice(0, name.lastIndexOf('__'))))
      expect([key, ...prefixes]).toEqual([key, `mcp__${mcpServer}`])
      // Server and pack must also be known to the tool registry under the same names.
      expect(needs.tools.listSystemTools({ server: mcpServer, toolPack }), key).not.toEqual([])
    }
    for (const target of exposure?.alsoEnables ?? []) {
      // A pack can only be brought along if its own definition exposes something, as runtime must
      // for document.
      expect(intents.getIntentDefinition(target)?.exposure, `${key} brings along ${target}`).toBeDefined()
    }
    const channels = Object.values(sources?.channel ?? {})
    if (ratchet?.enabled && channels.some((channel) => channel.ratchet === false)) {
      // A channel that must not carry over has to be excluded under the name it is reported by.
      // For email the alias makes that email_channel, not channel.
      expect(ratchet.excludeMatchedBy).toContain(legacy?.matchedByAlias?.channel ?? 'channel')
    }
    // Recall leads to a question for the judge, so it needs both a switch and a token limit.
    if (sources?.recall) expect([legacy?.judgeSwitch, arbiter?.maxTokens]).not.toContain(undefined)
  }
})
