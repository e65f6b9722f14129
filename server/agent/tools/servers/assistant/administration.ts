/*
 * Holds the steps that confirmed tools of the organisation have in common. createAdministration
 * ties them to one server name and to the actor and scope of one run. A tool is made with declare,
 * asks takeApproval, answers with preview as long as there is no approval, and after acting ends
 * with done, which writes the audit entry. findWorkspace also stands on its own, for a list that
 * is already at hand.
 */
import { z } from 'zod'
import { AppError } from '../../../../base/errors.ts'
import type { MivoAuditLogger } from '../../../../office/assistant/index.ts'
import type { Catalogue, Workspace } from '../../../../workspaces/catalogue/index.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import { type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { mcpToolName } from '../../registry/mcpToolName.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'

export interface AdministrationNeeds {
  assistant: { mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  permissions: Pick<
    Confirmations,
    'createConfirmationTool' | 'createTakeApproval' | 'previewAnswer' | 'readConfirmationPlan'
  >
}

/**
 * Derived from the function, so that the wrapped declare keeps the same signature as the one it
 * wraps.
 */
type DeclareTool = ReturnType<Confirmations['createConfirmationTool']>

/** Changes of rules, whoever is to follow them. */
export const directiveChanges = {
  changes: z
    .array(
      z.object({
        op: z.enum(['add', 'update', 'remove']),
        id: z.string().describe('A short name of the rule, in small letters, digits and hyphens'),
        content: z.string().optional().describe('The rule; not for remove'),
      }),
    )
    .min(1),
  origin: z.string().optional().describe('Where the rules come from'),
}

/** What the servers share with which the assistant runs the organisation. Nobody else may use them. */
export function createAdministration(
  needs: AdministrationNeeds,
  { server, kind }: { server: string; kind: string },
  { actor, scope }: Pick<ToolServerRun, 'actor' | 'scope'>,
) {
  const declareTool = needs.permissions.createConfirmationTool({ server, actor })

  const declare: DeclareTool = <Input extends z.ZodRawShape>(
    ...[name, description, schema, handler, options]: Parameters<typeof declareTool<Input>>
  ) =>
    declareTool<Input>(
      name,
      description,
      schema,
      async (input, extra) => {
        // Checked when the handler runs, not when the tool is declared. Both conditions are
        // needed: the assistant itself is refused outside the system scope.
        if (actor.type === 'mivo' && scope.type === 'system') return handler(input, extra)
        const message = `This ${kind} tool is only available to Oza system scope`
        throw new AppError('ASSISTANT_ONLY', message, { statusCode: 403 })
      },
      options,
    )

  /** What the user has agreed to, of the call that is being carried out. */
  const planOf = (tool: string, input: Record<string, unknown>) =>
    needs.permissions.readConfirmationPlan({
      input,
      toolName: mcpToolName(server, tool),
      context: actor.confirmationContext,
      states: ['executing'],
    })

  return {
    declare,
    takeApproval: needs.permissions.createTakeApproval(server, actor),
    planOf,
    /** The id of the previewed plan stands in the confirmation, too, should the call not repeat it. */
    agreedPlanId(tool: string, input: { planId?: string | undefined } & Record<string, unknown>): string {
      const { echo } = planOf(tool, input)
      // The input goes first; the confirmation is asked only if planId is missing, not if it is an
      // empty text. With a string in neither place the call ends with 400.
      const agreed = input.planId ?? echo.planId
      if (typeof agreed === 'string') return agreed
      throw new AppError('PLAN_ID_REQUIRED', '请回传已预览的 planId', { statusCode: 400 })
    },
    preview: needs.permissions.previewAnswer,
    /** Who does it, for the organisation's records. */
    by: { actor: actor.userId },
    // The catalogue is asked at each call and with the user's id, so a name is only looked for in
    // the list made for that user.
    findWorkspace: async (given: string) =>
      findWorkspace(await needs.catalogue.listProjectsMetadata(actor.userId), given),

    /** The answer of a call that was carried out, which is written down. */
    async done(
      tool: string,
      summary: string,
      metadata: Record<string, unknown>,
      data: object,
      beside: object = {},
    ): Promise<ToolAnswer> {
      const operationImpact = getSystemToolMetadata(server, tool)?.audit.operationImpact
      // A tool that only reads, or that the registry doesn't know, is noted without an
      // operationImpact.
      const isChange = operationImpact && operationImpact !== 'read_only'
      // Awaited before the answer: if the note is rejected, the caller gets no ok, although the
      // work is done by then.
      await needs.assistant.mivoAuditLogger.note({
        action: `tool_${tool}`,
        actor: actor.userId,
        scope: 'mivo',
        summary,
        metadata: { ...metadata, ...(isChange && { operationImpact }) },
      })
      // The fields of beside stand next to data, not within it.
      return toolAnswer({ ok: true, data, ...beside })
    },
  }
}

/** People name workspaces as they like, also after another one's key. */
export function findWorkspace(workspaces: readonly Workspace[], given: string): Workspace {
  // One field is compared for all workspaces before the next is tried, so a key wins over an id
  // and an id over a display name. "w-b" finds the workspace with this key, even if another is
  // displayed as "w-b".
  for (const field of ['name', 'id', 'displayName'] as const) {
    const found = workspaces.filter((workspace) => workspace[field] === given)
    if (found.length === 1) return found[0]!
    // Several hits end the search, without a look at the remaining fields. The message names the
    // keys because they are compared first when the caller tries again.
    if (found.length > 1) {
      const keys = found.map(({ name }) => name).join(', ')
      const message = `Several workspaces are called ${given}. Use one of these instead: ${keys}`
      throw new AppError('WORKSPACE_AMBIGUOUS', message, { statusCode: 409 })
    }
  }
  // The comparison is exact, so other capitals or a stray space also end here.
  throw new AppError('WORKSPACE_NOT_FOUND', `Workspace not found: ${given}`, { statusCode: 404 })
}
