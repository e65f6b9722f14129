/*
 * Keeps a record of which workspaces were offered for a request and which decisions followed, and
 * counts finished works per workspace. insertRouting stores the offer and returns an id; each
 * decision is appended under that id as a row of its own, and getRouting joins the two again.
 * Lists are kept as JSON text and flags as 0 or 1, which toDecision turns back. Summaries of
 * workspace cards are stored apart from this, keyed by a hash of the facts.
 */
import { randomUUID } from 'node:crypto'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { checkedScope, required, type StoreParts } from './changes.ts'
import type { WorkScope } from './records.ts'
import { IS_IN_PLACE } from './removedWorkspaces.ts'
import { jsonOr } from './rows.ts'

/** A workspace as it was offered. */
export interface RoutingCandidate {
  workspaceId: string
  factsHash: string
}

export interface RoutingRecord {
  routingId: string
  originConversationId: string
  originRequestRef: string
  candidates: RoutingCandidate[]
  createdAt: string
  decisions: RoutingDecision[]
}

export interface RoutingDecision {
  decisionId: string
  result: string
  chosenWorkspaceId: string | null
  evidenceRefs: string[]
  satisfying: string[]
  clarified: boolean
  userChoice: boolean
  userCorrection: string | null
  errorCode: string | null
  workId: string | null
  createdAt: string
}

/**
 * Apart from the routing and the result, everything may be left out; appendRoutingDecision then
 * stores null, an empty list or 0.
 */
export type NewRoutingDecision = { routingId: string; result: string } & Partial<
  Omit<RoutingDecision, 'decisionId' | 'result' | 'createdAt'>
>

/**
 * The two lists don't add up to each other: a work counts once in totals, but once under each
 * dataset that it names.
 */
export interface CompletedWorks {
  totals: { workspaceId: string; count: number }[]
  byDataset: { workspaceId: string; datasetId: string; count: number }[]
}

/** Which workspaces were offered for a request, and what came of it. Nobody reads that to choose one. */
export interface Routing {
  insertRouting(routing: {
    scope: WorkScope
    originConversationId: string
    originRequestRef: string
    candidates?: readonly RoutingCandidate[]
  }): string
  getRouting(scope: WorkScope, routingId: string): RoutingRecord | null
  appendRoutingDecision(decision: NewRoutingDecision): string
  /** How much each workspace has done to the end, without those that are gone. */
  countCompletedWorks(scope: WorkScope): CompletedWorks
  getCardSummaries(factsHashes: readonly unknown[]): Map<string, string>
  /** False when there is one already: the first stays. */
  putCardSummary(summary: { factsHash: string; workspaceId: string; summary: string }): boolean
}

/**
 * SQLite has no boolean type, hence the numbers for the flags.
 */
interface DecisionRow {
  decision_id: string
  routing_id: string
  result: string
  chosen_workspace_id: string | null
  evidence_refs_json: string
  satisfying_json: string
  clarified: 0 | 1
  user_choice: 0 | 1
  user_correction: string | null
  error_code: string | null
  work_id: string | null
  created_at: string
}

