import { readdir, readlink } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Employees } from '../../employees/index.ts'
import { managedCopyOf } from '../copies/managedCopies.ts'
import { isManagedCopy } from '../copies/markers.ts'
import { linkSkill, removeSkillFolder, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'

export interface PersonalSkillsNeeds {
  employees: Pick<Employees, 'isEmployeeProjectionEnabled'>
}

export type PersonalSkill =
  { method: 'symlink' | 'copy' | 'conflict'; existed: boolean } | { method: 'error'; error: string }

/** Skills of the pool where they belong to a user: as links, or as copies where links aren't allowed. */
export interface PersonalSkills {
  /** What stands there already is never overwritten. */
  ensureClaudePersonalSkill(skillName: string, sourceDir: string, userId?: string): Promise<PersonalSkill>
  /** Only what leads to the source, or was copied by the platform. It never fails. */
  removeClaudePersonalSkill(skillName: string, sourceDir?: string, userId?: string): Promise<void>
  /** The same for a skill of the pool, unless the organisation hands it out through its employees. */
  handOutSkill(skillName: string, userId?: string): Promise<PersonalSkill | null>
  /** Does it for the whole pool. */
  syncExistingGlobalSkillsToClaude(userId?: string): Promise<void>
  /** Whoever has such a folder, by the name of the folder in which the user's data lies. */
  listSkillUsers(): Promise<string[]>
}

export function createPersonalSkills(env: Environment, needs: PersonalSkillsNeeds): PersonalSkills {
  const { log, paths } = env

  const ensureClaudePersonalSkill: PersonalSkills['ensureClaudePersonalSkill'] = async (
    skillName,
    sourceDir,
    userId = 'default',
  ) => {
    paths.ensureUserClaudeHomeStructure(userId)
    const target = join(paths.getUserClaudeSkillsDir(userId), skillName)
    try {
      const present = await entryAt(target)
      if (present?.isSymbolicLink()) {
        const method = (await leadsTo(target, sourceDir)) ? 'symlink' : 'conflict'
        return { method, existed: true }
      }
      if (present) return { method: (await isManagedCopy(target)) ? 'copy' : 'conflict', existed: true }
    } catch (error) {
      return { method: 'error', error: messageOf(error) }
    }
    try {
      await linkSkill(sourceDir, target)
      return { method: 'symlink', existed: false }
    } catch {
      // Somebody else may have been faster with the link.
      await replaceSkillFolder(env, target, async () =>
        (await entryAt(target)) ? null : managedCopyOf(env, sourceDir),
      )
      return { method: 'copy', existed: false }
    }
  }

  const removeClaudePersonalSkill: PersonalSkills['removeClaudePersonalSkill'] = async (
    skillName,
    sourceDir = '',
    userId = 'default',
  ) => {
    const target = join(paths.getUserClaudeSkillsDir(userId), skillName)
    const isOurs = async () => {
      const present = await entryAt(target)
      if (!present?.isSymbolicLink()) return present !== null && isManagedCopy(target)
      return sourceDir === '' || leadsTo(target, sourceDir)
    }
    await removeSkillFolder(env, target, isOurs).catch(() => {})
  }

  const handOutSkill: PersonalSkills['handOutSkill'] = async (skillName, userId) => {
    const folder = join(paths.getSystemSkillsDir(), skillName)
    const isDelivered = await pathExists(join(folder, CLOUD_MANIFEST_FILE))
    if (!isDelivered || !needs.employees.isEmployeeProjectionEnabled()) {
      return ensureClaudePersonalSkill(skillName, folder, userId)
    }
    await removeClaudePersonalSkill(skillName, folder, userId)
    return null
  }

  return {
    ensureClaudePersonalSkill,
    handOutSkill,
    removeClaudePersonalSkill,
    listSkillUsers: () => readdir(join(paths.getSystemDir(), 'users')).catch(() => []),

    async syncExistingGlobalSkillsToClaude(userId) {
      const pool = paths.getSystemSkillsDir()
      for (const name of (await readdir(pool)).filter(isSkillName)) {
        const folder = join(pool, name)
        if (!(await pathExists(join(folder, 'SKILL.md')))) continue
        if ((await handOutSkill(name, userId))?.method !== 'conflict') continue
        log.warn(
          `[SkillInstaller] User Claude runtime skill "${name}" exists and is not managed, skipping link`,
        )
      }
    },
  }
}

async function leadsTo(link: string, source: string): Promise<boolean> {
  return resolve(link, '..', await readlink(link)) === resolve(source)
}
