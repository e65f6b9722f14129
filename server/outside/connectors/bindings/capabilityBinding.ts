/*
 * Normalizes, compares and ranks capability bindings, the records that say where an instance
 * serves and what it permits there. normalizeBinding brings loose input and a stored record into
 * one fixed shape; bindingMatchesFilter and bindingMatchesContext then test finished bindings. A
 * connector without a record gets one computed by legacyConnectorBinding, and decisiveBinding
 * picks among several by means of bindingAllows. Nothing is stored or shared between calls here;
 * besides their arguments the functions use only the clock and, for a new id, a random UUID.
 */
import { randomUUID } from 'node:crypto'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { refusal } from '../refusal.ts'
import { normalizeWorkspacePath } from '../store/connectorInstance.ts'

/**
 * oneOf lower-cases what it is given before it compares, so an entry in these three lists can only
 * be matched if it is written in lower case.
 */
const TYPES = ['connector', 'mcp', 'skill', 'artifact', 'agent', 'system-tool'] as const
const SCOPES = ['global', 'org', 'user', 'workspace', 'session'] as const
const STATUSES = ['active', 'available', 'disabled', 'expired', 'requires_auth'] as const

/** Says that something serves everybody, a person, a workspace or a conversation, and how far. */
export interface CapabilityBinding {
  version: 'capability-binding.v1'
  id: string
  capabilityType: (typeof TYPES)[number]
  instanceId: string
  scope: (typeof SCOPES)[number]
  subjectId: string | null
  workspacePath: string | null
  sessionId: string | null
  permissions: { mode: 'readonly' | 'readwrite'; tools: string[]; operations: string[] }
  policy: { expiresAt?: string; [key: string]: unknown }
  status: (typeof STATUSES)[number]
  source: string
  activatedBy: string | null
  metadata: Record<string, unknown>
  createdAt: string
  updatedAt: string
}

/** For whom somebody asks. Callers name the same things differently; the first that is there counts. */
export interface BindingContext {
  userId?: string | number | null | undefined
  workspacePath?: string | null | undefined
  projectPath?: string | null | undefined
  cwd?: string | null | undefined
  sessionId?: string | null | undefined
  conversationId?: string | null | undefined
}

/** What is absent, null or an empty list doesn't filter; of a list any value fits. */
export type BindingFilter = {
  [Name in 'capabilityType' | 'status' | 'source' | 'instanceId' | 'scope']?:
    | string
    | readonly string[]
    | null
}

/** A binding as it is stored from now on: what is given, over what was there. Fields of a newer release stay. */
export function normalizeBinding(given: unknown, stored: Partial<CapabilityBinding> = {}): CapabilityBinding {
  const input = isJsonObject(given) ? given : {}
  // Null counts as not given and falls back to the stored value, so it can't clear a field. An
  // empty text isn't nullish and does replace: subjectId '' ends as null.
  const pick = (name: keyof CapabilityBinding) => input[name] ?? stored[name]
  const instanceId = textOf(input.instanceId ?? input.connectorInstanceId ?? stored.instanceId)
  if (!instanceId) throw refusal('Capability binding requires instanceId')
  const wanted = textOf(pick('scope')).toLowerCase()
  // 'Project' is lower-cased and then read as 'workspace'; a text that is no scope at all, such as
  // 'team', ends as 'global'.
  const scope = oneOf(SCOPES, wanted === 'project' ? 'workspace' : wanted) ?? 'global'
  const workspacePath = normalizeWorkspacePath(
    input.workspacePath ?? input.projectPath ?? stored.workspacePath,
  )
  // bindingMatchesContext demands a non-empty path for this scope, so such a binding could never
  // be in force. With any other scope a given path isn't refused but dropped below.
  if (scope === 'workspace' && !workspacePath) {
    throw refusal('Workspace-scoped capability binding requires workspacePath')
  }
  const now = new Date().toISOString()
  // Only the stored record is spread whole; unknown fields of the input are left out. Permissions,
  // policy and metadata merge one level deep, so a given tools list replaces the stored list and
  // isn't added to it. The stored createdAt wins over a given one, the reverse of the other
  // fields, while updatedAt is renewed each time.
  return {
    ...stored,
    version: 'capability-binding.v1',
    id: textOf(pick('id')) || `cap_binding_${randomUUID()}`,
    capabilityType: oneOf(TYPES, input.capabilityType ?? input.type ?? stored.capabilityType) ?? 'connector',
    instanceId,
    scope,
    subjectId: textOrNull(pick('subjectId')),
    workspacePath: scope === 'workspace' ? workspacePath : null,
    sessionId: scope === 'session' ? textOrNull(pick('sessionId')) : null,
    permissions: normalizePermissions({ ...stored.permissions, ...objectOf(input.permissions) }),
    policy: { ...stored.policy, ...objectOf(input.policy) },
    status: oneOf(STATUSES, pick('status')) ?? 'active',
    source: textOf(input.source ?? input.origin ?? stored.source) || 'user',
    activatedBy: textOrNull(pick('activatedBy')),
    metadata: { ...stored.metadata, ...objectOf(input.metadata) },
    createdAt: textOf(stored.createdAt ?? input.createdAt) || now,
    updatedAt: now,
  }
}

/**
 * Anything but the exact text 'readwrite' means readonly. Operations that aren't a list follow
 * from the mode; a list, even an empty one, is kept. Whoever raises a stored readonly binding to
 * readwrite must therefore give operations too, since the stored ['read'] would stay.
 */
function normalizePermissions({
  mode,
  tools,
  operations,
}: Record<string, unknown>): CapabilityBinding['permissions'] {
  const isWritable = mode === 'readwrite'
  const textsOf = (list: unknown) => (Array.isArray(list) ? list.map(String) : null)
  return {
    mode: isWritable ? 'readwrite' : 'readonly',
    tools: textsOf(tools) ?? [],
    operations: textsOf(operations) ?? (isWritable ? ['read', 'write'] : ['read']),
  }
}

