/*
 * Finds an employee who can teach a lesson, and tells whether somebody still works in a workspace.
 * Candidates come one at a time from an async generator, and the search stops at the first who
 * passes the same check that isAtWork uses, so a remembered teacher is tested against the present
 * staff before being reused. The winner then gets a current name and, where it can be told, a
 * readiness flag. Academy state is only read here; keeping the result is up to the caller.
 */
import { join } from 'node:path'
import { isJsonObject, type JsonRecord, parseJson, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import { type AcademyStateFile, progressOf, type TeacherBinding } from '../academyState.ts'
import type { Lesson } from './lessonDefinitions.ts'

export interface TeachersNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  employees: Pick<Employees, 'getBackpack' | 'getEmployee' | 'listEmployees' | 'readEmployeeFile'>
}

export const DEFAULT_TEACHER_NAME = '导师'

interface Workplace {
  employeeId: string
  workspaceId: string
}

/** Who gives a lesson. Nobody counts who has left, or doesn't work in that workspace any more. */
export interface Teachers {
  isAtWork(place: Workplace): Promise<boolean>
  resolveTeacherBinding(lesson: Lesson): Promise<TeacherBinding | null>
}

export function createTeachers(
  { paths }: Pick<Environment, 'paths'>,
  needs: TeachersNeeds,
  { loadState }: Pick<AcademyStateFile, 'loadState'>,
): Teachers {
  const { catalogue, employees } = needs

  /** A folder that was renamed or removed by hand takes nobody's post along. */
  const findAtWork = async ({ employeeId, workspaceId }: Workplace) =>
    (await catalogue.resolveProjectFullPath(workspaceId)) === null
      ? undefined
      : (await employees.listEmployees({ workspaceId })).find(({ id }) => id === employeeId)

  /** First whom the lesson has had, then those whom playbooks have brought, then whoever carries its skill. */
  async function* findCandidates({ id, skillName }: Lesson): AsyncGenerator<JsonRecord | null | undefined> {
    // The remembered teacher gets no privilege but being first: one who has left gives way to the
    // next candidate.
    yield progressOf(await loadState(), id).binding as JsonRecord | null
    // Reached only if the lesson's own teacher fell through, since the generator runs on demand. A
    // folder that can't be read counts as no playbooks, and the search goes on.
    for (const { state } of await readPlaybookStates(paths.getLocalPlaybooksStateDir()).catch(() => [])) {
      yield recordOf(state.handoff)
    }
    if (skillName === '') return
    for (const employee of await employees.listEmployees()) {
      if (!(await carries(employee.id, skillName))) continue
      const details = await employees.getEmployee(employee.id)
      // Somebody with several active posts is offered once for each, in the order of the
      // assignments.
      for (const { workspaceId, status } of details?.assignments ?? []) {
        if (status === 'active') {
          yield { workspaceId, teacherEmployeeId: employee.id }
        }
      }
    }
  }

  // Declared below the generator that calls it, which works because that body first runs when a
  // lesson is resolved, after this constant is set.
  const carries = async (employeeId: string, skill: string) =>
    (await employees.getBackpack(employeeId)).some(({ name }) => name === skill)

  async function withReadiness(binding: TeacherBinding, { skillName }: Lesson): Promise<TeacherBinding> {
    if (skillName === '') return { ...binding, courseReady: true }
    const profile = await employees.readEmployeeFile(binding.teacherEmployeeId).catch(() => null)
    // courseReady stays unset here, which isn't the same as false: false means that the backpack
    // was read and lacks the skill.
    if (!profile) return binding
    return { ...binding, courseReady: await carries(binding.teacherEmployeeId, skillName) }
  }

  return {
    isAtWork: async (place) => (await findAtWork(place)) !== undefined,
    async resolveTeacherBinding(lesson) {
      for await (const candidate of findCandidates(lesson)) {
        const workspaceId = textOf(candidate?.workspaceId)
        const teacherEmployeeId = textOf(candidate?.teacherEmployeeId)
        const teacher = await findAtWork({ employeeId: teacherEmployeeId, workspaceId })
        if (!teacher) continue
        // By the name that they have now.
        const teacherName = teacher.name || DEFAULT_TEACHER_NAME
        return withReadiness({ workspaceId, teacherEmployeeId, teacherName }, lesson)
      }
      return null
    },
  }
}

/** What playbooks have built here, one file each; one that can't be read costs nobody the others. */
export async function readPlaybookStates(
  folder: string,
): Promise<{ playbookId: string; state: JsonRecord }[]> {
  const names = await readFolder(folder)
  // Promise.all keeps the order of the names, and so the order in which findCandidates tries the
  // handoffs.
  const states = await Promise.all(
    names
      .filter((name) => name.endsWith('.json'))
      .map(async (name) => ({
        playbookId: name.slice(0, -'.json'.length),
        state: parseJson(await readSmallFile(join(folder, name)).catch(() => '')),
      })),
  )
  return states.filter((each): each is { playbookId: string; state: JsonRecord } => isJsonObject(each.state))
}
