/*
 * Puts together what a paired body can use, from pairing and tokens to views, actions, files and
 * streams, over one store, registry and clock. Views, actions and files share one reader of items,
 * and pairing, actions and wake addresses are handed the same call for scheduling a publication.
 * The parts are built in the order they need each other: tokens before pairing, views before the
 * pusher. Only `refresh` adds a decision of its own, asking the cloud about the owner before a
 * token is renewed.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Chat } from '../../../host/socket/index.ts'
import type { Cloud } from '../../cloud/index.ts'
import type { Items } from '../items/index.ts'
import { createReadContext } from '../items/itemSource.ts'
import type { CompanionMetrics } from '../metrics/index.ts'
import type { Brakes } from '../now/brakes.ts'
import type { ItemClock } from '../now/decisionClock.ts'
import type { NowPublisher } from '../now/nowPublisher.ts'
import type { Promises } from '../now/promises.ts'
import { refusal } from '../refusal.ts'
import type { Saying } from '../say/index.ts'
import type { CompanionStore } from '../store/index.ts'
import type { Telling } from '../telling/index.ts'
import { createBodyActions } from './actions.ts'
import { createFileGateway, type FileGatewayNeeds } from './files/fileGateway.ts'
import { createOrgPolicy } from './orgPolicy.ts'
import { createPairing } from './pairing.ts'
import type { BodyRecord, BodyRegistry } from './registry.ts'
import type { Starters } from './starters.ts'
import { createStreamPusher } from './streamPusher.ts'
import { createTips } from './tips.ts'
import { createBodyTokens } from './tokens.ts'
import { createBodyViews } from './views/index.ts'
import { createItemsForBodies } from './views/itemsForBodies.ts'
import { createWakeAddresses } from './wakeAddresses.ts'

/**
 * Extends the file gateway's needs because the whole object is passed on to it.
 */
export interface GatewayNeeds extends FileGatewayNeeds {
  cloud: Pick<Cloud, 'isMemberDismissed' | 'isMemberRefused'>
  identity: Pick<Identity, 'isOwner'>
}

interface Parts {
  store: CompanionStore
  registry: BodyRegistry
  starters: Starters
  host: ReturnType<Chat['createTouchpointsHost']>
  items: Items
  telling: Telling
  publisher: NowPublisher
  promises: Promises
  brakes: Brakes
  clock: ItemClock
  /**
   * A function, not a value: it is called each time something is said, uploaded, listed or
   * confirmed, so it has to be ready by the first such call and not while the gateway is being
   * built.
   */
  saying(): Saying
  metrics: CompanionMetrics
  onRevoked(body: BodyRecord): void
  now(): number
}

export type Gateway = ReturnType<typeof createGateway>

/** All that a paired body can reach. */
export function createGateway({ log }: Pick<Environment, 'log'>, needs: GatewayNeeds, parts: Parts) {
  // `items` is renamed to `sources` because the name is taken below by the bodies' own reader of
  // the store. `sources` leads to the source of each kind and to the projector.
  const { store, registry, host, items: sources, telling, publisher, promises, now } = parts
  const { streams, presence } = telling
  const scheduleNow = publisher.schedule
  const common = { store, log, now }
  const items = createItemsForBodies(store)
  const orgOf = createOrgPolicy(log)
  const ownerOnly = (userId: string | number) => needs.identity.isOwner({ id: Number(userId) })
  /** Undefined also for whoever had the installation before. */
  const subOf = (userId: string) => (ownerOnly(userId) ? host.subOf(userId) : undefined)

  const tokens = createBodyTokens({
    ...common,
    registry,
    subOf,
    jwtSecret: host.jwtSecret,
    onRevoked: parts.onRevoked,
  })
  const pairing = createPairing({
    ...common,
    registry,
    tokens,
    subOf,
    exchangeHandoff: host.exchangeHandoff,
    // The test of `subOf` in the other direction: an account that the host finds by its sub, but
    // that isn't the owner, becomes null, so pairing can't start from it.
    ownerBySub(sub) {
      const owner = host.ownerBySub(sub)
      return owner && ownerOnly(owner.userId) ? owner : null
    },
    onPaired: scheduleNow,
  })
  const views = createBodyViews({
    ...common,
    items,
    orgOf,
    readPromise: promises.readPromise,
    nowOf: publisher.compute,
    // Null both when the kind's source has no `paper` and when its `paper` has nothing for the
    // key. Each call reads with a new context.
    textOf: async (kind, key) => (await sources.sourceFor(kind).paper?.(key, createReadContext())) ?? null,
    tipFor: createTips(store, parts.starters.isInFirstDays, log).tipFor,
    sayResultsOf: (bodyId) => parts.saying().router.resultsFor(bodyId),
    reconcileOne: sources.projector.reconcileOne,
  })
  const actions = createBodyActions({
    ...common,
    items,
    scheduleNow,
    markLateSeen: promises.markLateSeen,
    applyBrake: parts.brakes.apply,
    startDecisionClock: parts.clock.start,
    reconcileOne: sources.projector.reconcileOne,
    reportPresence: presence.reportBody,
    acceptSay: (body, request) => parts.saying().router.accept(body, request),
    saveUpload: (file) => parts.saying().uploads.save(file),
    sayAccepted: parts.metrics.sayAccepted,
  })
  return {
    registry,
    tokens,
    pairing,
    /** A phone needs no sign-in of its owner's, so nothing else would ever end with a dismissal. */
    async refresh(refreshToken: string) {
      // The owner is taken from the token itself, so the cloud can be asked before anything is
      // renewed.
      const { bodyId, ownerUserId } = tokens.bodyOfRefresh(refreshToken)
      const owner = Number(ownerUserId)
      // Two answers are needed to end a pairing. Not refused renews the token; refused but not
      // dismissed gives `instance_busy` and leaves the pairing as it is; refused and dismissed
      // revokes the body.
      if (!(await needs.cloud.isMemberRefused(owner))) return tokens.refresh(refreshToken)
      // The phone keeps its token, and asks again.
      if (!(await needs.cloud.isMemberDismissed(owner))) throw refusal('instance_busy')
      // Has to come before the throw, or the phone would be told of a revocation that never took
      // place.
      tokens.revoke(bodyId)
      throw refusal('body_revoked')
    },
    views,
    actions,
    streams,
    files: createFileGateway(needs, { registry, items, orgOf, now }),
    pusher: createStreamPusher(streams, views, log),
    wakeAddresses: createWakeAddresses({ registry, relay: telling.wake, scheduleNow }),
    // Goes to the same router that `sayResultsOf` reads from, and passes the body's id along with
    // the request's.
    confirmResult: (bodyId: string, requestId: string) => parts.saying().router.ack(bodyId, requestId),
  }
}
