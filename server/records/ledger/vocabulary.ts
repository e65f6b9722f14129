export const LEDGER_ACTOR_KINDS = ['human', 'rule'] as const
export type ActorKind = (typeof LEDGER_ACTOR_KINDS)[number]

export const LEDGER_FACT_STATUSES = ['active', 'superseded', 'voided'] as const
export type FactStatus = (typeof LEDGER_FACT_STATUSES)[number]

export const LEDGER_FACT_TYPE_ORIGINS = ['blueprint', 'skill', 'manual', 'system'] as const
export type FactTypeOrigin = (typeof LEDGER_FACT_TYPE_ORIGINS)[number]

export const LEDGER_FACT_TYPE_STATUSES = ['active', 'deprecated'] as const
export type FactTypeStatus = (typeof LEDGER_FACT_TYPE_STATUSES)[number]

export const LEDGER_SENSITIVITIES = ['normal', 'restricted'] as const
export type Sensitivity = (typeof LEDGER_SENSITIVITIES)[number]

/** What can cite a fact: a stored reply, the receipt of a review board, the record that the fact confirms. */
export const LEDGER_REFERENCE_SOURCE_KINDS = [
  'assistant_message',
  'finding_review_receipt',
  'record',
] as const
export type ReferenceSourceKind = (typeof LEDGER_REFERENCE_SOURCE_KINDS)[number]

/** Fact types that only the host writes. */
export const LEDGER_RESERVED_TYPE_PREFIX = 'ledger.'

export const LEDGER_CONSTANTS = {
  DEFAULT_QUERY_LIMIT: 50,
  MAX_QUERY_LIMIT: 500,
  RESERVED_TYPE_PREFIX: LEDGER_RESERVED_TYPE_PREFIX,
  MAX_CHAIN_DEPTH: 10,
  MAX_SUMMARY_IDS: 50,
  /** Fact ids in one batch of references, and record citations read from one text. */
  MAX_REFERENCE_IDS: 200,
  CITE_SCHEME: 'ledger:',
} as const

/** What every write answers while the ledger is switched off: a closed channel, never a success. */
export const LEDGER_DISABLED = { ok: false, disabled: true, reason: 'LEDGER_ENABLED=false' } as const
export type LedgerDisabled = typeof LEDGER_DISABLED
