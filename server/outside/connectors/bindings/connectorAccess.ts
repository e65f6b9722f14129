/*
 * Decides whether an actor may read from or write to a connector, and says why not.
 * decideConnectorAccess loads the connector, then tests its state, the tool, the connector's own
 * policy and the binding in force, and stops at the first refusal. assertConnectorAccess turns
 * that decision into the connector or an AppError. Policy and binding both have to agree, so
 * neither can widen the other.
 */
import {
  DATABASE_READ_TOOLS,
  DATABASE_WRITE_TOOLS,
} from '../../../agent/tools/capabilities/databaseConnectors.ts'
import { AppError } from '../../../base/errors.ts'
import {
  type ConnectorActor,
  type ConnectorInstance,
  isMailbox,
  SET_ASIDE,
} from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import type { BindingStore } from './bindingStore.ts'
import { bindingAllows, type CapabilityBinding, decisiveBinding } from './capabilityBinding.ts'

export interface AccessRequest {
  connectorInstanceId: string
  operation?: string
  toolName?: string
  actor?: ConnectorActor
}

export interface AccessDecision {
  allowed: boolean
  reason: keyof typeof REASONS
  /** The one on which the decision rests. */
  binding?: CapabilityBinding
  /** Those of the connector that are in force. */
  bindings?: CapabilityBinding[]
  connector?: ConnectorInstance
}

/**
 * The keys are the type of every reason, so a new refusal doesn't compile until it has a text
 * here.
 */
const REASONS = {
  allowed: '',
  connector_not_found: 'Connector instance not found',
  org_migration_pending: '组织边界迁移未完成，这个连接暂不可用。',
  quarantined: SET_ASIDE,
  tool_not_supported: 'This tool does not work on this connector',
  connector_policy_denied: 'This operation is disabled by connector policy',
  no_binding: 'Connector is not available in this workspace',
  binding_denied: 'This workspace may only read from this connector',
}

/**
 * Whatever isn't in this list, an absent operation included, is judged as a read; a new word for
 * writing has to be added here.
 */
const WRITES = ['write', 'mutation', 'delete', 'insert', 'update']

export type ConnectorAccess = ReturnType<typeof createConnectorAccess>

/** Decides whether somebody may do something with a connector. */
export function createConnectorAccess(store: ConnectorStore, bindingStore: BindingStore) {
  async function decideConnectorAccess(request: AccessRequest): Promise<AccessDecision> {
    const { connectorInstanceId, toolName = '', actor = {} } = request
    const operation = WRITES.includes(request.operation?.toLowerCase() ?? '') ? 'write' : 'read'
    const connector = await store.getInstance(connectorInstanceId)
    if (!connector) return { allowed: false, reason: 'connector_not_found' }
    const refused = (reason: keyof typeof REASONS, more = {}) => ({
      allowed: false,
      reason,
      connector,
      ...more,
    })
    if (connector.quarantined) return refused('quarantined')
    if (!store.isUsable(connector)) return refused('org_migration_pending')
    const tools = operation === 'write' ? DATABASE_WRITE_TOOLS : DATABASE_READ_TOOLS
    // A tool must belong to the list of the operation asked for. Without a tool name only the
    // mailbox test applies.
    if (isMailbox(connector) || (toolName && !tools.includes(toolName))) return refused('tool_not_supported')

    const inForce = await bindingStore.listEffectiveBindings(actor, { connectors: [connector] })
    const bindings = inForce.filter(
      ({ capabilityType, instanceId }) => capabilityType === 'connector' && instanceId === connector.id,
    )
    const binding = decisiveBinding(bindings, connector.id)
    const { policy } = connector
    const mayWrite =
      policy.mode !== 'readonly' && (policy.allowInsert || policy.allowUpdate || policy.allowDelete)
    // The policy is tested before a missing binding, so a connector that fails both reports
    // connector_policy_denied.
    if (operation === 'read' ? !policy.allowSelect : !mayWrite) {
      return refused('connector_policy_denied', { bindings, ...(binding && { binding }) })
    }
    if (!binding) return refused('no_binding', { bindings })
    const { tools: listed } = binding.permissions
    // An empty list restricts nothing. With ['query_database'] only that tool passes, and a
    // request without a tool name skips the list.
    const isListed = !toolName || listed.length === 0 || listed.includes(toolName)
    if (!isListed || !bindingAllows(binding, operation))
      return refused('binding_denied', { binding, bindings })
    return { allowed: true, reason: 'allowed', binding, bindings, connector }
  }

  return {
    decideConnectorAccess,

    /** The connector, for whoever may use it like this; fails for everybody else. */
    async assertConnectorAccess(request: AccessRequest): Promise<ConnectorInstance> {
      const { allowed, reason, connector } = await decideConnectorAccess(request)
      if (allowed && connector) return connector
      // Only an unknown connector gives 404; the other refusals give 403 and differ by the reason
      // in the details.
      const statusCode = reason === 'connector_not_found' ? 404 : 403
      throw new AppError('CONNECTOR_ACCESS_DENIED', REASONS[reason], { statusCode, details: { reason } })
    },
  }
}
