/*
 * Answers questions about capabilities and bindings over HTTP, and lets bindings be created,
 * changed and deleted. Reads go through a small wrapper that puts their result under a data field;
 * several first resolve the asked workspace for the user and build a snapshot or a registry answer
 * from it. Writes pass the entry lock, then a check of both the sent and the stored binding, and
 * only then reach the binding store. Handlers of both kinds run inside one wrapper that turns
 * whatever they throw into a JSON answer.
 */
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import type { Tools } from '../../../agent/tools/index.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Locks } from '../../cloud/index.ts'
import type { BindingStore } from '../bindings/bindingStore.ts'
import type { createCapabilityRegistry } from '../bindings/capabilityRegistry.ts'
import type { ConnectorAccess } from '../bindings/connectorAccess.ts'
import { type ReaderNeeds, readerFor } from '../bindings/reader.ts'
import { refusal } from '../refusal.ts'

export interface CapabilityRoutesNeeds extends ReaderNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'resolveAuthorizedProjectPath'>
  cloud: Pick<Locks, 'assertBindingMutable' | 'requireMutableEntry'>
  tools: Pick<Tools, 'buildWorkspaceCapabilitySnapshot' | 'renderWorkspaceCapabilityPrompt'>
}

interface Parts extends ConnectorAccess {
  bindings: BindingStore
  registry: ReturnType<typeof createCapabilityRegistry>
}

type Query = Partial<Record<string, string>>
type Answer = (request: FastifyRequest, query: Query, reply: FastifyReply) => Promise<object>

const PATH = '/api/capabilities'
const NOTE =
  'Explicit CapabilityBinding records. Legacy connector scope is still projected as fallback when no explicit binding exists.'

