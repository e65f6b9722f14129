import { AppError } from '../../base/errors.ts'

/** Stored with failed requests, so a value never changes. */
export const DELIVERY_ERROR_CODES = {
  DECLARATION_INVALID: 'DELIVERY_DECLARATION_INVALID',
  SCOPE_DENIED: 'DELIVERY_SCOPE_DENIED',
  SCOPE_CONFLICT: 'DELIVERY_SCOPE_CONFLICT',
  SOURCE_UNAVAILABLE: 'DELIVERY_SOURCE_UNAVAILABLE',
  SOURCE_UNSTABLE: 'DELIVERY_SOURCE_UNSTABLE',
  MEMBER_UNSUPPORTED: 'DELIVERY_MEMBER_UNSUPPORTED',
  ENTRY_MISSING: 'DELIVERY_ENTRY_MISSING',
  LIMIT_EXCEEDED: 'DELIVERY_LIMIT_EXCEEDED',
  SCAN_LIMIT: 'DELIVERY_SCAN_LIMIT',
  STORAGE_UNAVAILABLE: 'DELIVERY_STORAGE_UNAVAILABLE',
  NOT_FOUND: 'DELIVERY_NOT_FOUND',
  SUPERSEDED: 'DELIVERY_SUPERSEDED',
  MISSING: 'DELIVERY_MISSING',
  CONTRACT_FAILED: 'DELIVERY_CONTRACT_FAILED',
} as const

export type DeliveryErrorCode = (typeof DELIVERY_ERROR_CODES)[keyof typeof DELIVERY_ERROR_CODES]

/** What can go wrong with a delivery, in words for the person or the agent, and in fields for a program. */
export class DeliveryError extends AppError {
  declare readonly code: DeliveryErrorCode
  declare readonly details: Record<string, unknown>

  constructor(code: DeliveryErrorCode, message: string, details: Record<string, unknown> = {}) {
    super(code, message, { details })
    this.name = 'DeliveryError'
  }
}
