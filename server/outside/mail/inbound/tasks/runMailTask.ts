/*
 * Runs the agent for one mail, with at most two tries. It first settles the user and the session:
 * the one interrupted with this mail, else the thread's, else a new one. A session is resumed only
 * if it is neither barred nor busy, belongs to the project and shows no words of a person. A sink
 * gathers the session and the tool calls during a try; then a stop of the server, an answer, a
 * timeout, a stop by a user and an error are told apart, in that order.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { userWordsOf } from '../../../../../contracts/conversation/injectedPromptContext.ts'
import { UNTRUSTED_CHANNEL_EMAIL } from '../../../../agent/permissions/actors/untrustedChannel.ts'
import type { Runs } from '../../../../agent/runs/index.ts'
import { inSession, type RunPayload } from '../../../../agent/runs/request/runRequest.ts'
import { isJsonObject, listOf, recordOf, stringOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import type { Variables } from '../../../../base/processes/processes.ts'
import type { Accounts } from '../../../../host/accounts/index.ts'
import type { Identity } from '../../../../host/identity/index.ts'
import type { Settings } from '../../../../host/settings/index.ts'
import { RunEventSink } from '../../../../office/routines/execution/runEventSink.ts'
import { getRetryableUpstreamFailure } from '../../../../office/routines/execution/runSdkAttempt.ts'
import type { Routines } from '../../../../office/routines/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import { withoutAuthCodes } from '../codes/findAuthCodes.ts'
import type { MailTask, Operation } from './mailTask.ts'

export interface RunMailTaskNeeds {
  accounts: { userDb: Pick<Accounts['userDb'], 'getLocalAccount' | 'getUserById'> }
  identity: Pick<Identity, 'buildRuntimeUserContext'>
  routines: Pick<Routines, 'prepareRoutineRunUser' | 'runSdkAttempt' | 'toRunUserFacingError'>
  runs: Pick<
    Runs,
    'abortConversation' | 'isBarred' | 'listActiveConversations' | 'projectOwnsSession' | 'runCommand'
  >
  sessions: Pick<
    Sessions,
    'getRecentSessionMessages' | 'setSessionDisplayNameIfAbsent' | 'setSessionOriginIfAbsent'
  >
  settings: Pick<Settings, 'ensureAgentRuntimeConfigured'>
}

export interface MailRun {
  /**
   * Written to as well: the run leaves the session it has begun in `begunIn`, where a later call
   * for the same task finds it.
   */
  task: MailTask
  prompt: string
  outsiderFiles: NonNullable<RunPayload['outsiderFiles']>
  timeoutMs: number
  /** That of the server, which takes its turns away when it stops. */
  signal: AbortSignal
}

/**
 * Fails when the agent has come to no end of its own; null when the server takes the run away. Called once more for the
 * same task, it goes on where the agent was interrupted.
 */
export type RunMailTask = (run: MailRun) => Promise<{
  content: string
  /** Without what it has said on the way. */
  lastWords: string
  /**
   * Null where the run has opened no session.
   */
  conversationId: string | null
  /**
   * The number of the try that gave the answer: 1 for the first, 2 after one repeat.
   */
  retryCount: number
  operations: Operation[]
} | null>

/** All that the words of a mail may use; there is no way from here to a shell, to a database or out of the house. */
export const MAIL_TOOLS = ['Read', 'Edit'] as const
export const REFUSED_MAIL_TOOLS = ['Bash', 'Glob', 'Grep', 'Task', 'WebFetch', 'WebSearch', 'Write'] as const

/**
 * Counts the first run too, so there is one repeat at most.
 */
const MOST_TRIES = 2
const PAUSE_MS = 2000
const INTERRUPTED = `【接着做】
这封邮件刚才处理到一半就中断了。先确认哪些步骤已经完成，已经做过的操作不要重复，最后仍按要求的格式完整输出。`