export function isExpired({ policy }: CapabilityBinding): boolean {
  // The limit itself already counts as expired: at exactly expiresAt the binding is no longer in
  // force.
  return policy.expiresAt !== undefined && Date.parse(policy.expiresAt) <= Date.now()
}

export function bindingMatchesFilter(binding: CapabilityBinding, filter: BindingFilter): boolean {
  return (['capabilityType', 'status', 'source', 'instanceId', 'scope'] as const).every((name) => {
    const wanted = filter[name]
    // Flattening makes 'active' into ['active'] and leaves ['active', 'expired'] as it is, so a
    // single text and a list go through the same comparison.
    const values = wanted === undefined || wanted === null ? [] : [wanted].flat()
    return values.length === 0 || values.includes(binding[name])
  })
}

/** Whether the binding is in force for somebody. */
export function bindingMatchesContext(binding: CapabilityBinding, context: BindingContext): boolean {
  // Expiry is worked out at the moment of asking and doesn't touch the status, so a binding still
  // marked active drops out once its time is past.
  if (binding.status !== 'active' || isExpired(binding)) return false
  // An empty text passes on to the next name here, which ?? would not do: { workspacePath: '',
  // cwd: '/a' } asks for '/a'.
  const workspacePath = normalizeWorkspacePath(context.workspacePath || context.projectPath || context.cwd)
  const sessionId = context.sessionId || context.conversationId || ''
  switch (binding.scope) {
    case 'user':
      // A user binding without a subject holds for every user. The id is compared as text, so the
      // number 7 matches '7', and a context without a user asks as 'default'.
      return binding.subjectId === null || binding.subjectId === String(context.userId || 'default')
    case 'workspace':
      // Without the first test, a context that names no workspace could match a binding whose path
      // is empty as well.
      return workspacePath !== '' && workspacePath === normalizeWorkspacePath(binding.workspacePath)
    case 'session':
      return sessionId !== '' && sessionId === binding.sessionId
    default:
      return true
  }
}

/** What is asked of a connector to know where it serves. */
export interface BoundConnector {
  id: string
  scope?: string | undefined
  workspacePath?: string | null | undefined
  userId?: string | undefined
  policyVersion?: string | undefined
  policy?: { mode?: string | undefined } | undefined
  createdAt?: string | undefined
  updatedAt?: string | undefined
}

/** What a connector without any binding of its own stands for: it serves where it was connected. */
export function legacyConnectorBinding(connector: BoundConnector): CapabilityBinding {
  const isOfWorkspace = connector.scope === 'workspace'
  const workspacePath = isOfWorkspace ? normalizeWorkspacePath(connector.workspacePath) : null
  const now = new Date().toISOString()
  return {
    version: 'capability-binding.v1',
    id: `legacy:connector:${connector.id}:${workspacePath ?? 'global'}`,
    capabilityType: 'connector',
    instanceId: connector.id,
    scope: isOfWorkspace ? 'workspace' : 'global',
    subjectId: connector.userId ?? null,
    workspacePath,
    sessionId: null,
    permissions: permissionsOf(connector),
    policy: {
      sourcePolicyVersion: connector.policyVersion || 'local-v1',
      inheritedFromLegacyConnector: true,
    },
    status: 'active',
    source: 'legacy-connector',
    activatedBy: null,
    metadata: { generated: true },
    createdAt: connector.createdAt ?? now,
    updatedAt: connector.updatedAt ?? now,
  }
}

/**
 * A missing mode means readwrite here, whereas normalizePermissions alone would make it readonly.
 * No operations are passed, so they follow from the mode: ['read'] or ['read', 'write'].
 */
export const permissionsOf = ({ policy }: Pick<BoundConnector, 'policy'>) =>
  normalizePermissions({ mode: policy?.mode === 'readonly' ? 'readonly' : 'readwrite' })

/**
 * The one that decides where several bindings of one instance are in force: whoever may write through one of them
 * may write.
 */
export function decisiveBinding<
  Binding extends {
    instanceId: string
    capabilityType: string
    permissions: { mode?: string; operations?: string[] }
  },
>(bindings: readonly Binding[], connectorId: string): Binding | undefined {
  const own = bindings.filter(
    ({ capabilityType, instanceId }) => capabilityType === 'connector' && instanceId === connectorId,
  )
  // A later binding that permits writing beats an earlier readonly one. If none permits even
  // reading, the first is still returned, so a caller can tell a binding that refuses from no
  // binding at all.
  return (
    own.find((binding) => bindingAllows(binding, 'write')) ??
    own.find((binding) => bindingAllows(binding, 'read')) ??
    own[0]
  )
}

export function bindingAllows(
  { permissions }: { permissions: { mode?: string; operations?: string[] } },
  operation: 'read' | 'write',
): boolean {
  // Writing needs both the listed operation and the mode; reading asks only for the operation.
  // Absent operations count as ['read'], so { mode: 'readwrite' } alone doesn't permit writing.
  const { mode, operations = ['read'] } = permissions
  return operations.includes(operation) && (operation === 'read' || mode === 'readwrite')
}

function oneOf<Value extends string>(values: readonly Value[], given: unknown): Value | undefined {
  const text = textOf(given).toLowerCase()
  return values.find((value) => value === text)
}

/**
 * Numbers become text, 0 included, and a text of blanks only becomes null.
 */
const textOrNull = (value: unknown) =>
  value === undefined || value === null ? null : String(value).trim() || null
const objectOf = (value: unknown) => (isJsonObject(value) ? value : {})
