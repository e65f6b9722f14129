/*
 * Lets people list, create, change, test, restore and remove connections to databases and
 * mailboxes, and switch published enterprise connectors on or off. Each request first meets a hook
 * that keeps mailbox changes to the owner; creating, changing and deleting then also pass the
 * entry lock. Handlers work out whether a mailbox or a database is meant and hand over to the
 * store or the matching part, together with an actor for the audit trail. Changing a database is
 * the delicate case, as its record and its binding must move in a set order. Failures end in one
 * error handler.
 */
import type { FastifyInstance, FastifyPluginAsync, FastifyRequest } from 'fastify'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Locks } from '../../cloud/index.ts'
import type { createConnectorMirror } from '../bindings/connectorMirror.ts'
import { type ReaderNeeds, readerFor } from '../bindings/reader.ts'
import type { DatabaseRuntime } from '../databases/databaseRuntime.ts'
import type { createCloudAccess } from '../enterprise/cloudAccess.ts'
import type { ConnectorActivation } from '../enterprise/connectorActivation.ts'
import type { createMailboxAuthorisation } from '../mailboxes/mailboxAuthorisation.ts'
import type { createMailboxChecks } from '../mailboxes/mailboxChecks.ts'
import { refusal } from '../refusal.ts'
import {
  type ConnectorActor,
  type ConnectorInstance,
  isMailbox,
  type PublicConnector,
  publicConnector,
} from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import { type ConnectorInput, passwordOf } from '../store/recordChanges.ts'

export interface ConnectorRoutesNeeds extends ReaderNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'resolveAuthorizedProjectPath'>
  cloud: Pick<Locks, 'requireMutableEntry'>
}

export interface ConnectorRoutesParts
  extends DatabaseRuntime,
    ConnectorActivation,
    ReturnType<typeof createMailboxAuthorisation>,
    ReturnType<typeof createMailboxChecks>,
    ReturnType<typeof createCloudAccess> {
  store: ConnectorStore
  syncDatabaseConnectorBinding: ReturnType<typeof createConnectorMirror>
  removeConnector(id: string, actor: ConnectorActor): Promise<void>
}

const PATH = '/api/connectors'

type ById = { Params: { id: string } }

