/*
 * Turns the state of a conversation into the picture that the page shows, without changing that
 * state. The steps and the waits that can still be shown are picked first, because the overall
 * status, the headline and the summary are all worked out from them. The result shares objects
 * with the state, such as blocks and decisions, so whoever receives it must not alter them. A turn
 * whose process died is projected as usual and then passed through the last function here.
 */
import {
  type Change,
  type Decision,
  entryOf,
  type LooseFact,
  type Plan,
  type ProgressState,
  type Step,
  VERIFIED_TIERS,
  type Wait,
} from './progressState.ts'

/**
 * Limits both the changes and the evidence of each step to their latest entries; the state itself
 * keeps more.
 */
const RECENT = 20
const FAILED_OUTCOMES: readonly unknown[] = ['blocked', 'error', 'failed']

type ProgressSemantic = 'cancelled' | 'waiting_user' | 'blocked' | 'done' | 'working' | 'preparing'

/** What the page shows of a turn. */
export type ProgressProjection = ReturnType<typeof projectProgress>

/** With an executor, decisions that another server process waited for are left out: nobody takes their answer. */
export function projectProgress(state: ProgressState, { executor }: { executor?: string } = {}) {
  // A plan that is dormant or archived still shows its head, but none of its steps.
  const plan = entryOf(state.plans, state.currentPlanId) ?? null
  const steps = plan?.status === 'active' ? shownSteps(plan) : []
  const waits = state.waits.flatMap((wait) => openWait(state, wait, executor) ?? [])
  // Looked up among the shown steps, so a current step that was removed counts as none, and the
  // step number skips removed ones.
  const current = steps.find((step) => step.id === plan?.currentStepId)
  const { runtime } = state
  // While the turn runs, time is measured to its last update and not to the clock. Started at 1000
  // and updated at 4000 gives 3000 ms; without a start it gives 0.
  const end = state.endedAt ?? runtime.updatedAt ?? state.startedAt ?? 0
  return {
    version: state.version,
    scope: { conversationId: state.conversationId, currentRunId: state.runId },
    seq: state.seq,
    semantic: semanticOf(state, waits.length > 0, isBlocked(state, steps)),
    headline: current?.activeForm || current?.title || runtime.line || '正在准备',
    plan: plan && planHead(state, plan),
    steps,
    currentStepId: current?.id ?? null,
    currentStepNumber: current ? steps.indexOf(current) + 1 : null,
    panel: steps.length >= 2,
    summary: summaryOf(state, steps),
    capabilities: state.capabilities,
    waits,
    blocks: state.blocks,
    changes: state.changes.slice(-RECENT) as readonly Change[],
    runtime: {
      unattributed: [] as LooseFact[],
      delegated: [] as LooseFact[],
      ...runtime,
      elapsedMs: end - (state.startedAt ?? end),
    },
    startedAt: state.startedAt,
    endedAt: state.endedAt,
    promise: state.promise,
  }
}

function shownSteps(plan: Plan) {
  // The filter makes a new array, which is why sorting it leaves the order in the plan untouched.
  return plan.steps
    .filter((step) => !step.removed)
    .sort((one, other) => one.order - other.order)
    .map(({ evidenceHistory: _, ...step }) => ({
      ...step,
      completion: { ...step.completion, evidence: step.completion.evidence.slice(-RECENT) },
    }))
}

type ShownStep = Omit<Step, 'evidenceHistory'>

function planHead(state: ProgressState, { steps: _, ...plan }: Plan) {
  const skillInstances = plan.skillInstances.flatMap((id) => {
    const instance = entryOf(state.skillInstances, id)
    if (!instance) return []
    const { contract: _, ...head } = instance
    return [head]
  })
  return { ...plan, skillInstances }
}

/** A decision that can still be answered stands for its wait. */
function openWait(state: ProgressState, wait: Wait, executor: string | undefined): Wait | Decision | null {
  if (!wait.owned) return wait
  const decision = entryOf(state.decisions, wait.id)
  // A settled decision is no longer a wait, even if its entry were still in the list.
  if (!decision || decision.resolution) return null
  return executor === undefined || decision.owner.executor === executor ? decision : null
}

function isBlocked(state: ProgressState, steps: readonly ShownStep[]): boolean {
  // A recoverable failure blocks only once the turn has ended: until then a later success may make
  // it good.
  const hasEnded = state.endedAt !== null
  return (
    state.blocks.length > 0 ||
    steps.some(({ issue }) => issue?.kind === 'blocked' || (hasEnded && issue?.kind === 'recoverable')) ||
    (hasEnded && !!state.runtime.issue)
  )
}

/**
 * The first match wins. A cancelled turn stays cancelled whatever is open, and an open question
 * outranks a failure, since the user can act on it.
 */
function semanticOf(state: ProgressState, isWaiting: boolean, isStuck: boolean): ProgressSemantic {
  if (state.outcome === 'cancelled') return 'cancelled'
  if (isWaiting) return 'waiting_user'
  if (isStuck || FAILED_OUTCOMES.includes(state.outcome)) return 'blocked'
  if (state.endedAt !== null) return 'done'
  return state.runtime.started ? 'working' : 'preparing'
}

/** How many steps the turn completed, and how far they can be believed. */
function summaryOf(state: ProgressState, steps: readonly ShownStep[]) {
  // Steps completed in earlier turns of the same plan are shown but not counted here.
  const done = steps.filter((step) => step.state === 'completed' && step.runIds.includes(state.runId ?? ''))
  const tiers = VERIFIED_TIERS.map((tier) => [
    tier,
    done.filter(({ completion }) => completion.verified === tier).length,
  ])
  return {
    completed: done.length,
    ...(Object.fromEntries(tiers) as Record<(typeof VERIFIED_TIERS)[number], number>),
  }
}

/**
 * A turn that ended with its process has told nobody of its end. Without this it would be shown as working for
 * ever. Only for a turn that runs nowhere.
 */
export function showCutOff<Shown extends ProgressProjection>(turn: Shown): Shown {
  // Handed back unchanged when the end is known or no turn was ever begun.
  if (turn.endedAt !== null || turn.scope.currentRunId === null) return turn
  const block = { id: 'cut-off', source: 'recovery', toolUseId: null, stepId: null }
  return {
    ...turn,
    semantic: 'blocked',
    waits: [],
    blocks: [...turn.blocks, { ...block, line: '服务在处理这条消息时停止了' }],
    endedAt: turn.runtime.updatedAt ?? turn.startedAt,
  }
}
