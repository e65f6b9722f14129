import type { Live } from '../../agent/live/index.ts'
import type { Runs } from '../../agent/runs/index.ts'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import { AppError } from '../../base/errors.ts'
import type { Ownership } from '../../host/identity/index.ts'
import {
  type ConfigDocument,
  type ConfigFiles,
  type ConfigTarget,
  DEFAULT_USER,
  type ServerPlace,
} from './configFiles.ts'
import type { McpHealth } from './health.ts'
import {
  isCloudManagedMcpEntry,
  normalizeServer,
  type RegisteredServer,
  type Servers,
  type StoredServer,
  stripMcpEntryCredentials,
  toStoredServer,
} from './serverEntry.ts'
import { assertFreeName, calledAs } from './serverNames.ts'

export interface RegistryNeeds {
  identity: Pick<Ownership, 'readProvenance'>
  live: {
    sessionRuntimeRegistry: Pick<Live['sessionRuntimeRegistry'], 'closeWithToolServer'>
    spareProcessPool: Pick<Live['spareProcessPool'], 'discardForUser'>
  }
  runs: Pick<Runs, 'forgetGrantsOfToolServer'>
}

/** Whoever may change what the organisation has delivered says so. */
interface Rights {
  allowCloudManaged?: boolean | undefined
}

export interface RemovalReport {
  name: string
  scope: 'user' | 'project'
  workspaceName: string | null
  workspaceId: string | null
  existed: boolean
  /** Only when every server of the name was meant. */
  removed?: boolean
  skipped?: boolean
  reason?: 'cloud-managed'
}

export interface QuarantineReport {
  name: string
  configPath: string
  /** They don't come back with the server. */
  credentialsStripped: boolean
}

/** The tool servers that people, plugins and the organisation have added. */
export interface Registry {
  /** Those of the user, then those of each workspace. */
  listRegisteredMcpServers(options: { userId?: string }): Promise<RegisteredServer[]>
  getRegisteredMcpServer(name: unknown, place?: ServerPlace): Promise<RegisteredServer | null>
  /** Replaces the server of that name as a whole. */
  upsertRegisteredMcpServer(server: StoredServer & ServerPlace & Rights): Promise<RegisteredServer>
  /** Without a scope wherever there is one of the name, except what the organisation has delivered. */
  removeRegisteredMcpServer(name: unknown, place?: ServerPlace & Rights): Promise<RemovalReport[]>
  /** Puts a server aside within its file, where the agent doesn't see it. Null when there is none. */
  quarantineMcpEntry(
    configPath: string,
    serverName: string,
    options?: { reason?: string; stripCredentials?: boolean },
  ): Promise<QuarantineReport | null>
  /** Everywhere, also what somebody else has put there. */
  listQuarantinedMcpEntries(): Promise<{ configPath: string; name: string; entry: StoredServer }[]>
  /** What somebody else has put there comes back, too, and waits for a yes. Null when its name is taken by now. */
  restoreMcpEntry(configPath: string, serverName: string): Promise<QuarantineReport | null>
}

/** A server as its file holds it. */
interface FoundServer {
  name: string
  entry: StoredServer
  confirmed: boolean
}

/** How long a test of a server waits when nobody says how long. */
export const DEFAULT_TIMEOUT_MS = 15_000

