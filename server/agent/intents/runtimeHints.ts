import { isRecord } from '../../../contracts/isRecord.ts'
import { isText } from './ladder/intentInputs.ts'

/** Says that the tools of one intent stay available for the rest of a conversation. */
export interface RuntimeHint {
  availableNextRun: true
  /** Where the hint comes from. */
  matchedBy: string
  reason: string | null
  evidence?: Record<string, unknown>
  /** Copies from the evidence, for readers that are older than it. */
  matchedFiles?: unknown[]
  matchedExtensions?: unknown[]
  /** Only on stored hints. Nothing reads it but people: equal hints have to give equal prompts. */
  updatedAt?: string
}

const FILE_LISTS = ['matchedFiles', 'matchedExtensions'] as const

/** Every writer is code of ours, so a missing key or source is a mistake that has to show at once. */
export function buildRuntimeHint(
  key: string,
  fields: {
    matchedBy: string
    reason?: string | null | undefined
    evidence?: object | null | undefined
    /** Now, unless given; null for a hint that isn't stored. */
    at?: Date | string | null
  },
): RuntimeHint {
  const { matchedBy, reason, evidence } = fields
  if (!isText(key)) throw new TypeError('[runtimeHints] buildRuntimeHint 需要意图 key')
  if (!isText(matchedBy)) throw new TypeError(`[runtimeHints] ${key} 的 hint 缺 matchedBy`)
  const at = 'at' in fields ? fields.at : new Date()
  return {
    availableNextRun: true,
    matchedBy,
    reason: reason || null,
    ...(isRecord(evidence) && Object.keys(evidence).length > 0
      ? { evidence: { ...evidence }, ...fileEvidence(evidence) }
      : {}),
    ...(at && { updatedAt: at instanceof Date ? at.toISOString() : at }),
  }
}

/** Copies of the file lists that a view or a hint holds. */
export function fileEvidence(source: unknown): { matchedFiles?: unknown[]; matchedExtensions?: unknown[] } {
  if (!isRecord(source)) return {}
  const lists = FILE_LISTS.map((name) => [name, source[name]] as const)
  return Object.fromEntries(lists.flatMap(([name, list]) => (Array.isArray(list) ? [[name, [...list]]] : [])))
}

/** The shape of hints as it may stand in a log: without file names and times. */
export function describeRuntimeHints(runtimeHints: unknown): Record<string, Record<string, unknown>> {
  if (!isRecord(runtimeHints)) return {}
  return Object.fromEntries(Object.entries(runtimeHints).map(([key, hint]) => [key, describeHint(hint)]))
}

/** One line of JSON, in which a console shortens nothing. */
export function formatRuntimeHintsForLog(runtimeHints: unknown): string {
  return JSON.stringify(describeRuntimeHints(runtimeHints))
}

function describeHint(hint: unknown): Record<string, unknown> {
  if (!isRecord(hint)) return { legacyValueType: hint === null ? 'null' : typeof hint }
  const { matchedBy = null, reason = null, evidence } = hint
  const shape = { matchedBy, reason, fields: Object.keys(hint).sort() }
  if (!isRecord(evidence)) return shape
  const { ruleId, recommendedTool, matchedExtensions, matchedFiles } = evidence
  return {
    ...shape,
    evidenceFields: Object.keys(evidence).sort(),
    ...(typeof ruleId === 'string' && { ruleId }),
    ...(typeof recommendedTool === 'string' && { recommendedTool }),
    ...(Array.isArray(matchedExtensions) && { matchedExtensions: [...matchedExtensions] }),
    ...(Array.isArray(matchedFiles) && { matchedFileCount: matchedFiles.length }),
  }
}
