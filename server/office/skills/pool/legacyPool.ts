/*
 * Makes the skills of the agent skills folder available in the system pool, each as a link or,
 * where linking fails, as a folder with a managed-copy marker that records its origin. A name
 * already present in the pool wins, so a repeated run leaves it alone.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { entryAt, pathExists } from '../../../base/pathExists.ts'
import { isSkillName } from '../../../base/skillName.ts'
import { MANAGED_COPY_MARKER } from '../copies/markers.ts'
import { linkSkill, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'

/** Takes the skills of the earlier pool over into the present one, as links. The old folders stay as they are. */
export async function migrateLegacyGlobalSkills(env: Environment): Promise<void> {
  const old = env.paths.getAgentSkillsDir()
  // A missing old folder reads as an empty list, so there is nothing to do.
  for (const entry of await readdir(old, { withFileTypes: true }).catch(() => [])) {
    const { name } = entry
    const source = join(old, name)
    const target = join(env.paths.getSystemSkillsDir(), name)
    if (!entry.isDirectory() || !isSkillName(name) || !(await pathExists(join(source, 'SKILL.md')))) continue
    if (await entryAt(target)) continue
    try {
      await linkSkill(source, target)
    } catch {
      const facts = { migratedFrom: source, createdAt: new Date().toISOString() }
      const marker = { file: MANAGED_COPY_MARKER, facts }
      await replaceSkillFolder(env, target, async () => ({ source, marker }))
    }
  }
}
