/*
 * Turns a wish for a teacher into a declaration that holds an employee id, or refuses it with a
 * message that says what to change.
 */
import { AppError } from '../../../base/errors.ts'
import type { PlaybookManifest, PlaybookTeaching } from '../manifest/manifest.ts'

/** Who is to teach newcomers, in the words of whoever asks. */
export interface WantedTeaching {
  /** An id or a name. */
  teacher?: string | undefined
  helloWorld?: string | undefined
  materials?: { skill: string; path: string }[] | undefined
}

/** Null where nobody is to teach. */
export function resolveTeachingDecl(
  wanted: WantedTeaching | null | undefined,
  { employees, assignments }: Pick<PlaybookManifest, 'employees' | 'assignments'>,
): PlaybookTeaching | null {
  const [name, helloWorld] = [wanted?.teacher?.trim(), wanted?.helloWorld?.trim()]
  // Blank text counts as not given. Materials alone don't ask for a teacher, and give null too.
  if (!name && !helloWorld) return null
  if (!name) throw refusal('teaching.helloWorld 需要配合 teaching.teacher 一起给：先指定谁当入职导师')
  // An id wins over a name, even if the name stands earlier in the list. Of several people with
  // the same name the first is taken.
  const teacher =
    employees.find(({ id }) => id === name) ?? employees.find((employee) => employee.name === name)
  if (!teacher) {
    const roster = employees.map((employee) => `${employee.name}(${employee.id})`).join('、') || '(无)'
    throw refusal(`teaching.teacher「${name}」不在本次入包的员工里；可选：${roster}`)
  }
  // Being in the playbook isn't enough: the teacher must also have an assignment, so that
  // newcomers can find them.
  if (!assignments.some(({ employee }) => employee === teacher.id)) {
    throw refusal(
      `入职导师「${teacher.name}」未派驻在该工作空间，目标实例无法给出「去见导师」落点；先派驻再蒸馏`,
    )
  }
  return {
    teacher: teacher.id,
    ...(helloWorld && { helloWorld }),
    ...(wanted?.materials && { materials: wanted.materials }),
  }
}

const refusal = (message: string) => new AppError('TEACHING_INVALID', message, { statusCode: 400 })
