/*
 * Turns the log of academy events into a report of how far each attempt at the voyage got and how
 * long after its start each step was reached. Events are sorted by time and cut into attempts, run
 * timings are read once for the whole span, and each attempt is then summarised with the runs that
 * fall inside it. The deliverable is dated by those runs, the other steps by events.
 */
import type { JsonRecord } from '../../../base/data/jsonValues.ts'
import type { AcademyEvent, AcademyEvents } from '../events.ts'
import { findFirstDeliverableAt, type RunTimingsNeeds } from './firstDeliverable.ts'

type RunTimings = ReturnType<RunTimingsNeeds['progress']['telemetry']['listRunTimingsBetween']>

/** How far people get, and by which events it shows. A result is seen by the runs. */
const STEPS: readonly [id: string, ...events: string[]][] = [
  ['landed', 'landed', 'voyage_act_completed:prepare', 'voyage_act_skipped:prepare'],
  ['ceremony', 'ceremony_started', 'ceremony_scene_shown', 'meet_ready'],
  ['choice', 'triage_choice'],
  ['build', 'playbook_applied', 'voyage_task_chosen'],
  ['colleague', 'voyage_teacher_cta', 'lesson_started', 'voyage_task_chosen'],
  ['deliverable'],
  ['learnt', 'lesson_completed', 'voyage_task_retried'],
]
export const VOYAGE_FUNNEL_STEPS = STEPS.map(([id]) => id)

/** The scenes of the welcome, also as earlier pages called them. */
const SCENES = ['meet', 'wake', 'name', 'choice', 'notice']

/**
 * One cap for the query that serves all attempts together, not for each of them.
 */
const MOST_RUNS = 2000
const [USUAL_ATTEMPTS, MOST_ATTEMPTS] = [5, 50]

interface Attempt {
  startedAt: number
  /** The user has begun once more. */
  reentry: boolean
  events: (AcademyEvent & { at: number })[]
}

export function splitVoyageAttempts(events: readonly AcademyEvent[]): Attempt[] {
  const attempts: Attempt[] = []
  // Events without a readable time or a name are dropped; a NaN would also upset the sorting.
  const timed = events
    .map((event) => ({ ...event, at: Date.parse(event.timestamp) }))
    .filter(({ at, name }) => !Number.isNaN(at) && name)
    .sort((one, other) => one.at - other.at)
  for (const event of timed) {
    const reentry = event.name === 'voyage_reentered'
    // Only the current attempt is searched, so a second `onboarding_started` before any choice
    // stays in the same attempt.
    const hasChosen = attempts.at(-1)?.events.some(({ name }) => name === 'triage_choice')
    // Whoever comes in anew is somebody else: the installation has changed hands.
    const isNewcomer = event.name === 'onboarding_started' && hasChosen
    if (reentry || isNewcomer || attempts.length === 0) {
      attempts.push({ startedAt: event.at, reentry, events: [] })
    }
    attempts.at(-1)!.events.push(event)
  }
  return attempts
}

export function buildVoyageFunnel(voyages: {
  attempts: readonly Attempt[]
  runs: RunTimings
  limit?: number | undefined
}) {
  const { attempts, runs, limit } = voyages
  // Missing, 0 or unreadable limits give 5, -3 gives 1, 2.9 gives 2 and 80 gives 50.
  const most = Math.min(Math.max(Math.trunc(Number(limit)) || USUAL_ATTEMPTS, 1), MOST_ATTEMPTS)
  const summaries = attempts.map((attempt, at) =>
    summarizeAttempt(attempt, runs, attempts[at + 1]?.startedAt),
  )
  return {
    steps: VOYAGE_FUNNEL_STEPS,
    attemptCount: attempts.length,
    attempts: summaries.reverse().slice(0, most),
  }
}

function summarizeAttempt({ startedAt, reentry, events }: Attempt, runs: RunTimings, end?: number) {
  // Matches by plain name or by name and act: `voyage_act_skipped` with act `prepare` fits
  // `voyage_act_skipped:prepare`. Failed outcomes never count.
  const isOf = ({ name, act, outcome }: JsonRecord, names: string[]) =>
    outcome !== 'failed' && (names.includes(String(name)) || names.includes(`${name}:${act}`))
  // Only the end is cut off here; the start is passed on as `since` below. The newest attempt has
  // no end.
  const own = runs.filter(({ completedAt }) => completedAt < (end ?? Number.POSITIVE_INFINITY))
  const timeOf = (id: string, names: string[]) =>
    id === 'deliverable'
      ? findFirstDeliverableAt(own, { since: startedAt })
      : (events.find((event) => isOf(event, names))?.at ?? null)
  const choice = events.findLast(({ name }) => name === 'triage_choice')?.choice ?? null
  const scene = events.findLast(({ scene }) => SCENES.includes(String(scene)))?.scene ?? null
  return {
    startedAt: new Date(startedAt).toISOString(),
    endedAt: end === undefined ? null : new Date(end).toISOString(),
    reentry,
    choice,
    lastScene: scene,
    /** In milliseconds since the beginning; null for what was not reached. */
    reachedAfterMs: Object.fromEntries(
      STEPS.map(([id, ...names]) => {
        // Null has to be kept apart, as subtracting from it would give a negative time.
        const at = timeOf(id, names)
        return [id, at === null ? null : at - startedAt]
      }),
    ),
  }
}

/** How people have got through their first hour. It stays on this machine. */
export async function loadVoyageFunnel(
  { progress }: RunTimingsNeeds,
  { readAllAcademyEvents }: Pick<AcademyEvents, 'readAllAcademyEvents'>,
  { limit }: { limit?: number | undefined } = {},
) {
  const attempts = splitVoyageAttempts(await readAllAcademyEvents())
  // Attempts are in order of time, so the first start covers them all; without attempts no runs
  // are asked for.
  const from = attempts[0]?.startedAt
  const runs = from === undefined ? [] : progress.telemetry.listRunTimingsBetween({ from, limit: MOST_RUNS })
  return buildVoyageFunnel({ attempts, runs, limit })
}
