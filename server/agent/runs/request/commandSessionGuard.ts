import { resolve } from 'node:path'
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { isOfAnotherUser } from '../../../base/installation/multiUserMode.ts'
import { type UserId, userIdText } from '../../../base/installation/userId.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { ConversationProject, ConversationRegistry } from './conversationRegistry.ts'
import { sanitizeClientTriggerType } from './runChannel.ts'
import type { RunPayload } from './runRequest.ts'

export type CommandSessionGuardNeeds = SessionClaimsNeeds & WorkingDirNeeds

export interface GuardContext extends OptionsSource {
  /** Refuses a session that can't be resumed, instead of beginning a new conversation. */
  rejectInvalid?: boolean
}

export interface GuardResult {
  /** A copy, in which nothing is left that only the host may say. */
  options: CommandOptions
  /** The caller must not run the command, nor take the answer. */
  rejected: boolean
  reason?: string
  /** The client's session when it was dropped or refused. */
  droppedSessionId: string | null
}

/** Whatever a client says about a run comes by here first: it works in the user's workspace, on its own sessions. */
export interface CommandSessionGuard extends Pick<SessionClaims, 'projectOwnsSession'> {
  sanitizeCommandSessionOptions(options: GivenOptions, context: GuardContext): Promise<GuardResult>
  enforceCommandWorkingDir: EnforceCommandWorkingDir
  matchesConversationProject: typeof matchesConversationProject
}

const REASONS: Record<SessionRefusal, string> = {
  temporary: 'Invalid temporary sessionId for current workspace',
  deleted: 'Session has been deleted',
  foreign: 'Session does not belong to the current workspace',
}

export function createCommandSessionGuard(
  env: Pick<Environment, 'log' | 'variables'>,
  needs: CommandSessionGuardNeeds,
  registry: Pick<ConversationRegistry, 'getConversationProject'>,
): CommandSessionGuard {
  const enforceCommandWorkingDir = createEnforceCommandWorkingDir(env, needs)
  const { projectOwnsSession, findRefusal } = createSessionClaims(env, needs, registry)

  /** A page that was away while its conversation began knows it by its own name only. */
  async function findSessionOfPage(options: CommandOptions, userId: UserId): Promise<string | null> {
    const { projectName, sessionId, clientSessionId, forceNewSession } = options
    const id = stringOf(sessionId).trim() || stringOf(clientSessionId).trim()
    if (!projectName || !id || forceNewSession) return null
    return needs.sessions.findSessionOfPage(projectName, id, userId)
  }

  async function sanitizeCommandSessionOptions(
    given: GivenOptions,
    { source = 'unknown', rejectInvalid = false, userId }: GuardContext,
  ): Promise<GuardResult> {
    const options = withoutHostOnlyFields(given)
    await enforceCommandWorkingDir(options, { source, userId })
    const workspace = {
      projectName: stringOf(options.projectName),
      projectPath: stringOf(options.projectPath),
      userId,
    }

    // The engine would resume a session under these names as well.
    for (const name of ['providerConversationRef', 'conversationId'] as const) {
      const id = stringOf(options[name]).trim()
      if (id && !(await findRefusal({ ...workspace, sessionId: id }))) options[name] = id
      else delete options[name]
    }

    const sessionId = (await findSessionOfPage(options, userId)) ?? stringOf(options.sessionId).trim()
    // What was checked is what is used.
    options.sessionId = sessionId || null
    const refusal = sessionId ? await findRefusal({ ...workspace, sessionId }) : null
    if (!refusal) return { options, rejected: false, droppedSessionId: null }

    const boundProject = registry.getConversationProject(sessionId)
    env.log.warn(LOG_LINES[refusal], { source, sessionId, ...workspace, boundProject })
    return rejectInvalid || refusal === 'deleted'
      ? { options, rejected: true, reason: REASONS[refusal], droppedSessionId: sessionId }
      : { options: startAnew(options, sessionId), rejected: false, droppedSessionId: sessionId }
  }

  return {
    sanitizeCommandSessionOptions,
    enforceCommandWorkingDir,
    matchesConversationProject,
    projectOwnsSession,
  }
}

const LOG_LINES: Record<SessionRefusal, string> = {
  temporary: '[SessionGuard] Ignoring temporary session ID from client:',
  deleted: '[SessionGuard] Rejected deleted session:',
  foreign: '[SessionGuard] Rejected foreign session for workspace:',
}

/** The channel and the rights of a run come from what the host holds in memory, never from its options. */
function withoutHostOnlyFields(given: GivenOptions): CommandOptions {
  const options: CommandOptions = { ...given }
  if (options.triggerType) options.triggerType = sanitizeClientTriggerType(options.triggerType)
  delete options.dutyToolScope
  delete options.channel
  delete options.__runtime30
  delete options.runtime30Prewarm
  return options
}

function startAnew(options: CommandOptions, droppedId: string): CommandOptions {
  const { providerConversationRef: _, conversationId: __, ...rest } = options
  const isNamedTwice = stringOf(options.clientSessionId).trim() === droppedId
  return {
    ...rest,
    ...(isNamedTwice && { clientSessionId: null }),
    sessionId: null,
    resume: false,
    forceNewSession: true,
  }
}

