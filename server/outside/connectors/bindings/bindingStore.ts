/*
 * Keeps the list of capability bindings in one file and an audit line for each change in another,
 * and works out which bindings hold in a given context. Changes are made inside a callback of the
 * stored list, which is handed the current bindings and returns the next ones; the audit line is
 * appended only after that has succeeded. Reading starts from the same list and narrows it by
 * expiry, filter and context.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { createAuditTrail } from '../auditTrail.ts'
import { newId } from '../store/connectorInstance.ts'
import { createStoredList } from '../storedList.ts'
import {
  type BindingContext,
  type BindingFilter,
  type BoundConnector,
  bindingMatchesContext,
  bindingMatchesFilter,
  type CapabilityBinding,
  isExpired,
  legacyConnectorBinding,
  normalizeBinding,
} from './capabilityBinding.ts'
import type { Reader } from './reader.ts'

/**
 * The one thing needed from outside: a check that throws, and so stops a binding from being saved.
 */
export interface BindingStoreNeeds {
  playbooks: {
    /** Fails for a workspace that is archived or being deleted. */
    assertWorkspaceAvailable(keys: readonly string[]): void
  }
}

/**
 * Whoever acts, written to the audit line as given. Only workspacePath is read from it here.
 */
type Actor = Record<string, unknown>
type ListOptions = BindingFilter & { includeExpired?: boolean }

export type BindingStore = ReturnType<typeof createBindingStore>

