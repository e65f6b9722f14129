/*
 * Gives an agent three tools over the connectors of its context: list them, activate one,
 * deactivate one. Activation looks the connector up, previews it until takeApproval accepts the
 * input, then activates it and writes an audit entry. Deactivation acts on its first call and
 * reports whether anything was removed. The place of each call is worked out afresh from the turn,
 * and each handler is wrapped so that an error becomes an answer that the agent can read.
 */
import { z } from 'zod'
import { messageOf } from '../../../../base/errors.ts'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { Connectors } from '../../../../outside/connectors/index.ts'
import type { Permissions } from '../../../permissions/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { type BuiltInTool, toolAnswer } from '../../builtInTool.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'

export interface ActivationServerNeeds {
  connectors: Pick<
    Connectors,
    | 'activateConnector'
    | 'deactivateConnector'
    | 'isConnectorActivationConfirmationExempt'
    | 'listConnectorsForContext'
    | 'resolveActivationScope'
  >
  permissions: Pick<Permissions, 'createConfirmationTool' | 'createTakeApproval' | 'previewAnswer'>
  assistant: Pick<Assistant, 'mivoAuditLogger'>
}

export const CONNECTOR_ACTIVATION_MCP_SERVER_NAME = 'connector-activation'

const ACTIVATE = 'activate_connector'
const NEXT_TURN_NOTICE =
  '激活自下一轮对话生效（本轮工具列表已冻结）。请告知用户该连接器已就绪，并继续原任务。'
const WORKSPACE_SCOPE_NOTICE = '本次激活对该工作空间后续所有会话持续生效，用户下次开新会话无需再激活。'

const key = z.string().describe('Key as list_available_connectors returns it')
const scope = z
  .enum(['workspace', 'session'])
  .optional()
  .describe('Without it the system decides: in a workspace it counts for the workspace, also later')

/**
 * Lets an agent have more of its organisation's tool servers. What it changes counts from the next turn on: a turn
 * keeps the tools with which it began.
 */
