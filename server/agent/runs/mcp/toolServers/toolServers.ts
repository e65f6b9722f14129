import { createAskTool } from '../../decisions/questions/askTool.ts'
import { INTERACTION_SERVER } from '../../decisions/questions/interactiveTools.ts'
import type { MakeTools } from './toolServerRun.ts'

/** What the servers below are made of; each adds the subsystem that its tools call. */
export type ToolServersNeeds = unknown

/** The host's own tool servers by name, each with what makes its tools. A run is offered only what stands here. */
export const createToolServers = (_needs: ToolServersNeeds): Readonly<Record<string, MakeTools>> => ({
  [INTERACTION_SERVER]: ({ sessionBridges }) => [createAskTool(sessionBridges.interaction)],
})
