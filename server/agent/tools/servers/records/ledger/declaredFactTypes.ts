import { isRecord } from '../../../../../../contracts/isRecord.ts'
import type { FactTypeDeclaration } from '../../../../../records/datasets/packages/declarations/skillFactTypes.ts'
import type { ToolServerActor } from '../../../../runs/mcp/toolServers/toolServerRun.ts'
import type { LedgerServerNeeds } from './ledgerSession.ts'

/** A fact type that a skill of the run may write. */
type Declared = FactTypeDeclaration & { declaredBy: string }

export interface DeclaredFactTypes {
  /** What the store takes as the right to write. */
  names: readonly string[]
  /** Opens the account of a declared type at its first write. What a call says never defines one. */
  ensureDeclaredFactType(factType: string): void
}

export function createDeclaredFactTypes(
  { ledger }: Pick<LedgerServerNeeds, 'ledger'>,
  actor: Pick<ToolServerActor, 'employeeId' | 'userId'>,
  declared: unknown,
): DeclaredFactTypes {
  const listed = isRecord(declared) && Array.isArray(declared.factTypes) ? declared.factTypes : []
  const byType = new Map((listed as Declared[]).map((entry) => [entry.type.toLowerCase(), entry]))
  return {
    names: [...byType.keys()],
    ensureDeclaredFactType(factType) {
      const declaration = byType.get(factType.trim().toLowerCase())
      if (!declaration) return
      const { type, fieldHints, declaredBy, ...account } = declaration
      const opened = ledger.getFactType(type)
      if (!opened) {
        ledger.registerFactType({ type, fieldHints, ...account, origin: 'skill', originRef: declaredBy })
      } else if (!opened.fieldHints && fieldHints) {
        // Whoever opened an account has described it; only labels that are missing may come later.
        ledger.backfillFactTypeFieldHints({ type, fieldHints, actor: actor.employeeId ?? actor.userId })
      }
    },
  }
}
