import type { ToolInput } from '../../../permissions/approval/toolInput.ts'
import { confirmationInstruction } from '../../../permissions/confirmation/confirmationInstruction.ts'
import {
  type ConfirmationTokens,
  isProductConfirmationPreview,
} from '../../../permissions/confirmation/confirmationTokens.ts'
import { type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { mcpToolName } from '../../registry/mcpToolName.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'

export interface GatedToolNeeds {
  permissions: Pick<ConfirmationTokens, 'validateProductConfirmationToken'>
}

/**
 * What the handler of a gated tool asks right before it changes something: whether this very call was approved.
 * A yes uses the approval up. Everything else, a made-up token too, only earns another preview.
 */
export function createTakeApproval(
  needs: GatedToolNeeds,
  server: string,
  actor: { readonly conversationId: string | null },
): (toolName: string, input: ToolInput) => boolean {
  return (toolName, input) =>
    !isProductConfirmationPreview({
      input,
      confirmationMode: getSystemToolMetadata(server, toolName)?.audit.confirmationMode,
    }) &&
    needs.permissions.validateProductConfirmationToken({
      token: input.confirmationToken || input.confirmationId,
      toolName: mcpToolName(server, toolName),
      input,
      conversationId: actor.conversationId,
    })
}

const MESSAGE = confirmationInstruction()

/** What a gated tool answers while nobody has approved the call. `data` is the same for an unchanged target. */
export function previewAnswer(data: Record<string, unknown>, message = MESSAGE): ToolAnswer {
  return toolAnswer({
    ...{ ok: true, executed: false, stage: 'preview', requiresConfirmation: true },
    data: { ...data, message },
  })
}
