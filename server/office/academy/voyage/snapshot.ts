/*
 * Gathers what the installation already holds when a voyage begins. The snapshot is read in two
 * rounds: workspaces, employees and applied playbooks must all succeed, then teacher and suggested
 * playbook are looked up and become null if they fail. Nothing is cached here, so each call reads
 * again. A separate projection cuts the result down to what the page may have.
 */
import type { Permissions } from '../../../agent/permissions/index.ts'
import type { Environment } from '../../../base/environment.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import { type AcademyStateFile, progressOf, type TeacherBinding } from '../academyState.ts'
import type { Lesson, LessonDefinitions } from '../lessons/lessonDefinitions.ts'
import { readPlaybookStates, type Teachers } from '../lessons/teachers.ts'
import { resolveSuggestedPlaybook, type SuggestedPlaybook, type VoyagePlaybooksNeeds } from './playbooks.ts'

export interface SnapshotNeeds extends Pick<VoyagePlaybooksNeeds, 'playbooks'> {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  employees: Pick<Employees, 'listEmployees'>
  permissions: Pick<Permissions, 'isMivoProject'>
}

/** The first lesson as a page opens it. */
interface FirstLesson {
  lessonId: string
  title: string
  skillName: string
  progress: { status: string; act: string | null; nextAct: string | null }
  acts: Lesson['acts']
}

export interface FirstTeacher extends TeacherBinding {
  lessonId: string
  lesson: FirstLesson
}

/** What the installation has already, when somebody begins. */
export interface VoyageSnapshot {
  /**
   * Counted for the user who asks, without the projects that `isMivoProject` recognises.
   */
  workspaces: number
  employees: number
  /** Those that were built at least in part. */
  appliedPlaybooks: { playbookId: string; steps: number }[]
  /** Who gives the first lesson. */
  teacher: FirstTeacher | null
  suggestedPlaybook: SuggestedPlaybook | null
}

/**
 * Derived from the factory, so a method added to its result becomes available to the `Pick`s
 * elsewhere without a second declaration.
 */
export type VoyageSnapshots = ReturnType<typeof createVoyageSnapshots>

export function createVoyageSnapshots(
  { paths }: Pick<Environment, 'paths'>,
  needs: SnapshotNeeds,
  parts: Pick<AcademyStateFile, 'loadState'> &
    Pick<LessonDefinitions, 'listValidLessons'> &
    Pick<Teachers, 'resolveTeacherBinding'>,
) {
  async function readAppliedPlaybooks(): Promise<VoyageSnapshot['appliedPlaybooks']> {
    const states = await readPlaybookStates(paths.getLocalPlaybooksStateDir())
    return states.flatMap(({ playbookId, state }) => {
      const steps = Object.values(state.steps ?? {}) as ({ status?: unknown } | null)[]
      // One finished step is enough, but `steps` is the number of all of them: done, failed and
      // pending give 3. A playbook with none done is dropped, as `flatMap` adds nothing for an
      // empty array. A step may be null, hence the `?.`.
      return steps.some((step) => step?.status === 'done') ? { playbookId, steps: steps.length } : []
    })
  }

  async function resolveTeacher(): Promise<FirstTeacher | null> {
    const lessons = await parts.listValidLessons()
    // Sorting by id makes the choice independent of the order of listing. Ids are compared as
    // text, so `lesson-10` comes before `lesson-2`.
    const [first] = lessons.sort((one, other) => (one.id < other.id ? -1 : 1))
    // Without any valid lesson `first` is undefined, no binding is sought, and the teacher is
    // null.
    const binding = first && (await parts.resolveTeacherBinding(first.lesson))
    if (!binding) return null
    const { id: lessonId, title, skillName, acts } = first.lesson
    const { status, act, actLog } = progressOf(await parts.loadState(), lessonId)
    // The first act, in the lesson's order, that has no entry in the log. With acts a, b, c and
    // entries for a and c this is b, so an act that was passed over comes up again; with all three
    // logged it is null.
    const nextAct = acts.find(({ key }) => !actLog.some((logged) => logged.act === key))?.key ?? null
    const lesson = { lessonId, title, skillName, progress: { status, act, nextAct }, acts }
    return { ...binding, lessonId, lesson }
  }

  async function countWorkspaces(userId: UserId): Promise<number> {
    const workspaces = await needs.catalogue.listProjectsMetadata(userId)
    return workspaces.filter((workspace) => !needs.permissions.isMivoProject(workspace)).length
  }

  return {
    readAppliedPlaybooks,

    /** Fails when workspaces, employees or playbooks can't be told; without the rest people can begin. */
    async buildVoyageSnapshot(userId: UserId): Promise<VoyageSnapshot> {
      const [workspaces, employees, appliedPlaybooks] = await Promise.all([
        countWorkspaces(userId),
        needs.employees.listEmployees(),
        readAppliedPlaybooks(),
      ])
      // Begins only after the required facts are there. Each lookup has its own catch, so losing
      // the teacher doesn't cost the suggestion.
      const [teacher, suggestedPlaybook] = await Promise.all([
        resolveTeacher().catch(() => null),
        resolveSuggestedPlaybook(needs).catch(() => null),
      ])
      return { workspaces, employees: employees.length, appliedPlaybooks, teacher, suggestedPlaybook }
    },
  }
}

/** What of it is for the page. */
export function toPublicSnapshot(snapshot: VoyageSnapshot | null) {
  // Step counts, the playbook's counts and the lesson with its progress stay behind. The `&&`
  // below pass a null teacher or suggestion on as null, which lets the page tell it from a present
  // one.
  if (!snapshot) return null
  const { workspaces, employees, appliedPlaybooks, teacher, suggestedPlaybook } = snapshot
  return {
    workspaces,
    employees,
    appliedPlaybooks: appliedPlaybooks.map(({ playbookId }) => ({ playbookId })),
    teacher: teacher && { teacherName: teacher.teacherName, lessonId: teacher.lessonId },
    suggestedPlaybook: suggestedPlaybook && {
      id: suggestedPlaybook.id,
      name: suggestedPlaybook.name,
      summary: suggestedPlaybook.summary,
    },
  }
}
