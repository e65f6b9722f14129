/*
 * Builds everything that deals with what routines have learnt and hands it out as one object. The
 * functions for versions, traces, actions and tool observations are made first, over the same
 * database, then merged into one bag from which the routine-facing, publishing and governance
 * parts take what they need. Governance has its own dynamic imports and reaches callers through
 * the routes alone. Forgetting a workspace goes straight to the tables, past those parts.
 */
import type { FastifyInstance } from 'fastify'
import { functionsAtFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import { createExperienceActions } from './experienceActions.ts'
import type { ExperienceGovernanceNeeds } from './experienceGovernance.ts'
import { addExperienceRoutes } from './experienceRoutes.ts'
import { type Binding, createEntrySteps } from './experienceRows.ts'
import { createExperienceTraces, type ExperienceTraces } from './experienceTraces.ts'
import { createExperienceVersions, type ExperienceVersions } from './experienceVersions.ts'
import { createPublishExperiences, type PublishExperiences } from './publishExperiences.ts'
import { createRoutineExperiences, type RoutineExperiences } from './routineExperiences.ts'
import { createReviewExperienceSafety, type SafetyReviewNeeds } from './safetyReview.ts'
import { createToolObservations, type ToolObservations } from './toolObservations.ts'

export type ExperiencesNeeds = ExperienceGovernanceNeeds & SafetyReviewNeeds

/** What routines have learnt: from the first text that the memory service extracts to what a later run reads. */
export interface Experiences
  extends RoutineExperiences,
    PublishExperiences,
    Pick<
      ExperienceVersions,
      | 'listExperienceCandidatesWithoutContentSource'
      | 'recordExperienceCandidates'
      | 'repairExperienceCandidateContent'
    >,
    Pick<ExperienceTraces, 'listExperienceReads'>,
    Pick<ToolObservations, 'recordRoutineToolObservations'> {
  addRoutes(app: FastifyInstance): void
  /** A new workspace in its place begins with nothing of it. */
  forgetWorkspace(projectName: string): void
}

export interface ExperienceOwners {
  /** Whose experiences people govern; that works while the memory service is away. */
  identity(): Binding
  /** Whose experiences runs read; null while memory is off. */
  readableIdentity(): Binding | null
}

/**
 * Each of these needs a workspace_id column, because forgetWorkspace filters on it. A table left
 * out here would keep its rows for a new workspace with the same key.
 */
const TABLES = [
  ...['experience_versions', 'experience_reads', 'experience_index_log'],
  ...['experience_hint_log', 'routine_tool_observations', 'routine_cases'],
]

export function createExperiences(
  env: Pick<Environment, 'log'>,
  needs: ExperiencesNeeds,
  database: GovernanceDatabase,
  owners: ExperienceOwners,
  now: () => number = Date.now,
): Experiences {
  const { log } = env
  const steps = createEntrySteps(database, now)
  const versions = createExperienceVersions(log, database, steps, now)
  const traces = createExperienceTraces(log, database, now)
  const actions = createExperienceActions(database, steps)
  const observations = createToolObservations(log, database, now)
  // Spreading copies own properties only, so owners has to carry its functions on itself; methods
  // on a class prototype would be lost here.
  const parts = { ...versions, ...traces, ...actions, ...observations, ...owners, now }
  const governance = functionsAtFirstUse(async () => {
    const { createExperienceGovernance } = await import('./experienceGovernance.ts')
    const { createExperienceEntries } = await import('./experienceEntries.ts')
    return createExperienceGovernance(env, needs, { ...parts, ...createExperienceEntries(database) })
  })

  return {
    ...parts,
    ...createRoutineExperiences(env, parts),
    ...createPublishExperiences(env, {
      ...parts,
      reviewExperienceSafety: createReviewExperienceSafety(needs),
    }),
    addRoutes: (app) => addExperienceRoutes(app, log, governance),
    forgetWorkspace(projectName) {
      // Without a database there is nothing to delete, and the statements below are not prepared.
      if (!database.exists()) return
      // One transaction for the whole list, so that a failing DELETE doesn't leave a workspace
      // half forgotten.
      database.transaction(() => {
        for (const table of TABLES) {
          // SQL can't bind a table name as a parameter; it comes from the constant above, while
          // the key is bound.
          database.prepare(`DELETE FROM ${table} WHERE workspace_id = ?`).run(projectName)
        }
      })
    },
  }
}
