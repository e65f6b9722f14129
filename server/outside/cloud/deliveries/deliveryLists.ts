import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { splitConnectorsByKind } from '../connectorEntries.ts'
import type { KavroEntitlements } from '../entitlements.ts'

/** In the order in which they are delivered: each may need what comes before it. */
export const CHANNELS = ['mcp', 'connector', 'skill', 'playbook'] as const
export type ChannelName = (typeof CHANNELS)[number]

/** One thing that the organisation wants its member to have. */
export interface Delivery {
  /** By which the organisation knows it, also in its next version. */
  key: string
  name: string
  version: string | null
  /** As the cloud describes it. */
  entry: Record<string, unknown>
}

export interface DeliveryList {
  deliveries: Delivery[]
  /** Only then something that isn't in it was withdrawn. */
  isWhole: boolean
}

type ListName = 'connectors' | 'connector_presets' | 'mcp_presets' | 'skills' | 'playbooks'

/** What a configuration delivers. Null for a channel of which the cloud has said nothing. */
export function listDeliveries(entitlements: KavroEntitlements): Record<ChannelName, DeliveryList | null> {
  const { mcpPresets, connectorPresets } = splitConnectorsByKind({ ...entitlements })

  function toList(entries: readonly unknown[] | null, ...sources: ListName[]): DeliveryList | null {
    if (!sources.some((name) => entitlements[name])) return null
    const deliveries = (entries ?? []).filter(isJsonObject).map(toDelivery)
    const named = deliveries.filter(({ key }) => key !== '')
    const isIncomplete = sources.some((name) => entitlements.incomplete.includes(name))
    return { deliveries: named, isWhole: !isIncomplete && named.length === deliveries.length }
  }

  return {
    mcp: toList(mcpPresets.filter(isInstalledHere), 'connectors', 'mcp_presets'),
    connector: toList(connectorPresets, 'connectors', 'connector_presets'),
    skill: toList(entitlements.skills, 'skills'),
    playbook: toList(entitlements.playbooks, 'playbooks'),
  }
}

function toDelivery(entry: Record<string, unknown>): Delivery {
  const first = (...names: string[]) => names.map((name) => scalarText(entry[name])).find(Boolean) ?? ''
  const key = first('key', 'id', 'presetId')
  return {
    key,
    name: first('name', 'display_name', 'label') || key,
    version: first('version') || null,
    entry,
  }
}

const scalarText = (value: unknown) => (typeof value === 'number' ? String(value) : textOf(value))

/** A server of the cloud's own comes with every turn, and is only named here. */
function isInstalledHere({ definition, url, mcp, package: name }: Record<string, unknown>): boolean {
  return [definition, url, mcp, name].some((value) => value !== undefined && value !== null)
}
