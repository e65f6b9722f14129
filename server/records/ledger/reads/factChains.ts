import { toFingerprint } from '../../../base/data/canonicalJson.ts'
import { buildFactCite } from '../cites.ts'
import { type Fact, type FactRow, toFact } from '../facts/fact.ts'
import { distinct, readLimit, textOrNull } from '../facts/normalise.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { LEDGER_CONSTANTS } from '../vocabulary.ts'

interface ChainNode
  extends Pick<
    Fact,
    'id' | 'factType' | 'subjectKey' | 'status' | 'confirmedBy' | 'confirmedAt' | 'fingerprint'
  > {
  cite: string | null
  citeHref: string | null
}

/** What a fact replaced and what replaced it, the nearest first. */
interface FactChain {
  supersedes: ChainNode[]
  supersededBy: ChainNode[]
  /** Whether the chain goes on beyond what is listed. */
  truncated: { supersedes: boolean; supersededBy: boolean }
}

/** As much of a fact as its reference in a text shows. */
export interface FactSummary
  extends Pick<
    Fact,
    | 'id'
    | 'factType'
    | 'subjectKey'
    | 'status'
    | 'confirmedBy'
    | 'confirmedAt'
    | 'actorKind'
    | 'confirmationRef'
    | 'contentHash'
    | 'fingerprint'
  > {
  supersededById: string | null
}

export type FactChains = ReturnType<typeof createFactChains>

export function createFactChains({ isLedgerEnabled, prepare }: LedgerDatabase) {
  const findRow = (id: string | null) => prepare<FactRow>('SELECT * FROM facts WHERE id = ?').get(id)

  const findSuccessor = (id: string) =>
    prepare<FactRow>('SELECT * FROM facts WHERE supersedes_id = ? ORDER BY rowid LIMIT 1').get(id)

  /** Follows a chain one way. A damaged chain may lead back into itself; it ends there. */
  function* walk(start: FactRow, next: (row: FactRow) => FactRow | undefined, visited: Set<string>) {
    for (let row = next(start); row && !visited.has(row.id); row = next(row)) {
      visited.add(row.id)
      yield row
    }
  }

  function take(rows: Iterable<FactRow>, depth: number): { nodes: ChainNode[]; truncated: boolean } {
    const nodes: ChainNode[] = []
    for (const row of rows) {
      if (nodes.length === depth) return { nodes, truncated: true }
      nodes.push(toNode(row))
    }
    return { nodes, truncated: false }
  }

  return {
    /** At most ten steps each way. */
    getFactChain(factId: string | null | undefined, { maxDepth }: { maxDepth?: number } = {}): FactChain {
      const id = textOrNull(factId)
      const start = id && isLedgerEnabled() ? findRow(id) : undefined
      if (!start) {
        return { supersedes: [], supersededBy: [], truncated: { supersedes: false, supersededBy: false } }
      }
      const most = LEDGER_CONSTANTS.MAX_CHAIN_DEPTH
      const depth = readLimit(maxDepth, most, most)
      const visited = new Set([start.id])
      const earlier = take(
        walk(start, (row) => findRow(row.supersedes_id), visited),
        depth,
      )
      const later = take(
        walk(start, (row) => findSuccessor(row.id), visited),
        depth,
      )
      return {
        supersedes: earlier.nodes,
        supersededBy: later.nodes,
        truncated: { supersedes: earlier.truncated, supersededBy: later.truncated },
      }
    },

    /**
     * The fact that stands for this one today, however often it was replaced: the last of its chain, which may
     * be void.
     */
    getFactChainHead(factId: string | null | undefined): Fact | null {
      const id = textOrNull(factId)
      const start = id && isLedgerEnabled() ? findRow(id) : undefined
      if (!start) return null
      let head = start
      for (const row of walk(start, (current) => findSuccessor(current.id), new Set([start.id]))) head = row
      return toFact(head)
    },

    /** In the order of the ids; those without a fact are left out. Only the first fifty are looked up. */
    summarizeFacts(ids: string | readonly string[]): FactSummary[] {
      const wanted = distinct(ids, textOrNull).slice(0, LEDGER_CONSTANTS.MAX_SUMMARY_IDS)
      if (!isLedgerEnabled() || wanted.length === 0) return []
      return prepare<Omit<FactSummary, 'fingerprint'>>(
        `SELECT facts.id, fact_type AS factType, subject_key AS subjectKey, status, confirmed_by AS confirmedBy,
           confirmed_at AS confirmedAt, actor_kind AS actorKind, confirmation_ref AS confirmationRef,
           (SELECT later.id FROM facts AS later WHERE later.supersedes_id = facts.id
            ORDER BY later.rowid LIMIT 1) AS supersededById,
           content_hash AS contentHash
         FROM json_each(?) AS wanted JOIN facts ON facts.id = wanted.value ORDER BY wanted.key`,
      )
        .all(JSON.stringify(wanted))
        .map((fact) => ({ ...fact, fingerprint: toFingerprint(fact.contentHash) }))
    },
  }
}

function toNode(row: FactRow): ChainNode {
  const { id, factType, subjectKey, status, confirmedBy, confirmedAt, fingerprint } = toFact(row)
  const node = { id, factType, subjectKey, status, confirmedBy, confirmedAt, fingerprint }
  return { ...node, ...buildFactCite(node) }
}
