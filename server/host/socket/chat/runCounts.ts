/*
 * Serves the active conversations over HTTP: a bare count, a list for one user with progress, and
 * a single decision card. Count and list start from the same visible runs, so a conversation the
 * assistant hides appears in neither. The list then drops runs of other users, while the count
 * spans all users. Nothing is cached; each request reads the current state.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Progress } from '../../../agent/progress/index.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isFromThisMachine } from '../../../base/http/fromThisMachine.ts'
import { isUnderDesktopShell } from '../../../base/installation/desktopShell.ts'
import { isOfAnotherUser } from '../../../base/installation/multiUserMode.ts'

export interface RunCountNeeds {
  /** The assistant also works where its user sees nothing yet. */
  assistant: { isSessionVisible(sessionId: string): boolean }
  runs: Pick<Runs, 'getConversationProject' | 'listActiveConversations'>
  progress: Pick<Progress, 'readProgressDecision' | 'readProgressOwner' | 'readProgressSnapshot'>
}

type ActiveConversation = ReturnType<Runs['listActiveConversations']>[number]

/**
 * With no `sessionId` and the aliases ['a', 'b'] this is 'a'; with neither it is null.
 */
const idOf = ({ sessionId, aliases }: ActiveConversation) => sessionId ?? aliases[0] ?? null

const listVisibleRuns = ({ assistant, runs }: Pick<RunCountNeeds, 'assistant' | 'runs'>) =>
  runs.listActiveConversations().filter((run) => assistant.isSessionVisible(idOf(run) ?? ''))

/** For the desktop shell, which asks before it quits and has no session. */
export function createRunningCountRoute(
  { variables }: Environment,
  needs: RunCountNeeds,
): FastifyPluginAsync {
  function countRuns(): number {
    try {
      return listVisibleRuns(needs).length
    } catch {
      // A failed count is answered as 0 too, so the shell gets a number instead of an error.
      return 0
    }
  }
  return async (app) => {
    app.get('/api/desktop/running-count', async (request, reply) => {
      // Both conditions have to hold; otherwise the route answers as if it didn't exist.
      if (!isUnderDesktopShell(variables) || !isFromThisMachine(request)) {
        return reply.code(404).send({ error: 'Not found' })
      }
      return { count: countRuns() }
    })
  }
}

export const createIsRunOfAnother =
  ({ variables }: Pick<Environment, 'variables'>, { runs }: Pick<RunCountNeeds, 'runs'>) =>
  ({ aliases }: ActiveConversation, userId: string | number): boolean => {
    // The first alias with a known project decides. `map` calls the function detached from `runs`
    // and passes the index as second argument, so it must depend on neither. Without a project the
    // run counts as nobody else's.
    const project = aliases.map(runs.getConversationProject).find(Boolean)
    return !!project && isOfAnotherUser(variables, project.userId, userId)
  }

/**
 * By these a page that was away finds out which of its conversations are still at work, and gets a card that is too
 * large for the progress of its turn.
 */
export function createActiveRunsRoute(
  { log, variables }: Environment,
  needs: RunCountNeeds,
): FastifyPluginAsync {
  const isRunOfAnother = createIsRunOfAnother({ variables }, needs)

  // Returns an array of one or none, so that flatMap can leave a run out. The owner in the
  // progress takes precedence over the project's.
  function describe(run: ActiveConversation, userId: string): object[] {
    const id = idOf(run)
    const owner = id === null ? null : needs.progress.readProgressOwner(id)
    if (id !== null && owner) {
      if (isOfAnotherUser(variables, owner.user_id, userId)) return []
      return [{ ...run, progress: needs.progress.readProgressSnapshot(id) }]
    }
    // Without progress the run itself knows whose it is.
    return isRunOfAnother(run, userId) ? [] : [run]
  }

  return async (app) => {
    app.get('/api/agent/active-runs', async (request, reply) => {
      try {
        const userId = String(request.user.id)
        return { runs: listVisibleRuns(needs).flatMap((run) => describe(run, userId)) }
      } catch (error) {
        // An error in describing one run fails the whole list.
        log.error('❌ Failed to list active runs:', messageOf(error))
        return reply.code(500).send({ error: messageOf(error) })
      }
    })

    app.get<{ Params: { conversationId: string; decisionId: string } }>(
      '/api/agent/conversations/:conversationId/decisions/:decisionId',
      async (request, reply) => {
        const { conversationId, decisionId } = request.params
        const { progress } = needs
        // Both sides are compared as text, and strictly. A conversation without an owner gives
        // undefined, which never matches.
        const isTheirs = progress.readProgressOwner(conversationId)?.user_id === String(request.user.id)
        const decision = isTheirs && progress.readProgressDecision(conversationId, decisionId)
        // An unknown conversation, somebody else's and a missing card get the same 404, so the
        // answer doesn't reveal which it was.
        return decision ? { decision } : reply.code(404).send({ error: '这张卡片已经不在了。' })
      },
    )
  }
}