/** What is available to whom: connectors, tool servers, skills. */
export function createBindingStore(env: Environment, needs: BindingStoreNeeds) {
  const pathOf = (name: string) => join(env.paths.getSystemDir(), 'capabilities', name)
  const trail = createAuditTrail(env, () => pathOf('audit.jsonl'))
  // A stored entry is normalized with itself as the earlier binding, just as a change is
  // normalized against the binding it replaces.
  const stored = createStoredList(
    env,
    () => pathOf('bindings.json'),
    (entry) => {
      try {
        return normalizeBinding(entry, entry as CapabilityBinding)
      } catch (error) {
        // One that binds nothing must not make all the others unreadable.
        env.log.warn('[CapabilityBindings] A binding was left out:', messageOf(error))
        return null
      }
    },
  )

  // Builds a complete line from whatever the caller knows: a value of the event wins, then the
  // binding's, and for the workspace path the actor's last. Missing values become null, and ok is
  // true unless it is exactly false. Keys not named here are dropped. A failed write is logged by
  // the trail and not thrown, so the line comes back even then and the change stands.
  async function appendAuditEvent(event: Record<string, unknown>) {
    const { binding, actor = {} } = event as { binding?: CapabilityBinding; actor?: Actor }
    const line = {
      id: event.id ?? newId('cap_audit'),
      timestamp: new Date().toISOString(),
      action: event.action ?? 'capability.event',
      actor,
      ok: event.ok !== false,
      bindingId: event.bindingId ?? binding?.id ?? null,
      capabilityType: event.capabilityType ?? binding?.capabilityType ?? null,
      instanceId: event.instanceId ?? binding?.instanceId ?? null,
      workspacePath: event.workspacePath ?? binding?.workspacePath ?? actor.workspacePath ?? null,
      sessionId: event.sessionId ?? binding?.sessionId ?? null,
      decision: event.decision ?? null,
      reason: event.reason ?? null,
      metadata: event.metadata ?? {},
    }
    await trail.append(line)
    return line
  }

  // Expired bindings stay stored and are merely passed over, unless includeExpired is set.
  async function listBindings({
    includeExpired = false,
    ...filter
  }: ListOptions = {}): Promise<CapabilityBinding[]> {
    const bindings = await stored.list()
    return bindings.filter(
      (binding) => (includeExpired || !isExpired(binding)) && bindingMatchesFilter(binding, filter),
    )
  }

  return {
    listBindings,
    appendAuditEvent,
    listAuditEvents: (
      { limit, instanceId, bindingId }: Record<string, unknown>,
      mayRead: Reader['mayRead'],
    ) =>
      trail.list(
        { limit, usual: 200 },
        (line) =>
          (!instanceId || line.instanceId === instanceId) &&
          (!bindingId || line.bindingId === bindingId) &&
          mayRead(line),
      ),

    // Finds expired bindings too, unlike listBindings.
    async getBinding(id: string): Promise<CapabilityBinding | null> {
      return (await stored.list()).find((binding) => binding.id === id) ?? null
    },

    /** Makes a binding, or changes the one of that id. */
    async upsertBinding(input: Record<string, unknown>, actor: Actor = {}): Promise<CapabilityBinding> {
      let binding!: CapabilityBinding
      let isNew = true
      await stored.change(async (bindings) => {
        // Looked up in the list handed to the callback, not in one read earlier. Without a match
        // at is -1, bindings[-1] is undefined, and the input is normalized as a new binding.
        const at = bindings.findIndex(({ id }) => id === input.id)
        isNew = at === -1
        binding = normalizeBinding(input, bindings[at])
        // Throws before a new list is returned. A binding that isn't active may still be saved for
        // a workspace that is archived, so it can be switched off there.
        if (binding.scope === 'workspace' && binding.status === 'active') {
          needs.playbooks.assertWorkspaceAvailable([binding.workspacePath!])
        }
        // A changed binding keeps its place. The new case needs its own branch, because with(-1,
        // …) would overwrite the last entry.
        return isNew ? [...bindings, binding] : bindings.with(at, binding)
      })
      await appendAuditEvent({
        action: `capability.binding.${isNew ? 'created' : 'updated'}`,
        actor,
        binding,
      })
      return binding
    },

    /** Puts new bindings in the place of all that pass the filter. */
    async replaceBindings(filter: BindingFilter, next: readonly object[], actor: Actor = {}) {
      // Normalized before anything is removed: one bad entry fails the whole call and leaves the
      // old bindings in place.
      const added = next.map((binding) => normalizeBinding(binding))
      let removed = 0
      await stored.change(async (bindings) => {
        const kept = bindings.filter((binding) => !bindingMatchesFilter(binding, filter))
        // With 5 bindings of which 2 pass the filter, and 3 new ones, removed is 2 and 6 are
        // stored.
        removed = bindings.length - kept.length
        return [...kept, ...added]
      })
      const instanceIds = added.map(({ instanceId }) => instanceId)
      const metadata = { filter, removed, added: added.length, instanceIds }
      await appendAuditEvent({ action: 'capability.binding.replaced', actor, metadata })
      // All new bindings are stored and counted, but only those that pass the filter themselves
      // are returned.
      return added.filter((binding) => bindingMatchesFilter(binding, filter))
    },

    async deleteBinding(id: string, actor: Actor = {}): Promise<boolean> {
      let binding: CapabilityBinding | undefined
      await stored.change(async (bindings) => {
        binding = bindings.find((each) => each.id === id)
        // For an unknown id this returns undefined instead of a list; then no audit line is
        // written and the result is false.
        return binding && bindings.filter((each) => each !== binding)
      })
      if (binding) await appendAuditEvent({ action: 'capability.binding.deleted', actor, binding })
      return binding !== undefined
    },

    /**
     * What is in force for somebody. A connector that has any binding of its own is available only as far as these
     * say; any other serves where it was connected.
     */
    async listEffectiveBindings(
      context: BindingContext,
      { connectors = [], ...options }: ListOptions & { connectors?: readonly BoundConnector[] } = {},
    ): Promise<CapabilityBinding[]> {
      const explicit = await listBindings(options)
      const isBound = new Set(
        explicit
          .filter(({ capabilityType }) => capabilityType === 'connector')
          .map(({ instanceId }) => instanceId),
      )
      const legacy = connectors.filter(({ id }) => !isBound.has(id)).map(legacyConnectorBinding)
      return [...explicit, ...legacy].filter((binding) => bindingMatchesContext(binding, context))
    },
  }
}
