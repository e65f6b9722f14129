/*
 * Works out how delegated work stands in a conversation and renders it as text for the assistant.
 * It reads a snapshot, carries out a stop, pause or continue found in the user's words on the
 * bound work, and reads the snapshot again so that the text shows the state afterwards. Then it
 * adds the active takeover and, while that waits for the user, the question it has asked.
 * Rendering has no effects of its own and also works from a snapshot alone.
 */
import type { RoomScope, Rooms, RoomTakeover } from '../../../agent/rooms/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { clipLine } from '../clip.ts'
import type { BrakeAction, RoomWorkSnapshot, WorkBrief, WorkService } from '../service/index.ts'
import { roomBrakeIntent } from '../words/userIntent.ts'
import type { TakeoverService } from './takeoverService.ts'

/** What came of a short order to the work that the assistant follows here. */
export interface Brake {
  action: BrakeAction
  status: string
  /** For the user. */
  note: string
}

export interface RoomWorkFacts {
  /** Empty where there are no works to speak of. */
  text: string
  snapshot: RoomWorkSnapshot
  activeTakeover: RoomTakeover | null
  /**
   * Null when the words held no order, and also when an order without a bound work was left for
   * the active takeover.
   */
  brake: Brake | null
}

/**
 * How delegated work stands in a conversation, for whoever speaks there about it. A short order such as "停下" is carried
 * out on the way, before anybody answers it.
 */
export type BuildRoomWorkFacts = (asked: {
  room: RoomScope
  isMivoRoom: boolean
  inbound: { messageId: string | null; text: string | null }
}) => Promise<RoomWorkFacts>

/** Nothing was there that could have been stopped. */
export const UNBOUND_BRAKE_STATUS = 'no_bound_work'

const BRAKE_WORDS: Readonly<Record<BrakeAction, string>> = { stop: '停止', pause: '暂停', continue: '继续' }
const UNBOUND_NOTES: Readonly<Record<BrakeAction, string>> = {
  stop: '这个会话里没有 Oza 在跟的工作，没有需要停下的；有要我做的事可以直接说。',
  pause: '这个会话里没有 Oza 在跟的工作，没有需要暂停的；有要我做的事可以直接说。',
  continue: '这个会话里没有 Oza 在跟、可以接着做的工作；想做什么可以直接说，或者告诉我要接着哪件事。',
}

export function createBuildRoomWorkFacts(
  { log }: Pick<Environment, 'log'>,
  needs: { rooms: Pick<Rooms, 'sessionRoomStore'> },
  parts: {
    service: Pick<WorkService, 'applyRoomBrake' | 'roomWorkSnapshot'>
    takeovers: Pick<TakeoverService, 'findActive'>
  },
): BuildRoomWorkFacts {
  const { service, takeovers } = parts

  // A missing id, a failed lookup and a message that is not there all give null, and the rendered
  // text then treats the takeover as simply under way.
  function readQuestion({ scope, questionMessageId: messageId }: RoomTakeover): string | null {
    if (!messageId) return null
    const found = needs.rooms.sessionRoomStore.getMessage({ scope, messageId })
    return found.ok ? (found.message?.content ?? null) : null
  }

  return async ({ room, isMivoRoom, inbound }) => {
    const { userId, workspaceId, conversationId } = room
    const text = inbound.text ?? ''
    const ctx = {
      userId,
      projectName: workspaceId,
      sessionId: conversationId,
      clientRequestId: inbound.messageId,
      userMessage: text,
    }
    const read = () => service.roomWorkSnapshot(ctx, { conversationId, workspaceId, isMivoRoom })
    let snapshot = await read()
    // Ends before the words are looked at, so no order is carried out where the snapshot is not
    // available.
    if (!snapshot.available) return { text: '', snapshot, activeTakeover: null, brake: null }

    const action = roomBrakeIntent(text)
    let brake: Brake | null = null
    // A bound work gets the order even while a takeover waits for an answer; only without one can
    // the word be left to the question.
    if (action && snapshot.boundWork) {
      const { workId } = snapshot.boundWork
      // Not caught here: if the order fails, the whole call rejects and no text claims that it was
      // done. Only the second read may fail, and the earlier snapshot is then used.
      brake = await service.applyRoomBrake(ctx, { conversationId, workId, action })
      // What was done is done, whether or not its effect can be read.
      snapshot = await read().catch((error) => {
        log.warn('[ContinuousWork] facts of a room not read again:', messageOf(error))
        return snapshot
      })
    }
    const activeTakeover = takeovers.findActive(room)
    // Such a word may be the answer to what the assistant has asked.
    if (action && !brake && !activeTakeover && snapshot.available && !snapshot.boundWork) {
      // The service is not called. The note just lets the assistant explain that nothing happened,
      // as with “停下” in a room that has neither a work nor a takeover.
      brake = { action, status: UNBOUND_BRAKE_STATUS, note: UNBOUND_NOTES[action] }
    }
    const question = activeTakeover?.state === 'awaiting_user' ? readQuestion(activeTakeover) : null
    const facts = { snapshot, activeTakeover, question, brake }
    return { text: renderRoomWorkFacts(facts), snapshot, activeTakeover, brake }
  }
}

