import { realpath } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import { isPathInside, isPlainName } from '../../base/files/pathInside.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { SessionRecords } from './sessionRecords.ts'
import { parseLine, sessionIdOf } from './transcriptEntry.ts'
import {
  agentFolderName,
  describeFiles,
  isTranscriptName,
  type TranscriptFile,
  type TranscriptFolders,
  transcriptsIn,
} from './transcriptFolders.ts'
import type { TranscriptReader } from './transcriptLines.ts'

export interface WorkspaceTranscriptsNeeds {
  catalogue: Pick<Catalogue, 'findNestedWorkspaces' | 'resolveProjectFullPath'>
}

/** The transcripts that belong to one workspace, wherever the agent program has filed them. */
interface WorkspaceTranscripts {
  /** Whatever lies in its folders, also what no session is looked for in. */
  listFolders(): Promise<string[]>
  /** Every file that may belong to it; `isOwn` tells for certain once a file has been read. */
  list(): Promise<TranscriptFile[]>
  /** The files that are named after a session, and are the workspace's own. */
  find(sessionId: string): Promise<TranscriptFile[]>
  /** Whether a session in this file that was started in that folder belongs to the workspace. */
  isOwn(file: string, startedIn: string | undefined): boolean
}

const NONE: WorkspaceTranscripts = {
  listFolders: async () => [],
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
  {
    findFoldersBelow,
    getProjectDirCandidates,
    getReadableClaudeProjectsDirs,
    keepThoseAtHome,
    listAllSessionJsonlFiles,
  }: TranscriptFolders,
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
    // A conversation may begin in any folder of the workspace, but for those of other workspaces in it.
    const below = findFoldersBelow(places, userId)
    const nested = workspace === null ? [] : await needs.catalogue.findNestedWorkspaces(workspace)
    const others = nested.flatMap((other) => places.map((place) => join(place, relative(places[0]!, other))))

    const isHere = (startedIn: string) =>
      places.length > 0
        ? places.some((place) => isPathInside(place, startedIn)) &&
          !others.some((other) => isPathInside(other, startedIn))
        : encodeProjectKey(startedIn) === projectName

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

    async function startedHere(files: readonly string[]): Promise<string[]> {
      const startedIn = await mapInOrder(files, FILES_AT_ONCE, async (file) => (await heads.read(file)).cwd)
      return files.filter((_, index) => startedIn[index] !== undefined && isHere(startedIn[index]))
    }

    const readFolders = async (paths: readonly string[]) =>
      (await Promise.all(paths.map((folder) => transcriptsIn(folder).catch(() => [])))).flat()

    async function list(): Promise<TranscriptFile[]> {
      const named = [...(await readFolders(folders)), ...(await startedHere(await readFolders(await below)))]
      const paths = named.length > 0 || places.length === 0 ? named : await listElsewhere()
      return keepThoseAtHome(await describeFiles(paths))
    }

    return {
      list,
      isOwn,

      async listFolders() {
        const isWanted = (name: string) => name.endsWith('.jsonl')
        const found = await Promise.all(folders.map((folder) => transcriptsIn(folder, isWanted)))
        return (await keepThoseAtHome(found.flat().map((path) => ({ path })))).map(({ path }) => path)
      },

      async find(sessionId) {
        if (!isTranscriptName(`${sessionId}.jsonl`)) return []
        const possible = [...folders, ...(await below)].map((folder) => join(folder, `${sessionId}.jsonl`))
        const own: TranscriptFile[] = []
        for (const file of await keepThoseAtHome(await describeFiles(possible))) {
          const folder = dirname(file.path)
          const isCertain = keyed.has(folder) && !shared.has(folder)
          if (isCertain || isOwn(file.path, (await heads.read(file.path)).cwd)) own.push(file)
        }
        return own
      },
    }
  }
}

const MAX_KNOWN = 50_000
/** The agent program notes a few things about itself before the first message, which has both. */
const MAX_LINES = 100
const CHUNK_BYTES = 4096

interface TranscriptHead {
  /** The session of the first entry. */
  sessionId?: string
  /** The folder in which the session was started. */
  cwd?: string
}

