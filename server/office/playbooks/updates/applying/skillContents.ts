import { cp, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { AppError } from '../../../../base/errors.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import { replaceFolder, withStaging } from '../../../../base/files/replaceFolder.ts'
import { directoryHash } from '../../release/directoryHash.ts'

export type SkillContents = ReturnType<typeof createSkillContents>

/** Where the contents of a skill are that were agreed to, by their fingerprint. */
export function createSkillContents({ paths }: Pick<Environment, 'paths'>) {
  return {
    /** Before an update replaces a copy: nobody else may have its contents any more, and a recovery has to bring them back. */
    async keep(keptIn: string, folder: string): Promise<void> {
      const source = await realpath(folder).catch(() => null)
      const hash = source && (await directoryHash(source))
      if (!hash || (await pathExists(join(keptIn, hash)))) return
      await replaceFolder(join(keptIn, hash), (staging) => cp(source, staging, { recursive: true }))
    },

    forget: (keptIn: string) => rm(keptIn, { recursive: true, force: true }),

    /**
     * Hands over a copy with exactly these contents. Agents can write where playbooks and skills lie, so it is taken first
     * and looked at then. What was kept is closed to them, and comes back as it is: its paths may have moved.
     */
    async withContents<T>(
      {
        name,
        hash,
        keptIn,
        folders,
      }: { name: string; hash: string; keptIn: string; folders: readonly string[] },
      work: (folder: string) => Promise<T>,
    ): Promise<T> {
      const kept = join(keptIn, hash)
      if (await pathExists(kept)) return work(kept)
      return withStaging(join(paths.getSystemCacheDir(), 'playbook-skill'), async (staging) => {
        for (const [at, folder] of folders.entries()) {
          const copy = join(staging, String(at), name)
          if (!(await pathExists(folder))) continue
          await cp(await realpath(folder), copy, { recursive: true, verbatimSymlinks: true })
          if ((await directoryHash(copy)) === hash) return work(copy)
        }
        const message = `PLAYBOOK_PLAN_STALE: 技能「${name}」的内容已变化，请重新预览并确认`
        throw new AppError('PLAYBOOK_PLAN_STALE', message, { statusCode: 409 })
      })
    },
  }
}
