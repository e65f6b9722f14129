/*
 * Runs the replacements once more over configuration and files, and throws where they would still
 * change something. Finished text must therefore come out of them unchanged, which is why a
 * current name has to map to itself.
 */
import { relative } from 'node:path'
import { configFilePaths } from './dataFolderLayout.ts'
import { eachOf } from './eachOf.ts'
import { originalPathOf, readProjectConfig } from './projectConfigFile.ts'
import type { Replace } from './replaceAllKnown.ts'
import { readTextBytes } from './rewriteTextFiles.ts'

/** Fails when anything still has an old name. Files of every kind are looked at. */
export async function assertMigrationComplete(
  dataFolder: string,
  files: readonly string[],
  replace: Replace,
  replaceBytes: Replace,
): Promise<void> {
  for (const file of configFilePaths(dataFolder)) {
    // A configuration that can't be had counts as empty.
    for (const [key, entry] of Object.entries((await readProjectConfig(file))?.config ?? {})) {
      if (replace(key) !== key) throw new Error(`项目配置键未对齐当前根：${key} ≠ ${replace(key)}`)
      const path = originalPathOf(entry)
      if (path !== null && replace(path) !== path) {
        throw new Error(`项目配置 originalPath 仍指向根外：${path}`)
      }
    }
  }
  await eachOf(files, async (file) => {
    // Files for which this gives null are passed over.
    const text = readTextBytes(file)
    if (text !== null && replaceBytes(text) !== text) {
      throw new Error(`迁移后仍有旧根引用：${relative(dataFolder, file)}`)
    }
  })
}
