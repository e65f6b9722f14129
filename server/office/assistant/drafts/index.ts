/*
 * Wires the parts of this folder into one skill service, the routes and a clean-up for the start.
 * The services are wrapped in functionsAtFirstUse, so their modules are imported when one of their
 * functions is first called and not when the program loads. The skill parts share one set of draft
 * files, one store and one audit logger, as locks, snapshots and registry records have to be the
 * same for whoever drafts, evaluates or publishes.
 */
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { functionsAtFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import { finishReplacements } from '../../../base/files/replaceFolder.ts'
import { createDraftFiles, type DraftFiles } from './draftFiles.ts'
import { createDraftRoutes } from './draftRoutes.ts'
import type { SkillEvaluation } from './evaluation.ts'
import type { SkillPublishing } from './publishing.ts'
import type { DraftNeeds, DraftParts, SkillDrafts } from './skillDrafts.ts'

export type { DraftNeeds } from './skillDrafts.ts'

/** The skills that the assistant writes, from the first draft to the pool and back. */
export interface MivoSkillService
  extends SkillDrafts,
    SkillEvaluation,
    SkillPublishing,
    Pick<DraftFiles, 'draftState'> {}

/** What the assistant makes of its own: skills, and helpers for itself. */
export interface Drafts {
  mivoSkillService: MivoSkillService
  /** For a start, before anything is written there. */
  finishDrafts(): Promise<void>
  routes: FastifyPluginAsync
}

export function createDrafts(
  env: Environment,
  needs: DraftNeeds,
  { store, auditLogger }: Omit<DraftParts, 'files'>,
): Drafts {
  const { paths } = env
  const files = createDraftFiles(env, needs)
  const parts = { files, store, auditLogger }
  const mivoSkillService = functionsAtFirstUse<MivoSkillService>(async () => {
    const { createSkillDrafts } = await import('./skillDrafts.ts')
    const { createSkillEvaluation } = await import('./evaluation.ts')
    const { createSkillPublishing } = await import('./publishing.ts')
    // Built ahead of the others because publishing takes its `validateSkill` from here; both then
    // judge a skill by the same rules.
    const evaluation = createSkillEvaluation(needs, parts)
    return {
      draftState: files.draftState,
      ...createSkillDrafts(env, needs, parts),
      ...evaluation,
      ...createSkillPublishing(env, needs, { ...parts, ...evaluation }),
    }
  })
  return {
    mivoSkillService,

    async finishDrafts() {
      // Before the first sync there may be no such folder; that counts as no mirrors and does not
      // stop the start.
      const mirrors = await readdir(paths.getMivoCloudDir()).catch(() => [])
      // These are parents, not the replaced folders themselves: a user's mirror, for example,
      // holds `skills-repo` and `agents`, which are swapped as a whole. A new target of
      // replaceFolder needs its parent in this list.
      const parents = [
        ...[
          paths.getMivoDir(),
          files.library(),
          dirname(paths.getClaudeAgentsDir()),
          files.snapshots('pool'),
        ],
        ...mirrors.map((userId) => join(paths.getMivoCloudDir(), userId)),
      ]
      for (const parent of parents) await finishReplacements(parent)
    },

    routes: createDraftRoutes(env, {
      skills: mivoSkillService,
      subagents: functionsAtFirstUse(async () =>
        (await import('./subagents.ts')).createMivoAgentService(env, store, auditLogger),
      ),
      templates: functionsAtFirstUse(async () =>
        (await import('./templates.ts')).createMivoTemplateService(env),
      ),
      mirror: functionsAtFirstUse(async () =>
        (await import('./mirror.ts')).createMivoCloudService(env, store, auditLogger),
      ),
    }),
  }
}
