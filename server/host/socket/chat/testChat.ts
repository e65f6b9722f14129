import { join } from 'node:path'
import { createProgressSchema } from '../../../agent/progress/store/progressRecords.ts'
import { createSentMessages } from '../../../agent/progress/store/sentMessages.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import { AppError } from '../../../base/errors.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import { buildRuntimeUserContext } from '../../identity/runtimeUserContext.ts'
import { createTestSockets } from '../testSockets.ts'
import { type ChatNeeds, createChat } from './index.ts'

/** The chat on real sockets, beside neighbours in memory that keep what they are asked in order. */
export async function createTestChat(variables: Variables = {}) {
  const fixture = await createTestSockets(variables)
  const { env } = fixture
  const asked: [name: string, argument: unknown][] = []
  const held = {
    /** Conversations that run now. */
    running: [] as string[],
    /** Where words to a session of delegated work go. */
    route: 'pass',
    deleted: [] as unknown[],
    isConfigured: true,
    /** What a turn does until it ends. */
    turn: async (_tell: (message: object) => void): Promise<unknown> => null,
    /** What the check of a message waits for. */
    check: Promise.resolve(),
    owners: { s1: '1', s2: '2' } as Record<string, string>,
    /** In which session a window has spoken last, by workspace and window. */
    lastSessions: {} as Record<string, string>,
    credentials: null as object | null,
    isCloud: false,
  }
  // Takes the answer ready made, so whatever it is computed from is read before the call enters
  // the list.
  const note = <Answer>(name: string, argument: unknown, answer: Answer): Answer => {
    asked.push([name, argument])
    return answer
  }
  // The sub is a number although its type says text, so a lookup has to compare both as text: '7'
  // finds account 12.
  const members = [{ id: 12, kavro_sub: 7 as unknown as string }]
  const never = () => {
    throw new Error('Nobody asks for this here')
  }
  const needs = asNeighbours<ChatNeeds>({
    sockets: fixture.sockets,
    identity: { buildRuntimeUserContext },
    settings: {
      // The flag is read after the wait, so a test can put an unsettled promise in `check`, act
      // while the message hangs there, and still decide how it ends.
      async ensureAgentRuntimeConfigured() {
        await held.check
        if (!held.isConfigured) throw new AppError('AI_SERVICE_NOT_CONFIGURED', '尚未配置')
      },
    },
    runs: {
      // The options come back with a folder whatever was given, so a prewarm gets past its test
      // for one. A session listed in `deleted` is marked as rejected.
      sanitizeCommandSessionOptions: async (options, context) =>
        note(
          'guard',
          { ...options, source: context.source },
          {
            options: { ...options, projectPath: '/work', cwd: '/work' },
            rejected: held.deleted.includes(options.sessionId),
            droppedSessionId: null,
          },
        ),
      // `onBegin` comes first, since it lets the conversation's next message move on. The turn
      // lasts until `held.turn` settles, and a rejection there fails the run.
      runCommand: async (request, sink, beginning) => {
        beginning?.onBegin()
        const tell = (message: object) => void sink.send(JSON.stringify(message))
        tell({ type: 'claude-status' })
        note('run', request, null)
        await held.turn(tell)
        return { status: 'completed', conversationId: 'c1', providerConversationRef: 's1' }
      },
      abortConversation: async (id, options) => note('abort', [id, options], held.running.includes(id)),
      async steerConversation(sessionId, { uuid }) {
        if (!held.running.includes(sessionId)) return { ok: false, reason: 'no_live_session' }
        // Must be worked out before `note` adds this very call, or it would be false each time.
        // The first 'a' is new, a second 'a' is not; two calls without a uuid also count as the
        // same.
        const isNew = !asked.some(([name, known]) => name === 'steer' && known === uuid)
        return note('steer', uuid, { ok: true, sessionId, uuid: uuid ?? 'u1', isNew })
      },
      submitToolResult: async (answer) => {
        // Noted before the throw, so an expired answer shows up too.
        note('answer', answer, null)
        if (answer.decisionId === 'gone') throw new AppError('INTERACTIVE_REQUEST_EXPIRED', '已经失效')
      },
      prepareSpareSession: async (request) => note('prewarm', request, { prepared: true, reason: null }),
      listActiveConversations: () =>
        held.running.map((id) => ({ aliases: [id], sessionId: id, projectName: null, projectPath: null })),
      getConversationProject: (id) =>
        id === 's3' ? { projectName: null, projectPath: null, userId: '2' } : null,
    },
    work: {
      routeExecutionSessionCommand: async () => ({ route: held.route }),
      workSupplementRecordedEvent: ({ routed }) => ({
        type: 'work-supplement-recorded',
        route: routed.route,
      }),
      recordExecutionSessionSupplement: (words) => note('supplement', words, null),
      recordExecutionSessionStop: (stop) => note('stop intent', stop, null),
    },
    assistant: { isSessionVisible: () => true },
    companion: { reportWorkbenchPresence: (_userId, signal) => note('presence', signal, true) },
    progress: {
      ...createSentMessages(
        prepareOnce(() => env.databases.open(join(env.root, 'progress.db'), createProgressSchema)),
        Date.now,
      ),
      readProgressDecision: (id, decisionId) => ({ of: id, id: decisionId }),
      readProgressOwner: (id) => (held.owners[id] ? { user_id: held.owners[id] } : null),
      readProgressSnapshot: (id) => ({ of: id }),
      acceptProgressStep: never,
      taskExecutions: {
        taskExecutionStore: { conversationsAtWork: () => [] },
        readTaskExecutionSnapshot: never,
        handleTaskStop: never,
      },
    },
    rooms: { handleRoomMessage: never },
    sessions: {
      getLastSessionId: async (path, window) => held.lastSessions[`${path} ${window}`] ?? null,
      upsertSessionFailedTurn: async (...kept) => note('kept', kept, true),
    },
    accounts: {
      jwtSecret: 'secret',
      userDb: {
        listKavroCloudUsers: () => members,
        // Gives three outcomes: 12 has a sub, 3 is an account without one, and other ids yield
        // undefined.
        getUserById: (id) => (id === 3 ? { kavro_sub: null } : members.find((member) => member.id === id)),
      },
    },
    cloud: {
      isKavroOAuthConfigured: () => held.isCloud,
      resolveInstanceCredentials: () => held.credentials,
      sendOzaWake: async (...call) => note('wake', call, 'woken'),
      putOzaWakeAddress: never,
      deleteOzaWakeAddress: never,
      exchangeCloudHandoff: never,
    },
  })
  const chat = createChat(env, needs)
  Object.assign(fixture.chat, chat)
  // The argument is wrapped because flatMap flattens one level: an abort is noted as [id, options]
  // and has to stay one entry.
  const ofName = (name: string) => asked.flatMap(([each, argument]) => (each === name ? [argument] : []))
  /** As another server process, on the same files. */
  const restart = () => {
    // The new chat shares `env` and `needs`, so `held` and `asked` carry on; the `chat` handed out
    // below remains the first one.
    fixture.chat.handleMessage = createChat(env, needs).handleMessage
  }
  return { ...fixture, chat, held, asked, ofName, restart }
}
