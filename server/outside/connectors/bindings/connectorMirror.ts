/*
 * Writes one binding per database connector under an id derived from the connector's, so a later
 * run addresses the same record. The returned function first looks at what is already bound, then
 * settles whether to write at all and whether the place goes along.
 */
import { isMailbox, normalizeWorkspacePath, type PublicConnector } from '../store/connectorInstance.ts'
import type { BindingStore } from './bindingStore.ts'
import { permissionsOf } from './capabilityBinding.ts'

/**
 * Keeps the binding that stands for a database in step with it. Whoever bound the connector elsewhere has decided
 * where it serves: a change of anything else opens no further workspace.
 */
export function createConnectorMirror(bindings: BindingStore) {
  return async function syncDatabaseConnectorBinding(
    connector: PublicConnector,
    actor: Record<string, unknown>,
    { isPlaceGiven = false } = {},
  ): Promise<void> {
    if (isMailbox(connector)) return
    const id = `binding:connector:${connector.id}`
    const { scope, userId, connectorType, connectorFamily, databaseEngine, policyVersion } = connector
    const workspacePath = normalizeWorkspacePath(connector.workspacePath || actor.workspacePath)
    // normalizeBinding refuses a workspace binding without a path, so this case ends quietly
    // before anything is written.
    if (scope === 'workspace' && !workspacePath) return
    const bound = await bindings.listBindings({ capabilityType: 'connector', instanceId: connector.id })
    const isKnown = bound.some((binding) => binding.id === id)
    if (!isKnown && bound.length > 0 && !isPlaceGiven) return
    // The place is sent only for a new binding or when it was given. Otherwise status is left out
    // too, so a changed policy doesn't ask for a disabled binding to become active.
    const place = { scope, ...(scope === 'workspace' && { workspacePath }), status: 'active' }
    await bindings.upsertBinding(
      {
        id,
        capabilityType: 'connector',
        instanceId: connector.id,
        ...((!isKnown || isPlaceGiven) && place),
        subjectId: userId ?? actor.userId ?? null,
        permissions: permissionsOf(connector),
        policy: { sourcePolicyVersion: policyVersion || 'local-v1', syncedFromConnector: true },
        source: 'connector',
        metadata: { connectorType, connectorFamily, databaseEngine },
      },
      actor,
    )
  }
}
