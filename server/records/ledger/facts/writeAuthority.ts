import type { Prepare } from '../../../base/preparedStatements.ts'
import {
  factTypeDeprecated,
  factTypeUndeclared,
  factTypeUnregistered,
  reservedTypeDeclared,
  reservedTypeWrite,
} from '../errors.ts'
import { LEDGER_RESERVED_TYPE_PREFIX } from '../vocabulary.ts'
import { normalizeFactType } from './normalise.ts'

const isReserved = (factType: string) => factType.startsWith(LEDGER_RESERVED_TYPE_PREFIX)

/** Only the host writes the reserved types, and says so with the boolean itself. */
export function refuseReservedType(factType: string, systemWrite: boolean | undefined): void {
  if (isReserved(factType) && systemWrite !== true) throw reservedTypeWrite(factType)
}

/**
 * A new fact needs an open account. A skill needs to have declared it as well: that another skill opened it, or
 * that it can be read, gives no right to write.
 */
export function requireWritableType(
  prepare: Prepare,
  factType: string,
  declaredFactTypes: readonly string[] | null | undefined,
): void {
  const account = prepare<{ status: string }>('SELECT status FROM fact_types WHERE type = ?').get(factType)
  if (!account) throw factTypeUnregistered(factType)
  if (account.status === 'deprecated') throw factTypeDeprecated(factType)
  if (!declaredFactTypes) return
  if (isReserved(factType)) throw reservedTypeDeclared(factType)
  if (!declaredFactTypes.some((declared) => normalizeFactType(declared) === factType)) {
    throw factTypeUndeclared(factType)
  }
}
