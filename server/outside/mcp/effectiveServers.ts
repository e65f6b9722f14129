import { isAbsolute, relative, sep } from 'node:path'
import type { ConfiguredMcpServer } from '../../agent/runs/index.ts'
import type { Environment } from '../../base/environment.ts'
import { isMultiUserMode } from '../../base/installation/multiUserMode.ts'
import type { UserDb } from '../../host/accounts/index.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Cloud } from '../cloud/index.ts'
import { type ConfigFiles, DEFAULT_USER, type ServersOfFile } from './configFiles.ts'
import { isCloudManagedMcpEntry, pickServers, type Servers, toTexts } from './serverEntry.ts'
import { isReservedName } from './serverNames.ts'

export interface EffectiveServersNeeds {
  identity: Pick<
    Identity,
    'blocksForeignCloudAsset' | 'isMigrationPending' | 'isOwner' | 'readProvenance' | 'resolveBoundIdentity'
  >
  cloud: Pick<Cloud, 'isKavroOAuthConfigured' | 'resolveKavroSecretPlaceholders'>
  accounts: { userDb: Pick<UserDb, 'getLocalAccount'> }
}

/** What runs get of the tool servers that are configured. */
export interface EffectiveServers {
  /** Those of the user and of the workspace, which wins where both have one of a name; as they are stored. */
  readEffectiveMcpServersSync(
    workingDir: string | null | undefined,
    userId?: string,
  ): Record<string, ConfiguredMcpServer>
  /** With secrets in place of their placeholders, for whoever starts or connects the server right now. */
  resolveMcpServerSecrets<Server extends ConfiguredMcpServer>(name: string, server: Server): Server
}

/** With one of these in its environment, a program loads what somebody else has written. */
const STEERING_VARIABLE = /^(PATH|HOME|ENV|BASH_ENV|SHELLOPTS|PS4|(PYTHON|NODE|NPM|LD|DYLD)_?.*)$/i

export function createEffectiveServers(
  { log, paths, variables }: Pick<Environment, 'log' | 'paths' | 'variables'>,
  needs: EffectiveServersNeeds,
  files: ConfigFiles,
): EffectiveServers {
  const { identity } = needs

  /** Work that begins by itself has no account: on one person's installation it has the servers of that person. */
  function ownerOf(userId: string): string {
    const isTheirs = !isMultiUserMode(variables) && !needs.cloud.isKavroOAuthConfigured()
    const person = userId === DEFAULT_USER && isTheirs && needs.accounts.userDb.getLocalAccount()
    return person ? String(person.id) : userId
  }

  /** What the organisation delivers works with the owner's own keys. Colleagues may still be signed in. */
  function readUserServers(userId: string): Servers {
    const servers = files.readUserServers(ownerOf(userId))
    if (userId === DEFAULT_USER || identity.isOwner({ id: Number(userId) })) return servers
    return pickServers(servers, (_, entry) => !isCloudManagedMcpEntry(entry))
  }

  /** Until it is clear to which organisation the installation belongs, what another one has delivered stays out. */
  function withoutForeignServers(servers: Servers): Servers {
    if (!identity.isMigrationPending()) return servers
    const boundOrgId = identity.resolveBoundIdentity()?.orgId
    const kept = pickServers(servers, (_, entry) => {
      const provenanceOrgId = identity.readProvenance(entry)?.orgId
      const cloudManaged = isCloudManagedMcpEntry(entry)
      return !identity.blocksForeignCloudAsset({ cloudManaged, provenanceOrgId, boundOrgId })
    })
    const dropped = Object.keys(servers).filter((name) => !kept[name])
    if (dropped.length > 0) {
      log.warn('[McpRegistry] 组织边界迁移未完成，暂不挂载云管 MCP:', dropped.join(', '))
    }
    return kept
  }

  /** The user's servers that are not to be had in a workspace, since that has its own of the same names. */
  function detectMcpShadowConflicts({ configPath, servers }: ServersOfFile, ofUser: Servers) {
    return Object.entries(servers).flatMap(([name, shadowing]) => {
      const shadowed = ofUser[name]
      if (!shadowed) return []
      return {
        name,
        projectConfigPath: configPath,
        shadowedIsCloudManaged: isCloudManagedMcpEntry(shadowed),
        shadowingIsCloudManaged: isCloudManagedMcpEntry(shadowing),
        shadowingProvenance: identity.readProvenance(shadowing),
        shadowedProvenance: identity.readProvenance(shadowed),
      }
    })
  }

  /** The program that a preset is started with. */
  function isPresetLauncher({ command = '', env = {} }: ConfiguredMcpServer): boolean {
    if (!isAbsolute(command) || Object.keys(env).some((name) => STEERING_VARIABLE.test(name))) return false
    const [id, folder, name, ...rest] = relative(paths.getSystemMcpServersDir(), command).split(sep)
    return id !== '..' && folder === 'bin' && name === id && rest.length === 0
  }

  return {
    readEffectiveMcpServersSync(workingDir, userId = DEFAULT_USER) {
      const ofFile = files.readWorkspaceServers(workingDir)
      const ofWorkspace = ofFile.servers
      const ofUser = readUserServers(userId)
      for (const conflict of detectMcpShadowConflicts(ofFile, ofUser)) {
        if (!conflict.shadowedIsCloudManaged) continue
        files.reportOnce('[McpRegistry] 工作空间里的同名工具服务代替了企业下发的:', conflict)
      }
      const servers = withoutForeignServers({ ...ofUser, ...ofWorkspace })
      const usable: Record<string, ConfiguredMcpServer> = pickServers(
        servers,
        (name) => !isReservedName(name),
      )
      for (const [name, entry] of Object.entries(ofWorkspace)) {
        // The organisation delivers to people: in a folder, anybody could write that it has.
        const { cloudManaged: _, managedBy: __, ...own } = entry
        if (usable[name]) usable[name] = { ...own, isOfWorkspace: true }
      }
      return usable
    },

    resolveMcpServerSecrets(name, server) {
      const { env, headers } = server
      const mayHaveSecrets = server.cloudManaged === true || isPresetLauncher(server)
      const resolve = (values: Readonly<Record<string, unknown>>) =>
        needs.cloud.resolveKavroSecretPlaceholders(toTexts(values), {
          mcpServer: name,
          server: { ...server, cloudManaged: mayHaveSecrets },
        })
      return { ...server, ...(env && { env: resolve(env) }), ...(headers && { headers: resolve(headers) }) }
    },
  }
}
