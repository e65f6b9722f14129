import type { FastifyPluginAsync } from 'fastify'
import type { JsonRecord } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { AiUser, ResolvedAiConfig } from './aiConfiguration.ts'
import { type ClientSettings, createClientSettings } from './clientSettings.ts'
import { type AgentRuntimeEnv, type ConfigResolverNeeds, createConfigResolver } from './configResolver.ts'
import { createDesktopSettingsFile, type DesktopBootstrapSettings } from './desktopSettings.ts'
import { type FlagContext, getRuntime30FlagSnapshot, type RuntimeFlagSnapshot } from './featureFlags.ts'
import type { GlobalSettings } from './globalSettings.ts'
import {
  createOrganisationProvider,
  type KavroAiStatus,
  type OrganisationProviderNeeds,
} from './organisationProvider.ts'
import { createProviderChanges } from './providerChanges.ts'
import { type ProviderPreset, presetOfType } from './providerPresets.ts'
import {
  type ConnectionTestResult,
  type ProviderDescription,
  testProviderConnection,
} from './providerRequest.ts'
import { createProviderSecrets } from './providerSecrets.ts'
import { createSettingsRoutes, type SettingsRoutesNeeds } from './routes.ts'
import { createFileSecretStore, createKeychainSecretStore, type SecretStore } from './secretStores.ts'
import { createSettingsDocument } from './settingsDocument.ts'

export type { ResolvedAiConfig } from './aiConfiguration.ts'
export type { AgentRuntimeEnv } from './configResolver.ts'
export type { RuntimeFlagSnapshot } from './featureFlags.ts'

export type SettingsNeeds = ConfigResolverNeeds & OrganisationProviderNeeds & SettingsRoutesNeeds

/** The machine's settings, its AI providers with their tokens, and the provider that answers each user. */
export interface Settings {
  routes: FastifyPluginAsync

  /** Removes the keys that a kill or a full disk has left of providers at other addresses. */
  finishKeyChanges(): Promise<void>
  loadGlobalSettings(): Promise<GlobalSettings>
  /** The settings as the page sees them, never with a token. May first choose a provider that works. */
  serializeSettingsForClient(): Promise<ClientSettings>
  saveSettingsFromClient(
    payload: JsonRecord,
    options?: { lockAgentConfig?: boolean },
  ): Promise<ClientSettings>
  loadDesktopBootstrapSettings(): Promise<DesktopBootstrapSettings>
  /** Null when the server doesn't run under the desktop shell. */
  saveDesktopBootstrapSettings(input: JsonRecord): Promise<DesktopBootstrapSettings | null>
  /** Stores the chosen data folder, on which the desktop shell starts the server the next time. */
  updateDesktopWorkspaceRootPath(path: string): Promise<ClientSettings>

  /** What the first-run flow offers for a provider type; null for a type that it doesn't offer. */
  getSupportedOnboardingProviderConfig(providerType: unknown): ProviderPreset | null
  saveOnboardingProviderConfig(input: JsonRecord): Promise<ClientSettings>
  testProviderConnection(provider: ProviderDescription): Promise<ConnectionTestResult>

  /** The provider that answers a user, or the machine's own without one. */
  resolveAiConfig(user?: AiUser | null): Promise<ResolvedAiConfig>
  resolveKavroAiConfig(user: AiUser): ResolvedAiConfig | null
  getKavroAiStatus(user: AiUser): KavroAiStatus
  /** Fails with `AI_SERVICE_NOT_CONFIGURED` and a sentence for the user when no run could start. */
  ensureAgentRuntimeConfigured(user?: AiUser | null): Promise<void>
  buildAgentRuntimeEnv(user?: AiUser | null): Promise<AgentRuntimeEnv>
  getRuntime30FlagSnapshot(context?: FlagContext): RuntimeFlagSnapshot

  /** For neighbours that keep secrets in places of their own. */
  createFileSecretStore(path: string): SecretStore
  /** Only macOS has one. */
  createKeychainSecretStore(): SecretStore
}

export function createSettings(env: Environment, needs: SettingsNeeds): Settings {
  const desktopFile = createDesktopSettingsFile(env)
  const document = createSettingsDocument(env, desktopFile)
  const secrets = createProviderSecrets(env)
  const clientSettings = createClientSettings(env, { document, secrets })
  const providerChanges = createProviderChanges(env, { document, secrets, clientSettings })
  const organisation = createOrganisationProvider(env, needs)
  const resolver = createConfigResolver(env, needs, { document, secrets, organisation })
  env.departures.owner.add(clientSettings.forgetKeys)

  return {
    routes: createSettingsRoutes(env, needs, {
      document,
      secrets,
      clientSettings,
      providerChanges,
      resolver,
    }),

    finishKeyChanges: clientSettings.finishKeyChanges,
    loadGlobalSettings: document.loadGlobalSettings,
    serializeSettingsForClient: clientSettings.serializeSettingsForClient,
    saveSettingsFromClient: clientSettings.saveSettingsFromClient,
    loadDesktopBootstrapSettings: desktopFile.load,
    saveDesktopBootstrapSettings: document.saveDesktopBootstrapSettings,
    async updateDesktopWorkspaceRootPath(path) {
      await document.saveDesktopBootstrapSettings({ workspaceRootPath: path })
      return clientSettings.serializeSettingsForClient()
    },

    getSupportedOnboardingProviderConfig: presetOfType,
    saveOnboardingProviderConfig: providerChanges.saveOnboardingProviderConfig,
    testProviderConnection: (provider) => testProviderConnection(provider),

    resolveAiConfig: resolver.resolveAiConfig,
    resolveKavroAiConfig: organisation.resolveKavroAiConfig,
    getKavroAiStatus: organisation.getKavroAiStatus,
    ensureAgentRuntimeConfigured: resolver.ensureAgentRuntimeConfigured,
    buildAgentRuntimeEnv: resolver.buildAgentRuntimeEnv,
    getRuntime30FlagSnapshot,

    createFileSecretStore: (path) => createFileSecretStore(env, path),
    createKeychainSecretStore: () => createKeychainSecretStore(env),
  }
}
