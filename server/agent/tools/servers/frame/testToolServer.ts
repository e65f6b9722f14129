/*
 * Runs a single tool server in memory for tests, over a real MCP client and server, so that
 * schemas and answers pass through the protocol as they do in a run. Starting it builds a run from
 * fixed values, makes the tools and links both ends; call then sends a request and unpacks the
 * answer. For a gated tool the order is approve, then call with the input that approve gives back.
 * The turn and the approval use the same confirmation context.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { loadAgentSdk } from '../../../live/agentSdk.ts'
import type { ConfirmationContext } from '../../../permissions/confirmation/confirmationContext.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import { createToolServerRun, type MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { createSessionTurnRef } from '../../../runs/request/sessionTurnRef.ts'
import type { EmployeeContext } from '../../../runs/types.ts'
import { mcpToolName } from '../../registry/mcpToolName.ts'

const context: ConfirmationContext = {
  userId: '7',
  conversationId: 'talk',
  runId: 'run-1',
  workspaceId: 'sales',
  interactive: true,
}

/** What a tool has answered; a failure that was thrown stands in `text`. */
// biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every shape
export type TestAnswer = Record<string, any> & { isError?: boolean }

/** One tool server as a run has it, called as the agent program calls it. */
export async function startTestToolServer(
  name: string,
  makeTools: MakeTools,
  run: {
    workspacePath: string
    projectName?: string | null
    employee?: EmployeeContext
  },
) {
  const { workspacePath, projectName = 'sales', employee = null } = run
  const turnRef = createSessionTurnRef({ conversationId: 'talk', confirmationContext: context })
  const actor = { actorType: 'workspace_agent', scopeType: 'workspace', allowedWorkspaceIds: null }
  // The empty objects cast to never only satisfy the types: a tool that reads the session bridges,
  // the projection or more of the request than projectName finds undefined there.
  const tools = await makeTools(
    createToolServerRun({
      request: { projectName } as never,
      place: { workingDir: workspacePath, userId: '7', workspaceKey: null, actor: actor as never },
      turnRef,
      employee,
      sessionBridges: {} as never,
      projection: {} as never,
    }),
  )
  const { createSdkMcpServer } = await loadAgentSdk()
  const { instance } = createSdkMcpServer({ name, version: '1.0.0', tools })
  const client = new Client({ name: 'test', version: '1.0.0' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  // Both ends connect together because the client's connect waits for the server's reply to its
  // handshake. Awaited alone and first, it would wait for a server that isn't listening yet.
  await Promise.all([instance.connect(here), client.connect(there)])

  async function call(tool: string, args: Record<string, unknown> = {}): Promise<TestAnswer> {
    const answer = await client.callTool({ name: tool, arguments: args })
    const [{ text }] = answer.content as [{ text: string }]
    // Text that begins with a brace is parsed and its fields spread out; other text stays under
    // text. isError is present only on failure, so a successful answer can be compared whole.
    return {
      ...(text.startsWith('{') ? JSON.parse(text) : { text }),
      ...(answer.isError === true && { isError: true }),
    }
  }

  return {
    turnRef,
    call,
    /** Previews a gated call, lets the user say yes to it and answers the input with which it runs. */
    async approve(
      permissions: Pick<Confirmations, 'approveConfirmationPlan'>,
      tool: string,
      args: Record<string, unknown>,
    ): Promise<Record<string, unknown>> {
      const { confirmationPlanId } = await call(tool, args)
      // dryRun and the plan id come after the arguments and so win over the same names in args.
      const input = { ...args, dryRun: false, confirmationPlanId }
      const toolName = mcpToolName(name, tool)
      return permissions.approveConfirmationPlan({ input, toolName, context, approvedBy: 'user' })
    },
    end: () => client.close(),
  }
}
