/*
 * Everything behind a spoken or typed message is put together here: owners, uploads, the companion
 * conversation, routing, and the router in front. The order follows the dependencies, since
 * uploads needs the owners, routing needs conversation and uploads, and the router needs routing.
 * One uploads object serves routing, router and forgetSaid, and one conversation is both used by
 * routing and handed out.
 */
import { setTimeout } from 'node:timers/promises'
import type { SayResult } from '../../../../contracts/body/say.ts'
import type { Intents } from '../../../agent/intents/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { numberSetting } from '../../../base/text/numberSetting.ts'
import type { Work } from '../../../office/work/index.ts'
import { roomBrakeIntent } from '../../../office/work/words/userIntent.ts'
import type { CompanionStore } from '../store/index.ts'
import { type CompanionConversationNeeds, createCompanionConversation } from './companionConversation.ts'
import { type CompanionRoomNeeds, createCompanionRoom } from './companionRoom.ts'
import { createForgetSaid } from './forgetSaid.ts'
import { createRouting, type RoutingParts } from './routing.ts'
import { createSayOwners, type SayOwnerNeeds } from './sayOwner.ts'
import { createSayRouter, type SayRouterParts } from './sayRouter.ts'
import { createRunSessionTurn, type SessionTurnNeeds } from './sessionTurn.ts'
import { createUploads } from './uploads.ts'

/**
 * Joined from what the parts below ask for, so a new need of one of them shows up here by itself.
 */
export type SayingNeeds = SayOwnerNeeds &
  CompanionConversationNeeds &
  CompanionRoomNeeds &
  SessionTurnNeeds & {
    intents: Pick<Intents, 'judgeCompanionSay'>
    work: { continuousWorkStore: Pick<Work['continuousWorkStore'], 'findWorkByOrigin'> }
  }

interface Parts
  extends Pick<RoutingParts, 'addNote' | 'brake' | 'findStarter' | 'onNotesChanged'>,
    Pick<SayRouterParts, 'reconcileOne'> {
  store: CompanionStore
  /** To the device, if it listens. */
  push(bodyId: string, result: SayResult): boolean
  now(): number
}

/**
 * Defaults in milliseconds, used where the variable of the same name sets no other value.
 */
const SAY_QUEUE_WAIT_MS = 30_000
const SAY_JUDGE_TIMEOUT_MS = 8000

export type Saying = ReturnType<typeof createSaying>

/** What people say on their devices, and the one conversation in which the assistant answers it. */
export function createSaying(env: Environment, needs: SayingNeeds, parts: Parts) {
  const { log, variables } = env
  const { store, now } = parts
  const owners = createSayOwners(env, needs)
  const uploads = createUploads(env, { store, mivoProject: owners.mivoProject, now })
  const conversation = createCompanionConversation(env, needs, store, now)
  const judgeTimeoutMs = numberSetting(variables.SAY_JUDGE_TIMEOUT_MS, SAY_JUDGE_TIMEOUT_MS)
  const routing = createRouting(log, {
    ...parts,
    owners,
    conversation,
    uploads,
    judgeTimeoutMs,
    room: createCompanionRoom(needs),
    runTurn: createRunSessionTurn(needs),
    judge: needs.intents.judgeCompanionSay,
    // Bound to the owner's localEpoch and user id, so a reference finds work of that owner in that
    // epoch alone.
    findWork: ({ localEpoch, userId }, requestRef) =>
      needs.work.continuousWorkStore.findWorkByOrigin({ localEpoch, ownerUserId: userId }, requestRef),
    brakeIntent: roomBrakeIntent,
    // An abort rejects the wait, which breaks off the retry loops in routing. With ref false a
    // pending wait does not keep the process alive.
    wait: (ms, signal) => setTimeout(ms, undefined, { signal, ref: false }),
  })
  const queueWaitMs = numberSetting(variables.SAY_QUEUE_WAIT_MS, SAY_QUEUE_WAIT_MS)
  // The router gets the same judge timeout as routing, so both reckon with one figure.
  const router = createSayRouter(log, { ...parts, routing, uploads, queueWaitMs, judgeTimeoutMs })
  return { router, uploads, conversation, forgetSaid: createForgetSaid(store, uploads) }
}
