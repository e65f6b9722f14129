/*
 * Builds one store of connectors and one of bindings, hands them to the parts that query
 * databases, check mailboxes and activate the organisation's connectors, and merges the functions
 * of those parts into a single object. The bindings say where a connector serves; steps that must
 * touch both stores, such as deletion, are written out here. Creating the object also enters
 * clean-up work in env.departures, for an owner, a conversation or a workspace that goes. Both
 * functions for a workspace's bindings end with a logged warning instead of an error when a state
 * file is damaged.
 */
import type { FastifyPluginAsync } from 'fastify'
import { queryReference } from '../../../contracts/queryReference.ts'
import { functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import type { Artifacts } from '../../records/artifacts/index.ts'
import { type BindingStore, type BindingStoreNeeds, createBindingStore } from './bindings/bindingStore.ts'
import { type BoundDatabase, createBoundDatabases } from './bindings/boundDatabases.ts'
import type { CapabilityBinding } from './bindings/capabilityBinding.ts'
import type { CapabilityRegistryNeeds } from './bindings/capabilityRegistry.ts'
import { createConnectorAccess } from './bindings/connectorAccess.ts'
import { createConnectorMirror } from './bindings/connectorMirror.ts'
import {
  createDatabaseQueryWorkbookArtifact,
  createDatabaseTableResultArtifact,
  createMutationReportArtifact,
  DATABASE_ARTIFACT_TYPES,
  omitArtifactDataKeys,
} from './databases/databaseArtifacts.ts'
import type { DatabaseRuntime } from './databases/databaseRuntime.ts'
import { createGetDatabaseEngine } from './databases/engines/engineByName.ts'
import { createMutationRights } from './databases/mutationRights.ts'
import { type CloudAccessNeeds, createCloudAccess } from './enterprise/cloudAccess.ts'
import {
  type ConnectorActivation,
  type ConnectorActivationNeeds,
  createConnectorActivation,
} from './enterprise/connectorActivation.ts'
import {
  buildConnectorKavroMetadata,
  normalizeConnectorActivation,
  normalizeConnectorPolicy,
  pruneAllowedToolsForSkippedConnectors,
  renderActivatedConnectorPrompt,
  renderUnactivatedConnectorPrompt,
  resolveDefaultActivationScope,
} from './enterprise/connectorPlan.ts'
import { createMailboxAuthorisation } from './mailboxes/mailboxAuthorisation.ts'
import { createMailboxChecks, type MailboxChecksNeeds } from './mailboxes/mailboxChecks.ts'
import { type ArtifactDataNeeds, createArtifactDataRoute } from './routes/artifactDataRoute.ts'
import { type CapabilityRoutesNeeds, createCapabilityRoutes } from './routes/capabilityRoutes.ts'
import { type ConnectorRoutesNeeds, createConnectorRoutes } from './routes/connectorRoutes.ts'
import {
  type ConnectorActor,
  isCloudManaged,
  isConnectorAvailableInWorkspace,
  isMailbox,
  normalizeWorkspacePath,
} from './store/connectorInstance.ts'
import {
  type ConnectorStore,
  type ConnectorStoreNeeds,
  createConnectorStore,
} from './store/connectorStore.ts'

export type { CapabilityBinding } from './bindings/capabilityBinding.ts'
export type { InboundMailbox } from './mailboxes/mailboxChecks.ts'
export type { ConnectorActor, Mailbox } from './store/connectorInstance.ts'

export type { BoundDatabase }

/**
 * The needs of the parts taken together, so that one object can be passed on whole to each of
 * them. Only `artifacts` is asked for on behalf of this module, which looks up references when
 * conversations are deleted.
 */
export type ConnectorsNeeds = ArtifactDataNeeds &
  BindingStoreNeeds &
  CapabilityRegistryNeeds &
  CapabilityRoutesNeeds &
  CloudAccessNeeds &
  ConnectorActivationNeeds &
  ConnectorRoutesNeeds &
  ConnectorStoreNeeds &
  MailboxChecksNeeds & { artifacts: Pick<Artifacts, 'findDataReferences'> }

/**
 * These need neither a store nor the environment, so they are passed through as they are.
 * Connectors takes their types from this object: a function added here is declared there too.
 */
const pureFunctions = {
  DATABASE_ARTIFACT_TYPES,
  createDatabaseTableResultArtifact,
  createDatabaseQueryWorkbookArtifact,
  createMutationReportArtifact,
  omitArtifactDataKeys,
  buildConnectorKavroMetadata,
  normalizeConnectorActivation,
  normalizeConnectorPolicy,
  pruneAllowedToolsForSkippedConnectors,
  renderActivatedConnectorPrompt,
  renderUnactivatedConnectorPrompt,
  resolveDefaultActivationScope,
}

type PureFunctions = typeof pureFunctions

/**
 * The company's databases and mailboxes that people have connected, and the tool servers that their organisation
 * publishes. Agents read databases through a guard, and change them only with a yes to exactly that change.
 */
export interface Connectors
  extends ConnectorStore,
    ReturnType<typeof createBoundDatabases>,
    DatabaseRuntime,
    ReturnType<typeof createMutationRights>,
    ConnectorActivation,
    ReturnType<typeof createCloudAccess>,
    ReturnType<typeof createMailboxChecks>,
    ReturnType<typeof createMailboxAuthorisation>,
    PureFunctions {
  /** For whoever delivers connectors: what says where they serve. */
  capabilityBindings: Pick<BindingStore, 'deleteBinding' | 'listBindings' | 'upsertBinding'>
  /** What is in force for this workspace alone. */
  listWorkspaceBindings(workspacePath: string): Promise<{ id: string; instanceId: string }[]>
  /** For a workspace that leaves the organisation: what was activated there, and what was bound to it, counts no more. */
  revokeWorkspaceBindings(workspacePath: string): Promise<void>
  routes: FastifyPluginAsync
}

/**
 * Each call makes stores of its own and adds another set of handlers to env.departures.
 */
export function createConnectors(env: Environment, needs: ConnectorsNeeds): Connectors {
  const getDatabaseEngine = createGetDatabaseEngine(env)
  const store = createConnectorStore(env, needs, getDatabaseEngine)
  const bindings = createBindingStore(env, needs)
  const access = createConnectorAccess(store, bindings)
  // The import inside the callback is what loads the runtime's module; the import at the top is of
  // a type only and leaves nothing behind at run time.
  const runtime = functionsAtFirstUse<DatabaseRuntime>(async () => {
    const { createDatabaseRuntime } = await import('./databases/databaseRuntime.ts')
    return createDatabaseRuntime(store, access, getDatabaseEngine)
  })
  // Shared by the connector routes and the returned object. The runtime's functions are picked by
  // name, so one that is added to DatabaseRuntime has to be listed here as well, or the result no
  // longer fits Connectors.
  const parts = {
    queryDatabase: runtime.queryDatabase,
    executeDatabaseMutation: runtime.executeDatabaseMutation,
    inspectDatabaseSchema: runtime.inspectDatabaseSchema,
    listDatabaseConnections: runtime.listDatabaseConnections,
    listDatabaseSchemas: runtime.listDatabaseSchemas,
    previewDatabaseTable: runtime.previewDatabaseTable,
    requireMutation: runtime.requireMutation,
    requireQueryResult: runtime.requireQueryResult,
    testDatabaseConfig: runtime.testDatabaseConfig,
    testDatabaseConnection: runtime.testDatabaseConnection,
    ...createMutationRights(store, getDatabaseEngine),
    ...createConnectorActivation(env, needs, bindings),
    ...createCloudAccess(env, needs),
    ...createMailboxChecks(env, needs, store),
    ...createMailboxAuthorisation(store),
  }
  /** With everything that says where it serves. */
  async function removeConnector(instanceId: string, actor: ConnectorActor): Promise<void> {
    // What an organisation has withdrawn is left to people, restored or not: nobody else would ever remove it.
    const allowCloudManaged = (await store.getInstance(instanceId))?.credentialsStripped === true
    // The connector goes before its bindings: if the store refuses, this throws and they stay as
    // they were. The other way round, a refused deletion would leave a connector without bindings.
    // An unknown id arrives here with allowCloudManaged false.
    await store.deleteInstance(instanceId, actor, { allowCloudManaged })
    // It is gone, whatever these say: told as a failure, it could not be deleted once more.
    await bindings
      .replaceBindings({ capabilityType: 'connector', instanceId }, [], actor)
      .catch((error) => env.log.warn('[Connectors] Where a deleted connector served stays noted:', error))
  }
  /** Nobody can use what can't be read: workspaces and conversations go all the same. */
  async function evenIfDamaged<T>(act: () => Promise<T>): Promise<T | undefined> {
    try {
      return await act()
    } catch (error) {
      // Only this one code is swallowed; other errors reach the caller. What `act` did before it
      // failed stays done, and the rest of it is skipped.
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      env.log.warn('[Connectors] What belongs to something that is gone could not be changed:', error)
      return undefined
    }
  }

  // Fails on a damaged file, unlike the method of the same name in the returned object, which
  // wraps it.
  async function listWorkspaceBindings(folder: string) {
    const workspacePath = normalizeWorkspacePath(folder)
    const found = await bindings.listBindings({ scope: 'workspace', status: 'active' })
    // Compared as whole strings, hence the normalised path above. A binding for a folder inside
    // this one is not found.
    return found.filter((binding) => binding.workspacePath === workspacePath)
  }

  // Of two bindings, one with the source "connector-activation" and one from elsewhere, the first
  // is deleted and the second stays with the status "disabled". They are handled one after the
  // other, so a failure leaves the earlier ones revoked. The callers list active bindings only, so
  // another attempt picks up just the remainder.
  async function revoke(revoked: readonly CapabilityBinding[], actor: ConnectorActor): Promise<void> {
    for (const { id, source } of revoked) {
      if (source === 'connector-activation') await bindings.deleteBinding(id, actor)
      // Switched off, not removed: a connector without any binding would serve everywhere.
      else await bindings.upsertBinding({ id, status: 'disabled' }, actor)
    }
  }

  // The workspace's connectors and query results stay; forgetWorkspace is for a folder that is
  // itself deleted.
  async function revokeWorkspaceBindings(workspacePath: string): Promise<void> {
    const found = await listWorkspaceBindings(workspacePath)
    await revoke(found, { source: 'workspace-lifecycle', workspacePath })
  }

  async function forgetConversations(projectName: string, sessionIds: readonly string[]): Promise<void> {
    // Their branches show the same tables.
    let shown: Map<string, string> | undefined
    // The callback answers with what is found under the query's reference, or undefined if there
    // is nothing. The references are collected at its first call and kept for the next ones, so
    // the artifacts aren't searched when the store has nothing to ask about.
    await store.forgetQueryResults('sessionId', sessionIds, (queryId) => {
      shown ??= needs.artifacts.findDataReferences(projectName, { besides: sessionIds })
      return shown.get(queryReference(queryId))
    })
    // The type admits null because a binding may have no session. The set itself holds just the
    // given ids, so such a binding never matches.
    const gone = new Set<string | null>(sessionIds)
    const found = await bindings.listBindings({ scope: 'session', status: 'active' })
    await revoke(
      found.filter(({ sessionId }) => gone.has(sessionId)),
      { source: 'conversation-deletion' },
    )
  }

  // Expects a normalised path, since the bindings below are compared with it as strings.
  // Connectors are removed first, which clears their bindings too; the last loop then deals with
  // those of connectors that remain.
  async function forgetWorkspace(workspacePath: string): Promise<void> {
    const actor = { source: 'workspace-deletion', workspacePath }
    for (const connector of await store.listInstances()) {
      const isOwn =
        connector.scope === 'workspace' && isConnectorAvailableInWorkspace(connector, workspacePath)
      // A connector of a wider scope stays even if it was available here, and so does one that the
      // organisation manages.
      if (isOwn && !isCloudManaged(connector)) await removeConnector(connector.id, actor)
    }
    await store.forgetQueryResults('workspacePath', [workspacePath])
    // Switched off, not removed: a connector without any binding would serve everywhere.
    for (const binding of await bindings.listBindings({ capabilityType: 'connector', scope: 'workspace' })) {
      // No status was asked for, so bindings that are already disabled come by as well. Unlike in
      // `revoke`, the source makes no difference.
      if (binding.workspacePath !== workspacePath) continue
      await bindings.upsertBinding({ id: binding.id, status: 'disabled' }, actor)
    }
  }

  /** It is of whoever leaves, and the next person can have only one of their own. */
  async function forgetOwnMailbox(): Promise<void> {
    for (const connector of await store.listInstances()) {
      const isOwn = isMailbox(connector) && connector.config.kind === 'personal'
      // Mailboxes of another kind than "personal" outlast the owner, as do those that the
      // organisation manages.
      if (isOwn && !isCloudManaged(connector)) await removeConnector(connector.id, { source: 'owner-left' })
    }
  }

  // Not wrapped in evenIfDamaged, unlike the other handlers: a failure to forget passwords is
  // passed on, whatever its code.
  env.departures.owner.add(store.forgetConnectorPasswords)
  env.departures.owner.add(() => evenIfDamaged(forgetOwnMailbox))
  env.departures.conversation.add(({ projectName, sessionIds }) =>
    evenIfDamaged(() => forgetConversations(projectName, sessionIds)),
  )
  // The folder is normalised here, once, for the comparisons in forgetWorkspace.
  env.departures.workspace.add(({ folder }) =>
    evenIfDamaged(() => forgetWorkspace(normalizeWorkspacePath(folder))),
  )

  // The routes get removeConnector besides the store, because the store's own deleteInstance
  // leaves the bindings alone.
  const connectorRoutes = createConnectorRoutes(env, needs, {
    ...parts,
    store,
    syncDatabaseConnectorBinding: createConnectorMirror(bindings),
    removeConnector,
  })
  const registry = functionsAtFirstUse(async () => {
    const { createCapabilityRegistry } = await import('./bindings/capabilityRegistry.ts')
    return createCapabilityRegistry(env, needs, store, bindings)
  })
  const capabilityRoutes = createCapabilityRoutes(env, needs, { ...access, registry, bindings })

  // Where two of these share a name, the later one wins. The type shows three functions of the
  // binding store, though the whole store is handed out.
  return {
    ...pureFunctions,
    ...store,
    ...parts,
    ...createBoundDatabases(store, bindings),
    capabilityBindings: bindings,

    async listWorkspaceBindings(workspacePath) {
      // A damaged file gives an empty list, the same as a workspace without bindings.
      const found = await evenIfDamaged(() => listWorkspaceBindings(workspacePath))
      return (found ?? []).map(({ id, instanceId }) => ({ id, instanceId }))
    },
    async revokeWorkspaceBindings(workspacePath) {
      await evenIfDamaged(() => revokeWorkspaceBindings(workspacePath))
    },

    // The first two plugins were made along with the object; the route for artifact data is made
    // only now.
    async routes(app) {
      await app.register(connectorRoutes)
      await app.register(capabilityRoutes)
      await app.register(createArtifactDataRoute(env, needs, store))
    },
  }
}
