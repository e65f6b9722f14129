import type { Live } from '../../agent/live/index.ts'
import type { Environment } from '../../base/environment.ts'
import { type AiUser, maskToken, type ResolvedAiConfig } from './aiConfiguration.ts'
import { getEnvFallbackSnapshot, readEnvironmentToken } from './environmentProvider.ts'
import { AiServiceNotConfiguredError, KavroAiConfigurationError } from './errors.ts'
import type { createOrganisationProvider } from './organisationProvider.ts'
import { buildProviderEnv } from './providerEnvironment.ts'
import type { ProviderSecrets } from './providerSecrets.ts'
import { ensureProviderSelection } from './providerSelection.ts'
import type { SettingsDocument } from './settingsDocument.ts'

export interface ConfigResolverNeeds {
  live: Pick<Live, 'filterHostEnvForAgent'>
}

/** What a page may know of a resolved configuration. */
type EffectiveAgentConfig = Omit<ResolvedAiConfig, 'env'> & { code?: string; message?: string }

export interface AgentRuntimeEnv {
  /** The whole environment of the agent program. */
  env: Record<string, string>
  resolved: Omit<ResolvedAiConfig, 'env'>
  /** Whether a model named by the server's own `ANTHROPIC_MODEL` may serve: no provider has decided. */
  hostModelMayServe: boolean
}

/** Switches that lead the agent program past its provider, to an account that the machine has elsewhere. */
const otherBackend =
  /^CLAUDE_CODE_USE_(BEDROCK|VERTEX|FOUNDRY|MANTLE|GATEWAY|ANTHROPIC_AWS|ANTHROPIC_GOOGLE_CLOUD)$/i

/** Finds the provider that answers a user, for agent runs and for direct model calls alike. */
export function createConfigResolver(
  { variables }: Pick<Environment, 'variables'>,
  needs: ConfigResolverNeeds,
  parts: {
    document: SettingsDocument
    secrets: ProviderSecrets
    organisation: ReturnType<typeof createOrganisationProvider>
  },
) {
  /** A member of an organisation gets its provider or an error, never another identity. */
  async function resolveAiConfig(user: AiUser | null = null): Promise<ResolvedAiConfig> {
    return user?.auth_mode === 'kavro-cloud'
      ? parts.organisation.requireKavroAiConfig(user)
      : resolveLocalAiConfig()
  }

  async function resolveLocalAiConfig(): Promise<ResolvedAiConfig> {
    const { agent } = await ensureProviderSelection(parts.document, parts.secrets)
    const active = agent.providers.find((entry) => entry.id === agent.activeProviderId)
    const token = active?.enabled && active.baseUrl ? await parts.secrets.getProviderSecret(active) : null
    if (active && token) {
      return {
        source: 'settings',
        providerId: active.id,
        providerType: active.type,
        baseUrl: active.baseUrl,
        maskedToken: maskToken(token),
        capabilities: active.capabilities,
        runtime: { ...agent.runtime, defaultModel: active.model || agent.runtime.defaultModel },
        locked: false,
        env: buildProviderEnv(active, token),
      }
    }
    const fallback = getEnvFallbackSnapshot(variables)
    if (fallback?.enabled) {
      const environmentToken = readEnvironmentToken(variables, fallback.authType)
      return {
        source: 'env',
        providerId: fallback.id,
        providerType: fallback.type,
        baseUrl: fallback.baseUrl,
        maskedToken: maskToken(environmentToken),
        runtime: { ...agent.runtime, defaultModel: fallback.model || agent.runtime.defaultModel },
        locked: false,
        env: buildProviderEnv(fallback, environmentToken),
      }
    }
    return {
      source: 'default',
      providerId: null,
      providerType: null,
      baseUrl: '',
      maskedToken: '',
      runtime: agent.runtime,
      locked: false,
      env: {},
    }
  }

  return {
    resolveAiConfig,

    /** The same for the page; an organisation's provider that isn't ready is told, not thrown. */
    async getEffectiveAgentConfigSnapshot(user: AiUser): Promise<EffectiveAgentConfig> {
      try {
        const { env: _, ...shown } = await resolveAiConfig(user)
        return shown
      } catch (error) {
        if (!(error instanceof KavroAiConfigurationError)) throw error
        return {
          source: 'kavro',
          providerId: null,
          providerType: 'kavro-cloud',
          baseUrl: '',
          maskedToken: '',
          runtime: { defaultModel: '' },
          locked: true,
          code: error.code,
          message: error.clientMessage,
        }
      }
    },

    /** Completes only when a run of this user would find a provider. Asked before every run. */
    async ensureAgentRuntimeConfigured(user: AiUser | null = null): Promise<void> {
      try {
        if ((await resolveAiConfig(user)).source !== 'default') return
      } catch (error) {
        if (!(error instanceof KavroAiConfigurationError)) throw error
        throw new AiServiceNotConfiguredError(error.clientMessage, { reason: error.code })
      }
      throw new AiServiceNotConfiguredError(
        '尚未配置可用的 AI 服务，请在“设置”的 AI 服务中填写 API Key 并启用一个服务商，然后重试。',
      )
    },

    /** The agent program's environment: what may leave the server, with the user's provider laid over it. */
    async buildAgentRuntimeEnv(user: AiUser | null = null): Promise<AgentRuntimeEnv> {
      const { env: provider, ...resolved } = await resolveAiConfig(user)
      const hasProvider = resolved.source !== 'default'
      const env = { ...needs.live.filterHostEnvForAgent(variables) }
      for (const name of Object.keys(env)) {
        if (hasProvider && otherBackend.test(name)) delete env[name]
      }
      for (const [name, value] of Object.entries(provider)) {
        if (value === undefined) delete env[name]
        else env[name] = value
      }
      // Unlike the plain `DEBUG`, this one means nothing to the programs that the agent starts.
      if ((await parts.document.loadGlobalSettings()).agent.runtime.debug) env.DEBUG_SDK = '1'
      return { env, resolved, hostModelMayServe: !hasProvider }
    },
  }
}
