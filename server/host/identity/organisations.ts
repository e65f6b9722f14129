import type { Database } from '../../base/data/databases.ts'
import type { Prepare } from '../../base/data/preparedStatements.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { IdentityNeeds } from './index.ts'

/** What the cloud grants a member, with its secrets already enciphered. */
export interface Entitlements {
  company_name?: string | null
  ai?: {
    api_key?: string | null
    base_url?: string | null
    model?: string | null
    auth_style?: string | null
    model_policy?: { slots?: Record<string, unknown> } | null
    quota?: number | null
  } | null
  connectors?: unknown[] | null
  connector_presets?: unknown[] | null
  connectorPresets?: unknown[] | null
  mcp_presets?: unknown[] | null
  role_template?: unknown
  context_plane?: unknown
  skills?: unknown
  playbooks?: unknown
  config_version?: string | number | null
}

export interface OrgRow {
  org_id: string
  name: string | null
  ai_api_key: string | null
  ai_base_url: string | null
  ai_model: string | null
  ai_auth_style: string | null
  ai_model_policy: string | null
  ai_quota: number | null
  updated_at: string
}

/** The JSON columns as the text that is stored. */
export interface EntitlementsRow {
  org_id: string
  /** Null when the cloud sent no such list at all, which is not an empty one. The same goes for the others. */
  connector_presets: string | null
  mcp_presets: string | null
  role_template: string | null
  context_plane: string | null
  skills: string | null
  playbooks: string | null
  config_version: string | null
  updated_at: string
}

export interface DeactivationCondition {
  sub?: string | null
  orgId?: string | null
  /** Stays active: the person who has just signed in. */
  exceptSub?: string | null
}

/** The member's access to the company memory. */
export interface ContextPlane {
  provider: string | null
  status?: 'disabled'
  baseUrl: string | null
  apiKey: string
  accountId: string | null
  userId: string | null
}

