import { isRecord } from '../../../../contracts/isRecord.ts'
import type { RatchetRule } from '../../intents/projection/intentProjection.ts'
import { buildRuntimeHint, fileEvidence, type RuntimeHint } from '../../intents/runtimeHints.ts'
import type { RunChannel } from '../allowedTools.ts'
import type { RuntimeToolProjection } from './runtimeToolProjection.ts'

export interface RatchetNeeds {
  intents: { listIntentRatchetRules(): readonly RatchetRule[] }
  permissions: { isUntrustedExternalChannel(run: RunChannel): boolean }
}

/**
 * The intents whose tool packs stay mounted in the conversation's later runs: those that this run has earned
 * and the conversation doesn't hold yet. Null when there are none.
 */
export function extractIntentRatchetHints(
  needs: RatchetNeeds,
  projection: RuntimeToolProjection,
  existingHints: Record<string, unknown> | null | undefined,
  run: RunChannel,
): Record<string, RuntimeHint> | null {
  // An outsider's words must not widen the tools of later runs.
  if (needs.permissions.isUntrustedExternalChannel(run)) return null
  const at = new Date()
  const hints: Record<string, RuntimeHint> = {}
  for (const { key, excludeMatchedBy } of needs.intents.listIntentRatchetRules()) {
    const field = projection[key]
    const kept = existingHints?.[key]
    if (!isRecord(field) || (isRecord(kept) && kept.availableNextRun === true)) continue
    const matchedBy = textOr(field.matchedBy, 'keyword_intent')
    if (excludeMatchedBy.includes(matchedBy)) continue
    hints[key] = buildRuntimeHint(key, {
      matchedBy,
      reason: textOr(field.reason, `${key} intent matched in a previous run`),
      evidence: fileEvidence(field),
      at,
    })
  }
  return Object.keys(hints).length > 0 ? hints : null
}

function textOr(value: unknown, otherwise: string): string {
  return typeof value === 'string' && value !== '' ? value : otherwise
}
