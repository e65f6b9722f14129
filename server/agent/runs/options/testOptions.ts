/*
 * Builds run options against stubbed neighbours, so that a test can steer what the builder sees
 * and check what it did. The stubs close over one mutable `held` object: a test changes it before
 * a build, and reads `held.done` afterwards for the calls that were noted, in order. Four real
 * modules are then created on the same `system` object that carries the stubs, and the options
 * builder gets that object together with a set of replaceable parts. The returned `build` turns a
 * partial payload into options, which `runTurn` can pass on to the agent SDK.
 */
import { spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Variables } from '../../../base/processes/processes.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { TestNeighbours } from '../../../base/testNeighbours.ts'
import { createSettings, type SettingsNeeds } from '../../../host/settings/index.ts'
import { createIntents, type IntentsNeeds } from '../../intents/index.ts'
import type { RunOneShot } from '../../intents/judge/judgeBackends.ts'
import { loadAgentSdk, type McpServerConfig, type SDKMessage } from '../../live/agentSdk.ts'
import type { SessionBridges } from '../../live/sessions/sessionBridges.ts'
import type { KnownProject } from '../../permissions/actors/actorScope.ts'
import { createPermissions, type PermissionsNeeds } from '../../permissions/index.ts'
import { createTools, type ToolsNeeds } from '../../tools/index.ts'
import { createConversationRegistry } from '../request/conversationRegistry.ts'
import { normalizeRunRequest, type RunPayload } from '../request/runRequest.ts'
import type { ClaudeRunOptions } from '../types.ts'
import { createOptions, type OptionsNeeds, type OptionsParts } from './index.ts'
import { applyMcpToolDeferPlan } from './mcpToolDefer.ts'
import type { EmployeeAtWork } from './run/workspaceMaterial.ts'

/**
 * The four omitted members are created for real further down; whatever else those modules need has
 * to be stubbed.
 */
type Neighbours = Omit<
  OptionsNeeds & SettingsNeeds & PermissionsNeeds & IntentsNeeds & ToolsNeeds,
  'settings' | 'permissions' | 'intents' | 'tools'
>

