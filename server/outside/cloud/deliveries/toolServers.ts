/*
 * Registers the organisation's tool servers in the shared file and keeps their secrets in the
 * secret store. `install` takes one of two ways: a definition with a URL is registered as a remote
 * server, any other has its package installed first. Both end in `register`, which runs through
 * `putInPlace`. Configurations that are built here carry references or placeholders, while the
 * values travel separately as `sealed`. Withdrawing and leaving remove only entries that are
 * marked as cloud managed.
 */
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import { isPlainName } from '../../../base/files/pathInside.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Connectors } from '../../connectors/index.ts'
import type { Mcp } from '../../mcp/index.ts'
import type { SecretStore } from '../secretStore.ts'
import type { Channel, Owner } from './channel.ts'

export interface ToolServersNeeds {
  connectors: Pick<Connectors, 'buildConnectorKavroMetadata'>
  identity: Pick<Identity, 'boundUserFor' | 'resolveBoundIdentity' | 'stampProvenance'>
  mcp: Pick<
    Mcp,
    | 'buildRemoteMcpServerConfig'
    | 'buildServerConfigFromDefinition'
    | 'getRegisteredMcpServer'
    | 'installPresetRuntime'
    | 'listRegisteredMcpServers'
    | 'removeRegisteredMcpServer'
    | 'upsertRegisteredMcpServer'
  >
}

type Fields = Record<string, unknown>

/** In the file that all users share. */
const FOR_EVERYBODY = { scope: 'user', userId: 'default', allowCloudManaged: true } as const

/** Tool servers: remote ones, and packages that are installed here. A run knows each by its key. */
export function createToolServers(needs: ToolServersNeeds, secrets: SecretStore): Channel {
  const { mcp, identity } = needs

  /** Their own file lies above that of everybody: what they have added there stays in force. */
  async function assertNotOwn(name: string, owner: Owner): Promise<void> {
    // Without a bound user there is no file of their own to compare with. An entry there that
    // isn't confirmed, or that the cloud manages, is no conflict either.
    const user = identity.boundUserFor(owner)
    if (!user) return
    const present = await mcp.getRegisteredMcpServer(name, { scope: 'user', userId: String(user.id) })
    if (!present?.confirmed || present.cloudManaged) return
    throw new AppError('MCP_NAME_TAKEN', `已有自己添加的同名工具服务（${name}），保留原样`)
  }

  async function register(
    { key, entry }: { key: string; entry: Fields },
    owner: Owner,
    { type, config }: { type: string; config: Fields },
    sealed: Record<string, string>,
  ): Promise<void> {
    await assertNotOwn(key, owner)
    // Comes after the name check, so a refused server leaves the stored secrets alone, and before
    // the registration, so that an entry isn't written while the secrets it refers to are still
    // missing.
    await secrets.replaceServerSecrets({ orgId: owner.orgId, id: key }, sealed, config)
    const stamp = { ...owner, sourceKey: key, materializedBy: 'provisioning' }
    // The order of the spreads counts: scope, user, name and type follow `config` and override
    // whatever it says about them.
    await mcp.upsertRegisteredMcpServer({
      ...config,
      ...FOR_EVERYBODY,
      name: key,
      type,
      cloudManaged: true,
      managedBy: 'kavro-cloud',
      installationId: key,
      kavro: {
        ...needs.connectors.buildConnectorKavroMetadata(entry, key),
        provenance: identity.stampProvenance(stamp),
      },
    })
  }

  const isDelivered = ({ scope, cloudManaged }: { scope: string; cloudManaged?: true }) =>
    scope === 'user' && cloudManaged === true

  return {
    async install(delivery, { owner, putInPlace, say }) {
      const { key, entry } = delivery
      // Some entries wrap their definition, others are the definition themselves.
      const definition = isJsonObject(entry.definition) ? entry.definition : entry
      const given = isJsonObject(entry.secrets) ? entry.secrets : {}
      const referTo = (field: string) =>
        secrets.buildKavroSecretRef({ orgId: owner.orgId, kind: 'mcp', id: key, field })

      if (textOf(definition.url) || (isJsonObject(definition.mcp) && textOf(definition.mcp.url))) {
        const secretRef = referTo('authorization')
        const remote = mcp.buildRemoteMcpServerConfig(key, definition, { secrets: given, secretRef })
        // Without a reference nothing is sealed, and `register` then replaces the server's earlier
        // secrets with none.
        const sealed = remote.secretRef ? { [remote.secretRef]: remote.secretValue } : {}
        await putInPlace(() => register(delivery, owner, remote.template, sealed))
        return
      }
      // It names a folder.
      if (!isPlainName(key)) throw new AppError('INVALID_KEY', `不能作为工具服务的名称：${key}`)
      // Checked here already, so that no package is installed for a name that is taken. `register`
      // checks again, because the person may have added theirs while the installation ran.
      await assertNotOwn(key, owner)
      // Each secret gets its own reference. Given `{ TOKEN: 'abc' }`, the definition below sees
      // only the placeholder for TOKEN's reference, and `abc` goes into `sealed` under that same
      // reference.
      const values = Object.entries(given).map(([name, value]) => ({ name, value, ref: referTo(name) }))
      const { template, ...preset } = mcp.buildServerConfigFromDefinition(key, definition, {
        ...(isJsonObject(entry.config) && { config: entry.config }),
        secrets: Object.fromEntries(
          values.map(({ name, ref }) => [name, secrets.buildKavroSecretPlaceholder(ref)]),
        ),
      })
      const installed = await mcp.installPresetRuntime(key, {
        definition: { ...preset, template: { ...template, scope: 'user' } },
        onProgress: ({ message }) => message && say(message),
      })
      // Values are stored as text: 42 becomes `'42'`, and null or undefined an empty text.
      const sealed = Object.fromEntries(values.map(({ ref, value }) => [ref, String(value ?? '')]))
      await putInPlace(() => register(delivery, owner, installed.template, sealed))
    },

    async isHere(key) {
      // Something that a person has put into the shared file under the same key doesn't count as
      // delivered.
      const present = await mcp.getRegisteredMcpServer(key, FOR_EVERYBODY)
      return Boolean(present?.confirmed && present.cloudManaged)
    },

    async withdraw(key, owner) {
      const present = await mcp.getRegisteredMcpServer(key, FOR_EVERYBODY)
      if (present && isDelivered(present)) await mcp.removeRegisteredMcpServer(key, FOR_EVERYBODY)
      // Done even when the entry is gone or isn't the cloud's, so that no secrets of this delivery
      // outlast it.
      await secrets.replaceServerSecrets({ orgId: owner.orgId, id: key }, {}, {})
    },

    async leaveOthers(presentOrgId) {
      // Earlier versions have delivered into the member's own file.
      const user = identity.boundUserFor(identity.resolveBoundIdentity())
      // For a bound user with id 7 the place has `userId: '7'`, without one `'default'`. Listing
      // and removing must use the same place, or the removal would look in another file.
      const place = { ...FOR_EVERYBODY, ...(user && { userId: String(user.id) }) }
      for (const server of await mcp.listRegisteredMcpServers(place)) {
        const { orgId } = server.provenance ?? {}
        // An entry whose provenance names no organisation stays, as it can't be told whose it is.
        if (!isDelivered(server) || !orgId || orgId === presentOrgId) continue
        await mcp.removeRegisteredMcpServer(server.name, place)
        // Forgets the secrets of the whole organisation, not just of this server. Its other
        // delivered servers in this list go in the same loop.
        await secrets.forgetOrganisationSecrets(orgId)
      }
    },
  }
}
