/*
 * Puts the academy together from its parts and returns one flat object with what others may call.
 * The state file and the event log come first, and nearly everything else is given them, so the
 * parts share what is stored and not each other's variables. Definitions and teachers follow, then
 * progress, triage, snapshots, landings and first tasks, each taking the methods it needs from
 * those made earlier. The order of these lines is therefore the order of dependence.
 */
import type { Environment } from '../../base/environment.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createAcademyStateFile } from './academyState.ts'
import { createAcademyEvents } from './events.ts'
import { createLessonDefinitions } from './lessons/lessonDefinitions.ts'
import { createLessonProgress, type LessonProgressNeeds } from './lessons/lessonProgress.ts'
import { TEACHER_COURSE_CONTRACT } from './lessons/teacherCourseContract.ts'
import { createTeachers, type TeachersNeeds } from './lessons/teachers.ts'
import { createTriageRecords } from './triage.ts'
import { isBuilding } from './voyage/building.ts'
import { createFirstTasks, type FirstTaskNeeds } from './voyage/firstTask.ts'
import { loadVoyageFunnel } from './voyage/funnel.ts'
import { createLandings } from './voyage/landing.ts'
import {
  createBuildPreferredNamePromptAppend,
  createBuildTriagePromptAppend,
  createKeptOpenings,
  type KeptOpeningsNeeds,
} from './voyage/opening.ts'
import type { VoyagePlaybooksNeeds } from './voyage/playbooks.ts'
import { createVoyageSnapshots, type SnapshotNeeds } from './voyage/snapshot.ts'
import { getVoyageStatus, type VoyageStatusNeeds } from './voyage/status.ts'

/**
 * The sum of what the parts need from outside. The same object is passed on to them whole, and
 * each takes its own share by type.
 */
export type ClassroomNeeds = TeachersNeeds &
  LessonProgressNeeds &
  SnapshotNeeds &
  FirstTaskNeeds &
  KeptOpeningsNeeds &
  VoyagePlaybooksNeeds &
  VoyageStatusNeeds

/**
 * Derived from what the function returns, so a method added or renamed there changes this type,
 * and with it whatever picks from it.
 */
export type Classroom = ReturnType<typeof createClassroom>

/** Lessons and the first voyage, each part built on those before it. */
export function createClassroom(env: Environment, needs: ClassroomNeeds) {
  // Made once and spread into the parts below, so they read and write through the same functions.
  const memory = { ...createAcademyStateFile(env), ...createAcademyEvents(env) }
  const definitions = createLessonDefinitions(env)
  const teachers = createTeachers(env, needs, memory)
  const lessons = createLessonProgress(needs, { ...memory, ...definitions, ...teachers })
  const triage = createTriageRecords(memory)
  const snapshots = createVoyageSnapshots(env, needs, { ...memory, ...definitions, ...teachers })
  const landings = createLandings(env, { ...memory, ...teachers, ...triage, ...snapshots })
  const firstTasks = createFirstTasks(env, needs, { ...memory, ...teachers, ...triage, ...landings })
  // Later spreads win over earlier ones, so two parts that used the same method name would
  // silently hide one another here.
  return {
    ...memory,
    ...lessons,
    ...triage,
    ...firstTasks,
    settleTriageLanding: landings.settleTriageLanding,
    // The imported function of the same name does the work; this one fills in the parts and leaves
    // only the user to the caller.
    getVoyageStatus: (user: RequestUser) =>
      getVoyageStatus(needs, { ...memory, ...teachers, ...snapshots, ...landings, ...firstTasks }, user),
    /** Meanwhile nobody else speaks to the user of the playbook. */
    isVoyageBuilding: async (playbookId: string | null) =>
      isBuilding((await memory.loadState()).triage, playbookId, Date.now()),
    loadVoyageFunnel: (options: { limit?: number | undefined }) => loadVoyageFunnel(needs, memory, options),
    buildTriagePromptAppend: createBuildTriagePromptAppend(env, needs, {
      ...memory,
      ...triage,
      ...snapshots,
    }),
    ...createKeptOpenings(needs, memory),
    buildPreferredNamePromptAppend: createBuildPreferredNamePromptAppend(env, memory),

    /** What whoever carries a lesson's skill is told; null for everybody else. Nobody's work waits for a lesson. */
    async classroomRulesFor(skills: readonly string[]): Promise<string | null> {
      // When the lessons can't be listed, the list counts as empty and the answer is null, so a
      // run goes on without the rules instead of failing.
      const lessons = await definitions.listValidLessons().catch(() => [])
      const taught = lessons.map(({ lesson }) => lesson.skillName)
      // One taught skill among those carried is enough, and the text is the same whichever lesson
      // it belongs to.
      return skills.some((skill) => taught.includes(skill)) ? TEACHER_COURSE_CONTRACT : null
    },
  }
}
