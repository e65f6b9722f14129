/*
 * Turns the untyped data of a finding review into one checked payload, or throws at the first
 * thing that can't be accepted. Evidence sources, regions, structured views and subjects are read
 * before the findings, because each finding is resolved against them. There are two ways to
 * object: `refuse` builds an error for the caller to throw, while `warn` adds to one list that
 * travels with the result and lets the work go on. The reading of the dedupe key stands apart, so
 * that it can be had without normalizing the whole payload.
 */
import { isJsonObject, type JsonRecord, recordOf } from '../../../../base/data/jsonValues.ts'
import {
  type EvidenceSource,
  normalizeEvidenceSources,
  normalizeRegions,
  type Region,
} from '../evidenceSources.ts'
import { assertUniqueIds, recordsOf, refuseFor, requiredText, textField } from '../payloadFields.ts'
import { type LedgerSink, normalizeLedgerSink } from './ledgerSink.ts'
import { VERDICTS, type VerdictValue } from './verdicts.ts'

/**
 * Also the artifact type that a saved board gets when its artifact names none.
 */
export const FINDING_REVIEW = 'evidence.finding-review'

export interface Subject {
  id: string
  label: string
  externalUrl: string | null
  meta: JsonRecord
}

/**
 * `rowLabels` is absent when the input gave no array, and empty when it gave one of which no label
 * matched a row.
 */
interface EvidenceLink {
  evidenceId: string
  regionId: string | null
  quote: string
  explanation?: string
  rowLabels?: string[]
}

/**
 * After normalizing, `subjectId` is either the id of a subject in the same payload or null, which
 * means ungrouped.
 */
export interface Finding {
  id: string
  subjectId: string | null
  code: string
  severity: 'error' | 'warning' | 'info'
  label: string
  detail: string
  copyText: string
  evidenceLinks: EvidenceLink[]
  comparison?: { label: string; actual: string; expected: string }[]
}

export interface ResolutionOption {
  id: string
  label: string
}

interface StructuredView {
  evidenceId: string
  rows: { label: string; value: string }[]
}

export interface Warning {
  code: string
  message: string
}

/**
 * References between the lists are settled by the time this exists: one that pointed nowhere is
 * null or gone, with its trace in `warnings`. The exception is `rowLabels`, where unmatched labels
 * go without a warning.
 */
export interface FindingReviewPayload {
  mode: 'gate' | 'async'
  dedupeKey: string | null
  resolutionPrompt: 'after' | 'inline'
  disclaimer: string
  verdictLabels: Partial<Record<VerdictValue, string>> | null
  ledgerSink: LedgerSink | null
  subjects: Subject[]
  findings: Finding[]
  evidenceSources: EvidenceSource[]
  structuredViews: StructuredView[]
  resolutionOptions: ResolutionOption[]
  regions: Region[]
  warnings: Warning[]
}

/**
 * `rows` counts for one view and `comparison` for one finding; the others count for the whole
 * payload.
 */
const MOST = {
  subjects: 500,
  findings: 500,
  sources: 200,
  views: 200,
  rows: 200,
  options: 50,
  comparison: 100,
}
const KEY_LIMIT = 200
/**
 * Looks at the ending alone, in any case: "scan.PDF" passes, "scan.pdf?page=1" doesn't. The
 * content of the file is not read.
 */
const RENDERABLE = /\.(?:png|jpe?g|webp|gif|bmp|pdf)$/i
const DISCLAIMER = '这里的判定只是核实记录，处置动作与责任仍在源系统。'

/**
 * Only makes the error. A call without `throw` in front of it would let the bad input through.
 */
const refuse = refuseFor(FINDING_REVIEW, 'FINDING_REVIEW_INVALID_PAYLOAD')

/**
 * Takes a batch of findings as it is: only what makes it incomplete is refused. What points nowhere is taken out, and
 * the warnings say so.
 */
