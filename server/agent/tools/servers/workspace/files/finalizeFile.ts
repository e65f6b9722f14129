/*
 * Turns a found file into either a preview of its signing or a signed version. Each call first
 * asks whether an approval can be taken for its input; without one it only prepares and describes.
 * With one, it reads the approved plan, prepares exactly the version named there and commits it
 * with the person, the plan and the conversation. Preview and signing share the same request, so
 * both look at the same file for the same organisation.
 */
import type { PreparedFinalization, Versions } from '../../../../../records/versions/index.ts'
import type { Confirmations, ToolInput } from '../../../../permissions/index.ts'
import type { ToolServerActor } from '../../../../runs/index.ts'
import { type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import { mcpToolName } from '../../../registry/mcpToolName.ts'
import type { FoundFile } from './findFile.ts'

export interface FinalizeFileNeeds {
  versions: Pick<Versions, 'buildFinalizeSummaryLine' | 'commitFinalize' | 'prepareFinalize'>
  permissions: Pick<Confirmations, 'createTakeApproval' | 'readConfirmationPlan'>
}

export const FINALIZE = 'finalize_file'
const SERVER = 'workspace-files'
const FINGERPRINT_LENGTH = 12

/** Previews what signing a file would mean, or signs it when a person has approved exactly that. */
export function createFinalizeFile(needs: FinalizeFileNeeds, actor: ToolServerActor) {
  const takeApproval = needs.permissions.createTakeApproval(SERVER, actor)

  return async (
    { file, workspacePath, ctx }: FoundFile,
    input: ToolInput & { note?: string | undefined },
  ): Promise<ToolAnswer> => {
    const { versions, permissions } = needs
    const request = {
      fileId: file.id,
      workspaceId: file.workspaceId,
      workspacePath,
      orgId: ctx.ownerOrgId,
      ctx,
    }
    // Whether to sign hangs on the approval alone. `dryRun: false` in the input without an
    // approval still ends in a preview.
    if (!takeApproval(FINALIZE, input)) return preview(await versions.prepareFinalize(request))

    const plan = permissions.readConfirmationPlan({
      input,
      toolName: mcpToolName(SERVER, FINALIZE),
      context: actor.confirmationContext,
      states: ['executing'],
    })
    // Who signs comes from the run's actor, never from the tool's input, so the model can't name
    // somebody else.
    const { userId, employeeId } = actor
    const { conversationId } = ctx
    const { runId, confirmationPlanId } = plan
    // Naming the version keeps a change of the last moment from being signed unseen.
    const prepared = await versions.prepareFinalize({ ...request, version: Number(plan.summary.version) })
    // A note of nothing but spaces is stored as null, like a missing one.
    const { version, cite, stored, corrected } = await versions.commitFinalize({
      prepared,
      workspacePath,
      note: input.note?.trim() || null,
      confirmedBy: `user:${userId}`,
      confirmationRef: confirmationPlanId,
      provenance: { employeeId, runId, conversationId },
      auditContext: { channel: 'agent-tool', sessionActor: { userId, employeeId, conversationId } },
    })
    const message = `已定稿：第 ${version} 版。以后引用这份文件时用 data.cite；之后再改是新的草稿，要再定稿才算数。`
    return toolAnswer({ ok: true, executed: true, data: { version, cite, stored, corrected }, message })
  }

  function preview(prepared: PreparedFinalization): ToolAnswer {
    const { file, version, previous } = prepared
    const { contentHash } = version
    // Without an earlier final version the left side is undefined and this is false. With version
    // 1 final and current it is true, so no confirmation is asked for and the summary line becomes
    // the message. Once the file is at version 2 it is false again, and `previousFinalized` tells
    // 1.
    const alreadyFinalized = previous?.version === version.version
    const summaryLine = needs.versions.buildFinalizeSummaryLine(prepared)
    return toolAnswer({
      ok: true,
      executed: false,
      stage: 'preview',
      requiresConfirmation: !alreadyFinalized,
      data: {
        action: FINALIZE,
        name: file.name,
        version: version.version,
        contentHash,
        fingerprint: contentHash.slice(0, FINGERPRINT_LENGTH),
        previousFinalized: previous?.version ?? null,
        ...(alreadyFinalized && { alreadyFinalized }),
        summaryLine,
      },
      ...(alreadyFinalized && { message: summaryLine }),
    })
  }
}
