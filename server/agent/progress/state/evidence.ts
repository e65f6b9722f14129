import { progressConditionsPass } from '../skills/progressConditions.ts'
import { findStep } from './plans.ts'
import type { ProgressEvent, ProgressEventData } from './progressEvent.ts'
import {
  type Evidence,
  entryOf,
  type Plan,
  type ProgressIssue,
  type ProgressState,
  type Step,
  type ToolBinding,
} from './progressState.ts'

/** A look that finds nothing is no failure of the work. */
const HARMLESS_CATEGORIES: readonly string[] = ['read', 'web', 'ask', 'plan', 'skill']

/** The page shows no more of them. */
const LOOSE_FACT_LIMIT = 20

type FactType = 'fact.tool' | 'fact.file' | 'fact.script' | 'fact.artifact'

export function addFact<Type extends FactType>(
  state: ProgressState,
  event: ProgressEvent<Type>,
  details: Pick<Evidence, 'fileVersion' | 'artifactType'> = {},
): void {
  const { toolUseId, ref, activity } = event.data
  const kind = event.type.slice('fact.'.length) as Evidence['kind']
  const binding = entryOf(state.bindings, toolUseId)
  const step = findStep(state, binding?.stepId)
  if (binding && event.type === 'fact.tool') makeGood(step ?? state.runtime, binding)
  if (step) {
    step.completion.evidence.push({ kind, ref, activity, eventSeq: state.seq, stale: false, ...details })
    judgeSteps(state)
    return
  }
  const isDelegated = !!binding && (!!binding.parentToolUseId || binding.category === 'subtask')
  const place = isDelegated ? 'delegated' : 'unattributed'
  state.runtime[place] = [
    ...(state.runtime[place] ?? []),
    { kind, ref, toolUseId, line: binding?.line ?? null, activity, at: event.at },
  ].slice(-LOOSE_FACT_LIMIT)
}

export function addFailure(
  state: ProgressState,
  { toolUseId, line, error }: ProgressEventData['fact.fail'],
): void {
  const binding = entryOf(state.bindings, toolUseId)
  if (binding && HARMLESS_CATEGORIES.includes(binding.category)) return
  const step = findStep(state, binding?.stepId)
  // A sub-agent answers for its own calls; its launch fails when it does.
  if (!step && binding?.parentToolUseId) return
  const issue: ProgressIssue = {
    kind: step?.completion.claimed ? 'blocked' : 'recoverable',
    toolUseId,
    work: binding ? workOf(binding) : null,
    line,
    error,
  }
  if (step) step.issue = issue
  else state.runtime.issue = issue
}

export function invalidateEvidence(
  state: ProgressState,
  { kind, ref }: ProgressEventData['fact.invalidate'],
): void {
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

function judge(state: ProgressState, plan: Plan, step: Step): Step['completion']['verified'] {
  const stages = entryOf(state.skillInstances, step.skillInstanceId)?.contract.stages
  const done = stages?.find(({ id }) => id === step.stageId)?.done
  const isValid = (item: Evidence) => !item.stale && item.eventSeq > step.evidenceAfterSeq
  if (done && progressConditionsPass(done, evidenceBelow(plan, step).filter(isValid))) return 'contract'
  return step.completion.evidence.some((item) => item.activity && isValid(item)) ? 'activity' : 'none'
}

/** What was seen of a step and of everything below it. */
function evidenceBelow(plan: Plan, step: Step): Evidence[] {
  const family = [step]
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
