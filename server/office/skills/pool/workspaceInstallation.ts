/*
 * Copies pool skills into a workspace and keeps what they replace, so that a replacement can be
 * undone. Installing and restoring take the same path: lock the skill in that workspace, back up
 * what stands there, replace the folder, release the lock and then mount the skill. The snapshot
 * id in the returned rollbackRef leads a later restore to its backup folder. A restore makes a
 * backup too, so it can be undone the same way.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { acquireProcessDirectoryLock } from '../../../base/files/directoryLock.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { managedCopyOf } from '../copies/managedCopies.ts'
import { copyExactly, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'
import type { SkillMounts } from '../workspace/mounts.ts'
import type { SkillPool } from './skillPool.ts'

/** Undoes a replacement: the assistant's tool for that, and what it needs to know. */
export interface RollbackRef {
  tool: 'restore_skill_install'
  name: string
  snapshotId: string
}

interface InWorkspace {
  projectPath: string
}

/** Skills of the pool in single workspaces; whatever they replace there is kept and can be put back. */
export interface WorkspaceInstallation {
  installFromGlobalPool(
    skillName: string,
    options: InWorkspace & { force?: boolean },
  ): Promise<{
    version: string | null
    /** Null when nothing was replaced. */
    rollbackRef: RollbackRef | null
    /**
     * The files can be in place although mounting failed; mountError then says why.
     */
    mounted: boolean
    mountError: string | null
  }>
  restoreInstallation(
    skillName: string,
    snapshotId: string,
    options: InWorkspace,
  ): Promise<{ name: string; restored: true; rollbackRef: RollbackRef | null }>
}

export function createWorkspaceInstallation(
  env: Environment,
  { getGlobalSkillInfo }: Pick<SkillPool, 'getGlobalSkillInfo'>,
  { ensureWorkspaceSkillMounted }: Pick<SkillMounts, 'ensureWorkspaceSkillMounted'>,
): WorkspaceInstallation {
  const skillsOf = (projectPath: string) => join(projectPath, '.claude', 'skills')
  const backupOf = (projectPath: string, skillName: string, snapshotId: string) =>
    join(projectPath, '.claude', '.skill-backups', skillName, snapshotId)

  /** Who finds it taken shows the user anew what would happen. */
  async function withInstallationLock<T>(
    skillName: string,
    projectPath: string,
    operation: () => Promise<T>,
  ): Promise<T> {
    if (!isSkillName(skillName) || !projectPath) throw refusal('Invalid installation target')
    // The lock lies in this folder, so the folder has to exist first.
    await mkdir(skillsOf(projectPath), { recursive: true })
    // The leading dot keeps the lock from colliding with a skill's name, and a lock per skill lets
    // others in the same workspace change meanwhile.
    const lock = join(skillsOf(projectPath), `.${skillName}.install-lock`)
    // Taken outside the `try`: if this throws, the `finally` must not release a lock that somebody
    // else holds.
    const release = acquireProcessDirectoryLock(lock, '安装副本正在变更，请重新预览后重试')
    try {
      return await operation()
    } finally {
      release()
    }
  }

  // Expects the caller to hold the lock. Where nothing stands there is nothing to go back to,
  // hence null. A link is refused before anything is written, which also ends the install or
  // restore that asked.
  async function backupInstallation(skillName: string, projectPath: string): Promise<RollbackRef | null> {
    const target = join(skillsOf(projectPath), skillName)
    const present = await entryAt(target)
    if (!present) return null
    if (present.isSymbolicLink()) throw refusal('Cannot replace a symlink installation')
    const snapshotId = randomUUID()
    const folder = backupOf(projectPath, skillName, snapshotId)
    await mkdir(folder, { recursive: true })
    // The subfolder keeps the skill's files apart from the manifest, which a restore mustn't put
    // back with them.
    await copyExactly(target, join(folder, 'content'))
    // With the real path, the comparison at restore also holds when the workspace is reached
    // through a link.
    const manifest = { skillName, projectPath: await realpath(projectPath), snapshotId }
    // Written last: a backup cut off before this has no manifest, and a restore from it fails on
    // reading.
    await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest))
    return { tool: 'restore_skill_install', name: skillName, snapshotId }
  }

  return {
    async installFromGlobalPool(skillName, { projectPath, force = false }) {
      const skill = getGlobalSkillInfo(skillName)
      if (!skill.exists) throw new AppError('SKILL_NOT_FOUND', skill.error ?? `技能 "${skillName}" 未安装`)
      const rollbackRef = await withInstallationLock(skillName, projectPath, async () => {
        const target = join(skillsOf(projectPath), skillName)
        if (!force && (await entryAt(target))) {
          throw new AppError('SKILL_ALREADY_EXISTS', `技能 "${skillName}" 已存在`, { statusCode: 409 })
        }
        // Without `force` nothing stands at the target by now, so this gives null.
        const replaced = await backupInstallation(skillName, projectPath)
        const source = join(env.paths.getSystemSkillsDir(), skillName)
        await replaceSkillFolder(env, target, () => managedCopyOf(env, source))
        return replaced
      })
      const mount = await ensureWorkspaceSkillMounted(projectPath, skillName)
      // `mount` is spread last, so its mountError, if it has one, replaces the null.
      return { version: skill.version, rollbackRef, mountError: null, ...mount }
    },

    async restoreInstallation(skillName, snapshotId, { projectPath }) {
      // Before any path is made of it.
      if (!/^[0-9a-f-]{36}$/.test(snapshotId)) throw refusal('Invalid installation snapshot')
      const rollbackRef = await withInstallationLock(skillName, projectPath, async () => {
        const folder = backupOf(projectPath, skillName, snapshotId)
        // A snapshot that doesn't exist fails here, before the present installation is touched.
        const manifest = recordOf(parseJson(await readFile(join(folder, 'manifest.json'), 'utf8')))
        const isMeant =
          manifest.skillName === skillName && manifest.projectPath === (await realpath(projectPath))
        if (!isMeant) throw refusal('Snapshot target mismatch')
        const replaced = await backupInstallation(skillName, projectPath)
        const source = join(folder, 'content')
        // Puts the content back as it was saved, whereas an install makes a managed copy from the
        // pool.
        await replaceSkillFolder(env, join(skillsOf(projectPath), skillName), async () => ({
          source,
          isExact: true,
        }))
        return replaced
      })
      await ensureWorkspaceSkillMounted(projectPath, skillName)
      return { name: skillName, restored: true, rollbackRef }
    },
  }
}

const refusal = (message: string) => new AppError('SKILL_INSTALLATION_REFUSED', message, { statusCode: 400 })
