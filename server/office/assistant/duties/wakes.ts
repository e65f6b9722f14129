import type { Progress } from '../../../agent/progress/index.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { Agreements } from './agreements.ts'
import { type DutyWork, type WakingDuty, wakesAssistant } from './duty.ts'
import type { DutyConversations } from './dutyConversations.ts'
import { agreementPrompt, investigationContinuationPrompt } from './dutyPrompt.ts'
import type { DutyResult, DutyRuns } from './dutyRuns.ts'
import type { DutyTable } from './dutyTable.ts'
import { AGREEMENT_MISSED, type Notices } from './notices.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import { RESOLVED, type Wake, type Works } from './works.ts'
import type { WorkTurns } from './workTurns.ts'

export interface WakesNeeds {
  catalogue: Pick<Catalogue, 'broadcastProjectsUpdated'>
  identity: Pick<Identity, 'assertCurrentEpoch' | 'boundUserFor'>
  progress: { telemetry: Pick<Progress['telemetry'], 'recordProactiveMetric'> }
  sessions: Pick<Sessions, 'deleteSession'>
  sockets: Pick<Sockets, 'broadcastToUser'>
}

interface Parts {
  agreements: Pick<Agreements, 'hasAgreement'>
  conversations: DutyConversations
  database: ProactiveDatabase
  duties: Pick<DutyTable, 'getDuty'>
  notices: Notices
  runs: DutyRuns
  works: Works
  workTurns: Pick<WorkTurns, 'take'>
}

export interface Wakes {
  /** Does what a wake is for, or notes when to try again. False when the work's user is at it. */
  handle(wake: Wake): Promise<boolean>
  /** What ends from now on has been ended by the server. */
  stop(): void
}

type FailurePhase = 'run' | 'decision' | 'publication'

/** The same model gives the same answer for a while, and each one is paid. */
const WAIT_MINUTES = [1, 5, 20, 60, 180, 360]
/** So often before a notice says it in the place of the assistant. */
const MUST_FAILURE_THRESHOLD = 3
/** How soon it is looked again whether the user has taken their first steps. */
const FIRST_STEPS_RECHECK_MS = 60_000
/** What the user needn't know isn't tried for ever. */
const MOST_FAILURES = 5

class WakeFailure extends Error {
  readonly phase: FailurePhase

  constructor(phase: FailurePhase, message: string) {
    super(message)
    this.phase = phase
  }
}

