import type { Environment } from '../../../../base/environment.ts'
import type { RuntimeToolProjection } from '../../../tools/projection/runtimeToolProjection.ts'
import type { RuntimeGatewayContext } from '../../../tools/runtimeState.ts'
import type { McpServerConfig } from '../../agentSdk.ts'
import type { RunChannel } from '../../request/channels/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { SessionBridges } from '../../request/session/sessionBridges.ts'
import type { SessionTurnRef, TurnValues } from '../../request/session/sessionTurnRef.ts'
import type { InteractionSettings, SkillDeliveryContract, ToolSettings } from '../../types.ts'
import type { OptionsParts } from '../parts.ts'
import { applyToolSearchEnv } from '../toolSearch/mcpToolDefer.ts'
import type { ToolSurface } from '../tools/toolSurface.ts'
import type { AgentEnvironment } from './agentEnvironment.ts'
import { describeMountedServers, type MountedServers, type MountedServersNeeds } from './mountedServers.ts'
import type { RunPlace } from './runPlace.ts'
import { deliveryContractsOf, progressContractsOf, type SkillDeclarationsNeeds } from './skillDeclarations.ts'
import { createTurnRecord } from './turnRecord.ts'
import type { WorkspaceMaterial } from './workspaceMaterial.ts'

export type TurnEquipmentNeeds = MountedServersNeeds &
  SkillDeclarationsNeeds & {
    artifacts: {
      deriveArtifactTriggerFacts(projection: RuntimeToolProjection): TurnValues['artifactTriggerFacts']
    }
    live: { createSessionBridges(): SessionBridges }
  }

/** What a turn works with, and what its callbacks and tool servers read of it. */
export interface TurnEquipment {
  turnRef: SessionTurnRef
  sessionBridges: SessionBridges
  servers: Record<string, McpServerConfig>
  mounted: MountedServers
  skillDeliveryContracts: SkillDeliveryContract[]
}

/** Mounts the tool servers. Those that can't be had are taken out of the projection. */
export async function equipTurn(
  env: Environment,
  needs: TurnEquipmentNeeds,
  parts: Pick<OptionsParts, 'buildMcpServers'>,
  run: {
    request: RunRequest
    channel: RunChannel
    place: RunPlace
    agent: AgentEnvironment
    material: WorkspaceMaterial
    surface: ToolSurface
    toolSettings: ToolSettings
    interactionSettings: InteractionSettings
  },
): Promise<TurnEquipment> {
  const { request, channel, place, agent, material, surface, toolSettings, interactionSettings } = run
  const { workingDir } = place
  const { projection, snapshot } = surface
  const { skills } = snapshot.capabilities
  const pickedSkills = material.picked.skills
  const deliveryContracts = deliveryContractsOf(skills)
  const sessionBridges = needs.live.createSessionBridges()
  const turnRef = createTurnRecord({
    request,
    place,
    channel,
    interactionSettings,
    projection,
    artifactTriggerFacts: needs.artifacts.deriveArtifactTriggerFacts(projection),
    progressContracts: progressContractsOf(env, needs, skills, { workingDir, pickedSkills }),
    deliveryContracts,
    pickedSkills,
  })
  const { servers, toolDeferPlan } = await parts.buildMcpServers({
    request,
    place,
    workingDir,
    channel,
    projection,
    connectorActivation: material.connectorActivation,
    enterpriseConnectorMounts: material.enterpriseConnectorMounts,
    employee: material.employee,
    interactionSettings,
    turnRef,
    sessionBridges,
  })
  applyToolSearchEnv(agent.env, toolDeferPlan)
  const mounted = describeMountedServers(needs, servers, place)
  Object.assign(turnRef.runtimeGatewayContext, {
    projection,
    mountedMcpServers: mounted.names,
    runtimeHints: surface.runtimeHints,
    agentConfig: { ...agent.resolved, model: agent.model },
    approvalPreset: toolSettings.approvalPreset,
    permissionMode: toolSettings.permissionMode,
    planMode: toolSettings.planMode,
    workspacePath: workingDir,
  } satisfies RuntimeGatewayContext)
  return { turnRef, sessionBridges, servers, mounted, skillDeliveryContracts: deliveryContracts }
}
