import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { CapabilityBinding } from '../bindings/capabilityBinding.ts'

/** Mounted in every run, or only where somebody has asked for it. */
export type ConnectorActivationKind = 'always' | 'on_demand'
export type ConnectorPolicy = 'required' | 'optional'

export interface AvailableConnector {
  key: string
  name: string
  description: string
  kind: string | null
  activation: ConnectorActivationKind
  policy: ConnectorPolicy
  category: string
  /** Whether somebody has asked for it here. */
  active: boolean
}

/** Which of the organisation's connectors a run gets. */
export interface ConnectorActivationPlan {
  enabled: boolean
  /** False while nothing is known of any: then nothing is held back. */
  enforced: boolean
  available: AvailableConnector[]
  activeKeys: Set<string>
  mountKeys: Set<string>
  skippedKeys: string[]
  unactivated: AvailableConnector[]
}

export function normalizeConnectorActivation(value: unknown): ConnectorActivationKind {
  return /^on[_-]?demand$/i.test(textOf(value)) ? 'on_demand' : 'always'
}

export function normalizeConnectorPolicy(value: unknown): ConnectorPolicy {
  return textOf(value).toLowerCase() === 'required' ? 'required' : 'optional'
}

/** What is kept of a connector as the organisation's configuration names it. */
export function buildConnectorKavroMetadata(entry: unknown, presetId = '') {
  const given = isJsonObject(entry) ? entry : {}
  const first = (...names: string[]) => names.map((name) => textOf(given[name])).find(Boolean)
  const key = first('key', 'id', 'presetId') ?? presetId.trim()
  const name = first('name', 'display_name', 'displayName', 'label') ?? key
  return {
    key,
    name,
    description: first('description', 'summary') ?? name,
    activation: normalizeConnectorActivation(given.activation),
    policy: normalizeConnectorPolicy(given.policy),
    category: textOf(given.category),
  }
}

export function resolveConnectorMountPlan({
  availability,
  activeInstanceIds,
  enabled = true,
}: {
  availability: readonly Pick<CapabilityBinding, 'instanceId' | 'metadata'>[]
  activeInstanceIds: readonly string[]
  enabled?: boolean
}): ConnectorActivationPlan {
  const activeKeys = new Set(activeInstanceIds)
  const available = availability.map(({ instanceId, metadata }) => ({
    ...buildConnectorKavroMetadata(metadata, instanceId),
    key: instanceId,
    kind: textOf(metadata.kind) || null,
    active: activeKeys.has(instanceId),
  }))
  const isMounted = ({ activation, active }: AvailableConnector) => activation === 'always' || active
  const unactivated = available.filter((connector) => !isMounted(connector))
  return {
    enabled,
    enforced: enabled && available.length > 0,
    available,
    activeKeys,
    mountKeys: new Set(available.filter(isMounted).map(({ key }) => key)),
    skippedKeys: unactivated.map(({ key }) => key),
    unactivated,
  }
}

/** A line for each connector that could be had, in place of the schemas of its tools. */
export function renderUnactivatedConnectorPrompt({ enforced, unactivated }: ConnectorActivationPlan): string {
  if (!enforced || unactivated.length === 0) return ''
  return [
    '[企业连接器 · 可用未激活]',
    ...unactivated.map(({ key, description, name }) => `- ${key}：${description || name || key}`),
    "需要使用时调用 activate_connector({ key, scope: 'workspace' })，激活自下一轮对话生效，",
    '并对本工作空间后续会话持续生效（无需每个新会话重新激活）；',
    '激活后请告知用户已就绪并继续任务。',
  ].join('\n')
}

export function renderActivatedConnectorPrompt({ enforced, available }: ConnectorActivationPlan): string {
  const keys = available.filter(({ active }) => active).map(({ key }) => key)
  return enforced && keys.length > 0 ? `[企业连接器 · 本空间已启用] ${keys.join('、')}` : ''
}

/** Without the rules for tools that the run hasn't got. */
export function pruneAllowedToolsForSkippedConnectors(
  allowedTools: string[],
  { enforced, skippedKeys = [] }: Partial<Record<'enforced' | 'skippedKeys', unknown>>,
): string[] {
  if (!enforced || !Array.isArray(skippedKeys) || skippedKeys.length === 0) return allowedTools
  return allowedTools.filter((rule) => !skippedKeys.some((key) => rule.startsWith(`mcp__${key}__`)))
}

/** For how long a connector is activated when nobody says. */
export function resolveDefaultActivationScope({
  KAVRO_CONNECTOR_ACTIVATION_DEFAULT_SCOPE: scope = '',
}: Variables): 'workspace' | 'session' {
  return scope.trim().toLowerCase() === 'session' ? 'session' : 'workspace'
}

export function isConnectorActivationEnabled({ KAVRO_CONNECTOR_ACTIVATION: value = '' }: Variables): boolean {
  return !['off', '0', 'false', 'disabled'].includes(value.trim().toLowerCase())
}