export function createRegistry(
  needs: RegistryNeeds,
  files: ConfigFiles,
  { forgetMcpTestResult }: Pick<McpHealth, 'forgetMcpTestResult'>,
): Registry {
  /** Anybody can write that the organisation has delivered a server; what it has delivered is confirmed. */
  function isDelivered({ scope, configPath }: ConfigTarget, name: string, entry: StoredServer): boolean {
    // A user's server may be that of everybody.
    const places = scope === 'user' ? [configPath, files.userTarget().configPath] : [configPath]
    const isConfirmed = () => places.some((place) => name in files.confirmedOf(place, { [name]: entry }))
    return isCloudManagedMcpEntry(entry) && isConfirmed()
  }

  function assertUnlocked(
    target: ConfigTarget,
    name: string,
    entry: StoredServer,
    { allowCloudManaged }: Rights,
  ): void {
    if (allowCloudManaged || !isDelivered(target, name, entry)) return
    throw new AppError('MCP_SERVER_LOCKED', '该工具服务由企业统一下发，不能在本实例手动修改。', {
      statusCode: 423,
    })
  }

  function toRecord(
    target: ConfigTarget,
    { name, entry, confirmed }: FoundServer,
    more = {},
  ): RegisteredServer {
    const { scope, workspaceId, workspaceName, workspacePath } = target
    const { name: _, scope: __, ...rest } = normalizeServer({ ...entry, name, scope })
    const { command, args, env, url, headers, injectedBy, useProxy, enableTasks, taskTools } = rest
    return {
      id: `${scope}:${workspaceName ?? 'user'}:${name}`,
      name,
      scope,
      workspaceId,
      workspaceName,
      workspacePath,
      ...more,
      ...rest,
      confirmed,
      config: {
        command,
        args,
        env,
        url,
        headers,
        injectedBy,
        useProxy,
        enableTasks,
        taskTools,
        timeout: DEFAULT_TIMEOUT_MS,
      },
    }
  }

  function readServers({ scope, configPath }: ConfigTarget, userId = DEFAULT_USER): FoundServer[] {
    const [servers, usable] =
      scope === 'user'
        ? [files.readAllUserServers(userId), files.readUserServers(userId)]
        : [files.readServersLeniently(configPath), files.readConfirmed(configPath)]
    return Object.entries(servers).map(([name, entry]) => ({ name, entry, confirmed: name in usable }))
  }

  /** Where the user's server of this name stands: what is there for everybody can be changed by anybody. */
  function ownerOf(target: ConfigTarget, name: string): ConfigTarget {
    const shared = files.userTarget()
    const findIn = (read: (configPath: string) => Servers) =>
      [target, shared].find(({ configPath }) => read(configPath)[name])
    if (target.scope === 'project') return target
    return findIn(files.readConfirmed) ?? findIn(files.readServersLeniently) ?? shared
  }

  async function listTargets(userId: string): Promise<ConfigTarget[]> {
    return [files.userTarget(userId), ...(await files.listWorkspaceTargets(userId))]
  }

  async function listRegisteredMcpServers({ userId = DEFAULT_USER }: { userId?: string }) {
    const records = (await listTargets(userId)).flatMap((target) =>
      readServers(target, userId).map((found) => {
        const provenance = needs.identity.readProvenance(found.entry)
        return toRecord(target, found, { provenance })
      }),
    )
    return annotateShadowing(records)
  }

  /** The names beside which a server has to be told apart: runs mount those of the user and of one workspace. */
  async function listNeighbours({ scope }: ConfigTarget, userId: string): Promise<string[]> {
    const workspaces = scope === 'user' ? await files.listWorkspaceTargets(userId) : []
    const mounted = workspaces.map(({ configPath }) => files.readConfirmed(configPath))
    return [files.readUserServers(userId), ...mounted].flatMap(Object.keys)
  }

  /** What is gone, or another by now, runs on in agents that only wait for their next turn. */
  async function forgetReplaced(configPath: string, name: string, userId?: string): Promise<void> {
    await files.forgetReplacedServer(configPath, name)
    needs.live.sessionRuntimeRegistry.closeWithToolServer(name)
    needs.runs.forgetGrantsOfToolServer(calledAs(name))
    if (userId) needs.live.spareProcessPool.discardForUser(userId, 'tool_server_gone')
  }

  async function removeFrom(
    target: ConfigTarget,
    name: string,
    rights: Rights & { userId?: string | undefined },
  ) {
    let existed = false
    await files.changeDocument(target.configPath, ({ mcpServers }) => {
      const entry = mcpServers[name]
      if (!entry) return false
      assertUnlocked(target, name, entry, rights)
      existed = true
      delete mcpServers[name]
    })
    const { scope, workspaceName, workspaceId, workspacePath, configPath } = target
    if (existed) await forgetReplaced(configPath, name, rights.userId)
    if (existed) await forgetMcpTestResult({ name, scope, workspacePath: workspacePath ?? '' })
    return { name, scope, workspaceName, workspaceId, existed }
  }

  return {
    listRegisteredMcpServers,

    async getRegisteredMcpServer(given, place = {}) {
      const name = textOf(given)
      if (!name) return null
      const { userId, scope } = place
      if (!scope) {
        const all = await listRegisteredMcpServers({ ...(userId && { userId }) })
        const namesakes = all.filter((each) => each.name === name)
        const found = namesakes.find(({ confirmed }) => confirmed) ?? namesakes[0]
        if (!found) return null
        const { provenance: _, shadows: __, shadowedBy: ___, ...record } = found
        return record
      }
      const target = await files.findTarget(place)
      const found = readServers(target, userId).find((each) => each.name === name)
      return found ? toRecord(target, found) : null
    },

    async upsertRegisteredMcpServer(given) {
      const { userId = DEFAULT_USER, workspaceId, workspaceName, workspacePath } = given
      const name = requireName(given.name)
      const place = { userId, scope: given.scope, workspaceId, workspaceName, workspacePath }
      const target = await files.findTarget(place)
      const server = normalizeServer({ ...given, name, scope: target.scope })
      if (server.cloudManaged && !needs.identity.readProvenance(server)) {
        throw new AppError('MCP_WITHOUT_PROVENANCE', `云端下发的 MCP 缺少归属标记（${name}）`, {
          statusCode: 400,
        })
      }
      const stored = toStoredServer(server)
      const neighbours = await listNeighbours(target, userId)
      let isReplaced = false
      await files.changeDocument(target.configPath, async ({ mcpServers }) => {
        // What is there for everybody stands in another file, and is locked there.
        const ofUser = target.scope === 'user' ? files.readUserServers(userId)[name] : undefined
        const present = ofUser ?? mcpServers[name]
        if (present) assertUnlocked(target, name, present, given)
        const confirmed = files.confirmedOf(target.configPath, mcpServers)
        if (server.cloudManaged) assertNotOwn(name, confirmed[name])
        if (!ofUser && !confirmed[name]) assertFreeName(name, [...neighbours, ...Object.keys(confirmed)])
        isReplaced = name in mcpServers
        await files.confirmServer(target.configPath, name, stored, mcpServers[name])
        mcpServers[name] = stored
      })
      if (isReplaced) await forgetReplaced(target.configPath, name, userId)
      return toRecord(target, { name, entry: stored, confirmed: true })
    },

    async removeRegisteredMcpServer(given, place = {}) {
      const name = requireName(given)
      const { userId = DEFAULT_USER, allowCloudManaged } = place
      if (place.scope) {
        return [await removeFrom(ownerOf(await files.findTarget(place), name), name, place)]
      }
      // All of it is settled before the first file changes, so that a locked server stops nothing halfway.
      const everywhere = [...new Set([userId, DEFAULT_USER])].map((id) => files.userTarget(id))
      const steps = [...everywhere, ...(await files.listWorkspaceTargets(userId))].flatMap((target) => {
        const entry = files.readServersLeniently(target.configPath)[name]
        return entry ? [{ target, isLocked: !allowCloudManaged && isDelivered(target, name, entry) }] : []
      })
      const reports: RemovalReport[] = []
      for (const { target, isLocked } of steps) {
        if (isLocked) {
          const { scope, workspaceName, workspaceId } = target
          const skipped = { removed: false, skipped: true, reason: 'cloud-managed' } as const
          reports.push({ name, scope, workspaceName, workspaceId, existed: true, ...skipped })
          continue
        }
        const report = await removeFrom(target, name, place)
        reports.push({ ...report, removed: report.existed, skipped: false })
      }
      return reports
    },

    async quarantineMcpEntry(configPath, serverName, options = {}) {
      const { reason: quarantineReason = 'org-migration', stripCredentials = true } = options
      let report: QuarantineReport | null = null
      await files.changeDocument(configPath, async (document) => {
        const found = document.mcpServers[serverName]
        if (!found) return false
        const { entry, stripped } = stripCredentials
          ? stripMcpEntryCredentials(found)
          : { entry: found, stripped: false }
        const marks = {
          quarantineReason,
          quarantinedAt: new Date().toISOString(),
          credentialsStripped: stripped,
        }
        const isConfirmed = serverName in files.confirmedOf(configPath, { [serverName]: found })
        if (isConfirmed) await files.noteAside(configPath, serverName, entry)
        document.kavroQuarantine = {
          mcpServers: { ...quarantined(document), [serverName]: { ...entry, ...marks } },
        }
        delete document.mcpServers[serverName]
        report = { name: serverName, configPath, credentialsStripped: stripped }
      })
      if (report) await forgetReplaced(configPath, serverName)
      return report
    },

    async listQuarantinedMcpEntries() {
      return (await files.listWorkspaceTargets(DEFAULT_USER)).flatMap(({ configPath }) =>
        Object.entries(files.readQuarantined(configPath)).map(([name, entry]) => ({
          configPath,
          name,
          entry,
        })),
      )
    },

    async restoreMcpEntry(configPath, serverName) {
      let report: QuarantineReport | null = null
      await files.changeDocument(configPath, async (document) => {
        const { [serverName]: found, ...others } = quarantined(document)
        if (!isJsonObject(found) || document.mcpServers[serverName]) return false
        const { quarantineReason: _, quarantinedAt: __, credentialsStripped, ...entry } = found
        if (files.wasSetAside(configPath, serverName, entry)) {
          await files.confirmServer(configPath, serverName, entry)
        }
        document.mcpServers[serverName] = entry
        if (Object.keys(others).length > 0) document.kavroQuarantine = { mcpServers: others }
        else delete document.kavroQuarantine
        report = { name: serverName, configPath, credentialsStripped: credentialsStripped === true }
      })
      if (report) await files.forgetAside(configPath, serverName)
      return report
    },
  }
}

