/*
 * Puts together the page's view of the voyage from stored state. The sources are read in parallel,
 * each with its own fallback, so that one that fails leaves only its own act unknown, or the
 * snapshot or triage at a default. First task, landing and coach are then worked out from that
 * triage. Deciding the landing and describing the coach have no fallback: if either fails, so does
 * the whole status.
 */
import type { RequestUser } from '../../../base/http/requestUser.ts'
import { type AcademyStateFile, type FirstTask, pendingTriage } from '../academyState.ts'
import type { Teachers } from '../lessons/teachers.ts'
import {
  type Act,
  projectAcademy,
  projectBuild,
  projectFirstTaskAct,
  projectMeet,
  projectPrepare,
  summarizeActs,
  UNKNOWN_ACT,
} from './acts.ts'
import { detectFirstTaskFacts, type RunTimingsNeeds } from './firstDeliverable.ts'
import type { FirstTasks } from './firstTask.ts'
import { projectJourneyProgress } from './journeyStrip.ts'
import { type Landings, resolveFocusScope } from './landing.ts'
import { toPublicSnapshot, type VoyageSnapshots } from './snapshot.ts'

export interface VoyageStatusNeeds extends RunTimingsNeeds {
  onboarding: {
    loadOnboardingState(userId: string): Promise<{ completed: boolean; ceremony: { status: string } | null }>
    resolveAiReadiness(user: RequestUser): Promise<{ configured: boolean }>
  }
}

type Parts = Pick<AcademyStateFile, 'loadState'> &
  VoyageSnapshots &
  Pick<Landings, 'decideFor'> &
  Pick<Teachers, 'isAtWork'> &
  Pick<FirstTasks, 'describeFirstTaskCoach'>

/** Where the user stands in the first voyage, all of it from what is stored: the page only draws it. */
export async function getVoyageStatus(needs: VoyageStatusNeeds, parts: Parts, user: RequestUser) {
  const { loadState, readAppliedPlaybooks } = parts
  const loadShell = () => needs.onboarding.loadOnboardingState(String(user.id))
  const isAiReady = async () => (await needs.onboarding.resolveAiReadiness(user)).configured
  const loadTriage = async () => (await loadState()).triage
  /** Once whoever does the task has left, only what was learnt with it to the end still counts. */
  async function findTask(firstTask: FirstTask | undefined) {
    if (!firstTask) return null
    const facts = detectFirstTaskFacts(needs, firstTask)
    // A witnessed result settles it without asking whether the teacher is still at work, because
    // `||` stops there. Null makes the lesson fall back to the ordinary progress of the academy.
    return facts.witnessAt !== null || (await parts.isAtWork(firstTask)) ? { firstTask, facts } : null
  }
  async function loadLesson(): Promise<Act> {
    const { triage, lessons } = await loadState()
    const task = await findTask(triage.firstTask)
    // A first task that still counts takes the place of the lessons in the academy act.
    return task ? projectFirstTaskAct(task.facts, task.firstTask) : projectAcademy(lessons)
  }
  // Keeps a rejected act from failing the `Promise.all` below, which would lose the other acts
  // too.
  const orUnknown = (act: Promise<Act>) => act.catch(() => UNKNOWN_ACT)

  const [prepare, meet, build, academy, snapshot, triage] = await Promise.all([
    orUnknown(both(loadShell(), isAiReady(), projectPrepare)),
    orUnknown(both(loadShell(), loadTriage(), projectMeet)),
    orUnknown(both(readAppliedPlaybooks(), loadTriage(), projectBuild)),
    orUnknown(loadLesson()),
    parts.buildVoyageSnapshot(user.id).catch(() => null),
    loadTriage().catch(pendingTriage),
  ])
  const acts = { meet, prepare, build, academy }
  // Looked up again because `loadLesson` yields only a finished act, while the journey needs the
  // task and its facts. A failure here leaves the journey without a task.
  const task = await findTask(triage.firstTask).catch(() => null)
  // The snapshot may be null here, when its required facts couldn't be read.
  const landing = await parts.decideFor(triage, snapshot)
  return {
    acts,
    ...summarizeActs(acts),
    focus: { active: triage.focus === 'active', scope: resolveFocusScope(landing) },
    landing,
    snapshot: toPublicSnapshot(snapshot),
    journey: projectJourneyProgress(acts, snapshot?.teacher ?? null, task),
    coach: await parts.describeFirstTaskCoach(triage.firstTask),
  }
}

/**
 * Takes promises that are already running, so neither read waits for the other. `project` runs
 * only once both have succeeded; a failure of either rejects, which the callers turn into an
 * unknown act.
 */
const both = async <One, Other>(
  one: Promise<One>,
  other: Promise<Other>,
  project: (one: One, other: Other) => Act,
) => project(...(await Promise.all([one, other])))
