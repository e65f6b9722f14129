import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isPlainName } from '../../base/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import type { UserId } from '../catalogue/workspace.ts'
import { agentFolderName } from './agentFolderName.ts'
import { describeFiles, isTranscriptName, type TranscriptFile, transcriptsIn } from './transcriptFile.ts'
import type { TranscriptFolders } from './transcriptFolders.ts'
import type { TranscriptHeads } from './transcriptHeads.ts'

export interface WorkspaceTranscriptsNeeds {
  catalogue: { resolveProjectFullPath(projectName: string): Promise<string | null> }
}

/** The transcripts that belong to one workspace, wherever the agent program has filed them. */
export interface WorkspaceTranscripts {
  folders: string[]
  /** Every file that may belong to it; `isOwn` tells for certain once a file has been read. */
  list(): Promise<TranscriptFile[]>
  /** The files that are named after a session, and are the workspace's own. */
  find(sessionId: string): Promise<TranscriptFile[]>
  /** Whether a session in this file that was started in that folder belongs to the workspace. */
  isOwn(file: string, startedIn: string | undefined): boolean
}

const NONE: WorkspaceTranscripts = {
  folders: [],
  list: async () => [],
  find: async () => [],
  isOwn: () => false,
}

export type OpenWorkspaceTranscripts = (
  projectName: string,
  userId?: UserId,
  options?: { listAll?: (() => Promise<string[]>) | undefined },
) => Promise<WorkspaceTranscripts>

export function createOpenWorkspaceTranscripts(
  needs: WorkspaceTranscriptsNeeds,
  { getProjectDirCandidates, getReadableClaudeProjectsDirs, listAllSessionJsonlFiles }: TranscriptFolders,
  heads: TranscriptHeads,
): OpenWorkspaceTranscripts {
  return async (projectName, userId, { listAll = () => listAllSessionJsonlFiles(userId) } = {}) => {
    if (!isPlainName(projectName)) return NONE
    const keyed = new Set(getProjectDirCandidates(projectName, userId))
    const workspace = await needs.catalogue.resolveProjectFullPath(projectName)
    // The agent program goes by the real path, whatever links lead there.
    const places = workspace === null ? [] : [workspace, await realpath(workspace).catch(() => workspace)]
    const agentNames = places.length > 0 ? places.map(agentFolderName) : [`-${projectName}`]
    /** Named by the agent program, which gives `a-b` and `a_b` the same folder. */
    const shared = new Set(
      getReadableClaudeProjectsDirs(userId).flatMap((dir) => agentNames.map((name) => join(dir, name))),
    )
    const folders = [...new Set([...keyed, ...shared])]

    const isHere = (startedIn: string) =>
      places.length > 0 ? places.includes(startedIn) : encodeProjectKey(startedIn) === projectName

    const isOwn = (file: string, startedIn: string | undefined) => {
      const folder = dirname(file)
      if (keyed.has(folder) && (startedIn === undefined || !shared.has(folder))) return true
      return startedIn !== undefined && isHere(startedIn)
    }

    /** Under names that nobody would guess; one file tells where all the sessions of a folder were started. */
    async function listElsewhere(): Promise<string[]> {
      const found: string[] = []
      for (const files of Map.groupBy(await listAll(), dirname).values()) {
        const { cwd } = await heads.read(files[0]!)
        if (cwd !== undefined && isHere(cwd)) found.push(...files)
      }
      return found
    }

    async function list(): Promise<TranscriptFile[]> {
      const named = (await Promise.all(folders.map((folder) => transcriptsIn(folder).catch(() => [])))).flat()
      return describeFiles(named.length > 0 || places.length === 0 ? named : await listElsewhere())
    }

    return {
      folders,
      list,
      isOwn,

      async find(sessionId) {
        if (!isTranscriptName(`${sessionId}.jsonl`)) return []
        const named = await describeFiles(folders.map((folder) => join(folder, `${sessionId}.jsonl`)))
        const own: TranscriptFile[] = []
        for (const file of named) {
          const isCertain = !shared.has(dirname(file.path))
          if (isCertain || isOwn(file.path, (await heads.read(file.path)).cwd)) own.push(file)
        }
        return own
      },
    }
  }
}
