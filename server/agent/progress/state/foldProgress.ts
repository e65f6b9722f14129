/*
 * Turns a stream of progress events into the state of a conversation, one event at a time. Each
 * event is counted, then handled by the rule for its type, which alters the state it is given;
 * that is either a draft or a state the caller owns. Tool calls are bound to the step current at
 * that moment, and later facts, failures and blocks find their step through this binding, so it
 * has to come first. Facts become evidence of a step, after which the steps are judged again, or
 * are kept as loose facts of the turn when there is no step. Plans and their steps are changed by
 * the functions of plans.ts.
 */
import { produce } from 'immer'
import { DECISION_TIMEOUT_MAX } from '../../../../contracts/decisions/decisionTimeouts.ts'
import { progressConditionsPass } from '../skills/progressContract.ts'
import { addTask, currentStep, findStep, replaceTodos, restFinishedPlan, updateTask } from './plans.ts'
import type { ProgressEvent, ProgressEventData, ProgressEventType } from './progressEvent.ts'
import {
  type Evidence,
  entryOf,
  logChange,
  type Plan,
  type ProgressIssue,
  type ProgressState,
  type Step,
  type ToolBinding,
} from './progressState.ts'

/**
 * The state after one more event. It is a new one that shares what didn't change, and can't be altered;
 * `inPlace` changes the given state instead, for whoever has it to himself and many events to go through.
 */
export function foldProgress(
  state: ProgressState,
  event: ProgressEvent,
  { inPlace = false }: { inPlace?: boolean } = {},
): ProgressState {
  if (!inPlace) return produce(state, (draft) => apply(draft, event))
  apply(state, event)
  return state
}

function apply(state: ProgressState, event: ProgressEvent): void {
  // Raised before the rule runs, so evidence and logged changes carry the number of the event that
  // caused them. It counts events of all runs, while runSeqs keeps the last number that each run
  // gave itself.
  state.seq += 1
  state.runSeqs[event.runId] = event.seq
  // An event without a rule still counts and still moves the time below.
  const rule = RULES[event.type] as ((state: ProgressState, event: ProgressEvent) => void) | undefined
  rule?.(state, event)
  // Has to follow the rule: 'run.start' sets the run id and empties the runtime, so a time written
  // earlier would be lost. Events of another run leave the time alone.
  if (event.runId === state.runId) state.runtime.updatedAt = event.at
}

/**
 * The mapped type demands a rule for each event type, so a new type doesn't compile until it has
 * one.
 */
