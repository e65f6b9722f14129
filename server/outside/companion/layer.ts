/*
 * The companion's parts are built and wired to each other here, and the returned object starts,
 * stops and feeds them. Many parts need one another, so those built early get callbacks that reach
 * the later ones by name when they are called. Most changes end in scheduleNow, through which the
 * publisher works out an owner's state again and the gateway pushes it to the bodies. Loops run
 * between start and stop, and the forget and revoke methods clear what was kept.
 */
import type { Progress } from '../../agent/progress/index.ts'
import { withTimeout } from '../../base/async/withTimeout.ts'
import type { Environment } from '../../base/environment.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Models } from '../../host/models/index.ts'
import type { Chat, Sockets } from '../../host/socket/index.ts'
import type { Work } from '../../office/work/index.ts'
import { createBodyDirectory } from './bodies/directory.ts'
import { createGateway, type GatewayNeeds } from './bodies/index.ts'
import { createInvite } from './bodies/invite.ts'
import { createNotes } from './bodies/notes.ts'
import { type BodyRecord, createBodyRegistry } from './bodies/registry.ts'
import { createStarters, type StartersNeeds } from './bodies/starters.ts'
import { createWorkbench } from './bodies/workbench.ts'
import { createClockOnDelivery } from './clockOnDelivery.ts'
import { createItems, type ItemsNeeds } from './items/index.ts'
import { createReconcileLoop, startLoops } from './loops.ts'
import { createCompanionMetrics, type MetricsNeeds } from './metrics/index.ts'
import { createBrakes } from './now/brakes.ts'
import { createDecisionClock } from './now/decisionClock.ts'
import { createNowPublisher } from './now/nowPublisher.ts'
import { createPromises, PROMISE_TICK_MS } from './now/promises.ts'
import { createVoiceLineGenerator } from './now/voiceLineGenerator.ts'
import { createVoiceLines } from './now/voiceLines.ts'
import { createOwnerMoves } from './ownerMoves.ts'
import { createSaying, type SayingNeeds } from './say/index.ts'
import { createCompanionStore } from './store/index.ts'
import { createTelling, type TellingNeeds } from './telling/index.ts'
import { OUTBOX_TICK_MS } from './telling/outbox.ts'
import { GRACE_MS, type WorkbenchSignal } from './telling/presence.ts'
import { createQuietHours } from './telling/quietHours.ts'
import { readRecentReported } from './telling/recentReported.ts'

export type LayerNeeds = GatewayNeeds &
  ItemsNeeds &
  MetricsNeeds &
  SayingNeeds &
  StartersNeeds &
  TellingNeeds & {
    chat: Pick<Chat, 'createTouchpointsHost'>
    identity: Pick<Identity, 'boundUserFor' | 'buildRuntimeUserContext' | 'currentEpoch'>
    progress: Pick<Progress, 'holdDecisionClock' | 'startDecisionClock'>
    models: Pick<Models, 'defineOneShotGenerator'>
    sockets: Pick<Sockets, 'broadcastToUser' | 'countChatClients'>
    work: Pick<Work, 'continuousWorkService'>
  }

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
/**
 * Shorter than the other periods, as presence.tick is what the loop runs to notice time passing.
 */
const PRESENCE_TICK_MS = 15_000
/** Whoever waits for the end of this room waits no longer. */
const IDLE_LIMIT_MS = 2000
/** A cloud that doesn't answer holds up no release. */
const FORGET_LIMIT_MS = 3000

export type Layer = ReturnType<typeof createLayer>

/**
 * All parts of this room, and who hears of what. Fails where the database can't be used: then there is no room, and
 * nobody else notices.
 */