/** The options builder with the real settings, permissions, intents and tools; everything else is in memory. */
export function createTestOptions(variables: Variables = {}, given: Partial<OptionsParts> = {}) {
  // The caller's variables are spread last, so a test can also override the secret store.
  const env = createTestEnvironment({ KAVRO_SECRET_STORE: 'file', ...variables })
  const workspace = join(env.root, 'sales')
  // The folder really exists on disk, and its path is that of the one project held below, so
  // looking up the workspace finds `sales`.
  mkdirSync(workspace)
  // Stubs read these members when they are called, not when they are created. A test may therefore
  // replace a whole member, such as `held.answer`, after this function has returned.
  const held = {
    projects: [{ id: 'sales', name: 'sales-key', fullPath: workspace }] as KnownProject[],
    employees: new Map<string, EmployeeAtWork>(),
    defaultEmployeeId: null as string | null,
    /** Whom a session was bound to, by its id. */
    sessions: new Map<string, string | null>(),
    contexts: new Map<string, { runtimeHints: Record<string, unknown> }>(),
    servers: {} as Record<string, McpServerConfig>,
    connectors: [] as { key: string; activation: string; active: boolean }[],
    skillEffort: null as string | null,
    seeing: null as boolean | null,
    /** What was done in the neighbourhood, in order. */
    done: [] as string[],
    answer: (async () => Promise.reject(new Error('No model expected'))) as RunOneShot,
  }
  // Throws at once, so a test that strays into a neighbour it shouldn't need fails there instead
  // of going on with a made-up value.
  const unused = () => {
    throw new Error('Not expected here')
  }
  const neighbours: TestNeighbours<Neighbours> = {
    identity: { kavroDb: { getOrg: () => null }, assertCurrentEpoch: () => true },
    cloud: { decryptKavroSecret: unused, requireLocalConfigMutable: unused },
    catalogue: {
      // Compares paths as plain strings: the same folder written with a trailing slash finds no
      // project.
      findProjectByWorkspacePath: async (path) =>
        held.projects.find((project) => project.fullPath === path) ?? null,
      getProjects: async () => held.projects,
    },
    sessions: {
      // Keeps apart two cases that both give a null employee. A session held with null is
      // recorded, so `resolveSessionEmployee` settles on nobody; an unknown session isn't, so the
      // request and then the default employee decide.
      getSessionIdentity: async (_workspace, id) => ({
        recorded: held.sessions.has(id),
        employeeId: held.sessions.get(id) ?? null,
      }),
      getSessionContext: async (id) => held.contexts.get(id ?? '') ?? null,
    },
    models: {
      runOneShotMessages: (request) => held.answer(request),
      // Null means not probed yet, which differs from a probe that found no vision.
      getProbedVision: () => (held.seeing === null ? null : { supportsVision: held.seeing }),
      // A probe always succeeds and is remembered, so later reads of the probed vision say true
      // until a test resets `held.seeing`.
      async probeModelVision() {
        held.done.push('probe')
        held.seeing = true
      },
    },
    progress: {
      readProgressOwner: () => null,
      putConfirmationPlan: unused,
      confirmationPlan: () => null,
      transitionConfirmationPlan: () => false,
      putConfirmationExecution: unused,
      confirmationExecutions: unused,
    },
    versions: { hasRegisteredFiles: () => false },
    ledger: { countConfirmedFacts: () => ({ totalConfirmed: 0 }) },
    datasets: {
      collectDatasetDeclarations: () => ({ declarations: [], usage: {}, conflicts: [] }),
      getRecordStoreSummary: () => ({ count: 0 }),
      readSkillLedgerRequirement: () => false,
      readSkillLedgerFactTypes: () => [],
      readSkillDatasetDeclarations: () => [],
      readSkillDatasetUsage: () => [],
    },
    memory: { resolveMemoryGovernanceState: () => ({ ok: false }) },
    mail: {
      isMailSendAvailableSync: () => false,
      serializeEmailSettingsForClient: unused,
      saveEmailSettingsFromClient: unused,
      getEffectiveEmailRuntimeForClient: async () => null,
      getEmailEnvFallbackSnapshot: () => null,
      importEmailEnvSettings: unused,
    },
    routines: { isRoutineHostingAvailable: () => false },
    artifacts: {
      listArtifactTypeModules: () => [],
      getArtifactTypeRegistryVersion: () => 1,
      normalizeSkillArtifactContract: () => null,
      hasArtifactSpec: () => false,
      getArtifactSpecRelativePath: (type) => type,
      deriveArtifactTriggerFacts: () => [],
    },
    employees: {
      resolveAssignedEmployeePrompt: async ({ employeeId }) => held.employees.get(employeeId) ?? null,
      resolveDefaultAssignedEmployeeId: async () => held.defaultEmployeeId,
      // On unless the variable is exactly 'false'. This picks the branch in
      // `maintainEmployeeBackpack`: on, skills go into the workspace; off, one by one into the
      // user's home.
      isEmployeeProjectionEnabled: () => env.variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED !== 'false',
      getWorkspaceBackpackUnion: async () => ['quotes', 'orders'],
      // The names are joined by the template, so the entry reads `keep quotes,orders`. One removed
      // name is always reported, which also takes the caller through its logging of removals.
      pruneEmployeeSkillProjections({ keepNames }) {
        held.done.push(`keep ${keepNames}`)
        return ['old']
      },
      ensureEmployeeSkillProjections: ({ skillNames }) => void held.done.push(`project ${skillNames}`),
    },
    skills: {
      readMountedSkillNamesSync: () => ({ names: new Set(), unmounted: new Set() }),
      scanDirectory: () => [],
      parseSkillMd: () => null,
      readCloudBadge: () => null,
      validateSkillEffort: () => ({ effort: null, errors: [] }),
      validateSkillDelivery: () => ({ contracts: [], errors: [] }),
      // A requested effort beats the one held for skills: with 'high' held and 'low' requested,
      // the result is 'low' from 'request'. With neither, both effort and source are null.
      resolveRunEffort: ({ requested }) =>
        requested
          ? { effort: String(requested), source: 'request', skillName: null }
          : { effort: held.skillEffort, source: held.skillEffort ? 'skill' : null, skillName: null },
      async ensureClaudePersonalSkill(name) {
        // A skill of this name fails on purpose. `projectIntoHome` catches the error for each
        // skill, so those after it should still leave their `home` entry.
        if (name === 'broken') throw new Error('no room')
        held.done.push(`home ${name}`)
      },
      activateSkillConnectorDependencies: async ({ skillNames }) =>
        void held.done.push(`connect ${skillNames}`),
      // Keeps each reference's name and revision and derives the rest from the name, so expected
      // prompts can be written down without skill files.
      resolveSkillInvocations: async ({ skillRefs }) =>
        (skillRefs as { name: string; revision: string }[]).map((ref) => ({
          ...ref,
          displayName: `Skill ${ref.name}`,
          baseDir: `/skills/${ref.name}`,
          content: `How to do ${ref.name}`,
        })),
      buildSkillInvocationAgents: (skills) =>
        Object.fromEntries(skills.map(({ name }) => [`${name}-helper`, { description: name, prompt: name }])),
    },
    connectors: {
      listBoundDatabases: async () => ({ databases: [], bindings: 0 }),
      DATABASE_ARTIFACT_TYPES: [],
      canMutationExecute: () => true,
      isConnectorActivationConfirmationExempt: () => false,
      renderUnactivatedConnectorPrompt: () => '',
      renderActivatedConnectorPrompt: () => '',
      pruneAllowedToolsForSkippedConnectors: (allowedTools) => allowedTools,
      // The entry shows when activation was read: `gatherWorkspaceMaterial` asks only after the
      // backpack is maintained, so it comes after `project` and `connect`. Enforcement is on as
      // soon as one connector is held.
      async resolveConnectorActivationState() {
        held.done.push('connectors')
        return {
          available: held.connectors,
          unactivated: [],
          mountKeys: new Set<string>(),
          enforced: held.connectors.length > 0,
        }
      },
      prepareEnterpriseConnectorMounts: async () => [],
    },
    mcp: {
      readEffectiveMcpServersSync: () => ({}),
      createSystemManagedPresetMcpServer: () => ({}),
      commandExists: () => false,
      mcpServerHasCapability: (_server, name, capability) => name.includes(capability),
    },
    academy: {
      buildPreferredNamePromptAppend: async () => '【称呼】小林',
      async buildTriagePromptAppend() {
        held.done.push('voyage')
        return '【首航】'
      },
      recallOpening: async () => null,
    },
    live: {
      // Of the host's environment only PATH gets through, as an empty string if it is missing.
      filterHostEnvForAgent: ({ PATH = '', IS_SANDBOX: _ } = {}) => ({
        PATH,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      }),
      plainVariables: () => ({}),
      isInsideRunScratchDir: () => false,
      isWalled: () => false,
      getRuntimeEnvironmentSnapshot: () => ({ managed: true }),
      ensureExecutionDomainKeychain: async () => 'skipped',
      // Only names the folder; nothing is created on disk here.
      ensureRunScratchDir: () => join(env.root, 'scratch'),
      // Changes the given environment in place and returns that same object.
      applyRunScratchDirEnv: (agentEnv, folder) => Object.assign(agentEnv, { TMPDIR: folder }),
      runScratchDirAliases: (folder) => (folder ? [folder] : []),
      renderRunScratchDirPrompt: (folder) => `# 临时文件\n${folder}`,
      createSessionBridges,
    },
  }
  // The cast claims members that are only assigned in the next lines. Each factory gets this same
  // object, so one that reads a neighbour while being created finds only those assigned before it.
  const system = { ...neighbours } as Neighbours & SystemUnderTest
  system.settings = createSettings(env, system)
  system.permissions = createPermissions(env, system)
  system.intents = createIntents(env, system)
  system.tools = createTools(env, system)

  const registry = createConversationRegistry()
  // `given` is spread last, so a test can replace any single part and keep the others.
  const parts: OptionsParts = {
    getTriageScriptDecision: registry.getTriageScriptDecision,
    setTriageScriptDecision: registry.setTriageScriptDecision,
    // An external channel outranks the trigger: a routine with one counts as 'email'. Other
    // triggers, 'delegated' included, are interactive.
    resolveRunChannel: ({ triggerType, externalChannel }) =>
      externalChannel ? 'email' : triggerType === 'routine' ? 'routine' : 'interactive',
    // Writes where `getSessionContext` reads, so hints kept by one build are there for the next
    // with the same conversation id. They replace the earlier entry rather than merge with it.
    async persistRuntimeHints({ conversationId, runtimeHints }) {
      if (conversationId && runtimeHints) held.contexts.set(conversationId, { runtimeHints })
    },
    async buildMcpServers({ connectorActivation }) {
      // This is the held object itself, not a copy, so any change that the plan makes to it lasts
      // into later builds.
      const servers = held.servers
      const toolDeferPlan = applyMcpToolDeferPlan(servers, {
        connectorActivation,
        // Each server counts as having 20 tools, so no server has to be started to plan which are
        // deferred.
        toolCountLookup: () => 20,
        env: env.variables,
      })
      return { servers, toolDeferPlan }
    },
    createToolHooks: () => ({}),
    // Starts a real child process. Its input and output are piped for the SDK to talk through, its
    // error output is discarded, and aborting the signal kills it.
    createSpawnHook:
      () =>
      ({ command, args, cwd, env: childEnv, signal }) =>
        spawn(command, args, {
          cwd,
          env: childEnv as NodeJS.ProcessEnv,
          signal,
          stdio: ['pipe', 'pipe', 'ignore'],
        }),
    installSessionBridgeShells: (options, bridges) => ({
      ...options,
      // Looks up the implementation on each call, so binding the bridges after the options are
      // built still takes effect. Until then every tool use that asks here is denied.
      canUseTool: async (name, input, call) =>
        bridges.canUseTool.impl
          ? bridges.canUseTool.impl(name, input, call)
          : { behavior: 'deny', message: 'unbound' },
    }),
    disableNativeAskUserQuestionTools: (disallowed) => [...disallowed, 'AskUserQuestion'],
    // Returns a new list in both cases, and adds the host's question tool unless questions are
    // denied.
    ensureInteractiveHostTools: (allowed, { askUserQuestion }) =>
      askUserQuestion === 'deny' ? [...allowed] : [...allowed, 'mcp__interaction__ask_user_question'],
    pruneConfirmationTokenGatedMcpTools: (allowed) => allowed,
    pruneAllowedToolsForUnavailableProjection: (allowed) => allowed,
    ...given,
  }
  const { buildClaudeOptions } = createOptions(env, system, parts)
  // The payload is spread over the defaults, so `build()` alone gives a run of user 7 in the sales
  // workspace, and a test names only what differs.
  const build = (payload: RunPayload & { skillRefs?: unknown } = {}) =>
    buildClaudeOptions(
      normalizeRunRequest(
        { projectName: 'sales-key', projectPath: workspace, userId: 7, ...payload },
        env.variables,
      ),
    )
  return { env, held, system, workspace, build, end: env.end }
}

