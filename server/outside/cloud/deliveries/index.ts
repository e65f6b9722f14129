import { atFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { CloudNeeds } from '../index.ts'
import type { Answer, createDelivering, DeliveryParts } from './delivering.ts'
import type { ProvisionState } from './provisionStates.ts'

type Backfill =
  | { skipped: true; reason: 'not-bound' | 'done' | 'failed' }
  | { skipped: false; servers: number; connectors: number }

/** What the organisation has for its people: tool servers, databases, mailboxes, skills and playbooks. */
export interface Deliveries {
  /**
   * Installs what a fresh answer of the cloud delivers, and takes away what is withdrawn. One answer after the other, of
   * which the latest counts. Never fails.
   */
  deliver(answer: Answer): Promise<void>
  /** How far that has come; null when nothing has been installed for them since the server began. */
  getProvisionState(userId: unknown, orgId: string): ProvisionState | null
  /** Puts everything of a former organisation or person out of use. */
  settleOwner(): Promise<void>
  /** Once in the life of an installation: things that were delivered before anything was stamped get their stamp. */
  runOrgMigrationBackfill(options?: { force?: boolean }): Promise<Backfill>
}

export function createDeliveries(env: Environment, needs: CloudNeeds, parts: DeliveryParts): Deliveries {
  const { kavroDb } = needs.identity
  let delivering: ReturnType<typeof createDelivering> | null = null
  const load = atFirstUse(async () => {
    const module = await import('./delivering.ts')
    delivering = module.createDelivering(env, needs, parts)
    return delivering
  })

  env.arrivals.workspace.add(async ({ projectName: name, folder: fullPath }) => {
    const orgId = kavroDb.getBinding()?.org_id
    if (orgId) await (await load()).settleRoutines({ name, fullPath }, orgId)
  })
  env.departures.workspace.add(({ folder }) => {
    needs.accounts.db.prepare('DELETE FROM kavro_resting_routines WHERE workspace_path = ?').run(folder)
  })

  return {
    async deliver(answer) {
      await load()
        .then((loaded) => loaded.deliver(answer))
        .catch((error) => env.log.warn('[KavroCloud] Nothing could be delivered:', messageOf(error)))
    },
    getProvisionState: (userId, orgId) => delivering?.getProvisionState(userId, orgId) ?? null,

    async settleOwner() {
      if (needs.identity.isMigrationPending()) await (await load()).settleOwner()
    },

    async runOrgMigrationBackfill({ force = false } = {}) {
      try {
        const orgId = kavroDb.getBinding()?.org_id
        if (!orgId) return { skipped: true, reason: 'not-bound' }
        if (!force && kavroDb.isOldStamped()) return { skipped: true, reason: 'done' }
        const stamped = await (await load()).stampOld(orgId)
        kavroDb.keepOldStamped()
        return { skipped: false, ...stamped }
      } catch (error) {
        env.log.warn('[KavroCloud] What was delivered long ago bears no stamp yet:', messageOf(error))
        return { skipped: true, reason: 'failed' }
      }
    },
  }
}
