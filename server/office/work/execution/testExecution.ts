/*
 * Sets up a whole work execution for tests: store, execution and recovery are the real ones, on
 * top of the routines' own test set-up, while deliveries, datasets, staff, active conversations
 * and transcripts are plain maps and arrays. The needs handed to the execution read these at the
 * time of each call, so a test steers what happens by changing what it got back. A test either
 * accepts a work and leaves it without a run, or begins it, which also queues the agent's turn,
 * binds a run and enqueues it. A declaring turn then writes its delivery and submission before it
 * gives its last word.
 */
import type { Submission } from '../../../../contracts/work/submission.ts'
import { parseSubmission } from '../../../../contracts/work/submission.ts'
import { createRunCapabilities } from '../../../agent/runs/request/runCapabilities.ts'
import type { ActiveConversation } from '../../../agent/runs/turn/runControl.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { createTestRoutines, says, type TestTurn } from '../../routines/testRoutines.ts'
import { createWorkStore, type WorkStore } from '../store/index.ts'
import { contract, scope } from '../store/testStore.ts'
import { createExecution, type ExecutionNeeds } from './index.ts'
import { createRecovery } from './recovery.ts'

type Wishes = Partial<Parameters<WorkStore['acceptWork']>[0]>

/** What the records of the deliveries tell of one request. */
interface TestDelivery {
  /**
   * The run that published it; the listing for a run goes by this, so a different one here makes
   * it the delivery of another run.
   */
  runId: string
  deliveryId: string
  revision: number
  /**
   * Left out, it counts as published, both when a run's deliveries are listed and when a request
   * is looked up.
   */
  status?: 'published' | 'pending' | 'failed'
}

/**
 * The base of a declared submission; fields that a test gives are laid over it.
 */
export const DONE = { outcome: 'completed', summary: '三个部门都汇总好了' } as const

