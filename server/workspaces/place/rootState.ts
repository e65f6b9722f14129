import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { followMovedWorkspace } from '../catalogue/remnants.ts'
import { assertMigrationComplete } from './assertMigrationComplete.ts'
import { buildProjectMappings } from './buildProjectMappings.ts'
import { buildReplacements } from './buildReplacements.ts'
import { collectScannedFiles, stateOfWorkspace } from './collectScannedFiles.ts'
import { configFilePaths } from './dataFolderLayout.ts'
import { findOldRoots, type Roots } from './findOldRoots.ts'
import {
  backUpConfigurations,
  findUnfinishedBackup,
  isInPlace,
  MIGRATION_VERSION,
  type MigrationManifest,
  type MigrationMode,
  manifestPathOf,
  readManifest,
  readPlace,
  writeManifest,
  writePlace,
} from './manifest.ts'
import { collectMigratedDatabases, migrateSqliteFile } from './migrateDatabases.ts'
import { originalPathOf, type ProjectConfig, readProjectConfig } from './projectConfigFile.ts'
import { realignGitDirectories, realignGitPointer } from './realignGitDirectories.ts'
import { realignLink } from './realignLink.ts'
import { renameProjectDirectories } from './renameProjectDirectories.ts'
import { createReplaceAllKnown } from './replaceAllKnown.ts'
import { prepareProjectConfigs } from './rewriteProjectConfig.ts'
import { replaceInBytes, rewriteTextFiles } from './rewriteTextFiles.ts'

export interface MigrationRequest {
  /** The data folder from which the data comes; null when nobody knows. */
  sourceRoot?: string | null
  /** What the stored state has to name. */
  targetRoot: string
  /** Where the files are, when they have yet to take their place. */
  workspaceDir?: string
  mode?: MigrationMode
}

export type MigrationResult = { manifestPath: string } & (
  | { alreadyMigrated: true; projectCount: number }
  | ({ alreadyMigrated: false } & MigrationManifest)
)

export interface DriftReport {
  drifted: boolean
  reason: 'missing-workspace' | 'drift' | 'no-drift'
  staleRoots: string[]
  staleNameCount?: number
  projectCount: number
}

export type RepairResult = DriftReport & ({ repaired: false } | ({ repaired: boolean } & MigrationResult))

/**
 * Brings everything in a data folder that names a workspace by its path or key in line with the folder's place.
 * No server may run on it. Where it fails, the next run goes on. `filesElsewhere` are those of the installation that
 * somebody has put outside.
 */
export async function migrateWorkspaceRootState(
  { sourceRoot = null, targetRoot, workspaceDir = targetRoot, mode = 'move' }: MigrationRequest,
  filesElsewhere: readonly string[] = [],
): Promise<MigrationResult> {
  if (!targetRoot) throw new Error('工作空间根迁移需要目标根与数据目录')
  const roots: Roots = {
    sourceRoot: sourceRoot ? resolve(sourceRoot) : null,
    targetRoot: resolve(targetRoot),
    workspaceDir: resolve(workspaceDir),
  }
  if (mode === 'move' && (roots.sourceRoot === null || roots.sourceRoot === roots.targetRoot)) {
    throw new Error('工作空间根迁移需要两个不同的绝对路径')
  }
  const dataFolder = roots.workspaceDir
  const manifestPath = manifestPathOf(dataFolder)
  const before = await readManifest(dataFolder)
  if (mode === 'move' && before && isOfSameMove(before, roots)) {
    return { alreadyMigrated: true, projectCount: Number(before.projectCount) || 0, manifestPath }
  }

  const { configurations: known, mappings, staleRoots, staleValues } = await findIdentities(roots)
  if (staleValues.length === 0) return { alreadyMigrated: true, projectCount: mappings.length, manifestPath }
  // Once it has begun, nothing else may tell the next run where the data was, wherever that finds it.
  const { begun } = await readPlace(dataFolder)
  const source = roots.sourceRoot ?? (staleRoots.length === 1 ? staleRoots[0]! : null)
  await writePlace(dataFolder, source, [...new Set([...begun, roots.targetRoot])])

  // Where the old place still has its data, this is a copy, and what both know belongs to the original.
  const isCopy = staleRoots.some((root) => existsSync(join(root, '.sorvane')))
  const outside = isCopy ? [] : workspacesOutside(known, [...staleRoots, roots.targetRoot])
  const elsewhere = isCopy ? [] : [...outside.flatMap(stateOfWorkspace), ...filesElsewhere]
  const collect = () => collectScannedFiles(dataFolder, elsewhere)

  // The copies stay until the end: they are what tells the next run where the data comes from.
  const backupDir = (await findUnfinishedBackup(dataFolder)) ?? (await backUpConfigurations(dataFolder))
  const replacements = await buildReplacements(staleRoots, roots.targetRoot, mappings)
  const replace = createReplaceAllKnown(replacements)
  const configurations = await prepareProjectConfigs(dataFolder, mappings, replace)
  for (const { path, text } of configurations) {
    await writeFileAtomic(path, text, { mode: (await stat(path)).mode & 0o7777 })
  }

  // Before the folders are merged: a database that was just closed has no write-ahead log that could get lost.
  let databasesMigrated = 0
  const damaged: unknown[] = []
  for (const database of await collectMigratedDatabases(
    dataFolder,
    (await collect()).files,
    filesElsewhere,
  )) {
    try {
      if (await migrateSqliteFile(database, replace)) databasesMigrated += 1
    } catch (error) {
      // Whatever else there is comes back all the same.
      damaged.push(error)
    }
  }
  const conflicts: string[] = []
  const directoriesRenamed = await renameProjectDirectories(dataFolder, replacements.names, conflicts)
  const replaceBytes = replaceInBytes(replacements)
  for (const { aliasPaths, newPath } of mappings) {
    for (const path of aliasPaths) await followMovedWorkspace(dataFolder, path, newPath)
  }
  await realignGitDirectories(roots, mappings, replaceBytes)
  for (const folder of outside) await realignGitPointer(folder, replace)
  const { files, links } = await collect()
  const textFilesChanged = await rewriteTextFiles(files, replaceBytes)
  for (const link of links) await realignLink(link, replace)
  if (damaged.length > 0) throw damaged[0]
  await assertMigrationComplete(dataFolder, files, replace, replaceBytes)

  const manifest: MigrationManifest = {
    version: MIGRATION_VERSION,
    status: 'complete',
    mode,
    sourceRoot: roots.sourceRoot,
    targetRoot: roots.targetRoot,
    staleRoots,
    projectCount: mappings.length,
    configFilesChanged: configurations.length,
    directoriesRenamed,
    textFilesChanged,
    databasesMigrated,
    backupDir,
    conflicts: conflicts.map((path) => relative(dataFolder, path)),
    completedAt: new Date().toISOString(),
  }
  await writeManifest(dataFolder, manifest)
  await writePlace(dataFolder, roots.targetRoot)
  return { alreadyMigrated: false, ...manifest, manifestPath }
}

