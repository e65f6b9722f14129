/*
 * Turns the API key of a request into a client with its user and workspace, and keeps that client
 * within its workspace, scopes and limits. The hooks that guard installs run in order: the first
 * authenticates and sets request.client, the second checks the workspaces a request names, the
 * last writes the audit entry. Scope checks and task limits read that client, so guard has to be
 * installed on the same app as the routes that use them. Limiters and cleanup times are shared by
 * all requests that go through one createClientAccess call.
 */
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { RateLimiter } from '../../base/async/rateLimiter.ts'
import { recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Accounts } from '../../host/accounts/index.ts'
import type { Catalogue, Workspace } from '../../workspaces/catalogue/index.ts'
import type { Cloud } from '../cloud/index.ts'
import { refusal } from './errors.ts'
import type { ClientAudit } from './store/audit.ts'
import type { ClientKey, ClientKeys } from './store/keys.ts'
import type { ClientPlace, ClientTasks } from './store/tasks.ts'

export interface AccessNeeds {
  accounts: Pick<Accounts, 'isOfThisTime'> & { userDb: Pick<Accounts['userDb'], 'getUserById'> }
  catalogue: Pick<Catalogue, 'findProjectByName' | 'isClientServiceEnabled'>
  cloud: Pick<Cloud, 'isMemberRefused'>
}

/** Whom a request speaks for. */
export interface Client {
  key: ClientKey
  user: RequestUser
  workspace: Workspace
  /**
   * The workspace's current name and the user's id, under which tasks are looked up and cleaned.
   */
  place: ClientPlace
  /**
   * From the x-client-id header; null when it is missing or empty.
   */
  clientId: string | null
  deviceId: string | null
}

declare module 'fastify' {
  interface FastifyRequest {
    /** Set on every route for other programs. */
    client: Client
  }
}

export const MAX_CONCURRENT_TASKS = 5
const RATE_LIMIT_MAX = 120
const TASKS_PER_HOUR_PER_USER = 60
const HOUR_MS = 3_600_000
const TASK_RETENTION_MS = 30 * 24 * HOUR_MS
const EXPIRED_RETENTION_MS = 90 * 24 * HOUR_MS
const TASK_CLEANUP_INTERVAL_MS = 10 * 60_000
/** Whoever makes a key without saying what for means all of it. */
const ALLOW_LEGACY_EMPTY_SCOPES = true

export type ClientAccess = ReturnType<typeof createClientAccess>

