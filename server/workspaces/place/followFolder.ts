import { readdir } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { databasesElsewhere } from '../../base/data/databasesElsewhere.ts'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { holdingAgentLock } from '../../base/files/agentFileLock.ts'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import type { ProjectMapping } from './buildProjectMappings.ts'
import { buildReplacements, type Replacements } from './buildReplacements.ts'
import { collectScannedFiles, stateOfWorkspace } from './collectScannedFiles.ts'
import { configFilePaths } from './dataFolderLayout.ts'
import { eachOf } from './eachOf.ts'
import { findMentions } from './findMentions.ts'
import { type FolderStep, folderNotesPath } from './folderNotes.ts'
import { migrateSqliteFile } from './migrateDatabases.ts'
import { moveTranscripts } from './moveTranscripts.ts'
import { originalPathOf, type ProjectConfig, readProjectConfig } from './projectConfigFile.ts'
import { realignGitDirectories } from './realignGitDirectories.ts'
import { realignLink } from './realignLink.ts'
import { renameProjectDirectories } from './renameProjectDirectories.ts'
import { createReplaceAllKnown } from './replaceAllKnown.ts'
import { replaceInBytes, rewriteTextFile } from './rewriteTextFiles.ts'

/**
 * Never to be opened as files: this process would lose all its locks on an open database when it closes one, and another
 * one could take the memory away that they share.
 */
const DATABASE_FILE = /\.(?:db|sqlite)(?:-(?:wal|shm|journal))?$/
const BESIDE_DATABASE = /-(?:wal|shm|journal)$/

interface FollowOptions {
  /** Where the other workspaces lie. */
  others: readonly string[]
  /** Databases and files of the installation that somebody has put elsewhere. */
  filesElsewhere: readonly string[]
  /** Whether an agent is writing a transcript: it keeps its words then. */
  isBeingWritten(file: string): boolean
}

/**
 * Gives one folder another name in all that is stored, as a data folder that has moved gets it as a whole. Each part
 * can be done again: after a kill all of it is. The house may be at work, but nobody in this workspace.
 */
export async function followFolder(
  env: Pick<Environment, 'closing' | 'databases' | 'log' | 'paths' | 'stateFiles' | 'variables'>,
  { from, to }: Pick<FolderStep, 'from' | 'to'>,
  { others, filesElsewhere, isBeingWritten }: FollowOptions,
): Promise<void> {
  const root = env.paths.getAppHomeDir()
  const { before, configured, mappings, replacements } = await findNewNames(root, { from, to }, others)
  const replace = createReplaceAllKnown(replacements)
  const replaceBytes = replaceInBytes(replacements)
  const databases = new Set(databasesElsewhere(env.variables))
  /** It is held open, and tells what was. */
  const logs = join(env.paths.getSystemDir(), 'logs')
  const isKept = (file: string) => file === folderNotesPath(root) || isPathInside(logs, file)
  const collect = async () => {
    const states = [...configured, to].flatMap(stateOfWorkspace)
    const { files, links } = await collectScannedFiles(root, [...states, ...filesElsewhere])
    const kinds = Object.groupBy(files, (file) =>
      databases.has(file) || DATABASE_FILE.test(file) ? 'databases' : 'texts',
    )
    return {
      databases: kinds.databases ?? [],
      texts: (kinds.texts ?? []).filter((file) => !isKept(file)),
      links,
    }
  }

  await joinConfigurations(env, mappings)
  const mentions = mentionsOf(replacements)
  for (const database of (await collect()).databases) {
    // Tool servers bring their own, about which nobody here knows anything.
    if (BESIDE_DATABASE.test(database) || isPathInside(env.paths.getSystemMcpServersDir(), database)) continue
    await migrateSqliteFile(database, replace, mentions).catch((error) => {
      if (!/^SQLITE_(?:NOTADB|CORRUPT)/.test(codeOf(error) ?? '')) throw error
      env.log.warn(`${database} can't be read, and knows nothing of ${to}:`, messageOf(error))
    })
  }
  const conflicts: string[] = []
  const now = await resolveLinks(to)
  await moveTranscripts(root, { before, now }, conflicts)
  for (const { newProjectName, aliasNames } of mappings) {
    for (const key of [newProjectName, ...aliasNames])
      env.databases.closeIn(env.paths.getProjectStateDir(key))
  }
  await renameProjectDirectories(root, replacements.names, conflicts)
  if (conflicts.length > 0) env.log.warn('These stood there already, and both are kept:', conflicts)
  await realignGitDirectories(
    { sourceRoot: null, targetRoot: root, workspaceDir: root },
    mappings,
    replaceBytes,
  )

  const { texts, links } = await collect()
  const inBytes = mentions.map((name) => Buffer.from(name).toString('latin1'))
  const mentioning = await findMentions(env, { files: texts, mentions: inBytes })
  await eachOf(mentioning, (file) =>
    env.stateFiles.inTurn(file, async () => {
      const rewrite = async () => void (isBeingWritten(file) || (await rewriteTextFile(file, replaceBytes)))
      await (basename(file) === '.claude.json' ? holdingAgentLock(file, rewrite) : rewrite())
    }),
  )
  for (const link of links) await realignLink(link, replace)
}