export function normalizeFindingReviewPayload(payload: unknown): FindingReviewPayload {
  if (!isJsonObject(payload))
    throw refuse('source.data must be an object with { findings, subjects, evidenceSources }')
  // One array for the whole run, also filled by the ledger sink while the result is being put
  // together. It has to be returned itself, since a copy taken earlier would miss those entries.
  const warnings: Warning[] = []
  const warn = (code: string, message: string) => void warnings.push({ code, message })
  // Comes before the lists, so a bad key or a refresh without one is reported first. Whether to
  // refresh is not part of the payload and is dropped here.
  const { dedupeKey } = normalizeDedupeDirective(payload)

  const evidenceSources = normalizeEvidenceSources(payload.evidenceSources, refuse, {
    max: MOST.sources,
    assertPath: assertRenderable,
  })
  const sourceIds = new Set(evidenceSources.map(({ id }) => id))
  // Needs the normalized sources, so it can't move above them.
  const regions = normalizeRegions(payload.regions, evidenceSources, refuse)
  const structuredViews = normalizeViews(payload.structuredViews, sourceIds, warn)
  const subjects = normalizeSubjects(payload.subjects)
  if (!Array.isArray(payload.findings) || payload.findings.length === 0) {
    throw refuse('findings must contain at least one finding to review')
  }
  const findings = recordsOf(payload.findings, 'findings', refuse, {
    max: MOST.findings,
    noun: 'finding',
  }).map((entry, index) =>
    normalizeFinding(entry, `findings[${index}]`, { subjects, sourceIds, regions, structuredViews, warn }),
  )
  // A board keeps its verdicts by finding id, so two findings with one id would share a single
  // decision.
  assertUniqueIds(findings, 'findings', refuse)

  // Unknown choices fall back instead of failing: any mode but "gate" becomes "async", and any
  // prompt but "inline" becomes "after".
  return {
    mode: payload.mode === 'gate' ? 'gate' : 'async',
    dedupeKey,
    resolutionPrompt: payload.resolutionPrompt === 'inline' ? 'inline' : 'after',
    disclaimer: textField(payload.disclaimer) || DISCLAIMER,
    verdictLabels: normalizeVerdictLabels(payload.verdictLabels),
    ledgerSink: normalizeLedgerSink(payload.ledgerSink, warn),
    subjects,
    findings,
    evidenceSources,
    structuredViews,
    resolutionOptions: normalizeOptions(payload.resolutionOptions),
    regions,
    warnings,
  }
}

/** Which batch a payload says that it is, and whether its board shall get the new data. */
export function normalizeDedupeDirective(payload: unknown): { dedupeKey: string | null; refresh: boolean } {
  const { dedupeKey: given, refresh } = recordOf(payload)
  let dedupeKey: string | null = null
  // An empty string counts as no key, just as null does.
  if (given !== undefined && given !== null && given !== '') {
    if (typeof given !== 'string' && typeof given !== 'number') {
      throw refuse(
        'dedupeKey must be an opaque string identifying this review batch (e.g. "<scenario>/<period>/<batch-id>"), not an object or array — the platform only compares it for equality, it never parses it',
      )
    }
    // A number becomes its text, so 42 and "42" name the same batch. A key of blanks gets past the
    // test above, is trimmed to nothing here and is then refused.
    dedupeKey = textField(String(given).trim(), KEY_LIMIT)
    if (dedupeKey === '') {
      throw refuse(
        'dedupeKey must be a non-empty string when present — omit the field entirely if this batch has no stable identity (then every create makes a new workbench, which is the old behaviour)',
      )
    }
  }
  if (refresh === true && dedupeKey === null) {
    throw refuse(
      'refresh:true needs a dedupeKey — without one there is no existing workbench to refresh and this call would silently create a second one. Pass the same dedupeKey you used when creating the batch, or drop refresh.',
    )
  }
  return { dedupeKey, refresh: refresh === true }
}

