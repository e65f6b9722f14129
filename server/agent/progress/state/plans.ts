import type { ProgressEvent, TaskInput } from './progressEvent.ts'
import {
  entryOf,
  logChange,
  type Plan,
  type ProgressState,
  type Step,
  type StepCompletion,
  type StepState,
} from './progressState.ts'

const STEP_STATES: readonly unknown[] = ['pending', 'in_progress', 'completed']

/** The plan that the page shows. */
export function activePlan(state: ProgressState): Plan | undefined {
  // The id may still point to a plan that has since gone dormant, so the status decides.
  const plan = entryOf(state.plans, state.currentPlanId)
  return plan?.status === 'active' ? plan : undefined
}

/**
 * Looks through all plans, archived ones too, since a tool call may be bound to an older step. A
 * null id finds nothing.
 */
export function findStep(state: ProgressState, stepId: string | null | undefined): Step | undefined {
  return Object.values(state.plans)
    .flatMap((plan) => plan.steps)
    .find((step) => step.id === stepId && !step.removed)
}

export const currentStep = (state: ProgressState) => findStep(state, activePlan(state)?.currentStepId)

/** A finished plan steps back for the next turn, which may still take it up again. */
export function restFinishedPlan(state: ProgressState): void {
  const plan = activePlan(state)
  const steps = plan?.steps.filter((step) => !step.removed)
  // A plan whose steps were all removed counts as finished as well.
  if (plan && steps?.every((step) => step.state === 'completed')) plan.status = 'dormant'
}

export function addTask(
  state: ProgressState,
  event: ProgressEvent,
  task: { taskId: string; input: TaskInput },
  source: 'plan' | 'todo',
): void {
  const instance = entryOf(state.skillInstances, event.skillInstanceId)
  const stage = instance?.contract.stages.find(({ id }) => id === event.stageId)
  const plan = ensurePlan(state, event, stage ? 'skill' : source)
  // Adding a task that is already there changes nothing, not even its title.
  if (stepOfTask(plan, task.taskId)) return
  const { subject, content, activeForm, status } = task.input
  const title = stage?.title ?? String(subject || content || '步骤')

  if (source !== 'todo' && plan.source === 'todo') {
    for (const step of plan.steps.filter((old) => !old.removed && old.source === 'todo')) {
      removeStep(state, event, plan, step, '计划改用任务表')
    }
    plan.source = stage ? 'skill' : source
  }
  const earlier =
    source === 'todo'
      ? undefined
      : plan.steps.find(
          (step) => step.removed && step.source === 'todo' && titleKey(step.title) === titleKey(title),
        )
  // A step taken over keeps its id, state and evidence and only changes its task id, so bindings
  // made earlier still lead to it.
  const step = earlier ?? newStep(plan, task.taskId)
  Object.assign(step, {
    taskId: task.taskId,
    title,
    activeForm: stage?.activeForm ?? (activeForm ? String(activeForm) : null),
    source: stage ? 'skill' : source,
    removed: false,
    migrated: !!earlier,
  } satisfies Partial<Step>)
  if (!earlier) plan.steps.push(step)
  if (instance && stage) {
    Object.assign(step, {
      skillInstanceId: instance.id,
      stageId: stage.id,
      parentId: instance.parentStepId,
    } satisfies Partial<Step>)
    if (!plan.skillInstances.includes(instance.id)) plan.skillInstances.push(instance.id)
  }
  const [op, note] = earlier ? ['migrate', '迁移'] : ['add', '新增']
  logChange(state, event, op!, { stepId: step.id, note: `${note}「${title}」` })
  // A missing status differs from the step's state too, but moveStep ignores it.
  if (status !== step.state) moveStep(state, event, plan, step, status)
}

export function updateTask(
  state: ProgressState,
  event: ProgressEvent,
  { taskId, input }: { taskId: string; input: TaskInput },
): void {
  const plan = planOfTask(state, taskId)
  const step = plan && stepOfTask(plan, taskId)
  if (!step) return
  // The stages of a skill keep the names that their contract gives them.
  if (step.source !== 'skill') {
    if (input.subject) step.title = String(input.subject)
    if (input.activeForm) step.activeForm = String(input.activeForm)
  }
  // Ids that name no task in this plan are skipped.
  for (const id of listOf(input.addBlockedBy)) block(stepOfTask(plan, id), step)
  for (const id of listOf(input.addBlocks)) block(step, stepOfTask(plan, id))
  moveStep(state, event, plan, step, input.status)
  const goesOn = !step.removed && step.state !== 'completed'
  // Checked after the move, so completing or deleting a task of a dormant plan doesn't bring that
  // plan back.
  if (goesOn && plan.status !== 'active') activatePlan(state, event, plan)
}

/** The agent sends its whole list each time. */
export function replaceTodos(state: ProgressState, event: ProgressEvent, todos: readonly TaskInput[]): void {
  const active = activePlan(state)
  // A task table has taken the list's place.
  if (active && active.source !== 'todo') return
  const seen = new Map<string, number>()
  const listed = todos.map((todo) => {
    const key = titleKey(String(todo.content ?? ''))
    const count = (seen.get(key) ?? 0) + 1
    seen.set(key, count)
    return { taskId: count === 1 ? `todo:${key}` : `todo:${key}#${count}`, input: todo }
  })
  for (const step of active?.steps.filter((old) => !old.removed) ?? []) {
    if (!listed.some(({ taskId }) => taskId === step.taskId)) removeStep(state, event, active!, step)
  }
  listed.forEach((todo, order) => {
    addTask(state, event, todo, 'todo')
    const plan = activePlan(state)!
    const step = stepOfTask(plan, todo.taskId)!
    step.order = order
    if (todo.input.activeForm) step.activeForm = String(todo.input.activeForm)
    if (step.state !== todo.input.status) moveStep(state, event, plan, step, todo.input.status)
  })
}

