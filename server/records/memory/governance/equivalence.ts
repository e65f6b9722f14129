import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { GovernanceDatabase } from './governanceDatabase.ts'
import { atMost, type Listed } from './listed.ts'
import { normalizeUriList, uriOf } from './memoryUris.ts'

interface Cluster {
  clusterId: string
  firstSeenAt: number | null
}

interface ListedCluster {
  clusterId: string
  decidedBy: string | null
  decidedAt: number
  members: { uri: string; suppressed: boolean }[]
  /** Whether one of them is stopped. That stops none of the others. */
  suppressedByPropagation: boolean
}

export type ClusterMap = ReadonlyMap<string, Cluster>

/** Which memories record the same fact. */
export type EquivalenceClusters = ReturnType<typeof createEquivalenceClusters>

export function createEquivalenceClusters(
  { log }: Pick<Environment, 'log'>,
  { exists, prepare, transaction }: GovernanceDatabase,
  owner: () => string,
) {
  function readClusters(): ClusterMap {
    if (!exists()) return new Map()
    const rows = prepare<Cluster & { uri: string }>(
      `SELECT uri, cluster_id AS clusterId, first_seen_at AS firstSeenAt
       FROM memory_equivalence WHERE owner = ?`,
    ).all(owner())
    return new Map(rows.map(({ uri, ...cluster }) => [uri, cluster]))
  }

  function orWarn<T>(read: () => T, nothing: T): T {
    try {
      return read()
    } catch (error) {
      log.warn('[MemoryGovernance] 等价裁决状态读取失败:', messageOf(error))
      return nothing
    }
  }

  return {
    /** Each cluster lists its members; one alone says that it was decided, too. Answers how many rows were written. */
    recordEquivalenceClusters(
      clusters: readonly (readonly string[])[],
      { decidedBy, whose }: { decidedBy: string; whose: string },
    ): number {
      try {
        return transaction(() => {
          const decidedAt = Date.now()
          let written = 0
          for (const members of clusters.map(normalizeUriList)) {
            // The same members have the same id, whoever comes first.
            const [clusterId] = members.toSorted(byCodeUnits)
            for (const uri of members) {
              prepare(
                `INSERT INTO memory_equivalence (owner, uri, cluster_id, decided_by, decided_at, first_seen_at)
                 VALUES (?, ?, ?, ?, ?, ?)
                 ON CONFLICT (uri, owner) DO UPDATE SET
                   cluster_id = excluded.cluster_id, decided_by = excluded.decided_by,
                   decided_at = excluded.decided_at`,
              ).run(whose, uri, clusterId, decidedBy, decidedAt, decidedAt)
              written += 1
            }
          }
          return written
        })
      } catch (error) {
        log.warn('[MemoryGovernance] 等价簇写入失败(裁决结果丢失,不影响主链路):', messageOf(error))
        return 0
      }
    },

    /** Whether a model has something to decide; not while nobody could keep what it says. */
    hasUnadjudicatedUris(uris: readonly string[]): boolean {
      const known = orWarn(readClusters, null)
      return known !== null && normalizeUriList(uris).some((uri) => !known.has(uri))
    },

    /** Empty when it can't be read: then nothing is left out. */
    getEquivalenceClusterMap: () => orWarn<ClusterMap>(readClusters, new Map()),

    /** For whoever wonders why a memory doesn't come up: what was decided last, first. `limit` counts the members. */
    listEquivalenceClusters({ limit = 200 }: Listed = {}): ListedCluster[] {
      try {
        if (!exists()) return []
        const rows = prepare<Omit<ListedCluster, 'members'> & { uri: string; suppressed: number }>(
          `SELECT uri, cluster_id AS clusterId, decided_by AS decidedBy, decided_at AS decidedAt,
             EXISTS (
               SELECT 1 FROM memory_suppressions AS stopped
               WHERE stopped.uri = members.uri AND stopped.owner = members.owner AND stopped.restored_at IS NULL
             ) AS suppressed
           FROM memory_equivalence AS members WHERE owner = ? ORDER BY decided_at DESC, cluster_id LIMIT ?`,
        ).all(owner(), atMost(limit, 1000))
        return [...Map.groupBy(rows, ({ clusterId }) => clusterId).values()].map((some) => {
          const { clusterId, decidedBy, decidedAt } = some[0]!
          const members = some.map(({ uri, suppressed }) => ({ uri, suppressed: suppressed === 1 }))
          const suppressedByPropagation = members.some(({ suppressed }) => suppressed)
          return { clusterId, decidedBy, decidedAt, members, suppressedByPropagation }
        })
      } catch (error) {
        log.warn('[MemoryGovernance] 等价簇列表读取失败:', messageOf(error))
        return []
      }
    },
  }
}

const byCodeUnits = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0)

interface Ranked {
  uri?: string | null
  id?: string | null
  score?: number
}

/** Of the memories of one fact the latest stays: what was corrected may fit the question as well as its correction. */
export function filterEquivalentItems<Item extends Ranked>(
  items: readonly Item[],
  clusters: ClusterMap,
): { items: Item[]; removed: number } {
  const chosen = new Map<string, Item>()
  for (const item of items) {
    const cluster = clusters.get(uriOf(item))
    if (!cluster) continue
    const best = chosen.get(cluster.clusterId)
    if (!best || supersedes(item, best, clusters)) chosen.set(cluster.clusterId, item)
  }
  const kept = items.filter((item) => {
    const cluster = clusters.get(uriOf(item))
    return !cluster || chosen.get(cluster.clusterId) === item
  })
  return { items: kept, removed: items.length - kept.length }
}

function supersedes(item: Ranked, best: Ranked, clusters: ClusterMap): boolean {
  const rankOf = (one: Ranked) => [dayOf(one), clusters.get(uriOf(one))?.firstSeenAt ?? 0, one.score || 0]
  const [mine, theirs] = [rankOf(item), rankOf(best)]
  const at = mine.findIndex((value, place) => value !== theirs[place])
  return at >= 0 && mine[at]! > theirs[at]!
}

/** Events lie in a folder for each day. */
function dayOf(item: Ranked): number {
  const day = /\/(\d{4})\/(\d{2})\/(\d{2})(?:\/|$)/.exec(uriOf(item))
  return day ? Number(day.slice(1).join('')) : 0
}
