/*
 * Keeps the accounts of the ledger in the `fact_types` table. A registration normalises the name,
 * validates the input, then writes the row and its audit entry in one transaction, while a refusal
 * on the way is recorded before it is raised. Reads and the filling in of labels normalise the
 * name in the same way, so spelling doesn't matter to callers. Labels are stored as JSON text and
 * parsed when a row is turned into an account. With the ledger switched off, the methods return
 * before they use the database.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import {
  choiceInvalid,
  factTypeDescriptionRequired,
  factTypeInvalid,
  reservedTypePrefix,
  subjectKeyRuleRequired,
} from '../errors.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import {
  type FactTypeOrigin,
  type FactTypeStatus,
  LEDGER_DISABLED,
  LEDGER_FACT_TYPE_ORIGINS,
  LEDGER_FACT_TYPE_STATUSES,
  LEDGER_RESERVED_TYPE_PREFIX,
  LEDGER_SENSITIVITIES,
  type LedgerDisabled,
  type Sensitivity,
} from '../vocabulary.ts'
import type { LedgerAudit } from './audit.ts'
import { normalizeFactType, readJson, textOrNull } from './normalise.ts'

/** An account of the ledger: what its facts record, and how their subjects are named. */
interface FactType {
  /** Dotted lower case, and without meaning to the platform. */
  type: string
  description: string
  /** In words, so that writers and readers build the same key. */
  subjectKeyRule: string
  /** Labels of the payload's fields, by field name. */
  fieldHints: Record<string, unknown> | null
  /**
   * `normal` if the first registration doesn't say.
   */
  sensitivity: Sensitivity
  origin: FactTypeOrigin
  /** The skill or blueprint that opened it; "platform" for the host's own. */
  originRef: string | null
  /**
   * `active` if the first registration doesn't say.
   */
  status: FactTypeStatus
  createdAt: string
}

/** Members that a second registration leaves out stay as they are. */
interface FactTypeInput {
  type: string
  description: string
  subjectKeyRule: string
  /**
   * Checked at each registration but stored only by the first. Later values of this and
   * `originRef` reach the audit trail alone.
   */
  origin: string
  originRef?: string | null | undefined
  fieldHints?: object | null | undefined
  sensitivity?: string | null | undefined
  status?: string | null | undefined
}

/**
 * A row as `SELECT` returns it, with the labels still as JSON text.
 */
type FactTypeRow = Omit<FactType, 'fieldHints'> & { fieldHints: string | null }

/**
 * The aliases must match the members of `FactType`, because `toFactType` copies the row as it is.
 */
const SELECT = `SELECT type, description, subject_key_rule AS subjectKeyRule, field_hints AS fieldHints,
  sensitivity, origin, origin_ref AS originRef, status, created_at AS createdAt FROM fact_types`

export type FactTypes = ReturnType<typeof createFactTypes>

export function createFactTypes(database: LedgerDatabase, audit: LedgerAudit) {
  const { prepare } = database

  // Expects a normalised name, as that is how names are stored.
  function find(type: string): FactType | null {
    const row = prepare<FactTypeRow>(`${SELECT} WHERE type = ?`).get(type)
    return row ? toFactType(row) : null
  }

  return {
    /**
     * Opens an account, or brings its description up to date. Whoever opened it stays its owner. Refuses with
     * `LEDGER_RESERVED_TYPE_PREFIX` what is the platform's.
     */
    registerFactType(input: FactTypeInput): LedgerDisabled | { ok: true; factType: FactType } {
      if (!database.isLedgerEnabled()) return LEDGER_DISABLED
      const type = normalizeFactType(input.type)
      // Built before validation, so that a refusal can be recorded under the name that was
      // attempted. An empty name is recorded as null.
      const attempt = { factType: type || null, detail: { operation: 'register_type' } }
      // Stays outside the transaction: an entry for a refusal written inside it would be rolled
      // back along with the work.
      return audit.recordingRefusals(attempt, () => {
        const entry = validate(type, input)
        // Row and audit entry stand or fall together.
        return database.transaction(() => {
          // On conflict, the origin, its reference and the creation time are not set, which is
          // what keeps the first owner. Sensitivity and status fall back on the raw parameters
          // rather than on `excluded`, where the defaults are already filled in. A `restricted`
          // account registered again without a sensitivity has `normal` in `excluded`, and taking
          // that would silently lower it. The labels have no default, so `excluded` serves there.
          prepare(
            `INSERT INTO fact_types
               (type, description, subject_key_rule, field_hints, sensitivity, origin, origin_ref, status, created_at)
             VALUES (@type, @description, @subjectKeyRule, @fieldHints, COALESCE(@sensitivity, 'normal'), @origin,
               @originRef, COALESCE(@status, 'active'), @now)
             ON CONFLICT (type) DO UPDATE SET
               description = excluded.description,
               subject_key_rule = excluded.subject_key_rule,
               field_hints = COALESCE(excluded.field_hints, field_hints),
               sensitivity = COALESCE(@sensitivity, sensitivity),
               status = COALESCE(@status, status)`,
          ).run(entry)
          // Read back rather than built from the entry, since an existing account keeps values
          // that the entry lacks or contradicts. The row was written just above, so it is there.
          const factType = find(type)!
          const { origin, originRef, status } = entry
          // Records what this call asked for, not what the row now holds; a status that wasn't
          // given is null.
          audit.append({ action: 'register_type', factType: type, detail: { origin, originRef, status } })
          return { ok: true as const, factType }
        })
      })
    },

    getFactType: (type: string | null | undefined): FactType | null =>
      database.isLedgerEnabled() ? find(normalizeFactType(type)) : null,

    /** In order of their names; the deprecated ones are left out only on request. */
    listFactTypes({
      status,
      origin,
      includeDeprecated = true,
    }: {
      status?: string | null
      origin?: string | null
      includeDeprecated?: boolean
    } = {}): FactType[] {
      if (!database.isLedgerEnabled()) return []
      // A null parameter reduces its condition to `status = status`, so that filter lets rows
      // through. A status asked for by name wins over `includeDeprecated`: `deprecated` with
      // `includeDeprecated: false` still lists the deprecated ones. Filters aren't validated, and
      // an unknown value finds nothing.
      return prepare<FactTypeRow>(
        `${SELECT} WHERE status = COALESCE(@status, status) AND origin = COALESCE(@origin, origin) ORDER BY type`,
      )
        .all({
          status: textOrNull(status)?.toLowerCase() ?? (includeDeprecated ? null : 'active'),
          origin: textOrNull(origin)?.toLowerCase() ?? null,
        })
        .map(toFactType)
    },

    /** Gives the fields of an account their labels, when it was opened without any. */
    backfillFactTypeFieldHints(input: {
      type: string
      fieldHints: unknown
      actor?: string | null | undefined
    }):
      | (LedgerDisabled & { backfilled: false })
      | { ok: true; backfilled: boolean; factType: FactType | null } {
      if (!database.isLedgerEnabled()) return { ...LEDGER_DISABLED, backfilled: false }
      const type = normalizeFactType(input.type)
      const labels = readLabels(input.fieldHints)
      const keys = Object.keys(labels)
      // Returns before any lookup, so a null account here doesn't mean that it is missing.
      if (!type || keys.length === 0) return { ok: true, backfilled: false, factType: null }
      return database.transaction(() => {
        // The condition on null sits in the update itself, so the first labels win and a repeated
        // call changes nothing.
        const { changes } = prepare(
          'UPDATE fact_types SET field_hints = ? WHERE type = ? AND field_hints IS NULL',
        ).run(JSON.stringify(labels), type)
        // No change means that the account has labels already or doesn't exist. The returned
        // account tells which: it is null in the second case.
        if (changes > 0) {
          const actor = textOrNull(input.actor)
          audit.append({ action: 'backfill_field_hints', factType: type, actor, detail: { keys } })
        }
        return { ok: true as const, backfilled: changes > 0, factType: find(type) }
      })
    },
  }
}

