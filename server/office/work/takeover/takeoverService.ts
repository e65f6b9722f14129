import { WorkError } from '../../../../contracts/work/workError.ts'
import type {
  RoomQuestion,
  RoomScope,
  Rooms,
  RoomTakeover,
  RoomTakeoverKind,
  RoomTakeoverState,
  TakeoverEffect,
  VerifiedRoom,
} from '../../../agent/rooms/index.ts'
import { parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { type Clock, isoOf } from '../../routines/clock.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import {
  buildTakeoverFailedNotice,
  buildTakeoverRefusedNotice,
  workNoticeMessageId,
} from '../reports/workNotice.ts'
import type { WorkStore } from '../store/index.ts'

export interface TakeoverServiceNeeds {
  catalogue: Pick<Catalogue, 'keepName'>
  rooms: Pick<Rooms, 'sessionRoomStore'>
}

/** What the user has said; nothing from the menu. */
export interface TakeoverInbound {
  messageId: string | null
  text: string | null
  fileRefs: readonly unknown[]
}

export interface TakeoverTask {
  inbound: TakeoverInbound
  /** The user has answered what the takeover has asked. */
  resume: boolean
  room: VerifiedRoom
}

/** Whoever does what a takeover is for. */
export interface TakeoverHands {
  /** One turn, to its end; fails when the turn does. */
  start(takeover: RoomTakeover, task: TakeoverTask): Promise<void>
  abort(takeoverId: string): Promise<unknown>
}

type Opened = { ok: true; takeover: RoomTakeover; replayed?: true } | { ok: false; reason: string }

/**
 * Jobs that the assistant takes over from a conversation. For a moment the user can take each back, and until then nothing
 * that it does takes effect.
 */
export interface TakeoverService {
  /** After the assistant has said that it takes the job. Where that isn't so after all, the user is told. */
  openFromMouth(job: {
    room: VerifiedRoom
    kind: RoomTakeoverKind | 'resume'
    inbound: Pick<RoomQuestion['inbound'], 'messageId' | 'text' | 'fileRefs'>
    receiptMessageId: string
  }): Promise<Opened>
  openFromMenu(job: { room: VerifiedRoom; requestRef: string }): Promise<Opened>
  undo(request: { userId: string; takeoverId: string }): Promise<{
    ok: boolean
    status: 'undone' | 'window_closed' | 'not_found'
    takeover?: object
  }>
  /** Null once the user no longer answers what it has asked. */
  findActive(scope: RoomScope): RoomTakeover | null
  /** Whether it still has something to do. */
  isUnderWay(takeoverId: string): boolean
  /**
   * Carries out what the user can't take back any more, and notes what has taken effect. Fails when they have taken it
   * back, or when the takeover is over.
   */
  commit<T>(takeoverId: string, act: () => Promise<{ result: T; effect: TakeoverEffect | null }>): Promise<T>
  finish(
    takeoverId: string,
    end: { to: 'done' | 'awaiting_user'; questionMessageId: string | null; handSessionRef: string },
  ): void
  noteHandSession(takeoverId: string, handSessionRef: string): void
  sweepExpiredAnswers(): number
  /** Sessions that have carried out takeovers don't outlive a restart; before anybody can ask for a new one. */
  reconcileOnStartup(): Promise<void>
}

const UNDO_MS = 10_000
/** A press at the last moment takes a while to arrive. */
const UNDO_GRACE_MS = 2000
const ANSWER_TTL_MS = 24 * 3_600_000

const UNDONE = '用户撤回了这次接活，什么都没有改；不要再调用提交类工具，直接结束。'

/** What pages show of a takeover, beside the assistant's word that it has the job. */
export function takeoverClientView(takeover: RoomTakeover) {
  const { takeoverId, kind, trigger, state, undoUntil, committed, createdAt, finishedAt } = takeover
  return { takeoverId, kind, trigger, state, undoUntil, committed, createdAt, finishedAt }
}

