/*
 * Keeps two sorts of record in the binding store, what the organisation publishes and what
 * somebody activated, and joins them into the plan of what a run mounts. Synchronising replaces
 * the first sort as a whole; activating and deactivating write the second, and only for keys found
 * in the first. planFor reads both and leaves the policies of the available connectors in a map
 * shared with the confirmation check. That check answers without reading the store, so it knows
 * nothing until a plan has been made.
 */
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Ownership } from '../../../host/identity/index.ts'
import type { BindingStore, BindingStoreNeeds } from '../bindings/bindingStore.ts'
import type { BindingContext, CapabilityBinding } from '../bindings/capabilityBinding.ts'
import { refusal } from '../refusal.ts'
import { normalizeWorkspacePath } from '../store/connectorInstance.ts'
import {
  buildConnectorKavroMetadata,
  type ConnectorActivationPlan,
  type ConnectorPolicy,
  isConnectorActivationEnabled,
  resolveConnectorMountPlan,
  resolveDefaultActivationScope,
} from './connectorPlan.ts'

export type ConnectorActivationNeeds = BindingStoreNeeds & {
  identity: Pick<Ownership, 'resolveBoundIdentity' | 'stampProvenance'>
}

export interface ActivationRequest {
  key: string
  scope?: string | null | undefined
  workspacePath?: string | null | undefined
  sessionId?: string | null | undefined
  userId?: string
  /** Who wanted it: a person, the agent, or a skill that relies on it. */
  activatedBy?: string
  actor?: object
}

type Scope = 'workspace' | 'session'

const AVAILABLE = { capabilityType: 'mcp', status: 'available', source: 'kavro-cloud' }
/** Also what earlier versions wrote, and never what somebody has activated. */
const DELIVERED = {
  capabilityType: 'mcp',
  source: 'kavro-cloud',
  status: ['available', 'active'],
  scope: ['org', 'global'],
}
/**
 * Serves as the filter for reading and is also spread into each record that activateConnector
 * writes. The two must agree, or activations would be stored and never found again.
 */
const ACTIVATED = { capabilityType: 'mcp', status: 'active', source: 'connector-activation' }

export type ConnectorActivation = ReturnType<typeof createConnectorActivation>

/**
 * Which of the tool servers that the organisation publishes a run gets. Some are in every run; the others take no
 * place in it until somebody activates them, for a workspace or one conversation. That counts from the next turn on.
 */
