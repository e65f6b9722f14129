/*
 * Decides what becomes of something said on a device: a note, a quick answer in the room, a full
 * session turn, or a brake on running work. What needs no model is tried first, then the context
 * or starter picks the way, and the judge is asked only when neither does. A quick answer can
 * still turn into a turn, and a turn can end as given-away work. Progress notes written on the way
 * let a later attempt resume instead of doing things twice, which is why they are made before the
 * step they describe.
 */
import type { Brake } from '../../../../contracts/body/bodyProtocol.ts'
import type { SayReason } from '../../../../contracts/body/say.ts'
import type { Intents } from '../../../agent/intents/index.ts'
import { listOf, parseJson, recordOf, stringOf, textOf } from '../../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { gistOf } from '../items/replyText.ts'
import type { CompanionStore, InboundRow, ItemRow } from '../store/index.ts'
import type { CompanionConversation } from './companionConversation.ts'
import type { CompanionRoom } from './companionRoom.ts'
import { AI_DOWN_LINE2, SAY_LINES } from './sayLines.ts'
import type { SayOwner, SayOwners } from './sayOwner.ts'
import { resultOf, type SaidResult } from './sayStates.ts'
import type { RunSessionTurn } from './sessionTurn.ts'
import type { Uploads } from './uploads.ts'

/** What became of something said, and what its device is told. */
export interface Outcome {
  route: NonNullable<InboundRow['route']>
  line1: string | null
  line2?: string
  itemId?: string | null
  reason?: SayReason
  result?: SaidResult
}

/** An example that a device has offered. */
export interface Starter {
  route: 'answer' | 'note' | 'task'
  text: string
  /** What the assistant's session is told. */
  command: string
}

/**
 * All that reaches outside comes in through here, so that routing can run without a model, a
 * session or a real clock.
 */
export interface RoutingParts {
  store: Pick<CompanionStore, 'prepare'>
  owners: SayOwners
  conversation: CompanionConversation
  room: CompanionRoom
  uploads: Pick<Uploads, 'resolve'>
  runTurn: RunSessionTurn
  judge: Intents['judgeCompanionSay']
  judgeTimeoutMs: number
  /** The work that was given away in this name. */
  findWork(owner: SayOwner, requestRef: string): { workId: string } | null
  findStarter(id: string): Starter | null
  /** Whether a sentence tells somebody to stop. */
  brakeIntent(text: string): string | null
  /** As the device could do it itself; fails when it may not. */
  brake(bodyId: string, itemId: string, action: Brake): Promise<{ ok: boolean; line: string }>
  addNote(note: { inboundId: string; ownerUserId: string; text: string }): unknown
  onNotesChanged(ownerUserId: string): void
  /** Fails when the server stops meanwhile. */
  wait(ms: number, signal: AbortSignal): Promise<unknown>
}

/** How the ways tell what is going on before they come to an end. */
export interface Progress {
  /** Ends the waiting when the server stops. */
  signal: AbortSignal
  tell(line1: string, route: 'answer'): void
  note(result: SaidResult): void
}

interface Said extends Progress {
  row: InboundRow
  text: string
  files: string[]
  starter: Starter | null
  /** What the owner was looking at. */
  context: ItemRow | null
}

/**
 * Tested against the start of the text only: 提醒我买票 is a note, while the same word in mid-sentence
 * is not.
 */
const NOTE_PREFIX = /^\s*(?:记一下|记下|提醒我|回电脑)/
/**
 * Shorter titles are not searched for in the text. 周报, with two characters, could turn up in words
 * about something else.
 */
const SHORTEST_TITLE = 4
/**
 * Times counts the waits, so the room is asked up to eleven times within about half a minute of
 * waiting.
 */
const ROOM_BUSY = { everyMs: 3000, times: 10 }
const LIVE_BUSY = { everyMs: 5000, times: 6 }

const refuse = (line1: string, result: SaidResult = {}): Outcome => ({
  route: 'refused',
  line1,
  result,
})

const taskOf = (itemId: string): Outcome => ({ route: 'task', line1: SAY_LINES.received, itemId })

export interface Routing {
  /** Decides whether it is a question, a job or a note, and sees it through. */
  route(row: InboundRow, progress: Progress): Promise<Outcome>
  /** Null unless it stops exactly one thing: nobody guesses. */
  stopByWord(row: InboundRow): Promise<Outcome | null>
}

