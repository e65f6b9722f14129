/*
 * Carries out a single planned step by calling the service that owns the thing: catalogue,
 * employees, skills, connectors or tool servers. Workspace and employee steps write the new path
 * or id into the playbook state, and the other steps read it from the state they are given, so
 * those two have to come first. Whatever may hold people's own work is looked at before it is
 * written: credentials are merged, rules are compared by fingerprint, and a skill folder is
 * replaced only for a planned change.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { Skills } from '../../skills/index.ts'
import { type SkillReference, transportOf } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { findSkillSource } from '../release/validateRelease.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import { mapWorkspace } from './existing.ts'
import { hashOf, type PlannedStep } from './planning.ts'

export interface StepNeeds {
  catalogue: Pick<Catalogue, 'createProjectAutomatically'>
  connectors: Pick<Connectors, 'activateConnector'>
  employees: Pick<Employees, 'assignEmployee' | 'grantSkills' | 'hireEmployee' | 'updateDirectives'> & {
    workspaceBehaviorService: Pick<
      Employees['workspaceBehaviorService'],
      'replaceKnowledge' | 'updateDirectives'
    >
  }
  mcp: {
    getRegisteredMcpServer(
      name: unknown,
      place: { userId?: string; scope: 'project'; workspacePath: string },
    ): Promise<{ env: Record<string, unknown>; headers: Record<string, unknown> } | null>
    upsertRegisteredMcpServer(server: Record<string, unknown>): Promise<unknown>
  }
  skills: Pick<Skills, 'getGlobalSkillInfo' | 'installFolder' | 'mountSkill'>
}

/**
 * The state must be loaded after the previous step has finished; an older copy would lack the
 * workspace or employee just made.
 */
export interface StepContext {
  record: PlaybookRecord
  /** As it stands when the step begins. */
  state: InstantiationState
  userId: string
  actor: string
}

/** Does what a step is for. Each can be done once more after a kill, and what it finds it takes. */
export type RunStep = (planned: PlannedStep, context: StepContext) => Promise<void>

