/*
 * Turns an untyped payload into the sources, regions and items of a workbench, or throws a refusal
 * that names the field at fault. Sources come first, then regions, then items, because each may
 * point only to ids of those before it. Wrong references and missing required texts are refused,
 * while many optional fields fall back to null or a default.
 */
import { isJsonObject, type JsonRecord } from '../../../../base/data/jsonValues.ts'
import {
  type EvidenceSource,
  knownEvidenceId,
  normalizeEvidenceSources,
  normalizeRegions,
  type Region,
} from '../evidenceSources.ts'
import {
  assertUniqueIds,
  numberField,
  recordsOf,
  refuseFor,
  requiredText,
  textField,
} from '../payloadFields.ts'

/**
 * The suppressing pattern in evidenceWorkspace.ts spells this name out and has to change with it.
 */
export const EVIDENCE_WORKSPACE = 'evidence.workspace'

/**
 * Whatever is not "normal" counts as a suspect.
 */
export type Severity = 'normal' | 'warning' | 'error'

/** A value that was extracted, beside what was read on the original. */
export interface EvidenceItem {
  id: string
  kind: 'field'
  evidenceId: string
  label: string
  value: string
  sourceText: string
  /**
   * From 0 to 1, or null when no number was given.
   */
  confidence: number | null
  severity: Severity
  reason: string | null
  regionId: string | null
  documentOrder: number
  /** A regular expression of which the value has to contain a match. */
  pattern: string | null
  expectedLength: number | null
  editable: boolean
}

export interface EvidencePayload {
  mode: 'gate' | 'async'
  evidenceSources: EvidenceSource[]
  items: EvidenceItem[]
  regions: Region[]
}

const MOST_SOURCES = 50
const MOST_ITEMS = 500

/**
 * Makes the error but doesn't throw it, so each use here needs its own throw; the shared helpers
 * receive it to refuse with the same code.
 */
const refuse = refuseFor(EVIDENCE_WORKSPACE, 'EVIDENCE_WORKSPACE_INVALID_PAYLOAD')

export function normalizeEvidencePayload(payload: unknown): EvidencePayload {
  if (!isJsonObject(payload)) {
    throw refuse('source.data must be an object with { evidenceSources, items, regions }')
  }
  if (!Array.isArray(payload.evidenceSources) || payload.evidenceSources.length === 0) {
    throw refuse('evidenceSources must contain at least one source (image or PDF)')
  }
  const evidenceSources = normalizeEvidenceSources(payload.evidenceSources, refuse, { max: MOST_SOURCES })
  const regions = normalizeRegions(payload.regions, evidenceSources, refuse)
  if (!Array.isArray(payload.items) || payload.items.length === 0) {
    throw refuse('items must contain at least one extracted field to verify')
  }
  // Built from the normalized ids, so that references are compared with the form in which ids are
  // kept.
  const known = {
    sources: new Set(evidenceSources.map(({ id }) => id)),
    regions: new Set(regions.map(({ id }) => id)),
  }
  const items = recordsOf(payload.items, 'items', refuse, { max: MOST_ITEMS, noun: 'item' }).map(
    (item, index) => normalizeItem(item, index, known),
  )
  assertUniqueIds(items, 'items', refuse)
  // Only the exact word "gate" makes the bench wait for the user; a missing or misspelt mode means
  // "async".
  return { mode: payload.mode === 'gate' ? 'gate' : 'async', evidenceSources, items, regions }
}

function normalizeItem(
  item: JsonRecord,
  index: number,
  known: { sources: ReadonlySet<string>; regions: ReadonlySet<string> },
): EvidenceItem {
  // Leads the messages, as in: items[0].regionId "x" does not match any regions[].id.
  const field = `items[${index}]`
  const id = requiredText(item.id, `${field}.id`, refuse)
  const evidenceId = knownEvidenceId(item, field, known.sources, refuse)
  const regionId = textField(item.regionId).trim()
  // A region is optional: a blank id becomes null below, but one that is named has to exist.
  if (regionId && !known.regions.has(regionId)) {
    throw refuse(`${field}.regionId "${regionId}" does not match any regions[].id`)
  }
  // An unknown severity such as "critical" becomes "normal". A documentOrder of 0 is kept, since
  // only null gives way to the index, and an item is editable unless it says exactly false.
  return {
    id,
    kind: 'field',
    evidenceId,
    label: requiredText(item.label, `${field}.label`, refuse),
    value: textField(item.value),
    sourceText: textField(item.sourceText),
    confidence: confidenceOf(item.confidence),
    severity: item.severity === 'warning' || item.severity === 'error' ? item.severity : 'normal',
    reason: textField(item.reason, 500) || null,
    regionId: regionId || null,
    documentOrder: numberField(item.documentOrder) ?? index,
    pattern: textField(item.pattern, 200) || null,
    expectedLength: numberField(item.expectedLength),
    editable: item.editable !== false,
  }
}

/** Some tools tell it in percent. */
function confidenceOf(value: unknown): number | null {
  const confidence = numberField(value)
  if (confidence === null) return null
  // 70 becomes 0.7 and 0.9 stays. Exactly 1 means full confidence, not one percent. What is still
  // outside is cut: 250 ends at 1, and -3 at 0.
  return Math.min(1, Math.max(0, confidence > 1 ? confidence / 100 : confidence))
}
