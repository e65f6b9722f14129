import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { finishReplacements } from '../../../base/replaceFolder.ts'
import type { WorkspacesNeeds } from '../copies/workspaceCopies.ts'
import { migrateLegacyGlobalSkills } from './legacyPool.ts'
import { UNPACKED_FOLDER, UPLOADS_FOLDER } from './packageImport.ts'
import type { PersonalSkills } from './personalSkills.ts'

/**
 * For a start, before anybody asks for a skill: finishes or removes what a kill has left halfway, and takes over
 * the earlier pool.
 */
export async function putSkillsInOrder(
  env: Environment,
  needs: WorkspacesNeeds,
  { listSkillUsers, syncExistingGlobalSkillsToClaude }: PersonalSkills,
): Promise<void> {
  const { log, paths } = env
  const pool = paths.getSystemSkillsDir()
  const attempt = (words: string, step: Promise<unknown>) =>
    step.catch((error) => log.warn(`[SkillInstaller] Failed to ${words}:`, messageOf(error)))

  const workspaces = await needs.catalogue.listProjectsMetadata()
  const parents = [
    pool,
    paths.getCacheDir(),
    ...(await listSkillUsers()).map((userId) => paths.getUserClaudeSkillsDir(userId)),
    ...workspaces.map(({ fullPath }) => join(fullPath, '.claude', 'skills')),
  ]
  for (const parent of parents) {
    await attempt(`finish what was being replaced in ${parent}`, finishReplacements(parent))
  }
  for (const name of [UPLOADS_FOLDER, UNPACKED_FOLDER]) {
    await attempt(`empty ${name}`, rm(join(pool, name), { recursive: true, force: true }))
  }
  await attempt('migrate legacy skills', migrateLegacyGlobalSkills(env))
  await attempt(
    'sync existing skills to user Claude runtime skills dir',
    syncExistingGlobalSkillsToClaude('default'),
  )
}
