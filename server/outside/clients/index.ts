/*
 * Puts together the service for other programs: stores over one database, file storage, task
 * events and runs, and the two sets of routes. The stores are built at once, because the departure
 * handlers need them as well as the routes. Chat routes and task runs share one runClaudeCommand,
 * and task routes and runs share one events object. Client routes live in a scope of their own,
 * where errors and plain refusals are put into the form that programs expect.
 */
import type { FastifyPluginAsync } from 'fastify'
import { functionAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Database } from '../../base/data/databases.ts'
import { isJsonObject, stringOf } from '../../base/data/jsonValues.ts'
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { answerErrors, errorAnswer } from '../../base/http/errorAnswers.ts'
import { type AccessNeeds, createClientAccess } from './access.ts'
import { type AdminNeeds, createAdminRoutes } from './adminRoutes.ts'
import { createChatRoutes } from './chat/chatRoutes.ts'
import { createFileRoutes } from './files/fileRoutes.ts'
import { createFileStorage } from './files/fileStorage.ts'
import type { RunClaudeCommandNeeds } from './runClaudeCommand.ts'
import { createClientAudit } from './store/audit.ts'
import { createClientFiles } from './store/files.ts'
import { createClientKeys } from './store/keys.ts'
import { createClientTasks } from './store/tasks.ts'
import { createTaskEvents } from './tasks/taskEvents.ts'
import { createTaskRoutes } from './tasks/taskRoutes.ts'
import { createTaskRuns, type TaskRunsNeeds } from './tasks/taskRuns.ts'

/**
 * Both AccessNeeds and AdminNeeds name a catalogue, so it is declared again as the intersection
 * that satisfies either; accounts must also offer the database.
 */
export interface ClientsNeeds extends AccessNeeds, AdminNeeds, RunClaudeCommandNeeds, TaskRunsNeeds {
  accounts: AccessNeeds['accounts'] & { readonly db: Database }
  catalogue: AccessNeeds['catalogue'] & AdminNeeds['catalogue']
}

const TABLES = ['client_api_keys', 'client_tasks', 'client_files', 'client_audit_logs']
const INTERRUPTED = '服务重启，任务没有做完'

/** For other programs: a workspace as a chat model and a task runner, each with a key of its own. */
export interface Clients {
  /** For a start: nobody carries out what the last process was doing. */
  failInterruptedTasks(): void
  /** For whoever makes the keys. */
  routes: FastifyPluginAsync
  /** For whoever has one. */
  clientRoutes: FastifyPluginAsync
}

export function createClients(env: Environment, needs: ClientsNeeds): Clients {
  const prepare = prepareOnce(() => needs.accounts.db)
  const keys = createClientKeys(prepare)
  const tasks = createClientTasks(prepare)
  const files = createClientFiles(prepare)
  const storage = createFileStorage(files)
  const events = createTaskEvents()
  // Imported inside the callback; the import of its needs above is for types alone and loads
  // nothing.
  const runClaudeCommand = functionAtFirstUse(async () =>
    (await import('./runClaudeCommand.ts')).createRunClaudeCommand(env, needs),
  )
  const runs = createTaskRuns(env, needs, { tasks, events, storage, runClaudeCommand })
  const { departures } = env

  departures.owner.add(keys.revokeAllClientApiKeys)
  departures.conversation.add((it) => {
    for (const sessionId of it.sessionIds) tasks.forgetConversation(it.projectName, sessionId)
  })
  departures.workspace.add(({ projectName }) => {
    // A table name can't be bound as a parameter, so it comes from the fixed list, while the
    // project name is bound. A table added to the list needs a workspace_id column.
    for (const table of TABLES) prepare(`DELETE FROM ${table} WHERE workspace_id = ?`).run(projectName)
  })

  return {
    failInterruptedTasks: () => tasks.failInterruptedTasks(INTERRUPTED),
    routes: createAdminRoutes(env, needs, keys),
    clientRoutes: async (app) => {
      // The inner registration opens a Fastify scope, which keeps the prefix and the hook below
      // from reaching the app's other routes.
      await app.register(
        async (routes) => {
          const access = createClientAccess(env, needs, { keys, tasks, audit: createClientAudit(prepare) })
          answerErrors(routes, 'client', env.log)
          // Fastify skips this hook for strings, buffers and streams, so downloads pass untouched.
          routes.addHook('preSerialization', async (_request, reply, payload) =>
            inClientWords(reply.statusCode, payload),
          )
          // Comes before the route plugins, since a Fastify scope hands down only the hooks it has
          // when they are registered.
          access.guard(routes)
          await routes.register(createChatRoutes({ access, tasks, files: storage, runClaudeCommand }))
          await routes.register(createTaskRoutes(env, { access, tasks, events, files: storage, runs }))
          await routes.register(createFileRoutes(access, files, storage))
        },
        { prefix: '/api/client/v1' },
      )
    },
  }
}

/** What the house says for all of its routes, too many requests for instance, in the form that programs know. */
function inClientWords(statusCode: number, payload: unknown): unknown {
  // Only a text under error is rewritten: with status 429, { error: 'Slow down' } becomes
  // rate_limited with that message, and with any other status refused.
  const message = isJsonObject(payload) ? stringOf(payload.error) : ''
  if (!message) return payload
  return errorAnswer(
    'client',
    new AppError(statusCode === 429 ? 'rate_limited' : 'refused', message, { statusCode }),
  ).body
}