const RULES: { [Type in ProgressEventType]: (state: ProgressState, event: ProgressEvent<Type>) => void } = {
  'run.start'(state, event) {
    const { trigger = null, deliveryRunId, capabilities = null } = event.data
    restFinishedPlan(state)
    // Resets what belongs to a single turn. Plans, bindings, messages, decisions and skill
    // instances stay, because later events may refer to them.
    Object.assign(state, {
      runId: event.runId,
      trigger,
      capabilities,
      startedAt: event.at,
      endedAt: null,
      outcome: null,
      promise: null,
      waits: [],
      blocks: [],
      runtime: {},
    } satisfies Partial<ProgressState>)
    if (deliveryRunId) state.deliveryRunId = deliveryRunId
    else delete state.deliveryRunId
    logChange(state, event, 'run.start', deliveryRunId ? { deliveryRunId } : {})
  },
  'run.promise'(state, event) {
    // The first promise of a turn stands; a second one, or one from another run, changes nothing.
    if (!isCurrent(state, event) || state.promise) return
    const { reach, copy, desktop } = event.data
    state.promise = { reach, copy, desktop, at: event.at }
    logChange(state, event, 'run.promise', { reach })
  },
  'run.end'(state, event) {
    const { outcome, settled = [] } = event.data
    // Emptying the waits below leaves the decisions untouched, so those settled by the end get
    // their resolution here, even when the turn is no longer the current one.
    for (const { id, resolution } of settled) endWait(state, event.at, { id, resolution })
    logChange(state, event, 'run.end', { outcome })
    // A turn that ends late says nothing about the one that runs now.
    if (isCurrent(state, event)) Object.assign(state, { endedAt: event.at, outcome, waits: [] })
  },

  'wait.begin': beginWait,
  'wait.end': (state, event) => endWait(state, event.at, event.data),
  'wait.alias.add': (state, event) => addAlias(state, event.data),
  'wait.alias.remove': removeAlias,
  'wait.deadline': moveDeadline,

  'block.begin'(state, { data }) {
    const { id, line, source = null, toolUseId = null } = data
    // A step named by the event wins over the one its tool call was bound to. Reopening that step
    // later drops the block.
    const stepId = data.stepId ?? entryOf(state.bindings, toolUseId)?.stepId ?? null
    // Beginning a block again under the same id replaces it and puts it last.
    state.blocks = state.blocks.filter((block) => block.id !== id)
    state.blocks.push({ id, line, source, toolUseId, stepId })
  },
  'block.end'(state, { data }) {
    state.blocks = state.blocks.filter((block) => block.id !== data.id)
  },

  runtime(state, event) {
    if (isCurrent(state, event)) Object.assign(state.runtime, event.data)
  },
  'stop.checkpoint'(state, event) {
    state.runtime.stoppedAt = event.at
  },

  'tool.bind'(state, event) {
    // The place is fixed at this moment. When the plan moves on while the call runs, its facts
    // still go to the step that was current when it was bound.
    const { toolUseId, ...binding } = event.data
    state.bindings[toolUseId] = { ...binding, ...placeOf(state, event) }
  },
  'message.bind'(state, event) {
    const { uuid, parts } = event.data
    // Each part gets an object of its own, all with the same place.
    const identities = Array.from({ length: parts }, () => placeOf(state, event))
    state.messages[uuid] = { uuid, identities }
  },

  'fact.tool': (state, event) => addFact(state, event),
  'fact.file': (state, event) => addFact(state, event, { fileVersion: event.data.fileVersion }),
  'fact.script': (state, event) => addFact(state, event),
  'fact.artifact': (state, event) => addFact(state, event, { artifactType: event.data.artifactType }),
  'fact.fail': (state, event) => addFailure(state, event.data),
  'fact.invalidate': (state, event) => invalidateEvidence(state, event.data),

  'plan.step.add': (state, event) => addTask(state, event, event.data, 'plan'),
  'plan.step.update': (state, event) => updateTask(state, event, event.data),
  'plan.todo': (state, event) => replaceTodos(state, event, event.data.todos),

  'skill.engaged'(state, event) {
    const { skillName, contract } = event.data
    // Counted per skill name, so engaging 'report' twice gives 'report:1' and 'report:2'.
    const count = (entryOf(state.skillCounters, skillName) ?? 0) + 1
    state.skillCounters[skillName] = count
    const id = `${skillName}:${count}`
    // The step under way becomes the parent of the steps made for this skill's stages, so their
    // evidence can count for it too.
    const parentStepId = currentStep(state)?.id ?? null
    state.skillInstances[id] = { id, skillName, runId: event.runId, parentStepId, contract }
  },
  'step.accept'(state, { data }) {
    const step = findStep(state, data.stepId)
    if (!step) return
    // Judging again passes over this value; only reopening the step takes it back.
    step.completion.verified = 'accepted'
    step.issue = null
  },
}

/** An earlier turn may still have something to say when the next one runs. */
const isCurrent = (state: ProgressState, { runId }: ProgressEvent) =>
  state.runId === null || state.runId === runId

/**
 * The title is copied as text, so renaming the step later doesn't change what was bound before.
 */
function placeOf(state: ProgressState, { runId }: ProgressEvent) {
  const step = currentStep(state)
  return { runId, stepId: step?.id ?? null, stepTitle: step?.title ?? null }
}

/** A look that finds nothing is no failure of the work. */
const HARMLESS_CATEGORIES: readonly string[] = ['read', 'web', 'ask', 'plan', 'skill']

