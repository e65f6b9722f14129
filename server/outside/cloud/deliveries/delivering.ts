import { atFirstUse } from '../../../base/async/atFirstUse.ts'
import { createRetry } from '../../../base/async/createRetry.ts'
import { createTurns } from '../../../base/async/createTurns.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { CloudSecrets } from '../cloudSecrets.ts'
import type { ConfigChangeItem } from '../configChanges.ts'
import type { KavroEntitlements } from '../entitlements.ts'
import { bindingChanged } from '../errors.ts'
import type { CloudNeeds } from '../index.ts'
import type { Installation } from '../installation.ts'
import type { TargetEvidence } from '../instanceEvents.ts'
import type { SecretStore } from '../secretStore.ts'
import type { Owner } from './channel.ts'
import { CHANNELS, type ChannelName, type Delivery, listDeliveries } from './deliveryLists.ts'
import { createDeliveryRecords, type DeliveryRecord } from './deliveryRecords.ts'
import { createProvisionStates, type ProvisionRun } from './provisionStates.ts'

/** The first pause after a failure; each next one is twice as long. */
const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 60 * 60_000

export interface DeliveryParts {
  secrets: CloudSecrets
  installation: Installation
  secretStore: SecretStore
  findEvidence(): Record<string, TargetEvidence>
  /** Asks the cloud once more: the addresses of bundles are good for an hour at most. */
  askAgain(): Promise<unknown>
  /** Tells what is there now, of which version. */
  tellChanges(orgId: string, runId: string, items: ConfigChangeItem[]): void
}

export interface Answer {
  entitlements: KavroEntitlements
  /** Somebody waits for it: what has failed is tried at once. */
  isForced: boolean
}

/** One thing that is to be done, or that waits for its next try. */
interface Job {
  channel: ChannelName
  delivery: Delivery
  fingerprint: string
  known: DeliveryRecord | undefined
}

