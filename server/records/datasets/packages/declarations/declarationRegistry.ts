import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import { normalizeDatasetId } from '../../../ledger/cites.ts'
import type { Ledger } from '../../../ledger/index.ts'
import type { DatasetCatalogue } from '../../catalogue/datasetCatalogue.ts'
import type {
  CollectedDatasets,
  CollectedDeclaration,
  DeclarationConflict,
} from './collectDatasetDeclarations.ts'
import { byName } from './skillDeclarations.ts'

export interface RegistrationNeeds {
  ledger: Pick<Ledger, 'isLedgerEnabled' | 'ledgerDbExists' | 'getLedgerDb' | 'readOrgId'>
}

export type NoCatalogue = 'ledger_disabled' | 'record_store_unavailable'

/** A dataset that skills use and no skill owns. */
export interface UnownedUsage {
  id: string
  consumers: string[]
}

export interface RegistrationResult {
  /** How many datasets the catalogue accepted, and how many of them it didn't know before. */
  registered: number
  created: number
  conflicts: readonly DeclarationConflict[]
  unownedUsage: UnownedUsage[]
  /** Why nothing was registered. */
  skipped?: NoCatalogue | 'no_declarations'
}

export interface DeclarationRegistry {
  /**
   * Brings the catalogue up to date with what skills declare. A session sees only its own skills and adds to the
   * users of a dataset ("merge"); whoever sees every skill replaces them ("rewrite"). It never fails.
   */
  registerDeclaredDatasets(
    collected: Pick<CollectedDatasets, 'declarations' | 'usage'> & {
      conflicts?: readonly DeclarationConflict[]
      consumersMode?: 'merge' | 'rewrite'
    },
  ): Promise<RegistrationResult>
  /** Why nothing can be registered at present; null when it can. */
  whyNoCatalogue(): NoCatalogue | null
  /** The skill that a dataset belongs to; null when there is none, or no telling. */
  declarerOf(id: string): string | null
}

export function createDeclarationRegistry(
  log: Log,
  needs: RegistrationNeeds,
  catalogue: Pick<DatasetCatalogue, 'getDataset' | 'registerDataset' | 'setDatasetConsumers'>,
): DeclarationRegistry {
  const warn = (words: string, ...details: unknown[]) => log.warn(`[DatasetCatalog] ${words}`, ...details)

  function whyNoCatalogue(): NoCatalogue | null {
    if (!needs.ledger.isLedgerEnabled()) return 'ledger_disabled'
    try {
      // A file that isn't there yet is made by the first registration and not by asking.
      if (needs.ledger.ledgerDbExists()) needs.ledger.getLedgerDb()
      return null
    } catch (error) {
      warn('the catalogue can’t be opened:', messageOf(error))
      return 'record_store_unavailable'
    }
  }

  /** When in doubt a dataset has an owner: a failed look-up must not accuse a skill. */
  function hasOwner(id: string): boolean {
    if (!needs.ledger.ledgerDbExists()) return false
    try {
      return catalogue.getDataset(id) !== null
    } catch {
      return true
    }
  }

  function findUnownedUsage({ declarations, usage }: Pick<CollectedDatasets, 'declarations' | 'usage'>) {
    const declared = new Set(declarations.map((declaration) => normalizeDatasetId(declaration.id)))
    return Object.entries(usage)
      .map(([id, consumers]) => ({ id: normalizeDatasetId(id), consumers: [...consumers] }))
      .filter(({ id }) => id && !declared.has(id) && !hasOwner(id))
      .sort((a, b) => byName(a.id, b.id))
  }

  function readOwner(): string | null {
    try {
      return needs.ledger.readOrgId()
    } catch (error) {
      warn('the owning organisation is unknown:', messageOf(error))
      return null
    }
  }

  function register({ version, ...declaration }: CollectedDeclaration, ownerOrgId: string | null) {
    const answer = catalogue.registerDataset({ ...declaration, declaredVersion: version, ownerOrgId })
    if (answer.ok && !answer.mutable) {
      const { id, declaredBy } = answer.dataset
      warn(`${id} belongs to ${declaredBy}; what ${declaration.declaredBy} declares about it doesn’t count`)
    }
    if (answer.ok && answer.changed && answer.dataset.refusedBusinessKey) {
      const { id, businessKey, refusedBusinessKey } = answer.dataset
      warn(`the records of ${id} stay known by ${businessKey}, and not by ${refusedBusinessKey}`)
    }
    return answer
  }

  return {
    whyNoCatalogue,
    declarerOf(id) {
      try {
        return catalogue.getDataset(id)?.declaredBy ?? null
      } catch {
        return null
      }
    },
    async registerDeclaredDatasets({ declarations, usage, conflicts = [], consumersMode = 'merge' }) {
      const result: RegistrationResult = { registered: 0, created: 0, conflicts, unownedUsage: [] }
      const reason = whyNoCatalogue()
      if (reason) return { ...result, skipped: reason }

      result.unownedUsage = findUnownedUsage({ declarations, usage })
      for (const { id, consumers } of result.unownedUsage) {
        warn(`no skill declares ${id}, which is used by ${consumers.join(', ')}`)
      }
      if (declarations.length === 0) return { ...result, skipped: 'no_declarations' }

      const ownerOrgId = readOwner()
      const users = new Map(Object.entries(usage))
      for (const declaration of declarations) {
        try {
          const answer = register(declaration, ownerOrgId)
          if (!answer.ok) continue
          result.registered++
          if (answer.created) result.created++
          const { id, consumers } = answer.dataset
          const named = users.get(id) ?? []
          if (consumersMode === 'rewrite') catalogue.setDatasetConsumers(id, named)
          else if (named.length > 0) catalogue.setDatasetConsumers(id, [...consumers, ...named])
        } catch (error) {
          warn(`${declaration.id} could not be registered:`, messageOf(error))
        }
      }
      for (const { id, declaredBy, rejected } of conflicts) {
        warn(`${id} is declared by ${declaredBy}; the declaration of ${rejected} is ignored`)
      }
      return result
    },
  }
}