export function createWakes(log: Log, needs: WakesNeeds, parts: Parts): Wakes {
  const { agreements, conversations, database, notices, runs, works } = parts
  let isStopping = false

  const run = (work: DutyWork, wake: Wake, duty: WakingDuty, trigger: string, session: string | null) =>
    runs.runProactive({
      work,
      wake,
      duty,
      trigger,
      session,
      onStarted(runId) {
        works.updateWork(work.workKey, { runId, wakeId: wake.wakeId })
        wake.attempts += 1
        works.updateWake(wake.wakeId, { attempts: wake.attempts })
      },
    })

  /** In the conversation that the user knows; null when there is none any more. */
  async function say(
    work: DutyWork,
    wake: Wake,
    duty: WakingDuty,
    words: string,
  ): Promise<DutyResult | null> {
    if (work.conversationId === null) return null
    try {
      return await run(work, wake, duty, words, work.conversationId)
    } catch (error) {
      if (codeOf(error) === 'PROACTIVE_CONVERSATION_UNRESUMABLE') return null
      throw error
    }
  }

  /** What the user is to hear; null for nothing. A model is only asked for what no attempt has brought yet. */
  async function findWords(wake: Wake, work: DutyWork, duty: WakingDuty): Promise<DutyResult | null> {
    const known = runs.findResults(wake.wakeId)
    if (known.continue) return known.continue
    const [cause = ''] = wake.inputEventIds
    if (cause === RESOLVED) {
      // Meanwhile it may have failed again.
      return duty.resolvedPrompt && duty.isResolved?.(work)
        ? say(work, wake, duty, duty.resolvedPrompt)
        : null
    }
    if (isAgreed(wake)) {
      // Told in any case, whatever the model makes of it.
      const words = agreementPrompt(cause.endsWith(':missed'))
      return (await say(work, wake, duty, words)) ?? known.new ?? run(work, wake, duty, words, null)
    }
    const isDecided = known.new && !whyUndecided(known.new, work, duty)
    const found = isDecided ? known.new! : await run(work, wake, duty, duty.defaultPrompt, null)
    const fault = whyUndecided(found, work, duty)
    if (fault) throw new WakeFailure('decision', fault)
    if (found.decision !== 'contact') return null
    return (await say(work, wake, duty, investigationContinuationPrompt(found.text))) ?? found
  }

  /** A model decides nothing by keeping from the user what they have to hear. */
  function whyUndecided({ decision }: DutyResult, work: DutyWork, duty: WakingDuty): string | null {
    if (!decision) return 'The assistant has decided nothing'
    const isRefused = decision === 'silent' && duty.mustReason(work) !== null
    return isRefused ? 'The assistant would not tell what the user has to hear' : null
  }

  /** All of it is written at once: the row of the conversation then has the wake's id, which proves it to a later process. */
  function publish({ workKey, localEpoch }: DutyWork, duty: WakingDuty, wakeId: string, said: DutyResult) {
    const at = new Date().toISOString()
    database.inTransaction(() => {
      needs.identity.assertCurrentEpoch(localEpoch)
      const work = works.getWork(workKey)!
      const { conversationId } = said
      conversations.publishSession({ conversationId, wakeId, at })
      const isUnsettled = work.state === 'investigating' || work.state === 'agreed'
      works.updateWork(workKey, {
        conversationId,
        visibility: 'user_visible',
        ...(isUnsettled && { state: agreements.hasAgreement(workKey) ? 'agreed' : 'waiting_user' }),
        ...(duty.mustReason(work) && { mustDeliveredAt: at }),
      })
      notices.resolveFallbackNotice(workKey)
    })
  }

  function tellPages({ conversationId: sessionId }: DutyWork, localEpoch: string): void {
    const user = needs.identity.boundUserFor(needs.identity.assertCurrentEpoch(localEpoch))
    if (!user) return
    const push = { type: 'mivo-proactive-updated', notices: true, sessionId }
    needs.sockets.broadcastToUser(user.id, push)
    void needs.catalogue.broadcastProjectsUpdated('session-created')
  }

  /** Nobody will ever read in what the assistant has looked something up. */
  async function removeTraces({ wakeId }: Wake): Promise<void> {
    const traces = database
      .prepare<{ conversationId: string; projectName: string; userId: string }>(
        `SELECT conversationId, mivo_attempts.projectName, userId FROM mivo_attempts
         JOIN session_visibility USING (conversationId)
         WHERE mivo_attempts.wakeId = ? AND visibility = 'internal'`,
      )
      .all(wakeId)
    for (const { conversationId, projectName, userId } of traces) {
      await needs.sessions.deleteSession(projectName, conversationId, userId).catch((error) => {
        log.warn('[MivoDuty] the notes of an investigation stay:', conversationId, messageOf(error))
      })
    }
  }

  function measure(wake: Wake, decision: string | null, failurePhase: FailurePhase | null): void {
    const { wakeId, workKey, attempts } = wake
    works.updateWake(wakeId, { decision, failurePhase })
    try {
      const { recordProactiveMetric } = needs.progress.telemetry
      recordProactiveMetric({ wakeId, workKey, attempts, decision, failurePhase })
    } catch (error) {
      log.warn('[MivoDuty] a wake was not measured:', messageOf(error))
    }
  }

  function giveUpForNow(wake: Wake, duty: WakingDuty, error: unknown): void {
    const { wakeId, workKey } = wake
    const work = works.getWork(workKey)!
    const phase = error instanceof WakeFailure ? error.phase : 'run'
    const failures = wake.failures + 1
    log.warn(`[MivoDuty] ${duty.id} has failed ${failures} times:`, workKey, messageOf(error))
    measure(wake, null, phase)
    const isMust = isAgreed(wake) || duty.mustReason(work) !== null
    if (!isMust && failures >= MOST_FAILURES) {
      works.updateWake(wakeId, { status: 'done', failures })
      works.updateWork(workKey, { state: 'done' })
      return
    }
    const minutes = WAIT_MINUTES[failures - 1] ?? WAIT_MINUTES.at(-1)!
    const nextAttemptAt = Date.now() + minutes * 60_000
    works.updateWake(wakeId, { status: 'pending', failures, nextAttemptAt })
    if (!isMust || failures < MUST_FAILURE_THRESHOLD) return
    const reason = duty.mustReason(work) ? 'delivery_failed' : AGREEMENT_MISSED
    if (notices.openFallbackNotice(work, reason)) tellPages(work, work.localEpoch)
  }

  /** The time in which the user has to be told begins when nothing keeps the assistant from it any more. */
  async function waitsForFirstSteps(wake: Wake, work: DutyWork, duty: WakingDuty): Promise<boolean> {
    const { workKey, localEpoch } = work
    const isTooEarly = (await duty.isTooEarly?.(work)) ?? false
    const { state, mustReason } = works.getWork(workKey)!
    if (!isTooEarly) {
      if (state !== 'deferred_to_voyage') return false
      const mustClockAt = mustReason && new Date().toISOString()
      works.updateWork(workKey, { state: 'investigating', mustClockAt })
      return false
    }
    // What the user does with it themselves in the meantime counts.
    if (state === 'investigating') works.updateWork(workKey, { state: 'deferred_to_voyage' })
    const nextAttemptAt = Date.now() + FIRST_STEPS_RECHECK_MS
    works.updateWake(wake.wakeId, { status: 'pending', nextAttemptAt })
    if (notices.resolveFallbackNotice(workKey)) tellPages(work, localEpoch)
    return true
  }

  async function carryOut(wake: Wake, work: DutyWork, duty: WakingDuty): Promise<void> {
    const { wakeId, workKey } = wake
    let told = work
    if (!conversations.isPublished(work.conversationId, wakeId)) {
      const said = await findWords(wake, work, duty)
      if (isStopping) return
      if (!said) {
        const state = agreements.hasAgreement(workKey) ? 'agreed' : 'done'
        works.updateWork(workKey, { state })
        measure(wake, state === 'agreed' ? 'defer' : 'silent', null)
        works.updateWake(wakeId, { status: 'done' })
        return
      }
      try {
        publish(work, duty, wakeId, said)
      } catch (error) {
        throw new WakeFailure('publication', messageOf(error))
      }
      told = works.getWork(workKey)!
    }
    tellPages(told, work.localEpoch)
    measure(wake, 'contact', null)
    works.updateWake(wakeId, { status: 'done' })
  }

  return {
    stop() {
      isStopping = true
    },

    async handle(wake) {
      const { wakeId, workKey } = wake
      const work = works.getWork(workKey)
      const duty = work && parts.duties.getDuty(work.dutyId)
      if (!duty || !wakesAssistant(duty)) return false
      const leave = parts.workTurns.take(workKey)
      if (!leave) return false
      works.updateWake(wakeId, { status: 'running' })
      try {
        if (!(await waitsForFirstSteps(wake, work, duty))) await carryOut(wake, work, duty)
      } catch (error) {
        // The next start goes on with it. What belongs to another time is never tried again.
        if (!isStopping && codeOf(error) !== 'STALE_LOCAL_EPOCH') giveUpForNow(wake, duty, error)
      } finally {
        leave()
      }
      if (works.getWake(wakeId)?.status === 'done') await removeTraces(wake)
      return true
    },
  }
}

const isAgreed = ({ inputEventIds: [cause] }: Wake) => cause?.startsWith('agreement:') ?? false
