/*
 * Stores the entitlements that the cloud has answered with and binds the installation to their
 * member. `persistKavroEntitlements` checks the identity, lets `store` do all writing in one
 * transaction, and only then refreshes what depends on it: memory services, connectors and
 * listeners. Secrets are enciphered on the way into the database. Changes to the AI settings are
 * recorded as a config change, which listeners receive; `tellChanges` sends those of a
 * provisioning run down the same path.
 */
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { ConfigChangeRow } from '../../host/identity/index.ts'
import type { CloudSecrets } from './cloudSecrets.ts'
import {
  type AppliedConfigChange,
  type ConfigChangeItem,
  describeAiChange,
  toClientShape,
} from './configChanges.ts'
import type { KavroEntitlements } from './entitlements.ts'
import { bindingNotStored, identityMismatch } from './errors.ts'
import type { CloudNeeds } from './index.ts'

/** The member of whom it is known that the cloud was asked for them. */
interface TrustedIdentity {
  orgId: string
  sub: string
  username?: string
}

interface Update {
  /** What led to the update. */
  reason: 'sign-in' | 'session-refresh' | 'config-probe'
  /**
   * Stored with the binding as its source.
   */
  identitySource: 'env' | 'enrolled'
  trustedIdentity: TrustedIdentity
}

export type EntitlementStore = ReturnType<typeof createEntitlementStore>

