/*
 * Keeps two places in step: the registry, which holds employee records and assignments, and each
 * employee's folder, which holds the profile and the directives. Registry changes run inside the
 * store's update callback, where the checks that must hold at the moment of writing are made as
 * well, and an audit entry follows the write. Hiring and profile edits write the folder first and
 * the registry last, while retiring goes the other way round. Profile edits and retirement go
 * through the same turn per employee, because both read the profile and write it back whole.
 */
import { randomBytes } from 'node:crypto'
import { recordOf, textOf } from '../../base/data/jsonValues.ts'
import { type Assignment, type EmployeeRecord, ownEntry } from '../assistant/organisation/registry.ts'
import type { Mapping } from '../skills/index.ts'
import { normalizeBackpack } from './backpack/backpacks.ts'
import { renderDirectiveDocument } from './directives/directiveDocument.ts'
import type { EmployeeFolders } from './employeeFiles.ts'
import {
  audit,
  type By,
  type EmployeeRegistryNeeds,
  inWords,
  isActiveIn,
  requireActiveEmployee,
  requireEmployee,
} from './employeeRegistry.ts'
import { incompleteAssignment, invalidName, retiredEmployee, unknownAssignment } from './errors.ts'

/**
 * Compared with the string's length, so a character outside the basic plane, such as many emoji,
 * counts as two.
 */
const MAX_NAME_CHARS = 64

/**
 * The availability check reports by throwing and returns at once, which lets assignEmployee repeat
 * it inside the store's update callback.
 */
export interface StaffNeeds extends EmployeeRegistryNeeds {
  playbooks: {
    /** Fails while one of the workspaces is archived or being removed. */
    assertWorkspaceAvailable(keys: readonly string[]): void
  }
}

/**
 * In updateProfile undefined means "not said" and leaves a field alone, while null counts as said.
 */
type Text = string | null | undefined

/** What is said about somebody who is hired. */
export interface Hire {
  name?: Text
  role?: Text
  personaPrompt?: Text
  /**
   * An empty text is stored as null.
   */
  outputStyle?: Text
  /** Nothing means the model of the session. */
  model?: Text
  /** "local", "cloud", or "playbook-" and a playbook's id. */
  origin?: Text
  /** The playbook that made the employee, by which it finds it again. */
  playbook?: object | null | undefined
  /**
   * Taken in any shape, because it passes through normalizeBackpack before it is written.
   */
  skills?: unknown
  /**
   * Only a truthy value leaves a trace; otherwise the key is missing from both the profile and the
   * record.
   */
  isDefault?: boolean | null | undefined
}

/**
 * The time is there only if the list was asked for with both a workspace and withAssignment; it is
 * null if the assignment has none.
 */
export interface ListedEmployee extends EmployeeRecord {
  assignedAt?: string | null
}

export interface EmployeeDetails extends EmployeeRecord {
  /** Null when it can't be read. */
  profile: Mapping | null
  directives: string
  /**
   * Ended assignments are among them, so check the status to learn where the employee works now.
   */
  assignments: Assignment[]
}

/**
 * Both methods that take a place trim the workspace id and store, compare and return the trimmed
 * one.
 */
interface Place {
  employeeId: string
  workspaceId: string
}

