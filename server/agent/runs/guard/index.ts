import type { Environment } from '../../../base/environment.ts'
import { sanitizeClientTriggerType } from '../request/channels/runChannel.ts'
import type { ConversationRegistry } from '../request/conversations/conversationRegistry.ts'
import { type CommandOptions, type GivenOptions, type OptionsSource, textOf } from './clientOptions.ts'
import {
  createSessionClaims,
  matchesConversationProject,
  type SessionClaims,
  type SessionClaimsNeeds,
  type SessionRefusal,
} from './sessionClaims.ts'
import {
  createEnforceCommandWorkingDir,
  type EnforceCommandWorkingDir,
  type WorkingDirNeeds,
} from './workingDir.ts'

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
  env: Pick<Environment, 'log'>,
  needs: CommandSessionGuardNeeds,
  registry: Pick<ConversationRegistry, 'getConversationProject'>,
): CommandSessionGuard {
  const enforceCommandWorkingDir = createEnforceCommandWorkingDir(env, needs)
  const { projectOwnsSession, findRefusal } = createSessionClaims(env, needs, registry)

  async function sanitizeCommandSessionOptions(
    given: GivenOptions,
    { source = 'unknown', rejectInvalid = false, userId }: GuardContext,
  ): Promise<GuardResult> {
    const options = withoutHostOnlyFields(given)
    await enforceCommandWorkingDir(options, { source, userId })
    const workspace = {
      projectName: textOf(options.projectName),
      projectPath: textOf(options.projectPath),
      userId,
    }

    // The engine would resume a session under these names as well.
    for (const name of ['providerConversationRef', 'conversationId'] as const) {
      const id = textOf(options[name]).trim()
      if (id && !(await findRefusal({ ...workspace, sessionId: id }))) options[name] = id
      else delete options[name]
    }

    const sessionId = textOf(options.sessionId).trim()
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
  const isNamedTwice = textOf(options.clientSessionId).trim() === droppedId
  return {
    ...rest,
    ...(isNamedTwice && { clientSessionId: null }),
    sessionId: null,
    resume: false,
    forceNewSession: true,
  }
}
