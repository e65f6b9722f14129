import { produce } from 'immer'
import { logChange } from './changes.ts'
import { addFact, addFailure, invalidateEvidence } from './evidence.ts'
import { addTask, currentStep, findStep, replaceTodos, restFinishedPlan, updateTask } from './plans.ts'
import type { ProgressEvent, ProgressEventType } from './progressEvent.ts'
import { entryOf, type ProgressState } from './progressState.ts'
import { addAlias, beginWait, endWait, moveDeadline, removeAlias } from './waits.ts'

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
  state.seq += 1
  state.runSeqs[event.runId] = event.seq
  const rule = RULES[event.type] as ((state: ProgressState, event: ProgressEvent) => void) | undefined
  rule?.(state, event)
  if (event.runId === state.runId) state.runtime.updatedAt = event.at
}

const RULES: { [Type in ProgressEventType]: (state: ProgressState, event: ProgressEvent<Type>) => void } = {
  'run.start'(state, event) {
    const { trigger = null, deliveryRunId, capabilities = null } = event.data
    restFinishedPlan(state)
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
    if (!isCurrent(state, event) || state.promise) return
    const { reach, copy, desktop } = event.data
    state.promise = { reach, copy, desktop, at: event.at }
    logChange(state, event, 'run.promise', { reach })
  },
  'run.end'(state, event) {
    const { outcome, settled = [] } = event.data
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
    const stepId = data.stepId ?? entryOf(state.bindings, toolUseId)?.stepId ?? null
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
    const { toolUseId, ...binding } = event.data
    state.bindings[toolUseId] = { ...binding, ...placeOf(state, event) }
  },
  'message.bind'(state, event) {
    const { uuid, parts } = event.data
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
    const count = (entryOf(state.skillCounters, skillName) ?? 0) + 1
    state.skillCounters[skillName] = count
    const id = `${skillName}:${count}`
    const parentStepId = currentStep(state)?.id ?? null
    state.skillInstances[id] = { id, skillName, runId: event.runId, parentStepId, contract }
  },
  'step.accept'(state, { data }) {
    const step = findStep(state, data.stepId)
    if (!step) return
    step.completion.verified = 'accepted'
    step.issue = null
  },
}

/** An earlier turn may still have something to say when the next one runs. */
const isCurrent = (state: ProgressState, { runId }: ProgressEvent) =>
  state.runId === null || state.runId === runId

function placeOf(state: ProgressState, { runId }: ProgressEvent) {
  const step = currentStep(state)
  return { runId, stepId: step?.id ?? null, stepTitle: step?.title ?? null }
}