function moveStep(state: ProgressState, event: ProgressEvent, plan: Plan, step: Step, status: unknown): void {
  // The check below then returns, because 'deleted' is no state of a step.
  if (status === 'deleted') removeStep(state, event, plan, step)
  if (!STEP_STATES.includes(status)) return
  // Has to come before the claim is set, since reopening puts a new completion in place.
  if (step.state === 'completed' && status !== 'completed') reopen(state, event, step)
  step.state = status as StepState
  step.completion.claimed = status === 'completed'
  // Saying "done" makes no failure undone.
  if (status === 'completed' && step.issue) step.issue.kind = 'blocked'
  // The newest step in progress becomes the current one; others keep their state. A step that
  // leaves progress gives up the place only if it holds it.
  if (status === 'in_progress') plan.currentStepId = step.id
  else if (plan.currentStepId === step.id) plan.currentStepId = null
  if (!step.runIds.includes(event.runId)) step.runIds.push(event.runId)
  logChange(state, event, 'claim', { stepId: step.id, status })
}

function reopen(state: ProgressState, event: ProgressEvent, step: Step): void {
  step.evidenceHistory.push(...step.completion.evidence)
  step.completion = noCompletion()
  step.issue = null
  step.revision += 1
  // Facts folded up to now no longer count for this step, only those of later events.
  step.evidenceAfterSeq = state.seq
  state.blocks = state.blocks.filter((blocking) => blocking.stepId !== step.id)
  logChange(state, event, 'reopen', { stepId: step.id, note: `重新处理「${step.title}」` })
}

function removeStep(
  state: ProgressState,
  event: ProgressEvent,
  plan: Plan,
  step: Step,
  note = `移除「${step.title}」`,
): void {
  step.removed = true
  // Otherwise the steps that waited for this one would wait for ever.
  for (const other of plan.steps) other.blockedBy = other.blockedBy.filter((id) => id !== step.id)
  if (plan.currentStepId === step.id) plan.currentStepId = null
  logChange(state, event, 'remove', { stepId: step.id, note })
}

function ensurePlan(state: ProgressState, event: ProgressEvent, source: Plan['source']): Plan {
  const active = activePlan(state)
  if (active) {
    // An active plan is used whatever source was asked for; a change of source is up to addTask.
    active.lastRunId = event.runId
    return active
  }
  for (const old of Object.values(state.plans)) {
    if (old.status !== 'dormant') continue
    // Opening a new plan ends the chance to take up a dormant one.
    old.status = 'archived'
    logChange(state, event, 'plan.archive', { planId: old.planId })
  }
  state.planCounter += 1
  const plan: Plan = {
    planId: `${state.conversationId}:${state.planCounter}`,
    status: 'active',
    source,
    createdRunId: event.runId,
    lastRunId: event.runId,
    steps: [],
    skillInstances: [],
    currentStepId: null,
  }
  state.plans[plan.planId] = plan
  activatePlan(state, event, plan)
  logChange(state, event, 'plan.create', { planId: plan.planId, source })
  return plan
}

function activatePlan(state: ProgressState, event: ProgressEvent, plan: Plan): void {
  // Stands down the other plan first, so that two are never active together.
  for (const other of Object.values(state.plans)) if (other.status === 'active') other.status = 'dormant'
  plan.status = 'active'
  plan.lastRunId = event.runId
  state.currentPlanId = plan.planId
}

const stepOfTask = (plan: Plan, taskId: string) =>
  plan.steps.find((step) => step.taskId === taskId && !step.removed)

/** The newest plan that can still go on and has the task. */
const planOfTask = (state: ProgressState, taskId: string) =>
  Object.values(state.plans).findLast((plan) => plan.status !== 'archived' && stepOfTask(plan, taskId))

function newStep(plan: Plan, taskId: string): Step {
  // The id is built from the first task id, as in 'talk:1:step:1', and stays when the task id
  // changes.
  return {
    id: `${plan.planId}:step:${taskId}`,
    taskId,
    title: '',
    activeForm: null,
    source: 'plan',
    skillInstanceId: null,
    stageId: null,
    parentId: null,
    order: plan.steps.length,
    runIds: [],
    state: 'pending',
    removed: false,
    migrated: false,
    blockedBy: [],
    issue: null,
    completion: noCompletion(),
    evidenceHistory: [],
    revision: 0,
    evidenceAfterSeq: 0,
  }
}

/**
 * Made anew on each call, so that no two steps share an evidence list.
 */
const noCompletion = (): StepCompletion => ({ claimed: false, verified: 'none', evidence: [] })

function block(blocking: Step | undefined, blocked: Step | undefined): void {
  if (blocking && blocked && !blocked.blockedBy.includes(blocking.id)) blocked.blockedBy.push(blocking.id)
}

/**
 * Numbers are accepted as ids, so [2] becomes ['2']; anything but an array counts as empty.
 */
const listOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])

/** Two titles that look the same are the same. */
export const titleKey = (title: string) => title.normalize('NFKC').trim()