export function createLayer(env: Environment, needs: LayerNeeds) {
  const { log } = env
  const now = () => Date.now()
  const store = createCompanionStore(env)
  const host = needs.chat.createTouchpointsHost()
  const clock = createDecisionClock(needs.progress, now)
  const registry = createBodyRegistry(store, now)
  const quietHours = createQuietHours(env)
  const invite = createInvite(store, registry, host.cloudWake !== null, log)
  const notes = createNotes(store)
  const starters = createStarters(needs, store, now)
  // The publisher is built further down, so this may be handed out during construction but not
  // called: reaching a const before its line throws.
  const scheduleNow = (ownerUserId: string) => publisher.schedule(ownerUserId)
  /** What nearly everybody works with. */
  const common = { store, log, now }

  const promises = createPromises({
    ...common,
    // Telling takes readPromise from promises, and promises report lateness to telling. The arrow
    // function opens that circle, and the same goes for the other callbacks below that name later
    // parts.
    onLate: (saying) => telling.ownerNotify.considerLate(saying),
    onChanged: scheduleNow,
  })
  const voiceLines = createVoiceLines({
    ...common,
    generator: createVoiceLineGenerator(needs.models),
    // Lines are generated for the account the installation is bound to and for nobody else. Ids
    // are compared as text, so an account id of 7 matches the owner "7"; any other owner gets
    // null.
    userOf(ownerUserId) {
      const account = needs.identity.boundUserFor(needs.identity.currentEpoch())
      return account && String(account.id) === ownerUserId
        ? needs.identity.buildRuntimeUserContext(account)
        : null
    },
    onStored: scheduleNow,
  })
  const items = createItems(env, needs, {
    ...common,
    promises,
    graceMs: GRACE_MS,
    // Items are built before telling because telling needs their decision source at once, while
    // presence is asked for later.
    presenceOf: (ownerUserId) => telling.presence.presenceOf(ownerUserId),
    // A changed item is first weighed for a notification and then shown in the owner's state.
    onItemChanged({ itemId, ownerUserId }) {
      telling.ownerNotify.consider(itemId)
      scheduleNow(ownerUserId)
    },
    onFilesChanged: scheduleNow,
  })
  const { projector } = items

  const telling = createTelling(env, needs, {
    ...common,
    quietHours,
    readPromise: promises.readPromise,
    lineFor: voiceLines.lineFor,
    decisionClock: clock,
    beforeDeliver: createClockOnDelivery(clock, items.sourceFor('decision')),
    // The badge is computed by the publisher itself, so its number comes from the same counts as
    // the published state.
    badgeOf: (ownerUserId) => publisher.compute(ownerUserId, { homeBase: false }).counts.needsYou,
    invitation: invite,
    cloud: host.cloudWake,
    // The body stays registered and loses just its wake address. Its owner's state is then worked
    // out again, since how the owner can be reached may have changed.
    onAddressGone(bodyId) {
      registry.setWake(bodyId, null)
      scheduleNow(registry.get(bodyId)?.ownerUserId ?? '')
    },
    bodiesOf: (ownerUserId) => directory.bodiesOf(ownerUserId),
    // Neither callback is waited for by telling; quietly logs a failure, so a move that goes wrong
    // doesn't come back as a rejection.
    onTransition: (...move) => quietly(moves.onTransition(...move)),
    onGraceElapsed: (ownerUserId) => quietly(moves.onGraceElapsed(ownerUserId)),
  })
  const { ownerNotify, outbox, presence, streams, wake } = telling
  // Needs the finished channels of telling, while telling asks the directory for bodies through a
  // callback. This order can't be swapped, as channelFor is read right here.
  const directory = createBodyDirectory(registry, telling.channels.channelFor, log)
  const moves = createOwnerMoves({ ownerNotify, outbox, projector, now })

  const publisher = createNowPublisher({
    ...common,
    promises,
    quietHours,
    notifyUser: needs.sockets.broadcastToUser,
    // The sockets count by numeric user id, while the owner's id is text in this room.
    isWatched: (ownerUserId) => needs.sockets.countChatClients(Number(ownerUserId)) > 0,
    reachOf: directory.reachOf,
    inviteOf: invite.eligible,
    startersOf: starters.startersOf,
    onChanged: (ownerUserId) => gateway.pusher.push(ownerUserId),
  })
  const metrics = createCompanionMetrics(needs, {
    ...common,
    unspokenOverdue: promises.unspokenOverdueRows,
    // Any way of reaching the owner will do here; only "none" counts as out of reach.
    isReachable: (ownerUserId) => directory.reachOf(ownerUserId) !== 'none',
  })
  const gateway = createGateway(env, needs, {
    ...common,
    registry,
    starters,
    host,
    items,
    telling,
    publisher,
    promises,
    clock,
    metrics,
    brakes: createBrakes({
      log,
      service: needs.work.continuousWorkService,
      stopConversation: host.stopConversation,
    }),
    // Handed over as a function because saying is built after the gateway, and saying in turn uses
    // the gateway's actions.
    saying: () => saying,
    onRevoked,
  })
  const saying = createSaying(env, needs, {
    ...common,
    // The time is set here and after the spread, so one that came with the note would be
    // overwritten.
    addNote: (note) => notes.add({ ...note, at: new Date(now()).toISOString() }),
    onNotesChanged: scheduleNow,
    findStarter: starters.findStarter,
    reconcileOne: projector.reconcileOne,
    // The body is looked up at the moment of the request, so one that has been revoked since can't
    // pause or cancel anything and gets a plain refusal.
    async brake(bodyId, itemId, action) {
      const body = registry.get(bodyId)
      return body?.state === 'active' ? gateway.actions.brake(body, itemId, action) : { ok: false, line: '' }
    },
    // True only if the body has an open stream and the stream took the result; the caller can tell
    // that nothing was sent.
    push(bodyId, result) {
      const stream = streams.streamOf(bodyId)
      return stream !== null && streams.send(stream, 'say', result)
    },
  })
  const workbench = createWorkbench({
    ...common,
    registry,
    invite,
    notes,
    metrics,
    scheduleNow,
    tokens: gateway.tokens,
    actions: gateway.actions,
    isStreaming: streams.isStreaming,
    nowOf: publisher.compute,
    locateCompanion: saying.conversation.locate,
    // Anything but a plain true, undefined included, counts as not deleted.
    isDeleted: (scope) => needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true,
  })

  /** The cloud is asked to forget addresses while nobody waits, except where it soon can't be asked any more. */
  const forgotten = new Set<Promise<unknown>>()
  // As a declaration it can be given to the gateway above, but it uses forgotten, so it mustn't
  // run before that line has been reached. The stream is closed before the body is reported
  // vacant, and the owner's state is scheduled after both.
  function onRevoked({ bodyId, ownerUserId, effective, wakePlatform }: BodyRecord): void {
    streams.close(bodyId)
    presence.reportBody(ownerUserId, bodyId, { state: 'vacant', identity: effective.identity })
    scheduleNow(ownerUserId)
    if (!wakePlatform) return
    // The entry takes itself out once settled, so the set holds just the requests still under way.
    // The callback may name forgetting because finally runs it later, when the constant is set.
    const forgetting = wake.forget(bodyId).finally(() => forgotten.delete(forgetting))
    forgotten.add(forgetting)
  }

  const quietly = (work: Promise<unknown>) =>
    void work.catch((error) => log.warn('[Touchpoints] an owner’s move was not followed:', error))

  // Does nothing until start replaces it, so stop can be called on a layer that was never started.
  let stopLoops = () => {}

  return {
    gateway,
    workbench,
    reachOf: directory.reachOf,
    nudge: projector.nudge,
    followFolderName: projector.followFolderName,

    // What was left over is recovered in outbox and router before the loops are set going. Where
    // firstAfterMs is given, the first run has a delay of its own: starters are refreshed at once,
    // the metrics rollup comes after a minute and the history after ten.
    start(): void {
      outbox.recover()
      saying.router.recover()
      stopLoops = startLoops(log, [
        createReconcileLoop(projector, now),
        { name: 'outbox', everyMs: OUTBOX_TICK_MS, run: outbox.tick },
        { name: 'owner notify sweep', everyMs: MINUTE_MS, run: ownerNotify.sweep },
        { name: 'file manifest sweep', everyMs: MINUTE_MS, run: items.files.sweep },
        { name: 'promise watch', everyMs: PROMISE_TICK_MS, run: promises.tick },
        { name: 'lapse check', everyMs: PROMISE_TICK_MS, run: metrics.checkLapses },
        { name: 'owed check', everyMs: PROMISE_TICK_MS, run: metrics.checkOwed },
        { name: 'presence', everyMs: PRESENCE_TICK_MS, run: presence.tick },
        { name: 'metrics rollup', everyMs: HOUR_MS, firstAfterMs: MINUTE_MS, run: metrics.rollup },
        { name: 'upload clean-up', everyMs: HOUR_MS, run: saying.uploads.cleanUp },
        { name: 'history', everyMs: DAY_MS, firstAfterMs: 10 * MINUTE_MS, run: projector.clearHistory },
        { name: 'look for a first task', everyMs: HOUR_MS, firstAfterMs: 0, run: starters.refresh },
      ])
    },

    /** What is read and sent at this moment may come to its end; nothing else begins. */
    async stop(): Promise<void> {
      // Sources of new work are stopped first, and only then is the rest waited for. The wait ends
      // after two seconds, and neither a failure nor the time limit makes stop fail.
      saying.router.stop()
      streams.stop()
      publisher.stop()
      stopLoops()
      projector.stop()
      const idle = Promise.all([outbox.stop(), projector.idle(), voiceLines.idle()])
      await withTimeout(idle, IDLE_LIMIT_MS).catch(() => {})
    },

    reportWorkbenchPresence(ownerUserId: string, signal: WorkbenchSignal): boolean {
      // Read before the report is taken in, because the report may change it. From 0 to 2
      // connections counts as an opened workbench, from 2 to 3 doesn't.
      const before = presence.connectionsOf(ownerUserId)
      const isTaken = presence.reportWorkbench(ownerUserId, signal)
      if (before === 0 && signal.connections > 0) metrics.workbenchOpened(ownerUserId)
      // An opened workbench gets its state published directly instead of through the schedule.
      if (signal.event === 'open') publisher.publishNow(ownerUserId)
      return isTaken
    },

    recentReported: (ownerUserId: string, options: { days?: number; limit?: number }) =>
      readRecentReported(store, ownerUserId, { ...options, nowMs: now() }),

    async forgetConversations({
      projectName,
      sessionIds,
      userId,
    }: {
      projectName: string
      sessionIds: readonly string[]
      userId: UserId
    }) {
      // The workbench would lead its owner there.
      for (const sessionId of sessionIds) saying.conversation.clear(userIdText(userId) ?? '', sessionId)
      await saying.forgetSaid.inConversations(projectName, sessionIds)
      await projector.forgetConversations(projectName, sessionIds)
      // Reached only after both steps before it have succeeded; if one rejects, the log isn't
      // emptied and the caller gets the error.
      store.emptyLog()
    },
    async forgetWorkspace({ projectName }: { projectName: string }) {
      saying.forgetSaid.inWorkspace(projectName)
      await projector.forgetWorkspace(projectName)
      store.emptyLog()
    },

    /** Before the installation changes hands: no body stays, and the cloud forgets how to wake them. */
    async revokeBodies(): Promise<void> {
      // Grants go before the bodies, so that a pairing under way can't bring in a new body after
      // the list of active ones was read.
      gateway.pairing.forgetGrants()
      starters.forget()
      for (const { bodyId } of registry.listActive()) gateway.tokens.revoke(bodyId)
      // Waits for the requests that onRevoked has collected, including those of earlier
      // revocations still under way, but three seconds at most. A failure doesn't hold up the
      // change of hands.
      await withTimeout(Promise.all(forgotten), FORGET_LIMIT_MS).catch(() => {})
    },
  }
}