export function createConnectorActivation(
  { variables, log, metrics }: Pick<Environment, 'log' | 'metrics' | 'variables'>,
  needs: ConnectorActivationNeeds,
  bindings: BindingStore,
) {
  /** Calls are judged without waiting, by what was last known of a connector. */
  let policies = new Map<string, ConnectorPolicy>()

  const listConnectorAvailability = () => bindings.listBindings(AVAILABLE)

  async function listActiveConnectorBindings(context: BindingContext) {
    const filter = { ...ACTIVATED, scope: ['workspace', 'session'] }
    return (await bindings.listEffectiveBindings(context, filter)).filter(isOfThisOrganisation)
  }

  /** What was activated for one organisation says nothing about a connector of the same key of the next one. */
  function isOfThisOrganisation({ metadata }: CapabilityBinding): boolean {
    // A record without an organisation counts under whichever is bound. One stamped 'org-1' counts
    // only while org-1 is bound, and not when there is no bound identity at all.
    const { orgId = null } = metadata
    return orgId === null || orgId === needs.identity.resolveBoundIdentity()?.orgId
  }

  async function planFor(context: BindingContext) {
    const [availability, active] = await Promise.all([
      listConnectorAvailability(),
      listActiveConnectorBindings(context),
    ])
    const plan = resolveConnectorMountPlan({
      availability,
      activeInstanceIds: active.map(({ instanceId }) => instanceId),
      enabled: isConnectorActivationEnabled(variables),
    })
    // Replaced as a whole, so a connector that is no longer available loses its policy too. When
    // reading fails above, this line is not reached and the earlier policies remain.
    policies = new Map(plan.available.map(({ key, policy }) => [key, policy]))
    return { plan, active }
  }

  /** What was activated of a connector here: for the workspace, for the conversation, or both. */
  async function listActivations(key: string, { workspacePath, sessionId }: Omit<ActivationRequest, 'key'>) {
    const path = normalizeWorkspacePath(workspacePath)
    const session = textOf(sessionId)
    const found = await bindings.listBindings({ ...ACTIVATED, instanceId: key })
    // The tests against '' keep a missing path or session from matching records that hold an empty
    // one. A record of the other scope is judged by its own field only, so one call can return
    // both.
    return found.filter(
      (binding) =>
        (binding.scope === 'workspace' && path !== '' && binding.workspacePath === path) ||
        (binding.scope === 'session' && session !== '' && binding.sessionId === session),
    )
  }

  async function requireAvailable(given: string, tool: string) {
    const key = textOf(given)
    if (!key) throw refusal(`${tool} 需要 key`)
    // Looks only at what is published now, so a withdrawn connector can be neither activated nor
    // deactivated by its key.
    const found = (await listConnectorAvailability()).find(({ instanceId }) => instanceId === key)
    if (!found) throw refusal(`连接器不在当前可用集中：${key}`)
    return { key, metadata: buildConnectorKavroMetadata(found.metadata, key) }
  }

  function resolveActivationScope({
    scope,
    workspacePath,
    sessionId,
  }: Omit<ActivationRequest, 'key'>): Scope {
    // An unknown scope such as 'org' is treated as if none had been given. Then a configured
    // default of 'session' decides; failing that, a workspace path wins over a session, so
    // '/sales' with 's-1' gives 'workspace', and 's-1' alone gives 'session'.
    const wanted = textOf(scope).toLowerCase()
    if (wanted === 'workspace' || wanted === 'session') return wanted
    if (resolveDefaultActivationScope(variables) === 'session') return 'session'
    return !normalizeWorkspacePath(workspacePath) && textOf(sessionId) ? 'session' : 'workspace'
  }

  /** The record's id and where it counts. */
  function placeOf(key: string, scope: Scope, { workspacePath, sessionId }: Omit<ActivationRequest, 'key'>) {
    const path = normalizeWorkspacePath(workspacePath)
    const session = textOf(sessionId)
    const target = scope === 'workspace' ? path : session
    // The id is derived from key, scope and target, so activating again updates the same record
    // instead of adding one. For github-mcp in '/sales/' it is
    // 'kavro:activation:mcp:github-mcp:workspace:/sales', the path having been normalised first.
    // An empty target is left for the caller to refuse.
    return {
      id: `kavro:activation:mcp:${key}:${scope}:${target}`,
      target,
      where: scope === 'workspace' ? { workspacePath: path } : { sessionId: session },
    }
  }

  return {
    listConnectorAvailability,
    resolveActivationScope,

    // A key without a known policy, or a call before the first plan, gives false, so the
    // confirmation is not waived.
    isConnectorActivationConfirmationExempt: (key: string): boolean =>
      policies.get(key.trim()) === 'required',

    /** Keeps what the organisation publishes now, and nothing of what it did before. */
    async syncConnectorAvailability({
      orgId = null,
      entries,
      actor = {},
    }: {
      orgId?: string | null
      entries: readonly Record<string, unknown>[]
      actor?: object
    }) {
      const published = entries.flatMap((entry) => {
        const { key, ...metadata } = buildConnectorKavroMetadata(entry)
        // Ids are built from the key, so an entry without one cannot be stored and is passed over.
        if (!key) return []
        return [
          {
            id: `kavro:available:mcp:${key}`,
            capabilityType: 'mcp',
            instanceId: key,
            scope: 'org',
            status: 'available',
            source: 'kavro-cloud',
            permissions: { mode: 'readonly' },
            policy: { sourcePolicyVersion: 'kavro-cloud-v1', readOnly: true },
            metadata: { orgId, kind: textOf(entry.kind) || null, ...metadata },
          },
        ]
      })
      // The configuration is applied often, and seldom anything in this has changed.
      const present = await bindings.listBindings({ ...DELIVERED, includeExpired: true })
      // Compares ids and metadata in list order; the remaining fields of a published record are
      // constants. The organisation is part of the metadata, so the same keys published by another
      // one still count as a change.
      const contentsOf = (list: readonly { id: string; metadata: object }[]) =>
        canonicalJson(list.map(({ id, metadata }) => [id, metadata]))
      if (contentsOf(present) === contentsOf(published)) return present
      // Activations have a different source and so fall outside the DELIVERED filter: they survive
      // the replacement. An empty list of entries clears whatever was published before.
      return bindings.replaceBindings(DELIVERED, published, { ...actor })
    },

    /** For a run. Where nothing can be read, everything is mounted. */
    async resolveConnectorActivationState(context: BindingContext): Promise<ConnectorActivationPlan> {
      const nothing = { availability: [], activeInstanceIds: [] }
      // Switched off, the plan is made without touching the store, and the remembered policies
      // stay as they were.
      if (!isConnectorActivationEnabled(variables))
        return resolveConnectorMountPlan({ ...nothing, enabled: false })
      try {
        return (await planFor(context)).plan
      } catch (error) {
        log.warn('[ConnectorActivation] degraded to full mount:', messageOf(error))
        // An empty availability stands for not knowing what is published. The failure is only
        // logged, because a run should not stop over it.
        return resolveConnectorMountPlan(nothing)
      }
    },

    // Unlike the plan for a run, this does not catch a failed read; it reaches the caller.
    async listConnectorsForContext(context: BindingContext) {
      const { plan, active } = await planFor(context)
      // The plan's own active flag is replaced by whether the connector is mounted. So one that is
      // in every run shows active: true with scope 'always' and activatedBy null, while one
      // activated for a conversation shows 'session' and who did it.
      return plan.available.map(({ active: _, ...connector }) => {
        const binding = active.find(({ instanceId }) => instanceId === connector.key)
        return {
          ...connector,
          active: plan.mountKeys.has(connector.key),
          activeScope: binding?.scope ?? (connector.activation === 'always' ? 'always' : null),
          activatedBy: binding?.activatedBy ?? null,
          source: 'kavro-cloud',
        }
      })
    },

    async hasWorkspaceActivation({
      key,
      workspacePath,
    }: {
      key: string
      workspacePath: string
    }): Promise<boolean> {
      // No session is passed on, so an activation for a conversation does not count here.
      return (await listActivations(key, { workspacePath })).length > 0
    },

    /** What a playbook of this workspace would need; of those that are in every run only what one asks for already. */
    async listWorkspaceActivatedConnectorKeys({
      workspacePath,
      asked = [],
    }: {
      workspacePath: string
      asked?: readonly string[]
    }): Promise<string[]> {
      const path = normalizeWorkspacePath(workspacePath)
      if (!path) return []
      try {
        // The context holds the path alone, which keeps activations of single conversations out of
        // the list.
        const { plan } = await planFor({ workspacePath: path })
        // With hr in every run and github-mcp activated here, asking for nothing gives only
        // github-mcp, and asking for hr gives both. A key that is not available cannot get in by
        // being asked for.
        const needed = plan.available.filter(({ key, active, activation }) =>
          activation === 'always' ? asked.includes(key) : active,
        )
        return needed.map(({ key }) => key).sort()
      } catch (error) {
        log.warn('[ConnectorActivation] 导出激活集失败，本次不带 connectors 段:', messageOf(error))
        return []
      }
    },

    async activateConnector(request: ActivationRequest) {
      const { userId = 'default', activatedBy = 'user', actor = {} } = request
      // Checked whenever a path is given, even if the activation turns out to be for the session.
      // This and the refusals below come before the write, so a refused request stores nothing.
      if (request.workspacePath) needs.playbooks.assertWorkspaceAvailable([request.workspacePath])
      const { key, metadata } = await requireAvailable(request.key, 'activate_connector')
      const scope = resolveActivationScope(request)
      const { id, target, where } = placeOf(key, scope, request)
      if (!target)
        throw refusal(scope === 'workspace' ? '工作空间级激活需要 workspacePath' : '会话级激活需要 sessionId')
      // Has to be read before the record is written, or it would find itself. It counts either
      // scope: activating for a conversation what the workspace already has is a repetition too.
      const isRepeated = (await listActivations(key, request)).length > 0
      // Without a bound identity both provenance and orgId are stored as null, and the activation
      // then counts under any organisation.
      const owner = needs.identity.resolveBoundIdentity()
      const provenance =
        owner &&
        needs.identity.stampProvenance({
          orgId: owner.orgId,
          sub: owner.sub,
          sourceKey: key,
          materializedBy: 'connector-activation',
        })
      const { name, activation } = metadata
      const binding = await bindings.upsertBinding(
        {
          id,
          ...ACTIVATED,
          instanceId: key,
          scope,
          ...where,
          subjectId: userId,
          activatedBy,
          permissions: { mode: 'readonly' },
          metadata: { name, activation, orgId: owner?.orgId ?? null, provenance },
        },
        { ...actor, userId, ...where },
      )
      // Counted after the write, so an activation that failed to be stored does not appear in the
      // metric.
      metrics.incrementMetric('connector_activation', { scope, repeated: isRepeated })
      return { binding, scope }
    },

    async deactivateConnector(request: Omit<ActivationRequest, 'activatedBy'>) {
      const { userId = 'default', actor = {} } = request
      const { key, metadata } = await requireAvailable(request.key, 'deactivate_connector')
      // Such a connector is mounted without any activation record, so there is nothing here whose
      // removal would take it out of a run.
      if (metadata.activation === 'always') {
        throw refusal(`${key} 由公司策略常驻（activation=always），不能在本地停用`)
      }
      // Anything but the two known scopes means no restriction, and both activations are removed
      // where both exist.
      const wanted = textOf(request.scope).toLowerCase()
      const found = (await listActivations(key, request)).filter(
        ({ scope }) => (wanted !== 'workspace' && wanted !== 'session') || scope === wanted,
      )
      const removedScopes: string[] = []
      // One after another: each rewrites the same file.
      for (const { id, scope } of found) {
        // A scope is reported only if the store confirms the deletion, so a record that it did not
        // delete is left out of the answer.
        if (await bindings.deleteBinding(id, { ...actor, userId })) removedScopes.push(scope)
      }
      const [first] = removedScopes
      // A scope that was asked for is returned as it is, even if nothing was removed. Otherwise
      // one removal names its own scope, while two give 'all', and so does none, with removed:
      // false to tell them apart.
      const scope =
        wanted === 'workspace' || wanted === 'session' ? wanted : removedScopes.length === 1 ? first! : 'all'
      return { removed: removedScopes.length > 0, scope, removedScopes }
    },
  }
}
