/*
 * Carries out the three ways in which a user settles on a provider: activating an existing entry,
 * importing the one from the environment, and completing the first-run step. Activation changes
 * the settings document directly and then serializes it. The other two build a new provider list
 * from the current settings and hand it, with the token kept apart from the entries, to
 * `saveSettingsFromClient`. They share `activated` for the entry's state and `chosen` for the
 * agent's, so that the entry and `activeProviderId` name the same preset.
 */
import { type JsonRecord, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { ClientSettings, ClientSettingsAccess } from './clientSettings.ts'
import { getEnvFallbackSnapshot, readEnvironmentToken } from './environmentProvider.ts'
import {
  envProviderMissing,
  providerIncomplete,
  providerSwitchedOff,
  providerUnknown,
  providerUnsupported,
} from './errors.ts'
import { type ProviderPreset, presetOfType } from './providerPresets.ts'
import type { ProviderSecrets } from './providerSecrets.ts'
import { findReplacement } from './providerSelection.ts'
import type { SettingsDocument } from './settingsDocument.ts'

/** The single steps with which a user chooses a provider, each answered with the settings for the page. */
export function createProviderChanges(
  { variables }: Pick<Environment, 'variables'>,
  parts: { document: SettingsDocument; secrets: ProviderSecrets; clientSettings: ClientSettingsAccess },
) {
  const { document, secrets, clientSettings } = parts

  return {
    /** Refuses an entry in whose place another one would answer: nobody chose that one. */
    async activateProvider(providerId: string): Promise<ClientSettings> {
      // The checks run inside the change, on the settings that it is about to replace; a refusal
      // throws before a new state is returned.
      await document.change(async (current) => {
        const entry = current.agent.providers.find(({ id }) => id === providerId)
        if (!entry) throw providerUnknown()
        if (!entry.enabled) throw providerSwitchedOff(entry.label)
        const next = { ...current, agent: { ...current.agent, activeProviderId: providerId } }
        // The search is given `next`, not `current`: it has to judge the selection as it would be
        // with this entry active.
        if (await findReplacement(next, secrets)) throw providerIncomplete(entry.label)
        return next
      })
      return clientSettings.serializeSettingsForClient()
    },

    /** Turns the provider that the environment describes into the entry of its type. */
    async importEnvSettings(): Promise<ClientSettings> {
      const found = getEnvFallbackSnapshot(variables)
      // A snapshot that is found but not enabled is refused like a missing one.
      if (!found?.enabled) throw envProviderMissing()
      // An endpoint that nobody recognises gets the entry that speaks the plain protocol.
      const preset = presetOfType(found.type) ?? presetOfType('zhipu-glm')!
      return clientSettings.saveSettingsFromClient((current) => {
        // Only the entry with the preset's id is rewritten. The environment's address and
        // authentication type replace its own, while its model stays when the environment names
        // none.
        const providers = current.agent.providers.map((entry) =>
          entry.id === preset.providerId
            ? {
                ...entry,
                ...activated(preset),
                baseUrl: found.baseUrl,
                authType: found.authType,
                model: found.model || entry.model,
              }
            : entry,
        )
        // The token is filed under the preset's id, which is also the id of the rewritten entry,
        // and is read by the same `authType` that the entry receives.
        return {
          config: { agent: chosen(current.agent, preset, providers) },
          providerSecrets: { [preset.providerId]: readEnvironmentToken(variables, found.authType) },
        }
      })
    },

    /** The provider step of the first-run flow. */
    async saveOnboardingProviderConfig(input: JsonRecord): Promise<ClientSettings> {
      const preset = presetOfType(input.providerType)
      if (!preset) throw providerUnsupported()
      const baseUrl = textOf(input.baseURL) || textOf(input.baseUrl) || preset.baseUrl
      const token = textOf(input.apiKey) || textOf(input.token)
      // Presence counts, not content: `model: ''` is kept as an explicit choice of no model,
      // whereas an input without the field gets the preset's default.
      const namesModel = 'model' in input
      const model = namesModel ? textOf(input.model) : preset.defaultModel
      return clientSettings.saveSettingsFromClient((current) => {
        // An entry of the same type under another id takes the preset's id, because
        // `activeProviderId` and the token's key both use that one. The remaining entries lose
        // their default mark.
        const providers = current.agent.providers.map((entry) =>
          entry.id === preset.providerId || entry.type === preset.providerType
            ? {
                ...entry,
                ...activated(preset),
                id: preset.providerId,
                type: preset.providerType,
                label: textOf(input.label) || preset.label,
                baseUrl,
                authType: preset.authType,
                model: namesModel ? model : model || entry.model,
              }
            : { ...entry, isDefault: false },
        )
        const agent = chosen(current.agent, preset, providers)
        return {
          config: { agent: { ...agent, runtime: { defaultModel: model } } },
          providerSecrets: { [preset.providerId]: token },
        }
      })
    },
  }
}

/**
 * Spread after the stored entry, so these values override its own; what a caller lists after the
 * spread, such as the user's label, wins in turn.
 */
const activated = (preset: ProviderPreset) => ({
  label: preset.label,
  enabled: true,
  isDefault: true,
  status: 'active',
})

/**
 * Other fields of the agent are kept. The caller passes the list already rewritten, since this
 * only points `activeProviderId` at the preset and doesn't look whether the list holds it.
 */
const chosen = <Agent extends object, Providers>(
  agent: Agent,
  preset: ProviderPreset,
  providers: Providers,
) => ({
  ...agent,
  providerMode: 'custom',
  activeProviderId: preset.providerId,
  providers,
})
