/*
 * Stores to whom this installation belongs, with which credentials it is enrolled and which epoch
 * it is in. The three tables here are read and written at the row with id 1 only. setBinding and
 * unbindBinding read the stored binding, change it and derive the next epoch from the old record
 * inside one transaction, so a failure leaves both as they were. An epoch needs an instance id, so
 * credentials must be saved, or set in the variables, before setBinding can begin one.
 */
import type { Database } from '../../base/data/databases.ts'
import type { Prepare } from '../../base/data/preparedStatements.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { buildEpochIdentity, type EpochIdentity, nextEpoch } from './epochIdentity.ts'
import { incompleteRecord } from './errors.ts'

/** To which organisation and person this installation belongs, and before them. */
export interface BindingRow {
  /**
   * Null after an unbind, while the row itself stays.
   */
  org_id: string | null
  sub: string | null
  username: string | null
  source: string | null
  bound_at: string | null
  prev_org_id: string | null
  prev_sub: string | null
  prev_unbound_at: string | null
  local_epoch: string | null
  /** JSON text of the whole epoch record. */
  epoch_identity: string | null
  /** JSON text of the ended records, oldest first. */
  prev_epochs: string
  company_id: string | null
  employee_id: null
}

/** The credentials with which this installation is enrolled at the cloud. */
export interface InstanceRow {
  instance_id: string
  /** Enciphered. */
  instance_token: string
  runtime_type: string | null
  enrolled_at: string
}

/** A member of an organisation, or nobody. */
export interface OwnerRow {
  org_id: string | null
  sub: string | null
}

export interface NewBinding {
  orgId: string
  sub?: string | null
  username?: string | null
  /** How the binding came about. */
  source?: string | null
  /** The binding before this one; when left out, the stored one stays. */
  prev?: { orgId?: string | null; sub?: string | null } | null
}

/**
 * Stands in for a missing row and is handed out by reference, so callers must not change it.
 */
const NOBODY: OwnerRow = { org_id: null, sub: null }

export type Binding = ReturnType<typeof createBinding>

