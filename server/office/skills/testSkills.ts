import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { SYSTEM_STATE_DIRS } from '../../base/systemPaths.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import type { DeliveryRules } from './declarations/deliveryShape.ts'
import { createSkills, type SkillsNeeds } from './index.ts'

/** As much of the rules for deliveries as a declaration can break. */
const deliveries: DeliveryRules = {
  normalizeRelativePath(path, { field }) {
    const segments = String(path).replace(/\/+$/, '').split('/')
    if (segments.some((segment) => ['', '.', '..'].includes(segment))) throw new Error(`${field} 不可用`)
    return segments.join('/')
  },
  isSystemMemberPath: (path) =>
    path
      .split('/')
      .slice(0, -1)
      .some((segment) => SYSTEM_STATE_DIRS.includes(segment)),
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
  }
  const needs = asNeighbours<SkillsNeeds>({
    deliveries,
    connectors: {
      listConnectorAvailability: async () =>
        Object.entries(held.connectors).map(([instanceId, metadata]) => ({ instanceId, metadata })),
      normalizeConnectorActivation: (value) => String(value),
      normalizeConnectorPolicy: (value) => String(value),
      hasWorkspaceActivation: async ({ key }) => held.active.has(key),
      async activateConnector({ key, activatedBy }) {
        if (key === 'broken') throw new Error('no room')
        held.active.set(key, activatedBy)
      },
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
      findProjectByWorkspacePath: async (path) =>
        held.workspaces.find(({ fullPath }) => fullPath === path) ?? null,
    },
    sessions: {
      async getSessions(_name, limit = 5, offset = 0) {
        const page = held.sessions.slice(offset, offset + limit)
        return {
          sessions: page.map((id) => ({ id })),
          hasMore: offset + limit < held.sessions.length,
        }
      },
    },
  })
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
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  return folder
}

/** Front matter and body, as authors write them. */
export const markdown = (frontmatter: string, body = '') => `---\n${frontmatter}\n---\n${body}`
