import { isRecord } from '../../../../contracts/isRecord.ts'
import { activePlan, titleKey } from '../state/plans.ts'
import type { ProgressState, SkillInstance } from '../state/progressState.ts'

/** Whether a task tool's call may run, and which stage of a skill it is about. */
export interface TaskVerdict {
  allowed: boolean
  reason?: string
  skillInstanceId?: string
  stageId?: string
}

/** A task with the name of a stage is that stage, which stands in the plan only once. */
export function checkProgressTaskInput(
  state: ProgressState,
  toolName: string,
  toolInput: unknown,
): TaskVerdict {
  if (toolName !== 'TaskCreate' || !isRecord(toolInput)) return { allowed: true }
  const title = titleKey(String(toolInput.subject ?? ''))
  for (const instance of Object.values(state.skillInstances).reverse()) {
    const stage = instance.contract.stages.find((candidate) => titleKey(candidate.title) === title)
    if (!stage || instance.runId !== state.runId) continue
    return hasStep(state, instance, stage.id)
      ? { allowed: false, reason: '该阶段已在计划中，请用 TaskUpdate 更新它的状态。' }
      : { allowed: true, skillInstanceId: instance.id, stageId: stage.id }
  }
  return { allowed: true }
}

/** Tells the model which stages of a skill it still has to put into the plan; empty once all are there. */
export function renderProgressInstructions(state: ProgressState, instance: SkillInstance): string {
  const missing = instance.contract.stages.filter(({ id }) => !hasStep(state, instance, id))
  if (missing.length === 0) return ''
  const titles = missing.map(({ title }) => `「${title}」`).join('、')
  return (
    `任务进度：技能「${instance.skillName}」按阶段进行。动手前先用 TaskCreate 依次建立这些阶段，subject 用原名：${titles}。` +
    '进入某阶段时用 TaskUpdate 标 in_progress，做完标 completed。'
  )
}

function hasStep(state: ProgressState, instance: SkillInstance, stageId: string): boolean {
  const steps = activePlan(state)?.steps ?? []
  return steps.some(
    (step) => !step.removed && step.skillInstanceId === instance.id && step.stageId === stageId,
  )
}
