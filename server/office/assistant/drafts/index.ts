import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { finishReplacements } from '../../../base/files/replaceFolder.ts'
import { createDraftFiles, type DraftFiles } from './draftFiles.ts'
import { createDraftRoutes } from './draftRoutes.ts'
import { createSkillEvaluation, type SkillEvaluation } from './evaluation.ts'
import { createMivoCloudService } from './mirror.ts'
import { createSkillPublishing, type SkillPublishing } from './publishing.ts'
import { createSkillDrafts, type DraftNeeds, type DraftParts, type SkillDrafts } from './skillDrafts.ts'
import { createMivoAgentService } from './subagents.ts'
import { createMivoTemplateService } from './templates.ts'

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
  const evaluation = createSkillEvaluation(needs, parts)
  const mivoSkillService: MivoSkillService = {
    draftState: files.draftState,
    ...createSkillDrafts(env, needs, parts),
    ...evaluation,
    ...createSkillPublishing(env, needs, { ...parts, ...evaluation }),
  }
  return {
    mivoSkillService,

    async finishDrafts() {
      const mirrors = await readdir(paths.getMivoCloudDir()).catch(() => [])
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
      subagents: createMivoAgentService(env, store, auditLogger),
      templates: createMivoTemplateService(env),
      mirror: createMivoCloudService(env, store, auditLogger),
    }),
  }
}