export function getPermissionMode({
  CLAUDE_EMAIL_PERMISSION_MODE,
  CLAUDE_PERMISSION_MODE,
}: Variables): string {
  // The mail's own setting goes before the general one. Any value but the two below ends as
  // 'default', and an unknown one in the first isn't made up for by the second.
  const wanted = CLAUDE_EMAIL_PERMISSION_MODE || CLAUDE_PERMISSION_MODE || ''
  return ['dontAsk', 'plan'].find((mode) => mode === wanted) ?? 'default'
}

export function createRunMailTask(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: RunMailTaskNeeds,
): RunMailTask {
  /** The organisation's member; where there is none, whoever has made the code. */
  async function findUser({ workspace }: MailTask) {
    const member = await needs.routines.prepareRoutineRunUser()
    if (member) return member
    const { getUserById, getLocalAccount } = needs.accounts.userDb
    // If the maker of the code isn't found, the local account stands in.
    const account = getUserById(Number(workspace.authCode.createdBy)) ?? getLocalAccount()
    const userContext = needs.identity.buildRuntimeUserContext(account)
    await needs.settings.ensureAgentRuntimeConfigured(userContext)
    return { userId: userContext?.id ?? null, userContext }
  }

  /** A conversation in which somebody of the house has spoken since is no longer the sender's to ask about. */
  async function findSession(
    { workspace: { projectName } }: MailTask,
    conversationId: string | null,
    userId: string | number,
  ): Promise<string | null> {
    // Null at any of these steps means that the session isn't resumed. The messages are read last,
    // after the checks that may spare it.
    if (!conversationId || needs.runs.isBarred(projectName, conversationId)) return null
    // A running conversation may go by further ids, so its aliases are compared as well.
    const isBusy = needs.runs
      .listActiveConversations()
      .some(({ aliases, sessionId }) => sessionId === conversationId || aliases.includes(conversationId))
    if (isBusy) return null
    // A check that fails counts as a no: the mail then goes on without that session instead of
    // failing.
    const isKept = await needs.runs.projectOwnsSession(projectName, conversationId, userId).catch(() => false)
    if (!isKept) return null
    const { entries } = await needs.sessions.getRecentSessionMessages(projectName, conversationId, userId)
    return entries.some(isSaidByPerson) ? null : conversationId
  }

  async function nameSession({ workspace, email }: MailTask, sessionId: string, userId: string | number) {
    const { projectName } = workspace
    // Caught here because the sink's callback doesn't wait for this: an error that got out would
    // be an unhandled rejection.
    try {
      await needs.sessions.setSessionOriginIfAbsent(projectName, sessionId, { kind: 'email' }, userId)
      const title = titleOf(email)
      await needs.sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId)
    } catch (error) {
      log.warn('[Mail] A conversation stays without its name:', sessionId, messageOf(error))
    }
  }

  return async ({ task, prompt, outsiderFiles, timeoutMs, signal }) => {
    const { userId, userContext } = await findUser(task)
    // The session calls need an owner even where no account gave an id.
    const user = userId ?? 'default'
    const { projectName, workspacePath } = task.workspace
    const begunIn = await findSession(task, task.begunIn, user)
    // The note goes in only if the interrupted session is really resumed; an agent that starts
    // afresh has no earlier steps to look for. The words are made once and serve the second try
    // too.
    const words = begunIn ? `${prompt}\n\n${INTERRUPTED}` : prompt
    let resumed = begunIn ?? (await findSession(task, task.conversationId, user))
    // Has no condition of its own: a return or a throw ends it, at the latest in the second try.
    for (let retryCount = 1; ; retryCount++) {
      // The server may have stopped during the lookups or the pause before this try.
      if (signal.aborted) return null
      const runId = randomUUID()
      // Kept by the id of the tool call, so that one reported in several events counts once. Each
      // try has a new map, so the result lists nothing from a failed one.
      const operations = new Map<unknown, Operation>()
      const sink = new RunEventSink({
        onSessionCreated: (sessionId) => void nameSession(task, sessionId, user),
        onEvent({ type, data }) {
          if (type !== 'claude-response') return
          for (const { type: kind, id, name } of listOf(recordOf(recordOf(data).message).content).map(
            recordOf,
          )) {
            if (kind !== 'tool_use' || operations.has(id)) continue
            operations.set(id, { tool: stringOf(name), at: new Date().toISOString() })
          }
        },
      })
      // Only a provisional id where nothing is resumed; whether a session came about is asked of
      // the sink after the run.
      sink.conversationId = resumed ?? randomUUID()
      // Each try gets a new run id and the session it resumes, if there is one; the words and the
      // tools stay the same.
      const request: RunPayload = {
        command: words,
        userMessage: words,
        purpose: titleOf(task.email),
        conversationId: sink.conversationId,
        userId: user,
        userContext,
        projectName,
        projectPath: workspacePath,
        cwd: workspacePath,
        ...inSession(resumed),
        employeeId: 'none',
        runId,
        permissionMode: getPermissionMode(variables),
        toolPolicy: { allowedTools: [...MAIL_TOOLS], disallowedTools: [...REFUSED_MAIL_TOOLS] },
        untrustedChannel: true,
        externalChannel: UNTRUSTED_CHANNEL_EMAIL,
        outsiderFiles,
        isFromProgram: true,
        autoHandleAskUserQuestion: true,
      }
      const { timedOut, error, content } = await needs.routines.runSdkAttempt({
        adapter: needs.runs,
        sink,
        request,
        timeoutMs,
        signal,
      })
      const conversationId = sink.hasSession ? sink.conversationId : null
      // Set before the abort is looked at, so that the next start can go on in this session. A try
      // that opened none doesn't wipe the id of an earlier one.
      task.begunIn = conversationId ?? task.begunIn
      // Goes before the outcome: even an answer that has just come in is left unused once the
      // server is stopping.
      if (signal.aborted) return null
      // An empty text is still an answer; only null says that there was none.
      if (content !== null) {
        const done = [...operations.values()]
        return { content, lastWords: sink.finalText, conversationId, retryCount, operations: done }
      }
      // Neither a timeout nor a stop by a user is tried again.
      if (timedOut) throw new AppError('MAIL_TASK_TIMEOUT', '处理时间超过上限，任务没有做完')
      if (!error) throw new AppError('MAIL_TASK_STOPPED', '任务被工作台的用户停止了')
      // The agent itself has tried long enough, and so soon nothing will be different.
      if (retryCount === MOST_TRIES || getRetryableUpstreamFailure(error)) throw error
      log.warn('[Mail] A mail is tried once more:', task.id, messageOf(error))
      // The failed try's session passes the same checks before it is resumed, since somebody may
      // have spoken in it meanwhile. If that try opened none, the next one starts as it did.
      resumed = conversationId ? await findSession(task, conversationId, user) : resumed
      // 1 × 2000 ms, as only the first try gets this far.
      await pause(retryCount * PAUSE_MS)
    }
  }
}

/** For the lists of conversations, which more people may see than should write. */
const titleOf = ({ subject, from }: MailTask['email']) =>
  withoutAuthCodes(subject).replace('[[授权码]]', '').trim() || from

/** Every prompt of a mail is marked as the host's. */
function isSaidByPerson(entry: unknown): boolean {
  // The content may be a single string or a list of blocks. One text in which userWordsOf finds
  // something is enough to make the entry a person's.
  const { type, isMeta, message } = recordOf(entry)
  if (type !== 'user' || isMeta === true) return false
  const { content } = recordOf(message)
  const texts = typeof content === 'string' ? [content] : listOf(content).filter(isJsonObject).map(textIn)
  return texts.some((text) => userWordsOf(text) !== '')
}

/**
 * Blocks of other kinds, such as tool results, become an empty text.
 */
const textIn = ({ type, text }: Record<string, unknown>) => (type === 'text' ? stringOf(text) : '')
