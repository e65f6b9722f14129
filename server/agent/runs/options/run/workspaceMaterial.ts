import type { Environment } from '../../../../base/environment.ts'
import type { ConnectorActivation } from '../../../intents/runRequest.ts'
import type { EnterpriseConnectorMount } from '../../mcp/external/remoteProxy.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import { type PickedSkills, type PickedSkillsNeeds, resolvePickedSkills } from '../prompt/pickedSkills.ts'
import type { DeferringConnectors } from '../toolSearch/mcpToolDefer.ts'
import { type EmployeeBackpackNeeds, maintainEmployeeBackpack } from './employeeBackpack.ts'
import type { RunPlace } from './runPlace.ts'
import { resolveSessionEmployee, type SessionEmployee, type SessionEmployeeNeeds } from './sessionEmployee.ts'

/** Which enterprise connectors a run gets. */
export type ConnectorPlan = ConnectorActivation & DeferringConnectors & { version?: string | number | null }

export type WorkspaceMaterialNeeds = SessionEmployeeNeeds &
  EmployeeBackpackNeeds &
  PickedSkillsNeeds & {
    connectors: {
      resolveConnectorActivationState(request: {
        userId: string
        workspacePath: string
        sessionId: string | null
      }): Promise<ConnectorPlan>
      /** Waits a moment at most, and never fails. */
      prepareEnterpriseConnectorMounts(): Promise<readonly EnterpriseConnectorMount[]>
    }
  }

/** Whom and what a run has to work with. */
export interface WorkspaceMaterial extends SessionEmployee {
  picked: PickedSkills
  connectorActivation: ConnectorPlan
  enterpriseConnectorMounts: readonly EnterpriseConnectorMount[]
}

export async function gatherWorkspaceMaterial(
  env: Environment,
  needs: WorkspaceMaterialNeeds,
  request: RunRequest,
  place: RunPlace,
): Promise<WorkspaceMaterial> {
  const { userId, workingDir } = place
  const [session, picked, enterpriseConnectorMounts] = await Promise.all([
    resolveSessionEmployee(needs, request, place),
    resolvePickedSkills(needs, request, place),
    needs.connectors.prepareEnterpriseConnectorMounts(),
  ])
  await maintainEmployeeBackpack(env, needs, place, session.employee)
  // The employee's skills may just have switched some on.
  const connectorActivation = await needs.connectors.resolveConnectorActivationState({
    userId,
    workspacePath: workingDir,
    sessionId: request.providerConversationRef ?? request.conversationId,
  })
  return { ...session, picked, connectorActivation, enterpriseConnectorMounts }
}