/** How a transcript begins. Nobody ever writes there again, so that it is read once. */
interface TranscriptHeads {
  /** Empty for a file that can't be read, or has hardly begun. */
  read(file: string): Promise<TranscriptHead>
}

export function createTranscriptHeads(reader: TranscriptReader): TranscriptHeads {
  const known = new Map<string, TranscriptHead>()

  async function readHead(file: string): Promise<TranscriptHead> {
    const head: TranscriptHead = {}
    let count = 0
    for await (const lines of reader.readLines(file, 'readTranscriptHead', CHUNK_BYTES)) {
      for (const line of lines) {
        for (const entry of parseLine(line).entries) {
          const sessionId = sessionIdOf(entry)
          if (head.sessionId === undefined && sessionId) head.sessionId = sessionId
          if (head.cwd === undefined && typeof entry.cwd === 'string') head.cwd = entry.cwd
        }
        count++
        if ((head.sessionId && head.cwd) || count === MAX_LINES) return head
      }
    }
    return head
  }

  return {
    async read(file) {
      const before = known.get(file)
      if (before) return before
      const head = await readHead(file).catch((): TranscriptHead => ({}))
      if (known.size >= MAX_KNOWN) known.clear()
      if (head.sessionId && head.cwd) known.set(file, head)
      return head
    },
  }
}

const FILES_AT_ONCE = 16

export interface SessionTranscripts {
  /**
   * The files that hold a session; none when there is no such session in this workspace for this user, or it
   * was deleted. An answer is the proof that the session belongs to the workspace.
   */
  getSessionTranscriptFiles(projectName: string, sessionId: string, userId?: UserId): Promise<string[]>
  /** The same, whether or not the session was deleted. */
  findSessionTranscriptFiles(projectName: string, sessionId: string, userId?: UserId): Promise<string[]>
  /** What goes when the workspace does: each file of its own, also those in which no session is looked for. */
  getWorkspaceTranscriptFiles(projectName: string, userId?: UserId): Promise<string[]>
}

export function createSessionTranscripts(
  openWorkspaceTranscripts: OpenWorkspaceTranscripts,
  heads: TranscriptHeads,
  { parseJsonlSessions }: SessionRecords,
  isSessionDeleted: IsSessionDeleted,
): SessionTranscripts {
  const isOwn = async (transcripts: WorkspaceTranscripts, path: string) =>
    transcripts.isOwn(path, (await heads.read(path)).cwd)

  /** Transcripts of earlier releases held several sessions. They begin with another one than they are named after. */
  async function holds(file: TranscriptFile, sessionId: string): Promise<boolean> {
    if (file.sessionId === sessionId) return true
    if ((await heads.read(file.path)).sessionId === file.sessionId) return false
    return (await parseJsonlSessions(file.path)).some((session) => session.id === sessionId)
  }

  const parts: SessionTranscripts = {
    async getSessionTranscriptFiles(projectName, sessionId, userId) {
      if (!isPlainName(projectName) || !isPlainName(sessionId)) return []
      if (isSessionDeleted(projectName, sessionId, userId)) return []
      return parts.findSessionTranscriptFiles(projectName, sessionId, userId)
    },

    async findSessionTranscriptFiles(projectName, sessionId, userId) {
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const named = await transcripts.find(sessionId)
      if (named.length > 0) return named.map((file) => file.path)

      const files = await transcripts.list()
      return keep(files, async (file) => (await holds(file, sessionId)) && isOwn(transcripts, file.path))
    },

    async getWorkspaceTranscriptFiles(projectName, userId) {
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const paths = new Set(await transcripts.listFolders())
      for (const file of await transcripts.list()) paths.add(file.path)
      const files = Array.from(paths, (path) => ({ path }))
      return keep(files, ({ path }) => isOwn(transcripts, path))
    },
  }
  return parts
}

/** The paths of those files that pass a test for which each has to be opened. */
async function keep<File extends { path: string }>(
  files: File[],
  test: (file: File) => Promise<boolean>,
): Promise<string[]> {
  const passed = await mapInOrder(files, FILES_AT_ONCE, test)
  return files.filter((_, index) => passed[index]).map((file) => file.path)
}