/** Whether the stored state names another place than the one where the data folder is. Only reads. */
export async function detectWorkspaceRootDrift(workspaceDir: string): Promise<DriftReport> {
  const dataFolder = resolve(workspaceDir)
  if (!existsSync(dataFolder)) {
    return { drifted: false, reason: 'missing-workspace', staleRoots: [], projectCount: 0 }
  }
  if (await isInPlace(dataFolder)) {
    return { drifted: false, reason: 'no-drift', staleRoots: [], staleNameCount: 0, projectCount: 0 }
  }
  const { path } = await readPlace(dataFolder)
  const roots = { sourceRoot: path, targetRoot: dataFolder, workspaceDir: dataFolder }
  const { mappings, staleRoots, staleValues } = await findIdentities(roots)
  const drifted = staleValues.length > 0
  return {
    drifted,
    reason: drifted ? 'drift' : 'no-drift',
    staleRoots,
    staleNameCount: staleValues.length - staleRoots.length,
    projectCount: mappings.length,
  }
}

/** Realigns a data folder that was moved by hand or by an interrupted run. Without need it writes nothing. */
export async function repairWorkspaceRootState(
  { workspaceDir }: { workspaceDir: string },
  filesElsewhere?: readonly string[],
): Promise<RepairResult> {
  const report = await detectWorkspaceRootDrift(workspaceDir)
  if (!report.drifted) {
    const place = resolve(workspaceDir)
    if (report.reason === 'no-drift' && !(await isInPlace(place))) await writePlace(place, place)
    return { repaired: false, ...report }
  }
  const { path: sourceRoot } = await readPlace(workspaceDir)
  const request = { sourceRoot, targetRoot: workspaceDir, mode: 'repair' } as const
  const result = await migrateWorkspaceRootState(request, filesElsewhere)
  return { repaired: !result.alreadyMigrated, ...report, ...result }
}

async function findIdentities(roots: Roots) {
  const configurations = await readConfigurations(roots.workspaceDir)
  const { begun } = await readPlace(roots.workspaceDir)
  const found = [...(await findOldRoots(roots, configurations)), ...begun]
  const staleRoots = [...new Set(found)].filter((root) => root !== roots.targetRoot)
  const mappings = await buildProjectMappings(roots, staleRoots, configurations)
  const staleNames = new Set(mappings.flatMap(({ aliasNames }) => [...aliasNames]))
  return { configurations, mappings, staleRoots, staleValues: [...staleRoots, ...staleNames] }
}

/** Registered at places of their own, which they keep. */
function workspacesOutside(configurations: readonly ProjectConfig[], roots: readonly string[]): string[] {
  const paths = configurations.flatMap(Object.values<unknown>).map(originalPathOf)
  return [...new Set(paths)].filter(
    (path) => path !== null && !roots.some((root) => isPathInside(root, path)),
  ) as string[]
}

/** A run that was broken off may have changed the files already, and only its copies still tell what stood there. */
async function readConfigurations(dataFolder: string): Promise<ProjectConfig[]> {
  const backup = await findUnfinishedBackup(dataFolder)
  const copies = backup === null ? [] : (await readdir(backup)).map((name) => join(backup, name))
  const files = await Promise.all([...configFilePaths(dataFolder), ...copies].map(readProjectConfig))
  return files.flatMap((file) => (file ? [file.config] : []))
}

function isOfSameMove(manifest: Partial<MigrationManifest>, { sourceRoot, targetRoot }: Roots): boolean {
  return (
    manifest.version === MIGRATION_VERSION &&
    manifest.status === 'complete' &&
    manifest.sourceRoot === sourceRoot &&
    manifest.targetRoot === targetRoot
  )
}
