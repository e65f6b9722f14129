import { randomBytes } from 'node:crypto'
import { appendFile, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { redact } from '../../../base/text/redaction.ts'

/** One thing that happened to a permission: asked, refused, settled. */
interface PermissionAuditEvent {
  id: string
  eventType: string
  requestId: string | null
  conversationId: string | null
  workspaceId: string | null
  runId: string | null
  engine: string
  decision: 'allow' | 'deny' | 'ask' | null
  /** Who decided. */
  source: string | null
  toolName: string | null
  reason: string | null
  /** Small flat values, so that events can be counted by them. */
  metadata: Record<string, unknown>
  occurredAt: string
}

type EventFields = Partial<Omit<PermissionAuditEvent, 'id' | 'occurredAt'>>

function createPermissionAuditEvent({
  eventType = '',
  requestId = null,
  conversationId = null,
  workspaceId = null,
  runId = null,
  engine = 'claude',
  decision = null,
  source = null,
  toolName = null,
  reason = null,
  metadata = {},
}: EventFields): PermissionAuditEvent {
  return {
    id: `perm_audit_${Date.now()}_${randomBytes(3).toString('hex')}`,
    eventType,
    requestId,
    conversationId,
    workspaceId,
    runId,
    engine,
    decision,
    source,
    toolName,
    reason,
    // A refused command may carry a login.
    metadata: redact(metadata) as Record<string, unknown>,
    occurredAt: new Date().toISOString(),
  }
}

export const permissionAuditPath = (env: Environment) =>
  join(env.paths.getSystemDir(), 'audit', 'permission-events.jsonl')

export function createPermissionAudit(env: Environment) {
  /** Appends one line; null for an event without a type. */
  async function recordPermissionAuditEvent(
    event: PermissionAuditEvent,
  ): Promise<PermissionAuditEvent | null> {
    if (!event.eventType) return null
    const path = permissionAuditPath(env)
    await mkdir(dirname(path), { recursive: true })
    await appendFile(path, `${JSON.stringify(event)}\n`)
    return event
  }

  return {
    /** Never fails: a line that can't be written costs the line, not the decision. */
    async auditPermissionEvent(fields: EventFields): Promise<PermissionAuditEvent | null> {
      try {
        return await recordPermissionAuditEvent(createPermissionAuditEvent(fields))
      } catch (error) {
        env.log.warn('[PermissionAudit] Failed to record event', {
          eventType: fields.eventType,
          error: messageOf(error),
        })
        return null
      }
    },
  }
}
