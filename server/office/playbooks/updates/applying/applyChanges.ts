import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { ownEntry } from '../../../assistant/organisation/registry.ts'
import type { WorkspaceParts } from '../../distilling/workspaceParts.ts'
import type { PlaybookRecord } from '../../manifest/playbookRecords.ts'
import type { InstantiationState } from '../../state/instantiationState.ts'
import type { PlaybookStates } from '../../state/playbookStates.ts'
import { type PlaybookChange, pathParts } from '../mergePlaybook.ts'
import type { Projection } from '../projection.ts'
import { createEmployeeChanges, type EmployeeChangesNeeds } from './employeeChanges.ts'
import { createSkillContents } from './skillContents.ts'
import {
  type By,
  createWorkspaceChanges,
  type Sources,
  type WorkspaceChangesNeeds,
} from './workspaceChanges.ts'

export type ApplyingNeeds = WorkspaceChangesNeeds & EmployeeChangesNeeds

export interface ApplyingParts {
  workspaceParts: WorkspaceParts
  states: Pick<PlaybookStates, 'changeState' | 'loadState'>
  /** Makes a whole workspace or employee of a playbook, as its first application does. */
  buildPart(
    record: PlaybookRecord,
    part: { workspace: string } | { employee: string },
    by: { actor: string },
  ): Promise<unknown>
}

export interface Application {
  record: PlaybookRecord
  changes: readonly PlaybookChange[]
  /** How everything is to be afterwards. */
  wanted: Projection
  /** Back to where a failed update began: nothing is made, what it has let go of is taken up again. */
  leadsBack: boolean
  /** Releases, by which their own values are known. */
  known: readonly Projection[]
  /** Where the skills lie that the update replaces. */
  keptIn: string
  actor: string
}

const KINDS = ['workspaces', 'employees', 'assignments'] as const
const PROFILE = new Set([
  'displayName',
  'description',
  'name',
  'role',
  'personaPrompt',
  'outputStyle',
  'model',
])
/** A connector that isn't published, and a skill whose contents aren't there. */
const GONE = new Set(['DATABASE_REQUEST_REFUSED', 'PLAYBOOK_PLAN_STALE'])
/** Each of these is brought into line by itself; the others of its owner at once. */
const SINGLE = new Set(['mcpServers', 'skills', 'connectors'])

/**
 * What has to be there first comes first, and whoever leaves a workspace does so before anything changes there. What is
 * let go of comes last.
 */
export function orderChanges(changes: readonly PlaybookChange[]): PlaybookChange[] {
  return changes.toSorted((one, other) => rankOf(one) - rankOf(other))
}

function rankOf({ path, kind }: PlaybookChange): number {
  const place = KINDS.findIndex((each) => path.startsWith(`/${each}/`))
  if (place === 2) return kind === 'remove' ? 0 : 4
  if (kind === 'remove') return 5
  return place === -1 ? 3 : place + 1
}

/** The thing that a change is about: it is brought into line once, however much of it changes. */
function unitOf({ path }: PlaybookChange): string[] {
  const [kind, owner, field, name] = pathParts(path)
  if (kind === 'teaching') return [kind]
  const unit = [kind!, owner!]
  if (!field || kind === 'assignments') return unit
  if (PROFILE.has(field)) return [...unit, 'profile']
  return SINGLE.has(field) ? [...unit, field, name!] : [...unit, field]
}

export type Applying = ReturnType<typeof createApplying>