/** Brings people what their organisation has for them, whole or not at all, and beside what they have made themselves. */
export function createDelivering(env: Environment, needs: CloudNeeds, parts: DeliveryParts) {
  const { closing, log } = env
  const { kavroDb } = needs.identity
  const records = createDeliveryRecords(needs)
  const states = createProvisionStates()
  const inTurn = createTurns()
  const ending = new AbortController()
  closing.add('what the organisation delivers', () => ending.abort())
  const load = atFirstUse(async () => {
    const { createChannels } = await import('./channels.ts')
    return createChannels(env, needs, { ...parts, records })
  })

  let next: Answer | null = null
  let working: Promise<void> | null = null
  let retryTimer: NodeJS.Timeout | null = null

  function planRetry(orgId: string, atLeastMs = 1000): void {
    if (retryTimer) clearTimeout(retryTimer)
    retryTimer = null
    const failed = records.list(orgId).filter(({ state }) => state === 'failed')
    if (failed.length === 0 || ending.signal.aborted) return
    const pause = Math.max(atLeastMs, Math.min(...failed.map(({ retry_at }) => retry_at)) - Date.now())
    retryTimer = setTimeout(() => {
      parts.askAgain().catch((error) => {
        log.warn('[KavroCloud] What has failed could not be tried again:', messageOf(error))
        planRetry(orgId, Math.min(LONGEST_PAUSE_MS, Math.max(FIRST_PAUSE_MS, 2 * pause)))
      })
    }, pause).unref()
  }
  closing.add('the next try of what has failed', () => {
    if (retryTimer) clearTimeout(retryTimer)
  })

  async function deliverAll({ entitlements, isForced }: Answer): Promise<void> {
    const owner: Owner = { orgId: entitlements.org_id, sub: entitlements.sub }
    const isSameBinding = parts.installation.rememberBinding()
    const { org_id, sub } = kavroDb.getBinding() ?? {}
    if (org_id !== owner.orgId || sub !== owner.sub) return
    await retireDefaultEmployee()
    const user = needs.identity.boundUserFor(owner)
    const run = states.begin(user?.id, owner.orgId)
    try {
      const { jobs, withdrawn, unchanged } = plan(entitlements, run, isForced)
      if (isForced) jobs.push(...(await findMissing(unchanged, owner, run)))
      if (jobs.length > 0 || withdrawn.length > 0) await work(owner, isSameBinding, run, { jobs, withdrawn })
      run.end()
    } catch (error) {
      run.end(messageOf(error))
      throw error
    } finally {
      planRetry(owner.orgId)
    }
  }

  /** Older versions hired one for the skills of the organisation, which now belong to everybody. */
  async function retireDefaultEmployee(): Promise<void> {
    await needs.employees.retireDefaultEmployeeIfPresent({ actor: 'kavro-cloud' }).catch((error) => {
      log.warn('[KavroCloud] The employee of an older version is still there:', messageOf(error))
    })
  }

  /** What is unchanged costs the comparison of its fingerprint. */
  function plan(entitlements: KavroEntitlements, { channels, fail }: ProvisionRun, isForced: boolean) {
    const known = records.list(entitlements.org_id)
    const lists = listDeliveries(entitlements)
    const jobs: Job[] = []
    const unchanged: Job[] = []
    const withdrawn: DeliveryRecord[] = []
    for (const channel of CHANNELS) {
      const bucket = channels[channel]
      const list = lists[channel]
      bucket.planned = true
      if (!list) continue
      bucket.total = list.deliveries.length
      for (const delivery of list.deliveries) {
        const { key, name } = delivery
        const record = known.find((each) => each.channel === channel && each.key === key)
        // The address of a bundle is another one each time.
        const { bundle_url: _, ...lasting } = delivery.entry
        const fingerprint = parts.secrets.fingerprintOf(lasting)
        const isSame = record?.fingerprint === fingerprint
        const job = { channel, delivery, fingerprint, known: record }
        if (isSame && record.state === 'installed') {
          bucket.ok++
          unchanged.push(job)
        } else if (isSame && record.state === 'failed' && !isForced && record.retry_at > Date.now()) {
          fail({ channel, key, name, error: record.error ?? '' })
        } else jobs.push(job)
      }
      if (!list.isWhole) continue
      const keys = new Set(list.deliveries.map(({ key }) => key))
      withdrawn.push(...known.filter((record) => record.channel === channel && !keys.has(record.key)))
    }
    return { jobs, withdrawn, unchanged }
  }

  /** Agents can write the file in which tool servers stand. */
  async function findMissing(unchanged: Job[], owner: Owner, run: ProvisionRun): Promise<Job[]> {
    if (unchanged.length === 0) return []
    const { channels } = await load()
    const missing: Job[] = []
    for (const job of unchanged) {
      const { channel, delivery } = job
      if ((await channels[channel].isHere?.(delivery.key, owner)) !== false) continue
      missing.push(job)
      run.channels[channel].ok--
    }
    return missing
  }

  async function work(
    owner: Owner,
    isSameBinding: () => boolean,
    run: ProvisionRun,
    { jobs, withdrawn }: { jobs: Job[]; withdrawn: DeliveryRecord[] },
  ): Promise<void> {
    const { channels } = await load()
    // The first configuration of an organisation changes nothing for anybody.
    const isFirst = records.list(owner.orgId).length === 0
    const items: ConfigChangeItem[] = []
    const putInPlace = <T>(act: () => Promise<T>) =>
      inTurn(async () => {
        if (!isSameBinding()) throw bindingChanged()
        ending.signal.throwIfAborted()
        return act()
      })
    const isOver = (error: unknown) => ending.signal.aborted || codeOf(error) === 'KAVRO_BINDING_CHANGED'

    // First: a mailbox that comes in place of another one needs its room.
    for (const { channel, key, version } of withdrawn) {
      try {
        await putInPlace(() => channels[channel].withdraw(key, owner))
        records.forget({ org_id: owner.orgId, channel, key })
        run.channels[channel].removed++
        if (version !== null) items.push(toItem(channel, key, 'removed', { fromVersion: version }))
      } catch (error) {
        if (isOver(error)) throw error
        log.warn(`[KavroCloud] ${channel} "${key}" is withdrawn, and still here:`, messageOf(error))
      }
    }
    for (const { channel, delivery, fingerprint, known } of jobs) {
      const { key, name } = delivery
      const before = known?.version ?? null
      const record = { org_id: owner.orgId, channel, key, fingerprint, version: before }
      records.keep({ ...record, state: 'begun', error: null, failures: 0, retry_at: 0 })
      run.say(name)
      try {
        const context = { owner, putInPlace, say: run.say, signal: ending.signal }
        await channels[channel].install(delivery, context)
        const version = delivery.version ?? ''
        records.keep({ ...record, version, state: 'installed', error: null, failures: 0, retry_at: 0 })
        run.channels[channel].ok++
        const change = before === null ? 'added' : 'updated'
        items.push(toItem(channel, key, change, { fromVersion: before, toVersion: delivery.version }))
      } catch (error) {
        if (isOver(error)) throw error
        const failures = (known?.fingerprint === fingerprint ? known.failures : 0) + 1
        const pause = Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** (failures - 1))
        const words = messageOf(error)
        records.keep({ ...record, state: 'failed', error: words, failures, retry_at: Date.now() + pause })
        run.fail({ channel, key, name, error: words })
        log.warn(`[KavroCloud] ${channel} "${key}" could not be delivered:`, words)
      }
    }
    if (items.length > 0 && !isFirst) parts.tellChanges(owner.orgId, run.id, items)
  }

  async function workOff(): Promise<void> {
    while (next) {
      const answer = next
      next = null
      try {
        if (needs.identity.isMigrationPending()) await settleOwner()
        await deliverAll(answer)
      } catch (error) {
        if (!ending.signal.aborted) log.warn('[KavroCloud] The delivery was broken off:', messageOf(error))
      }
    }
  }

  /** Nobody who comes or goes is kept by what is left: it is tried again. */
  async function settleOwner(): Promise<void> {
    try {
      const { ownerChange } = await load()
      // Somebody may have come and gone meanwhile.
      const isDone = await inTurn(async () => !needs.identity.isMigrationPending() || ownerChange.settle())
      if (!isDone) settleLater()
    } catch (error) {
      log.warn('[KavroCloud] The former organisation is still there:', messageOf(error))
      settleLater()
    }
  }
  const settleLater = createRetry(env, 'leave the former organisation', settleOwner)

  return {
    getProvisionState: states.getProvisionState,
    settleOwner,

    async deliver(answer: Answer): Promise<void> {
      next = { ...answer, isForced: answer.isForced || next?.isForced === true }
      working ??= workOff().finally(() => {
        working = null
      })
      await working
    },

    /** For a workspace that was away while the organisation changed. */
    async settleRoutines(workspace: { name: string; fullPath: string }, orgId: string): Promise<void> {
      const { ownerChange } = await load()
      await inTurn(() => ownerChange.routines.settleIn(workspace, orgId))
    },

    stampOld: (orgId: string) => inTurn(async () => (await load()).ownerChange.stampOld(orgId)),
  }
}

function toItem(
  channel: ChannelName,
  key: string,
  change: 'added' | 'updated' | 'removed',
  versions: { fromVersion?: string | null; toVersion?: string | null },
): ConfigChangeItem {
  const { fromVersion = null, toVersion = null } = versions
  return { channel, key, change, detail: { fromVersion: fromVersion || null, toVersion: toVersion || null } }
}
