/*
 * Completes an audit event with the ids of its run and waits until the permission audit has taken
 * it.
 */
import type { createPermissionAudit } from '../../../permissions/index.ts'
import type { RunState } from '../../types.ts'

export interface AuditNeeds {
  permissions: Pick<ReturnType<typeof createPermissionAudit>, 'auditPermissionEvent'>
}

type Fields = Parameters<AuditNeeds['permissions']['auditPermissionEvent']>[0]

/** Writes down what became of a tool call, and in which run. */
export async function auditToolCall(needs: AuditNeeds, run: RunState, fields: Fields): Promise<void> {
  const { request, runtime30, conversationId, approvalPreset } = run
  // The event's fields are spread after the ids and may replace them. Metadata is merged instead,
  // so the approval preset stays unless the event sets its own.
  await needs.permissions.auditPermissionEvent({
    requestId: request.clientRequestId ?? null,
    conversationId,
    workspaceId: request.projectName ?? null,
    runId: runtime30.preflight?.runId ?? request.runId ?? null,
    ...fields,
    metadata: { approvalPreset, ...fields.metadata },
  })
}
