import type { GlobalSettings } from './globalSettings.ts'
import type { ProviderEntry } from './providerEntry.ts'
import type { ProviderSecrets } from './providerSecrets.ts'
import type { SettingsDocument } from './settingsDocument.ts'

/**
 * The settings with an active provider that can be used, if any can: when the chosen one has no token or no
 * address, the first complete entry takes its place and is saved.
 */
export async function ensureProviderSelection(
  document: SettingsDocument,
  secrets: ProviderSecrets,
): Promise<GlobalSettings> {
  const { settings, intact } = await document.load()
  // Defaults that stand in for an unreadable document must not replace it.
  if (!intact || !(await findReplacement(settings, secrets))) return settings
  return document.change(async (current) => {
    const replacement = await findReplacement(current, secrets)
    if (!replacement) return undefined
    const providers = current.agent.providers.map((entry) =>
      entry.id === replacement.id
        ? { ...entry, enabled: true, isDefault: true }
        : { ...entry, isDefault: false },
    )
    return { ...current, agent: { ...current.agent, providers, activeProviderId: replacement.id } }
  }, 'refuse')
}

/** Null when the active provider can be used, and when no entry can. */
export async function findReplacement(
  { agent }: GlobalSettings,
  secrets: ProviderSecrets,
): Promise<ProviderEntry | null> {
  const store = secrets.getSecretStore()
  const isComplete = async (entry: ProviderEntry) =>
    entry.baseUrl !== '' && Boolean(await secrets.getProviderSecret(entry, store))
  const active = agent.providers.find((entry) => entry.id === agent.activeProviderId)
  if (active?.enabled && (await isComplete(active))) return null
  for (const entry of agent.providers) {
    if (await isComplete(entry)) return entry
  }
  return null
}
