/*
 * Builds the agent's tools on a temporary workspace, wired to neighbours that answer out of one
 * mutable object, `held`. A test fills `held` through the returned handle, before or between
 * calls, and the neighbours look into its current state whenever they are asked. Answers that no
 * test has to vary are fixed constants, mostly empty. The test calls the returned `end` when it
 * has finished, which ends the underlying environment.
 */
import { join } from 'node:path'
import { recordOf } from '../../base/data/jsonValues.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours, type TestNeighbours } from '../../base/testNeighbours.ts'
import type { BoundDatabase } from '../../outside/connectors/index.ts'
import type { McpServerEntry } from './capabilities/workspaceCapabilitySnapshot.ts'
import { createTools, type ToolsNeeds } from './index.ts'
import type { WordsFrom } from './projection/runtimeToolProjection.ts'

/** What the neighbours of the tools hold; tests fill it in. */
function createNeighbours() {
  // A fresh object for each call, so that what one test puts in never shows up in another's tools.
  return {
    databases: [] as BoundDatabase[],
    mcpServers: {} as Record<string, McpServerEntry>,
    mounted: new Set<string>(),
    /** Front matter by the folder of the skill; `cloud: true` marks what the organisation provides. */
    skills: new Map<string, Record<string, unknown>>(),
    gates: {} as Record<string, boolean>,
    managed: true,
    commands: new Set<string>(),
  }
}

/** Tools on a temporary workspace root, whose neighbours answer from memory. */
export function createTestTools(needs: Partial<TestNeighbours<ToolsNeeds>> = {}) {
  const env = createTestEnvironment()
  const held = createNeighbours()
  // The trimmed channel name wins: ' mail ' gives 'mail'. A blank or missing name gives 'unknown'
  // if the run is marked untrusted, and null otherwise.
  const nameOf = (run: WordsFrom) => run.externalChannel?.trim() || (run.untrustedChannel ? 'unknown' : null)
  // `needs` is spread last and replaces a neighbour as a whole: a test that passes `skills` has to
  // bring every function of it that its tools will call, since nothing is merged below the first
  // level.
  const neighbours = asNeighbours<ToolsNeeds>({
    connectors: {
      // The count is taken from the same list, so the two can't disagree.
      listBoundDatabases: async () => ({ databases: held.databases, bindings: held.databases.length }),
      DATABASE_ARTIFACT_TYPES: ['database.table-result'],
      isConnectorActivationConfirmationExempt: (key) => key === 'prescribed',
      // Only a literal `true` makes it a dry run. Null, a missing field and the string 'true' all
      // count as execution.
      canMutationExecute: (input) => (input as { dryRun?: boolean } | null)?.dryRun !== true,
      renderUnactivatedConnectorPrompt: () => 'not yet activated: crm',
      renderActivatedConnectorPrompt: () => '',
    },
    mcp: {
      readEffectiveMcpServersSync: () => held.mcpServers,
      createSystemManagedPresetMcpServer(serverId) {
        // Only one preset is known here; asking for another fails loudly instead of yielding an
        // empty server.
        if (serverId !== 'excel') throw new Error(`No preset ${serverId}`)
        return { command: 'excel-server' }
      },
      commandExists: (command) => held.commands.has(command),
    },
    skills: {
      readMountedSkillNamesSync: () => ({ names: held.mounted }),
      // Derives a folder listing from the keys of the map. For '/w/skills', the key '/w/skills/a'
      // yields 'a', '/w/skills/a/b' is dropped for its slash, and '/other/x' is dropped because
      // joining the cut name to the folder doesn't give the key back.
      scanDirectory: (folder) =>
        [...held.skills.keys()].flatMap((path) => {
          const name = path.slice(folder.length + 1)
          return join(folder, name) === path && !name.includes('/') ? [name] : []
        }),
      parseSkillMd(folder) {
        // Keys are compared as plain strings, so a test has to store a skill under exactly the
        // path that the tools will ask for.
        const frontmatter = held.skills.get(folder)
        return frontmatter ? { frontmatter } : null
      },
      readCloudBadge: (folder) => (held.skills.get(folder)?.cloud ? {} : null),
      // The effort 'wrong' is the one way to provoke a validation error. Other values pass through
      // unchecked, and a missing one becomes null.
      validateSkillEffort: ({ effort }) =>
        effort === 'wrong'
          ? { effort: null, errors: ['wrong'] }
          : { effort: (effort as string) ?? null, errors: [] },
      validateSkillDelivery: () => ({ contracts: [], errors: [] }),
    },
    datasets: {
      readSkillLedgerRequirement: ({ ledger }) => ledger === true,
      readSkillLedgerFactTypes: () => [],
      readSkillDatasetDeclarations: () => [],
      readSkillDatasetUsage: () => [],
    },
    artifacts: {
      // A skill has a contract as soon as its front matter has a truthy `artifacts`, which is
      // handed on as it is.
      normalizeSkillArtifactContract(frontmatter, { skillName } = {}) {
        const { artifacts: types } = recordOf(frontmatter)
        return types ? { enabled: true, skillName, types } : null
      },
      // One type is gated and the other has no trigger at all, so a listing covers both cases.
      listArtifactTypeModules: () => [
        { artifactType: 'evidence.workspace', trigger: { gated: true } },
        { artifactType: 'some.report' },
      ],
      hasArtifactSpec: () => true,
      getArtifactSpecRelativePath: (type) => `.kavro/artifact-specs/${type}.md`,
    },
    live: { getRuntimeEnvironmentSnapshot: () => ({ managed: held.managed }) },
    intents: {
      // `??` keeps an explicit `false`, so a gate has three states: open, closed, and null for one
      // the test never set.
      readIntentAvailabilityGate: (name) => held.gates[name] ?? null,
      resolveIntents: () => ({
        matches: [],
        byKey: {},
        context: { untrusted: false, actorType: null, snapshot: null },
      }),
      projectIntentExposure: () => ({
        exposed: {},
        enabled: {},
        enabledBy: {},
        unavailable: {},
        mcpServers: {},
        enabledToolPacks: [],
        hiddenToolPacks: [],
        toolPacks: {},
        taskScopedTools: [],
        runtimeExposureTools: {},
        fields: {},
      }),
      resolveIntentProjectionReason: () => null,
      renderIntentGuidanceLines: () => [],
      listIntentRatchetRules: () => [],
    },
    permissions: {
      scopeTypeForActor: (actorType) => (actorType === 'mivo' ? 'system' : 'workspace'),
      resolveWorkspaceRuntimePolicyMode: () => 'warn',
      // Built on the same function as the name below, so a run counts as untrusted exactly when it
      // has a channel name, even without the `untrustedChannel` mark.
      isUntrustedExternalChannel: (run: WordsFrom) => nameOf(run) !== null,
      getUntrustedChannelName: nameOf,
    },
    ...needs,
  })
  return { env, held, tools: createTools(env, neighbours), end: env.end }
}
