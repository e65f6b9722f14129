/*
 * Runs a takeover as a turn of an agent session and says its last reply in the room where the job
 * began. `start` enters the turn in a map where `abort` can find it, then checks the user, builds
 * the prompt, registers the run and waits for the attempt. The reply is stored in the room before
 * the takeover is finished. A failed attempt rejects `start`, while a turn found to be over is
 * dropped without a word. A question leaves the takeover waiting, and the answer continues in the
 * same session.
 */
import { randomUUID } from 'node:crypto'
import type { Rooms, RoomTakeover } from '../../../agent/rooms/index.ts'
import type { RunPayload, Runs, TakeoverRun } from '../../../agent/runs/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { Assistant } from '../../assistant/index.ts'
import { RunEventSink } from '../../routines/execution/runEventSink.ts'
import type { Routines } from '../../routines/index.ts'
import { clipLine } from '../clip.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import { MIVO_NOTICE_AUTHOR } from '../reports/workNotice.ts'
import type { RoomWorkSnapshot, WorkService } from '../service/index.ts'
import { renderRoomWorkFacts } from './roomWorkFacts.ts'
import { takeoverServiceContext } from './takeoverContext.ts'
import { buildTakeoverPrompt, splitTakeoverReply } from './takeoverPrompt.ts'
import {
  type TakeoverHands,
  type TakeoverService,
  type TakeoverTask,
  takeoverRunRef,
} from './takeoverService.ts'

export interface TakeoverRunBridgeNeeds {
  assistant: Pick<Assistant, 'describeOwnTurn' | 'prepareMivoProject' | 'readGuide'>
  identity: Pick<Identity, 'boundUserFor' | 'buildRuntimeUserContext' | 'currentEpoch'>
  rooms: Pick<Rooms, 'sessionRoomStore'>
  routines: Pick<Routines, 'runSdkAttempt'>
  runs: Pick<Runs, 'abortConversation' | 'grantTakeoverRequest' | 'registerTakeoverRun' | 'runCommand'>
  sessions: Pick<Sessions, 'setSessionDisplayNameIfAbsent' | 'setSessionOriginIfAbsent'>
}

interface Parts {
  takeovers: Pick<TakeoverService, 'finish' | 'isUnderWay' | 'noteHandSession'>
  service: Pick<WorkService, 'roomWorkSnapshot'>
  notices: Pick<NoticeWriter, 'tellPages'>
  isMivoRoom(room: TakeoverTask['room']): boolean
}

/** What the assistant says in the room. */
interface Word {
  replyTo: string | null
  text: string
  question: boolean
  /** Of its guide. */
  version: string
}

interface RunningTurn {
  /** Where the question was asked that the user has answered. */
  session: string | null
  /** Our own id, until the agent has named its session. */
  conversationId: string
  stop: AbortController
}

const DEFAULT_TIMEOUT_MS = 180_000
const GUIDE_FILE = 'mivo-takeover.md'
/**
 * Counted in UTF-8 bytes, not characters: most Chinese characters take three, so about 16 000 of
 * them fill it.
 */
const PROMPT_BYTES_LIMIT = 48_000

/** The tools ask for them, and nothing else tells this session which works there are. */
function describeIds(snapshot: RoomWorkSnapshot): string[] {
  // The rendered facts name works by title only, so the ids are added as a separate block. Without
  // any work the heading is left out as well.
  if (!snapshot.available) return []
  const { boundWork, recentFinishedWork, handedOutWorks } = snapshot
  const works = [boundWork, recentFinishedWork, ...handedOutWorks].filter((work) => work !== null)
  const lines = works.map(({ workId, title }) => `- 「${clipLine(title, 60)}」：${workId}`)
  return lines.length > 0 ? ['', '【上面这些工作的 workId】（只给工具用，不说给用户）', ...lines] : []
}

const broken = (message: string) => new AppError('TAKEOVER_FAILED', message)

/**
 * Does what a takeover is for: a session of the assistant in its own workspace, that can look and use the tools of the
 * takeover, and nothing else. What it says last is said in the room.
 */
