import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import type { OpenVikingServices } from '../service/memoryServices.ts'

/**
 * Since when runs belong to the memory that is there now. Installations change hands, and what ran for one person is
 * never told to the memory of the next.
 */
export interface ArchiveBinding {
  /** Null while nobody's memory is known. A pause changes nothing. */
  noteArchiveBinding(services: Pick<OpenVikingServices, 'config'>): number | null
}

export function createArchiveBinding(
  { exists, prepare, transaction }: GovernanceDatabase,
  now: () => number,
): ArchiveBinding {
  return {
    noteArchiveBinding({ config: { owner, baseUrl, apiKey, tenantId, defaultUserId } }) {
      const isPaused = !apiKey
      if (isPaused && !exists()) return null
      const address = JSON.stringify([baseUrl, tenantId, defaultUserId])
      const known = prepare<{ owner: string; address: string; since: number }>(
        'SELECT owner, address, since FROM routine_archive_binding',
      ).get()
      if (known?.owner === owner && (isPaused || known.address === address)) return known.since
      if (isPaused && !known) return null
      return transaction(() => {
        prepare('DELETE FROM routine_archive_binding').run()
        if (isPaused) return null
        const since = now()
        prepare('INSERT INTO routine_archive_binding (owner, address, since) VALUES (?, ?, ?)').run(
          ...[owner, address, since],
        )
        return since
      })
    },
  }
}
