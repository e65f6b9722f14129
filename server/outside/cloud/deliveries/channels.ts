import type { Environment } from '../../../base/environment.ts'
import type { TargetEvidence } from '../instanceEvents.ts'
import type { SecretStore } from '../secretStore.ts'
import type { Channel } from './channel.ts'
import { createDeliveredConnectors, type DeliveredConnectorsNeeds } from './connectors.ts'
import type { ChannelName } from './deliveryLists.ts'
import type { DeliveryRecords } from './deliveryRecords.ts'
import { createOwnerChange, type OwnerChangeNeeds } from './ownerChange.ts'
import { createPlaybookDefinitions, type PlaybookDefinitionsNeeds } from './playbookDefinitions.ts'
import { createDeliveredSkills, type DeliveredSkillsNeeds } from './skills.ts'
import { createToolServers, type ToolServersNeeds } from './toolServers.ts'

export type ChannelsNeeds = DeliveredConnectorsNeeds &
  DeliveredSkillsNeeds &
  OwnerChangeNeeds &
  PlaybookDefinitionsNeeds &
  ToolServersNeeds

interface Parts {
  records: DeliveryRecords
  secretStore: SecretStore
  findEvidence(): Record<string, TargetEvidence>
}

/** Everything that works on what is delivered. No start needs it while nothing has changed. */
export function createChannels(env: Environment, needs: ChannelsNeeds, parts: Parts) {
  const channels: Record<ChannelName, Channel> = {
    mcp: createToolServers(needs, parts.secretStore),
    connector: createDeliveredConnectors(needs),
    skill: createDeliveredSkills(env, needs),
    playbook: createPlaybookDefinitions(env, needs, parts.findEvidence),
  }
  return {
    channels,
    ownerChange: createOwnerChange(env, needs, { ...parts, channels: Object.values(channels) }),
  }
}