/**
 * Taken from the factories' return types, so these members follow the real modules when those
 * change.
 */
interface SystemUnderTest {
  settings: ReturnType<typeof createSettings>
  permissions: ReturnType<typeof createPermissions>
  intents: ReturnType<typeof createIntents>
  tools: ReturnType<typeof createTools>
}

/**
 * Only tool permission can be bound here; the other three bridges stay null. Binding without
 * `canUseTool` clears an earlier binding, and `reset` leaves it as it is.
 */
function createSessionBridges(): SessionBridges {
  const bridges: SessionBridges = {
    canUseTool: { impl: null },
    interaction: { ask: null },
    subagentPolicy: { evaluate: null },
    elicitation: { impl: null },
    bind({ canUseTool }) {
      bridges.canUseTool.impl = canUseTool ?? null
      return bridges
    },
    reset: () => bridges,
  }
  return bridges
}

/** Runs a turn of the real agent program to its end. */
export async function runTurn({ options }: ClaudeRunOptions, prompt: string): Promise<SDKMessage[]> {
  const { query } = await loadAgentSdk()
  const messages: SDKMessage[] = []
  // Collects until the stream ends. If the stream throws, the promise rejects and the messages
  // gathered so far are not returned.
  for await (const message of query({ prompt, options })) messages.push(message)
  return messages
}
