/*
 * Fetches the organisation's playbook events from the cloud, stores them in the local database and
 * has the blueprints reconciled because of them. Receiving writes the accepted events and the new
 * cursor in one transaction. Processing then reconciles what is pending and afterwards
 * acknowledges the cursor to the cloud. The two jobs run independently of each other and meet in
 * the two tables, in `hasNews`, which wakes the processing, and in `lastError`, which the status
 * reports. Both are held back by a pace that grows while they fail, and one abort signal serves
 * the requests of both.
 */
import { z } from 'zod'
import type { EnterpriseEvent } from '../../../contracts/events/enterpriseEvents.ts'
import { parseEvent } from '../../../contracts/events/parseEvent.ts'
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { proactiveIdentityBlock } from '../../host/identity/proactiveIdentityBlock.ts'
import type { Reconciliation } from './blueprints.ts'
import type { CloudClient } from './cloudClient.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation, InstanceCredentials } from './installation.ts'

type TargetChanged = Extract<EnterpriseEvent, { type: 'kavro.playbook.target.changed.v1' }>

/** What has told the installation which release of a playbook the organisation wants. */
export interface TargetEvidence extends Pick<TargetChanged['data'], 'playbookKey' | 'previous' | 'target'> {
  kind: 'event'
  id: string
  /**
   * A whole number as text; keepEvent compares it as a BigInt, because as text "10" would come
   * before "9".
   */
  revision: string
}

interface Feed {
  instance_id: string
  /** By which the cloud knows that this installation is this member's. */
  binding_id: string | null
  /**
   * How far the events have been stored here; null until the cloud has named a position.
   */
  cursor: string | null
  /**
   * The cursor last confirmed to the cloud. While it differs from `cursor`, an acknowledgement is
   * still owed.
   */
  acknowledged: string | null
}

interface Parts {
  client: CloudClient
  installation: Installation
  reconcileBlueprints(options: { force: boolean }): Promise<Reconciliation>
}

/**
 * The events stay unknown here and are parsed singly in keepEvent, so that a malformed one doesn't
 * make the whole answer fail.
 */
const feedAnswer = z.object({
  binding_id: z.string().min(1).nullish(),
  cursor: z.string().min(1).nullish(),
  events: z.array(z.unknown()).default([]),
})

/** Whoever calls may do so at every beat. */
const USUAL_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 5 * 60_000

type Epoch = ReturnType<CloudNeeds['identity']['currentEpoch']>

/**
 * The organisation's feed: it says that another release of a playbook is wanted, so that nobody has to wait for the next
 * look at the configuration. Of each playbook the latest word counts.
 */
