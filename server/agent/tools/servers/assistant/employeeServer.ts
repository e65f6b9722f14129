/*
 * Builds the tools with which the assistant reads the roster, hires and retires employees, places
 * them in workspaces, trains them and hands them skills. The tools that change something share one
 * shape: look up what is needed, ask `takeApproval` with the tool's name and input, and without
 * approval return a preview whose outcome flag is false. Only with approval does the call reach
 * the changing method of `employees`, after which `done` reports it. Lookups placed before the
 * approval run in both cases, so their errors surface before a change is attempted.
 */
import { z } from 'zod'
import { AppError } from '../../../../base/errors.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import type { Employees } from '../../../../office/employees/index.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import { type AdministrationNeeds, createAdministration, directiveChanges } from './administration.ts'

/**
 * Extends the administration needs because the same object is handed on to `createAdministration`.
 */
export interface EmployeeServerNeeds extends AdministrationNeeds {
  employees: Pick<
    Employees,
    | 'assignEmployee'
    | 'getBackpack'
    | 'getEmployee'
    | 'grantSkills'
    | 'hireEmployee'
    | 'listEmployees'
    | 'previewDirectiveChanges'
    | 'previewRollbackDirectives'
    | 'retireEmployee'
    | 'revokeSkills'
    | 'rollbackDirectives'
    | 'unassignEmployee'
    | 'updateDirectives'
  >
  skills: Pick<Skills, 'getGlobalSkillInfo'>
}

/**
 * Limits the persona prompt in the hiring preview only; the hire itself receives the full text.
 */
const PREVIEW_CHARS = 400

const employeeId = z.string().describe('The id of an employee, as list_employees answers it')
const workspaceId = z.string().describe('The key of a workspace')
const skillNames = z.array(z.string()).describe('The names of skills')
/**
 * Ends the description of each tool that changes something, so the model expects a preview and
 * does not report the work as finished.
 */
const FIRST_SHOWN = 'Shows first what would happen; the user approves.'

