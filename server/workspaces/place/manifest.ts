import { existsSync } from 'node:fs'
import { readdir, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { listOf, parseJson, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import { flushFolder, writeFileAtomic, writeJsonFileAtomic } from '../../base/files/atomicFile.ts'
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
  // The next run relies on them: they appear together, and whole.
  const staging = join(backupsFolder(dataFolder), '.new')
  await rm(staging, { recursive: true, force: true })
  for (const file of files) {
    const label = basename(dirname(file)).replace(/^\./, '')
    await writeFileAtomic(join(staging, `${label}-${basename(file)}`), await readFile(file))
  }
  await rename(staging, folder)
  await flushFolder(backupsFolder(dataFolder))
  return folder
}

/** The oldest copies that were made since a migration last came to its end. */
export async function findUnfinishedBackup(dataFolder: string): Promise<string | null> {
  const last = stampOf((await readManifest(dataFolder))?.completedAt ?? '')
  const name = (await listFolders(backupsFolder(dataFolder)))
    .sort()
    .find((stamp) => /^\d/.test(stamp) && stamp > last)
  return name === undefined ? null : join(backupsFolder(dataFolder), name)
}

const stampOf = (time: string) => time.replaceAll(/[:.]/g, '-')

/** Where a data folder was when all of it was last in line with its place. */
interface PlaceNote {
  /** Null for one of an earlier release. */
  path: string | null
  /** Where a migration has begun since and was cut off: a part of what is stored may name these places. */
  begun: string[]
}

export async function readPlace(dataFolder: string): Promise<PlaceNote> {
  const text = await readFile(placePathOf(dataFolder), 'utf8').catch(() => '')
  const { path, begun } = recordOf(parseJson(text))
  return { path: stringOf(path) || null, begun: listOf(begun).map(stringOf).filter(Boolean) }
}

export async function isInPlace(dataFolder: string): Promise<boolean> {
  const { path, begun } = await readPlace(dataFolder)
  return path === dataFolder && begun.length === 0
}

/** What a first start has written by then. In a folder that holds nothing else, nothing can name another place. */
const FIRST_FILES = ['.token-secret', 'server.lock']

export async function isNew(dataFolder: string): Promise<boolean> {
  const own = dirname(placePathOf(dataFolder))
  const [all, state] = await Promise.all([readdir(dataFolder), readdir(own)])
  return all.every((name) => name === basename(own)) && state.every((name) => FIRST_FILES.includes(name))
}

/** Below a folder that only the server creates: a place without data needs no note. */
export async function writePlace(dataFolder: string, path: string | null, begun?: string[]): Promise<void> {
  if (!existsSync(dirname(placePathOf(dataFolder)))) return
  await writeJsonFileAtomic(placePathOf(dataFolder), { path, begun })
}