export function createInstanceEvents({ log }: Pick<Environment, 'log'>, needs: CloudNeeds, parts: Parts) {
  const { identity } = needs
  const prepare = prepareOnce(() => needs.accounts.db)
  // Replaced at every stop, since an aborted signal stays aborted and would end all later requests
  // at once.
  let stopping = new AbortController()
  let receiving: Promise<void> | null = null
  let processing: Promise<void> | null = null
  // Written by both jobs, but cleared only when a round of receiving starts.
  let lastError: string | null = null
  const receiver = createPace(USUAL_PAUSE_MS)
  // Without failures it may run at every call; after one it waits as long as the receiver does.
  const processor = createPace(0)
  /** The last process may have left some. */
  let hasNews = true

  const readFeed = (instanceId: string): Feed =>
    prepare<Feed>('SELECT * FROM kavro_instance_feed WHERE instance_id = ?').get(instanceId) ?? {
      instance_id: instanceId,
      binding_id: null,
      cursor: null,
      acknowledged: null,
    }
  function keepFeed({ instance_id, binding_id, cursor, acknowledged }: Feed): void {
    // Rows of other instance ids go, so a cursor from an earlier enrolment isn't kept beside the
    // present one.
    prepare('DELETE FROM kavro_instance_feed WHERE instance_id <> ?').run(instance_id)
    prepare('INSERT OR REPLACE INTO kavro_instance_feed VALUES (?, ?, ?, ?)').run(
      instance_id,
      binding_id,
      cursor,
      acknowledged,
    )
  }

  /** Why nothing can be asked; null when it can. */
  function whyBlocked(epoch: Epoch): string | null {
    const missing = proactiveIdentityBlock(epoch)
    if (missing) return missing
    if (!parts.client.getKavroCloudUrl()) return 'CLOUD_NOT_CONFIGURED'
    const { instanceId } = findCredentials() ?? {}
    if (!instanceId) return 'INSTANCE_IDENTITY_MISSING'
    // The credentials may come from the environment and name another instance than the epoch does;
    // then nothing is asked.
    return instanceId === epoch?.instanceId ? null : 'INSTANCE_IDENTITY_MISMATCH'
  }

  function findCredentials(): InstanceCredentials | null {
    try {
      return parts.installation.resolveInstanceCredentials()
    } catch {
      // A token that can't be deciphered counts as none, so whyBlocked gives a reason instead of
      // failing.
      return null
    }
  }

  async function receive(): Promise<void> {
    const credentials = findCredentials()
    if (whyBlocked(identity.currentEpoch()) || !credentials) return
    // Has to come before the request: the binding may change while the answer is awaited.
    const isSameBinding = parts.installation.rememberBinding()
    const feed = readFeed(credentials.instanceId)
    const answer = feedAnswer.parse(await parts.client.readEvents(feed.cursor, credentials, stopping.signal))
    // The cursor hasn't moved yet, so dropping the answer loses no place in the feed.
    if (!isSameBinding()) return
    // Events and cursor are stored together or not at all. A cursor stored without its events
    // would skip them for good.
    needs.accounts.db
      .transaction(() => {
        const bindingId = answer.binding_id ?? feed.binding_id
        // The first time that the cloud names one, it is the one that we have.
        if (feed.binding_id && bindingId !== feed.binding_id) identity.reconcileLocalEpoch({ rebind: true })
        // Read after the reconciling above, which may have changed the epoch under which the
        // events are stored.
        const epoch = identity.currentEpoch()!
        for (const event of answer.events) keepEvent(event, epoch, bindingId)
        keepFeed({ ...feed, binding_id: bindingId, cursor: answer.cursor ?? feed.cursor })
      })
      .immediate()
    hasNews = true
  }

  /** One that nobody understands keeps none of the others away. */
  function keepEvent(given: unknown, epoch: NonNullable<Epoch>, bindingId: string | null): void {
    try {
      const event = parseEvent(given)
      if (event.type !== 'kavro.playbook.target.changed.v1') throw new Error(`Unexpected: ${event.type}`)
      const { companyId, orgId, instanceId } = event.scope.identity
      const isOurs = companyId === epoch.companyId && orgId === epoch.orgId && instanceId === epoch.instanceId
      // Without a known binding id this part of the check is left out, and the identity alone
      // decides.
      if (!isOurs || (bindingId && event.scope.binding.bindingId !== bindingId)) {
        throw new Error('It is meant for somebody else')
      }
      const { catalogId } = event.data
      const known = findEvidence()[catalogId]
      // An equal revision is dropped too, so an event delivered twice doesn't become pending
      // again. With 7 stored, 5 and 7 are ignored and 8 replaces it; this also holds within one
      // answer, as the evidence is read anew for every event.
      if (known && BigInt(known.revision) >= BigInt(event.subject.revision)) return
      prepare(
        'INSERT OR REPLACE INTO kavro_instance_events (catalog_id, local_epoch, payload) VALUES (?, ?, ?)',
      ).run(catalogId, epoch.localEpoch, JSON.stringify(event))
    } catch (error) {
      // The round goes on and may succeed, so the status can be active and still show this code.
      lastError = 'EVENT_INVALID'
      const reason = error instanceof z.ZodError ? 'its form is unknown' : messageOf(error)
      log.warn('[MivoInstanceEvents] An event was skipped:', reason)
    }
  }

  async function process(): Promise<void> {
    if (!hasNews) return
    const epoch = identity.currentEpoch()
    const credentials = findCredentials()
    // `hasNews` stays true here, so the work is taken up once nothing blocks it any more.
    if (!epoch || !credentials || whyBlocked(epoch)) return
    const pending = prepare<{ payload: string }>(
      'SELECT payload FROM kavro_instance_events WHERE is_pending = 1 AND local_epoch = ?',
    ).all(epoch.localEpoch)
    if (pending.length > 0) {
      const outcome = await parts.reconcileBlueprints({ force: true })
      // Thrown so that the events stay pending and the pace slows down; the code ends up in
      // `lastError`.
      if (outcome.reason === 'blocked') throw Object.assign(new Error(outcome.code), { code: outcome.code })
      for (const { payload } of pending) {
        // Matched by its payload: an event that has replaced this one during the reconciling has
        // another payload and stays pending.
        prepare('UPDATE kavro_instance_events SET is_pending = 0 WHERE payload = ?').run(payload)
      }
    }
    const { cursor, acknowledged } = readFeed(credentials.instanceId)
    hasNews = false
    if (!cursor || cursor === acknowledged) return
    // Set again before the request, so that a failed acknowledgement is repeated in a later round.
    hasNews = true
    await parts.client.acknowledgeEvents(cursor, credentials, stopping.signal)
    // Read anew, because receiving may have moved the cursor during the request. If c1 was
    // acknowledged and c2 has arrived, the row keeps c2 with c1 as acknowledged, and `hasNews`
    // stays true.
    const present = readFeed(credentials.instanceId)
    keepFeed({ ...present, acknowledged: cursor })
    hasNews = present.cursor !== cursor
  }

  /** By the catalogue's id of each playbook. */
  function findEvidence(): Record<string, TargetEvidence> {
    const rows = prepare<{ payload: string }>(
      'SELECT payload FROM kavro_instance_events WHERE local_epoch = ?',
    ).all(identity.currentEpoch()?.localEpoch ?? '')
    const evidence = rows.map(({ payload }) => {
      const { eventId: id, subject, data } = JSON.parse(payload) as TargetChanged
      const { catalogId, playbookKey, previous, target } = data
      return [catalogId, { kind: 'event', id, revision: subject.revision, playbookKey, previous, target }]
    })
    return Object.fromEntries(evidence) as Record<string, TargetEvidence>
  }

  /** Says what is wrong for as long as it is. */
  const paced = (pace: ReturnType<typeof createPace>, work: () => Promise<void>) =>
    pace.run(async () => {
      // Taken before the work: after a stop, `stopping` already holds a new controller whose
      // signal isn't aborted.
      const { signal } = stopping
      try {
        await work()
      } catch (error) {
        // A failure after a stop is no error: it isn't reported and doesn't lengthen the pause.
        if (signal.aborted) return
        lastError = codeOf(error) ?? 'RECEIVE_FAILED'
        throw error
      }
    })

  return {
    findEvidence,

    async receiveInstanceEvents(): Promise<void> {
      // Callers that come during a round share it and its outcome. The error is cleared inside the
      // paced work, so a call that comes too early leaves it visible.
      receiving ??= paced(receiver, async () => {
        lastError = null
        await receive()
      }).finally(() => {
        receiving = null
      })
      await receiving
    },

    async processInstanceEvents(): Promise<void> {
      processing ??= paced(processor, process).finally(() => {
        processing = null
      })
      await processing
    },

    stopInstanceEvents(): void {
      stopping.abort()
      stopping = new AbortController()
    },

    instanceEventStatus(epoch: Epoch): {
      state: 'active' | 'blocked' | 'unavailable'
      lastError: string | null
      ackPending?: boolean
    } {
      try {
        const reason = whyBlocked(epoch)
        if (reason) return { state: 'blocked', lastError: reason }
        // The assertions hold because whyBlocked returns null only when the epoch's instance id
        // equals an existing one.
        const { cursor, acknowledged } = readFeed(epoch!.instanceId!)
        return { state: 'active', lastError, ackPending: cursor !== acknowledged }
      } catch {
        return { state: 'unavailable', lastError: 'EVENT_STORE_UNAVAILABLE' }
      }
    },
  }
}

/** Lets work happen now and then, however often it is asked for, and less often while it fails. */
function createPace(pauseMs: number) {
  let nextAt = 0
  let failures = 0
  return {
    async run(work: () => Promise<void>): Promise<void> {
      // Too early is no failure: the caller gets a resolved promise, and nothing has been done.
      if (performance.now() < nextAt) return
      nextAt = performance.now() + pauseMs
      try {
        await work()
        failures = 0
      } catch (error) {
        failures++
        // Counted from the end of the failed work: 60 s after the first failure, then 120 s and
        // 240 s, and 300 s from the fourth on, where 480 s would exceed the limit.
        nextAt = performance.now() + Math.min(LONGEST_PAUSE_MS, USUAL_PAUSE_MS * 2 ** failures)
        throw error
      }
    },
  }
}
