/*
 * Sets up the real skills service on a temporary folder, with small replacements for the parts of
 * the server it depends on. The replacements answer from one mutable object, `held`, which a test
 * fills in to steer them; `places` names the folders where skills can lie, and `writeFiles` with
 * `markdown` puts skills into them. The service itself comes from `createSkills` and works on real
 * files.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { isSystemMemberPath, normalizeRelativePath } from '../../records/deliveries/paths.ts'
import type { DeliveryRules } from './declarations/deliveryShape.ts'
import { createSkills, type SkillsNeeds } from './index.ts'

const deliveries: DeliveryRules = {
  normalizeRelativePath,
  isSystemMemberPath,
  DELIVERY_DEFAULT_ENTRY: 'index.html',
  DELIVERY_TITLE_MAX: 20,
}

interface Connector {
  activation: string
  policy: string
}

/** Skills on a temporary workspace root with the workspace "sales", beside connectors that a test can fill in. */
export function createTestSkills(env = createTestEnvironment()) {
  const workspace = join(env.root, 'sales')
  mkdirSync(workspace, { recursive: true })
  // The functions below look into this object when they are called, so a test may change it after
  // the skills have been created.
  const held = {
    connectors: {} as Record<string, Connector>,
    servers: {} as Record<string, object>,
    /** What was switched on, with who did it. */
    active: new Map<string, string>(),
    workspaces: [{ name: 'sales-key', displayName: '销售', fullPath: workspace }] as {
      name: string
      fullPath?: string
      path?: string
      displayName?: string
    }[],
    sessions: [] as string[],
    memories: '',
  }
  const needs = asNeighbours<SkillsNeeds>({
    deliveries,
    connectors: {
      listConnectorAvailability: async () =>
        Object.entries(held.connectors).map(([instanceId, metadata]) => ({ instanceId, metadata })),
      normalizeConnectorActivation: (value) => String(value),
      normalizeConnectorPolicy: (value) => String(value),
      // Goes by the key alone: a connector switched on for one workspace counts as on for all of
      // them.
      hasWorkspaceActivation: async ({ key }) => held.active.has(key),
      async activateConnector({ key, activatedBy = 'user' }) {
        // The key `broken` lets a test see a failed activation; it throws before anything is noted
        // in `active`.
        if (key === 'broken') throw new Error('no room')
        held.active.set(key, activatedBy)
      },
      // A connector is active by its own setting `always` or once its key has been switched on:
      // with `activation: 'manual'` it starts inactive and turns active after `activateConnector`.
      listConnectorsForContext: async () =>
        Object.entries(held.connectors).map(([key, { activation, policy }]) => ({
          key,
          name: `连接器 ${key}`,
          policy,
          active: activation === 'always' || held.active.has(key),
        })),
    },
    mcp: { readEffectiveMcpServersSync: () => held.servers },
    catalogue: {
      listProjectsMetadata: async () => held.workspaces,
      // Returns any path unchanged, so a refusal by the catalogue cannot be tested with this
      // setup.
      resolveAuthorizedProjectPath: async ({ projectPath }) => projectPath,
      findProjectByWorkspacePath: async (path) =>
        held.workspaces.find(({ fullPath }) => fullPath === path) ?? null,
    },
    employees: {
      // On unless the variable is exactly `'false'`; unset counts as on. It is read at each call,
      // so a test can switch it midway.
      isEmployeeProjectionEnabled: () => env.variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED !== 'false',
    },
    memory: { buildSessionMemoryBlock: async () => ({ text: held.memories }) },
    datasets: { readSkillDatasetDeclarations: () => [], readSkillDatasetUsage: () => [] },
    sessions: {
      // With `sessions: ['s1']`, asking for `s1` gives `['s1']` and any other id gives an empty
      // list, which means no transcript.
      getSessionTranscriptFiles: async (_name, id) => held.sessions.filter((known) => known === id),
    },
  })
  // Only paths are put together here; `writeFiles` creates the folders when a test puts something
  // into them.
  const places = {
    workspace: join(workspace, '.claude', 'skills'),
    user: env.paths.getUserClaudeSkillsDir(),
    pool: env.paths.getSystemSkillsDir(),
    legacyPool: env.paths.getAgentSkillsDir(),
    legacyWorkspace: join(workspace, '.agent', 'skills'),
  }
  return { env, held, workspace, places, skills: createSkills(env, needs), end: env.end }
}

/** Writes files below a folder, by their paths. */
export function writeFiles(folder: string, files: Record<string, string>): string {
  // Parent folders are made as needed, and a file that is already there is overwritten.
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  return folder
}

/** Front matter and body, as authors write them. */
export const markdown = (frontmatter: string, body = '') => `---\n${frontmatter}\n---\n${body}`
