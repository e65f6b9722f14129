import { join } from 'node:path'
import { stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { refreshManagedSkillCopy } from '../copies/managedCopies.ts'
import type { OutdatedCopies } from '../copies/outdatedCopies.ts'
import { removeSkillFolder, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'
import type { RefreshWorkspaceCopies } from '../copies/workspaceCopies.ts'
import { complainAboutSkill } from '../declarations/complainAboutSkill.ts'
import type { DeliveryRules } from '../declarations/deliveryShape.ts'
import { resolveSkillVersion } from '../frontmatter/skillFrontmatter.ts'
import type { SkillFolders } from '../registry/skillFolders.ts'
import type { SkillMounts } from '../workspace/mounts.ts'
import type { PersonalSkills } from './personalSkills.ts'

export interface SkillPlace {
  /** The folder of a workspace; null for the pool, which is there for all of them. */
  projectPath?: string | null
  userId?: string
}

export interface PlaceOptions extends SkillPlace {
  /** Replaces a skill of the same name. */
  force?: boolean
  /** For what was taken from the pool before, with the marks that it had there. */
  keepsMarks?: boolean
  /** For the organisation: what its mark in the skill says. It replaces its own skills, and nobody else's. */
  delivery?: { managedBy: 'kavro-cloud'; locked: boolean; [fact: string]: unknown }
}

/** Where a skill lies that isn't in its usual place, a user's own for instance. */
interface Elsewhere {
  path?: string
}

export interface PlacedSkill {
  name: string
  scope: 'global' | 'project'
  path: string
  version: string | null
  /** Of a workspace: whether the skill stands in its register, and else why not. */
  mounted?: boolean
  mountError?: string
}

export type PoolSkill =
  | {
      exists: true
      name: string
      version: string | null
      description: string
      managedBy: 'cloud' | null
      cloudLocked: boolean
      cloudVersion: string | null
    }
  | { exists: false; error?: string }

/** The pool of skills that all workspaces share, and how skills come and go, there and in single workspaces. */
export interface SkillPool {
  getGlobalSkillInfo(skillName: string): PoolSkill
  /** Installs a skill that lies somewhere, as somebody has written or brought it. */
  installFolder(name: string, source: string, options?: PlaceOptions): Promise<PlacedSkill>
  /**
   * The first half of that: the copy, once all that the skill declares is in order. Answers whether somebody has put it
   * into the place of another one.
   */
  takeIn(name: string, source: string, options: PlaceOptions & Elsewhere): Promise<boolean>
  /** The second half: everybody who works with the skill gets the new one. */
  announce(name: string, place: SkillPlace, isSuccessor: boolean): Promise<PlacedSkill>
  uninstall(
    skillName: string,
    place?: SkillPlace & { allowCloudManaged?: boolean },
  ): Promise<{ name: string; removedFrom: string; removedAt: string }>
  /** Brings all copies of a skill up to date with the pool, where the new one is by now. */
  renewCopies(skillName: string, isSuccessor: boolean): Promise<void>
}

/** The one rule for names, in words for the user. */
export function validateSkillName(name: unknown): { valid: true } | { valid: false; error: string } {
  if (isSkillName(name)) return { valid: true }
  if (typeof name !== 'string' || name === '') return { valid: false, error: '技能名称不能为空' }
  if (name.length > 64) return { valid: false, error: '技能名称过长（最大64字符）' }
  return { valid: false, error: '技能名称只能包含字母、数字和连字符' }
}

export function assertSkillName(name: unknown): asserts name is string {
  const answer = validateSkillName(name)
  if (!answer.valid) throw new AppError('INVALID_SKILL_NAME', answer.error)
}

export function createSkillPool(
  env: Environment,
  needs: { deliveries: DeliveryRules },
  folders: SkillFolders,
  mounts: SkillMounts,
  personal: PersonalSkills,
  refreshWorkspaceCopies: RefreshWorkspaceCopies,
  { renewLater }: Pick<OutdatedCopies, 'renewLater'>,
): SkillPool {
  const { log, paths } = env
  const tag = '[SkillInstaller]'
  const folderOf = (name: string, { projectPath }: SkillPlace) =>
    join(projectPath ? join(projectPath, '.claude', 'skills') : paths.getSystemSkillsDir(), name)

  function assertUnlocked(folder: string, skillName: string): void {
    if (!folders.readCloudBadge(folder)?.cloudLocked) return
    const message = `技能 "${skillName}" 由企业下发并锁定，只能在管理台撤销授权后自动移除`
    throw new AppError('CLOUD_MANAGED_SKILL_LOCKED', message)
  }

  async function renewCopies(skillName: string, isSuccessor: boolean): Promise<void> {
    const source = join(paths.getSystemSkillsDir(), skillName)
    const news = { hasChanged: true, isSuccessor }
    const { failed } = await refreshWorkspaceCopies(skillName, source, news)
    for (const userId of await personal.listSkillUsers()) {
      const target = join(paths.getUserClaudeSkillsDir(userId), skillName)
      const answer = await refreshManagedSkillCopy(env, target, source, news)
      if (answer.outcome === 'failed') failed.push({ workspacePath: target, error: answer.error })
    }
    if (failed.length === 0) return
    log.warn(`${tag} Copies of "${skillName}" could not be renewed:`, failed)
    renewLater()
  }

  const takeIn: SkillPool['takeIn'] = async (
    name,
    source,
    { force = false, keepsMarks = false, delivery, path, ...place },
  ) => {
    assertSkillName(name)
    const frontmatter = folders.parseSkillMd(source)?.frontmatter ?? {}
    const faults = complainAboutSkill(needs.deliveries, source, frontmatter)
    if (faults.length > 0) throw new AppError('INVALID_SKILL_DECLARATION', faults.join('\n'))
    const target = path ?? folderOf(name, place)
    let isTaken = false
    await replaceSkillFolder(env, target, async () => {
      isTaken = await pathExists(target)
      const isTheirs = delivery && (folders.readCloudBadge(target) || !(await entryAt(target)))
      if (delivery ? !isTheirs : !force && isTaken) {
        throw new AppError('SKILL_ALREADY_EXISTS', `技能 "${name}" 已存在`, { statusCode: 409 })
      }
      if (delivery) {
        return { source, isForeign: true, marker: { file: CLOUD_MANIFEST_FILE, facts: delivery } }
      }
      if (!place.projectPath) assertUnlocked(target, name)
      return { source, isForeign: true, keepsMarks }
    })
    // An organisation renews only what it has given itself, which its marks tell.
    return isTaken && !delivery
  }

  const announce: SkillPool['announce'] = async (name, place, isSuccessor) => {
    const { projectPath, userId } = place
    const path = folderOf(name, place)
    const version = resolveSkillVersion(folders.parseSkillMd(path)?.frontmatter ?? null)
    if (projectPath) {
      const mount = await mounts.ensureWorkspaceSkillMounted(projectPath, name)
      return { name, scope: 'project', path, version, ...mount }
    }
    await renewCopies(name, isSuccessor)
    // Work that begins by itself has a home of its own, that of nobody.
    for (const owner of new Set([userId ?? 'default', 'default'])) {
      try {
        await personal.handOutSkill(name, owner)
      } catch (error) {
        log.warn(`${tag} Failed to link "${name}" for its user:`, messageOf(error))
      }
    }
    return { name, scope: 'global', path, version }
  }

  return {
    takeIn,
    announce,
    renewCopies,

    async installFolder(name, source, options = {}) {
      return announce(name, options, await takeIn(name, source, options))
    },

    getGlobalSkillInfo(skillName) {
      const answer = validateSkillName(skillName)
      if (!answer.valid) return { exists: false, error: answer.error }
      const folder = folderOf(skillName, {})
      const skill = folders.parseSkillMd(folder)
      if (!skill) return { exists: false }
      const badge = folders.readCloudBadge(folder)
      return {
        exists: true,
        name: skillName,
        version: resolveSkillVersion(skill.frontmatter, { version: badge?.cloudVersion }),
        description: stringOf(skill.frontmatter.description),
        managedBy: badge?.managedBy ?? null,
        cloudLocked: badge?.cloudLocked ?? false,
        cloudVersion: badge?.cloudVersion ?? null,
      }
    },

    async uninstall(skillName, place = {}) {
      assertSkillName(skillName)
      const path = folderOf(skillName, place)
      const isRemoved = await removeSkillFolder(env, path, async () => {
        if (place.projectPath || place.allowCloudManaged || !(await entryAt(path))) return true
        assertUnlocked(path, skillName)
        // From the earlier pool the next start would take it over again.
        await removeSkillFolder(env, join(paths.getAgentSkillsDir(), skillName))
        return true
      })
      if (!isRemoved) {
        throw new AppError('SKILL_NOT_INSTALLED', `技能 "${skillName}" 未安装`, { statusCode: 404 })
      }
      if (place.projectPath) {
        await mounts.unmountSkill(place.projectPath, skillName).catch((error) => {
          log.warn(`${tag} 技能 "${skillName}" 已删除但摘册失败：`, messageOf(error))
        })
      } else {
        for (const userId of await personal.listSkillUsers()) {
          await personal.removeClaudePersonalSkill(skillName, path, userId)
        }
      }
      log.info(`${tag} Skill "${skillName}" uninstalled from ${path}`)
      return { name: skillName, removedFrom: path, removedAt: new Date().toISOString() }
    },
  }
}