/** Stands for the message that a press in the menu doesn't have. */
export const menuRequestId = (requestRef: string) => `menu:${requestRef}`

/** Stands on what the assistant says in the room when it is done, or has a question. */
export const takeoverRunRef = (takeoverId: string) => `takeover:${takeoverId}`

export const roomScopeOf = ({ userId, workspaceId, conversationId }: RoomScope): RoomScope => ({
  userId,
  workspaceId,
  conversationId,
})

export function createTakeoverService(
  { log }: Pick<Environment, 'log'>,
  needs: TakeoverServiceNeeds,
  parts: {
    notices: Pick<NoticeWriter, 'tellPages' | 'writeNotice'>
    store: Pick<WorkStore, 'listTakeoverEffectsForHost'>
    clock: Clock
    hands: () => TakeoverHands
  },
): TakeoverService {
  const { notices, clock, store: works } = parts
  const store = () => needs.rooms.sessionRoomStore
  /** What is taking effect right now, by takeover. */
  const commits = new Map<string, Set<Promise<unknown>>>()

  function read(takeoverId: string): RoomTakeover | null {
    const found = store().getTakeoverForHost(takeoverId)
    return found.ok ? found.takeover : null
  }

  /** Null when somebody else was faster. */
  function move(
    takeoverId: string,
    from: readonly RoomTakeoverState[],
    to: RoomTakeoverState,
    patch: { handSessionRef?: string; questionMessageId?: string | null; failureReason?: string } = {},
  ): RoomTakeover | null {
    const moved = store().setTakeoverState({ takeoverId, from, to, patch })
    if (!moved.ok || !moved.changed || !moved.takeover) return null
    tell(moved.takeover)
    return moved.takeover
  }

  function tell(takeover: RoomTakeover): void {
    notices.tellPages(takeover.scope, 'room-takeover-updated', { takeover: takeoverClientView(takeover) })
  }

  const windowEnd = ({ undoUntil }: RoomTakeover) => (undoUntil ? Date.parse(undoUntil) + UNDO_GRACE_MS : 0)

  /** Settles when the user can't take the job back any more. */
  async function windowClosed(takeoverId: string): Promise<RoomTakeover | null> {
    const takeover = read(takeoverId)
    if (takeover?.state !== 'undo_window') return takeover
    const left = windowEnd(takeover) - clock.now()
    if (left > 0) await new Promise<void>((resolve) => clock.after(left, resolve))
    return move(takeoverId, ['undo_window'], 'running') ?? read(takeoverId)
  }

  /** The opener doesn't wait for the session. */
  function launch(takeover: RoomTakeover, task: TakeoverTask): void {
    const { takeoverId, scope } = takeover
    const letGo = needs.catalogue.keepName(scope.workspaceId)
    void Promise.try(() => parts.hands().start(takeover, task))
      .catch(async (error) => {
        log.warn('[Takeover] hand failed:', takeoverId, messageOf(error))
        await fail(takeoverId, 'hand-error').catch((cause) => {
          log.error('[Takeover] failure not told:', takeoverId, messageOf(cause))
        })
      })
      .finally(letGo)
  }

  async function fail(takeoverId: string, failureReason: string): Promise<void> {
    const failed = move(takeoverId, ['undo_window', 'running', 'awaiting_user'], 'failed', { failureReason })
    if (!failed) return
    // What is taking effect at this moment must not be told as undone.
    await Promise.allSettled(commits.get(takeoverId) ?? [])
    await tellFailure(read(takeoverId) ?? failed)
  }

  async function tellFailure(takeover: RoomTakeover): Promise<void> {
    const { takeoverId, scope, committedEffects } = takeover
    const effects = [...committedEffects, ...listUnnotedEffects(takeover)]
    const notice = buildTakeoverFailedNotice({ takeover, effects })
    await notices.writeNotice(scope, workNoticeMessageId.takeoverFailed(takeoverId), notice)
  }

  /** The server may have ended between an effect and its note. */
  function listUnnotedEffects(takeover: RoomTakeover): Pick<TakeoverEffect, 'type'>[] {
    try {
      return works.listTakeoverEffectsForHost(takeover)
    } catch (error) {
      log.warn('[Takeover] effects not readable:', takeover.takeoverId, messageOf(error))
      return []
    }
  }

  /** The last process may have ended between the assistant's word and the note of it: nothing is missing then. */
  function finishSpoken({ takeoverId, scope, questionMessageId }: RoomTakeover): boolean {
    const listed = store().listMessages({ scope })
    const rows = listed.ok ? listed.messages : []
    const word = rows.findLast(({ run_ref }) => run_ref === takeoverRunRef(takeoverId))
    // An earlier question has been answered since.
    if (word?.status !== 'complete' || word.message_id === questionMessageId) return false
    const isQuestion = recordOf(parseJson(word.usage_json ?? '')).question === true
    const patch = { questionMessageId: word.message_id }
    return move(takeoverId, ['undo_window', 'running'], isQuestion ? 'awaiting_user' : 'done', patch) !== null
  }

  /** The last process may have ended between a failure and its notice. */
  async function tellLateFailures(): Promise<void> {
    const failed = store().listTakeoversByStateForHost({ states: ['failed'] })
    const since = isoOf(clock.now() - ANSWER_TTL_MS)
    for (const takeover of failed.ok ? failed.takeovers : []) {
      const { finishedAt, failureReason } = takeover
      if ((finishedAt ?? '') >= since && failureReason !== 'room_deleted') await tellFailure(takeover)
    }
  }

  /** The assistant has already said that it does it. Told twice, it stands there once. */
  async function tellRefusal(room: RoomScope, receiptMessageId: string, reason: string): Promise<void> {
    const messageId = workNoticeMessageId.takeoverFailed(receiptMessageId)
    await notices.writeNotice(roomScopeOf(room), messageId, buildTakeoverRefusedNotice(reason))
  }

  async function refuse(room: VerifiedRoom, receiptMessageId: string, reason: string): Promise<Opened> {
    await tellRefusal(room, receiptMessageId, reason)
    return { ok: false, reason }
  }

  function isAnswerOverdue({ state, updatedAt }: RoomTakeover): boolean {
    return state === 'awaiting_user' && Date.parse(updatedAt) + ANSWER_TTL_MS <= clock.now()
  }

  function endOverdue(takeover: RoomTakeover): boolean {
    return isAnswerOverdue(takeover) && move(takeover.takeoverId, ['awaiting_user'], 'done') !== null
  }

  function findStored(scope: RoomScope): RoomTakeover | null {
    const found = store().findActiveTakeover({ scope: roomScopeOf(scope) })
    return found.ok ? found.takeover : null
  }

  /** A question that nobody answers any more keeps no new job away. */
  function makeRoom(room: VerifiedRoom): void {
    const last = findStored(room)
    if (last) endOverdue(last)
  }

  const service: TakeoverService = {
    async openFromMouth({ room, kind, inbound, receiptMessageId }) {
      const scope = roomScopeOf(room)
      const receipt = store().getMessage({ scope, messageId: receiptMessageId })
      if (!receipt.ok || receipt.message?.status !== 'complete')
        return { ok: false, reason: 'receipt-missing' }
      if (kind === 'resume') {
        const waiting = service.findActive(scope)
        const resumed = waiting && move(waiting.takeoverId, ['awaiting_user'], 'running')
        if (!resumed) return refuse(room, receiptMessageId, 'not-awaiting')
        launch(resumed, { inbound, resume: true, room })
        return { ok: true, takeover: resumed }
      }

      makeRoom(room)
      const opened = store().createTakeover({
        scope,
        inboundMessageId: inbound.messageId,
        receiptMessageId,
        kind,
        trigger: 'mouth',
        state: 'undo_window',
        undoUntil: isoOf(clock.now() + UNDO_MS),
      })
      if (!opened.ok) return refuse(room, receiptMessageId, opened.reason)
      const { takeover, replayed } = opened
      if (replayed) return { ok: true, takeover, replayed }
      tell(takeover)
      void windowClosed(takeover.takeoverId)
      launch(takeover, { inbound, resume: false, room })
      return { ok: true, takeover }
    },

    async openFromMenu({ room, requestRef }) {
      makeRoom(room)
      const opened = store().createTakeover({
        scope: roomScopeOf(room),
        inboundMessageId: menuRequestId(requestRef),
        kind: 'follow',
        trigger: 'menu',
        state: 'running',
      })
      if (!opened.ok) return { ok: false, reason: opened.reason }
      const { takeover, replayed } = opened
      if (replayed) return { ok: true, takeover, replayed }
      tell(takeover)
      launch(takeover, { inbound: { messageId: null, text: null, fileRefs: [] }, resume: false, room })
      return { ok: true, takeover }
    },

    async undo({ userId, takeoverId }) {
      const found = store().getTakeover({ userId, takeoverId })
      const takeover = found.ok ? found.takeover : null
      if (!takeover) return { ok: false, status: 'not_found' }
      if (takeover.state === 'undone') {
        return { ok: true, status: 'undone', takeover: takeoverClientView(takeover) }
      }
      const isOpen = takeover.state === 'undo_window' && clock.now() <= windowEnd(takeover)
      const undone = isOpen ? move(takeoverId, ['undo_window'], 'undone') : null
      if (!undone) {
        const present = takeoverClientView(read(takeoverId) ?? takeover)
        return { ok: false, status: 'window_closed', takeover: present }
      }
      void parts
        .hands()
        .abort(takeoverId)
        .catch(() => {})
      return { ok: true, status: 'undone', takeover: takeoverClientView(undone) }
    },

    findActive(scope) {
      const takeover = findStored(scope)
      return takeover && !isAnswerOverdue(takeover) ? takeover : null
    },

    isUnderWay: (takeoverId) => ['undo_window', 'running'].includes(read(takeoverId)?.state ?? ''),

    async commit(takeoverId, act) {
      const takeover = await windowClosed(takeoverId)
      if (takeover?.state !== 'running') throw new WorkError('WORK_TAKEOVER_UNDONE', UNDONE, { takeoverId })
      const committing = (async () => {
        const { result, effect } = await act()
        // What has taken effect stays, also when nobody can write it down.
        if (effect) store().markTakeoverCommitted({ takeoverId, effect })
        return result
      })()
      const present = commits.get(takeoverId) ?? new Set()
      commits.set(takeoverId, present.add(committing))
      try {
        return await committing
      } finally {
        present.delete(committing)
        if (present.size === 0) commits.delete(takeoverId)
      }
    },

    finish(takeoverId, { to, ...patch }) {
      move(takeoverId, ['undo_window', 'running'], to, patch)
    },

    noteHandSession(takeoverId, handSessionRef) {
      const state = read(takeoverId)?.state
      if (state !== 'undo_window' && state !== 'running') return
      store().setTakeoverState({ takeoverId, from: [state], to: state, patch: { handSessionRef } })
    },

    sweepExpiredAnswers() {
      const waiting = store().listTakeoversByStateForHost({ states: ['awaiting_user'] })
      return waiting.ok ? waiting.takeovers.filter(endOverdue).length : 0
    },

    async reconcileOnStartup() {
      const left = store().listTakeoversByStateForHost({ states: ['undo_window', 'running'] })
      for (const takeover of left.ok ? left.takeovers : []) {
        if (!finishSpoken(takeover)) await fail(takeover.takeoverId, 'server-restarted')
      }
      await tellLateFailures()
      const unkept = store().listUnkeptPromisesForHost()
      for (const { scope, messageId } of unkept.ok ? unkept.promises : []) {
        await tellRefusal(scope, messageId, 'server-restarted')
      }
    },
  }
  return service
}