/** What people have added under a name stays theirs, whatever the organisation delivers under the same. */
function assertNotOwn(name: string, present: StoredServer | undefined): void {
  if (!present || isCloudManagedMcpEntry(present)) return
  throw new AppError('MCP_NAME_TAKEN', `已有自己添加的同名工具服务（${name}），保留原样`, { statusCode: 409 })
}

function quarantined({ kavroQuarantine }: ConfigDocument): Record<string, unknown> {
  const servers = isJsonObject(kavroQuarantine) ? kavroQuarantine.mcpServers : undefined
  return isJsonObject(servers) ? servers : {}
}

function requireName(given: unknown): string {
  const name = textOf(given)
  if (name) return name
  throw new AppError('MCP_NAME_REQUIRED', 'Server name is required', { statusCode: 400 })
}

/** In its workspace a server stands before the user's of the same name. One that nobody has confirmed hides none. */
function annotateShadowing(records: RegisteredServer[]): RegisteredServer[] {
  const usable = records.filter(({ confirmed }) => confirmed)
  const groups = Map.groupBy(usable, ({ name }) => name)
  return records.map((record) => {
    const group = groups.get(record.name) ?? []
    if (!record.confirmed || group.length === 1) return record
    const idsOf = (wanted: RegisteredServer['scope']) =>
      group.filter(({ scope }) => scope === wanted).map(({ id }) => id)
    return record.scope === 'project'
      ? { ...record, shadows: idsOf('user'), shadowedBy: null }
      : { ...record, shadows: [], shadowedBy: idsOf('project')[0] ?? null }
  })
}