/** The binding changes together with its epoch, or not at all. */
export function createBinding(database: () => Database, prepare: Prepare, variables: Variables, log: Log) {
  const getBinding = (): BindingRow | null =>
    prepare<BindingRow>('SELECT * FROM kavro_binding WHERE id = 1').get() ?? null

  const getInstanceCredentials = (): InstanceRow | null =>
    prepare<InstanceRow>(
      'SELECT instance_id, instance_token, runtime_type, enrolled_at FROM kavro_instance WHERE id = 1',
    ).get() ?? null

  return {
    getBinding,
    getInstanceCredentials,

    /** For whom whatever organisations have delivered was last put in order. */
    getSettledOwner: (): OwnerRow =>
      prepare<OwnerRow>('SELECT org_id, sub FROM kavro_settled_owner WHERE id = 1').get() ?? NOBODY,

    // Leaves stamped_at alone, so a change of owner doesn't undo keepOldStamped.
    keepSettledOwner({ org_id, sub }: OwnerRow): void {
      prepare(
        `INSERT INTO kavro_settled_owner (id, org_id, sub) VALUES (1, ?, ?)
         ON CONFLICT (id) DO UPDATE SET org_id = excluded.org_id, sub = excluded.sub`,
      ).run(org_id, sub)
    },

    /** Whether what was delivered before anybody stamped it bears its stamp by now. */
    isOldStamped: (): boolean =>
      Boolean(
        prepare<{ stamped_at: string | null }>(
          'SELECT stamped_at FROM kavro_settled_owner WHERE id = 1',
        ).get()?.stamped_at,
      ),
    keepOldStamped(): void {
      // As a plain UPDATE this marks nothing while the row doesn't exist.
      prepare('UPDATE kavro_settled_owner SET stamped_at = CURRENT_TIMESTAMP WHERE id = 1').run()
    },

    setBinding({ orgId, sub = null, username = null, source = 'enrolled', prev }: NewBinding): BindingRow {
      // Trimmed before it is stored and compared: ' o-1 ' is bound as 'o-1', and blanks alone are
      // refused.
      const org = orgId?.trim()
      if (!org) throw incompleteRecord('Kavro binding requires org_id')
      const bind = database().transaction(() => {
        // Must be read before the upsert, which overwrites the previous member; the company and
        // the old epoch are taken from this row too.
        const before = getBinding()
        // Undefined and null differ: without prev the stored columns stay, null clears all three,
        // and { orgId: 'o-0' } records 'o-0' with no person and the present time.
        const left = prev === undefined ? leftBefore(before) : leftNow(prev)
        // A null username or source keeps the stored one. Because source defaults to 'enrolled',
        // only an explicit null or empty source has that effect. The epoch columns and company_id
        // are left to writeEpoch.
        prepare(
          `INSERT INTO kavro_binding
             (id, org_id, sub, username, source, bound_at, prev_org_id, prev_sub, prev_unbound_at)
           VALUES (1, @org, @sub, @username, @source, CURRENT_TIMESTAMP, @leftOrg, @leftSub, @leftAt)
           ON CONFLICT (id) DO UPDATE SET
             org_id = excluded.org_id,
             sub = excluded.sub,
             username = COALESCE(excluded.username, username),
             source = COALESCE(excluded.source, source),
             bound_at = excluded.bound_at,
             prev_org_id = excluded.prev_org_id,
             prev_sub = excluded.prev_sub,
             prev_unbound_at = excluded.prev_unbound_at`,
        ).run({ org, sub: sub || null, username: username || null, source: source || null, ...left })

        // A company belongs to its organisation: rebinding to the same one keeps it, moving from
        // 'o-1' to 'o-2' drops it.
        const companyId = before?.org_id === org ? before.company_id : null
        const identity = buildEpochIdentity(
          { orgId: org, sub, companyId },
          getInstanceCredentials(),
          variables,
        )
        // With no instance id from the variables or the enrolment, the binding is stored without
        // touching the epoch.
        if (identity.instanceId) {
          const previous = storedEpoch(before)
          // The cloud may have named the company after the record was written.
          const ended = previous && { ...previous, companyId: before?.company_id ?? null }
          // nextEpoch keeps the local epoch if nothing it compares has changed; otherwise it
          // begins a new one and appends the old record to the history.
          writeEpoch(prepare, nextEpoch(ended, identity))
        }
        return getBinding()!
      })
      // Takes the write lock at the start, so no other connection can change the row between the
      // read and the writes.
      return bind.immediate()
    },

    /** Moves the binding to the previous one, so that a change of organisation shows later. */
    unbindBinding(): BindingRow | null {
      const unbind = () => {
        const before = getBinding()
        // A second unbind stops here; going on would overwrite the previous organisation with
        // null.
        if (!before?.org_id) return before
        const epoch = storedEpoch(before)
        const nobody = { orgId: null, sub: null, instanceId: null, credentialSource: null }
        // The forced new record has no organisation. Once the next binding ends it, it stays in
        // the history as the mark of a release, which ownEarlierEpochs looks for.
        if (epoch) writeEpoch(prepare, nextEpoch(epoch, nobody, { rebind: true }))
        // SQLite computes the right-hand sides from the old row, so org_id can be copied and
        // cleared in one statement.
        prepare(
          `UPDATE kavro_binding SET
             prev_org_id = org_id, prev_sub = sub, prev_unbound_at = CURRENT_TIMESTAMP,
             org_id = NULL, sub = NULL, company_id = NULL
           WHERE id = 1`,
        ).run()
        return getBinding()
      }
      try {
        return database().transaction(unbind).immediate()
      } catch (error) {
        // Unlike setBinding, a failure doesn't reach the caller as an exception. Null also means
        // that there was no binding row at all.
        log.error('Unbinding from the organisation failed:', messageOf(error))
        return null
      }
    },

    saveInstanceCredentials({
      instanceId,
      encryptedToken,
      runtimeType = 'local',
    }: {
      instanceId: string
      encryptedToken: string
      runtimeType?: string | null
    }): true {
      if (!instanceId || !encryptedToken) {
        throw incompleteRecord('Kavro instance credentials are incomplete')
      }
      // REPLACE removes the old row first, so columns not listed here, such as enrolled_at, take
      // their defaults again. An omitted runtime type becomes 'local', an empty one null.
      prepare(
        `INSERT OR REPLACE INTO kavro_instance (id, instance_id, instance_token, runtime_type)
         VALUES (1, ?, ?, ?)`,
      ).run(instanceId, encryptedToken, runtimeType || null)
      return true
    },

    /** The cloud knows the same installation by another id from now on: its epoch goes on. */
    renameInstance(instanceId: string): void {
      // nextEpoch compares instance ids, so the stored record has to carry the new id before the
      // next computation sees it. Without a record json_set yields NULL and nothing begins. The
      // credentials row isn't touched here.
      prepare(
        `UPDATE kavro_binding SET epoch_identity = json_set(epoch_identity, '$.instanceId', ?) WHERE id = 1`,
      ).run(instanceId)
    },

    clearInstanceCredentials(): true {
      prepare('DELETE FROM kavro_instance WHERE id = 1').run()
      return true
    },
  }
}

/**
 * Damaged JSON throws: setBinding passes that on, unbindBinding logs it and answers null.
 */
export function storedEpoch(binding: BindingRow | null): EpochIdentity | null {
  return binding?.epoch_identity ? (JSON.parse(binding.epoch_identity) as EpochIdentity) : null
}

/**
 * The separate columns repeat what the JSON holds and must be written together with it. The
 * binding row has to exist already, since an UPDATE creates none.
 */
export function writeEpoch(prepare: Prepare, epoch: EpochIdentity): void {
  prepare(
    `UPDATE kavro_binding SET local_epoch = ?, epoch_identity = ?, prev_epochs = ?, company_id = ?
     WHERE id = 1`,
  ).run(epoch.localEpoch, JSON.stringify(epoch), JSON.stringify(epoch.prevEpochs), epoch.companyId ?? null)
}

const leftBefore = (binding: BindingRow | null) => ({
  leftOrg: binding?.prev_org_id ?? null,
  leftSub: binding?.prev_sub ?? null,
  leftAt: binding?.prev_unbound_at ?? null,
})

/**
 * The time is set only when an organisation is named, so a previous binding without one has no
 * moment of leaving.
 */
const leftNow = (previous: NewBinding['prev']) => ({
  leftOrg: previous?.orgId || null,
  leftSub: previous?.sub || null,
  leftAt: previous?.orgId ? new Date().toISOString() : null,
})