export function createRouting(log: Log, parts: RoutingParts): Routing {
  const { store, owners, conversation, room, runTurn } = parts
  const { prepare } = store

  function read(row: InboundRow, progress: Progress): Said {
    const payload = recordOf(parseJson(row.payload))
    const uploadIds = [...listOf(payload.attachments), recordOf(payload.voice).uploadId].filter(
      (id) => typeof id === 'string',
    )
    const itemId = stringOf(recordOf(payload.context).itemId)
    // Looked up together with the owner, so an item of somebody else counts as no context at all.
    const context = itemId
      ? prepare<ItemRow>('SELECT * FROM tp_items WHERE item_id = ? AND owner_user_id = ?').get(
          itemId,
          row.owner_user_id,
        )
      : null
    const starter = context ? null : parts.findStarter(stringOf(payload.starter))
    // If the uploads cannot be resolved the words go on without files. The fallback text below
    // still counts the ids that were sent, not the files found.
    const files = parts.uploads.resolve(row.owner_user_id, uploadIds) ?? []
    // Empty text falls through to the starter's, and then to a line that gives the number of
    // files.
    const text = textOf(payload.text) || starter?.text || `（发来 ${uploadIds.length} 个文件）`
    return { ...progress, row, text, files, starter, context: context ?? null }
  }

  /** For the figures of the week; changes nothing about the way. */
  function asksProgress({ row, text, context }: Said): boolean {
    const open = prepare<ItemRow>(
      `SELECT * FROM tp_items WHERE owner_user_id = ? AND phase <> 'closed' AND kind <> 'answer'`,
    ).all(row.owner_user_id)
    // With a context only that item counts: it must still be open and be no answer. Titles are
    // compared only without one.
    if (context) return open.some(({ item_id }) => item_id === context.item_id)
    return open.some(({ title }) => {
      const name = title?.trim() ?? ''
      return name.length >= SHORTEST_TITLE && text.includes(name)
    })
  }

  // Works from the raw row, without the Progress that route needs, so it can also be called by
  // itself.
  async function stopByWord(row: InboundRow): Promise<Outcome | null> {
    const { text, context, starter } = recordOf(parseJson(row.payload))
    // Goes by what the device sent. A context whose item is not found rules out a stop all the
    // same.
    if (context || starter) return null
    const intent = parts.brakeIntent(stringOf(text))
    const action = intent === 'stop' ? 'cancel' : intent === 'pause' ? 'pause' : null
    // The owner is looked up last, after the cheap checks, and before anything is braked.
    if (!action || !(await owners.find(row.owner_user_id))) return null
    // Matches open items whose brakes list holds this action. For pause, an item with only cancel
    // is passed over, and two that can pause give null.
    const [item, ...others] = prepare<{ itemId: string }>(
      `SELECT item_id AS itemId FROM tp_items
       WHERE owner_user_id = ? AND phase <> 'closed'
         AND EXISTS (SELECT 1 FROM json_each(brakes) WHERE value = ?)`,
    ).all(row.owner_user_id, action)
    if (!item || others.length > 0) return null
    const { itemId } = item
    // A brake that throws and one that answers ok false end alike, as a refusal whose result says
    // done false.
    const { ok, line } = await parts.brake(row.body_id, itemId, action).catch((error) => {
      log.warn('[Touchpoints] spoken brake refused:', messageOf(error))
      return { ok: false, line: SAY_LINES.failed }
    })
    const result = { brake: { itemId, action, done: ok } }
    return ok ? { route: 'task', line1: line, itemId, result } : refuse(SAY_LINES.failed, result)
  }

  async function noteDown(said: Said, owner: SayOwner, reason?: SayReason): Promise<Outcome> {
    const { row, text } = said
    const line1 = reason ? SAY_LINES.aiDown : SAY_LINES.noted
    const line2 = reason ? AI_DOWN_LINE2[reason] : SAY_LINES.notedWhere
    const { inbound_id: inboundId, owner_user_id: ownerUserId } = row
    // The note is added before the conversation is looked for, so it is kept even if there is none
    // to leave a trace in.
    parts.addNote({ inboundId, ownerUserId, text })
    parts.onNotesChanged(ownerUserId)
    const place = await conversation.ensure(ownerUserId)
    if (place) {
      said.note(place)
      const note = { text, reply: `${line1}\n${line2}`, runRef: refOf(row) }
      room.writeTrace({ userId: ownerUserId, name: owner.user.username }, place, note)
    }
    // The reason is passed on twice: to the outcome, and as aiDown in the result.
    return { route: 'note', line1, line2, ...(reason && { reason, result: { aiDown: reason } }) }
  }

  // A follow-up goes under the item of what it followed: with the parent in_0 it becomes
  // answer:in_0, otherwise it gets its own id. Without a gist the line is a fixed one.
  const answered = ({ row }: Said, text: string, result: SaidResult): Outcome => {
    const gist = gistOf(text)
    return {
      route: 'answer',
      line1: gist ?? SAY_LINES.answerDone,
      line2: SAY_LINES.answerMore,
      itemId: `answer:${row.parent_inbound_id ?? row.inbound_id}`,
      result: { ...result, gist },
    }
  }

  /** A quick answer, without the agent. */
  async function answer(said: Said, owner: SayOwner): Promise<Outcome> {
    const { row, text, files, signal } = said
    const place = await conversation.ensure(owner.userId)
    if (!place) return converse(said, owner, text)
    // Also what comes to nothing stands in the conversation, and goes with it.
    said.note(place)
    said.tell(SAY_LINES.writing, 'answer')
    // Noted as soon as writing starts, so that resume can look for the finished message after a
    // restart.
    const onWriting = (messageId: string) => said.note({ pendingRoom: { ...place, messageId } })
    for (let tries = 0; ; tries++) {
      // Asked again before each try, since the owner may be gone after the judging or a wait.
      if (!(await owners.find(owner.userId))) return refuse(SAY_LINES.noOwner)
      // Attempt 0 gives say:in_1:0, then say:in_1:0:1. A new name is needed because the room
      // remembers a refusal by it.
      const requestId = `${refOf(row)}:${row.attempt}${tries ? `:${tries}` : ''}`
      const reply = await room.ask(owner, { place, text, files, requestId, onWriting })
      if (!('refused' in reply)) return takeReply(said, owner, reply)
      const { refused } = reply
      if (refused === 'no-room' || refused === 'not-owner') {
        // Cleared by session id, so a conversation that has taken its place meanwhile stays.
        conversation.clear(owner.userId, place.sessionId)
        return converse(said, owner, text)
      }
      if (refused !== 'busy') return refuse(SAY_LINES.failed)
      if (tries === ROOM_BUSY.times) return refuse(SAY_LINES.roomBusy)
      await parts.wait(ROOM_BUSY.everyMs, signal)
    }
  }

  async function takeReply(
    said: Said,
    owner: SayOwner,
    { messageId, text, isTask }: { messageId: string; text: string; isTask: boolean },
  ): Promise<Outcome> {
    if (!isTask) return answered(said, text, { roomMessageId: messageId })
    said.note({ reroutedFrom: messageId })
    // The owner's words go on to the session, not the text that the room has answered.
    return converse(said, owner, said.text)
  }

  /** A turn of the assistant's own session, which can give work away, use its tools, or simply answer. */
  async function converse(said: Said, owner: SayOwner, command: string, work?: ItemRow): Promise<Outcome> {
    const { row, files, signal } = said
    const project = await owners.mivoProject(owner.userId)
    if (!project) return refuse(SAY_LINES.noOwner)
    const attached = files.length > 0 ? ['', '附件：', ...files.map((path) => `- ${path}`)] : []
    // Called during the turn, so the new place is noted even if the turn fails later. Adopt
    // catches its own errors, so nothing has to wait for it.
    function onSessionCreated(sessionId: string): void {
      if (signal.aborted) return
      const place = { projectName: project!.name, sessionId }
      said.note(place)
      void conversation.adopt(owner.userId, place)
    }
    for (let tries = 0; ; tries++) {
      // While it was judged, or waited, the installation may have changed hands.
      if (!(await owners.find(owner.userId))) return refuse(SAY_LINES.noOwner)
      // Looked up in each round, because a rejected session is cleared below and the next round
      // must start without it.
      const place = await conversation.ensure(owner.userId)
      if (place) said.note(place)
      try {
        const { text, runId } = await runTurn({
          owner,
          project,
          sessionId: place?.sessionId ?? null,
          command: [command, ...attached].join('\n'),
          clientRequestId: refOf(row),
          onSessionCreated,
          // After this note a later attempt will not run the turn again.
          onActing: () => said.note({ hasActed: true }),
        })
        // Work that was given away counts before the text of the turn. Without any, words about a
        // work item stay with that item, and the rest is a plain answer.
        const taken = givenAway(row, owner) ?? (work && taskOf(work.item_id))
        return taken ?? answered(said, text, { text, deliveryRunId: runId })
      } catch (error) {
        // Goes round at once, without the wait for a busy session. Where there was no place to
        // clear, a rejection counts as a failure.
        if (codeOf(error) === 'SESSION_REJECTED' && place) {
          // It is nobody's to go on with, and the next one is new.
          conversation.clear(owner.userId, place.sessionId)
          continue
        }
        // A busy session is tried again after five seconds; other errors end the loop here.
        if (codeOf(error) !== 'LIVE_SESSION_BUSY' || tries === LIVE_BUSY.times) {
          log.warn('[Touchpoints] said thing not carried out:', row.inbound_id, messageOf(error))
          // What it has given away before it failed is on its way.
          return givenAway(row, owner) ?? refuse(SAY_LINES.failed, { attempted: 'task' })
        }
      }
      await parts.wait(LIVE_BUSY.everyMs, signal)
    }
  }

  function givenAway(row: InboundRow, owner: SayOwner): Outcome | null {
    // The same reference went out as clientRequestId in each try, without a counter, so work from
    // an earlier try or attempt is found too.
    const work = parts.findWork(owner, refOf(row))
    return work && taskOf(`work:${work.workId}`)
  }

  /** What the last process has done of it already; null when it can begin anew. */
  async function resume(said: Said, owner: SayOwner): Promise<Outcome | null> {
    const { row } = said
    const { pendingRoom, hasActed } = resultOf(row)
    // Has to come before hasActed, or work that is already on its way would be reported as lost.
    const work = givenAway(row, owner)
    if (work) return work
    // Tools may have changed something, and a second turn could do it twice, so the owner is asked
    // to say it again.
    if (hasActed) return refuse(SAY_LINES.restartLost)
    // An answer that was not finished gives null, and route begins anew under a request name with
    // the new attempt number.
    const reply = pendingRoom && room.readAnswer(owner.userId, pendingRoom, pendingRoom.messageId)
    return reply ? takeReply(said, owner, reply) : null
  }

  async function judge({ text }: Said, { user }: SayOwner): Promise<'answer' | 'note' | 'task'> {
    const { route, ok } = await parts.judge({ text }, { timeoutMs: parts.judgeTimeoutMs, user })
    // A judge that fails leads to the quick answer, the milder mistake: the room can still find
    // that it is a task.
    return ok ? route : 'answer'
  }

  return {
    stopByWord,

    async route(row, progress) {
      const owner = await owners.find(row.owner_user_id)
      if (!owner) return refuse(SAY_LINES.noOwner)
      const said = read(row, progress)
      const { starter, context, text } = said
      if (asksProgress(said)) said.note({ asksProgress: true })
      // The first attempt has nothing to resume.
      const resumed = row.attempt > 0 ? await resume(said, owner) : null
      if (resumed) return resumed
      if (starter?.route === 'note') return noteDown(said, owner)
      // Stopping comes before the check for a model, so it works without one.
      const stopped = starter || context ? null : await stopByWord(row)
      if (stopped) return stopped
      const isAboutItem = context?.kind === 'answer' || context?.kind === 'work'
      // About an answer or a work item the prefix does not count: 提醒我什么？ on an answer is a
      // question about it.
      if (!starter && !isAboutItem && NOTE_PREFIX.test(text)) return noteDown(said, owner)

      const reason = owners.aiUnavailable(owner)
      // From here on each way would need the model, so everything left over becomes a note with
      // the reason.
      if (reason) return noteDown(said, owner, reason)
      if (starter?.route === 'task') return converse(said, owner, starter.command)
      // Notes and tasks among the starters are gone by now, which leaves those for an answer.
      if (starter || context?.kind === 'answer') return answer(said, owner)
      if (context?.kind === 'work') return converse(said, owner, aboutWork(text, context), context)
      // Its first turn begins the conversation, and can answer as well.
      if (!(await conversation.ensure(owner.userId))) return converse(said, owner, text)
      const way = await judge(said, owner)
      if (way === 'note') return noteDown(said, owner)
      return way === 'task' ? converse(said, owner, text) : answer(said, owner)
    },
  }
}

/** By this name a turn's work is found again, whatever happened to the turn. */
const refOf = ({ inbound_id }: InboundRow) => `say:${inbound_id}`

/**
 * Names the work by title and bare id, so work:1 appears as 1. It must be given a work item, since
 * the prefix is cut by length without a check.
 */
const aboutWork = (text: string, { item_id, title }: ItemRow) =>
  `${text}\n\n这句话是针对工作「${title ?? ''}」（${item_id.slice('work:'.length)}）说的。`