export interface SessionClaimsNeeds {
  sessions: Pick<Sessions, 'findSessionOfPage' | 'getSessionTranscriptFiles'>
  rooms: {
    sessionRoomStore: {
      /** Anything but true counts as not deleted. */
      isSessionDeleted(input: {
        scope: { conversationId: string; workspaceId: string; userId: string }
      }): unknown
    }
  }
}

/** Why a client may not go on in a session. */
export type SessionRefusal = 'temporary' | 'deleted' | 'foreign'

/** A client's word that a session is its own. */
export interface SessionClaim {
  sessionId: string
  projectName: string
  projectPath: string
  userId: UserId
}

export interface SessionClaims {
  /** Whether the workspace has a transcript of the session for this user, so that it can be resumed. */
  projectOwnsSession(projectName: string, sessionId: string, userId?: UserId): Promise<boolean>
  /** Null for a session that belongs to the workspace. */
  findRefusal(claim: SessionClaim): Promise<SessionRefusal | null>
}

export function createSessionClaims(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: SessionClaimsNeeds,
  { getConversationProject }: Pick<ConversationRegistry, 'getConversationProject'>,
): SessionClaims {
  const projectOwnsSession: SessionClaims['projectOwnsSession'] = async (projectName, sessionId, userId) =>
    (await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, userId)).length > 0

  function isDeleted({ sessionId, projectName, userId }: SessionClaim): boolean {
    const scope = {
      conversationId: sessionId,
      workspaceId: projectName,
      userId: userIdText(userId) ?? 'default',
    }
    return needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true
  }

  return {
    projectOwnsSession,

    async findRefusal(claim) {
      const { sessionId, projectName, projectPath, userId } = claim
      if (isTemporarySessionId(sessionId)) return 'temporary'
      if (projectName && isDeleted(claim)) return 'deleted'
      // A run binds its ids before the agent has written a transcript.
      const bound = getConversationProject(sessionId)
      if (bound && isOfAnotherUser(variables, bound.userId, userId)) return 'foreign'
      if (matchesConversationProject(bound, projectName, projectPath)) return null
      try {
        if (projectName && (await projectOwnsSession(projectName, sessionId, userId))) return null
      } catch (error) {
        const facts = { projectName, sessionId, error: messageOf(error) }
        log.warn('[SessionGuard] Failed to verify session ownership:', facts)
      }
      return 'foreign'
    },
  }
}

/** Whether a conversation was bound to this workspace; one of the two names is enough. */
export function matchesConversationProject(
  boundProject: ConversationProject | null | undefined,
  projectName: string | null | undefined,
  projectPath: string | null | undefined,
): boolean {
  if (!boundProject) return false
  return (
    (!!projectPath && boundProject.projectPath === projectPath) ||
    (!!projectName && boundProject.projectName === projectName)
  )
}

export interface WorkingDirNeeds {
  catalogue: Pick<Catalogue, 'findKeyAtRest' | 'getProjectByName'>
}

/** Keeps a run in the workspace that its options name. Changes the options it is given, and answers them. */
export type EnforceCommandWorkingDir = (
  options: CommandOptions,
  context: OptionsSource,
) => Promise<CommandOptions>

export function createEnforceCommandWorkingDir(
  { log }: Pick<Environment, 'log'>,
  needs: WorkingDirNeeds,
): EnforceCommandWorkingDir {
  return async (options, { source = 'unknown', userId }) => {
    const requested = stringOf(options.cwd) || stringOf(options.projectPath)
    const named = stringOf(options.projectName)
    delete options.cwd
    delete options.projectPath
    if (!named) {
      if (requested) {
        log.warn('[WorkspaceGuard] Dropping client-supplied cwd without projectName:', { source, requested })
      }
      return options
    }

    // A page may not have heard yet that people have renamed the folder.
    const projectName = await needs.catalogue.findKeyAtRest(named)
    options.projectName = projectName
    let workspace: string
    try {
      workspace = (await needs.catalogue.getProjectByName(projectName, userId)).fullPath
    } catch (error) {
      const facts = { source, projectName, error: messageOf(error) }
      log.warn('[WorkspaceGuard] Project not accessible for user, dropping client cwd:', facts)
      return options
    }
    options.projectPath = workspace
    options.cwd = workspace
    // People may have renamed or deleted the folder in which the conversation began.
    if (!requested || !(await pathExists(requested))) return options
    // The agent writes there: a link that leads out of the workspace counts as outside.
    if (await isRealPathInside(workspace, requested).catch(() => false)) options.cwd = resolve(requested)
    else {
      const facts = { source, projectName, requested }
      log.warn('[WorkspaceGuard] Rejected out-of-project cwd, falling back to project root:', facts)
    }
    return options
  }
}

/** Whoever sent them: a client may put anything into its options. */
export type GivenOptions = Readonly<Record<string, unknown>>

/** Options as the guard leaves them: only what they say about the place and the session has been checked. */
export interface CommandOptions extends RunPayload {
  cwd?: string
  projectPath?: string
  sessionId?: string | null
  projectDisplayName?: string | null
  dutyToolScope?: unknown
}

/** For the log: where the options came from. */
export interface OptionsSource {
  source?: string
  userId?: string | number | null | undefined
}

const stringOf = (value: unknown): string => (typeof value === 'string' ? value : '')
