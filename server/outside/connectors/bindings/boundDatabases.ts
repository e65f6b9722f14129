/*
 * Joins the public connectors with the bindings in force for a context and yields the databases
 * that can be used there, each with its policy and the binding that decides. The connectors are
 * read first and passed along, because those without a binding of their own get one derived from
 * them.
 */
import type { DatabasePolicy } from '../databases/databasePolicy.ts'
import { isMailbox, type PublicConnector } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import type { BindingStore } from './bindingStore.ts'
import {
  type BindingContext,
  bindingAllows,
  type CapabilityBinding,
  decisiveBinding,
} from './capabilityBinding.ts'

/** A database that serves somebody. */
export interface BoundDatabase {
  connector: Exclude<PublicConnector, { connectorType: 'email' }>
  policy: DatabasePolicy
  binding: CapabilityBinding
  /**
   * True only if the policy is readwrite and the binding allows writing; otherwise the database is
   * still listed, for reading.
   */
  isWritable: boolean
}

export function createBoundDatabases(store: ConnectorStore, bindings: BindingStore) {
  return {
    /** The databases that are connected for somebody, and how many connectors of any kind are. */
    async listBoundDatabases(
      context: BindingContext,
    ): Promise<{ databases: BoundDatabase[]; bindings: number }> {
      const connectors = await store.listPublicInstances()
      const inForce = await bindings.listEffectiveBindings(context, { connectors })
      const databases = connectors.flatMap((connector) => {
        const binding = decisiveBinding(inForce, connector.id)
        // Ruling out mailboxes also narrows the type, so that policy can be read below.
        if (!binding || isMailbox(connector)) return []
        const { policy } = connector
        // Neither may give what the other refuses.
        const isWritable = policy.mode === 'readwrite' && bindingAllows(binding, 'write')
        return [{ connector, policy, binding, isWritable }]
      })
      // Mailboxes count here: one mailbox and one database with a binding each give 2, beside a
      // single database.
      const count = inForce.filter(({ capabilityType }) => capabilityType === 'connector').length
      return { databases, bindings: count }
    },
  }
}
