import { isJsonObject } from '../../../../base/data/jsonValues.ts'
import type { AgentSdk } from '../../../live/agentSdk.ts'
import type { SessionBridges } from '../../../live/index.ts'
import type { ConfirmationContext } from '../../../permissions/index.ts'
import type { RuntimeToolProjection } from '../../../tools/index.ts'
import type { RunPlace } from '../../options/run/runPlace.ts'
import { type DeliveryRun, resolveTurnDeliveryRun } from '../../process/turnDelivery.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { SessionTurnRef, TurnValues } from '../../request/sessionTurnRef.ts'
import type { EmployeeContext } from '../../types.ts'

/** As whom a tool server acts. What belongs to a turn is read from the turn that runs now. */
export interface ToolServerActor {
  type: string
  userId: string
  projectName: string | null
  workspacePath: string
  employeeId: string | null
  employeeName: string | null
  readonly conversationId: string | null
  readonly confirmationContext: ConfirmationContext | null
}

/** Where it may act. */
export interface ToolServerScope {
  type: string
  workspaceId: string | null
  workspacePath: string
  allowedWorkspaceIds: '*' | null
  employee: EmployeeContext | null
  /** What the run gets, and why: the skills of a workspace can change from turn to turn. */
  readonly projection: RuntimeToolProjection
  readonly invokedSkills: TurnValues['invokedSkills']
  /** Which artifacts the run's skills have promised, and which of them have worked. */
  readonly artifactContractContext: Record<string, unknown> | null
  readonly artifactTriggerFacts: TurnValues['artifactTriggerFacts']
  readonly artifactRunLedger: TurnValues['artifactRunLedger']
  /** To which run something belongs that is made now; null for none. */
  readonly deliveryRun: DeliveryRun | null
}

/**
 * What one of the host's own tool servers is made from. It is made once for an agent process that may serve
 * many turns, so whatever else it needs of a turn it reads from `turnRef` at each call.
 */
export interface ToolServerRun {
  actor: ToolServerActor
  scope: ToolServerScope
  turnRef: SessionTurnRef
  sessionBridges: SessionBridges
}

export type Tools = NonNullable<Parameters<AgentSdk['createSdkMcpServer']>[0]['tools']>

export type MakeTools = (run: ToolServerRun) => Tools | Promise<Tools>

/** The host's own tool servers by name, each with what makes its tools. A run is offered only what stands here. */
export type HostToolServers = Readonly<Record<string, MakeTools>>

export function createToolServerRun(run: {
  request: RunRequest
  place: RunPlace
  turnRef: SessionTurnRef
  sessionBridges: SessionBridges
  projection: RuntimeToolProjection
  employee?: EmployeeContext | null
}): ToolServerRun {
  const { request, place, turnRef, sessionBridges, projection, employee = null } = run
  const { userId, workingDir: workspacePath, workspaceKey } = place
  const { actorType, scopeType, allowedWorkspaceIds } = place.actor
  const projectName = request.projectName ?? workspaceKey
  const actor: ToolServerActor = {
    type: actorType,
    userId,
    projectName,
    workspacePath,
    employeeId: employee?.employeeId ?? null,
    employeeName: employee?.name ?? null,
    get conversationId() {
      return turnRef.conversationId
    },
    get confirmationContext() {
      return turnRef.confirmationContext
    },
  }
  const scope: ToolServerScope = {
    type: scopeType,
    workspacePath,
    allowedWorkspaceIds,
    employee,
    workspaceId: request.workspaceId ?? projectName,
    get projection() {
      return (turnRef.runtimeGatewayContext.projection as RuntimeToolProjection | undefined) ?? projection
    },
    get invokedSkills() {
      return turnRef.invokedSkills
    },
    get artifactContractContext() {
      const { artifact } = scope.projection
      if (!isJsonObject(artifact)) return null
      const usedSkills = [...turnRef.invokedSkills, ...(turnRef.skillEngagementLedger?.engaged ?? [])]
      return { ...artifact, usedSkills }
    },
    get artifactTriggerFacts() {
      return turnRef.artifactTriggerFacts
    },
    get artifactRunLedger() {
      return turnRef.artifactRunLedger
    },
    get deliveryRun() {
      return resolveTurnDeliveryRun(turnRef)
    },
  }
  return { actor, scope, turnRef, sessionBridges }
}
