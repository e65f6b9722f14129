/*
 * Turns loosely shaped requests, decisions and events into records with fixed fields. Each method
 * reads its input through fieldsOf and answers null when the one field it can't do without is
 * falsy. The methods share no state, so their order doesn't matter.
 */
import {
  createPermissionDecision,
  type PermissionDecision,
} from '../../../permissions/approval/permissionRecords.ts'
import { fieldsOf } from '../fieldsOf.ts'

/** The engine's own records in the terms of the permission layer; null for what isn't one. */
export interface EngineRecords {
  normalizeEngineRequest(input: { rawRequest?: unknown; context?: unknown }): EngineRequest | null
  normalizeEngineDecision(input: { rawDecision?: unknown }): PermissionDecision | null
  normalizeEngineEvent(input: { rawEvent?: unknown; context?: unknown }): EngineEvent | null
}

export interface EngineRequest {
  requestId: unknown
  engine: 'claude'
  capability: null
  toolName: unknown
  input: unknown
  source: 'engine-request'
  metadata: { context: unknown }
}

export interface EngineEvent {
  eventType: unknown
  engine: 'claude'
  occurredAt: string
  metadata: { context: unknown; rawEvent: unknown }
}

export const engineRecords: EngineRecords = {
  normalizeEngineRequest({ rawRequest, context }) {
    const raw = fieldsOf(rawRequest)
    const toolName = raw.toolName ?? raw.tool_name
    if (!toolName) return null
    // The camelCase spelling wins where both are present. A missing id becomes null and missing
    // input becomes {}, so the tool name alone decides whether there is a request.
    return {
      requestId: raw.toolUseID ?? raw.tool_use_id ?? raw.id ?? null,
      engine: 'claude',
      capability: null,
      toolName,
      input: raw.input ?? raw.tool_input ?? {},
      source: 'engine-request',
      metadata: { context },
    }
  },

  normalizeEngineDecision({ rawDecision }) {
    const raw = fieldsOf(rawDecision)
    if (!raw.behavior) return null
    // Whatever isn't exactly "allow" denies, so an unfamiliar behavior never grants anything.
    return createPermissionDecision({
      decision: raw.behavior === 'allow' ? 'allow' : 'deny',
      source: 'engine-request',
      reason: String(raw.message ?? raw.reason ?? ''),
      metadata: { rawDecision },
    })
  },

  normalizeEngineEvent({ rawEvent, context }) {
    const { type } = fieldsOf(rawEvent)
    if (!type) return null
    // The time is that of this call; a timestamp within the event stays in rawEvent.
    return {
      eventType: type,
      engine: 'claude',
      occurredAt: new Date().toISOString(),
      metadata: { context, rawEvent },
    }
  },
}