/** Writes down what the organisation configures, and to whom this installation belongs with it. */
export function createEntitlementStore(
  { log }: Environment,
  needs: CloudNeeds,
  secrets: CloudSecrets,
  publishConnectors: () => Promise<void>,
) {
  const prepare = prepareOnce(() => needs.accounts.db)
  // A set, so a listener that is added twice is told once, and one call of its stop function
  // removes it.
  const listeners = new Set<(change: AppliedConfigChange) => void>()

  /** All of it or nothing: an installation is never bound to one person with the provider of another. */
  function persistKavroEntitlements(entitlements: KavroEntitlements, update: Update): void {
    const { orgId, sub } = update.trustedIdentity
    // Compared before anything is written: an answer for another member or organisation must not
    // touch the binding.
    if (entitlements.org_id !== orgId || entitlements.sub !== sub) throw identityMismatch()
    let change: ConfigChangeRow | null
    try {
      // `immediate` takes the write lock at the start, so the organisation and binding that
      // `store` reads can't be changed by another connection before it writes.
      change = needs.accounts.db.transaction(() => store(entitlements, update)).immediate()
    } catch (cause) {
      throw bindingNotStored(cause)
    }
    // From here on the data is committed. Inside the transaction, a rollback could leave these
    // parts acting on entitlements that were never stored.
    needs.memory.invalidateOpenVikingServices()
    void publishConnectors()
    if (!entitlements.company_id) reportMissingCompany()
    if (change) announce(change)
  }

  function store(entitlements: KavroEntitlements, update: Update): ConfigChangeRow | null {
    const { kavroDb, reconcileLocalEpoch } = needs.identity
    const { orgId, sub, username = null } = update.trustedIdentity
    // Both are read before `upsertOrg` replaces them; afterwards there would be nothing left to
    // compare with.
    const orgBefore = kavroDb.getOrg(orgId)
    const fromVersion = kavroDb.getConfigVersion(orgId)
    kavroDb.upsertOrg(orgId, withoutClearSecrets(entitlements))

    const bound = kavroDb.getBinding()
    // Bound to A and now signing in to B gives A with its member; the same organisation again, or
    // no binding yet, gives null. Another member of the same organisation is therefore no
    // departure, and nothing is purged.
    const left = bound?.org_id && bound.org_id !== orgId ? { orgId: bound.org_id, sub: bound.sub } : null
    kavroDb.setBinding({ orgId, sub, username, source: update.identitySource, ...(left && { prev: left }) })
    if (left) leaveOrganisation(left.orgId, sub)
    // Follows `setBinding`, since it completes the row written there. The employee is cleared each
    // time, also when the member stays the same.
    prepare('UPDATE kavro_binding SET company_id = ?, employee_id = NULL WHERE id = 1').run(
      entitlements.company_id,
    )
    // Runs once the binding is complete, and within the transaction, so that it is undone together
    // with the binding.
    reconcileLocalEpoch()

    // The stored settings hold an enciphered key and the new ones a clear one, so the comparison
    // needs the means to decipher. Without a difference no change is recorded and nobody is told.
    const items = describeAiChange(orgBefore, entitlements.ai, secrets.decryptKavroSecret)
    if (items.length === 0) return null
    const { reason } = update
    const { id } = kavroDb.insertConfigChange({
      orgId,
      fromVersion,
      toVersion: entitlements.config_version,
      reason,
      items,
    })
    // The next run asks for its provider anew: nothing has to be installed first.
    return kavroDb.finalizeConfigChange(id, { items })
  }

  /** Its members are signed out and its credentials forgotten. */
  function leaveOrganisation(orgId: string, exceptSub?: string): void {
    // Within `store` this belongs to the surrounding transaction. There the arriving member's
    // `sub` is the exception to the signing out; a caller that names nobody passes null.
    const { kavroDb } = needs.identity
    kavroDb.purgeOrg(orgId)
    kavroDb.deactivateKavroUser({ orgId, exceptSub: exceptSub ?? null })
  }

  // Builds a new object and leaves the given one as it is: `store` still needs the clear key
  // afterwards to describe the change.
  function withoutClearSecrets(entitlements: KavroEntitlements) {
    const { ai, connectors, connector_presets, mcp_presets, skills, playbooks } = entitlements
    const seal = <T>(entries: T) => secrets.encipherNamedSecrets(entries) as T
    return {
      ...entitlements,
      ai: ai && { ...ai, api_key: secrets.encryptKavroSecret(ai.api_key ?? '') },
      context_plane: storedContextPlane(entitlements.context_plane),
      connectors: seal(connectors),
      connector_presets: seal(connector_presets),
      mcp_presets: seal(mcp_presets),
      skills: seal(skills),
      playbooks: seal(playbooks),
    }
  }

  function storedContextPlane(plane: KavroEntitlements['context_plane']): object | null {
    if (!plane) return null
    const { status, base_url, api_key, account_id, user_id } = plane
    const provider = plane.provider ?? 'openviking'
    // Switched off is kept as a fact of its own, without credentials, whereas null means that
    // nothing was configured. The case doesn't matter: `Disabled` counts too.
    if (status?.toLowerCase() === 'disabled') return { provider, status: 'disabled' }
    if (!base_url || !api_key) {
      // Stored, it would stand in the way of credentials that work.
      log.warn('[KavroCloud] The company memory has no address or no key, and is left out')
      return null
    }
    return { provider, base_url, api_key: secrets.encryptKavroSecret(api_key), account_id, user_id }
  }

  function reportMissingCompany(): void {
    // The entitlements are committed by now, so a failure here is only logged and doesn't turn a
    // successful update into a failed one.
    try {
      const epoch = needs.identity.currentEpoch()
      if (epoch) needs.assistant.recordIdentityBlock('COMPANY_ID_MISSING', epoch.localEpoch)
    } catch (error) {
      log.warn('[KavroCloud] The missing company could not be noted:', messageOf(error))
    }
  }

  function announce(row: ConfigChangeRow): void {
    // Each listener has its own `try`, so one that throws keeps neither the others from hearing of
    // the change nor the caller from going on.
    for (const listener of listeners) {
      try {
        listener(toClientShape(row, needs.assistant.changesetOwned(row)))
      } catch (error) {
        log.warn('[KavroCloud] A change of the configuration could not be told:', messageOf(error))
      }
    }
  }

  return {
    persistKavroEntitlements,
    leaveOrganisation,

    /** What an installation has changed is told once it is there. */
    tellChanges(orgId: string, runId: string, items: ConfigChangeItem[]): void {
      // The version is the one stored at this moment, as a provisioning run brings no new one. The
      // change is inserted and finalised at once, now with the id of its run, and told only if
      // finalising returns a row.
      const toVersion = needs.identity.kavroDb.getConfigVersion(orgId)
      const { insertConfigChange, finalizeConfigChange } = needs.identity.kavroDb
      const { id } = insertConfigChange({ orgId, toVersion, reason: 'provisioning', items })
      const change = finalizeConfigChange(id, { items, provisionRunId: runId })
      if (change) announce(change)
    },

    /** Answers how to stop listening. */
    onConfigChangeApplied(listener: (change: AppliedConfigChange) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