export function createActivationServer(needs: ActivationServerNeeds): MakeTools {
  return ({ actor, turnRef }) => {
    const { connectors, permissions, assistant } = needs
    const { userId, workspacePath } = actor
    // Bound to the same server and actor as declare below, so that the approval and the declared
    // tool belong together.
    const takeApproval = permissions.createTakeApproval(CONNECTOR_ACTIVATION_MCP_SERVER_NAME, actor)
    const declare = permissions.createConfirmationTool({
      server: CONNECTOR_ACTIVATION_MCP_SERVER_NAME,
      actor,
    })

    // A function and not a constant, because the session is read from turnRef at the moment of
    // each call.
    const place = () => ({ userId, workspacePath, sessionId: sessionIdOf(turnRef) })
    const storeActor = () => ({ source: 'agent', conversationId: actor.conversationId })

    /** Never keeps a tool from answering what it has done. */
    async function audit(tool: string, summary: string, metadata: object): Promise<void> {
      // The impact comes from the registry of system tools; a tool without an entry there is
      // logged as config_change.
      const impact = getSystemToolMetadata(CONNECTOR_ACTIVATION_MCP_SERVER_NAME, tool)?.audit.operationImpact
      const entry = {
        action: `connector_${tool}`,
        actor: userId || actor.type || 'default',
        summary,
        scope: CONNECTOR_ACTIVATION_MCP_SERVER_NAME,
        metadata: { ...metadata, operationImpact: impact ?? 'config_change' },
      }
      // A failing log is swallowed, since the change has already been made and the agent must hear
      // of it. The log is still awaited, so the answer comes after it.
      await assistant.mivoAuditLogger.log(entry).catch(() => {})
    }

    return [
      declare(
        'list_available_connectors',
        "List the organisation's connectors, and whether each is active here.",
        {},
        async () =>
          toolAnswer({ ok: true, data: { connectors: await connectors.listConnectorsForContext(place()) } }),
        { annotations: READ_ONLY },
      ),
      declare(
        ACTIVATE,
        'Activate a connector from the next turn on. In the conversation of a workspace it stays active there, also in later conversations; the scope "session" keeps it to this conversation. It first previews; the user decides.',
        { key, scope },
        async (input) => {
          // Looked up on the preview and again on the approved call, so a connector that has
          // meanwhile left this context is refused. The entry also gives the name and the policy.
          const connector = (await connectors.listConnectorsForContext(place())).find(
            (each) => each.key === input.key,
          )
          if (!connector) throw new Error('连接器不在当前可用集中')
          const { policy } = connector
          if (!takeApproval(ACTIVATE, input)) {
            // Resolved for the preview so that the user sees where the activation will count even
            // if the call named no scope.
            const wanted = connectors.resolveActivationScope({ ...place(), scope: input.scope })
            const { name } = connector
            return permissions.previewAnswer({
              key: input.key,
              name,
              policy,
              scope: wanted,
              effectiveFrom: 'next_turn',
            })
          }
          // The scope is passed as asked for, possibly missing. What is reported afterwards is the
          // scope that comes back in activated.
          const activated = await connectors.activateConnector({
            ...place(),
            ...input,
            activatedBy: 'agent',
            actor: storeActor(),
          })
          // Keeps the scope asked for beside the one that came about; null means that the choice
          // was left open. It follows the activation, so one that throws leaves no entry here.
          await audit(ACTIVATE, `激活连接器 ${input.key}（${activated.scope}）`, {
            key: input.key,
            scope: activated.scope,
            requestedScope: input.scope ?? null,
            policy,
            confirmationExempt: connectors.isConnectorActivationConfirmationExempt(input.key),
            workspacePath,
            sessionId: sessionIdOf(turnRef),
          })
          // Only a workspace activation outlasts the conversation, so only then is the user told
          // that new conversations won't need another.
          const isLasting = activated.scope === 'workspace'
          return toolAnswer({
            ok: true,
            data: { key: input.key, scope: activated.scope, effectiveFrom: 'next_turn' },
            message: NEXT_TURN_NOTICE + (isLasting ? WORKSPACE_SCOPE_NOTICE : ''),
          })
        },
        { annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true } },
      ),
      declare(
        'deactivate_connector',
        'Take a connector out of the next turn. Without a scope all of its activations here are removed. What the company keeps active stays.',
        { key, scope },
        async (input) => {
          // There is no preview step here. The scope may be missing, and the answer then tells by
          // scope and removedScopes what was affected.
          const request = { ...place(), ...input, actor: storeActor() }
          const { removed, scope: from, removedScopes } = await connectors.deactivateConnector(request)
          // Written also when nothing was removed; the field removed tells the two apart.
          await audit('deactivate_connector', `停用连接器 ${input.key}（${from}）`, {
            key: input.key,
            scope: from,
            removedScopes,
            removed,
          })
          // Having nothing to remove is answered with ok: false instead of an error, so that the
          // data goes along. The text keeps the agent from telling the user that the connector is
          // now off, as it may be active by company policy or another context.
          if (!removed) {
            const error = `没有找到 ${input.key} 的激活记录，它当前并未被激活；请不要告诉用户「已停用」。若它仍在工具列表里，说明是公司策略常驻或由其它上下文激活。`
            return toolAnswer({ ok: false, data: { key: input.key, removed: false }, error })
          }
          const data = {
            key: input.key,
            scope: from,
            removedScopes,
            removed: true,
            effectiveFrom: 'next_turn',
          }
          return toolAnswer({ ok: true, data })
        },
        { annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true } },
      ),
    ].map(answeringFailures)
  }
}

/**
 * Copies the tool and replaces only its handler, so its name, schema and annotations stay as
 * declared.
 */
function answeringFailures(tool: BuiltInTool): BuiltInTool {
  return {
    ...tool,
    async handler(input, extra) {
      try {
        // The await is needed: if the promise were returned as it is, a rejection would pass by
        // the catch.
        return await tool.handler(input, extra)
      } catch (error) {
        // An error with an empty message gets a general text, so the agent is always told
        // something.
        const payload = { ok: false, error: messageOf(error) || '连接器激活工具执行失败' }
        return toolAnswer(payload, { compact: true, textOnly: true, isError: true })
      }
    },
  }
}
