/*
 * Decides which AI service a user gets, in a fixed order: the organisation's, then a provider from
 * the settings, then the fallback from the environment. The first match also settles who may
 * change it, since only the organisation's is locked. Failures while reading a source count as
 * finding nothing there, so the page gets an answer and not an error.
 */
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Settings } from '../../host/settings/index.ts'

export interface AiReadinessNeeds {
  settings: Pick<Settings, 'resolveKavroAiConfig' | 'serializeSettingsForClient'>
}

/** Whether an AI service answers this user, and whose business it is if none does. */
export interface AiReadiness {
  configured: boolean
  providerId: string
  providerType: string
  baseUrl: string
  defaultModel: string
  /**
   * "kavro-pending" is a member whose organisation has given no address yet.
   */
  source: 'kavro' | 'kavro-pending' | 'settings' | 'env' | 'none'
  /** It comes from the organisation, and nobody can enter a key. */
  cloudManaged: boolean
  locked: boolean
  skipped: false
}

export async function resolveAiReadiness(
  { settings }: AiReadinessNeeds,
  user: RequestUser,
): Promise<AiReadiness> {
  const given = readOrganisation(settings, user)
  const isMember = user.auth_mode === 'kavro-cloud'
  // A member stops here even without an address and is shown as pending, so local providers don't
  // step in for the organisation. Somebody who isn't a member gets here only with an address.
  if (given?.baseUrl || isMember) {
    const isThere = Boolean(given?.baseUrl)
    return {
      configured: isThere,
      providerId: (isThere && given?.providerId) || '',
      providerType: (isThere && given?.providerType) || 'kavro-cloud',
      baseUrl: given?.baseUrl ?? '',
      defaultModel: given?.runtime.defaultModel?.trim() ?? '',
      source: isThere ? 'kavro' : 'kavro-pending',
      cloudManaged: true,
      locked: true,
      skipped: false,
    }
  }
  const stored = await settings.serializeSettingsForClient().catch(() => null)
  // The first in the stored order that is switched on and has both a key and an address; one that
  // lacks any of these is passed over.
  const provider = stored?.config.agent.providers.find(
    ({ enabled, secretConfigured, baseUrl }) => enabled && secretConfigured && baseUrl,
  )
  const fallback = stored?.envFallback
  const isFallbackOn = fallback?.enabled === true
  return {
    configured: Boolean(provider) || isFallbackOn,
    providerId: provider?.id || fallback?.id || '',
    providerType: provider?.type || fallback?.type || '',
    baseUrl: provider?.baseUrl || fallback?.baseUrl || '',
    defaultModel: provider?.model || fallback?.model || stored?.config.agent.runtime.defaultModel || '',
    source: provider ? 'settings' : isFallbackOn ? 'env' : 'none',
    cloudManaged: false,
    locked: false,
    skipped: false,
  }
}

/**
 * An error and an empty answer look the same to the caller, which then decides by membership.
 */
function readOrganisation(settings: AiReadinessNeeds['settings'], user: RequestUser) {
  try {
    return settings.resolveKavroAiConfig(user)
  } catch {
    return null
  }
}