/** The page shows no more of them. */
const LOOSE_FACT_LIMIT = 20

type FactType = 'fact.tool' | 'fact.file' | 'fact.script' | 'fact.artifact'

function addFact<Type extends FactType>(
  state: ProgressState,
  event: ProgressEvent<Type>,
  details: Pick<Evidence, 'fileVersion' | 'artifactType'> = {},
): void {
  const { toolUseId, ref, activity } = event.data
  // Cuts the prefix off the type: 'fact.file' gives 'file'.
  const kind = event.type.slice('fact.'.length) as Evidence['kind']
  const binding = entryOf(state.bindings, toolUseId)
  const step = findStep(state, binding?.stepId)
  // Only a finished tool call answers a failure, and it looks where addFailure would have put it:
  // on the step, or on the runtime when there is none.
  if (binding && event.type === 'fact.tool') makeGood(step ?? state.runtime, binding)
  if (step) {
    step.completion.evidence.push({ kind, ref, activity, eventSeq: state.seq, stale: false, ...details })
    // All steps are judged, since new evidence can also complete the contract of a step higher up.
    judgeSteps(state)
    return
  }
  // The launch of a sub-agent counts as delegated just like the calls made under it.
  const isDelegated = !!binding && (!!binding.parentToolUseId || binding.category === 'subtask')
  const place = isDelegated ? 'delegated' : 'unattributed'
  state.runtime[place] = [
    ...(state.runtime[place] ?? []),
    { kind, ref, toolUseId, line: binding?.line ?? null, activity, at: event.at },
  ].slice(-LOOSE_FACT_LIMIT)
}

function addFailure(state: ProgressState, { toolUseId, line, error }: ProgressEventData['fact.fail']): void {
  const binding = entryOf(state.bindings, toolUseId)
  if (binding && HARMLESS_CATEGORIES.includes(binding.category)) return
  const step = findStep(state, binding?.stepId)
  // A sub-agent answers for its own calls; its launch fails when it does.
  if (!step && binding?.parentToolUseId) return
  // A step already claimed as completed is blocked at once; otherwise the failure can still be
  // made good until the step is claimed. A call without a binding gives work null, which no later
  // success matches.
  const issue: ProgressIssue = {
    kind: step?.completion.claimed ? 'blocked' : 'recoverable',
    toolUseId,
    work: binding ? workOf(binding) : null,
    line,
    error,
  }
  // There is room for one issue, so a newer failure replaces the older one.
  if (step) step.issue = issue
  else state.runtime.issue = issue
}

function invalidateEvidence(state: ProgressState, { kind, ref }: ProgressEventData['fact.invalidate']): void {
  // Marks evidence in every plan, but not what a reopened step has moved to its history.
  for (const step of Object.values(state.plans).flatMap((plan) => plan.steps)) {
    for (const item of step.completion.evidence) {
      if (item.kind === kind && item.ref === ref) item.stale = true
    }
  }
  judgeSteps(state)
}

/** Says anew how far each step can be believed; what the user has accepted stays accepted. */
function judgeSteps(state: ProgressState): void {
  for (const plan of Object.values(state.plans)) {
    if (plan.status === 'archived') continue
    for (const step of plan.steps) {
      if (!step.removed && step.completion.verified !== 'accepted') {
        step.completion.verified = judge(state, plan, step)
      }
    }
  }
}

/**
 * Tries the contract first, with evidence from the step and all below it. Failing that, only the
 * step's own evidence can show activity. A step without a stage has no conditions and can't reach
 * 'contract'.
 */
function judge(state: ProgressState, plan: Plan, step: Step): Step['completion']['verified'] {
  const stages = entryOf(state.skillInstances, step.skillInstanceId)?.contract.stages
  const done = stages?.find(({ id }) => id === step.stageId)?.done
  // For a step reopened at seq 9, evidence counts from 10 on. The same limit applies to evidence
  // of the steps below it.
  const isValid = (item: Evidence) => !item.stale && item.eventSeq > step.evidenceAfterSeq
  if (done && progressConditionsPass(done, evidenceBelow(plan, step).filter(isValid))) return 'contract'
  return step.completion.evidence.some((item) => item.activity && isValid(item)) ? 'activity' : 'none'
}

