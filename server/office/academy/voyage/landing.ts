import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import type { Triage } from '../academyState.ts'
import type { AcademyEvents } from '../events.ts'
import type { Teachers } from '../lessons/teachers.ts'
import type { TriageRecords } from '../triage.ts'
import type { FirstTeacher, VoyageSnapshot, VoyageSnapshots } from './snapshot.ts'

/** Why somebody lands where they do. Pages and the event log know them by these words. */
const LANDING_BRANCHES = {
  DIRECT: 'direct',
  TASK_DIRECT: 'task-direct',
  TEACHER_DIRECT: 'teacher-direct',
  FRESH_AUGMENT: 'fresh-augment',
  FRESH_EMPTY: 'fresh-empty',
} as const

/** Where the first conversation is: with the assistant, with whoever does the first task, or with the teacher. */
export type Landing =
  | { kind: 'mivo'; branch: string }
  | {
      kind: 'task'
      branch: string
      binding: { workspaceId: string; employeeId: string }
      taskId: string | null
    }
  | {
      kind: 'teacher'
      branch: string
      binding: Pick<FirstTeacher, 'teacherEmployeeId' | 'teacherName' | 'workspaceId'>
      courseReady?: false
      lesson: FirstTeacher['lesson']
    }

export function decideLanding(
  snapshot: VoyageSnapshot | null,
  { choice, firstTask }: Pick<Triage, 'choice' | 'firstTask'>,
): Landing {
  if (choice !== 'fresh') return { kind: 'mivo', branch: LANDING_BRANCHES.DIRECT }
  if (firstTask?.workspaceId && firstTask.employeeId) {
    const { workspaceId, employeeId, taskId = null } = firstTask
    return {
      kind: 'task',
      branch: LANDING_BRANCHES.TASK_DIRECT,
      binding: { workspaceId, employeeId },
      taskId,
    }
  }
  if (snapshot?.teacher) {
    const { workspaceId, teacherEmployeeId, teacherName, courseReady, lesson } = snapshot.teacher
    return {
      kind: 'teacher',
      branch: LANDING_BRANCHES.TEACHER_DIRECT,
      binding: { workspaceId, teacherEmployeeId, teacherName },
      ...(courseReady === false && { courseReady }),
      lesson,
    }
  }
  const { FRESH_AUGMENT, FRESH_EMPTY } = LANDING_BRANCHES
  return { kind: 'mivo', branch: hasOrganisation(snapshot) ? FRESH_AUGMENT : FRESH_EMPTY }
}

export const hasOrganisation = (snapshot: VoyageSnapshot | null) =>
  snapshot !== null &&
  (snapshot.workspaces > 0 || snapshot.employees > 0 || snapshot.appliedPlaybooks.length > 0)

/** To which conversation the page keeps while it shows nothing else. */
export const resolveFocusScope = (landing: Landing) =>
  landing.kind === 'mivo'
    ? { kind: 'mivo', workspaceId: null }
    : { kind: 'workspace', workspaceId: landing.binding.workspaceId }

export type Landings = ReturnType<typeof createLandings>

export function createLandings(
  { log }: Pick<Environment, 'log'>,
  parts: Pick<VoyageSnapshots, 'buildVoyageSnapshot'> &
    Pick<Teachers, 'isAtWork'> &
    Pick<TriageRecords, 'markTriageScriptPlayed'> &
    Pick<AcademyEvents, 'recordAcademyEvent'>,
) {
  /** Whoever was to do the first task may have left since. */
  async function decideFor(triage: Triage, snapshot: VoyageSnapshot | null): Promise<Landing> {
    const { firstTask, ...others } = triage
    const isThere = firstTask && (await parts.isAtWork(firstTask).catch(() => false))
    return decideLanding(snapshot, isThere ? triage : others)
  }

  return {
    decideFor,

    /** Decides where the user lands, now that they have chosen how to begin. */
    async settleTriageLanding(chosen: Triage, userId: UserId): Promise<{ triage: Triage; landing: Landing }> {
      let snapshot: VoyageSnapshot | null = null
      if (chosen.choice === 'fresh') {
        snapshot = await parts.buildVoyageSnapshot(userId).catch((error) => {
          log.warn('[Academy] 首航落点裁决降级为 Oza:', messageOf(error))
          return null
        })
      }
      const landing = await decideFor(chosen, snapshot)
      const { kind, branch } = landing
      let triage = chosen
      // The assistant has nothing to open any more, or it would offer to build the team again.
      if (kind !== 'mivo') {
        const played = await parts.markTriageScriptPlayed({ via: branch }).catch(() => null)
        triage = played?.triage ?? chosen
      }
      void parts.recordAcademyEvent({ name: 'voyage_landing', kind, branch, choice: chosen.choice })
      return { triage, landing }
    },
  }
}
