import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { isMultiUserMode } from '../../base/multiUserMode.ts'
import { isPlainName } from '../../base/pathInside.ts'
import { type UserId, userIdText } from '../catalogue/workspace.ts'
import { transcriptsIn } from './transcriptFile.ts'

/** Where the agent program files the sessions of a user. */
export interface TranscriptFolders {
  /** In the user's own agent home; one folder in it for each folder that the agent worked in. */
  getScopedClaudeProjectsDir(userId?: UserId): string
  /** The same, followed by the one that all users shared in earlier releases. */
  getReadableClaudeProjectsDirs(userId?: UserId): string[]
  /** The folders that are named by a workspace's key. */
  getProjectDirCandidates(projectName: string, userId?: UserId): string[]
  /** Every transcript that the user can read, of whatever workspace. */
  listAllSessionJsonlFiles(userId?: UserId): Promise<string[]>
}

export function createTranscriptFolders(env: Environment): TranscriptFolders {
  const getScopedClaudeProjectsDir = (userId?: UserId) =>
    env.paths.getUserClaudeProjectsDir(userIdText(userId) ?? undefined)

  const getReadableClaudeProjectsDirs = (userId?: UserId) => {
    const own = getScopedClaudeProjectsDir(userId)
    // Nobody can tell any more whose sessions the shared one holds.
    if (isMultiUserMode(env.variables)) return [own]
    return [own, join(env.paths.getAppHomeDir(), '.claude', 'projects')]
  }

  return {
    getScopedClaudeProjectsDir,
    getReadableClaudeProjectsDirs,

    getProjectDirCandidates(projectName, userId) {
      if (!isPlainName(projectName)) return []
      const other = projectName.startsWith('-') ? projectName.replace(/^-+/, '') : `-${projectName}`
      return getReadableClaudeProjectsDirs(userId).flatMap((dir) =>
        [projectName, other].filter(isPlainName).map((name) => join(dir, name)),
      )
    },

    async listAllSessionJsonlFiles(userId) {
      const folders = await Promise.all(
        getReadableClaudeProjectsDirs(userId).map(async (dir) => {
          const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
          return entries.filter((entry) => entry.isDirectory()).map((entry) => join(dir, entry.name))
        }),
      )
      return (await Promise.all(folders.flat().map((folder) => transcriptsIn(folder).catch(() => [])))).flat()
    },
  }
}
