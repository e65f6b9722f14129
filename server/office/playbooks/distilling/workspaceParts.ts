import { textOf } from '../../../base/data/jsonValues.ts'
import { SYSTEM_MCP_SERVER_NAMES } from '../../../base/tools/toolNames.ts'
import type { Employees } from '../../employees/index.ts'
import type { Skills } from '../../skills/index.ts'
import type { ToolServerDeclaration } from '../manifest/manifest.ts'
import { type DeclarationNeeds, type ToolServerEntry, toMcpDeclaration } from './toolServerDeclaration.ts'

/** A tool server of a workspace, as the list of those that are configured here has it. */
export interface WorkspaceToolServer extends ToolServerEntry {
  scope: 'user' | 'project'
  workspacePath: string | null
  cloudManaged?: true
  /** Else somebody has written it into the folder, and nobody has agreed to it. */
  confirmed: boolean
}

export interface WorkspacePartsNeeds extends DeclarationNeeds {
  employees: { workspaceBehaviorService: Pick<Employees['workspaceBehaviorService'], 'readKnowledge'> }
  mcp: DeclarationNeeds['mcp'] & {
    listRegisteredMcpServers(options: { userId?: string }): Promise<WorkspaceToolServer[]>
  }
  skills: Pick<Skills, 'getWorkspaceConfig'>
}

export interface ExcludedServer {
  name: string
  reason: 'reserved' | 'cloud-managed' | 'unconfirmed'
  detail: string
}

export interface CollectedServers {
  servers: ToolServerDeclaration[]
  excluded: ExcludedServer[]
  envRequiredByServer: { name: string; envKeys: string[]; headerKeys: string[] }[]
  /** The names of those from whose arguments or address a secret was taken. */
  withLostSecrets: string[]
}

export type WorkspaceParts = ReturnType<typeof createWorkspaceParts>

/** What a workspace consists of, for whoever makes a playbook of it and for whoever brings it up to date. */
export function createWorkspaceParts(needs: WorkspacePartsNeeds) {
  /** Those that were added in this very workspace. */
  const listWorkspaceServers = async (workspacePath: string, userId = 'default') =>
    (await needs.mcp.listRegisteredMcpServers({ userId })).filter(
      (entry) => entry.scope === 'project' && entry.workspacePath === workspacePath,
    )

  return {
    listWorkspaceServers,

    /** The user's own words in its `CLAUDE.md`, and the rules beside them. */
    async collectWorkspaceKnowledge(workspacePath: string) {
      const { claudeMd, entries } =
        await needs.employees.workspaceBehaviorService.readKnowledge(workspacePath)
      return {
        claudeMd,
        directives: entries.filter(({ content }) => content).map(({ id, content }) => ({ id, content })),
      }
    },

    async collectWorkspaceMcp(workspacePath: string, userId?: string): Promise<CollectedServers> {
      const collected: CollectedServers = {
        servers: [],
        excluded: [],
        envRequiredByServer: [],
        withLostSecrets: [],
      }
      for (const entry of await listWorkspaceServers(workspacePath, userId)) {
        const excluded = whyExcluded(entry)
        if (excluded) {
          collected.excluded.push(excluded)
          continue
        }
        const { declaration, envKeys, headerKeys, hasLostSecret } = toMcpDeclaration(needs, entry)
        const { name } = declaration
        collected.servers.push(declaration)
        if (envKeys.length + headerKeys.length > 0) {
          collected.envRequiredByServer.push({ name, envKeys, headerKeys })
        }
        if (hasLostSecret) collected.withLostSecrets.push(name)
      }
      return collected
    },

    /** Those that somebody has mounted there. What employees carry along is theirs. */
    async collectWorkspaceSkills(workspacePath: string): Promise<string[]> {
      const { skills } = await needs.skills.getWorkspaceConfig(workspacePath)
      const mounted: unknown[] = Array.isArray(skills.mounted) ? skills.mounted : []
      return [...new Set(mounted.map(textOf).filter((name) => name !== ''))]
    },
  }
}

function whyExcluded({ name, cloudManaged, confirmed }: WorkspaceToolServer): ExcludedServer | null {
  if (SYSTEM_MCP_SERVER_NAMES.has(name.trim())) {
    return { name, reason: 'reserved', detail: '系统保留命名空间，蓝图不得声明' }
  }
  if (cloudManaged) {
    return { name, reason: 'cloud-managed', detail: '企业下发的 MCP 由下发通道到达，不随蓝图携带' }
  }
  if (confirmed) return null
  return { name, reason: 'unconfirmed', detail: '还没有人在本机确认过这个工具服务，不随蓝图携带' }
}