/** Fails for a name that could not be told from others later, or that would break the files in which it stands. */
export async function findNewNames(
  root: string,
  { from, to }: Pick<FolderStep, 'from' | 'to'>,
  others: readonly string[],
) {
  const configured = await listConfigured(root)
  const mappings = mappingsOf(from, to, configured)
  const before = [...new Set([from, join(await resolveLinks(dirname(from)), basename(from))])]
  const replacements = await buildReplacements(before, to, mappings)
  for (const name of before.map(agentFolderName)) {
    // The agent program files several workspaces there.
    if (others.some((other) => agentFolderName(other) === name)) replacements.names.delete(name)
  }
  for (const name of await listBesides(from, others)) {
    // In a text, `Sales 2026` would begin with `Sales`.
    for (const path of before.map((folder) => join(dirname(folder), name))) {
      if (!replacements.paths.has(path)) replacements.paths.set(path, path)
    }
  }
  return { before, configured, mappings, replacements }
}

/** What lies beside a folder under a name that begins with its own, or did so. */
async function listBesides(folder: string, others: readonly string[]): Promise<string[]> {
  const present = await readdir(dirname(folder)).catch(() => [])
  const noted = others.filter((other) => dirname(other) === dirname(folder)).map((other) => basename(other))
  return [...present, ...noted].filter(
    (name) => name !== basename(folder) && name.startsWith(basename(folder)),
  )
}

/** Every folder that is configured as a workspace, also as an archived one. */
async function listConfigured(root: string): Promise<string[]> {
  const files = await Promise.all(configFilePaths(root).map(readProjectConfig))
  const paths = files.flatMap((file) => Object.values(file?.config ?? {}).map(originalPathOf))
  return [...new Set(paths.filter((path) => path !== null))]
}

/** The workspace, and those that lie in it. */
function mappingsOf(from: string, to: string, configured: readonly string[]): ProjectMapping[] {
  const ways = configured.flatMap((path) => {
    const folder = [from, to].find((each) => isPathInside(each, path))
    return folder === undefined ? [] : [relative(folder, path)]
  })
  return [...new Set(['', ...ways])].map((relativePath) => {
    const [old, newPath] = [join(from, relativePath), join(to, relativePath)]
    return {
      relativePath,
      newPath,
      newProjectName: encodeProjectKey(newPath),
      aliasNames: new Set([encodeProjectKey(old)]),
      aliasPaths: new Set([old]),
    }
  })
}

/** Somebody may have added the folder under its new name already: what is said there holds. */
async function joinConfigurations(
  { paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>,
  mappings: readonly ProjectMapping[],
): Promise<void> {
  const change = (stored: unknown) => {
    if (!isJsonObject(stored)) return undefined
    const config: ProjectConfig = { ...stored }
    let isJoined = false
    for (const { newProjectName, aliasNames } of mappings) {
      for (const key of aliasNames) {
        const [earlier, present] = [config[key], config[newProjectName]]
        if (!isJsonObject(earlier) || !isJsonObject(present)) continue
        const { deleted: _, deletedAt: __, folderId: ___, ...said } = earlier
        config[newProjectName] = { ...said, ...present }
        delete config[key]
        isJoined = true
      }
    }
    return isJoined ? config : undefined
  }
  const [present] = configFilePaths(paths.getAppHomeDir())
  await stateFiles.update(present!, change)
}

/** What a text holds at least in which something is to be replaced; each of them in the forms that addresses have. */
function mentionsOf({ paths, names }: Replacements): string[] {
  const changed = [...paths, ...names].filter(([from, to]) => from !== to).map(([from]) => from)
  const forms = new Set(
    changed.flatMap((name) => {
      const wellFormed = name.toWellFormed()
      return [name, encodeURI(wellFormed), encodeURIComponent(wellFormed)]
    }),
  )
  return [...forms].filter((name) => ![...forms].some((other) => other !== name && name.includes(other)))
}
