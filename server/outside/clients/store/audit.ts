/*
 * Writes rows to client_audit_logs and clears out a workspace's old ones. An entry brings no time
 * with it; the deletion goes by the row's created_at, so the cutoff is first put into the text
 * form in which that column can be compared.
 */
import { insertRow, type Prepare } from '../../../base/data/preparedStatements.ts'
import { toStored } from './times.ts'

export interface ClientAuditEntry {
  requestId: string
  workspaceId: string
  keyId: number
  endpoint: string
  method: string
  statusCode: number
  clientId: string | null
  deviceId: string | null
  ip: string | null
  userAgent: string | null
}

export type ClientAudit = ReturnType<typeof createClientAudit>

/** Who has asked for what, and how that ended. */
export function createClientAudit(prepare: Prepare) {
  return {
    recordClientAuditLog(entry: ClientAuditEntry): void {
      insertRow(prepare, 'client_audit_logs', {
        request_id: entry.requestId,
        workspace_id: entry.workspaceId,
        key_id: entry.keyId,
        endpoint: entry.endpoint,
        method: entry.method,
        status_code: entry.statusCode,
        client_id: entry.clientId,
        device_id: entry.deviceId,
        ip: entry.ip,
        user_agent: entry.userAgent,
      })
    },
    // Takes milliseconds and drops the fraction: 1500 becomes '1970-01-01 00:00:01', and a row of
    // exactly that second goes too.
    forgetAuditBefore: (workspaceId: string, cutoff: number): void =>
      void prepare('DELETE FROM client_audit_logs WHERE workspace_id = ? AND created_at <= ?').run(
        workspaceId,
        toStored(cutoff),
      ),
  }
}
