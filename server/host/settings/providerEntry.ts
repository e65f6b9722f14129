import { isJsonObject, type JsonRecord, recordOf, textOf } from '../../base/data/jsonValues.ts'
import { KAVRO_CLOUD_PROVIDER_ID, PROVIDER_PRESETS, presetOfType } from './providerPresets.ts'
import { cleanBaseUrl, withoutVersion } from './providerRequest.ts'

/** One endpoint that answers Messages requests, as the settings document holds it: never with its token. */
export interface ProviderEntry {
  id: string
  type: string
  label: string
  enabled: boolean
  isDefault: boolean
  /** Only shown; no decision depends on it. */
  status: string
  baseUrl: string
  /** "api_key" sends the token as `x-api-key`, "bearer" as a bearer authorisation. */
  authType: string
  /** Empty when the endpoint maps the agent program's own model names. */
  model: string
  /** The key under which the secret store keeps the token. */
  secretRef: string
  capabilities: {
    anthropicCompatible: boolean
    /** Null when nobody has said: the model name then decides. */
    supportsVision: boolean | null
  }
  metadata: { remark: string }
}

/** A provider service that no longer exists; its entries leave with the next load. */
const RETIRED = { id: 'provider_gaccode', type: 'gaccode' }

/**
 * Where the secret store keeps an entry's key, with the address that it was entered for: an entry that has lost
 * its own address finds no key, and none is sent to strangers.
 */
export function secretRefOf({ id, baseUrl }: Pick<ProviderEntry, 'id' | 'baseUrl'>): string {
  return `${formerSecretRefOf(id)}#${cleanBaseUrl(baseUrl)}`
}

/** Earlier releases kept one key for an entry, whatever its address. */
const formerSecretRefOf = (providerId: string) => `secret://agent/${providerId}/token`

/** The five built-in entries, all switched off. */
export function buildDefaultProviderList(): ProviderEntry[] {
  return PROVIDER_PRESETS.map((preset) => ({
    id: preset.providerId,
    type: preset.providerType,
    label: preset.label,
    enabled: false,
    isDefault: false,
    status: preset.status,
    baseUrl: preset.baseUrl,
    authType: preset.authType,
    model: preset.defaultModel,
    secretRef: secretRefOf({ id: preset.providerId, baseUrl: preset.baseUrl }),
    capabilities: { anthropicCompatible: true, supportsVision: null },
    metadata: { remark: preset.remark },
  }))
}

/** The id that an entry has, or gets from its type when it comes without one. */
export function providerIdOf(provider: JsonRecord): string {
  const type = textOf(provider.type) || 'custom'
  return textOf(provider.id) || `provider_${type.replace(/[^A-Za-z0-9]+/g, '_').toLowerCase()}`
}

/** The complete entry: what is given, else what stood there before, else what its type brings along. */
export function normalizeProvider(given: JsonRecord, before: ProviderEntry | null = null): ProviderEntry {
  const type = textOf(given.type) || before?.type || 'custom'
  const preset = presetOfType(type)
  const id = textOf(given.id) || before?.id || providerIdOf({ type })
  const baseUrl = withoutVersion(textOf(given.baseUrl) || before?.baseUrl || preset?.baseUrl || '')
  const capabilities = recordOf(given.capabilities)
  return {
    id,
    type,
    label: textOf(given.label) || before?.label || id,
    enabled: Boolean(given.enabled ?? before?.enabled),
    isDefault: Boolean(given.isDefault ?? before?.isDefault),
    status: textOf(given.status) || before?.status || 'inactive',
    baseUrl,
    authType: textOf(given.authType) || before?.authType || preset?.authType || 'bearer',
    // An empty model is a choice: only an entry that doesn't speak of models gets the recommended one.
    model: 'model' in given ? textOf(given.model) : before?.model || preset?.defaultModel || '',
    secretRef: textOf(given.secretRef) || before?.secretRef || secretRefOf({ id, baseUrl }),
    capabilities: {
      anthropicCompatible: Boolean(
        capabilities.anthropicCompatible ?? before?.capabilities.anthropicCompatible ?? true,
      ),
      supportsVision: visionOf(capabilities.supportsVision, before),
    },
    metadata: { remark: textOf(recordOf(given.metadata).remark) || before?.metadata.remark || '' },
  }
}

function visionOf(given: unknown, before: ProviderEntry | null): boolean | null {
  if (typeof given === 'boolean') return given
  return given === undefined || given === null ? (before?.capabilities.supportsVision ?? null) : null
}

/** The built-in entries first, with what was changed in them, then the user's own. */
export function ensureProviderDefaults(stored: unknown): ProviderEntry[] {
  const entries = (Array.isArray(stored) ? stored : [])
    .filter(isJsonObject)
    .map((entry) => ({ secretRef: formerSecretRefOf(providerIdOf(entry)), ...entry }))
  const merged = buildDefaultProviderList().map((builtIn) => {
    const changed = entries.findLast((entry) => providerIdOf(entry) === builtIn.id)
    return changed ? normalizeProvider(migrateLegacyProvider(changed), builtIn) : builtIn
  })
  for (const entry of entries) {
    const provider = normalizeProvider(migrateLegacyProvider(entry))
    const retired = provider.id === RETIRED.id || provider.type === RETIRED.type
    if (!retired && !merged.some(({ id }) => id === provider.id)) merged.push(provider)
  }
  return merged
}

/** An earlier release announced the cloud's entry before it could be used; those words are out of date. */
function migrateLegacyProvider(entry: JsonRecord): JsonRecord {
  if (entry.id !== KAVRO_CLOUD_PROVIDER_ID && entry.type !== 'kavro-cloud') return entry
  const preset = presetOfType('kavro-cloud')!
  return {
    ...entry,
    type: preset.providerType,
    label: textOf(entry.label) || preset.label,
    status: entry.status === 'coming_soon' ? preset.status : textOf(entry.status) || preset.status,
    baseUrl: textOf(entry.baseUrl) || preset.baseUrl,
    authType: entry.authType === 'managed' ? preset.authType : textOf(entry.authType) || preset.authType,
    metadata: { remark: textOf(recordOf(entry.metadata).remark) || preset.remark },
  }
}

interface Selection {
  activeProviderId: string | null
  providers: ProviderEntry[]
}

/** At most one entry is the default; it is enabled, and it is the active one. */
export function ensureSingleDefaultProvider({ activeProviderId, providers }: Selection): Selection {
  const wanted = activeProviderId || providers.find((entry) => entry.isDefault && entry.enabled)?.id
  const chosen =
    providers.find((entry) => entry.id === wanted && entry.enabled) ??
    providers.find((entry) => entry.enabled)
  return {
    activeProviderId: chosen?.id ?? null,
    providers: providers.map((entry) => ({ ...entry, isDefault: entry === chosen })),
  }
}
