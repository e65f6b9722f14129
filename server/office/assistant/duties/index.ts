/*
 * Puts the duties and their helpers together and returns them as one object. One database, one set
 * of facts, works and work turns is created first and handed on, so that the duties, notices,
 * interactive turns, tools and waker share their state. The waker is also given the recovery of
 * attempts and playbook facts, the sweep and the wakes. When a conversation or a workspace
 * departs, the works tied to it are set back here, and identity blocks and follow-ups are opened
 * and closed by their keys.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Database } from '../../../base/data/databases.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { AiHealth } from '../aiHealth.ts'
import type { OwnTurns } from '../ownTurns.ts'
import { createAgreements } from './agreements.ts'
import { type AiAvailabilityNeeds, aiAvailabilityDuty, createAiUnavailableReason } from './aiAvailability.ts'
import { type ChangeOwnership, type ChangeOwnershipNeeds, createChangeOwnership } from './changeOwnership.ts'
import { createDelegatedWorkDuty, type DelegatedWorkNeeds } from './delegatedWork.ts'
import { createDutyConversations, type SessionVisibility } from './dutyConversations.ts'
import { createDutyRuns, type DutyRunsNeeds } from './dutyRuns.ts'
import { createDutyRoutes, type DutyStatusNeeds } from './dutyStatus.ts'
import { createDutyTable } from './dutyTable.ts'
import { createDutyTools, type DutyTools } from './dutyTools.ts'
import { createFactJournals, type FactJournals, type FactJournalsNeeds } from './factJournals.ts'
import { createFacts, type Facts } from './facts.ts'
import { createRecoverFinishedAttempts, type FinishedAttemptsNeeds } from './finishedAttempts.ts'
import {
  createInteractiveTurns,
  type InteractiveTurns,
  type InteractiveTurnsNeeds,
} from './interactiveTurns.ts'
import { createMailBindingDuty, type MailBindingNeeds } from './mailBinding.ts'
import { createNotices } from './notices.ts'
import { createPlaybookFacts, type PlaybookFacts, type PlaybookFactsNeeds } from './playbookFacts.ts'
import { createPlaybookMaintenanceDuty, type PlaybookMaintenanceNeeds } from './playbookMaintenance.ts'
import { createPlaybookTalks, type PlaybookTalks, type PlaybookTalksNeeds } from './playbookTalks.ts'
import { createProactiveDatabase } from './proactiveDatabase.ts'
import { createRoutineWatchDuty, ROUTINE_DUTY, type RoutineWatchNeeds } from './routineWatch.ts'
import { createSweepDuties } from './sweep.ts'
import { createWaker, type Waker, type WakerNeeds } from './waker.ts'
import { createWakes, type WakesNeeds } from './wakes.ts'
import { createWorks } from './works.ts'
import { createWorkTurns } from './workTurns.ts'

/**
 * One object meets the needs of all the parts, so `needs` is passed on whole and each part's own
 * type limits what it may use.
 */
export type DutiesNeeds = AiAvailabilityNeeds &
  ChangeOwnershipNeeds &
  DelegatedWorkNeeds &
  DutyRunsNeeds &
  DutyStatusNeeds &
  FactJournalsNeeds &
  FinishedAttemptsNeeds &
  InteractiveTurnsNeeds &
  MailBindingNeeds &
  PlaybookFactsNeeds &
  PlaybookMaintenanceNeeds &
  PlaybookTalksNeeds &
  RoutineWatchNeeds &
  WakerNeeds &
  WakesNeeds

/** What the assistant looks after by itself: it speaks up once, to the right person, and is silent otherwise. */
export interface Duties
  extends ChangeOwnership,
    SessionVisibility,
    InteractiveTurns,
    Waker,
    DutyTools,
    PlaybookTalks,
    PlaybookFacts,
    Pick<FactJournals, 'flushFactJournal'> {
  getProactiveDb(): Database
  /** Why nothing can be looked after. Never fails: people sign in on the way. */
  recordIdentityBlock(code: string, epoch?: string): void
  /** It stands in nobody's way any more. */
  resolveIdentityBlock(code: string, epoch: string): void
  recordLocalFact: Facts['recordLocalFact']
  aiUnavailableReason: ReturnType<typeof createAiUnavailableReason>
  /** The user has seen how a delegated work has ended. */
  closeFollowup(work: { localEpoch: string; workId: string }): Promise<void>
  /** When they have; null as long as there is something to tell them. */
  followupClosedAt(work: { localEpoch: string; workId: string }): string | null
  routes: FastifyPluginAsync
}