/** Carries changes out, each through the room to which the thing belongs. */
export function createApplying(
  env: Pick<Environment, 'log' | 'paths'>,
  needs: ApplyingNeeds,
  { states, workspaceParts, buildPart }: ApplyingParts,
) {
  const contents = createSkillContents(env)
  const ofWorkspace = createWorkspaceChanges(env, needs, { workspaceParts, contents })
  const ofEmployee = createEmployeeChanges(env, needs, { contents })

  /** The way back can't end where the organisation has withdrawn a connector, or nobody has a skill any more. */
  async function unlessGone(leadsBack: boolean, change: () => Promise<void>): Promise<void> {
    try {
      await change()
    } catch (error) {
      if (!leadsBack || !GONE.has(codeOf(error) ?? '')) throw error
      env.log.warn('[Playbook] Something could not be brought back:', messageOf(error))
    }
  }

  async function changeWorkspace(
    [, slug, field, name]: string[],
    { record, wanted, leadsBack }: Application,
    by: By,
    sources: Sources,
  ): Promise<void> {
    const workspace = ownEntry(wanted.workspaces, slug!)
    if (!field) {
      await states.changeState(record.id, ({ workspaces }) => {
        const mapping = ownEntry(workspaces, slug!)
        if (!mapping) return
        if (workspace) delete mapping.detached
        else mapping.detached = true
      })
      if (workspace && !leadsBack) await buildPart(record, { workspace: slug! }, by)
      return
    }
    const place = ownEntry((await states.loadState(record.id)).workspaces, slug!)
    if (!place || !workspace) return
    if (field === 'profile') {
      await ofWorkspace.profile(place, workspace)
      await states.changeState(record.id, ({ workspaces }) => {
        workspaces[slug!]!.declaredName = workspace.name
      })
    } else if (field === 'claudeMd') await ofWorkspace.claudeMd(place, workspace)
    else if (field === 'directives') await ofWorkspace.directives(place, workspace, by)
    else if (field === 'mcpServers') {
      await ofWorkspace.mcpServers(place, name!, ownEntry(workspace.mcpServers, name!), sources)
    } else if (field === 'skills') {
      const skill = ownEntry(workspace.skills, name!)
      await unlessGone(leadsBack, () => ofWorkspace.skills(place, name!, skill, sources))
    } else if (field === 'connectors') {
      const isWanted = Object.hasOwn(workspace.connectors, name!)
      await unlessGone(leadsBack, () => ofWorkspace.connectors(place, name!, isWanted, by))
    }
  }

  async function changeEmployee(
    [, slug, field, name]: string[],
    { record, wanted, leadsBack }: Application,
    by: By,
    sources: Sources,
  ): Promise<void> {
    const employee = ownEntry(wanted.employees, slug!)
    if (!field) {
      await states.changeState(record.id, (state) => {
        const others = (state.detachedEmployees ?? []).filter((each) => each !== slug)
        state.detachedEmployees = employee ? others : [...others, slug!]
      })
      if (employee && !leadsBack) await buildPart(record, { employee: slug! }, by)
      return
    }
    const id = ownEntry((await states.loadState(record.id)).employees, slug!)
    if (!id || !employee) return
    if (field === 'profile') await ofEmployee.profile(id, employee, by)
    else if (field === 'directives') await ofEmployee.directives(id, employee, by)
    else if (field === 'skills') {
      await ofEmployee.skills(id, name!, ownEntry(employee.skills, name!), by, sources)
    }
  }

  async function changeAssignment(
    [, key]: string[],
    { record, wanted, leadsBack }: Application,
    by: By,
  ): Promise<void> {
    const [employee, workspace] = key!.split('@') as [string, string]
    // A workspace that is let go of keeps its people, unless the update has only just sent them there.
    if (!leadsBack && !Object.hasOwn(wanted.workspaces, workspace)) return
    const { employees, workspaces }: InstantiationState = await states.loadState(record.id)
    const [id, place] = [ownEntry(employees, employee), ownEntry(workspaces, workspace)]
    const isWanted = Object.hasOwn(wanted.assignments, key!)
    if (id && place) await ofEmployee.assignment(id, place.projectName, isWanted, by)
  }

  return {
    contents,

    /** The copies that would be gone with the update, before it begins. */
    async keepSkills({ record, changes, keptIn }: Application): Promise<void> {
      const { workspaces } = await states.loadState(record.id)
      for (const [kind, slug, field, name] of changes.map(unitOf)) {
        const place = kind === 'workspaces' && field === 'skills' && ownEntry(workspaces, slug!)
        if (place) await contents.keep(keptIn, join(place.workspacePath, '.claude', 'skills', name!))
      }
    },

    async applyChanges(application: Application): Promise<void> {
      const { record, changes, wanted, known, keptIn, actor } = application
      const by = { actor, origin: `playbook-${record.id}` }
      const units = new Map(
        orderChanges(changes).map((change) => [unitOf(change).join('\0'), unitOf(change)]),
      )
      for (const unit of units.values()) {
        const [kind, slug] = unit
        const sources: Sources = {
          keptIn,
          skillFolders: (name) => [
            join(record.dir, 'skills', name),
            join(env.paths.getSystemSkillsDir(), name),
          ],
          isOfReleases: (server, key, value) =>
            known.some(({ workspaces }) => {
              const workspace = ownEntry(workspaces, slug!)
              const given = workspace && ownEntry(workspace.mcpServers, server)?.given
              return given !== undefined && ownEntry(given, key) === value
            }),
        }
        if (kind === 'workspaces') await changeWorkspace(unit, application, by, sources)
        else if (kind === 'employees') await changeEmployee(unit, application, by, sources)
        else if (kind === 'assignments') await changeAssignment(unit, application, by)
        else {
          await states.changeState(record.id, (state) => {
            state.teaching = wanted.teaching
          })
        }
      }
    },
  }
}
