import { createAskTool } from '../../decisions/questions/askTool.ts'
import { INTERACTION_SERVER } from '../../decisions/questions/interactiveTools.ts'
import type { HostToolServers } from './toolServerRun.ts'

/** Asks the user, for which it takes nothing but the run. */
export const interactionServer: HostToolServers = {
  [INTERACTION_SERVER]: ({ sessionBridges }) => [createAskTool(sessionBridges.interaction)],
}