/** Who is employed, and who works where. Nobody works in a workspace without being assigned to it. */
export interface Staff {
  /** In the order in which they were hired; with a workspace, only those who work there. */
  listEmployees(filter?: {
    /**
     * Blank text counts as no workspace and lists everybody.
     */
    workspaceId?: string | undefined
    includeRetired?: boolean
    withAssignment?: boolean
  }): Promise<ListedEmployee[]>
  /**
   * Finds retired employees too; null means that the registry has no such id.
   */
  getEmployee(employeeId: string): Promise<EmployeeDetails | null>
  hireEmployee(hire: Hire, by?: By): Promise<{ employeeId: string; record: EmployeeRecord }>
  /** What isn't said stays as it is. */
  updateProfile(
    employeeId: string,
    changes: Pick<Hire, 'name' | 'role' | 'personaPrompt' | 'outputStyle' | 'model'>,
    by?: By,
  ): Promise<EmployeeRecord>
  assignEmployee(place: Place, by?: By): Promise<Assignment>
  unassignEmployee(place: Place, by?: By): Promise<Place & { status: 'inactive' }>
  /** For good: the employee leaves all workspaces, and its files stay. */
  retireEmployee(employeeId: string, by?: By): Promise<EmployeeRecord>
  /** Retires the employee that older versions hired by themselves. */
  retireDefaultEmployeeIfPresent(by?: By): Promise<{ retired: boolean; employeeId: string | null }>
}

