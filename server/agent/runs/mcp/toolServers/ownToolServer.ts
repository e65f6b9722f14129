import { loadAgentSdk, type McpSdkServerConfigWithInstance } from '../../../live/agentSdk.ts'
import type { OwnToolServer } from '../../../live/index.ts'
import { mcpToolName } from '../../../tools/registry/mcpToolName.ts'
import { registeredToolsOf } from '../../options/mcpToolDefer.ts'
import type { Tools } from './toolServerRun.ts'

const VERSION = '1.0.0'

/**
 * A tool server in this process. It offers what the run is to have of it, by the names that the model uses, and all that
 * it has where nothing is said; the rest can follow while it serves.
 */
export async function createOwnToolServer(
  name: string,
  tools: Tools,
  wanted: readonly string[] | undefined,
): Promise<OwnToolServer> {
  const { createSdkMcpServer } = await loadAgentSdk()
  const names = tools.map((tool) => tool.name)
  const offered = new Set(names.filter((tool) => wanted?.includes(mcpToolName(name, tool)) ?? true))
  let made: McpSdkServerConfigWithInstance | undefined

  function make(): McpSdkServerConfigWithInstance {
    const server = createSdkMcpServer({ name, version: VERSION, tools })
    const registered = registeredToolsOf(server) ?? {}
    for (const tool of names) if (!offered.has(tool)) registered[tool]?.disable()
    return server
  }

  return {
    type: 'sdk',
    name,
    offered,
    offerMore(more) {
      for (const tool of more) {
        offered.add(tool)
        // The agent program hears of it.
        registeredToolsOf(made)?.[tool]?.enable()
      }
    },
    // Made when a process mounts it: that of a conversation that goes on has one already.
    get instance() {
      made ??= make()
      // It serves one process alone, and one that was given up may hold it still.
      if (made.instance.isConnected()) void made.instance.close()
      return made.instance
    },
  }
}
