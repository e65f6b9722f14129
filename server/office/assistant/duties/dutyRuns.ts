/*
 * Asks a model once about a wake and keeps a row in mivo_attempts for that attempt. Everything
 * that can refuse the run (user, epoch, ownership of the session, interaction policy) is checked
 * first; then the row is written and the request goes to runSdkAttempt. The row is the state that
 * all share: the sink's callback puts the conversation into it, the duty tools note the inspection
 * and the decision there by runId, and the run reads the decision back at its end. The finished
 * result is stored in it as JSON, from which findResults can give it again.
 */
import { randomUUID } from 'node:crypto'
import type { ProactiveRun } from '../../../agent/permissions/index.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { RunEventSink } from '../../routines/execution/runEventSink.ts'
import type { Routines } from '../../routines/index.ts'
import type { OwnTurns } from '../ownTurns.ts'
import type { ContactDecision } from './contactDecision.ts'
import type { DutyWork, WakingDuty } from './duty.ts'
import type { DutyConversations } from './dutyConversations.ts'
import { buildDutyPrompt } from './dutyPrompt.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Wake } from './works.ts'

export interface DutyRunsNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch'>
  routines: Pick<Routines, 'prepareRoutineRunUser' | 'runSdkAttempt'>
  runs: Pick<
    Runs,
    | 'abortConversation'
    | 'assertProactiveInteraction'
    | 'grantProactiveRequest'
    | 'projectOwnsSession'
    | 'registerProactiveRun'
    | 'runCommand'
  >
  sessions: Pick<Sessions, 'setSessionDisplayNameIfAbsent' | 'setSessionOriginIfAbsent'>
}

/** The rights of such a run, with what its tools note: the row of the attempt has the same. */
export interface DutyRun extends ProactiveRun {
  runId: string
  workKey: string
}

/** One time that a model was asked for a wake. Its result is published whatever happens to this process. */
export interface Attempt {
  runId: string
  wakeId: string
  workKey: string
  localEpoch: string
  /**
   * Null for a new run until its session is created; a continued one has it from the start.
   */
  conversationId: string | null
  projectName: string | null
  /**
   * Kept as text, though the run itself works with a number.
   */
  userId: string | null
  startedAt: string
  /** Looks into the matter, or says something where the user knows of it. */
  mode: 'new' | 'continue'
  status: 'running' | 'completed' | 'failed'
  inspected: 0 | 1
  decision: ContactDecision | null
  /**
   * How often the decision to stay silent was refused in this attempt although the user had to be
   * told.
   */
  silentRejected: number
  /** JSON. */
  result: string | null
}

export interface DutyResult {
  runId: string
  conversationId: string
  decision: ContactDecision | null
  text: string
  userId: string
}

export interface DutyRuns {
  /** Fails when nothing came of it that could be published. */
  runProactive(task: {
    work: DutyWork
    wake: Wake
    duty: WakingDuty
    trigger: string
    /** In which the user hears the answer; null to look into the matter first. */
    session: string | null
    /** Called when the model is about to be asked. */
    onStarted(runId: string): void
  }): Promise<DutyResult>
  /** What the latest attempts of a wake have found out or said, by their mode. */
  findResults(wakeId: string): Partial<Record<Attempt['mode'], DutyResult>>
}

/** Shorter than anybody would wait for their own message behind it. */
const USUAL_TIMEOUT_MS = 5 * 60_000