/** Lets a program into the one workspace of its key, for as long as its user may work there, and not too often. */
export function createClientAccess(
  { closing }: Environment,
  needs: AccessNeeds,
  stores: { keys: ClientKeys; tasks: ClientTasks; audit: ClientAudit },
) {
  const requests = new RateLimiter({ maxRequests: RATE_LIMIT_MAX })
  const tasks = new RateLimiter({ maxRequests: TASKS_PER_HOUR_PER_USER, windowMs: HOUR_MS })
  // Both limiters are destroyed together when the environment closes.
  closing.add('the limits of other programs', () => {
    requests.destroy()
    tasks.destroy()
  })
  // When each workspace was last cleaned, in milliseconds, by its name.
  const cleanedAt = new Map<string, number>()

  // The checks run from the key to its user, then to the workspace and its service. A key that is
  // unknown or inactive, or has no acceptable user, gets the same refusal, so the answer doesn't
  // tell which it was.
  async function authenticate(request: FastifyRequest): Promise<Client> {
    const { headers } = request
    const key = stores.keys.getClientApiKeyByRawKey(rawKeyOf(request))
    if (key?.status !== 'active') throw refusal('invalid_api_key')
    const user = key.userId === null ? undefined : needs.accounts.userDb.getUserById(key.userId)
    const mayWorkHere = user && needs.accounts.isOfThisTime(user)
    if (!mayWorkHere || (await needs.cloud.isMemberRefused(user.id))) throw refusal('invalid_api_key')
    // Looked up by what the key holds, not by what the request names; the preHandler hook compares
    // the two later.
    const workspace = await needs.catalogue.findProjectByName(key.workspaceId, user.id)
    if (!workspace) throw refusal('workspace_not_found')
    if (!(await needs.catalogue.isClientServiceEnabled(workspace.fullPath))) throw refusal('service_disabled')
    // Comes after every check above, so a request refused by one of them doesn't count as a use of
    // the key.
    stores.keys.markClientApiKeyUsed(key.id)
    return {
      key,
      user,
      workspace,
      place: { workspaceId: workspace.name, userId: user.id },
      clientId: firstOf(headers['x-client-id']),
      deviceId: firstOf(headers['x-device-id']),
    }
  }

  /** What nobody needs any more goes while its workspace is being used. */
  function maybeExpireWorkspaceTasks({ workspaceId }: ClientPlace): void {
    const now = Date.now()
    // A workspace not cleaned yet counts as cleaned at 0, so its first request always gets past
    // this line; later ones do so at most every ten minutes.
    if (now - (cleanedAt.get(workspaceId) ?? 0) < TASK_CLEANUP_INTERVAL_MS) return
    // Noted before the work is done, so that a cleanup that throws isn't tried again by the very
    // next request.
    cleanedAt.set(workspaceId, now)
    // Two cutoffs: expired tasks are kept up to 90 days back, while tasks expire and audit entries
    // go at 30.
    stores.tasks.forgetExpiredTasks(workspaceId, now - EXPIRED_RETENTION_MS)
    stores.tasks.expireClientTasks(workspaceId, now - TASK_RETENTION_MS)
    stores.audit.forgetAuditBefore(workspaceId, now - TASK_RETENTION_MS)
  }

  return {
    /** For every route below: who asks, how often, and for which workspace. */
    guard(app: FastifyInstance): void {
      app.decorateRequest('client')
      app.addHook('onRequest', async (request) => {
        if (!rawKeyOf(request)) throw refusal('missing_key')
        request.client = await authenticate(request)
        // Counted by the key's id, so programs that share a key also share its 120 requests.
        if (!(await requests.checkLimit(String(request.client.key.id)))) throw refusal('rate_limited')
        maybeExpireWorkspaceTasks(request.client.place)
      })
      // Waits for preHandler because the body, which may name a workspace too, isn't parsed yet in
      // onRequest.
      app.addHook('preHandler', async (request) => {
        const { key, workspace } = request.client
        const unknown = extractWorkspaceIds(request).filter((name) => !key.knownAs.includes(name))
        if (unknown.length === 0) return
        // A name new to the key is accepted only if it is the workspace's present name or id. One
        // stray name refuses the whole request, and nothing is learned from it.
        if (unknown.some((name) => name !== workspace.name && name !== workspace.id)) {
          throw refusal('workspace_mismatch')
        }
        // People rename their folders, and tell no program of it.
        stores.keys.keepKnownAs(key.id, [...new Set([...key.knownAs, ...unknown])])
      })
      app.addHook('onResponse', async (request, reply) => {
        const { client } = request
        // Without a client the request failed authentication, and there is no workspace or key to
        // log it under. One refused for its rate has its client already and is logged.
        if (!client) return
        stores.audit.recordClientAuditLog({
          requestId: request.id,
          workspaceId: client.workspace.name,
          keyId: client.key.id,
          endpoint: request.routeOptions.url ?? '',
          method: request.method,
          statusCode: reply.statusCode,
          clientId: client.clientId,
          deviceId: client.deviceId,
          ip: request.ip,
          userAgent: request.headers['user-agent'] ?? null,
        })
      })
    },

    // Returns route options, to be passed between the path and the handler.
    requireScope: (required: string) => ({
      preHandler: async ({ client }: FastifyRequest) => {
        if (hasRequiredScope(client.key.scopes, required)) return
        throw refusal('insufficient_scope', { required_scopes: [required] })
      },
    }),

    /** For a task that is about to begin. */
    async enforceTaskLimits({ place, clientId, deviceId, key }: Client): Promise<void> {
      // With five tasks running the sixth is refused. This comes before the hourly limiter, so a
      // task refused here uses up none of that quota.
      if (stores.tasks.countRunningTasks(place.workspaceId) >= MAX_CONCURRENT_TASKS) {
        throw refusal('concurrent_tasks_limit')
      }
      const caller = `${place.workspaceId}:${clientId ?? deviceId ?? key.id}`
      if (!(await tasks.checkLimit(caller))) throw refusal('task_quota_exceeded')
    },
  }
}

/**
 * A bearer token wins over x-api-key. An empty one gives an empty string and doesn't fall back to
 * the other header.
 */
function rawKeyOf({ headers }: FastifyRequest): string {
  const { authorization = '' } = headers
  if (authorization.startsWith('Bearer ')) return authorization.slice('Bearer '.length).trim()
  return firstOf(headers['x-api-key']) ?? ''
}

/**
 * Takes the first value of a repeated header, and null for a missing or empty one.
 */
const firstOf = (header: string | string[] | undefined) => [header].flat()[0] || null

export function hasRequiredScope(scopes: readonly string[], required: string): boolean {
  if (scopes.length === 0) return ALLOW_LEGACY_EMPTY_SCOPES
  // The scope "admin" stands for all others.
  return scopes.includes('admin') || scopes.includes(required)
}

/** Every workspace that a request names: each has to be that of its key. */
export function extractWorkspaceIds({ headers, query, body, params }: FastifyRequest): string[] {
  const fields = recordOf(body)
  const metadata = recordOf(fields.metadata)
  const model = textOf(fields.model)
  // The model counts only with its prefix: "workspace:sales" names "sales", while "sales" alone
  // names nothing. Empty entries are dropped at the end.
  return [
    firstOf(headers['x-workspace-id']),
    recordOf(query).workspace_id,
    fields.workspace_id,
    fields.workspaceId,
    metadata.workspace_id,
    metadata.workspaceId,
    model.startsWith(MODEL_PREFIX) && model.slice(MODEL_PREFIX.length),
    recordOf(params).workspaceId,
  ]
    .map(textOf)
    .filter(Boolean)
}

/**
 * The chat routes build their model ids with this prefix and extractWorkspaceIds cuts it off
 * again, so both must use the same one.
 */
export const MODEL_PREFIX = 'workspace:'
