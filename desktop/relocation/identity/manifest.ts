import { existsSync } from 'node:fs'
import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { writeJsonFileAtomic } from '../../../server/base/files/atomicFile.ts'
import { backupsFolder, configFilePaths, listFolders, placePathOf } from './dataFolderLayout.ts'

/** Says that the stored state of a data folder was brought in line with its place. */
export interface MigrationManifest {
  version: number
  status: 'complete'
  mode: MigrationMode
  sourceRoot: string | null
  targetRoot: string
  staleRoots: string[]
  projectCount: number
  configFilesChanged: number
  directoriesRenamed: number
  textFilesChanged: number
  databasesMigrated: number
  /** Where the configuration was kept as it had been; empty when there was none. */
  backupDir: string
  /** Files that had to give way to another of their name, from the data folder. */
  conflicts: string[]
  completedAt: string
}

export type MigrationMode = 'move' | 'repair'

export const MIGRATION_VERSION = 1
const MANIFEST_RELATIVE_PATH = join('.sorvane', 'root-migration.json')

export const manifestPathOf = (dataFolder: string) => join(dataFolder, MANIFEST_RELATIVE_PATH)

/** An unreadable one says nothing, and the migration runs again. */
export async function readManifest(dataFolder: string): Promise<Partial<MigrationManifest> | null> {
  try {
    return JSON.parse(await readFile(manifestPathOf(dataFolder), 'utf8'))
  } catch {
    return null
  }
}

export async function writeManifest(dataFolder: string, manifest: MigrationManifest): Promise<void> {
  await writeJsonFileAtomic(manifestPathOf(dataFolder), manifest)
}

/** Answers the folder with the copies; empty when there was nothing to copy. */
export async function backUpConfigurations(dataFolder: string): Promise<string> {
  const files = configFilePaths(dataFolder).filter((file) => existsSync(file))
  if (files.length === 0) return ''
  const folder = join(backupsFolder(dataFolder), stampOf(new Date().toISOString()))
  await mkdir(folder, { recursive: true })
  for (const file of files) {
    const label = basename(dirname(file)).replace(/^\./, '')
    await copyFile(file, join(folder, `${label}-${basename(file)}`))
  }
  return folder
}

/** The oldest copies that were made since a migration last came to its end. */
export async function findUnfinishedBackup(dataFolder: string): Promise<string | null> {
  const last = stampOf((await readManifest(dataFolder))?.completedAt ?? '')
  const name = (await listFolders(backupsFolder(dataFolder))).sort().find((stamp) => stamp > last)
  return name === undefined ? null : join(backupsFolder(dataFolder), name)
}

const stampOf = (time: string) => time.replaceAll(/[:.]/g, '-')

/** Null for a data folder of an earlier release. */
export async function readPlace(dataFolder: string): Promise<string | null> {
  try {
    const { path } = JSON.parse(await readFile(placePathOf(dataFolder), 'utf8'))
    return typeof path === 'string' ? path : null
  } catch {
    return null
  }
}

/** Below a folder that only the server creates: a place without data needs no note. */
export async function writePlace(dataFolder: string, place: string): Promise<void> {
  if (!existsSync(dirname(placePathOf(dataFolder))) || (await readPlace(dataFolder)) === place) return
  await writeJsonFileAtomic(placePathOf(dataFolder), { path: place })
}
