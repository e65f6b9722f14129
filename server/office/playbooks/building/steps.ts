/*
 * Flattens a playbook manifest into an ordered list of keyed steps, and finds in a projection the
 * value that a given step is about. Each step carries the declaration it was made from, so valueAt
 * needs only the step and a projection, and can ask the same step of different projections.
 * Nothing is stored or changed here; whoever calls compares the values.
 */
import type {
  PlaybookAssignment,
  PlaybookEmployee,
  PlaybookManifest,
  PlaybookWorkspace,
  SkillReference,
  ToolServerDeclaration,
} from '../manifest/manifest.ts'
import { assignmentKey, type Projection } from '../updates/projection.ts'

/** One thing that a playbook brings. Its key stays the same as long as the playbook calls it the same. */
export type Step = { key: string } & (
  | { kind: 'workspace' | 'claudeMd' | 'workspaceDirectives'; ws: PlaybookWorkspace }
  | { kind: 'mcp'; ws: PlaybookWorkspace; server: ToolServerDeclaration }
  | { kind: 'skill'; ws: PlaybookWorkspace; skill: SkillReference }
  | { kind: 'connector'; ws: PlaybookWorkspace; connector: { key: string } }
  | { kind: 'employee' | 'employeeDirectives'; emp: PlaybookEmployee }
  | { kind: 'employeeSkill'; emp: PlaybookEmployee; skill: SkillReference }
  | { kind: 'assignment'; assignment: PlaybookAssignment }
)

/** In this order: nobody is assigned to a place that isn't there. */
export function buildSteps({ workspaces, employees, assignments }: PlaybookManifest): Step[] {
  return [
    ...workspaces.flatMap(stepsOfWorkspace),
    ...employees.flatMap(stepsOfEmployee),
    ...assignments.map((assignment): Step => {
      // Employee `ann` in workspace `shop` gives `assign:ann:shop`. This names the step only;
      // valueAt finds the assignment through assignmentKey.
      const key = `assign:${assignment.employee}:${assignment.workspace}`
      return { key, kind: 'assignment', assignment }
    }),
  ]
}

function stepsOfWorkspace(ws: PlaybookWorkspace): Step[] {
  const { id, claudeMd, mcpServers = [], skills = [], connectors = [], directives = [] } = ws
  // The workspace goes before what belongs in it. With a claudeMd and one skill `tea`, id `shop`
  // gives `workspace:shop`, `claude-md:shop`, `skill:shop:tea`, in that order.
  const steps: Step[] = [{ key: `workspace:${id}`, kind: 'workspace', ws }]
  if (claudeMd) steps.push({ key: `claude-md:${id}`, kind: 'claudeMd', ws })
  for (const server of mcpServers) steps.push({ key: `mcp:${id}:${server.name}`, kind: 'mcp', ws, server })
  for (const skill of skills) steps.push({ key: `skill:${id}:${skill.name}`, kind: 'skill', ws, skill })
  for (const connector of connectors) {
    steps.push({ key: `connector:${id}:${connector.key}`, kind: 'connector', ws, connector })
  }
  // Directives make one step together, unlike servers and skills, which get one each. An empty
  // list makes none.
  if (directives.length > 0) {
    steps.push({ key: `workspace-directives:${id}`, kind: 'workspaceDirectives', ws })
  }
  return steps
}

function stepsOfEmployee(emp: PlaybookEmployee): Step[] {
  const { id, directives = [], skills = [] } = emp
  const steps: Step[] = [{ key: `employee:${id}`, kind: 'employee', emp }]
  if (directives.length > 0) {
    steps.push({ key: `employee-directives:${id}`, kind: 'employeeDirectives', emp })
  }
  for (const skill of skills) {
    steps.push({ key: `employee-skill:${id}:${skill.name}`, kind: 'employeeSkill', emp, skill })
  }
  return steps
}

/** What a step is about, in a playbook or as it stands here; undefined where there is nothing of it. */
export function valueAt(step: Step, { workspaces, employees, assignments }: Projection): unknown {
  switch (step.kind) {
    case 'workspace':
      // Reduced to true, so a change inside the workspace shows in the steps for its parts and not
      // in this one.
      return own(workspaces, step.ws.id) && true
    case 'claudeMd':
      return own(workspaces, step.ws.id)?.claudeMd || undefined
    case 'mcp':
      // Trimmed for the lookup only; the step's key keeps the name as declared.
      return own(own(workspaces, step.ws.id)?.mcpServers, step.server.name.trim())
    case 'skill':
      return own(own(workspaces, step.ws.id)?.skills, step.skill.name)
    case 'connector':
      return own(own(workspaces, step.ws.id)?.connectors, step.connector.key)
    case 'workspaceDirectives':
      // Limited to the ids that the playbook declares, so directives added under other ids don't
      // alter the result.
      return pick(own(workspaces, step.ws.id)?.directives, step.ws.directives)
    case 'employee':
      return own(employees, step.emp.id) && true
    case 'employeeDirectives':
      return pick(own(employees, step.emp.id)?.directives, step.emp.directives)
    case 'employeeSkill':
      return own(own(employees, step.emp.id)?.skills, step.skill.name)
    case 'assignment':
      return own(assignments, assignmentKey(step.assignment.employee, step.assignment.workspace))
  }
}

/** The names come from playbooks, and may be those of what every object has. */
const own = <Value>(values: Record<string, Value> | undefined, name: string): Value | undefined =>
  values && Object.hasOwn(values, name) ? values[name] : undefined

/**
 * Declared ids `a` and `b` against `{ a: 'x', c: 'y' }` give `{ a: 'x' }`. Without a single match
 * the result is undefined and not an empty object, so that it reads as absent.
 */
function pick(values: Record<string, string> | undefined, declared: { id: string }[] = []) {
  const found = declared.flatMap(({ id }) => {
    const value = own(values, id)
    return value === undefined ? [] : [[id, value] as const]
  })
  return found.length > 0 ? Object.fromEntries(found) : undefined
}
