/*
 * Turns planned steps into what people read: counts of what was kept, is waiting or was
 * unavailable, and a title for a single step. `summarize` yields the `ApplySummary` from which the
 * completion notes are written.
 */
import type { ApplySummary } from './handoff.ts'
import type { PlannedStep } from './planning.ts'
import type { Step } from './steps.ts'

/** What of a plan didn't become as the playbook wants it. */
export function summarize(steps: readonly PlannedStep[]): ApplySummary {
  const count = (action: PlannedStep['action']) => steps.filter((step) => step.action === action).length
  // Only connectors give a warning; a step of another kind that is 'unavailable' is counted
  // nowhere here. Two such connectors give `warnings` 2 and two items.
  const warningItems = steps.flatMap(({ step, action, reason }) =>
    action === 'unavailable' && step.kind === 'connector'
      ? { target: step.connector.key, ...(reason && { reason }) }
      : [],
  )
  return { preserved: count('keep'), gaps: count('waiting'), warnings: warningItems.length, warningItems }
}

/** A step in the user's words. */
export function titleOf(step: Step): string {
  // These kinds carry no `ws`. Returning for them first narrows the type, so that `step.ws` can be
  // read below.
  switch (step.kind) {
    case 'employee':
      return `员工 ${step.emp.name}`
    case 'employeeDirectives':
      return `${step.emp.name}的工作准则`
    case 'employeeSkill':
      return `${step.emp.name}的技能 ${step.skill.name}`
    case 'assignment':
      return `派驻 ${step.assignment.employee} 到 ${step.assignment.workspace}`
  }
  const place = step.ws.displayName || step.ws.name
  switch (step.kind) {
    case 'workspace':
      return `工作空间 ${place}`
    case 'claudeMd':
      return `${place}的场所知识`
    case 'workspaceDirectives':
      return `${place}的场所准则`
    case 'mcp':
      return `${place}的工具服务 ${step.server.name}`
    case 'skill':
      return `${place}的技能 ${step.skill.name}`
    case 'connector':
      return `${place}的企业连接器 ${step.connector.key}`
  }
}
