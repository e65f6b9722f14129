import { closeSync, openSync, readSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { stringOf } from '../../base/data/jsonValues.ts'
import { WITHOUT_WAITING } from '../../base/files/openMode.ts'
import { isPathInside, isPlainName } from '../../base/files/pathInside.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { readMany } from './readMany.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { SessionRecords } from './sessionRecords.ts'
import { parseLine, sessionIdOf } from './transcriptEntry.ts'
import {
  agentFolderName,
  describeNow,
  isTranscriptName,
  pathOf,
  type TranscriptFile,
  type TranscriptFolders,
  transcriptNamesIn,
} from './transcriptFolders.ts'
import type { TranscriptReader } from './transcriptLines.ts'
import type { ListTranscripts } from './transcriptListing.ts'

export interface WorkspaceTranscriptsNeeds {
  catalogue: Pick<Catalogue, 'findNestedWorkspaces' | 'loadProjectConfig' | 'resolveProjectFullPath'>
}

/** The transcripts that belong to one workspace, wherever the agent program has filed them. */
interface WorkspaceTranscripts {
  /** Whatever lies in its folders, also what no session is looked for in. */
  listFolders(): Promise<string[]>
  /** Every file that may belong to it; `isOwn` tells for certain once a file has been read. */
  list(): Promise<TranscriptFile[]>
  /** The files that are named after a session, and are the workspace's own. */
  find(sessionId: string): Promise<string[]>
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
  options?: { findFirst?: (() => Promise<string[]>) | undefined },
) => Promise<WorkspaceTranscripts>

export function createOpenWorkspaceTranscripts(
  needs: WorkspaceTranscriptsNeeds,
  {
    findFoldersBelow,
    getProjectDirCandidates,
    getReadableClaudeProjectsDirs,
    isAtHome,
    findFirstTranscripts,
  }: TranscriptFolders,
  listTranscripts: ListTranscripts,
  heads: TranscriptHeads,
): OpenWorkspaceTranscripts {
  /** Its conversations are still its own: they go with it when it is deleted. */
  async function findArchived(projectName: string): Promise<string | null> {
    const entry = (await needs.catalogue.loadProjectConfig())[projectName]
    return entry?.deleted === true ? stringOf(entry.originalPath) || null : null
  }

  return async (projectName, userId, { findFirst = () => findFirstTranscripts(userId) } = {}) => {
    if (!isPlainName(projectName)) return NONE
    const keyed = new Set(getProjectDirCandidates(projectName, userId))
    const listed = await needs.catalogue.resolveProjectFullPath(projectName)
    const workspace = listed ?? (await findArchived(projectName))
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
    async function findElsewhere(): Promise<string[]> {
      const first = await findFirst()
      return (await startedHere(first)).map(dirname)
    }

    async function startedHere(paths: readonly string[]): Promise<string[]> {
      const found = await heads.readAll(paths)
      return paths.filter((_, index) => found[index]!.cwd !== undefined && isHere(found[index]!.cwd!))
    }

    const listIn = async (paths: readonly string[]) => {
      const found = await Promise.all(
        paths.map(async (folder) => {
          const files = await listTranscripts(folder)
          return files.length > 0 && (await isAtHome(folder)) ? files : []
        }),
      )
      return found.length === 1 ? found[0]! : found.flat()
    }

    async function list(): Promise<TranscriptFile[]> {
      const named = await listIn(folders)
      const further = await listIn(await below)
      const here = new Set(await startedHere(further.map(pathOf)))
      const all = here.size > 0 ? named.concat(further.filter((file) => here.has(pathOf(file)))) : named
      return all.length > 0 || places.length === 0 ? all : listIn(await findElsewhere())
    }

    return {
      list,
      isOwn,

      async listFolders() {
        const isWanted = (name: string) => name.endsWith('.jsonl')
        const found = await Promise.all(
          folders.map(async (folder) => {
            const names = await transcriptNamesIn(folder, isWanted)
            return names.length > 0 && (await isAtHome(folder)) ? names.map((name) => join(folder, name)) : []
          }),
        )
        return found.flat()
      },

      async find(sessionId) {
        const name = `${sessionId}.jsonl`
        if (!isTranscriptName(name)) return []
        const own: string[] = []
        for (const folder of [...folders, ...(await below)]) {
          if (!describeNow(folder, name) || !(await isAtHome(folder))) continue
          const path = join(folder, name)
          const isCertain = keyed.has(folder) && !shared.has(folder)
          if (isCertain || isOwn(path, (await heads.read(path)).cwd)) own.push(path)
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
  readAll(files: readonly string[]): Promise<TranscriptHead[]>
  /** For workspaces that were renamed: their transcripts begin in other words now. */
  readAnew(): void
}

export function createTranscriptHeads(reader: TranscriptReader): TranscriptHeads {
  const known = new Map<string, TranscriptHead>()

  async function readHead(file: string): Promise<TranscriptHead> {
    const head: TranscriptHead = {}
    let count = 0
    for await (const lines of reader.readLines(file, 'readTranscriptHead', CHUNK_BYTES)) {
      for (const line of lines) {
        complete(head, line)
        count++
        if (isComplete(head) || count === MAX_LINES) return head
      }
    }
    return head
  }

  async function read(file: string, onTheSpot = false): Promise<TranscriptHead> {
    const before = known.get(file)
    if (before) return before
    const start = onTheSpot ? readStart(file) : {}
    const head = isComplete(start) ? start : await readHead(file).catch((): TranscriptHead => ({}))
    if (known.size >= MAX_KNOWN) known.clear()
    if (isComplete(head)) known.set(file, head)
    return head
  }

  return {
    readAnew: () => known.clear(),
    read: (file) => read(file),
    readAll: (files) => readMany(files, (file, { onTheSpot }) => read(file, onTheSpot)),
  }
}

const isComplete = ({ sessionId, cwd }: TranscriptHead) => Boolean(sessionId && cwd)

function complete(head: TranscriptHead, line: string): void {
  for (const entry of parseLine(line).entries) {
    const sessionId = sessionIdOf(entry)
    if (head.sessionId === undefined && sessionId) head.sessionId = sessionId
    if (head.cwd === undefined && typeof entry.cwd === 'string') head.cwd = entry.cwd
  }
}

/** What the first few lines tell, which is enough for most. */
function readStart(file: string): TranscriptHead {
  const head: TranscriptHead = {}
  try {
    const descriptor = openSync(file, WITHOUT_WAITING)
    try {
      const bytes = Buffer.allocUnsafe(CHUNK_BYTES)
      const text = bytes.toString('utf8', 0, readSync(descriptor, bytes))
      const lines = text.split('\n')
      // The last one may go on.
      for (const line of lines.slice(0, -1)) if (!isComplete(head)) complete(head, line)
    } finally {
      closeSync(descriptor)
    }
  } catch {
    // Whoever reads it in full finds out why.
  }
  return head
}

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
  const holds = async (path: string, sessionId: string) =>
    (await parseJsonlSessions(path)).some((session) => session.id === sessionId)

  const parts: SessionTranscripts = {
    async getSessionTranscriptFiles(projectName, sessionId, userId) {
      if (!isPlainName(projectName) || !isPlainName(sessionId)) return []
      if (isSessionDeleted(projectName, sessionId, userId)) return []
      return parts.findSessionTranscriptFiles(projectName, sessionId, userId)
    },

    async findSessionTranscriptFiles(projectName, sessionId, userId) {
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const named = await transcripts.find(sessionId)
      if (named.length > 0) return named

      const files = await transcripts.list()
      const found = await heads.readAll(files.map(pathOf))
      const holding: string[] = []
      for (const [index, file] of files.entries()) {
        const [head, path] = [found[index]!, pathOf(file)]
        if (!transcripts.isOwn(path, head.cwd)) continue
        // Transcripts of earlier releases held several sessions. They begin with another one than they are named after.
        const isNamed = file.sessionId === sessionId
        if (isNamed || (file.sessionId !== head.sessionId && (await holds(path, sessionId)))) {
          holding.push(path)
        }
      }
      return holding
    },

    async getWorkspaceTranscriptFiles(projectName, userId) {
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const paths = new Set(await transcripts.listFolders())
      for (const file of await transcripts.list()) paths.add(pathOf(file))
      const found = await heads.readAll([...paths])
      return [...paths].filter((path, index) => transcripts.isOwn(path, found[index]!.cwd))
    },
  }
  return parts
}
