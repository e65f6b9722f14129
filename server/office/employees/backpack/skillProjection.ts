import { existsSync, lstatSync, mkdirSync, readlinkSync, rmSync, unlinkSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { namesIn } from '../../../base/files/namesIn.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { resolveManagedCopySourceFingerprint } from '../../skills/copies/managedCopies.ts'
import { EMPLOYEE_PROJECTION_MARKER, readMarker } from '../../skills/copies/markers.ts'
import { linkSkill, replaceSkillFolder, type SkillCopy } from '../../skills/copies/replaceSkillFolder.ts'
import type { Skills } from '../../skills/index.ts'

export interface SkillProjectionNeeds {
  skills: Pick<Skills, 'readMountedSkillNamesSync' | 'syncWorkspaceSkillAgents'>
}

export interface ProjectedSkill {
  name: string
  /**
   * "mounted": the workspace has it anyway. "skipped": nobody has such a skill. "existed": it was there already.
   * "conflict": something of the user's has its name and stays.
   */
  action: 'mounted' | 'skipped' | 'existed' | 'conflict' | 'projected' | 'failed'
  error?: string
}

/** Lays the skills of backpacks into a workspace, where agents look for them, and takes them out again. */
export interface SkillProjection {
  isEmployeeProjectionEnabled(): boolean
  ensureEmployeeSkillProjections(request: {
    workspacePath: string
    skillNames?: readonly string[]
  }): Promise<ProjectedSkill[]>
  /** Answers the names of what it has removed. */
  pruneEmployeeSkillProjections(request: { workspacePath: string; keepNames?: readonly string[] }): string[]
}

export function createSkillProjection(env: Environment, needs: SkillProjectionNeeds): SkillProjection {
  const { variables, paths, log } = env
  const pool = () => resolve(paths.getSystemSkillsDir())
  const folderOf = (workspacePath: string) => join(workspacePath, '.claude', 'skills')

  /** How a backpack's skill lies there; null for what belongs to the workspace's mounts or to the user. */
  function classifyProjection(target: string, mounted: ReadonlySet<string>): 'symlink' | 'copy' | null {
    if (mounted.has(basename(target))) return null
    try {
      const entry = lstatSync(target)
      if (entry.isSymbolicLink()) {
        const source = resolve(dirname(target), readlinkSync(target))
        return isPathInside(pool(), source) ? 'symlink' : null
      }
      return entry.isDirectory() && existsSync(join(target, EMPLOYEE_PROJECTION_MARKER)) ? 'copy' : null
    } catch {
      return null
    }
  }

  async function project(
    workspacePath: string,
    name: string,
    mounted: ReadonlySet<string>,
  ): Promise<ProjectedSkill['action']> {
    const source = join(pool(), name)
    const target = join(folderOf(workspacePath), name)
    if (mounted.has(name)) return 'mounted'
    if (!existsSync(join(source, 'SKILL.md'))) return 'skipped'
    const kind = classifyProjection(target, mounted)
    if (kind === 'symlink' || (kind === 'copy' && (await isUpToDate(target, source)))) return 'existed'
    if (kind === 'copy') {
      await replaceSkillFolder(env, target, () => projectionOf(name, source))
      return 'projected'
    }
    // Also a link of the user's to a disk that isn't there now.
    if (await entryAt(target)) {
      const place = { workspacePath, skill: name, target }
      log.warn('[EmployeeBackpack] 背包技能被本空间同名副本遮蔽,投影跳过:', place)
      return 'conflict'
    }
    mkdirSync(dirname(target), { recursive: true })
    try {
      await linkSkill(source, target)
    } catch {
      // Another conversation may have been faster with the link.
      await replaceSkillFolder(env, target, async () =>
        (await entryAt(target)) ? null : projectionOf(name, source),
      )
    }
    return 'projected'
  }

  /** The skills' own helpers come and go with them. */
  const syncAgents = (workspacePath: string) =>
    needs.skills.syncWorkspaceSkillAgents(workspacePath, 'backpack')

  return {
    isEmployeeProjectionEnabled: () =>
      variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED?.trim().toLowerCase() !== 'false',

    async ensureEmployeeSkillProjections({ workspacePath, skillNames = [] }) {
      if (!workspacePath) return []
      const { names: mounted } = needs.skills.readMountedSkillNamesSync(workspacePath)
      const names = skillNames.map((name) => name.trim()).filter(isSkillName)
      const projected: ProjectedSkill[] = []
      for (const name of names) {
        try {
          projected.push({ name, action: await project(workspacePath, name, mounted) })
        } catch (error) {
          projected.push({ name, action: 'failed', error: messageOf(error) })
        }
      }
      if (projected.some(({ action }) => action === 'projected')) syncAgents(workspacePath)
      return projected
    },

    pruneEmployeeSkillProjections({ workspacePath, keepNames = [] }) {
      const folder = folderOf(workspacePath)
      const names = workspacePath ? namesIn(folder) : []
      if (names.length === 0) return []
      const { names: mounted, ok } = needs.skills.readMountedSkillNamesSync(workspacePath)
      if (!ok) {
        // Nobody knows now which of the links belong to the workspace itself.
        log.warn('[EmployeeBackpack] 挂载册不可读,跳过本轮投影清理:', workspacePath)
        return []
      }
      const removed = names.filter((name) => {
        const target = join(folder, name)
        const kind = classifyProjection(target, mounted)
        const isDangling = kind === 'symlink' && !existsSync(join(target, 'SKILL.md'))
        if (!kind || (keepNames.includes(name) && !isDangling)) return false
        return remove(target, kind)
      })
      if (removed.length > 0) syncAgents(workspacePath)
      return removed
    },
  }
}

async function projectionOf(skillName: string, source: string): Promise<SkillCopy> {
  const sourceFingerprint = await resolveManagedCopySourceFingerprint(source)
  const facts = { axis: 'employee', skillName, projectedAt: new Date().toISOString(), sourceFingerprint }
  return { source, marker: { file: EMPLOYEE_PROJECTION_MARKER, facts } }
}

/** Where the disk knows no links, a skill that was updated in the pool is still the old one in its copies. */
async function isUpToDate(copy: string, source: string): Promise<boolean> {
  const marker = await readMarker(copy, EMPLOYEE_PROJECTION_MARKER)
  return marker?.sourceFingerprint === (await resolveManagedCopySourceFingerprint(source))
}

/** False when it is still there, or when another conversation was faster. */
function remove(target: string, kind: 'symlink' | 'copy'): boolean {
  try {
    if (kind === 'symlink') unlinkSync(target)
    else rmSync(target, { recursive: true })
    return true
  } catch {
    return false
  }
}
