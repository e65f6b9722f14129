/*
 * Offers the academy to the rest of the server without loading the classroom at startup: its types
 * are imported here, its code only inside a function. The methods that are handed out wait for the
 * classroom and pass the call on. It also registers what happens to the stored progress when the
 * owner or a workspace goes.
 */
import type { FastifyPluginAsync } from 'fastify'
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import type { Classroom, ClassroomNeeds } from './classroom.ts'
import { type AcademyRoutesNeeds, createAcademyRoutes } from './routes.ts'
import { createVoyageRoutes } from './voyage/routes.ts'

export type { Classroom } from './classroom.ts'

export type AcademyNeeds = ClassroomNeeds & AcademyRoutesNeeds

/** Where new users learn to work here: lessons that a colleague gives, and the first voyage that leads there. */
export interface Academy
  extends Pick<
    Classroom,
    | 'buildPreferredNamePromptAppend'
    | 'buildTriagePromptAppend'
    | 'classroomRulesFor'
    | 'isVoyageBuilding'
    | 'keepOpening'
    | 'recallOpening'
  > {
  /** Everything else, for whoever has something to do there. */
  loadClassroom(): Promise<Classroom>
  routes: FastifyPluginAsync
}

export function createAcademy(env: Environment, needs: AcademyNeeds): Academy {
  // The import has to stay dynamic; a static one would load the classroom's parts together with
  // this module.
  const loadClassroom = atFirstUse(async () => (await import('./classroom.ts')).createClassroom(env, needs))
  env.departures.owner.add(async () => {
    await (await loadClassroom()).startOver()
    // Comes after the stored state was reset; if that fails, these decisions stay as they are.
    needs.runs.clearAllTriageScriptDecisions()
  })
  // The project name is what the state file compares with the workspace's key in first tasks and
  // teacher bindings.
  env.departures.workspace.add(async ({ projectName }) =>
    (await loadClassroom()).forgetWorkspace(projectName),
  )
  return {
    loadClassroom,
    buildPreferredNamePromptAppend: async () => (await loadClassroom()).buildPreferredNamePromptAppend(),
    buildTriagePromptAppend: async (run) => (await loadClassroom()).buildTriagePromptAppend(run),
    keepOpening: async (...args) => (await loadClassroom()).keepOpening(...args),
    recallOpening: async (conversation) => (await loadClassroom()).recallOpening(conversation),
    // Without skills no lesson can match, so the answer is given without loading the classroom.
    classroomRulesFor: async (skills) =>
      skills.length > 0 ? (await loadClassroom()).classroomRulesFor(skills) : null,
    isVoyageBuilding: async (playbookId) => (await loadClassroom()).isVoyageBuilding(playbookId),
    // Both sets of routes get the loader and not a classroom, so registering them needs none to
    // exist yet.
    async routes(app) {
      await app.register(createAcademyRoutes(env, needs, loadClassroom))
      await app.register(createVoyageRoutes(env, loadClassroom))
    },
  }
}