/** Works that are carried through on real databases and the real queue, by an agent that does what the test says. */
export async function createTestExecution(variables: Variables = {}) {
  const it = createTestRoutines(variables)
  const { env, clock } = it
  const store = createWorkStore(env, { companion: { nudgeTouchpoints() {} } }, clock)
  const deliveries = new Map<string, TestDelivery>()
  const active: ActiveConversation[] = []
  const datasets = new Map<string, { revision: number; status: string }>()
  const listeners = new Set<(datasetId: string) => unknown>()
  const staff: { id: string; status?: 'retired' }[] = []
  // Read anew at each call. Accepted works carry the epoch of the scope, so a changed `localEpoch`
  // here moves the host on and leaves those works behind in the old one.
  const state = { localEpoch: scope.localEpoch, owner: 1, keepsPrompts: true }
  /** What the agent has kept of each session. */
  const transcripts = new Map<string, Record<string, unknown>[]>()
  // The epoch check passes whatever `state.localEpoch` says.
  const capabilities = createRunCapabilities({ identity: { assertCurrentEpoch: () => null as never } })
  const listRunDeliveryRefs = (_projectName: string, runId: string) =>
    [...deliveries.values()]
      .filter((each) => each.runId === runId && (each.status ?? 'published') === 'published')
      .map(({ deliveryId, revision }) => ({ deliveryId, revision, title: deliveryId, kind: 'publish' }))

  const needs: ExecutionNeeds = {
    catalogue: it.needs.catalogue,
    datasets: {
      getDataset: (id) => (datasets.get(String(id)) ?? null) as never,
      // Changing the map of datasets calls nobody: a test has to call the listeners itself.
      onDatasetRevisionChanged(listener) {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    },
    deliveries: {
      listRunDeliveryRefs: listRunDeliveryRefs as never,
      listSessionDeliveryRefs: () => [],
      // Finds pending and failed ones too, which the listing for a run leaves out. The map's key
      // is the request id, not the delivery id.
      getDeliveryRequestStatus: (_projectName, requestId) => {
        const found = deliveries.get(requestId)
        return (
          found ? { ...found, status: found.status ?? 'published', title: '周汇总', error: null } : null
        ) as never
      },
    },
    employees: { listEmployees: async () => staff as never },
    identity: { currentEpoch: () => ({ localEpoch: state.localEpoch }) as never },
    progress: it.needs.progress,
    routines: {
      ...it.routines,
      prepareRoutineRunUser: async () => ({ userId: state.owner, userContext: { id: state.owner } }) as never,
    },
    runs: {
      ...it.needs.runs,
      ...capabilities,
      isBarred: () => false,
      // Hands out the array itself, so a conversation that a test pushes later is seen at the next
      // call.
      listActiveConversations: () => active,
      runCommand: (request, sink) =>
        it.needs.runs.runCommand(request, {
          send(frame) {
            const { type, sessionId } = JSON.parse(String(frame))
            // The prompt is kept before the frame goes on, so that whoever reacts to the new
            // session already finds it in the transcript. With `keepsPrompts` off the session
            // reads as having no entries.
            if (type === 'session-created' && state.keepsPrompts) {
              const timestamp = new Date(clock.now()).toISOString()
              const entry = { sessionId, timestamp, message: { role: 'user', content: request.command } }
              transcripts.set(sessionId, [...(transcripts.get(sessionId) ?? []), entry])
            }
            sink.send(frame)
          },
        }),
    },
    sessions: {
      getRecentSessionMessages: async (_, sessionId) => ({
        entries: transcripts.get(sessionId) ?? [],
        truncated: false,
      }),
      setSessionDisplayNameIfAbsent: async () => true,
      setSessionOriginIfAbsent: async () => true,
    },
  }
  const execution = createExecution(env, needs, { store, clock })
  const recovery = createRecovery(env, needs, {
    store,
    clock,
    ...execution,
    handoff: { prepareAcceptedHandoff: async () => {}, cleanupHandoffStaging: async () => 0 },
  })
  const { fullPath } = it.addWorkspace('finance')
  // Registered before the runtime starts, so that no delegated run is taken up while there is no
  // executor for it.
  it.routines.registerDelegatedRunExecutor(execution.executor)
  await it.routines.startTaskRuntime()
  let count = 0

  const accept = (wishes: Wishes = {}) => {
    // Counts up, so that each accepted work comes from a request of its own: `request-1`, then
    // `request-2`. Wishes are spread last and replace whole fields: a given `target` has to be
    // complete.
    const request = `request-${++count}`
    return store.acceptWork({
      scope,
      origin: { workspaceId: 'mivo', conversationId: 'origin-1', requestRef: request },
      requestFingerprint: 'fingerprint',
      title: '周汇总',
      target: { workspaceId: 'finance', projectName: 'finance', executor: { kind: 'workspace' } },
      approvalPreset: 'auto',
      contract,
      contractHash: 'hash-1',
      inputs: [],
      ...wishes,
    }).work
  }

  return {
    ...it,
    store,
    execution,
    recovery,
    needs,
    capabilities,
    deliveries,
    datasets,
    listeners,
    active,
    staff,
    state,
    accept,
    rows: it.routines.getRunStore(fullPath),
    phaseOf: (workId: string) => store.getWorkForHost(workId)!.phase,
    /** Accepts a work and orders its run, as the service does. */
    async begin(turn: TestTurn | null, wishes: Wishes = {}) {
      const { workId, target } = accept(wishes)
      // Pushed before the run is enqueued, or the agent could be asked before it knows what to do.
      // Null adds no turn.
      if (turn) it.turns.push(turn)
      const runId = `run-${workId}`
      // Bound first, as the recovery does it: the enqueued work must already know its run.
      const work = store.bindQueuedRun(workId, { workspaceId: target.workspaceId, runId })
      await execution.runs.enqueue(work, runId)
      return { workId, runId }
    },
    /** What the employee hands in with its tool, before its last word. */
    declares:
      (
        submission: Partial<Submission>,
        delivered: Partial<TestDelivery> | null = {},
        then = says('Done'),
      ): TestTurn =>
      (request, tell) => {
        const runId = request.clientRequestId!
        // Looks in `finance` only, so a work that was accepted for another workspace can't use
        // this turn.
        const work = store.findWorkByRunForHost({ workspaceId: 'finance', runId })!
        const requestId = `request-of-${runId}`
        // For run `run-w1` this records `d-run-w1`, revision 1, under `request-of-run-w1`. With
        // null nothing is recorded and the submission names no outputs; a `delivered` status of
        // `pending` still names the output, but its delivery isn't out yet.
        if (delivered)
          deliveries.set(requestId, { runId, deliveryId: `d-${runId}`, revision: 1, ...delivered })
        const outputs = delivered ? [{ key: 'report', deliveryRequestId: requestId }] : []
        const body = parseSubmission({ ...DONE, outputs, ...submission })
        // Carries the hash of the contract as the work has it now, not the one it was accepted
        // with.
        store.appendSubmission({ workId: work.workId, runId, contractHash: work.contractHash, body })
        return then(request, tell)
      },
  }
}

export type TestExecution = Awaited<ReturnType<typeof createTestExecution>>