/** How people connect databases and mailboxes, and switch on what their organisation publishes. */
export function createConnectorRoutes(
  { log }: Environment,
  needs: ConnectorRoutesNeeds,
  parts: ConnectorRoutesParts,
): FastifyPluginAsync {
  const { store } = parts

  async function requireConnector(id: string) {
    const connector = await store.getInstance(id)
    if (connector) return connector
    throw refusal('Connector instance not found', 404)
  }

  /**
   * Where a database serves stands in two files. The one that decides changes first when others are to lose it: cut off
   * in between, it serves fewer than the page says, and never more.
   */
  async function updateDatabase(connector: ConnectorInstance, input: ConnectorInput, actor: ConnectorActor) {
    // Only a request that names a scope can move the database, so other edits leave isBound false
    // and bind after saving.
    const isPlaceGiven = input.scope !== undefined
    const bind = (to: PublicConnector) => parts.syncDatabaseConnectorBinding(to, actor, { isPlaceGiven })
    let isBound = false
    const beforeSaving = async (next: PublicConnector) => {
      // Set before the bind is awaited, so a bind that fails halfway is put back too. From global
      // to workspace the binding changes first; from workspace to global it waits until the record
      // is saved.
      isBound = isPlaceGiven && next.scope === 'workspace'
      if (isBound) await bind(next)
    }
    try {
      const updated = await store.updateDatabaseInstance(connector.id, input, actor, {}, beforeSaving)
      if (!updated) throw refusal('Connector instance not found', 404)
      // Reached when nothing was bound in advance. A wider reach is thus granted only once the
      // record says so.
      if (!isBound) await bind(updated)
      return { success: true, data: updated }
    } catch (error) {
      // The binding may already be narrower than the record that failed to save, so it is set back
      // to what is stored before the first error goes on to the caller.
      if (isBound) await bindAsSaved(connector.id, bind)
      throw error
    }
  }

  async function bindAsSaved(id: string, bind: (to: PublicConnector) => Promise<void>): Promise<void> {
    try {
      // Read afresh, because the stored record is what the binding has to match now, not the
      // intended one.
      const saved = await store.getInstance(id)
      if (saved) await bind(publicConnector(saved))
    } catch (error) {
      // Only logged: throwing here would replace the error that made the update fail.
      log.warn('[Connectors] A database may serve fewer than the page says:', id, messageOf(error))
    }
  }

  function answerFailures(app: FastifyInstance): void {
    app.setErrorHandler<Error>(async (error, request, reply) => {
      const { name, message, stack } = error
      const { method, url, params, body } = request
      log.error('[Connectors] Request failed', {
        method,
        path: url,
        params,
        body,
        error: { name, code: codeOf(error), message, stack },
      })
      // An error without a status of its own answers 400, unexpected failures included.
      const { statusCode = 400 } = error as { statusCode?: number }
      // The field appears only when an AppError carries one in its details; the error's general
      // code is not sent in its place.
      const errorCode = error instanceof AppError ? error.details?.errorCode : undefined
      return reply
        .code(statusCode)
        .send({ success: false, ...(errorCode ? { errorCode } : {}), error: message })
    })
  }

  /** They send the owner's mails, and receive those that agents work by. */
  async function leaveMailboxesToTheOwner(request: FastifyRequest<{ Params: { id?: string } }>) {
    // Reading is open to everybody, and the owner passes before any lookup.
    if (request.method === 'GET' || needs.identity.isOwner(request.user)) return
    const saved = await store.getInstance(request.params.id ?? '')
    // Where a connector is saved, its stored kind decides and the body isn't believed: calling a
    // mailbox a database in a PUT still needs the owner. The body counts only when nothing is
    // found under the id, as on creation.
    if (saved ? !isMailbox(saved) : !isForMailbox(bodyOf(request))) return
    throw refusal('只有这台工作台的主人可以更改邮箱。', 403)
  }

  return async (app) => {
    answerFailures(app)
    // It has to be a preHandler because it reads the body, which Fastify hasn't parsed in earlier
    // hooks such as onRequest. Hooks of the plugin run before those of a route, so this one
    // precedes the entry lock.
    app.addHook('preHandler', leaveMailboxesToTheOwner)
    const entryLock = { preHandler: needs.cloud.requireMutableEntry }

    app.get(PATH, async () => ({
      success: true,
      data: await store.listPublicInstances({ includeQuarantined: true }),
    }))

    app.post(PATH, entryLock, async (request, reply) => {
      const input = bodyOf(request)
      // The chosen function is called detached from the store, so neither of the two may rely on
      // "this".
      const create = isForMailbox(input) ? store.createEmailInstance : store.createDatabaseInstance
      const data = await create(input, actorOf(request))
      reply.code(201)
      return { success: true, data }
    })

    app.put<ById>(`${PATH}/:id`, entryLock, async (request, reply) => {
      const { id } = request.params
      const input = bodyOf(request)
      // Looked up first for three reasons: an unknown id answers 404, the stored kind picks the
      // branch, and its workspace path fills in for the actor when the request names none.
      const connector = await requireConnector(id)
      const actor = actorOf(request, connector.workspacePath)
      if (!isMailbox(connector)) {
        if (isForMailbox(input)) throw refusal('A database connector cannot become a mailbox')
        return updateDatabase(connector, input, actor)
      }
      // The whole request is turned down, so other fields sent along with the password aren't
      // saved either.
      if (passwordOf(input) && connector.config.kind === 'personal') {
        // The password has to be tried before it counts.
        return reply.code(422).send({
          success: false,
          errorCode: 'credential_requires_authorization',
          error: '本人邮箱的应用专用密码请通过授权接口提交,系统会先做 SMTP 连接验证',
        })
      }
      const data = await store.updateEmailInstance(id, input, actor)
      // The connector was there a moment ago, but the update can still come back empty, for
      // instance if it was removed in between.
      if (!data) throw refusal('Connector instance not found', 404)
      return { success: true, data }
    })

    app.delete<ById>(`${PATH}/:id`, entryLock, async (request) => {
      const { id } = request.params
      const connector = await requireConnector(id)
      await parts.removeConnector(id, actorOf(request, connector.workspacePath))
      return { success: true }
    })

    app.post(`${PATH}/test`, async (request) => {
      const input = bodyOf(request)
      const saved = await store.getInstance(textOf(input.connectorInstanceId))
      // Either sign is enough. A body with nothing but the id of a saved mailbox is still tested
      // as mail.
      const isMail = isForMailbox(input) || (saved !== null && isMailbox(saved))
      const result = isMail
        ? await parts.testEmailConfig(input, actorOf(request))
        : await parts.testDatabaseConfig(input)
      // The result is spread last, so a success field of its own would win over the true written
      // here.
      return { success: true, ...result }
    })

    app.post<ById>(`${PATH}/:id/test`, async (request) => {
      const { id } = request.params
      const connector = await requireConnector(id)
      const actor = actorOf(request, connector.workspacePath)
      if (!isMailbox(connector)) return { success: true, ...(await parts.testDatabaseConnection(id, actor)) }
      return { success: true, ...(await parts.testEmailConnection(id, actor)) }
    })

    app.post<ById>(`${PATH}/:id/credential`, async (request) => {
      const { password, address, displayName } = bodyOf(request)
      // Only these three fields go on, and displayName is left out entirely when it wasn't sent,
      // instead of being passed as undefined.
      const given = { password, address, ...(displayName !== undefined && { displayName }) }
      return { success: true, data: await parts.authorizeMailbox(request.params.id, given, actorOf(request)) }
    })

    app.delete<ById>(`${PATH}/:id/credential`, async (request) => ({
      success: true,
      data: await parts.disconnectMailbox(request.params.id, {}, actorOf(request)),
    }))

    app.post<ById>(`${PATH}/:id/restore`, async (request) => {
      await requireConnector(request.params.id)
      return { success: true, data: await store.restoreInstance(request.params.id) }
    })

    app.get<{ Querystring: { limit?: string; connectorInstanceId?: string } }>(
      `${PATH}/audit`,
      async ({ query, user }) => ({
        success: true,
        data: await store.listAuditEvents(query, (await readerFor(needs, user)).mayRead),
      }),
    )

    app.get(`${PATH}/enterprise`, async (request) => {
      // Resolved once, so that both lists are made for the same user and workspace. If either list
      // fails, the request fails.
      const place = await placeOf(request, request.query)
      const [available, published] = await Promise.all([
        parts.listConnectorsForContext(place),
        parts.listEnterpriseConnectorsForDisplay(place),
      ])
      return { success: true, data: { available, published } }
    })

    // One handler serves both methods. As above, the functions are called detached from their
    // object and must not need "this".
    for (const [method, change] of [
      ['PUT', parts.activateConnector],
      ['DELETE', parts.deactivateConnector],
    ] as const) {
      app.route<{ Params: { key: string } }>({
        method,
        url: `${PATH}/enterprise/:key/activation`,
        async handler(request) {
          // Switching on takes its place and scope from the body, switching off from the query
          // string.
          const given = method === 'PUT' ? request.body : request.query
          const scope = isJsonObject(given) ? textOf(given.scope) : ''
          const place = await placeOf(request, given)
          const data = await change({ ...place, key: request.params.key, scope, actor: { source: 'panel' } })
          return { success: true, data }
        },
      })
    }
  }

  /** For whom a connector is switched on: only in workspaces of the person who asks. */
  async function placeOf(request: FastifyRequest, given: unknown) {
    // Anything but an object counts as nothing given, which leads to an empty session and
    // workspace. The user id is taken from the signed-in user, so one sent along has no effect.
    const { workspacePath, sessionId } = isJsonObject(given) ? given : {}
    const userId = String(request.user.id)
    return {
      userId,
      sessionId: textOf(sessionId),
      workspacePath: workspacePath
        ? await needs.catalogue.resolveAuthorizedProjectPath({ projectPath: workspacePath, userId })
        : '',
    }
  }
}

