import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { EMPLOYEE_PROJECTION_MARKER, isManagedCopy } from '../copies/markers.ts'
import type { WorkspacesNeeds } from '../copies/workspaceCopies.ts'
import type { SkillMounts } from './mounts.ts'
import type { SkillConfigs } from './skillConfig.ts'

/**
 * Mounts what lies in the workspaces' skill folders and stands in no register: whoever put it there left that out. A kill
 * or a full disk may also have left a mounted skill without its copy, or an unmounted one with it. Answers how many skills it has mounted, and how many it couldn't.
 */
export type ReconcileAllWorkspaceSkillMounts = () => Promise<{
  workspaces: number
  repaired: number
  failed: number
}>

export function createReconcileMounts(
  { log, paths }: Environment,
  needs: WorkspacesNeeds,
  { ensureWorkspaceSkillMounted, syncWorkspaceSkillAgents, unmountSkill }: SkillMounts,
  { readMountedSkillNamesSync }: Pick<SkillConfigs, 'readMountedSkillNamesSync'>,
): ReconcileAllWorkspaceSkillMounts {
  const tag = '[WorkspaceSkillManager]'

  async function reconcile(workspacePath: string): Promise<{ repaired: number; failed: number }> {
    const result = { repaired: 0, failed: 0 }
    syncWorkspaceSkillAgents(workspacePath, 'startup')
    const folder = join(workspacePath, '.claude', 'skills')
    const names: string[] = await readdir(folder).catch(() => [])
    const { names: mounted, unmounted, ok } = readMountedSkillNamesSync(workspacePath)
    if (names.length + mounted.size === 0) return result
    if (!ok) {
      log.warn(`${tag} 挂载册不可读，跳过本轮挂载对账：`, workspacePath)
      return result
    }
    for (const name of names.filter((each) => unmounted.has(each))) {
      if (await isManagedCopy(join(folder, name))) await unmountSkill(workspacePath, name)
    }
    for (const name of new Set([...names, ...mounted]).difference(unmounted)) {
      if (!isSkillName(name)) continue
      const isMissing = mounted.has(name)
        ? !names.includes(name) && (await pathExists(join(paths.getSystemSkillsDir(), name, 'SKILL.md')))
        : await isPlainSkill(join(folder, name))
      if (!isMissing) continue
      const answer = await ensureWorkspaceSkillMounted(workspacePath, name)
      if (!answer.mounted) {
        result.failed++
        continue
      }
      result.repaired++
      const event = { event: 'workspace_skill_mount_repaired', workspacePath, skill: name }
      log.info(`${tag} 挂载对账补册：`, JSON.stringify(event))
    }
    return result
  }

  return async () => {
    const sum = { workspaces: 0, repaired: 0, failed: 0 }
    for (const { fullPath } of await needs.catalogue.listProjectsMetadata()) {
      sum.workspaces++
      try {
        const { repaired, failed } = await reconcile(fullPath)
        sum.repaired += repaired
        sum.failed += failed
      } catch (error) {
        sum.failed++
        log.warn(`${tag} 挂载对账失败：`, fullPath, messageOf(error))
      }
    }
    return sum
  }
}

/** No link, and no copy that an employee brought: those come and go with the backpack. */
async function isPlainSkill(folder: string): Promise<boolean> {
  const entry = await entryAt(folder).catch(() => null)
  const has = (file: string) => pathExists(join(folder, file))
  return entry?.isDirectory() === true && !(await has(EMPLOYEE_PROJECTION_MARKER)) && has('SKILL.md')
}
