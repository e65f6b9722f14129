import { join } from 'node:path'
import { readFolderEntries } from '../../base/files/readFolder.ts'

/** Copies of the workspace configuration, one folder for each time that it was changed here. */
export const BACKUP_DIR_NAME = 'root-migration-backups'

export const backupsFolder = (dataFolder: string) => join(dataFolder, '.sorvane', BACKUP_DIR_NAME)

/**
 * Where a data folder was when its state was last in line with its place. Without it, a workspace on a disk that
 * is not plugged in would look like one that was moved.
 */
export const placePathOf = (dataFolder: string) => join(dataFolder, '.sorvane', 'data-folder.json')

/** What is configured about the workspaces, by their keys; the second one is of earlier releases. */
export const configFilePaths = (dataFolder: string) => [
  join(dataFolder, '.sorvane', 'project-config.json'),
  join(dataFolder, '.claude', 'project-config.json'),
]

/** The workspaces directly below the data folder. */
export async function listProjectDirNames(dataFolder: string): Promise<string[]> {
  return (await listFolders(dataFolder)).filter((name) => !name.startsWith('.'))
}

/** The folders in which every workspace has one that is named after it. */
export async function listProjectNameParents(dataFolder: string): Promise<string[]> {
  const users = join(dataFolder, '.system', 'users')
  return [
    join(dataFolder, '.claude', 'projects'),
    join(dataFolder, '.system', 'projects'),
    join(dataFolder, 'mivo', 'snapshots', 'workspace-directives'),
    ...(await listFolders(users)).map((user) => join(users, user, 'claude-home', '.claude', 'projects')),
  ]
}

/** The names of the real folders in a folder, which need not exist. */
export async function listFolders(folder: string): Promise<string[]> {
  const entries = await readFolderEntries(folder)
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}