function toFactType(row: FactTypeRow): FactType {
  return { ...row, fieldHints: readJson(row.fieldHints) as FactType['fieldHints'] }
}

/**
 * The first failing check decides the code. The name comes first because the messages after it
 * quote it. Members that may be left out become null, which the insert reads as "use the default"
 * and the update as "keep".
 */
function validate(type: string, input: FactTypeInput) {
  if (!type || /\s/.test(type)) throw factTypeInvalid(input.type)
  const description = textOrNull(input.description)
  if (!description) throw factTypeDescriptionRequired(type)
  const subjectKeyRule = textOrNull(input.subjectKeyRule)
  if (!subjectKeyRule) throw subjectKeyRuleRequired(type)
  const origin = oneOf(LEDGER_FACT_TYPE_ORIGINS, 'origin', 'LEDGER_FACT_TYPE_ORIGIN_INVALID', input.origin)
  // Needs the origin already checked, as `system` is the one origin that may open an account under
  // the reserved prefix.
  if (type.startsWith(LEDGER_RESERVED_TYPE_PREFIX) && origin !== 'system') throw reservedTypePrefix(type)
  const { sensitivity, status, fieldHints } = input
  return {
    type,
    description,
    subjectKeyRule,
    origin,
    originRef: textOrNull(input.originRef),
    fieldHints: fieldHints ? JSON.stringify(fieldHints) : null,
    sensitivity: sensitivity
      ? oneOf(LEDGER_SENSITIVITIES, 'sensitivity', 'LEDGER_SENSITIVITY_INVALID', sensitivity)
      : null,
    status: status
      ? oneOf(LEDGER_FACT_TYPE_STATUSES, 'status', 'LEDGER_FACT_TYPE_STATUS_INVALID', status)
      : null,
    now: new Date().toISOString(),
  }
}

/**
 * Matches without regard to case or outer spaces and returns the known spelling: ` Skill ` gives
 * `skill`. The choices themselves must be lower case to be found. The refusal quotes the value as
 * it was received.
 */
function oneOf<Choice extends string>(
  choices: readonly Choice[],
  member: string,
  code: string,
  value: unknown,
): Choice {
  const named = textOrNull(value)?.toLowerCase()
  const choice = choices.find((known) => known === named)
  if (!choice) throw choiceInvalid(member, code, choices, value)
  return choice
}

/** Only texts with something in them, under names with something in them. */
function readLabels(hints: unknown): Record<string, string> {
  // An array would otherwise pass its positions off as field names, `0`, `1` and so on.
  if (!isRecord(hints) || Array.isArray(hints)) return {}
  // `{ ' amount ': '金额', date: ' ' }` gives `{ amount: '金额' }`. If two names are equal once
  // trimmed, the later label wins.
  return Object.fromEntries(
    Object.entries(hints)
      .map(([key, label]) => [key.trim(), typeof label === 'string' ? label.trim() : ''] as const)
      .filter(([key, label]) => key && label),
  )
}
