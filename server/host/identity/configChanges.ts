/*
 * Records what changed with each update of an organisation's configuration, and the advice cards
 * about it. A change set waits as pending until finalizeConfigChange marks it applied and replaces
 * its items. Inserting one also trims the history of the same organisation, in the same
 * transaction. Inserts refuse a blank organisation, whereas the lists simply find nothing for it,
 * and limits are clamped before they reach SQL.
 */
import type { Database } from '../../base/data/databases.ts'
import type { Prepare } from '../../base/data/preparedStatements.ts'
import { incompleteRecord } from './errors.ts'

/** So many change sets are kept of each organisation. */
export const CONFIG_CHANGE_RETENTION = 50

/** What one update of the organisation's configuration changed. */
export interface ConfigChangeRow {
  id: number
  org_id: string
  from_version: string | null
  to_version: string | null
  reason: string | null
  provision_run_id: string | null
  status: 'pending' | 'applied'
  /** JSON text. */
  items: string
  created_at: string
  applied_at: string | null
}

/** A card that explains a change set and recommends what to do. */
export interface ConfigAdviceRow {
  id: number
  org_id: string
  changeset_id: number | null
  source: string | null
  summary_text: string | null
  /** JSON text. */
  recommendations: string
  created_at: string
  dismissed_at: string | null
}

interface NewConfigChange {
  orgId: string
  fromVersion?: string | number | null
  toVersion?: string | number | null
  reason?: string | null
  items?: unknown[]
}

interface NewConfigAdvice {
  orgId: string
  changesetId?: number | null
  source?: string
  summaryText?: string
  recommendations?: unknown[]
}

type Limit = string | number | null | undefined

export function createConfigChanges(database: () => Database, prepare: Prepare) {
  const getConfigChange = (id: number): ConfigChangeRow | null =>
    prepare<ConfigChangeRow>('SELECT * FROM kavro_config_changes WHERE id = ?').get(id) ?? null

  return {
    CONFIG_CHANGE_RETENTION,
    getConfigChange,

    insertConfigChange({ orgId, fromVersion, toVersion, reason, items }: NewConfigChange): ConfigChangeRow {
      const org = requireOrg(orgId, 'config change')
      return database().transaction(() => {
        // The status isn't named here, so a new row takes the column's default, which the pending
        // queries rely on.
        const row = prepare<ConfigChangeRow>(
          `INSERT INTO kavro_config_changes (org_id, from_version, to_version, reason, items)
           VALUES (?, ?, ?, ?, ?) RETURNING *`,
        ).get(org, textOrNull(fromVersion), textOrNull(toVersion), textOrNull(reason), toJsonList(items))!
        // Counts per organisation and by id, whatever the status: after 52 inserts the two oldest
        // are gone, even if still pending. Other organisations lose nothing.
        prepare(
          `DELETE FROM kavro_config_changes WHERE org_id = @org AND id NOT IN
             (SELECT id FROM kavro_config_changes WHERE org_id = @org ORDER BY id DESC LIMIT @kept)`,
        ).run({ org, kept: CONFIG_CHANGE_RETENTION })
        return row
      })()
    },

    getLatestPendingConfigChange: (orgId: string): ConfigChangeRow | null =>
      prepare<ConfigChangeRow>(
        `SELECT * FROM kavro_config_changes WHERE org_id = ? AND status = 'pending' ORDER BY id DESC LIMIT 1`,
      ).get(orgId) ?? null,

    // Oldest first, the reverse of listConfigChanges.
    listPendingConfigChanges: (orgId: string): ConfigChangeRow[] =>
      prepare<ConfigChangeRow>(
        `SELECT * FROM kavro_config_changes WHERE org_id = ? AND status = 'pending' ORDER BY id`,
      ).all(orgId),

    // Items left out are stored as an empty list, not kept, while a missing run id keeps the
    // stored one. The status isn't checked, so finalizing again renews applied_at. An unknown id
    // gives null.
    finalizeConfigChange: (
      id: number,
      { items = [], provisionRunId = null }: { items?: unknown[]; provisionRunId?: string | null } = {},
    ): ConfigChangeRow | null =>
      prepare<ConfigChangeRow>(
        `UPDATE kavro_config_changes SET
           items = ?,
           status = 'applied',
           provision_run_id = COALESCE(?, provision_run_id),
           applied_at = CURRENT_TIMESTAMP
         WHERE id = ? RETURNING *`,
      ).get(toJsonList(items), provisionRunId || null, id) ?? null,

    // Newest first; 20 rows unless asked otherwise, and at most 50.
    listConfigChanges: (orgId: string | null | undefined, limit: Limit = 20): ConfigChangeRow[] =>
      prepare<ConfigChangeRow>(
        'SELECT * FROM kavro_config_changes WHERE org_id = ? ORDER BY id DESC LIMIT ?',
      ).all(orgId?.trim() ?? '', clampLimit(limit, 20, 50)),

    insertConfigAdvice({
      orgId,
      changesetId = null,
      source = 'template',
      summaryText = '',
      recommendations,
    }: NewConfigAdvice): ConfigAdviceRow {
      return prepare<ConfigAdviceRow>(
        `INSERT INTO kavro_config_advice (org_id, changeset_id, source, summary_text, recommendations)
         VALUES (?, ?, ?, ?, ?) RETURNING *`,
      ).get(
        requireOrg(orgId, 'config advice'),
        changesetId,
        source,
        summaryText,
        toJsonList(recommendations),
      )!
    },

    // The bound 1 makes the bracket true for any row, 0 leaves only cards that haven't been
    // dismissed. At most 20 are given.
    listConfigAdvice: (
      orgId: string | null | undefined,
      { includeDismissed = false, limit = 5 }: { includeDismissed?: boolean; limit?: Limit } = {},
    ): ConfigAdviceRow[] =>
      prepare<ConfigAdviceRow>(
        `SELECT * FROM kavro_config_advice WHERE org_id = ? AND (? OR dismissed_at IS NULL)
         ORDER BY id DESC LIMIT ?`,
      ).all(orgId?.trim() ?? '', includeDismissed ? 1 : 0, clampLimit(limit, 5, 20)),

    // Answers true even when no card has this id, and dismissing again renews the time.
    dismissConfigAdvice(id: number): true {
      prepare('UPDATE kavro_config_advice SET dismissed_at = CURRENT_TIMESTAMP WHERE id = ?').run(id)
      return true
    },
  }
}

/**
 * Gives back the trimmed id, which callers must store in place of the raw one so that later
 * lookups match.
 */
function requireOrg(orgId: string, purpose: string): string {
  const id = orgId?.trim()
  if (!id) throw incompleteRecord(`Kavro org_id is required for ${purpose}`)
  return id
}

/**
 * Only missing and empty values become null: the number 0 is kept as '0', and version 3 becomes
 * '3'.
 */
const textOrNull = (value: string | number | null | undefined) =>
  value === undefined || value === null || value === '' ? null : String(value)

/**
 * JSON.stringify throws on cycles and BigInt values; the row is then still written, with an empty
 * list.
 */
function toJsonList(items: unknown[] | undefined): string {
  try {
    return JSON.stringify(items ?? [])
  } catch {
    return '[]'
  }
}

/** Limits come from query strings: what is no number gives the default. */
function clampLimit(limit: Limit, usual: number, most: number): number {
  // parseInt reads leading digits, so '7 rows' gives 7. Zero is falsy and gives the default like
  // 'abc' does, while '-3' passes and is raised to 1. With a maximum of 50, '500' becomes 50.
  const wanted = Number.parseInt(String(limit), 10) || usual
  return Math.min(most, Math.max(1, wanted))
}
