/*
 * Turns whatever was stored or sent as a database policy into a complete one with known types and
 * ranges. Rights are granted only by a literal true, protections are lifted only by a literal
 * false, and numbers are forced into their limits. Code behind it can therefore read each field
 * without checking it again.
 */
import { isJsonObject, listOf } from '../../../base/data/jsonValues.ts'

/** What an agent may do with a database. */
export interface DatabasePolicy {
  mode: 'readonly' | 'readwrite'
  allowSelect: boolean
  allowInsert: boolean
  allowUpdate: boolean
  allowDelete: boolean
  /**
   * No input can switch this on: normalizePolicy writes false whatever was given.
   */
  allowDdl: false
  requireConfirmationForWrite: boolean
  requireConfirmationForDelete: boolean
  requireWhereForUpdateDelete: boolean
  maxInlineRows: number
  autoLimit: number
  queryTimeoutMs: number
  mutationTimeoutMs: number
  allowedSchemas: string[]
  allowedTables: string[]
  blockedTables: string[]
  /** Their values never leave the server. */
  sensitiveFields: string[]
}

/** Changes are allowed, since each is confirmed by a person. */
const DEFAULTS = { allowSelect: true, allowInsert: true, allowUpdate: true, allowDelete: true }

export function normalizePolicy(given: unknown): DatabasePolicy {
  // Defaults fill only missing keys. A right given as null or 'true' is present, is not true and
  // is therefore denied. Anything that is no object counts as an empty policy.
  const policy = { ...DEFAULTS, ...(isJsonObject(given) && given) } as Record<string, unknown>
  // Readonly takes away insert, update and delete whatever their own switches say, and leaves
  // select alone.
  const mode = policy.mode === 'readonly' ? 'readonly' : 'readwrite'
  const mayChange = (name: keyof typeof DEFAULTS) => mode === 'readwrite' && policy[name] === true
  // Only a clear no switches these off.
  const isRequired = (name: string) => policy[name] !== false
  // Unknown keys survive the first spread; the known ones are overwritten by their checked values.
  return {
    ...policy,
    mode,
    allowSelect: policy.allowSelect === true,
    allowInsert: mayChange('allowInsert'),
    allowUpdate: mayChange('allowUpdate'),
    allowDelete: mayChange('allowDelete'),
    allowDdl: false,
    requireConfirmationForWrite: isRequired('requireConfirmationForWrite'),
    requireConfirmationForDelete: isRequired('requireConfirmationForDelete'),
    requireWhereForUpdateDelete: isRequired('requireWhereForUpdateDelete'),
    maxInlineRows: clamp(policy.maxInlineRows, 500, 1, 5000),
    autoLimit: clamp(policy.autoLimit, 500, 1, 5000),
    queryTimeoutMs: clamp(policy.queryTimeoutMs, 30_000, 1000, 120_000),
    mutationTimeoutMs: clamp(policy.mutationTimeoutMs, 30_000, 1000, 120_000),
    allowedSchemas: textsOf(policy.allowedSchemas),
    allowedTables: textsOf(policy.allowedTables),
    blockedTables: textsOf(policy.blockedTables),
    sensitiveFields: textsOf(policy.sensitiveFields),
  }
}

/** The fallback stands for whatever is no number. */
export function clamp(value: unknown, fallback: number, least: number, most: number): number {
  // Number would turn null and '' into 0, and so into the least value instead of the fallback.
  // With a fallback of 500 between 1 and 5000, 'abc' and null give 500, '12.9' gives 12, 0 gives 1
  // and 9999 gives 5000.
  const number = value === null || value === '' ? Number.NaN : Number(value)
  return Math.min(Math.max(Number.isFinite(number) ? Math.trunc(number) : fallback, least), most)
}

const textsOf = (value: unknown) => listOf(value).map(String)
