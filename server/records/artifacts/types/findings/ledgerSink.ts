import { isJsonObject, type JsonRecord, recordOf, textOf } from '../../../../base/data/jsonValues.ts'
import { textField } from '../payloadFields.ts'
import { isVerdict, VERDICTS, type VerdictValue } from './verdicts.ts'

/** How the verdicts of a board become facts of the organisation's ledger. */
export interface LedgerSink {
  factType: string
  /** Where the natural key of a fact comes from: "finding.…" or "subject.…". */
  subjectKeyFrom: string
  payloadFields: Record<string, string>
  /** The verdicts that are recorded; others take a recorded one back. */
  verdicts: VerdictValue[]
  fieldHints: Record<string, string> | null
  description?: string
  originRef?: string
  skillRef?: string
}

/** What a finding had at the paths of the declaration, by path. */
type SinkValue = string | number | boolean
export type SinkValues = Record<string, SinkValue>

const PATH_LIMIT = 200
const RESERVED = 'ledger.'

/** Null without a declaration that can be used: the board works all the same, and a warning says why. */
export function normalizeLedgerSink(
  raw: unknown,
  warn: (code: string, message: string) => void,
): LedgerSink | null {
  if (raw === undefined || raw === null) return null
  const refuse = (message: string) => {
    warn('ledger_sink_invalid', `ledgerSink ${message}; no ledger entries will be written for this review`)
    return null
  }
  if (!isJsonObject(raw)) return refuse('must be an object')
  const factType = textField(raw.factType, PATH_LIMIT).trim().toLowerCase()
  if (factType === '') return refuse('needs a factType')
  if (factType.startsWith(RESERVED)) return refuse(`factType begins with the reserved prefix "${RESERVED}"`)
  const subjectKeyFrom = normalizePath(raw.subjectKeyFrom)
  if (!subjectKeyFrom || subjectKeyFrom.startsWith('verdict.')) {
    return refuse('subjectKeyFrom must be a path that begins with "finding." or "subject."')
  }
  const fields = raw.payloadFields ?? {}
  if (!isJsonObject(fields)) return refuse('payloadFields must be an object of payload keys and paths')
  const asked: unknown = raw.verdicts ?? VERDICTS
  const verdicts = Array.isArray(asked) ? [...new Set(asked)].filter(isVerdict) : []
  if (verdicts.length === 0) return refuse(`verdicts must name at least one of ${VERDICTS.join(', ')}`)

  const paths = Object.entries(fields).map(([key, path]) => [key, normalizePath(path)] as const)
  for (const [key, path] of paths) {
    if (!path) warn('ledger_sink_field_dropped', `ledgerSink.payloadFields.${key} is not a usable path`)
  }
  return {
    factType,
    subjectKeyFrom,
    payloadFields: Object.fromEntries(paths.filter((entry): entry is [string, string] => entry[1] !== null)),
    verdicts,
    fieldHints: normalizeHints(raw.fieldHints, warn),
    ...textsOf(raw, ['description', 'originRef', 'skillRef']),
  }
}

function textsOf<Name extends string>(raw: JsonRecord, names: readonly Name[]): { [Key in Name]?: string } {
  const texts = names.map((name) => [name, textOf(raw[name])]).filter(([, text]) => text !== '')
  return Object.fromEntries(texts)
}

function normalizePath(value: unknown): string | null {
  const segments = textField(value, PATH_LIMIT)
    .trim()
    .split('.')
    .map((segment) => segment.trim())
  const isUsable =
    segments.length >= 2 &&
    segments.every((segment) => segment !== '') &&
    ['finding', 'subject', 'verdict'].includes(segments[0]!)
  return isUsable ? segments.join('.') : null
}

function normalizeHints(
  value: unknown,
  warn: (code: string, message: string) => void,
): LedgerSink['fieldHints'] {
  if (!isJsonObject(value)) return null
  const hints: Record<string, string> = {}
  for (const [key, label] of Object.entries(value)) {
    if (key.trim() !== '' && textOf(label) !== '') hints[key.trim()] = textOf(label)
    else warn('ledger_sink_field_hints_dropped', `ledgerSink.fieldHints."${key}" needs a key and a label`)
  }
  return hints
}

/** Kept with the finding, so that a fact can be written when its payload is long gone. */
export function collectSinkValues(
  sink: LedgerSink,
  /** As the payload has them, with whatever a scenario has added. */
  roots: { finding: unknown; subject: unknown },
): SinkValues {
  const paths = [sink.subjectKeyFrom, ...Object.values(sink.payloadFields)]
  const values = paths.map((path) => [path, valueAt(roots, path)] as const)
  return Object.fromEntries(values.filter((entry): entry is [string, SinkValue] => entry[1] !== undefined))
}

/** Only single values: a ledger entry is no place for a list. */
export function valueAt(roots: object, path: string): SinkValue | undefined {
  const value = path
    .split('.')
    .reduce<unknown>(
      (record, name) => (Object.hasOwn(recordOf(record), name) ? recordOf(record)[name] : undefined),
      roots,
    )
  return ['string', 'number', 'boolean'].includes(typeof value) ? (value as SinkValue) : undefined
}
