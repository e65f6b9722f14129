/*
 * Prepares what one turn of the agent works with. The skills' declarations and the tool projection
 * first go into a turn record, which is then handed to the building of the tool servers along with
 * fresh session bridges. Only when the servers exist can the record's gateway context be filled
 * in, since it lists them by name. The record is thus shared and completed in place: whoever holds
 * it sees the later values, and replacing it halfway would cut them off.
 */
import { join } from 'node:path'
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { Environment } from '../../../../base/environment.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { Artifacts } from '../../../../records/artifacts/index.ts'
import type { McpServerConfig } from '../../../live/agentSdk.ts'
import type { Live, SessionBridges } from '../../../live/index.ts'
import type { ConfirmationContext } from '../../../permissions/index.ts'
import { type ProgressContract, validateProgressContract } from '../../../progress/skills/progressContract.ts'
import type { RuntimeGatewayContext, RuntimeToolProjection, SkillCapability } from '../../../tools/index.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'
import type { RunChannel } from '../../request/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import { createSessionTurnRef, type SessionTurnRef, type TurnValues } from '../../request/sessionTurnRef.ts'
import type { InteractionSettings, SkillDeliveryContract, ToolSettings } from '../../types.ts'
import { applyToolSearchEnv } from '../mcpToolDefer.ts'
import type { OptionsParts } from '../parts.ts'
import type { PickedSkill } from '../pickedSkills.ts'
import type { ToolSurface } from '../tools/toolSurface.ts'
import type { AgentEnvironment } from './agentEnvironment.ts'
import { describeMountedServers, type MountedServers, type MountedServersNeeds } from './mountedServers.ts'
import type { RunPlace } from './runPlace.ts'
import type { WorkspaceMaterial } from './workspaceMaterial.ts'

export type TurnEquipmentNeeds = MountedServersNeeds &
  SkillDeclarationsNeeds & {
    artifacts: Pick<Artifacts, 'deriveArtifactTriggerFacts'>
    live: Pick<Live, 'createSessionBridges'>
  }

