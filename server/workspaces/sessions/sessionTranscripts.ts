import { isPlainName } from '../../base/pathInside.ts'
import { mapInOrder } from '../catalogue/mapInOrder.ts'
import type { UserId } from '../catalogue/workspace.ts'
import type { IsSessionDeleted } from './deletedSessions.ts'
import type { SessionRecords } from './sessionRecords.ts'
import { type TranscriptFile, transcriptsIn } from './transcriptFile.ts'
import type { TranscriptHeads } from './transcriptHeads.ts'
import type { OpenWorkspaceTranscripts, WorkspaceTranscripts } from './workspaceTranscripts.ts'

const FILES_AT_ONCE = 16

export interface SessionTranscripts {
  /**
   * The files that hold a session; none when there is no such session in this workspace for this user, or it
   * was deleted. An answer is the proof that the session belongs to the workspace.
   */
  getSessionTranscriptFiles(projectName: string, sessionId: string, userId?: UserId): Promise<string[]>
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

  return {
    async getSessionTranscriptFiles(projectName, sessionId, userId) {
      if (!isPlainName(projectName) || !isPlainName(sessionId)) return []
      if (isSessionDeleted(projectName, sessionId, userId)) return []
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const named = await transcripts.find(sessionId)
      if (named.length > 0) return named.map((file) => file.path)

      const files = await transcripts.list()
      return keep(files, async (file) => (await holds(file, sessionId)) && isOwn(transcripts, file.path))
    },

    async getWorkspaceTranscriptFiles(projectName, userId) {
      const transcripts = await openWorkspaceTranscripts(projectName, userId)
      const beside = transcripts.folders.map((folder) =>
        transcriptsIn(folder, (name) => name.endsWith('.jsonl')),
      )
      const paths = new Set((await Promise.all(beside)).flat())
      for (const file of await transcripts.list()) paths.add(file.path)
      const files = Array.from(paths, (path) => ({ path }))
      return keep(files, ({ path }) => isOwn(transcripts, path))
    },
  }
}

/** The paths of those files that pass a test for which each has to be opened. */
async function keep<File extends { path: string }>(
  files: File[],
  test: (file: File) => Promise<boolean>,
): Promise<string[]> {
  const passed = await mapInOrder(files, FILES_AT_ONCE, test)
  return files.filter((_, index) => passed[index]).map((file) => file.path)
}