export function createStaff(needs: StaffNeeds, folders: EmployeeFolders): Staff {
  // Looked up at each use, so the store that needs.assistant holds at that moment is the one that
  // is used.
  const store = () => needs.assistant.mivoStore

  // Stands outside the staff object because retireDefaultEmployeeIfPresent goes through it as
  // well. Retiring somebody who is already retired passes and renews updatedAt.
  async function retireEmployee(employeeId: string, by: By = {}): Promise<EmployeeRecord> {
    return folders.inTurn(employeeId, async () => {
      const updatedAt = new Date().toISOString()
      const registry = await store().update((registry) => {
        // An unknown id throws here, before an assignment has been touched.
        Object.assign(requireEmployee(registry, employeeId), { status: 'retired', updatedAt })
        for (const assignment of registry.assignments) {
          // Assignments that ended earlier keep the time at which they ended.
          if (assignment.employeeId === employeeId && assignment.status === 'active') {
            Object.assign(assignment, { status: 'inactive', unassignedAt: updatedAt })
          }
        }
      })
      const record = requireEmployee(registry, employeeId)
      const profile = await folders.findEmployeeFile(employeeId)
      // Without a readable profile the registry alone carries the retirement; a damaged file
      // doesn't keep anybody employed.
      if (profile) await folders.writeEmployeeFile(employeeId, { ...profile, status: 'retired', updatedAt })
      await audit(needs, 'retire_employee', by, `退役数字员工 ${inWords(record)}`, { employeeId })
      return record
    })
  }

  const staff: Staff = {
    retireEmployee,

    async listEmployees({ workspaceId = '', includeRetired = false, withAssignment = false } = {}) {
      const { employees, assignments } = await store().load()
      const key = workspaceId.trim()
      const listed = Object.values(employees).filter(({ status }) => includeRetired || status === 'active')
      // Without a workspace there is no single assignment to take a time from, so withAssignment
      // has no effect.
      if (!key) return listed
      // Goes through the employees and not the assignments, which keeps the order of the registry
      // and lists nobody twice. An empty array drops the employee from the result.
      return listed.flatMap((employee) => {
        const assignment = assignments.find(
          (candidate) => candidate.employeeId === employee.id && isActiveIn(candidate, key),
        )
        if (!assignment) return []
        return withAssignment ? { ...employee, assignedAt: assignment.assignedAt ?? null } : employee
      })
    },

    async getEmployee(employeeId) {
      const { employees, assignments } = await store().load()
      const record = ownEntry(employees, employeeId)
      if (!record) return null
      return {
        ...record,
        profile: await folders.findEmployeeFile(employeeId),
        directives: await folders.readDirectives(employeeId),
        assignments: assignments.filter((assignment) => assignment.employeeId === employeeId),
      }
    },

    async hireEmployee(hire, by = {}) {
      // Checked before the first write, so a refused name leaves no folder behind.
      const name = requireName(hire.name)
      const now = new Date().toISOString()
      // Six random bytes make twelve hex digits, as in "emp-0a1b2c3d4e5f".
      const id = `emp-${randomBytes(6).toString('hex')}`
      const role = textOf(hire.role)
      const isDefault = hire.isDefault ? { isDefault: true as const } : {}
      // The profile holds more than the record: persona, model, origin and skills are in this file
      // only. The defaults use ||, so an empty model becomes "inherit" just as a missing one does.
      await folders.writeEmployeeFile(id, {
        id,
        name,
        role,
        status: 'active',
        persona: { outputStyle: hire.outputStyle || null, prompt: textOf(hire.personaPrompt) },
        model: hire.model || 'inherit',
        origin: hire.origin || 'local',
        ...(hire.playbook && { playbook: toProvenance(hire.playbook) }),
        skills: normalizeBackpack(hire.skills),
        ...isDefault,
        version: 1,
        createdAt: now,
        updatedAt: now,
      })
      // Written even without a directive, so that the document is there from the first day.
      await folders.writeDirectives(id, renderDirectiveDocument([]))
      const record: EmployeeRecord = {
        id,
        name,
        role,
        status: 'active',
        path: folders.employeeDir(id),
        ...isDefault,
        version: 1,
        updatedAt: now,
      }
      // Last, so that a hire that breaks off leaves a folder that nobody lists and not an employee without files.
      await store().update(({ employees }) => {
        employees[id] = record
      })
      await audit(needs, 'hire_employee', by, `入职数字员工 ${inWords(record)}`, {
        employeeId: id,
        name,
        role,
      })
      return { employeeId: id, record }
    },

    // The status is checked inside the turn, so a retirement that went first is seen and the edit
    // is refused.
    updateProfile: (employeeId, changes, by = {}) =>
      folders.inTurn(employeeId, async () => {
        await requireActiveEmployee(needs, employeeId)
        const profile = await folders.readEmployeeFile(employeeId)
        const persona = recordOf(profile.persona)
        // Tests for undefined and not for emptiness: a model of '' is said and resets to
        // "inherit", and an outputStyle of '' is said and becomes null.
        const said = (field: keyof typeof changes) => changes[field] !== undefined
        // What isn't said comes from the profile and not from the registry. If an earlier edit was
        // cut off between the two writes, the next one carries the profile's name and role over to
        // the registry.
        const name = said('name') ? requireName(changes.name) : textOf(profile.name)
        const role = said('role') ? textOf(changes.role) : textOf(profile.role)
        const updatedAt = new Date().toISOString()
        // The registry last: whoever compares reads the profile, and repeats what a kill has cut off.
        await folders.writeEmployeeFile(employeeId, {
          ...profile,
          name,
          role,
          persona: {
            ...persona,
            ...(said('outputStyle') && { outputStyle: changes.outputStyle || null }),
            ...(said('personaPrompt') && { prompt: textOf(changes.personaPrompt) }),
          },
          ...(said('model') && { model: changes.model || 'inherit' }),
          updatedAt,
        })
        // Only name and role are kept in both places; persona and model have no copy in the
        // registry.
        const registry = await store().update((registry) => {
          Object.assign(requireEmployee(registry, employeeId), { name, role, updatedAt })
        })
        const record = requireEmployee(registry, employeeId)
        // Names the fields without their values, so the text of a prompt doesn't end up in the
        // audit log.
        const metadata = { employeeId, changed: Object.keys(changes) }
        await audit(needs, 'update_employee_profile', by, `更新员工 ${inWords(record)}的档案`, metadata)
        return record
      }),

    async assignEmployee({ employeeId, workspaceId: given }, by = {}) {
      const workspaceId = given.trim()
      // Asks for the id as given and as trimmed, so that " sales " is refused under either
      // spelling.
      const assertAvailable = () => needs.playbooks.assertWorkspaceAvailable([given, workspaceId])
      // Fails early, before the store is asked for anything.
      assertAvailable()
      if (!employeeId || !workspaceId) throw incompleteAssignment()
      const registry = await store().update((registry) => {
        // An archive may have begun while this waited for its turn.
        assertAvailable()
        const { status } = requireEmployee(registry, employeeId)
        // Thrown inside the callback, since the employee may have been retired while the update
        // was waiting.
        if (status !== 'active') throw retiredEmployee(employeeId, '派驻')
        const assignedAt = new Date().toISOString()
        // Without a named actor the assignment is put down to "system".
        const active = { status: 'active' as const, assignedAt, assignedBy: by.actor ?? 'system' }
        // Looks for the pair whatever its status. An ended assignment is taken up again and a
        // running one gets a new assignedAt, so this method doesn't add a second entry for the
        // same employee and workspace.
        const known = registry.assignments.find((assignment) => isOf(assignment, employeeId, workspaceId))
        if (known) Object.assign(known, active)
        else registry.assignments.push({ employeeId, workspaceId, ...active })
      })
      const summary = `派驻员工 ${inWords(requireEmployee(registry, employeeId))}到工作空间 ${workspaceId}`
      await audit(needs, 'assign_employee', by, summary, { employeeId, workspaceId })
      // The update has just changed or added this entry, which is why it can't be missing.
      return registry.assignments.find((assignment) => isOf(assignment, employeeId, workspaceId))!
    },

    async unassignEmployee({ employeeId, workspaceId: given }, by = {}) {
      const workspaceId = given.trim()
      const { employees } = await store().update(({ assignments }) => {
        // An assignment that has already ended doesn't count, so unassigning twice throws the
        // second time.
        const active = assignments.find(
          (assignment) => isOf(assignment, employeeId, workspaceId) && assignment.status === 'active',
        )
        if (!active) throw unknownAssignment(employeeId, workspaceId)
        Object.assign(active, { status: 'inactive', unassignedAt: new Date().toISOString() })
      })
      // Leaving a workspace works even if the registry no longer has the employee; the id then
      // stands in for the record in the audit entry.
      const employee = ownEntry(employees, employeeId) ?? { id: employeeId, name: '' }
      const summary = `撤驻员工 ${inWords(employee)}，离开工作空间 ${workspaceId}`
      await audit(needs, 'unassign_employee', by, summary, { employeeId, workspaceId })
      return { employeeId, workspaceId, status: 'inactive' }
    },

    async retireDefaultEmployeeIfPresent(by = {}) {
      const { employees } = await store().load()
      // Takes the first active one. After it is retired a further call finds nobody and returns
      // false, so this can be repeated.
      const employee = Object.values(employees).find(
        ({ isDefault, status }) => isDefault && status === 'active',
      )
      if (!employee) return { retired: false, employeeId: null }
      // The ordinary retirement writes its own audit entry, and the one below adds why it
      // happened.
      const { id, name } = await retireEmployee(employee.id, by)
      const summary = `默认员工「${name || id}」退役迁移：散装云下发技能改归组织工具库，员工轴不再有免派驻兜底`
      await audit(needs, 'retire_default_employee_migration', by, summary, { employeeId: id })
      return { retired: true, employeeId: id }
    },
  }
  return staff
}

/**
 * Hiring and editing share these limits: 64 characters pass and 65 are refused, counted on what
 * textOf returns.
 */
function requireName(given: unknown): string {
  const name = textOf(given)
  if (!name) throw invalidName('员工姓名不能为空')
  if (name.length > MAX_NAME_CHARS) throw invalidName(`员工姓名过长（最大${MAX_NAME_CHARS}字符）`)
  return name
}

/**
 * Says nothing about the status; a caller that needs a running assignment checks that itself.
 */
const isOf = (assignment: Assignment, employeeId: string, workspaceId: string) =>
  assignment.employeeId === employeeId && assignment.workspaceId === workspaceId

/**
 * Copies four fields by name, so whatever else the playbook object carries stays out of the
 * profile.
 */
function toProvenance(playbook: object): Mapping {
  const { playbookId, version, manifestHash, source } = playbook as Record<string, unknown>
  return { playbookId, version, manifestHash, source }
}
