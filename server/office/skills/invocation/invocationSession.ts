import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { invocationError } from './invocationError.ts'

const PAGE_SIZE = 200
const LAST_OFFSET = 5000

export interface InvocationSessionNeeds {
  catalogue: Pick<Catalogue, 'findProjectByWorkspacePath'>
  sessions: Pick<Sessions, 'getSessions'>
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
  if (typeof sessionId !== 'string' || !/^[A-Za-z0-9-]{1,128}$/.test(sessionId)) {
    throw invocationError('无效的会话标识。', 400)
  }
  const workspace = await needs.catalogue.findProjectByWorkspacePath(workspacePath, userId)
  for (let offset = 0; workspace && offset <= LAST_OFFSET; offset += PAGE_SIZE) {
    const options = { archived: 'include' } as const
    const page = await needs.sessions.getSessions(workspace.name, PAGE_SIZE, offset, userId, options)
    if (page.sessions.some(({ id }) => id === sessionId)) return sessionId
    if (!page.hasMore) break
  }
  throw invocationError('该会话不属于当前工作空间，请重新打开会话后发送。', 403)
}