export function createTakeoverRunBridge(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: TakeoverRunBridgeNeeds,
  parts: Parts,
): TakeoverHands {
  const { takeovers, notices } = parts
  /** The turns that go on, by takeover. */
  const running = new Map<string, RunningTurn>()

  function timeoutMs(): number {
    const given = Number.parseInt(variables.MIVO_TAKEOVER_TIMEOUT_MS ?? '', 10)
    // An unset or unreadable variable parses to NaN, which is not greater than 0, so it gets the
    // default just as zero and negative numbers do: "60000" gives 60 000, "0" gives 180 000.
    return given > 0 ? given : DEFAULT_TIMEOUT_MS
  }

  /** A turn can do without. */
  async function readWorkFacts(run: TakeoverRun, { room }: TakeoverTask): Promise<string> {
    const { conversationId, workspaceId } = run.scope
    try {
      const place = { conversationId, workspaceId, isMivoRoom: parts.isMivoRoom(room) }
      const snapshot = await parts.service.roomWorkSnapshot(takeoverServiceContext(run), place)
      // Only the snapshot is passed on. The active takeover would be this very one, and its line
      // would tell the agent that the job is already under way and nothing new may be taken on.
      return [renderRoomWorkFacts({ snapshot }), ...describeIds(snapshot)].join('\n')
    } catch (error) {
      log.warn('[Takeover] without the facts of the room:', run.takeoverId, messageOf(error))
      return ''
    }
  }

  /** As whom the assistant works here: whoever the installation belongs to. */
  function requireUser({ scope }: RoomTakeover) {
    const epoch = needs.identity.currentEpoch()
    const userContext = needs.identity.buildRuntimeUserContext(needs.identity.boundUserFor(epoch))
    // The scope holds the user's id as a string, hence the conversion before comparing. A room of
    // somebody else is refused here, before a project is prepared or a run registered.
    if (!epoch || !userContext?.id || String(userContext.id) !== scope.userId) {
      throw broken('The room belongs to nobody who is bound to this installation')
    }
    return { localEpoch: epoch.localEpoch, userId: userContext.id, userContext }
  }

  async function start(takeover: RoomTakeover, task: TakeoverTask): Promise<void> {
    const { takeoverId, handSessionRef } = takeover
    // Only an answer goes back to the earlier session. If none was noted, the turn starts a new
    // one, and `converse` then builds the full first prompt with the guide, because it goes by
    // `session` and not by `task.resume`.
    const session = task.resume ? handSessionRef : null
    const entry = { session, conversationId: session ?? randomUUID(), stop: new AbortController() }
    // Before anything else, so that an undo finds it.
    running.set(takeoverId, entry)
    try {
      await converse(takeover, task, entry)
    } finally {
      // Takes out only its own entry: if the same takeover has been started again meanwhile, the
      // newer turn must stay within reach of `abort`.
      if (running.get(takeoverId) === entry) running.delete(takeoverId)
    }
  }

  async function converse(takeover: RoomTakeover, task: TakeoverTask, entry: RunningTurn): Promise<void> {
    const { takeoverId, kind, trigger, scope } = takeover
    const { inbound, room } = task
    const { session, conversationId, stop } = entry
    const { localEpoch, ...user } = requireUser(takeover)
    const run: TakeoverRun = {
      takeoverId,
      kind,
      trigger,
      scope,
      localEpoch,
      inboundMessageId: inbound.messageId,
      inboundText: inbound.text ?? '',
      inboundFileRefs: inbound.fileRefs,
    }
    const project = await needs.assistant.prepareMivoProject(user.userId)
    const guide = await needs.assistant.readGuide(GUIDE_FILE)
    const workFacts = await readWorkFacts(run, task)
    const turn = { takeover, room, inbound, resume: session !== null, guide: guide.text }
    const whole = buildTakeoverPrompt({ ...turn, workFacts })
    const isTooLong = Buffer.byteLength(whole.prompt) > PROMPT_BYTES_LIMIT
    // The facts are the one part that can be spared; the guide and the user's words stay.
    const { prompt, title } = isTooLong ? buildTakeoverPrompt({ ...turn, workFacts: '' }) : whole

    // The signal tells of an abort through this bridge, `isUnderWay` of a takeover that has ended
    // in some other way. Both are asked before the run is registered and again once the attempt
    // returns, because either can change during the waits.
    const isOver = () => stop.signal.aborted || !takeovers.isUnderWay(takeoverId)
    if (isOver()) return
    const runId = `takeover_${randomUUID()}`
    const sink = new RunEventSink({
      onSessionCreated(sessionId) {
        // From here on an abort has to reach the session that the agent has named, no longer the
        // id chosen in `start`. The new id is noted with the takeover at once and handed over
        // again when it finishes.
        entry.conversationId = sessionId
        takeovers.noteHandSession(takeoverId, sessionId)
        void nameSession(project.name, sessionId, title, user.userId)
      },
    })
    sink.conversationId = conversationId
    // Whatever happens after this, an early return or an error included, the `finally` below has
    // to revoke the registration; keep new steps that can throw inside the `try`.
    const revoke = needs.runs.registerTakeoverRun(runId, run)
    try {
      // The two fields after the spread win over anything that `describeOwnTurn` returns under the
      // same names.
      const request: RunPayload = {
        ...needs.assistant.describeOwnTurn(project, { ...user, prompt, runId, conversationId, session }),
        triggerType: 'takeover',
        approvalPreset: 'full_access',
      }
      const { timedOut, error, content } = await needs.routines.runSdkAttempt({
        adapter: needs.runs,
        sink,
        request: needs.runs.grantTakeoverRequest(request, runId),
        timeoutMs: timeoutMs(),
        signal: stop.signal,
      })
      // Comes before the error is looked at, since an abort may itself surface as one and must not
      // be reported as a failure. It also keeps a late reply out of the room.
      if (isOver()) return
      if (error) throw error
      if (timedOut || content === null) throw broken(timedOut ? 'It took too long' : 'It was broken off')

      // An empty final text falls back on the content of the attempt, which is known not to be
      // null here.
      const { question, text } = splitTakeoverReply(sink.finalText || content)
      if (!text) throw broken('It has said nothing')
      const word = { replyTo: inbound.messageId, text, question, version: guide.version }
      // Spoken first, because the takeover needs the id of the message. If the room refuses it,
      // the error leaves before `finish`, and the takeover is not marked as done or waiting with
      // nothing said.
      const questionMessageId = speak(takeover, word)
      takeovers.finish(takeoverId, {
        to: question ? 'awaiting_user' : 'done',
        questionMessageId,
        handSessionRef: entry.conversationId,
      })
    } finally {
      revoke()
    }
  }

  // Errors end in the log, as a nameless session is no reason to fail the job. The caller depends
  // on that: it does not wait, so a rejection would go unhandled.
  async function nameSession(projectName: string, sessionId: string, title: string, userId: number) {
    try {
      await needs.sessions.setSessionOriginIfAbsent(projectName, sessionId, { kind: 'takeover' }, userId)
      await needs.sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId)
    } catch (error) {
      log.warn('[Takeover] a session stays without a name:', sessionId, messageOf(error))
    }
  }

  // The reply is already whole, so the message is begun and completed in one go. A refusal by the
  // store at either step throws, and `converse` then does not finish the takeover.
  function speak({ takeoverId, scope }: RoomTakeover, { replyTo, text, question, version }: Word): string {
    const { sessionRoomStore: store } = needs.rooms
    const author = MIVO_NOTICE_AUTHOR
    const usage = { takeover: true, ...(question && { question }) }
    const begun = store.beginMessage({
      scope,
      author,
      replyToMessageId: replyTo,
      runRef: takeoverRunRef(takeoverId),
    })
    if (!begun.ok) throw broken(`The room takes no answer: ${begun.reason}`)
    const { message_id: messageId, seq, created_at: createdAt } = begun.message
    const about = { messageId, seq, author }
    // Told only after the store has assigned the id and the sequence number; the completion below
    // carries the same ones, so that pages can match the two.
    notices.tellPages(scope, 'room-message-started', { ...about, replyTo, createdAt, status: 'streaming' })
    const told = store.completeMessage({ scope, messageId, content: text, usage, personaVersion: version })
    if (!told.ok) throw broken(`The room takes no answer: ${told.reason}`)
    const { completed_at: completedAt } = told.message
    const { persisted } = told
    notices.tellPages(scope, 'room-message-complete', { ...about, text, persisted, completedAt, usage })
    return messageId
  }

  return {
    start,
    async abort(takeoverId) {
      const entry = running.get(takeoverId)
      if (!entry) return false
      // The signal is set before the conversation is aborted, so that `isOver` already holds when
      // the attempt comes back. That is also why a failure of the second step can be ignored.
      entry.stop.abort('run-canceled')
      await needs.runs.abortConversation(entry.conversationId).catch(() => {})
      return true
    },
  }
}
