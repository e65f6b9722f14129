import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { vi } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import type { Workspace } from '../../../workspaces/catalogue/index.ts'
import { createTestRoutines } from '../../routines/testRoutines.ts'
import { createAgreements } from './agreements.ts'
import type { ContactDecision } from './contactDecision.ts'
import { createDelegatedWorkDuty } from './delegatedWork.ts'
import { createDutyConversations } from './dutyConversations.ts'
import type { DutyResult, DutyRuns } from './dutyRuns.ts'
import { createDutyTable } from './dutyTable.ts'
import { createFacts } from './facts.ts'
import { createMailBindingDuty } from './mailBinding.ts'
import { createNotices } from './notices.ts'
import { createPlaybookMaintenanceDuty } from './playbookMaintenance.ts'
import { createProactiveDatabase } from './proactiveDatabase.ts'
import { createRoutineWatchDuty } from './routineWatch.ts'
import { createSweepDuties } from './sweep.ts'
import { createWakes } from './wakes.ts'
import { createWorks } from './works.ts'
import { createWorkTurns } from './workTurns.ts'

/** The duties with real databases, and with a model that says what it is told to. The time stands until it passes. */
export function createTestDuties() {
  const it = createTestRoutines()
  const { env, clock, routines } = it
  // Only `Date` is faked. Timers and promises run as usual, so awaiting real file and database
  // work doesn't hang.
  vi.useFakeTimers({ toFake: ['Date'], now: clock.now() })
  const localEpoch = randomUUID()
  const held = {
    mailbox: null as { bindingId: string; address: string; status: string; errorCode: string | null } | null,
    delegated: {} as Record<string, object>,
    blocker: null as object | null,
    /** Whether the user is still being welcomed. */
    isWelcomed: true,
    hasComeIn: true,
    /** Whether the organisation's playbook stands here. */
    isPlaybookApplied: false as boolean | null,
    /** Each time that a model is asked: what it decides, or a failure. */
    answers: [] as (ContactDecision | null | Error)[],
    asked: [] as { trigger: string; session: string | null }[],
    pushed: [] as unknown[],
    deleted: [] as string[],
  }
  const identity = {
    // Fails with the code that the waker lets through, so a test can pass a foreign epoch and see
    // the real refusal.
    assertCurrentEpoch(epoch: unknown) {
      if (epoch !== localEpoch) throw new AppError('STALE_LOCAL_EPOCH', 'STALE_LOCAL_EPOCH')
      return { localEpoch }
    },
    localScope: () => ({
      identity: { companyId: 'c-1', orgId: 'org-1', sub: 'm-1', employeeId: null, instanceId: 'i-1' },
      binding: { localEpoch, bindingId: null },
    }),
    currentEpoch: () => ({ localEpoch, instanceId: 'i-1' }),
    boundUserFor: () => ({ id: 1 }),
  } as never
  // The catalogue hands out this very array, so a workspace that `addRoutines` pushes is visible
  // to the next `reconcile`.
  const workspaces: Workspace[] = []
  const catalogue = { listProjectsMetadata: async () => workspaces, broadcastProjectsUpdated: async () => {} }

  const database = createProactiveDatabase(env)
  const facts = createFacts(database, identity)
  // `duties` is declared further down, because some duties need the agreements, which need the
  // works. The arrow function puts off the lookup; calling `getDuty` before that declaration has
  // run would throw.
  const works = createWorks(database, identity, { getDuty: (id) => duties.getDuty(id) })
  const agreements = createAgreements(database, identity, works)
  const conversations = createDutyConversations(database, env.log, identity)
  const mail = { resolveMailBinding: () => held.mailbox as never, AUTH_ERROR_MESSAGES: {} }
  const store = {
    getWorkForHost: (id: string) => held.delegated[id] ?? null,
    getOpenBlocker: () => held.blocker,
  }
  const mailDuty = createMailBindingDuty(
    { catalogue, mail, routines },
    { ...facts, ...agreements, assertCurrentEpoch: () => {} },
  )
  const routineDuty = createRoutineWatchDuty(
    env.log,
    { catalogue, identity, routines },
    database,
    facts,
    agreements,
  )
  const workDuty = createDelegatedWorkDuty({ work: { continuousWorkStore: store as never } })
  const playbooks = {
    loadPlaybook: () => Promise.reject(new Error('None')),
    readPlaybookAppliedSync: () => held.isPlaybookApplied,
    inspectPlaybookApplication: async () => ({}),
  }
  const playbookDuty = createPlaybookMaintenanceDuty(
    env,
    {
      academy: { isVoyageBuilding: async () => false },
      identity,
      onboarding: {
        isCeremonyOwed: async () => !held.isWelcomed,
        loadOnboardingState: async () => ({ completed: held.hasComeIn }),
      },
      playbooks,
    },
    { ...facts, ...agreements, assertCurrentEpoch: () => {} },
  )
  const duties = createDutyTable([playbookDuty, mailDuty, routineDuty, workDuty])
  const notices = createNotices(database, duties, works)

  /** As the real ones: what was said is kept for the wake. */
  const results = new Map<string, Partial<Record<'new' | 'continue', DutyResult>>>()
  const runs: DutyRuns = {
    // Plays one model run. The order matters for tests of failure: the start is reported and the
    // question recorded first, then a queued Error is thrown, before a session is registered or a
    // result kept. `findResults` therefore shows nothing for that attempt.
    async runProactive({ work, wake, trigger, session, onStarted }) {
      const runId = randomUUID()
      onStarted(runId)
      held.asked.push({ trigger, session })
      // Answers are used up in order; an empty queue gives a null decision, as if the model had
      // decided nothing.
      const decision = held.answers.shift() ?? null
      if (decision instanceof Error) throw decision
      // A continued run keeps its conversation, a new one gets a fresh id.
      const conversationId = session ?? randomUUID()
      const started = { conversationId, previousId: session, work, wakeId: wake.wakeId, projectName: 'mivo' }
      conversations.registerProactiveSession(started)
      const result = { runId, conversationId, decision, text: '出了点问题', userId: '1' }
      // Merged into what the wake has already, so a 'continue' result doesn't wipe out the 'new'
      // one before it.
      results.set(wake.wakeId, { ...results.get(wake.wakeId), [session ? 'continue' : 'new']: result })
      return result
    },
    findResults: (wakeId) => results.get(wakeId) ?? {},
  }
  // The same objects go to the wakes, to the sweep and to the test, so what a test reads is what
  // they have written.
  const parts = {
    agreements,
    conversations,
    database,
    duties,
    facts,
    notices,
    runs,
    works,
    workTurns: createWorkTurns(),
  }
  const wakes = createWakes(
    env.log,
    {
      catalogue,
      identity,
      progress: { telemetry: { recordProactiveMetric() {} } },
      sessions: { deleteSession: async (_project, id) => void held.deleted.push(id) },
      sockets: { broadcastToUser: (_user, push) => void held.pushed.push(push) },
    },
    parts,
  )
  const sweepDuties = createSweepDuties(parts)

  return {
    ...it,
    ...parts,
    held,
    localEpoch,

    // Adds a workspace with enabled routines whose id is also their name, and returns it with a
    // way to end a run.
    addRoutines(workspace: string, names: string[]) {
      const added = it.addWorkspace(workspace)
      workspaces.push(added)
      const tasks = names.map((id) => ({ id, name: id, enabled: true }))
      const runStore = routines.getRunStore(added.fullPath)
      // Overwrites the task file with just these routines. `routineWatch` reads it at each
      // question, so a test may rewrite it later to disable or remove one.
      writeFileSync(join(added.fullPath, '.task/tasks.json'), JSON.stringify({ tasks }))
      return {
        ...added,
        // Takes a run through its steps, created, running, then ended, with the clock's present
        // time; call `pass()` between a failure and a success to tell them apart.
        end(taskId: string, status: 'success' | 'failed') {
          const { id } = runStore.createRun({ workspaceId: workspace, taskId, triggerType: 'cron' })
          runStore.markRunning(id)
          if (status === 'success') runStore.markSuccess(id)
          else runStore.markFailed(id, '报表库连不上')
        },
      }
    },
    // Both clocks move together: the sweep gets its time from `clock`, other code asks `Date`.
    // Passing 600,000 ms, for example, brings a work that began just before to the sweep's
    // ten-minute deadline.
    pass(milliseconds: number) {
      clock.pass(milliseconds)
      vi.setSystemTime(clock.now())
    },
    /** One beat, without the model. */
    async look(): Promise<void> {
      // Same order as a real beat: facts are forwarded first, then absorbed into works, then
      // swept. Unlike the waker, nothing is caught here, so a duty that throws fails the test.
      for (const { reconcile } of duties.listDuties()) await reconcile?.(localEpoch)
      works.absorbEvents(localEpoch)
      sweepDuties({ localEpoch, aiUnavailable: false, now: clock.now() })
    },
    /** Lets the assistant do what is due. */
    async wake(): Promise<number> {
      const due = works.listDueWakes(localEpoch, clock.now())
      // One after another, so that the queued answers go to the wakes in a known order. The
      // waker's limit on simultaneous runs and its check for a free work don't apply.
      for (const wake of due) await wakes.handle(wake)
      return due.length
    },
    // In order of insertion, so a test can compare the states with the order in which the works
    // arose.
    stateOf: () =>
      database
        .prepare<{ state: string }>('SELECT state FROM mivo_work ORDER BY rowid')
        .all()
        .map(({ state }) => state),
    notices: () => notices.listOpenFallbackNotices(localEpoch).map(({ text }) => text),
    async end() {
      vi.useRealTimers()
      await it.end()
    },
  }
}