export function createRunStep(
  env: Environment,
  needs: StepNeeds,
  parts: Pick<WorkspaceMarkers, 'writePlaybookMarker'> & Pick<PlaybookStates, 'changeState'>,
): RunStep {
  async function makeWorkspace({ step }: PlannedStep, { record, userId }: StepContext): Promise<void> {
    if (step.kind !== 'workspace') return
    const { ws } = step
    const { id: playbookId, manifest, manifestHash, source } = record
    // The display name falls back to the plain name when it is missing or empty.
    const workspace = await needs.catalogue.createProjectAutomatically(ws.name, ws.displayName || ws.name, {
      userId,
      ...(ws.description && { description: ws.description }),
    })
    // First of all: by it the workspace is found again, whatever its folder is called.
    const { version } = manifest.meta
    const release = { playbookId, workspaceSlug: ws.id, version, manifestHash, source }
    // Written before the state: after a kill between the two, the folder already says which
    // playbook and slug it belongs to.
    await parts.writePlaybookMarker(workspace.fullPath, release)
    // Later steps get the path and project name from this entry.
    await parts.changeState(playbookId, ({ workspaces }) => {
      workspaces[ws.id] = mapWorkspace(workspace, ws)
    })
  }

  async function hire({ step }: PlannedStep, { record, actor }: StepContext): Promise<void> {
    if (step.kind !== 'employee') return
    const { id, name, role, personaPrompt, outputStyle, model } = step.emp
    const { id: playbookId, manifest, manifestHash, source } = record
    // An empty model becomes "inherit". The origin is "cloud" for a cloud playbook, and otherwise
    // carries the playbook id, as the origin of later rule changes does.
    const { employeeId } = await needs.employees.hireEmployee(
      {
        name,
        role,
        personaPrompt,
        outputStyle,
        model: model || 'inherit',
        origin: source === 'cloud' ? 'cloud' : `playbook-${playbookId}`,
        playbook: { playbookId, version: manifest.meta.version, manifestHash, source },
      },
      { actor },
    )
    // Filed under the manifest's id for the employee, by which directives, skills and assignments
    // look up the real one.
    await parts.changeState(playbookId, ({ employees }) => {
      employees[id] = employeeId
    })
  }

  const sourceOf = (reference: SkillReference, { dir }: PlaybookRecord) =>
    findSkillSource(reference, dir, { poolDirectory: env.paths.getSystemSkillsDir() })

  async function bringSkill(
    workspacePath: string,
    reference: SkillReference,
    { action }: PlannedStep,
    { record, userId }: StepContext,
  ): Promise<void> {
    const { name } = reference
    const { source, folder } = await sourceOf(reference, record)
    // Nothing was registered at planning, yet the folder may lie there, for instance after a run
    // that broke off between copying and mounting. Planning raises a blocker if its content
    // differs, so mounting it is enough.
    const isThere = action === 'create' && (await pathExists(join(workspacePath, '.claude', 'skills', name)))
    if (source === 'pool' || isThere) {
      await needs.skills.mountSkill(workspacePath, name, userId)
      return
    }
    // Overwriting is allowed only for a planned change; for a new skill, force stays off.
    const options = { projectPath: workspacePath, userId, force: action === 'change' }
    const { mounted, mountError } = await needs.skills.installFolder(name, folder!, options)
    // Only an explicit false counts as a failure. Throwing makes runSteps record the step as
    // failed instead of done.
    if (mounted === false) throw new Error(mountError)
  }

  /** People's own credentials stay. */
  async function addToolServer(workspacePath: string, planned: PlannedStep, userId: string): Promise<void> {
    if (planned.step.kind !== 'mcp') return
    // The list of required variables serves planning, which waits for missing credentials; it
    // isn't part of what gets registered.
    const { envRequired: _, ...server } = planned.step.server
    const name = server.name.trim()
    const place = { userId, scope: 'project' as const, workspacePath }
    // Must be read before the write below, or the values people have entered would be lost.
    const present = await needs.mcp.getRegisteredMcpServer(name, place)
    // Later spreads win: with MODE=a declared and MODE=b and TOKEN=t present, the result is MODE=b
    // and TOKEN=t. The place comes after the declaration, so that a declaration can't move the
    // server elsewhere.
    await needs.mcp.upsertRegisteredMcpServer({
      ...server,
      ...place,
      name,
      type: transportOf(server),
      env: { ...server.env, ...present?.env },
      headers: { ...server.headers, ...present?.headers },
    })
  }

  return async (planned, context) => {
    const { step } = planned
    const { record, state, userId, actor } = context
    const origin = `playbook-${record.id}`
    const by = { actor }
    // The kinds handled here don't need a workspace folder, or find theirs by themselves, and each
    // of them returns. What gets past this switch belongs to a workspace that must already stand.
    switch (step.kind) {
      case 'workspace':
        return makeWorkspace(planned, context)
      case 'employee':
        return hire(planned, context)
      case 'employeeDirectives': {
        const changes = changesOf(planned, step.emp.directives, state)
        const employeeId = state.employees[step.emp.id]!
        // With no rule to add or renew, the service isn't called at all.
        if (changes.length > 0) await needs.employees.updateDirectives(employeeId, changes, { ...by, origin })
        return
      }
      case 'employeeSkill': {
        const { name } = step.skill
        const { source, folder } = await sourceOf(step.skill, record)
        // A bundled skill goes into the shared pool once; if the name exists there, nothing is
        // copied and the employee is just granted it.
        const isMissing = source === 'bundled' && !needs.skills.getGlobalSkillInfo(name).exists
        if (isMissing) await needs.skills.installFolder(name, folder!, { userId })
        await needs.employees.grantSkills(state.employees[step.emp.id]!, [name], { ...by, origin })
        return
      }
      case 'assignment': {
        const employeeId = state.employees[step.assignment.employee]!
        // The assignment goes by the project name, not by the slug that the manifest uses.
        const workspaceId = state.workspaces[step.assignment.workspace]!.projectName
        await needs.employees.assignEmployee({ employeeId, workspaceId }, by)
        return
      }
    }
    // Without a mapping this throws, and the step is recorded as failed.
    const { workspacePath, projectName: workspaceId } = state.workspaces[step.ws.id]!
    const { workspaceBehaviorService } = needs.employees
    switch (step.kind) {
      case 'claudeMd':
        // Replaces the text as a whole; whether that may happen was settled in planning, which
        // keeps a text that people have changed.
        return workspaceBehaviorService.replaceKnowledge({ workspacePath, workspaceId }, step.ws.claudeMd!)
      case 'mcp':
        return addToolServer(workspacePath, planned, userId)
      case 'skill':
        return bringSkill(workspacePath, step.skill, planned, context)
      case 'connector':
        await needs.connectors.activateConnector({
          key: step.connector.key,
          scope: 'workspace',
          workspacePath,
          userId,
          activatedBy: 'playbook',
          actor: { source: 'playbook', playbookId: record.id },
        })
        return
      case 'workspaceDirectives': {
        const changes = changesOf(planned, step.ws.directives, state)
        if (changes.length === 0) return
        const change = { workspacePath, workspaceId, changes, origin }
        await workspaceBehaviorService.updateDirectives(change, by)
      }
    }
  }
}

/** What is missing is added, and what stands as it was once written is renewed; the rest is somebody's own. */
function changesOf(
  { step: { key }, now }: PlannedStep,
  declared: readonly { id: string; content: string }[] = [],
  { steps }: InstantiationState,
) {
  // Nothing there yet counts as an empty list, so every declared rule is added.
  const present = (now ?? {}) as Record<string, string>
  // Without an earlier record no rule can be shown to be the playbook's, so those present stay as
  // they are.
  const written = (steps[key]?.written ?? {}) as Record<string, string>
  // Say a, b and c are declared, a stands as once written but has a new text, b was edited by
  // somebody, and c is missing: a is updated, b is left out, c is added. Rules that the playbook
  // no longer declares aren't touched.
  return declared.flatMap(({ id, content }) => {
    if (!Object.hasOwn(present, id)) return { op: 'add', id, content }
    const isOurs = written[id] === hashOf(present[id])
    // Compared with the trimmed text, so that blank space around a declared rule doesn't cause an
    // update by itself.
    return isOurs && present[id] !== content.trim() ? { op: 'update', id, content } : []
  })
}