/** Lets the assistant hire employees, send them to workspaces, train them and hand them skills. */
export function createEmployeeServer(needs: EmployeeServerNeeds): MakeTools {
  return (run) => {
    const { employees, skills } = needs
    // These helpers are tied to this run. `by` says on whose behalf a change is made and goes
    // along with each changing call to `employees`.
    const { declare, takeApproval, preview, by, findWorkspace, done } = createAdministration(
      needs,
      { server: 'employee-admin', kind: 'employee management' },
      run,
    )

    // Turns an absent employee into a 404 error, so a handler that uses it can rely on a full
    // record and never previews a change to somebody who does not exist.
    async function requireEmployee(id: string) {
      const employee = await employees.getEmployee(id)
      if (employee) return employee
      throw new AppError('EMPLOYEE_NOT_FOUND', `Employee not found: ${id}`, { statusCode: 404 })
    }

    return [
      declare(
        'list_employees',
        'List the digital employees of the organisation, or those who work in one workspace.',
        { workspaceId: workspaceId.optional(), includeRetired: z.boolean().optional() },
        async ({ workspaceId: given, includeRetired = false }) => {
          // The workspace is resolved first, so an unknown key can fail instead of looking like an
          // empty workspace. Without a key, or with an empty one, the filter stays undefined and
          // the list is not narrowed.
          const workspace = given ? (await findWorkspace(given)).name : undefined
          const listed = await employees.listEmployees({ workspaceId: workspace, includeRetired })
          // Null in the summary says that no workspace filter was applied.
          const summary = { count: listed.length, workspaceId: workspace ?? null }
          return done('list_employees', 'Mivo listed digital employees', summary, {
            employees: listed.map(summarize),
            summary,
          })
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'get_employee',
        'Show one employee: profile, rules, and where they work.',
        { employeeId },
        async ({ employeeId }) => {
          const employee = await requireEmployee(employeeId)
          const { profile, directives, assignments } = employee
          const data = { employee: summarize(employee), profile, directives, assignments }
          return done('get_employee', `Mivo inspected employee ${employeeId}`, { employeeId }, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'hire_employee',
        `Hire a digital employee. ${FIRST_SHOWN}`,
        {
          name: z.string().describe('What people call them'),
          role: z.string().optional().describe('Their job, in a few words'),
          personaPrompt: z.string().optional().describe('How they work and speak'),
          outputStyle: z.string().optional(),
          model: z.string().optional().describe('Only when it is to differ from that of the conversation'),
        },
        async (input) => {
          // A missing role or persona becomes an empty string, while style and model stay
          // undefined, so "not given" still reaches `hireEmployee` as such.
          const { name, role = '', personaPrompt = '', outputStyle, model } = input
          // Approval is asked for the input as it came, not for the values with defaults filled
          // in.
          if (!takeApproval('hire_employee', input)) {
            const personaPromptPreview = firstCharacters(personaPrompt, PREVIEW_CHARS)
            return preview({ action: 'hire_employee', hired: false, name, role, personaPromptPreview })
          }
          const hire = { name, role, personaPrompt, outputStyle, model }
          // The id exists only from here on, which is why the preview above can show a name but no
          // id. This local name also hides the schema of the same name.
          const { employeeId, record } = await employees.hireEmployee(hire, by)
          return done(
            'hire_employee',
            `Mivo hired employee ${employeeId}`,
            { employeeId },
            { employeeId, employee: summarize(record) },
          )
        },
      ),

      declare(
        'assign_employee',
        `Let an employee work in a workspace. ${FIRST_SHOWN}`,
        { employeeId, workspaceId },
        async (input) => {
          const { employeeId } = input
          // `name` is the key that assignments are compared and stored under; `displayName` is
          // only for people to read.
          const { name: key, displayName } = await findWorkspace(input.workspaceId)
          if (!takeApproval('assign_employee', input)) {
            // These lookups serve the preview alone. With approval the id goes straight to
            // `assignEmployee`.
            const employee = await requireEmployee(employeeId)
            const there = await employees.listEmployees({ workspaceId: key })
            // The employee may already work here and must not be listed as their own coworker:
            // with Ann and Bo present, assigning Ann leaves only Bo.
            const coworkers = there.filter(({ id }) => id !== employeeId).map(({ name }) => name)
            // Ended assignments and the target itself are left out. With A active, B ended and C
            // active, assigning to C gives only A.
            const elsewhere = employee.assignments
              .filter(({ status, workspaceId }) => status === 'active' && workspaceId !== key)
              .map(({ workspaceId }) => workspaceId)
            return preview({
              action: 'assign_employee',
              assigned: false,
              employeeId,
              employeeName: employee.name,
              workspaceId: key,
              workspaceDisplayName: displayName || key,
              userFacingNotes: notesOfAssignment(employee.name, displayName || key, coworkers, elsewhere),
            })
          }
          const assignment = await employees.assignEmployee({ employeeId, workspaceId: key }, by)
          const metadata = { employeeId, workspaceId: key }
          const summary = `Mivo assigned employee ${employeeId} to ${key}`
          return done('assign_employee', summary, metadata, { assignment })
        },
      ),

      declare(
        'unassign_employee',
        `Withdraw an employee from a workspace. ${FIRST_SHOWN}`,
        { employeeId, workspaceId },
        async (input) => {
          const { employeeId } = input
          const { name: key, displayName } = await findWorkspace(input.workspaceId)
          if (!takeApproval('unassign_employee', input)) {
            // A missing record is no error in this preview: the id stands in for the name, as it
            // does for an empty one.
            const employeeName = (await employees.getEmployee(employeeId))?.name || employeeId
            const place = displayName || key
            return preview({
              action: 'unassign_employee',
              unassigned: false,
              employeeId,
              employeeName,
              workspaceId: key,
              workspaceDisplayName: place,
              userFacingNotes: [
                `撤驻不会删除「${employeeName}」，也不会丢失 TA 学到的工作方式——TA 只是离开「${place}」，编制与成长记录仍在组织花名册，随时可以重新派驻。`,
              ],
            })
          }
          // The result goes into the answer whole, while the metadata keeps only the two keys that
          // identify the assignment.
          const left = await employees.unassignEmployee({ employeeId, workspaceId: key }, by)
          const metadata = { employeeId, workspaceId: key }
          const summary = `Mivo unassigned employee ${employeeId} from ${key}`
          return done('unassign_employee', summary, metadata, left)
        },
      ),

      declare(
        'retire_employee',
        `Retire an employee for good; they leave every workspace. ${FIRST_SHOWN}`,
        { employeeId },
        async (input) => {
          const { employeeId } = input
          // Runs before the approval is asked, so an unknown id ends in `EMPLOYEE_NOT_FOUND` on
          // both paths.
          const { name, assignments } = await requireEmployee(employeeId)
          if (!takeApproval('retire_employee', input)) {
            // Shows the user which workspaces would lose this employee; assignments that have
            // already ended do not matter for that choice.
            const activeAssignments = assignments.filter(({ status }) => status === 'active')
            return preview({ action: 'retire_employee', retired: false, employeeId, name, activeAssignments })
          }
          const employee = summarize(await employees.retireEmployee(employeeId, by))
          const summary = `Mivo retired employee ${employeeId}`
          return done('retire_employee', summary, { employeeId }, { employee })
        },
      ),

      declare(
        'update_employee_behavior',
        `Train an employee: add, reword or drop rules that they take along everywhere. ${FIRST_SHOWN}`,
        {
          employeeId,
          ...directiveChanges,
        },
        async (input) => {
          const { employeeId, changes, origin } = input
          // Planned on both paths, so changes that the planner rejects fail before approval is
          // asked. The plan supplies the diff, budget and next version of the preview.
          const planned = await employees.previewDirectiveChanges(employeeId, changes, { origin })
          if (!takeApproval('update_employee_behavior', input)) {
            const { employee, diff, budget, nextVersion } = planned
            return preview({
              action: 'update_employee_behavior',
              updated: false,
              employee,
              diff,
              budget,
              nextVersion,
              userFacingNotes: [
                `这些准则属于「${employee.name || employeeId}」本人——无论 TA 派驻到哪个工作空间都会遵守，调动时会带走。如果你想定的是某个空间里人人都要守的规矩，告诉我，我改为写入该空间的场所准则。`,
              ],
            })
          }
          // `origin` joins the author fields, so the update is made with the origin that the plan
          // was made for.
          const trained = await employees.updateDirectives(employeeId, changes, { ...by, origin })
          // The version reported is the one the update returned, not `nextVersion` of the plan,
          // which was only a forecast.
          const { version: toVersion, diff } = trained
          const summary = `Mivo trained employee ${employeeId} to v${toVersion}`
          return done('update_employee_behavior', summary, { employeeId, toVersion, diff }, trained)
        },
      ),

      declare(
        'rollback_employee_behavior',
        `Bring back the rules that an employee had in an earlier version. ${FIRST_SHOWN}`,
        { employeeId, toVersion: z.number().int() },
        async (input) => {
          const { employeeId, toVersion } = input
          // Works out the rollback without performing it, and does so before approval, so a target
          // that the planner rejects is never offered to the user.
          const planned = await employees.previewRollbackDirectives(employeeId, toVersion)
          if (!takeApproval('rollback_employee_behavior', input)) {
            // The plan is spread last, so a field in it named `action` or `rolledBack` would
            // replace the one set here.
            return preview({ action: 'rollback_employee_behavior', rolledBack: false, ...planned })
          }
          const restored = await employees.rollbackDirectives(employeeId, toVersion, by)
          const { restoredVersion, diff } = restored
          const summary = `Mivo rolled back employee ${employeeId} directives to v${restoredVersion}`
          const metadata = { employeeId, restoredVersion, diff }
          return done('rollback_employee_behavior', summary, metadata, restored)
        },
      ),

      declare(
        'grant_employee_skills',
        `Give skills to an employee, who has them in every workspace. ${FIRST_SHOWN}`,
        { employeeId, skills: skillNames },
        async (input) => {
          const { employeeId } = input
          // Supplies the name for the note, and stops the call when the employee does not exist.
          const { name: employeeName } = await requireEmployee(employeeId)
          // A set of the names already held, so that each requested skill can be marked without
          // searching the backpack again.
          const held = new Set((await employees.getBackpack(employeeId)).map(({ name }) => name))
          if (!takeApproval('grant_employee_skills', input)) {
            // Each requested skill is described, not filtered. If `a` is held and in the pool and
            // `b` is neither, `a` gets true for both flags and `b` false for both, and `b` alone
            // appears in the warning.
            const asked = input.skills.map((name) => ({
              name,
              inPool: skills.getGlobalSkillInfo(name).exists,
              alreadyGranted: held.has(name),
            }))
            // A skill outside the pool does not block the grant. The user is warned that sessions
            // will report its files as unavailable, and may still approve.
            const missing = asked.filter(({ inPool }) => !inPool).map(({ name }) => name)
            return preview({
              action: 'grant_employee_skills',
              granted: false,
              employeeId,
              employeeName,
              skills: asked,
              userFacingNotes: [
                `这些技能授予后归「${employeeName}」本人——TA 派驻到哪个工作空间，那里的会话就能用；调动、撤驻都不会丢。`,
                ...(missing.length > 0
                  ? [
                      `注意：${inQuotes(missing)} 当前不在全局技能池——授予后会话里会显示"技能文件不可用"的告警，建议先安装到技能池再授予。`,
                    ]
                  : []),
              ],
            })
          }
          // Marks these grants as local, in contrast to the `cloud` origin that the revoking
          // preview looks for.
          const result = await employees.grantSkills(employeeId, input.skills, { ...by, origin: 'local' })
          const data = { employeeId, ...result }
          return done('grant_employee_skills', `Mivo granted skills to employee ${employeeId}`, data, data)
        },
      ),

      declare(
        'revoke_employee_skills',
        `Take skills back from an employee. ${FIRST_SHOWN}`,
        { employeeId, skills: skillNames },
        async (input) => {
          const { employeeId } = input
          const { name: employeeName } = await requireEmployee(employeeId)
          const backpack = await employees.getBackpack(employeeId)
          if (!takeApproval('revoke_employee_skills', input)) {
            // A skill that the employee does not hold stays in the list with `inBackpack` false
            // and a null origin, so the user sees that revoking it would take nothing away.
            const asked = input.skills.map((name) => {
              const held = backpack.find((entry) => entry.name === name)
              return { name, inBackpack: held !== undefined, origin: held?.origin ?? null }
            })
            // Skills handed out from the cloud get their own note, since a later sync may grant
            // them again and the revocation would then not last.
            const fromCloud = asked.filter(({ origin }) => origin === 'cloud').map(({ name }) => name)
            return preview({
              action: 'revoke_employee_skills',
              revoked: false,
              employeeId,
              employeeName,
              skills: asked,
              userFacingNotes: [
                `收回只是把技能从「${employeeName}」的背包里拿出来，技能本体仍在全局技能池，随时可以重新授予。`,
                ...(fromCloud.length > 0
                  ? [
                      `注意：${inQuotes(fromCloud)} 是企业下发的——若云端仍在下发且 TA 是默认员工，下一轮同步会重新发放。`,
                    ]
                  : []),
              ],
            })
          }
          const data = { employeeId, ...(await employees.revokeSkills(employeeId, input.skills, by)) }
          return done('revoke_employee_skills', `Mivo revoked skills from employee ${employeeId}`, data, data)
        },
      ),
    ]
  }
}

/**
 * Every field is optional, so list entries, full records and the results of hiring and retiring
 * can share one summary.
 */
interface Summarized {
  id?: string
  name?: string
  role?: string
  status?: string
  version?: number
  updatedAt?: string
}

/**
 * Gives each employee the same set of keys whatever the source lacks. Only null and undefined are
 * replaced: `{ id: 'e1', name: '' }` keeps its empty name and gets role '', status null, version 1
 * and updatedAt null.
 */
const summarize = ({ id, name, role, status, version, updatedAt }: Summarized) => ({
  id: id ?? null,
  name: name ?? null,
  role: role ?? '',
  status: status ?? null,
  version: version ?? 1,
  updatedAt: updatedAt ?? null,
})

/**
 * Turns A and B into 「A」、「B」. An empty list gives an empty string, so callers check the length
 * before they build a sentence around it.
 */
const inQuotes = (names: readonly string[]) => names.map((name) => `「${name}」`).join('、')

/**
 * Explains an assignment to the user. Coworkers and other workspaces each add a note when there
 * are any, in that order, so the result holds one or two notes and is never empty.
 */
function notesOfAssignment(
  employee: string,
  workspace: string,
  coworkers: readonly string[],
  elsewhere: readonly string[],
): string[] {
  const notes: string[] = []
  if (coworkers.length > 0) {
    notes.push(
      `「${employee}」将与 ${inQuotes(coworkers)} 在「${workspace}」共事：共享这里的资料与工具，但各自保持自己的工作风格和行为准则。`,
    )
  }
  if (elsewhere.length > 0) {
    notes.push(
      `「${employee}」目前也派驻在 ${inQuotes(elsewhere)}——TA 会带着已学会的工作方式来这里，之后在任何空间学到的新准则也会跟着 TA 走。`,
    )
  }
  // The general note below is kept for the plain case: nobody else works there and the employee is
  // active nowhere else.
  if (notes.length > 0) return notes
  return [
    `派驻后，你就可以在「${workspace}」的会话里选择「${employee}」来干活；TA 学到的工作方式归 TA 本人，调动或撤驻都不会丢失。`,
  ]
}
