/*
 * Matches what a playbook wants with the workspaces and employees that exist already, and returns
 * a new state with those mappings. Earlier mappings that still hold come first, then traces left
 * by the playbook itself, then names. Workspaces are settled before employees, because an employee
 * can be recognised by working in one of them. Nothing is created or written here.
 */
import { dirname } from 'node:path'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { PlaybookEmployee, PlaybookWorkspace } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import type { InstantiationState, WorkspaceMapping } from '../state/instantiationState.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'

export interface ExistingNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  employees: Pick<Employees, 'getEmployee' | 'listEmployees'>
}

/** The same state with everything that stands here already for what the playbook wants: nothing is made twice. */
export type FindExisting = (
  record: PlaybookRecord,
  state: InstantiationState,
  userId: string,
) => Promise<InstantiationState>

export function createFindExisting(
  needs: ExistingNeeds,
  { readPlaybookMarker }: Pick<WorkspaceMarkers, 'readPlaybookMarker'>,
): FindExisting {
  async function findWorkspaces(
    { id: playbookId, manifest }: PlaybookRecord,
    state: InstantiationState,
    userId: string,
  ) {
    const listed = (await needs.catalogue.listProjectsMetadata(userId)).filter(({ type }) => type !== 'mivo')
    // Runs parallel to `listed`: marker i belongs to workspace i. The lookups by `indexOf` below
    // rely on that and on `listed` staying unchanged.
    const markers = await Promise.all(listed.map(({ fullPath }) => readPlaybookMarker(fullPath)))
    const found = new Map<string, WorkspaceMapping>()
    // One that is away, archived for instance, is still meant.
    for (const [slug, mapping] of Object.entries(state.workspaces)) {
      // A deleted mapping is dropped, so its slug is open again for the matching below.
      if (mapping.lifecycle === 'deleted') continue
      const isThere = listed.some(({ fullPath }) => fullPath === mapping.workspacePath)
      // An archived workspace is kept unless its folder is gone while the parent folder is still
      // there. If both are gone, the mapping stays.
      const isAway = mapping.lifecycle === 'archived' && !(await hasLeft(mapping.workspacePath))
      if (isThere || isAway) found.set(slug, mapping)
    }
    // Reads `found` at each call, so a workspace taken for one slug can't be taken for the next.
    const isTaken = ({ fullPath }: Workspace) =>
      [...found.values()].some(({ workspacePath }) => workspacePath === fullPath)
    const isMarked = (workspace: Workspace, slug: string) => {
      const marker = markers[listed.indexOf(workspace)]
      return marker?.playbookId === playbookId && marker.workspaceSlug === slug
    }
    // True for a marker of this playbook with whatever slug. After the first pass, such a
    // workspace still being free means that it was made for a different slug, so a matching name
    // mustn't claim it.
    const isOfAnother = (workspace: Workspace) =>
      markers[listed.indexOf(workspace)]?.playbookId === playbookId
    const isNamed = ({ displayName, name, id }: Workspace, wanted: PlaybookWorkspace) =>
      displayName === (wanted.displayName || wanted.name) || name === wanted.name || id === wanted.name

    // A function, so that the second pass asks only for what the first left open.
    const missing = () => manifest.workspaces.filter(({ id }) => !found.has(id))
    const take = (matches: (workspace: Workspace, wanted: PlaybookWorkspace) => boolean) => {
      for (const wanted of missing()) {
        const match = listed.find((workspace) => !isTaken(workspace) && matches(workspace, wanted))
        if (match) found.set(wanted.id, mapWorkspace(match, wanted))
      }
    }
    // Marks go before names. If a workspace marked for slug 'a' bears the name wanted for 'b', 'a'
    // gets it here, and 'b' has to find another by name or stays missing.
    take((workspace, { id }) => isMarked(workspace, id))
    take((workspace, wanted) => !isOfAnother(workspace) && isNamed(workspace, wanted))
    return Object.fromEntries(found)
  }

  async function findEmployees(
    { id: playbookId, manifest }: PlaybookRecord,
    { employees: mapped, workspaces }: InstantiationState,
  ) {
    const active = await needs.employees.listEmployees()
    // A mapping whose employee is no longer listed falls away, and a namesake may take its place.
    const found = new Map(Object.entries(mapped).filter(([, id]) => active.some((each) => each.id === id)))
    const isTaken = (id: string) => [...found.values()].includes(id)
    // Holds project names, because that is what the `workspaceId` of an assignment is compared
    // with below.
    const places = new Set(Object.values(workspaces).map(({ projectName }) => projectName))

    async function findOne(wanted: PlaybookEmployee): Promise<string | undefined> {
      const namesakes = active.filter(({ id, name }) => name === wanted.name.trim() && !isTaken(id))
      const known = await Promise.all(namesakes.map(({ id }) => needs.employees.getEmployee(id)))
      // Two traces show that this playbook made the employee: the id in its `playbook` profile
      // entry, or an origin such as 'playbook-x' for the playbook 'x'.
      const made = known.find((employee) => {
        const { playbook, origin } = employee?.profile ?? {}
        const madeBy = (playbook as { playbookId?: unknown } | undefined)?.playbookId
        return madeBy === playbookId || origin === `playbook-${playbookId}`
      })
      // Second choice: a namesake with an active assignment in one of the playbook's workspaces. A
      // shared name alone is not enough.
      const colleague = () =>
        known.find((employee) =>
          employee?.assignments.some(
            ({ status, workspaceId }) => status === 'active' && places.has(workspaceId),
          ),
        )
      return (made ?? colleague())?.id
    }

    // One after the other, not in parallel: each search must see whom the earlier ones took, or
    // two roles with the same name could get the same employee.
    for (const wanted of manifest.employees) {
      if (found.has(wanted.id)) continue
      const id = await findOne(wanted)
      if (id) found.set(wanted.id, id)
    }
    return Object.fromEntries(found)
  }

  return async (record, state, userId) => {
    const workspaces = await findWorkspaces(record, state, userId)
    const employees = await findEmployees(record, { ...state, workspaces })
    return { ...state, workspaces, employees }
  }
}

/** Where the folder around it is gone, too, the disk may only be away. */
const hasLeft = async (folder: string) => !(await pathExists(folder)) && pathExists(dirname(folder))

/**
 * `projectName` is the workspace's `name`, not its display name; employee matching and the handoff
 * use it as a workspace id.
 */
export const mapWorkspace = (
  { fullPath, name, id }: Workspace,
  { name: declaredName }: PlaybookWorkspace,
): WorkspaceMapping => ({ workspacePath: fullPath, projectName: name, projectId: id, declaredName })
