import type { RequestUser } from '../../../base/http/requestUser.ts'
import { type AcademyState, type AcademyStateFile, pendingTriage } from '../academyState.ts'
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
  Pick<FirstTasks, 'describeFirstTaskCoach'>

/** Where the user stands in the first voyage, all of it from what is stored: the page only draws it. */
export async function getVoyageStatus(needs: VoyageStatusNeeds, parts: Parts, user: RequestUser) {
  const { loadState, readAppliedPlaybooks } = parts
  const loadShell = () => needs.onboarding.loadOnboardingState(String(user.id))
  const isAiReady = async () => (await needs.onboarding.resolveAiReadiness(user)).configured
  const loadTriage = async () => (await loadState()).triage
  const orUnknown = (act: Promise<Act>) => act.catch(() => UNKNOWN_ACT)

  const [prepare, meet, build, academy, snapshot, triage] = await Promise.all([
    orUnknown(both(loadShell(), isAiReady(), projectPrepare)),
    orUnknown(both(loadShell(), loadTriage(), projectMeet)),
    orUnknown(both(readAppliedPlaybooks(), loadTriage(), projectBuild)),
    orUnknown(loadState().then((state) => projectLesson(needs, state))),
    parts.buildVoyageSnapshot(user.id).catch(() => null),
    loadTriage().catch(pendingTriage),
  ])
  const acts = { meet, prepare, build, academy }
  const { firstTask } = triage
  const task = firstTask ? { firstTask, facts: detectFirstTaskFacts(needs, firstTask) } : null
  const landing = await parts.decideFor(triage, snapshot)
  return {
    acts,
    ...summarizeActs(acts),
    focus: { active: triage.focus === 'active', scope: resolveFocusScope(landing) },
    landing,
    snapshot: toPublicSnapshot(snapshot),
    journey: projectJourneyProgress(acts, snapshot?.teacher ?? null, task),
    coach: await parts.describeFirstTaskCoach(firstTask),
  }
}

const both = async <One, Other>(
  one: Promise<One>,
  other: Promise<Other>,
  project: (one: One, other: Other) => Act,
) => project(...(await Promise.all([one, other])))

function projectLesson(needs: RunTimingsNeeds, { triage: { firstTask }, lessons }: AcademyState): Act {
  return firstTask
    ? projectFirstTaskAct(detectFirstTaskFacts(needs, firstTask), firstTask)
    : projectAcademy(lessons)
}