export function createRouting({ prepare, now }: StoreParts): Routing {
  return {
    // The candidates are saved as they were at the time of the offer, so later changes to a
    // workspace don't alter the record. Without any, an empty list is stored.
    insertRouting({ scope, originConversationId, originRequestRef, candidates = [] }) {
      const { localEpoch, ownerUserId } = checkedScope(scope)
      const routingId = `wroute_${randomUUID()}`
      insertRow(prepare, 'cw_routing', {
        routing_id: routingId,
        local_epoch: localEpoch,
        owner_user_id: ownerUserId,
        origin_conversation_id: required('originConversationId', originConversationId),
        origin_request_ref: required('originRequestRef', originRequestRef),
        candidates_json: JSON.stringify(candidates),
        created_at: now(),
      })
      return routingId
    },

    getRouting(scope, routingId) {
      const { localEpoch, ownerUserId } = checkedScope(scope)
      const row = prepare<{
        origin_conversation_id: string
        origin_request_ref: string
        candidates_json: string
        created_at: string
      }>('SELECT * FROM cw_routing WHERE routing_id = ? AND local_epoch = ? AND owner_user_id = ?').get(
        routingId,
        localEpoch,
        ownerUserId,
      )
      // A routing of another epoch or owner gives null just like an unknown id, so the caller
      // can't tell them apart.
      if (!row) return null
      // This query needs no scope, since the routing itself was found within it. Decisions made at
      // the same moment keep the order of their insertion through rowid.
      const decisions = prepare<DecisionRow>(
        'SELECT * FROM cw_routing_decisions WHERE routing_id = ? ORDER BY created_at, rowid',
      ).all(routingId)
      return {
        routingId,
        originConversationId: row.origin_conversation_id,
        originRequestRef: row.origin_request_ref,
        candidates: jsonOr<RoutingCandidate[]>(row.candidates_json, []),
        createdAt: row.created_at,
        decisions: decisions.map(toDecision),
      }
    },

    // Adds a row each time and changes no earlier one, so a correction stands after the decision
    // that it corrects.
    appendRoutingDecision(decision) {
      const decisionId = `wdec_${randomUUID()}`
      insertRow<DecisionRow>(prepare, 'cw_routing_decisions', {
        decision_id: decisionId,
        routing_id: required('routingId', decision.routingId),
        result: decision.result,
        chosen_workspace_id: decision.chosenWorkspaceId ?? null,
        evidence_refs_json: JSON.stringify(decision.evidenceRefs ?? []),
        satisfying_json: JSON.stringify(decision.satisfying ?? []),
        clarified: decision.clarified ? 1 : 0,
        user_choice: decision.userChoice ? 1 : 0,
        user_correction: decision.userCorrection ?? null,
        error_code: decision.errorCode ?? null,
        work_id: decision.workId ?? null,
        created_at: now(),
      })
      return decisionId
    },

    countCompletedWorks(scope) {
      const { localEpoch, ownerUserId } = checkedScope(scope)
      // Shared by both queries, so they count by the same rule. Its two placeholders come first
      // and in this order, which the arguments of both calls follow.
      const succeeded = `local_epoch = ? AND owner_user_id = ? AND phase = 'succeeded' AND ${IS_IN_PLACE}`
      // DISTINCT is needed because the join gives one row per input. A work with two records of
      // dataset A and one of dataset B adds 1 to the total, 1 to A and 1 to B, not 2 to A.
      return {
        totals: prepare<CompletedWorks['totals'][number]>(`
          SELECT target_workspace_id AS workspaceId, count(*) AS count FROM cw_works
          WHERE ${succeeded} GROUP BY target_workspace_id
        `).all(localEpoch, ownerUserId),
        byDataset: prepare<CompletedWorks['byDataset'][number]>(`
          SELECT target_workspace_id AS workspaceId, dataset_id AS datasetId, count(DISTINCT work_id) AS count
          FROM cw_works JOIN cw_inputs USING (work_id)
          WHERE ${succeeded} AND dataset_id IS NOT NULL GROUP BY target_workspace_id, dataset_id
        `).all(localEpoch, ownerUserId),
      }
    },

    // The hashes travel as one JSON parameter, so the statement text is the same for any number of
    // them. A hash without a summary is simply absent from the map, and an empty list gives an
    // empty map.
    getCardSummaries(factsHashes) {
      const rows = prepare<{ facts_hash: string; summary: string }>(
        'SELECT facts_hash, summary FROM cw_card_summaries WHERE facts_hash IN (SELECT value FROM json_each(?))',
      ).all(JSON.stringify(factsHashes))
      return new Map(rows.map(({ facts_hash: hash, summary }) => [hash, summary]))
    },

    putCardSummary({ factsHash, workspaceId, summary }) {
      const row = {
        facts_hash: required('factsHash', factsHash),
        workspace_id: required('workspaceId', workspaceId),
        summary: required('summary', summary),
        created_at: now(),
      }
      // An existing row is left as it is, so a summary for known facts can't be replaced through
      // here. New facts have a new hash and get a row of their own.
      return insertRow(prepare, 'cw_card_summaries', row, 'INSERT OR IGNORE')
    },
  }
}

/**
 * Drops routing_id, which the surrounding record already carries, and gives an empty list as the
 * fallback for both JSON columns.
 */
const toDecision = (row: DecisionRow): RoutingDecision => ({
  decisionId: row.decision_id,
  result: row.result,
  chosenWorkspaceId: row.chosen_workspace_id,
  evidenceRefs: jsonOr<string[]>(row.evidence_refs_json, []),
  satisfying: jsonOr<string[]>(row.satisfying_json, []),
  clarified: row.clarified === 1,
  userChoice: row.user_choice === 1,
  userCorrection: row.user_correction,
  errorCode: row.error_code,
  workId: row.work_id,
  createdAt: row.created_at,
})