export function createDuties(
  env: Environment,
  needs: DutiesNeeds,
  { ownTurns, aiHealth }: { ownTurns: OwnTurns; aiHealth: AiHealth },
): Duties {
  const { departures, log } = env
  const database = createProactiveDatabase(env)
  const { prepare } = database
  // The methods are called on `needs.identity` itself each time. That keeps their `this`, even
  // where these two functions are spread into other objects, as for the duties below.
  const identity = {
    assertCurrentEpoch: (epoch: string | null | undefined) => needs.identity.assertCurrentEpoch(epoch),
    currentEpoch: () => needs.identity.currentEpoch(),
  }
  const facts = createFacts(database, identity)
  // One instance for all parts: a user's turn on a work can hold off another only if both enter
  // through the same object.
  const workTurns = createWorkTurns()
  const conversations = createDutyConversations(database, log, identity)

  // `duties` is declared further down and needs `agreements`, which needs `works`. The arrow
  // function breaks that circle by reading `duties` only when called; a call before the table
  // exists would throw.
  const works = createWorks(database, identity, { getDuty: (id) => duties.getDuty(id) })
  const agreements = createAgreements(database, identity, works)
  // Kept in a constant of its own, because the keys of follow-ups are built from its id.
  const delegatedWork = createDelegatedWorkDuty(needs)
  const duties = createDutyTable([
    createPlaybookMaintenanceDuty(env, needs, { ...facts, ...agreements, ...identity }),
    createMailBindingDuty(needs, { ...facts, ...agreements, ...identity }),
    createRoutineWatchDuty(log, needs, database, facts, agreements),
    aiAvailabilityDuty,
    delegatedWork,
  ])
  const notices = createNotices(database, duties, works)
  // `recordIdentityBlock` is a function declaration and so can be passed before its place in the
  // text. It uses `prepare`, which has to be set by the time it is called.
  const playbookFacts = createPlaybookFacts(env, needs, database, {
    recordIdentityBlock,
    facts,
    works,
    workTurns,
  })
  // Only the flushing is handed to callers of the duties; the recovery goes to the waker alone.
  const { flushFactJournal, recoverPlaybookFacts } = createFactJournals(env, needs, playbookFacts)
  const parts = { agreements, conversations, database, duties, facts, notices, works, workTurns }
  const runs = createDutyRuns(log, needs, database, { conversations, ownTurns })

  const aiUnavailableReason = createAiUnavailableReason(database, needs, aiHealth)

  departures.conversation.add(({ sessionIds }) =>
    database.forget(() => {
      for (const sessionId of sessionIds) forgetConversation(sessionId)
    }),
  )
  departures.workspace.add(({ projectName }) => database.forget(() => forgetRoutinesOf(projectName)))

  /** Those of a later workspace of this name may have the same ids, and haven't failed yet. */
  function forgetRoutinesOf(projectName: string): void {
    // The works are found by joining on the routine's location, so this has to be read before the
    // locations are deleted. `all` gives the whole list first, and the loop can then change the
    // same tables.
    const failed = prepare<{ workKey: string }>(
      `SELECT workKey FROM mivo_work JOIN mivo_routine_locations ON catalogId = subjectKey
       WHERE dutyId = '${ROUTINE_DUTY}' AND projectName = ?`,
    ).all(projectName)
    for (const { workKey } of failed) {
      prepare('DELETE FROM mivo_agreements WHERE workKey = ?').run(workKey)
      // A wake that is running keeps its row; those in any other status go.
      prepare(`DELETE FROM mivo_wakes WHERE workKey = ? AND status <> 'running'`).run(workKey)
      // Events taken in for the old workspace would otherwise still be there as input when a work
      // with the same key is used again.
      prepare(`UPDATE mivo_work SET inputEventIds = '[]' WHERE workKey = ?`).run(workKey)
      // The work's row stays, but without a conversation, without a next wake and as done.
      const rest = { conversationId: null, visibility: 'internal', nextWakeAt: null, state: 'done' } as const
      works.updateWork(workKey, rest)
    }
    // Comes last, since the query above reaches the works through these rows.
    prepare('DELETE FROM mivo_routine_locations WHERE projectName = ?').run(projectName)
  }

  // Clears what is kept of a conversation the user has removed. Attempts lose both the id and the
  // result under each id it went by, while the work is set back only if it still points to one of
  // them. A session that `forgetSession` doesn't know changes nothing here.
  function forgetConversation(sessionId: string): void {
    const gone = conversations.forgetSession(sessionId)
    if (!gone) return
    const { workKey, ids } = gone
    for (const id of ids) {
      prepare('UPDATE mivo_attempts SET conversationId = NULL, result = NULL WHERE conversationId = ?').run(
        id,
      )
    }
    const conversationId = works.getWork(workKey)?.conversationId
    // The work may have moved on. With the ids 'a' and 'b' gone and the work now at 'c', its
    // agreements and next wake belong to 'c' and must stay.
    if (!conversationId || !ids.includes(conversationId)) return
    prepare('DELETE FROM mivo_agreements WHERE workKey = ?').run(workKey)
    // The next time that there is something to tell, a new one begins.
    works.updateWork(workKey, { conversationId: null, visibility: 'internal', nextWakeAt: null })
  }

  // A block with the same code and epoch has one row: a repeat renews its time and clears
  // `resolvedAt`, which opens it again. A failure to write ends in the log, as the caller must not
  // fail over it.
  function recordIdentityBlock(code: string, epoch = ''): void {
    try {
      prepare(
        `INSERT INTO mivo_identity_blocks (code, localEpoch, recordedAt) VALUES (?, ?, ?)
         ON CONFLICT (code, localEpoch) DO UPDATE SET recordedAt = excluded.recordedAt, resolvedAt = NULL`,
      ).run(code, epoch, new Date().toISOString())
    } catch (error) {
      log.warn('[MivoEvents] identity block not recorded:', code, messageOf(error))
    }
  }

  // Gives the work's key, which has to match the one under which `works` holds it. Epoch 'e1' and
  // work 'w7' give 'e1/w7/' followed by the id of the duty.
  const followupOf = ({ localEpoch, workId }: { localEpoch: string; workId: string }) =>
    `${localEpoch}/${workId}/${delegatedWork.id}`

  return {
    getProactiveDb: database.open,
    recordIdentityBlock,
    // Only an open block is given a time, so a second call leaves the first one as it was.
    resolveIdentityBlock(code, epoch) {
      database.forget(() => {
        prepare(
          'UPDATE mivo_identity_blocks SET resolvedAt = ? WHERE code = ? AND localEpoch = ? AND resolvedAt IS NULL',
        ).run(new Date().toISOString(), code, epoch)
      })
    },
    ...playbookFacts,
    flushFactJournal,
    ...createPlaybookTalks(needs, parts),
    recordLocalFact: facts.recordLocalFact,
    aiUnavailableReason,

    // Null also stands for a work that doesn't exist.
    followupClosedAt: (work) => works.getWork(followupOf(work))?.userClosedAt ?? null,
    async closeFollowup(work) {
      const workKey = followupOf(work)
      if (!works.getWork(workKey)) return
      const userClosedAt = new Date().toISOString()
      // The reason and its clock go together with the closing, so nothing is left that obliges the
      // assistant to speak of this work. Closing twice moves the time to the later call.
      works.updateWork(workKey, { userClosedAt, mustReason: null, mustClockAt: null })
      notices.resolveFallbackNotice(workKey)
    },

    ...conversations,
    ...createChangeOwnership(needs, database, parts),
    ...createInteractiveTurns(needs, parts),
    ...createDutyTools(identity, parts),
    ...createWaker(env, needs, {
      ...parts,
      aiUnavailableReason,
      recoverFinishedAttempts: createRecoverFinishedAttempts(needs, database),
      recoverPlaybookFacts,
      sweepDuties: createSweepDuties(parts),
      wakes: createWakes(log, needs, { ...parts, runs }),
    }),
    routes: createDutyRoutes(needs, database, parts),
  }
}
