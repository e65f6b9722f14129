/*
 * Confirms that a conversation belongs to the user's workspace before a message goes to it: the
 * id's form is checked first, then the workspace is looked up, then the transcripts under its
 * name.
 */
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { invocationError } from './invocationError.ts'

export interface InvocationSessionNeeds {
  catalogue: Pick<Catalogue, 'findProjectByWorkspacePath'>
  sessions: Pick<Sessions, 'getSessionTranscriptFiles'>
}

export interface InvocationPlace {
  workspacePath: string
  userId: string
  sessionId?: unknown
}

/** The conversation's id when it belongs to the workspace, the empty text when none is given. */
export async function resolveSkillInvocationSession(
  needs: InvocationSessionNeeds,
  { workspacePath, userId, sessionId }: InvocationPlace,
): Promise<string> {
  if (sessionId === undefined || sessionId === null || sessionId === '') return ''
  // Comes before the lookups, so only letters, digits and hyphens, 128 at most, reach them.
  if (typeof sessionId !== 'string' || !/^[A-Za-z0-9-]{1,128}$/.test(sessionId)) {
    throw invocationError('无效的会话标识。', 400)
  }
  const workspace = await needs.catalogue.findProjectByWorkspacePath(workspacePath, userId)
  // An unknown workspace and an empty list of transcripts end in the same 403.
  const transcripts =
    workspace && (await needs.sessions.getSessionTranscriptFiles(workspace.name, sessionId, userId))
  if (transcripts?.length) return sessionId
  throw invocationError('该会话不属于当前工作空间，请重新打开会话后发送。', 403)
}
