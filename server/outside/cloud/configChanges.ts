import type { ConfigChangeRow, OrgRow } from '../../host/identity/index.ts'
import type { ChannelName } from './deliveries/deliveryLists.ts'
import type { KavroEntitlements } from './entitlements.ts'

interface ChangeOf<Channel, Detail> {
  channel: Channel
  key: string
  change: 'added' | 'updated' | 'removed'
  /** Never holds a credential. */
  detail: Detail
}

/** One thing that the organisation has changed for its member. */
export type ConfigChangeItem =
  | ChangeOf<'ai', { fields: string[]; credentialChanged: boolean }>
  | ChangeOf<ChannelName, { fromVersion: string | null; toVersion: string | null }>

/** An update of the organisation's configuration that is in force now, as the pages are told of it. */
export interface AppliedConfigChange {
  id: number
  orgId: string
  fromVersion: string | null
  toVersion: string | null
  reason: string | null
  items: ConfigChangeItem[]
  appliedAt: string | null
  /** The assistant tells the user of it: nothing else has to. */
  owned: boolean
}

/**
 * What an update changes for the agent at once: its provider. The other parts of the configuration take effect when
 * they are installed, and are no change before.
 */
export function describeAiChange(
  before: OrgRow | null,
  ai: KavroEntitlements['ai'],
  decipher: (text: string | null) => string,
): ConfigChangeItem[] {
  // The first configuration of an organisation changes nothing for anybody.
  if (!before || (!before.ai_api_key && !ai?.api_key)) return []
  const whole = { fields: [], credentialChanged: true }
  if (!ai?.api_key) return [{ channel: 'ai', key: 'provider', change: 'removed', detail: whole }]
  if (!before.ai_api_key) return [{ channel: 'ai', key: 'provider', change: 'added', detail: whole }]
  const values = {
    base_url: [before.ai_base_url, ai.base_url],
    model: [before.ai_model, ai.model],
    auth_style: [before.ai_auth_style, ai.auth_style],
    model_policy: [before.ai_model_policy, ai.model_policy && JSON.stringify(ai.model_policy)],
    quota: [before.ai_quota, ai.quota],
  }
  const fields = Object.entries(values).flatMap(([name, [old, now]]) => (old === now ? [] : [name]))
  const credentialChanged = readKey(before.ai_api_key, decipher) !== ai.api_key
  if (fields.length === 0 && !credentialChanged) return []
  return [{ channel: 'ai', key: 'provider', change: 'updated', detail: { fields, credentialChanged } }]
}

export function toClientShape(row: ConfigChangeRow, owned: boolean): AppliedConfigChange {
  return {
    id: row.id,
    orgId: row.org_id,
    fromVersion: row.from_version,
    toVersion: row.to_version,
    reason: row.reason,
    items: JSON.parse(row.items) as ConfigChangeItem[],
    appliedAt: row.applied_at,
    owned,
  }
}

/** A key that can't be read any more has to be taken for another one. */
function readKey(stored: string, decipher: (text: string) => string): string | null {
  try {
    return decipher(stored)
  } catch {
    return null
  }
}