const PLACES: Readonly<Record<string, string>> = {
  here: '结果会回到这个会话',
  oza: '结果会回到 Oza 会话（用户在那里交代的，或在那里说过“回到这里”），不回这个会话',
  other: '结果会回到另一段跟进它的会话，不回这个会话',
  unknown: '结果会回到跟进它的那段会话（不是这个会话）',
}

/**
 * A place that the table lacks falls back on `reportHere`: true gives the sentence for `here`,
 * anything else the one for `unknown`, so the text does not end up with an undefined place.
 */
const placeOf = ({ reportPlace, reportHere }: WorkBrief) =>
  PLACES[reportPlace] ?? PLACES[reportHere ? 'here' : 'unknown']!

const TAKEOVERS: Readonly<Record<string, string>> = {
  follow: '跟进这个会话里的工作',
  revise: '改一件工作的约定',
  handoff: '把一部分交给别的空间',
}

/** The same facts always give the same text. */
export function renderRoomWorkFacts({
  snapshot,
  activeTakeover = null,
  question = null,
  brake = null,
}: {
  snapshot: RoomWorkSnapshot
  activeTakeover?: Pick<RoomTakeover, 'kind' | 'state'> | null
  question?: string | null
  brake?: Brake | null
}): string {
  if (!snapshot.available) return ''
  const { boundWork, recentFinishedWork: finished, handedOutWorks } = snapshot
  const nowOf = (work: WorkBrief) =>
    `「${clipLine(work.title, 60)}」，现在${work.displayLabel}；${placeOf(work)}。`
  const lines = [
    '【本会话的工作事实】（平台提供的可信状态。问进展照这里说；这里没写的不要编）',
    boundWork ? `- Oza 在跟的工作：${nowOf(boundWork)}` : '- 这个会话里没有 Oza 在跟的工作。',
    finished &&
      `- 最近交付的工作：「${clipLine(finished.title, 60)}」（${finished.finishedAt?.slice(0, 10)}），还可以按用户的话改一版；改出的新版${placeOf(finished)}。`,
    ...handedOutWorks.map((work) => `- 从这里交给别的空间的工作：${nowOf(work)}`),
    `- 能不能跟进这个会话：${claimability(snapshot)}。`,
    ...(brake ? brakeLines(brake) : []),
    '- 上面没列出的工作（别的会话、别的空间里的），这里没有它现在的状态：没查到之前不要说它没开始、被停住或做完了；查不到就请用户到 Oza 会话里问。',
    !brake && '- 用户这句话没有触发停止、暂停或继续：平台没有停下或改动任何工作。',
    activeTakeover && takeoverLine(activeTakeover, question),
  ]
  // Lines that do not apply are null or false at this point and drop out.
  return lines.filter(Boolean).join('\n')
}

/**
 * An order that met no work is told as not carried out, so that the assistant does not claim an
 * effect. A stop that was carried out gets a second line, because the work has ended and cannot be
 * picked up again like a paused one.
 */
function brakeLines({ action, status, note }: Brake): string[] {
  const word = BRAKE_WORDS[action] ?? action
  if (status === UNBOUND_BRAKE_STATUS) {
    return [
      `- 用户这句是“${word}”，但这个会话里没有在跟的工作，平台没有做任何操作。照实告诉用户：${clipLine(note, 120)}`,
    ]
  }
  const done = `- 用户刚才要求${word}，平台已经处理：${clipLine(note, 160)}`
  if (action !== 'stop') return [done]
  return [
    done,
    '- 停止就是结束这件工作，不是暂停：不要说“想接着做说一声就行”；还要做的话需要用户重新交代一件。',
  ]
}

/**
 * The marker `[[接活:续]]` is offered only together with a question that could be read. In the other
 * cases, a waiting takeover without its question among them, the assistant is told to take on
 * nothing new.
 */
function takeoverLine(
  { kind, state }: Pick<RoomTakeover, 'kind' | 'state'>,
  question: string | null,
): string {
  if (state === 'awaiting_user' && question) {
    return `- Oza 刚在这里问了用户：“${clipLine(question, 200)}”。用户这句是在回答它时，第一行写 [[接活:续]]；用户转而问别的就照常回答。`
  }
  return `- Oza 正在办这个会话里的一件事（${TAKEOVERS[kind] ?? '协作'}），还没办完；不要再接新的活。`
}

/**
 * Foretells what `evaluateTakeover` would say to a follow, so a condition changed there has to be
 * changed here too, or the assistant promises what is then refused. An active takeover is not
 * considered here; it has a line of its own.
 */
function claimability(snapshot: Extract<RoomWorkSnapshot, { available: true }>): string {
  if (snapshot.isMivoRoom) return '这是 Oza 自己的会话，不需要跟进'
  if (!snapshot.hostingAvailable) return '不能：委托工作只在云端工作台运行'
  if (snapshot.boundWork) return '已经在跟一件工作，不再另跟'
  if (snapshot.manualPreset) return '不能：履职档位是“手动”，你不在场时没人审批'
  return snapshot.activeWorksFull ? '不能：在跟的工作已经满了' : '可以'
}