/** The organisations that this installation has known, with their members and what their cloud configures. */
export function createOrganisations(
  database: () => Database,
  prepare: Prepare,
  needs: Pick<IdentityNeeds, 'cloud'>,
  log: Log,
) {
  const getEntitlements = (orgId: string): EntitlementsRow | null =>
    prepare<EntitlementsRow>('SELECT * FROM kavro_entitlements WHERE org_id = ?').get(orgId) ?? null

  let unreadable = ''

  return {
    getEntitlements,

    /** Replaces everything stored of the organisation. */
    upsertOrg(orgId: string, entitlements: Entitlements): void {
      const { ai } = entitlements
      const { mcpPresets, connectorPresets } = needs.cloud.splitConnectorsByKind({ ...entitlements })
      const { connectors, connector_presets, connectorPresets: older, mcp_presets } = entitlements
      /** Stored as empty, a list that the cloud left out would take everything away from its members. */
      const toStoredList = (entries: typeof mcpPresets, ...sent: unknown[]) =>
        sent.some(Array.isArray) ? toJsonText(entries.map(needs.cloud.stripEmailConnectorSecrets)) : null

      database().transaction(() => {
        prepare(
          `INSERT OR REPLACE INTO kavro_orgs
             (org_id, name, ai_api_key, ai_base_url, ai_model, ai_auth_style, ai_model_policy, ai_quota)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        ).run(
          orgId,
          entitlements.company_name || orgId,
          ai?.api_key || null,
          ai?.base_url || null,
          ai?.model || null,
          ai?.auth_style || null,
          toJsonText(ai?.model_policy),
          ai?.quota ?? null,
        )
        prepare(
          `INSERT OR REPLACE INTO kavro_entitlements
             (org_id, connector_presets, mcp_presets, role_template, context_plane, skills, playbooks, config_version)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        ).run(
          orgId,
          toStoredList(connectorPresets, connectors, connector_presets, older),
          toStoredList(mcpPresets, connectors, mcp_presets),
          toJsonText(entitlements.role_template),
          toJsonText(entitlements.context_plane),
          toJsonText(entitlements.skills),
          toJsonText(entitlements.playbooks),
          entitlements.config_version == null ? null : String(entitlements.config_version),
        )
      })()
    },

    getOrg: (orgId: string): OrgRow | null =>
      prepare<OrgRow>('SELECT * FROM kavro_orgs WHERE org_id = ?').get(orgId) ?? null,

    getConfigVersion: (orgId: string): string | null => getEntitlements(orgId)?.config_version ?? null,

    /** The organisation that was updated last; with more than one, nobody may take it for the only one. */
    getPrimaryOrg(): { orgId: string | null; orgCount: number } {
      const orgs = prepare<{ org_id: string }>(
        // A replaced row gets a new rowid, which decides within the same second.
        'SELECT org_id FROM kavro_orgs ORDER BY updated_at DESC, rowid DESC',
      ).all()
      return { orgId: orgs[0]?.org_id ?? null, orgCount: orgs.length }
    },

    listOrgIds: (): Pick<OrgRow, 'org_id' | 'name' | 'updated_at'>[] =>
      prepare<OrgRow>('SELECT org_id, name, updated_at FROM kavro_orgs ORDER BY org_id').all(),

    /** Null whenever there is nothing to use; a switched-off memory is told apart from a missing one. */
    getContextPlane(orgId: string | null | undefined): ContextPlane | null {
      const id = orgId?.trim()
      if (!id) return null
      try {
        const stored = getEntitlements(id)?.context_plane
        return stored ? readContextPlane(JSON.parse(stored)) : null
      } catch (error) {
        const reason = messageOf(error)
        // Once, not at every look.
        if (reason !== unreadable) log.warn('The company memory access could not be read:', reason)
        unreadable = reason
        return null
      }
    },

    /** Deletes everything stored of an organisation that this installation has left. */
    purgeOrg(orgId: string | null | undefined) {
      const id = orgId?.trim()
      if (!id) return { orgs: 0, entitlements: 0, changes: 0, advice: 0 }
      const remove = (table: string) => prepare(`DELETE FROM ${table} WHERE org_id = ?`).run(id).changes
      return database().transaction(() => {
        const advice = remove('kavro_config_advice')
        const changes = remove('kavro_config_changes')
        const entitlements = remove('kavro_entitlements')
        return { orgs: remove('kavro_orgs'), entitlements, changes, advice }
      })()
    },

    /**
     * Ends the cloud accounts of somebody, or of an organisation, and answers how many. The rows stay, since
     * session history refers to them. Without a condition nobody is meant.
     */
    deactivateKavroUser({ sub, orgId, exceptSub }: DeactivationCondition): number {
      if (!sub && !orgId) return 0
      try {
        return prepare(
          `UPDATE users SET is_active = 0, kavro_refresh_token = NULL
           WHERE auth_mode = 'kavro-cloud'
             AND (@sub IS NULL OR kavro_sub = @sub)
             AND (@org IS NULL OR kavro_org_id = @org)
             AND (@spared IS NULL OR kavro_sub IS NOT @spared)`,
        ).run({ sub: sub || null, org: orgId || null, spared: exceptSub || null }).changes
      } catch (error) {
        log.error('Deactivating cloud accounts failed:', messageOf(error))
        return 0
      }
    },
  }

  function readContextPlane(plane: Record<string, string | null | undefined> | null): ContextPlane | null {
    if (plane === null || typeof plane !== 'object' || Array.isArray(plane)) return null
    const { provider, status, base_url, api_key, account_id, user_id } = plane
    if (status?.trim().toLowerCase() === 'disabled') {
      // Nothing is deciphered, so that an unreadable key can't make it look like a missing credential.
      return {
        provider: provider || 'openviking',
        status: 'disabled',
        baseUrl: null,
        apiKey: '',
        accountId: null,
        userId: null,
      }
    }
    return {
      provider: provider || null,
      baseUrl: base_url || null,
      apiKey: api_key ? needs.cloud.decryptKavroSecret(api_key) : '',
      accountId: account_id || null,
      userId: user_id || null,
    }
  }
}

/** NULL for what the cloud left out. */
function toJsonText(value: unknown): string | null {
  return value === undefined || value === null ? null : JSON.stringify(value)
}