/** What was seen of a step and of everything below it. */
function evidenceBelow(plan: Plan, step: Step): Evidence[] {
  const family = [step]
  // The list grows while it is walked, and the loop also visits what was added, so children's
  // children are found without recursion.
  for (const member of family) {
    for (const other of plan.steps) {
      // A step that was taken over may have become its own ancestor.
      if (!other.removed && other.parentId === member.id && !family.includes(other)) family.push(other)
    }
  }
  return family.flatMap((member) => member.completion.evidence)
}

/** A later success at the same kind of work answers a failure. */
function makeGood(place: { issue?: unknown }, binding: ToolBinding): void {
  const issue = place.issue as ProgressIssue | null | undefined
  if (issue?.work === workOf(binding)) place.issue = null
}

/** Connectors do unlike things, so each answers for itself only. */
const workOf = ({ category, toolName }: ToolBinding) => (category === 'other' ? toolName : category)

function beginWait(state: ProgressState, { runId, at, data }: ProgressEvent<'wait.begin'>): void {
  // A wait that arrives after its own turn has ended would never be closed, so it is ignored. So
  // is one whose decision is already known, even if resolved.
  const hasEnded = state.runId === runId && state.endedAt !== null
  if (hasEnded || entryOf(state.decisions, data.id)) return
  const since = data.owner ? data.since : at
  state.waits.push({ id: data.id, line: data.line, since, owned: !!data.owner })
  if (!data.owner) return
  const nothingYet = { aliases: [], inactiveAliases: {}, resolution: null, resolvedAt: null }
  // The empty fields come last and win over anything of that name in the event.
  state.decisions[data.id] = { ...data, ...nothingYet }
}

function endWait(state: ProgressState, at: number, { id, ...result }: ProgressEventData['wait.end']): void {
  state.waits = state.waits.filter((wait) => wait.id !== id)
  const decision = entryOf(state.decisions, id)
  // The first resolution stays; later ends only remove the wait.
  if (decision && !decision.resolution) Object.assign(decision, result, { resolvedAt: at })
}

function addAlias(state: ProgressState, { id, toolUseId }: ProgressEventData['wait.alias.add']): void {
  const decision = entryOf(state.decisions, id)
  if (!decision || decision.aliases.includes(toolUseId)) return
  decision.aliases.push(toolUseId)
  // An alias is either in the list or among the inactive ones with the time it was taken off, so
  // adding it again clears that time.
  delete decision.inactiveAliases[toolUseId]
}

function removeAlias(state: ProgressState, event: ProgressEvent<'wait.alias.remove'>): void {
  const { id, toolUseId } = event.data
  const decision = entryOf(state.decisions, id)
  if (!decision?.aliases.includes(toolUseId)) return
  decision.aliases = decision.aliases.filter((alias) => alias !== toolUseId)
  decision.inactiveAliases[toolUseId] = event.at
}

/** Takes a new deadline only when it can't cut the answer short nor keep the turn waiting for ever. */
function moveDeadline(state: ProgressState, event: ProgressEvent<'wait.deadline'>): void {
  const { id, deadlineAt, clock } = event.data
  const decision = entryOf(state.decisions, id)
  if (!decision || decision.resolution || decision.owner.runId !== event.runId) return
  const { since, timeoutPolicy } = decision
  // With since 1000 and a policy of 60000 ms, a running clock takes no deadline before 61000. A
  // held clock takes any from 1000 on, and both share the upper limit.
  const earliest = clock === 'running' ? since + timeoutPolicy.ms : since
  const isAllowed = clock === 'running' || clock === 'held'
  if (!isAllowed || deadlineAt < earliest || deadlineAt > since + DECISION_TIMEOUT_MAX) return
  decision.deadlineAt = deadlineAt
  decision.clock = clock
}
