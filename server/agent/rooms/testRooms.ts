import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkNotice } from '../../../contracts/work/workNotice.ts'
import type { Environment } from '../../base/environment.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import type { ParticipantExecutor, RoomEvent } from './answers/participantExecutor.ts'
import type { ClientSink } from './answers/sessionRoomDispatcher.ts'
import { createRooms, type RoomsNeeds } from './index.ts'
import type { ParticipantMetadata, RoomParticipant } from './participants.ts'
import { participantKey } from './vocabulary.ts'

export const SCOPE = { conversationId: 'talk', workspaceId: 'sales', userId: '1' }
/**
 * The id must be null: the store refuses an assistant with an id.
 */
export const ASSISTANT = { kind: 'mivo', id: null, name: 'Oza' }
export const EMPLOYEE = { kind: 'employee', id: 'emp-1', name: '小林' }

/** Neighbours that know one conversation, "talk" in "sales", in which an employee works for user 1. */
export function createTestNeighbours(env: Environment) {
  const transcript = join(env.paths.getAppHomeDir(), 'talk.jsonl')
  writeFileSync(transcript, '')
  // Returned to the test as the same array that getRecentSessionMessages gives out. Push into it;
  // a new array would not be seen.
  const entries: unknown[] = []
  const metadata: Record<string, ParticipantMetadata> = {
    talk: { employeeId: EMPLOYEE.id, employeeName: EMPLOYEE.name, createdAt: '2026-01-01T00:00:00.000Z' },
  }
  // Aliases of conversations that count as running; empty until a test adds some.
  const running: string[] = []
  /** Workspaces that may get no other name now. */
  const kept: string[] = []
  const parseCard = (content: string) => JSON.parse(content) as object
  // Shows the card's text field, cut to 1200 characters unless the caller sets another limit.
  const renderCard = (card: object, { maxChars = 1200 } = {}) =>
    String((card as { text?: string }).text).slice(0, maxChars)
  const needs = asNeighbours<RoomsNeeds>({
    catalogue: {
      findKeyAtRest: async (projectName) => projectName,
      keepName(projectName) {
        kept.push(projectName)
        // Gives back the release: it takes one entry of this name out again, so a name that is
        // kept twice stays until both are released.
        return () => void kept.splice(kept.indexOf(projectName), 1)
      },
      listProjectsMetadata: async () => [{ name: 'sales' }],
      loadProjectConfig: async () => ({ sales: { displayName: '销售空间' } }),
    },
    sessions: {
      getSessions: async () => ({ sessions: [], hasMore: false }),
      getSessionTranscriptFiles: async (_, sessionId) => (sessionId === 'talk' ? [transcript] : []),
      getRecentSessionMessages: async () => ({ entries, truncated: false }),
      getSessionMetadata: async (_, sessionId) => metadata[sessionId],
      // Adds a participant once, told apart by participantKey, such as employee:emp-1. A second
      // call with the same key leaves the list as it is and answers added: false. A session
      // without metadata gets an empty record first.
      async upsertSessionParticipant(_, sessionId, participant: RoomParticipant) {
        const meta = metadata[sessionId] ?? {}
        metadata[sessionId] = meta
        const guests = (meta.participants ?? []) as (typeof participant)[]
        const added = !guests.some((guest) => participantKey(guest) === participantKey(participant))
        if (added) meta.participants = [...guests, participant]
        return { participant, added }
      },
    },
    runs: {
      async sanitizeCommandSessionOptions({ projectName, sessionId }, { userId }) {
        // User 1 passes as a number too, because the id is compared as text.
        const isTheirs = projectName === 'sales' && String(userId) === '1'
        return { options: { cwd: env.paths.getAppHomeDir(), sessionId }, rejected: !isTheirs }
      },
      emitCompatibilityEvent: (sink, event) => void sink.send(JSON.stringify(event)),
      listActiveConversations: () => [{ aliases: running }],
    },
    assistant: { mivoParticipants: (_, participants) => participants },
    work: {
      parseWorkResultCard: parseCard,
      parseWorkBlockerCard: parseCard,
      parseWorkNotice: (content) => JSON.parse(content) as WorkNotice,
      renderWorkResultText: renderCard,
      renderWorkBlockerText: renderCard,
      renderWorkNoticeText: (notice) => notice.lines.join('\n'),
      projectHandoffConfirmNotice: (notice, draft) => (draft ? { ...notice, actions: [] } : notice),
      takeoverClientView: ({ takeoverId, state }) => ({ takeoverId, state }),
      continuousWorkStore: { getHandoffDraftForHost: () => null },
    },
  })
  return { needs, entries, metadata, running, kept }
}

/**
 * The caller has to call end when the test is over; it ends the environment on which the rooms are
 * built.
 */
export function createTestRooms() {
  const env = createTestEnvironment()
  const neighbours = createTestNeighbours(env)
  const rooms = createRooms(env, neighbours.needs)
  return { env, ...neighbours, rooms, store: rooms.sessionRoomStore, end: env.end }
}

/** A page that keeps what it is sent. */
export function createTestPage() {
  const events: RoomEvent[] = []
  // Messages arrive as JSON text and are parsed here, so a test compares plain events.
  const proxy: ClientSink = { send: (message) => events.push(JSON.parse(message)) }
  return { proxy, events, types: () => events.map((event) => event.type) }
}

/** An executor that answers when the test says so, and tells what it was given. */
export function createTestExecutor() {
  const asked: Parameters<ParticipantExecutor['run']>[0][] = []
  const waiting: (() => void)[] = []
  // Resolved by run and replaced by wasAsked. If run came first, wasAsked returns at once; if it
  // came several times in between, one wait covers them and the last question is returned.
  let heard = Promise.withResolvers<void>()
  return {
    asked,
    /** Until the next question has reached `run`. */
    async wasAsked() {
      await heard.promise
      heard = Promise.withResolvers()
      return asked.at(-1)!
    },
    /** Lets every `run` return. */
    finish: () => {
      // The list is emptied before the calls, so a run that starts afterwards waits for the next
      // finish.
      for (const go of waiting.splice(0)) go()
    },
    executor: {
      run(question) {
        asked.push(question)
        heard.resolve()
        return new Promise<void>((resolve) => waiting.push(resolve))
      },
    } satisfies ParticipantExecutor,
  }
}

/**
 * Given fields come last and replace the defaults, so a test names only what matters to it.
 */
export const question = (fields: object = {}) => ({
  type: 'room-send',
  sessionId: 'talk',
  projectName: 'sales',
  clientRequestId: 'r1',
  text: '上月卖了多少？',
  to: { kind: 'mivo' },
  ...fields,
})
