import { isJsonObject, type JsonRecord, recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type EnvironmentProvider, getEnvFallbackSnapshot } from './environmentProvider.ts'
import { settingsChanged } from './errors.ts'
import type { GlobalSettings } from './globalSettings.ts'
import { normalizeProvider, type ProviderEntry, providerIdOf, secretRefOf } from './providerEntry.ts'
import type { KeyChanges, ProviderSecrets } from './providerSecrets.ts'
import { ensureProviderSelection } from './providerSelection.ts'
import type { SecretStore } from './secretStores.ts'
import type { SettingsDocument } from './settingsDocument.ts'

/** The settings as the page sees them: of a token only whether there is one, and where. */
export interface ClientSettings {
  config: Omit<GlobalSettings, 'agent'> & {
    agent: Omit<GlobalSettings['agent'], 'providers'> & {
      providers: (ProviderEntry & { secretConfigured: boolean; secretSource: SecretStore['type'] })[]
    }
  }
  envFallback: EnvironmentProvider | null
}

export type ClientSettingsAccess = ReturnType<typeof createClientSettings>

export function createClientSettings(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  parts: { document: SettingsDocument; secrets: ProviderSecrets },
) {
  const { document, secrets } = parts

  async function serializeSettingsForClient(): Promise<ClientSettings> {
    const settings = await ensureProviderSelection(document, secrets)
    const store = secrets.getSecretStore()
    const providers = await Promise.all(
      settings.agent.providers.map(async (entry) => ({
        ...entry,
        secretConfigured: Boolean(await secrets.getProviderSecret(entry, store)),
        secretSource: store.type,
      })),
    )
    return {
      config: { ...settings, agent: { ...settings.agent, providers } },
      envFallback: getEnvFallbackSnapshot(variables),
    }
  }

  /**
   * Saves what a page sends: the settings in `config`, or bare, and beside them the tokens to store or to
   * remove. What it leaves out stays. With the agent part locked, providers, tokens and runtime stay too.
   */
  async function saveSettingsFromClient(
    payload: JsonRecord | ((current: GlobalSettings) => JsonRecord),
    { lockAgentConfig = false } = {},
  ): Promise<ClientSettings> {
    await secrets.changeKeys(document.readStored, (keys) =>
      document.change(async (current) => {
        const sent = typeof payload === 'function' ? payload(current) : payload
        const input = isJsonObject(sent.config) ? sent.config : sent
        // A tab that was open all the while would bring back providers that are no longer wanted.
        if (input.updatedAt !== undefined && input.updatedAt !== current.updatedAt) throw settingsChanged()
        const agent = lockAgentConfig ? {} : recordOf(input.agent)
        const providers = lockAgentConfig
          ? current.agent.providers
          : await saveProviders(agent.providers, current.agent.providers, sent, keys)
        const { workspaceRootPath, autoRestartService, openWorkspaceOnLaunch } = recordOf(input.desktop)
        await document.saveDesktopBootstrapSettings({
          workspaceRootPath,
          autoRestartService,
          openWorkspaceOnLaunch,
        })
        return {
          ...current,
          ...input,
          agent: {
            ...current.agent,
            ...agent,
            providers,
            runtime: { ...current.agent.runtime, ...recordOf(agent.runtime) },
          },
          diagnostics: { ...current.diagnostics, ...recordOf(input.diagnostics) },
        }
      }),
    )
    return serializeSettingsForClient()
  }

  /** The entries to save; their tokens go to the secret store and never reach the document. */
  async function saveProviders(
    given: unknown,
    current: readonly ProviderEntry[],
    sent: JsonRecord,
    keys: KeyChanges,
  ): Promise<ProviderEntry[]> {
    const removed = Array.isArray(sent.clearSecrets) ? sent.clearSecrets : []
    const entries: ProviderEntry[] = []
    for (const entry of (Array.isArray(given) ? given : current).filter(isJsonObject)) {
      const id = providerIdOf(entry)
      const before = current.find((known) => known.id === id) ?? null
      const provider = normalizeProvider(entry, before)
      // Where a key lies is nothing that a page decides.
      provider.secretRef = secretRefOf(provider)
      const hasMoved = before !== null && before.secretRef !== provider.secretRef
      const token = tokenFor(id, sent)
      const isRemoved = token === undefined && removed.includes(id)
      // A page sends an empty text for a token that it doesn't know: the stored one stays, also when the
      // address is corrected.
      const key =
        token?.trim() || (hasMoved && !isRemoved && (await secrets.getProviderSecret(before))) || null
      if (!before || hasMoved) await keys.move(before?.secretRef ?? null, provider.secretRef, key)
      else if (key) keys.set(provider.secretRef, key)
      if (isRemoved) keys.set(provider.secretRef, null)
      entries.push(provider)
    }
    for (const { id, secretRef } of current) {
      if (!entries.some((entry) => entry.id === id)) await keys.drop(secretRef)
    }
    return entries
  }

  return {
    serializeSettingsForClient,
    saveSettingsFromClient,
    /** Whoever comes next would work at the expense of whoever has left. */
    async forgetKeys(): Promise<void> {
      const allOf = ({ agent }: GlobalSettings) => agent.providers.map(({ id }) => id)
      const warn = (error: unknown) => log.warn('[Settings] The keys of AI services stay:', messageOf(error))
      await saveSettingsFromClient((current) => ({ config: {}, clearSecrets: allOf(current) })).catch(warn)
      await secrets.forgetAll().catch(warn)
    },
    finishKeyChanges: () => secrets.changeKeys(document.readStored, async () => {}),
  }
}

function tokenFor(providerId: string, sent: JsonRecord): string | undefined {
  const inSecrets = recordOf(recordOf(sent.secrets)[providerId]).token
  const token = typeof inSecrets === 'string' ? inSecrets : recordOf(sent.providerSecrets)[providerId]
  return typeof token === 'string' ? token : undefined
}
