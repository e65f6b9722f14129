import { glob, readFile, rm, rmdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { resolveLinks } from '../../../base/files/pathInside.ts'
import { agentFolderName } from '../../../workspaces/sessions/transcriptFolders.ts'

/**
 * What earlier versions let the agent program note: all that tool servers had told it, errors with all their words, in a
 * file for each process and server. It never removes them, and nobody but a developer reads them.
 */
export interface ToolLogs {
  /** Those of a workspace, or of one conversation there. */
  removeToolLogs(workingDir: string, conversationId?: string): Promise<void>
  /** Those that nobody has written to since then. */
  removeToolLogsBefore(time: number): Promise<void>
}

/** In the home folder of each user's agents, where the system wants it; below it one folder for each working directory. */
const PLACES = 'users/*/claude-home/{.cache,Library/Caches}/claude-cli-nodejs'
const FILES = 'mcp-logs-*/*'

export function createToolLogs({ paths }: Pick<Environment, 'paths'>): ToolLogs {
  async function forEach(pattern: string, act: (path: string) => Promise<unknown>): Promise<void> {
    const cwd = paths.getSystemDir()
    for await (const found of glob(`${PLACES}/${pattern}`, { cwd })) await act(join(cwd, found))
  }

  return {
    async removeToolLogs(workingDir, conversationId) {
      // The agent program goes by the real path, whatever links lead there.
      const names = new Set([workingDir, await resolveLinks(workingDir)].map(agentFolderName))
      for (const name of names) {
        if (conversationId === undefined) {
          await forEach(name, (folder) => rm(folder, { recursive: true, force: true }))
          continue
        }
        await forEach(`${name}/${FILES}`, async (file) => {
          const text = await readFile(file, 'utf8').catch(() => '')
          if (text.includes(JSON.stringify(conversationId))) await rm(file, { force: true })
        })
      }
    },

    async removeToolLogsBefore(time) {
      await forEach(`*/${FILES}`, async (file) => {
        const { mtimeMs = time } = (await stat(file).catch(() => null)) ?? {}
        if (mtimeMs >= time) return
        await rm(file, { force: true })
        // The folders go with their last file.
        await rmdir(dirname(file))
          .then(() => rmdir(dirname(dirname(file))))
          .catch(() => {})
      })
    },
  }
}