/** What there is to work with in a workspace, and who may use it. */
export function createCapabilityRoutes(
  { log }: Environment,
  needs: CapabilityRoutesNeeds,
  { bindings, ...parts }: Parts,
): FastifyPluginAsync {
  /** For whom and where. What lies in a folder is told to those whose workspace it is. */
  async function placeOf(request: FastifyRequest, { workspacePath: projectPath }: Query) {
    const userId = userIdOf(request)
    // Without a path the catalogue isn't asked, and the empty path stands for no particular
    // workspace.
    if (!projectPath) return { userId, workspacePath: '' }
    const { catalogue } = needs
    // What goes on is the path the catalogue resolved for this user, not the one in the query. A
    // refusal there rejects and ends the request in the catch of the answering wrapper.
    return { userId, workspacePath: await catalogue.resolveAuthorizedProjectPath({ projectPath, userId }) }
  }

  async function snapshotOf(request: FastifyRequest, query: Query) {
    // Defaults apply to absent values only: an empty workspaceName stays empty and doesn't fall
    // back to projectName.
    const { workspaceName = query.projectName ?? '', sessionId = null } = query
    const place = await placeOf(request, query)
    return needs.tools.buildWorkspaceCapabilitySnapshot({ ...place, workspaceName, sessionId })
  }

  return async (app) => {
    /** A failure is told with its own words, and logged with those of the route. */
    function answering(words: string, status: number, answer: Answer) {
      return async (request: FastifyRequest, reply: FastifyReply) => {
        try {
          // The await keeps a rejected answer inside the try. Returning the bare promise would let
          // the failure slip past the catch below.
          return await answer(request, request.query as Query, reply)
        } catch (error) {
          log.error(`[Capabilities] Failed to ${words}:`, error)
          const { statusCode = status } = error as { statusCode?: number }
          // Routes with a default of 500 answer 500 whatever the error carries. Those with 400 use
          // the error's own status, except that 500 is turned into 400. So a refusal with 404
          // stays 404 from a write, but becomes 500 from a read.
          const code = status === 500 ? 500 : statusCode === 500 ? status : statusCode
          return reply.code(code).send({ success: false, error: messageOf(error) || `Failed to ${words}` })
        }
      }
    }
    // Read handlers return bare data and get no reply object, so they can't set a status
    // themselves; they either succeed or throw.
    const read = (
      path: string,
      words: string,
      answer: (request: FastifyRequest, query: Query) => Promise<unknown>,
    ) =>
      app.get(
        PATH + path,
        answering(words, 500, async (request, query) => ({
          success: true,
          data: await answer(request, query),
        })),
      )

    read('/workspace-context', 'build workspace capability context', async (request, query) => {
      // The prompt is rendered from this same snapshot, so the two parts of the answer can't
      // disagree.
      const snapshot = await snapshotOf(request, query)
      return {
        snapshot,
        ...(isYes(query.includePrompt) && { prompt: needs.tools.renderWorkspaceCapabilityPrompt(snapshot) }),
      }
    })
    read('/definitions', 'list capability definitions', async (request, query) =>
      parts.registry.listCapabilityDefinitions(await placeOf(request, query)),
    )
    read('/effective', 'resolve effective capabilities', async (request, query) =>
      parts.registry.getEffectiveCapabilities(await placeOf(request, query)),
    )
    read('/bindings', 'list capability bindings', async ({ user }, query) => {
      const { includeExpired, workspacePath = null } = query
      // What is listed depends on who reads, through maySee. The workspace path is only repeated
      // in the answer and looks nothing up, which is why it isn't resolved here.
      const { maySee } = await readerFor(needs, user)
      const stored = await bindings.listBindings({ includeExpired: isYes(includeExpired) })
      return {
        workspacePath,
        bindings: stored.filter(maySee),
        phase: 1,
        readOnlyProjection: false,
        note: NOTE,
      }
    })
    read('/effective-bindings', 'list effective bindings', async (request, query) => {
      const { workspace, capabilities, runtimeExposure } = await snapshotOf(request, query)
      // Connectors already carry their binding, whereas a skill gets an entry made up on the spot:
      // one named "notes" appears with the id "skill:notes".
      const { databaseConnectors, skills } = capabilities
      return {
        workspacePath: workspace.path ?? null,
        bindings: [
          ...databaseConnectors.map(({ binding }) => binding),
          ...skills.map(({ name, source, scope }) => ({ id: `skill:${name}`, source, scope })),
        ],
        runtimeExposure,
      }
    })
    read('/audit', 'list audit events', async ({ user }, query) =>
      bindings.listAuditEvents(query, (await readerFor(needs, user)).mayRead),
    )
    read('/explain/connector/:connectorInstanceId', 'explain connector', async (request, query) => {
      const { connectorInstanceId } = request.params as { connectorInstanceId: string }
      const { operation = 'read', toolName = '', workspacePath = '', sessionId = '' } = query
      const actor = { ...actorOf(request), workspacePath, sessionId }
      const decision = await parts.decideConnectorAccess({ connectorInstanceId, operation, toolName, actor })
      // JSON drops undefined fields, so the defaults keep binding present as null and bindings as
      // an empty list.
      const { allowed, reason, binding = null, bindings: considered = [], connector } = decision
      return {
        allowed,
        reason,
        binding,
        bindings: considered,
        // Nothing of how the database is reached.
        connector: connector
          ? {
              id: connector.id,
              name: connector.name,
              scope: connector.scope,
              workspacePath: connector.workspacePath ?? null,
              policyMode: connector.policy.mode,
            }
          : null,
      }
    })

    // Runs as a Fastify preHandler, before the handler and so outside the answering wrapper: a
    // failure in it doesn't get that wrapper's log line or answer.
    const entryLock = { preHandler: needs.cloud.requireMutableEntry }

    /** Fails for what the organisation has delivered, for what pretends to be, and for what is somebody else's. */
    async function assertMutable(
      { user }: FastifyRequest,
      id: unknown,
      input: Record<string, unknown> = {},
    ): Promise<void> {
      // The sent values are checked before any lookup, so a new binding can't claim a locked id or
      // source either. The origin counts only when source is null or absent.
      needs.cloud.assertBindingMutable({ id: input.id, source: input.source ?? input.origin })
      const stored = id ? await bindings.getBinding(String(id)) : null
      if (!stored) return
      // The stored record is checked as well, because the input may leave out its source or name
      // another one.
      needs.cloud.assertBindingMutable(stored)
      // Somebody else's binding is refused as not found instead of forbidden, so this answer
      // doesn't confirm that it exists.
      if (!(await readerFor(needs, user)).maySee(stored)) throw refusal('Capability binding not found', 404)
    }

    app.post(
      `${PATH}/bindings`,
      entryLock,
      answering('create binding', 400, async (request, _, reply) => {
        const input = recordOf(request.body)
        // A create may name an id, and the upsert could then touch an existing record; hence the
        // same check as for a change.
        await assertMutable(request, input.id, input)
        const data = await bindings.upsertBinding(input, actorOf(request))
        reply.code(201)
        return { success: true, data }
      }),
    )
    app.patch(
      `${PATH}/bindings/:bindingId`,
      entryLock,
      answering('update binding', 400, async (request) => {
        const id = bindingIdOf(request)
        // The id from the path comes last and replaces one in the body. Otherwise the check would
        // look at one binding and the upsert at another.
        const input = { ...recordOf(request.body), id }
        await assertMutable(request, id, input)
        return { success: true, data: await bindings.upsertBinding(input, actorOf(request)) }
      }),
    )
    app.delete(
      `${PATH}/bindings/:bindingId`,
      entryLock,
      answering('delete binding', 400, async (request, _, reply) => {
        const id = bindingIdOf(request)
        // No input is passed, so the decision rests on the stored record alone. An unknown id gets
        // through, and the 404 below answers it if nothing was deleted.
        await assertMutable(request, id)
        const deleted = await bindings.deleteBinding(id, actorOf(request))
        if (!deleted) reply.code(404)
        return { success: deleted, deleted }
      }),
    )
  }
}

/**
 * Exactly "true" and "1" count; "TRUE", "yes" and an absent value all mean no.
 */
const isYes = (value: string | undefined) => value === 'true' || value === '1'
const userIdOf = ({ user }: FastifyRequest) => String(user.id)
const actorOf = (request: FastifyRequest) => ({ userId: userIdOf(request), username: request.user.username })
const bindingIdOf = ({ params }: FastifyRequest) => (params as { bindingId: string }).bindingId