export function createDutyRuns(
  log: Log,
  needs: DutyRunsNeeds,
  { prepare }: ProactiveDatabase,
  parts: { conversations: DutyConversations; ownTurns: OwnTurns },
): DutyRuns {
  const { conversations, ownTurns } = parts
  // The model's answer doesn't carry the decision: the tool for it writes it into the row during
  // the run. Null means that none was accepted. The row is there, because it is inserted before
  // the model is asked.
  const decisionOf = (runId: string) =>
    prepare<Attempt>('SELECT decision FROM mivo_attempts WHERE runId = ?').get(runId)!.decision
  const setConversation = (runId: string, conversationId: string) =>
    prepare('UPDATE mivo_attempts SET conversationId = ? WHERE runId = ?').run(conversationId, runId)

  // Nobody waits for this, so it catches its own errors: a conversation without a name is no
  // reason to fail the run. When the origin can't be set, the name isn't tried either.
  async function nameSession(projectName: string, sessionId: string, about: string, userId: number) {
    try {
      await needs.sessions.setSessionOriginIfAbsent(projectName, sessionId, { kind: 'proactive' }, userId)
      await needs.sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, about, userId)
    } catch (error) {
      log.warn('[MivoDuty] a conversation stays without a name:', sessionId, messageOf(error))
    }
  }

  return {
    async runProactive({ work, wake, duty, trigger, session, onStarted }) {
      const { workKey, localEpoch } = work
      // Fails for a member whom the organisation doesn't want any more: nobody works with their key.
      const user = await needs.routines.prepareRoutineRunUser()
      if (!user?.userId) throw failed('The installation belongs to nobody')
      const { userId } = user
      // What belonged to one person is never done as the next one.
      needs.identity.assertCurrentEpoch(localEpoch)
      const project = await ownTurns.prepareMivoProject(userId)
      // A code of its own lets a caller tell this from a run that failed. No row exists yet, so it
      // doesn't count as an attempt.
      if (session && !(await needs.runs.projectOwnsSession(project.name, session, userId))) {
        throw new AppError('PROACTIVE_CONVERSATION_UNRESUMABLE', 'PROACTIVE_CONVERSATION_UNRESUMABLE')
      }
      const { text: guide } = await ownTurns.readGuide(duty.promptFile)
      // Used twice: for the line of the prompt that people see and as the name of the
      // conversation.
      const about = duty.subjectName(work) ?? duty.displayName
      // Only a first look gets this text. With a session the answer already goes to the user, so
      // there is nothing left to insist on.
      const mustPrompt = !session && duty.mustReason(work) ? duty.mustPrompt : null
      const prompt = buildDutyPrompt({ about, guide, trigger, mustPrompt })

      const runId = `duty_${randomUUID()}`
      const run: DutyRun = { runId, workKey, localEpoch }
      // A new run has no session yet, so a random id stands in until one is created. The row gets
      // null meanwhile, not this id.
      const conversationId = session ?? randomUUID()
      const request = {
        ...ownTurns.describeOwnTurn(project, {
          prompt,
          userId,
          userContext: user.userContext,
          runId,
          conversationId,
          session,
        }),
        triggerType: 'proactive',
        approvalPreset: 'auto',
        isFromProgram: true,
      }
      needs.runs.assertProactiveInteraction(request.interactionPolicy as object)
      const sink = new RunEventSink({
        internalProactive: true,
        // Registers the session before the row points to it. For a run that continues session S,
        // previousId is S, which ties a newly given id to the old conversation; for a new run it
        // is null.
        onSessionCreated(sessionId) {
          const { wakeId } = wake
          const started = { conversationId: sessionId, previousId: session, work, wakeId }
          conversations.registerProactiveSession({ ...started, projectName: project.name })
          setConversation(runId, sessionId)
          void nameSession(project.name, sessionId, about, userId)
        },
      })
      sink.conversationId = conversationId
      // Has to stand before the model is asked: the tools update this row by its runId, and
      // reading the decision relies on it.
      insertRow<Attempt>(prepare, 'mivo_attempts', {
        runId,
        wakeId: wake.wakeId,
        workKey,
        localEpoch,
        conversationId: session,
        projectName: project.name,
        userId: String(userId),
        startedAt: new Date().toISOString(),
        mode: session ? 'continue' : 'new',
      })
      onStarted(runId)
      // Hiding and the rights each give back a function that undoes them; both are called in the
      // finally below.
      const show = conversations.hideRun(conversationId)
      const revoke = needs.runs.registerProactiveRun(runId, run)
      try {
        const { timedOut, error, content } = await needs.routines.runSdkAttempt({
          adapter: needs.runs,
          sink,
          request: needs.runs.grantProactiveRequest(request, run),
          timeoutMs: duty.timeoutMs ?? USUAL_TIMEOUT_MS,
        })
        // The error comes first, since it says more than the general words for a timeout or a
        // break. An empty answer passes: only null counts as broken off.
        if (error) throw error
        if (timedOut || content === null) throw failed(timedOut ? 'It took too long' : 'It was broken off')
        const result = {
          runId,
          conversationId: sink.conversationId,
          decision: decisionOf(runId),
          text: sink.finalText || content,
          userId: String(userId),
        }
        // Still inside the try, so a result that can't be stored makes the attempt a failed one.
        completeAttempt(prepare, result)
        return result
      } catch (error) {
        prepare(`UPDATE mivo_attempts SET status = 'failed' WHERE runId = ?`).run(runId)
        throw error
      } finally {
        // Runs after success and failure alike, so neither the rights nor the hiding outlasts the
        // run.
        revoke()
        show()
      }
    },

    findResults(wakeId) {
      const rows = prepare<Attempt>(
        `SELECT * FROM mivo_attempts WHERE wakeId = ? AND status = 'completed' AND result IS NOT NULL
         ORDER BY rowid`,
      ).all(wakeId)
      // Later rows overwrite earlier ones of the same mode: from new, new, continue come the
      // second new and the continue. Without rows the object is empty.
      return Object.fromEntries(rows.map(({ mode, result }) => [mode, JSON.parse(result!) as DutyResult]))
    },
  }
}

/**
 * Sets status and result in one statement, so no row becomes completed here without its result.
 * Needs only prepare, and can therefore be called without a DutyRuns.
 */
export function completeAttempt(prepare: ProactiveDatabase['prepare'], result: DutyResult): void {
  prepare(`UPDATE mivo_attempts SET status = 'completed', result = ? WHERE runId = ?`).run(
    JSON.stringify(result),
    result.runId,
  )
}

/**
 * A missing user, a timeout and a broken-off run share this code; only the message tells them
 * apart.
 */
const failed = (message: string) => new AppError('PROACTIVE_RUN_FAILED', message)
