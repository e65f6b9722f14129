/*
 * Repairs the skill folders at start and then fills them. Interrupted replacements are finished
 * first, leftovers of imports are deleted next, then the earlier pool is taken over, and finally
 * the default user gets the skills of the pool. The order matters: the migration skips names that
 * are taken, so it must see a settled pool, and the sync hands out what the pool holds by then.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { finishReplacements } from '../../../base/files/replaceFolder.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { MANAGED_COPY_MARKER } from '../copies/markers.ts'
import { linkSkill, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'
import type { WorkspacesNeeds } from '../copies/workspaceCopies.ts'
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
  // A failed step is logged and swallowed, so the later ones still run.
  const attempt = (words: string, step: Promise<unknown>) =>
    step.catch((error) => log.warn(`[SkillInstaller] Failed to ${words}:`, messageOf(error)))

  const workspaces = await needs.catalogue.listProjectsMetadata()
  // Besides the pool, users and workspaces hold copies whose replacement may have been cut off
  // midway, so their skill folders are visited too.
  const parents = [
    pool,
    paths.getCacheDir(),
    ...(await listSkillUsers()).map((userId) => paths.getUserClaudeSkillsDir(userId)),
    ...workspaces.map(({ fullPath }) => join(fullPath, '.claude', 'skills')),
  ]
  for (const parent of parents) {
    await attempt(`finish what was being replaced in ${parent}`, finishReplacements(parent))
  }
  // `force` keeps a missing folder from counting as a failure.
  for (const name of [UPLOADS_FOLDER, UNPACKED_FOLDER]) {
    await attempt(`empty ${name}`, rm(join(pool, name), { recursive: true, force: true }))
  }
  await attempt('migrate legacy skills', migrateLegacyGlobalSkills(env))
  await attempt(
    'sync existing skills to user Claude runtime skills dir',
    syncExistingGlobalSkillsToClaude('default'),
  )
}

/** Takes the skills of the earlier pool over into the present one, as links. The old folders stay as they are. */
async function migrateLegacyGlobalSkills(env: Environment): Promise<void> {
  const old = env.paths.getAgentSkillsDir()
  for (const entry of await readdir(old, { withFileTypes: true }).catch(() => [])) {
    const { name } = entry
    const source = join(old, name)
    const target = join(env.paths.getSystemSkillsDir(), name)
    if (!entry.isDirectory() || !isSkillName(name) || !(await pathExists(join(source, 'SKILL.md')))) continue
    // entryAt reports the entry itself, so a link that leads nowhere still keeps its name taken.
    if (await entryAt(target)) continue
    try {
      await linkSkill(source, target)
    } catch {
      // A link would show its origin by itself; the folder that stands in for it needs a marker
      // for that.
      const facts = { migratedFrom: source, createdAt: new Date().toISOString() }
      const marker = { file: MANAGED_COPY_MARKER, facts }
      await replaceSkillFolder(env, target, async () => ({ source, marker }))
    }
  }
}