/**
 * A missing body, or one that isn't an object, becomes an empty input, so callers can pick fields
 * without checking.
 */
const bodyOf = ({ body }: FastifyRequest): ConnectorInput => (isJsonObject(body) ? body : {})

/**
 * One sign suffices: a definitionId such as "email.imap-smtp" marks a mailbox even when type and
 * family are absent.
 */
const isForMailbox = ({ connectorType, connectorFamily, definitionId }: ConnectorInput) =>
  connectorType === 'email' || connectorFamily === 'email' || textOf(definitionId).startsWith('email.')

/** Whoever asks, as the audit trail names them. */
function actorOf(request: FastifyRequest, fallback = '') {
  const { id, username } = request.user
  const query = isJsonObject(request.query) ? request.query : {}
  // The body goes before the query, and within each the names go in the order given; empty texts
  // are skipped. With projectPath "/a" in the body and workspacePath "/b" in the query, the result
  // is "/a".
  const first = (...names: string[]) =>
    [bodyOf(request), query].flatMap((given) => names.map((name) => textOf(given[name]))).find(Boolean)
  // The fallback steps in only when neither body nor query names a path, and a missing session
  // becomes null.
  return {
    userId: String(id),
    username,
    workspacePath: first('workspacePath', 'projectPath') ?? fallback,
    sessionId: first('sessionId') ?? null,
  }
}
