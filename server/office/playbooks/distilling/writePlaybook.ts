/*
 * Puts a distilled playbook on disk: its manifest as playbook.json and its skills below skills/,
 * in a folder named by the playbook's id. The content is first built in a staging folder and then
 * takes the place of the final one, so a failure while filling does not leave a half-written
 * playbook. An older playbook of that id is copied to a backup before it is replaced, and only
 * when overwriting was asked for. Drafts use the same filling step, and packaging starts from the
 * folder that a finished write reports.
 */
import { cp, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { replaceFolder, withStaging } from '../../../base/files/replaceFolder.ts'
import { fingerprintManifest, validatePlaybookManifest } from '../manifest/manifest.ts'
import { type PackagedRelease, packagePlaybookRelease } from '../release/packageRelease.ts'
import { copySkill } from './carriedSkills.ts'
import type { DistilledPlaybook } from './distillWorkspace.ts'

export interface WrittenPlaybook {
  dir: string
  playbookId: string
  version: string
  manifestHash: string
  replaced: boolean
  /** Where the one before lies. */
  backupDir: string | null
  bundledSkills: string[]
}

/** Nobody takes these folders for playbooks. */
const BACKUPS = '.backups'
const RELEASES = '.releases'

type Contents = Pick<DistilledPlaybook, 'manifest' | 'bundledSkills'>

async function fill(folder: string, { manifest, bundledSkills }: Contents): Promise<void> {
  await writeFile(join(folder, 'playbook.json'), `${JSON.stringify(manifest, null, 2)}\n`)
  for (const { name, sourceDir } of bundledSkills) await copySkill(sourceDir, join(folder, 'skills', name))
}

/** Writes playbooks into the folder of those that were made here, each as a whole. */
export function createWritePlaybook({ paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>) {
  const folderOf = (id: string) => join(paths.getLocalPlaybooksDir(), id)
  const releases = () => join(paths.getLocalPlaybooksDir(), RELEASES)

  /** What would be refused can be told before anybody agrees to it. */
  async function assertWritable(
    { manifest: { meta } }: Pick<DistilledPlaybook, 'manifest'>,
    overwrite: boolean,
  ): Promise<boolean> {
    const isThere = await pathExists(folderOf(meta.id))
    // Without overwrite an existing folder is a conflict. With it, the result true tells the
    // caller that there is something to back up.
    if (isThere && !overwrite) {
      throw refusal(
        'PLAYBOOK_EXISTS',
        `本地已存在同 id 蓝图「${meta.id}」。确认覆盖请带 overwrite=true（旧目录会先备份）`,
      )
    }
    // This holds even with overwrite: once .releases has a zip for this id and version, the
    // content may not change under that number. For id "shop" and version 1.2.0 the name looked
    // for is shop-1.2.0.zip.
    if (await pathExists(join(releases(), `${meta.id}-${meta.version}.zip`))) {
      const message = `PLAYBOOK_RELEASE_IMMUTABLE: 蓝图「${meta.id}」的 ${meta.version} 版已经打过包，请使用新版本号`
      throw refusal('PLAYBOOK_RELEASE_IMMUTABLE', message)
    }
    return isThere
  }

  return {
    assertWritable,

    /** Lets somebody look at the folder as it would be. */
    withDraft: <T>(playbook: Contents, look: (folder: string) => Promise<T>): Promise<T> =>
      withStaging(join(paths.getSystemCacheDir(), 'playbook-draft'), async (staging) => {
        await fill(staging, playbook)
        return look(staging)
      }),

    async writeDistilledPlaybook(
      { manifest: given, bundledSkills }: Contents,
      { overwrite = false }: { overwrite?: boolean | undefined } = {},
    ): Promise<WrittenPlaybook> {
      // Validation comes before the id is used as a folder name, and the validated manifest, not
      // the given one, is what gets written and fingerprinted.
      const manifest = validatePlaybookManifest(given)
      const { id, version } = manifest.meta
      const dir = folderOf(id)
      // The check for an existing folder, the backup and the replacement share one turn for this
      // folder, so another write queued for it can't slip in between them. Refusals are thrown
      // outside the try below and keep their own code and status 409.
      return stateFiles.inTurn(dir, async () => {
        const replaced = await assertWritable({ manifest }, overwrite)
        // Colons aren't allowed in file names on Windows: 2025-01-02T03:04:05.678Z becomes
        // 2025-01-02T03-04-05-678Z.
        const time = new Date().toISOString().replace(/[:.]/g, '-')
        const backupDir = replaced ? join(paths.getLocalPlaybooksDir(), BACKUPS, `${id}-${time}`) : null
        try {
          // Parts of the one before may go into the new one, so that it stays until that is whole.
          if (backupDir) await replaceFolder(backupDir, (staging) => cp(dir, staging, { recursive: true }))
          await replaceFolder(dir, (staging) => fill(staging, { manifest, bundledSkills }))
        } catch (cause) {
          // Covers the backup as well as the new folder. When the backup fails, the replacement is
          // never begun, and the old folder is still in place.
          throw new AppError('PLAYBOOK_NOT_WRITTEN', `蓝图落盘失败：${messageOf(cause)}`, { cause })
        }
        const names = bundledSkills.map(({ name }) => name)
        const manifestHash = fingerprintManifest(manifest)
        return { dir, playbookId: id, version, manifestHash, replaced, backupDir, bundledSkills: names }
      })
    },

    packagePlaybookZip: ({ dir }: WrittenPlaybook): Promise<PackagedRelease> =>
      packagePlaybookRelease({
        dir,
        outDir: releases(),
        poolDirectory: paths.getSystemSkillsDir(),
        strict: false,
      }),
  }
}

const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 409 })