function assertRenderable(path: string, field: string): void {
  if (RENDERABLE.test(path)) return
  throw refuse(
    `${field} "${path}" is not a renderable evidence format — evidence must be an image (.png/.jpg/.jpeg/.webp/.gif/.bmp) or a PDF (.pdf). Rasterize other formats (OFD e-invoices, DOCX, HTML, ...) to PNG first — one PNG per page, one evidenceSources entry per page — and pass the PNG path here.`,
  )
}

type Warn = (code: string, message: string) => void

/**
 * The order of the checks matters: a view of unknown evidence is dropped before its rows or a
 * duplicate are looked at, so it can't make the whole payload fail.
 */
function normalizeViews(value: unknown, sourceIds: ReadonlySet<string>, warn: Warn): StructuredView[] {
  const views: StructuredView[] = []
  const entries = recordsOf(value, 'structuredViews', refuse, { max: MOST.views, noun: 'view' })
  for (const [index, entry] of entries.entries()) {
    const field = `structuredViews[${index}]`
    const evidenceId = requiredText(entry.evidenceId, `${field}.evidenceId`, refuse)
    if (!sourceIds.has(evidenceId)) {
      warn('dangling_structured_view', `${field} references unknown evidence "${evidenceId}" and was dropped`)
      continue
    }
    // Links look up the view of their evidence with `find`, so a second one would never be
    // reached.
    if (views.some((view) => view.evidenceId === evidenceId)) {
      throw refuse(`structuredViews has duplicate entries for evidence "${evidenceId}"`)
    }
    if (!Array.isArray(entry.rows) || entry.rows.length === 0) {
      throw refuse(`${field}.rows must contain at least one {label, value} row`)
    }
    const shape = ' {label, value}'
    const rows = recordsOf(entry.rows, `${field}.rows`, refuse, { max: MOST.rows, noun: 'row', shape })
    views.push({
      evidenceId,
      rows: rows.map((row, at) => ({
        label: requiredText(row.label, `${field}.rows[${at}].label`, refuse),
        value: textField(row.value, 500),
      })),
    })
  }
  return views
}

function normalizeSubjects(value: unknown): Subject[] {
  const entries = recordsOf(value, 'subjects', refuse, { max: MOST.subjects, noun: 'subject' })
  const subjects = entries.map((entry, index) => {
    const id = requiredText(entry.id, `subjects[${index}].id`, refuse)
    const externalUrl = textField(entry.externalUrl, 1024).trim()
    return {
      id,
      label: textField(entry.label, 300) || id,
      externalUrl: /^https?:/i.test(externalUrl) ? externalUrl : null,
      meta: recordOf(entry.meta),
    }
  })
  assertUniqueIds(subjects, 'subjects', refuse)
  return subjects
}

function normalizeFinding(
  entry: JsonRecord,
  field: string,
  known: Pick<FindingReviewPayload, 'subjects' | 'regions' | 'structuredViews'> & {
    sourceIds: ReadonlySet<string>
    warn: Warn
  },
): Finding {
  const { subjects, warn } = known
  const id = requiredText(entry.id, `${field}.id`, refuse, 200)
  const subjectId = textField(entry.subjectId).trim() || null
  // No subject at all counts as known, so only an id that was given and not found brings a
  // warning.
  const isKnown = subjectId === null || subjects.some((subject) => subject.id === subjectId)
  if (!isKnown) {
    const message = `${field}.subjectId "${subjectId}" does not match any subjects[].id; the finding is shown ungrouped`
    warn('dangling_subject_ref', message)
  }
  const links = recordsOf(entry.evidenceLinks, `${field}.evidenceLinks`, refuse, { max: 100, noun: 'link' })
  const { severity } = entry
  // A severity that is missing or unknown becomes "warning". Links to unknown evidence come back
  // as empty arrays and vanish in `flatMap`, so a finding can end up with none. `comparison` is
  // left out altogether when it is undefined or null.
  return {
    id,
    subjectId: isKnown ? subjectId : null,
    code: textField(entry.code, 200),
    severity: severity === 'error' || severity === 'info' ? severity : 'warning',
    label: requiredText(entry.label, `${field}.label`, refuse, 500),
    detail: textField(entry.detail),
    copyText: textField(entry.copyText),
    evidenceLinks: links.flatMap((link, index) =>
      normalizeLink(link, `${field}.evidenceLinks[${index}]`, known),
    ),
    ...(entry.comparison !== undefined &&
      entry.comparison !== null && { comparison: normalizeComparison(entry.comparison, field) }),
  }
}

