import { type ToolAnswer, toolAnswer } from '../../tools/builtInTool.ts'
import type { Tools } from '../../tools/index.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { ToolInput } from '../approval/toolInput.ts'
import {
  type ConfirmationTokens,
  confirmationInstruction,
  isProductConfirmationPreview,
} from './confirmationTokens.ts'

/**
 * What the handler of a gated tool asks right before it changes something: whether this very call was approved.
 * A yes uses the approval up. Everything else, a made-up token too, only earns another preview.
 */
export type TakeApproval = (toolName: string, input: ToolInput) => boolean

export function createTakeApproval(
  needs: { tools: Pick<Tools, 'getSystemToolMetadata'> },
  tokens: Pick<ConfirmationTokens, 'validateProductConfirmationToken'>,
  server: string,
  actor: { readonly conversationId?: string | null },
): TakeApproval {
  return (toolName, input) =>
    !isProductConfirmationPreview({
      input,
      confirmationMode: needs.tools.getSystemToolMetadata(server, toolName)?.audit.confirmationMode,
    }) &&
    tokens.validateProductConfirmationToken({
      token: input.confirmationToken || input.confirmationId,
      toolName: mcpToolName(server, toolName),
      input,
      conversationId: actor.conversationId ?? null,
    })
}

const MESSAGE = confirmationInstruction()

/** What a gated tool answers while nobody has approved the call. `data` is the same for an unchanged target. */
export function previewAnswer(data: Record<string, unknown>, message = MESSAGE): ToolAnswer {
  return toolAnswer({
    ok: true,
    executed: false,
    stage: 'preview',
    requiresConfirmation: true,
    data: { ...data, message },
  })
}