/** What a turn works with, and what its callbacks and tool servers read of it. */
export interface TurnEquipment {
  /**
   * The same object that the tool servers were built with, so a change made to it here reaches
   * whoever kept it.
   */
  turnRef: SessionTurnRef
  /**
   * Made anew for each call of `equipTurn` and also given to the tool servers; both sides must use
   * this one.
   */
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
  // Bridges and turn record have to exist before the servers, which are built with both.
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
  // The only step here that waits. If it fails, `equipTurn` fails with it, before the tool search
  // settings are applied and the gateway context is filled.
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
  // The plan results from building the servers, so this can't move further up. It is applied to
  // the `agent.env` of this run.
  applyToolSearchEnv(agent.env, toolDeferPlan)
  const mounted = describeMountedServers(needs, servers, place)
  // Fills the existing context rather than putting a new one in its place, because the servers
  // have already received `turnRef`. Until here the context lacks these values, so nothing may
  // rely on them while the servers are being built. `model` stands after the spread so that the
  // agent's chosen model wins over one in `resolved`.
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

export interface SkillDeclarationsNeeds {
  skills: Pick<Skills, 'parseSkillMd'>
}

/** What the run's skills promise to deliver. */
export function deliveryContractsOf(skills: readonly SkillCapability[]): SkillDeliveryContract[] {
  // A skill without declared contracts adds nothing; one with two adds two entries under the same
  // name.
  return skills.flatMap(({ name, deliveryContracts = [] }) =>
    deliveryContracts.map((declared) => {
      const contract = declared as SkillDeliveryContract['contract']
      // Only an explicit `required: false` makes a delivery optional: `{}` becomes `{ required:
      // true }`. The copy leaves the declaration in the capability untouched.
      return { skillName: name, contract: { ...contract, required: contract.required !== false } }
    }),
  )
}

/** The stages by which they work, for those that say so. */
export function progressContractsOf(
  { paths }: Pick<Environment, 'paths'>,
  needs: SkillDeclarationsNeeds,
  skills: readonly SkillCapability[],
  { workingDir, pickedSkills }: { workingDir: string; pickedSkills: readonly PickedSkill[] },
): { skillName: string; contract: ProgressContract }[] {
  return skills.flatMap(({ name, scope, missing }) => {
    // A missing skill is passed over before its folder is looked for.
    if (missing) return []
    const picked = pickedSkills.find((skill) => skill.name === name)
    // The scope decides where SKILL.md is read. A workspace skill `x` lies in `.claude/skills/x`
    // below the working folder, and a picked invocation skill brings its own folder. Everything
    // else is looked for among the system skills, including an invocation skill that wasn't
    // picked.
    const folder =
      scope === 'invocation' && picked
        ? picked.baseDir
        : scope === 'workspace'
          ? join(workingDir, '.claude', 'skills', name)
          : join(paths.getSystemSkillsDir(), name)
    // When SKILL.md gives no result, the chain ends in undefined instead of throwing.
    const declaration = fieldsOf(needs.skills.parseSkillMd(folder)?.frontmatter.metadata).progress
    const { contract } = validateProgressContract(declaration)
    // Without a contract from the validation the skill is left out, and the turn goes on without
    // its stages.
    return contract ? [{ skillName: name, contract }] : []
  })
}

/** What hooks and tool servers read of this turn. The turn adds its progress, and its session once it has one. */
export function createTurnRecord(run: {
  request: RunRequest
  place: RunPlace
  channel: RunChannel
  interactionSettings: InteractionSettings
  projection: RuntimeToolProjection
  artifactTriggerFacts: TurnValues['artifactTriggerFacts']
  progressContracts: TurnValues['progressContracts']
  deliveryContracts: readonly SkillDeliveryContract[]
  pickedSkills: readonly { name: string }[]
}): SessionTurnRef {
  const { request, place, projection } = run
  // The ledgers and the set of launches are created empty on each call, so that turns don't add to
  // each other's counts. `deliveryContractSkillNames` goes through a Set: a skill with two
  // contracts that the projection names as well appears once, at the place of its first mention.
  return createSessionTurnRef({
    request,
    conversationId: request.conversationId,
    providerConversationRef: request.providerConversationRef,
    confirmationContext: confirmationContextOf(run),
    projectName: request.projectName ?? place.workspaceKey,
    artifactTriggerFacts: run.artifactTriggerFacts,
    artifactRunLedger: { created: [], files: [] },
    runPermissionLedger: { denied: 0, deniedTools: [] },
    progressContracts: run.progressContracts,
    invokedSkills: run.pickedSkills.map(({ name }) => name),
    skillEngagementLedger: { engaged: [], stageReached: [] },
    deliveryContractSkillNames: [
      ...new Set([
        ...run.deliveryContracts.map(({ skillName }) => skillName),
        ...artifactSkillsOf(projection),
      ]),
    ],
    returnedArtifactTypes: returnedArtifactTypesOf(projection),
    backgroundLaunches: new Set(),
  })
}

/** Null until the conversation and the run have their ids; nothing can be confirmed before. */
function confirmationContextOf({
  request,
  place,
  channel,
  interactionSettings,
}: Parameters<typeof createTurnRecord>[0]): ConfirmationContext | null {
  const { conversationId } = request
  // The id from the preflight goes before the request's own, which serves only when the preflight
  // has none.
  const runId = request.__runtime30?.preflight?.runId ?? request.runId
  if (!conversationId || !runId) return null
  // `interactive` tells whether somebody can be asked. It takes both the interactive channel and a
  // setting that doesn't deny questions; on any other channel it is false whatever the setting.
  return {
    userId: place.userId,
    conversationId,
    runId,
    workspaceId: request.projectName ?? place.workspaceKey,
    interactive: channel === 'interactive' && interactionSettings.askUserQuestion !== 'deny',
    actorType: place.actor.actorType,
    scopeType: place.actor.scopeType,
  }
}

/** Those that say which artifacts their work produces. */
function artifactSkillsOf({ artifact }: RuntimeToolProjection): string[] {
  // The projection's `artifact` is checked at run time before its fields are used. If it is no
  // record, or `skillNames` no array, the list is empty.
  const names = isRecord(artifact) && Array.isArray(artifact.skillNames) ? artifact.skillNames : []
  return names.filter((name) => typeof name === 'string')
}

/** The user has used these artifacts, and their result opens this turn: they need not be made again. */
function returnedArtifactTypesOf({ artifact }: RuntimeToolProjection): string[] {
  // Each level that doesn't have the expected shape is replaced by an empty one, so a projection
  // without an intent yields no types.
  const intent = isRecord(artifact) && isRecord(artifact.intent) ? artifact.intent : {}
  const suppressed = Array.isArray(intent.suppressed) ? intent.suppressed : []
  // Entries whose type is no string are dropped: types 'report' and 3 leave ['report']. Unlike the
  // skill names above, duplicates stay.
  return suppressed.flatMap(({ artifactType }) => (typeof artifactType === 'string' ? [artifactType] : []))
}