/**
 * Gives an array of one link or of none, which lets the caller drop a link by flattening.
 */
function normalizeLink(
  link: JsonRecord,
  field: string,
  {
    sourceIds,
    regions,
    structuredViews,
    warn,
  }: Pick<FindingReviewPayload, 'regions' | 'structuredViews'> & {
    sourceIds: ReadonlySet<string>
    warn: Warn
  },
): EvidenceLink[] {
  const evidenceId = requiredText(link.evidenceId, `${field}.evidenceId`, refuse)
  if (!sourceIds.has(evidenceId)) {
    warn('dangling_evidence_ref', `${field} references unknown evidence "${evidenceId}" and was dropped`)
    return []
  }
  const regionId = textField(link.regionId).trim() || null
  // The region must belong to the same evidence: with region "r1" on evidence "a", a link to
  // evidence "b" and "r1" loses its region but is kept.
  const isKnown = regions.some((region) => region.id === regionId && region.evidenceId === evidenceId)
  if (regionId && !isKnown) {
    const message = `${field}.regionId "${regionId}" is no region of evidence "${evidenceId}"; the link keeps its quote`
    warn('dangling_region_ref', message)
  }
  const rows = structuredViews.find((view) => view.evidenceId === evidenceId)?.rows ?? []
  // The set removes repeats and keeps the order of first mention. With a view that has only the
  // row "Total", the labels "Total", " Total " and "Tax" end as just "Total".
  const asked = Array.isArray(link.rowLabels)
    ? new Set(link.rowLabels.map((label) => textField(label).trim()))
    : null
  const explanation = textField(link.explanation)
  return [
    {
      evidenceId,
      regionId: isKnown ? regionId : null,
      quote: textField(link.quote, 500),
      ...(explanation && { explanation }),
      ...(asked && { rowLabels: [...asked].filter((label) => rows.some((row) => row.label === label)) }),
    },
  ]
}

/**
 * Only the label is required; the compared values are read leniently. `field` is the path of the
 * finding, such as "findings[2]", so that an error names the exact row.
 */
function normalizeComparison(value: unknown, field: string): NonNullable<Finding['comparison']> {
  const name = `${field}.comparison`
  const rows = recordsOf(value, name, refuse, { max: MOST.comparison, noun: 'row' })
  return rows.map(({ label, actual, expected }, index) => ({
    label: requiredText(label, `${name}[${index}].label`, refuse),
    actual: textField(actual),
    expected: textField(expected),
  }))
}

/**
 * A repeated id is no error here, unlike with subjects and findings: the first option wins and
 * keeps its place. Options "a", "b", "a" give two, with the label of the first "a".
 */
function normalizeOptions(value: unknown): ResolutionOption[] {
  const options = new Map<string, ResolutionOption>()
  const entries = recordsOf(value, 'resolutionOptions', refuse, { max: MOST.options, noun: 'option' })
  for (const [index, { id: given, label }] of entries.entries()) {
    const id = requiredText(given, `resolutionOptions[${index}].id`, refuse, 200)
    if (!options.has(id)) options.set(id, { id, label: textField(label, 200) || id })
  }
  return [...options.values()]
}

/**
 * Walks the known verdicts, not the input, so labels for other keys are ignored. Blank labels are
 * left out, and null stands for no label left.
 */
function normalizeVerdictLabels(value: unknown): FindingReviewPayload['verdictLabels'] {
  const given = recordOf(value)
  const labels = VERDICTS.map((verdict) => [verdict, textField(given[verdict], 40)] as const)
  const kept = labels.filter(([, label]) => label.trim() !== '')
  return kept.length > 0 ? Object.fromEntries(kept) : null
}
