import type { DeliveryDeclaration } from '../declaration/declaration.ts'
import type { Scope } from '../declaration/scopes.ts'
import type { DeliveryErrorCode } from '../deliveryError.ts'
import type { PublicationBaseline } from './undoOperations.ts'
import { newId, now, readJson, toJson, type WorkspaceDatabase } from './workspaceDatabase.ts'

/** Those that a worker or the recovery can take up. */
export const CLAIMABLE = ['accepted', 'sealed', 'retry_wait'] as const
export const IN_FLIGHT = ['open', ...CLAIMABLE] as const
const FINAL = ['published', 'failed', 'merged', 'superseded', 'member_ref', 'cancelled'] as const
export const REQUEST_PHASES = [...IN_FLIGHT, ...FINAL]

export type RequestPhase = (typeof REQUEST_PHASES)[number]

export type RequestOrigin =
  | 'prepare'
  | 'script'
  | 'tool'
  /** A folder with a manifest, found at the end of a run. */
  | 'discovery'
  /** What a skill had promised, found at the end of a run. */
  | 'skill_contract'
  /** A promise that was not kept. */
  | 'obligation'

/** Of what the contents of a request are made. */
export type RequestInput =
  /** A handle; it has none yet, and goes by how far the deliveries were when it was opened. */
  | { mode?: undefined; baseline: PublicationBaseline }
  /** Still to be read from a protection point. */
  | { mode: 'snapshot'; ref: string }
  /** Kept in the blob store. `sourceRef` is the protection point from which it came, if it did. */
  | { mode: 'sealed'; indexHash: string; sourceRef?: string; totalBytes: number }

export interface DeliveryRequest {
  requestId: string
  idempotencyKey: string | null
  dedupeKey: string | null
  workspaceId: string
  sessionId: string | null
  runId: string | null
  actor: unknown
  origin: RequestOrigin
  phase: RequestPhase
  sourceKind: Scope['kind'] | null
  sourceKey: string | null
  declaration: DeliveryDeclaration | null
  declarationDigest: string | null
  input: RequestInput | null
  indexHash: string | null
  treeDigest: string | null
  revisionDigest: string | null
  expectedStateSeq: number | null
  epoch: number
  mergedInto: string | null
  deliveryId: string | null
  revision: number | null
  memberPath: string | null
  attempt: number
  nextAttemptAt: string | null
  leaseOwner: string | null
  leaseUntil: string | null
  /** Raised by everybody who takes the request over: the writes of whoever had it before change nothing. */
  fence: number
  errorCode: DeliveryErrorCode | null
  errorDetail: unknown
  createdAt: string
  updatedAt: string
}

const COLUMNS = {
  requestId: 'request_id',
  idempotencyKey: 'idempotency_key',
  dedupeKey: 'dedupe_key',
  workspaceId: 'workspace_id',
  sessionId: 'session_id',
  runId: 'run_id',
  actor: 'actor_json',
  origin: 'origin',
  phase: 'phase',
  sourceKind: 'source_kind',
  sourceKey: 'source_key',
  declaration: 'declaration_json',
  declarationDigest: 'declaration_digest',
  input: 'input_json',
  indexHash: 'index_hash',
  treeDigest: 'tree_digest',
  revisionDigest: 'revision_digest',
  expectedStateSeq: 'expected_state_seq',
  epoch: 'epoch',
  mergedInto: 'merged_into',
  deliveryId: 'delivery_id',
  revision: 'revision',
  memberPath: 'member_path',
  attempt: 'attempt',
  nextAttemptAt: 'next_attempt_at',
  leaseOwner: 'lease_owner',
  leaseUntil: 'lease_until',
  fence: 'fence',
  errorCode: 'error_code',
  errorDetail: 'error_detail',
  createdAt: 'created_at',
  updatedAt: 'updated_at',
} satisfies Record<keyof DeliveryRequest, string>

const JSON_FIELDS = ['actor', 'declaration', 'input', 'errorDetail'] as const
const SELECT = `SELECT ${Object.entries(COLUMNS)
  .map(([field, column]) => `${column} AS ${field}`)
  .join(', ')} FROM delivery_requests`

type Row = Omit<DeliveryRequest, (typeof JSON_FIELDS)[number]> &
  Record<(typeof JSON_FIELDS)[number], string | null>

type Written =
  | 'sourceKind'
  | 'sourceKey'
  | 'declaration'
  | 'declarationDigest'
  | 'input'
  | 'indexHash'
  | 'treeDigest'
  | 'revisionDigest'
  | 'expectedStateSeq'
  | 'deliveryId'
  | 'revision'
  | 'memberPath'
  | 'errorCode'
  | 'errorDetail'
  | 'mergedInto'
  | 'dedupeKey'

export type RequestPatch = Partial<
  Pick<DeliveryRequest, Written | 'phase' | 'leaseOwner' | 'leaseUntil' | 'nextAttemptAt'>
>

export type NewRequest = Pick<DeliveryRequest, 'origin' | 'phase'> &
  Partial<
    Pick<
      DeliveryRequest,
      Written | 'requestId' | 'idempotencyKey' | 'sessionId' | 'runId' | 'actor' | 'epoch' | 'leaseOwner'
    >
  >

/** What was accepted, and how far each has come: the log from which work goes on after a crash. */
export interface Requests {
  /** Answers the stored request, which is an earlier one when its idempotency key or its id is known already. */
  insertRequest(request: NewRequest): DeliveryRequest
  getRequest(requestId: string | null | undefined): DeliveryRequest | null
  getRequestByIdempotencyKey(key: string | null | undefined): DeliveryRequest | null
  /**
   * The request that stands for this content; null once the key is free for the one who asks. Whoever failed,
   * was overtaken or taken back gives it up: the same content has to be published anew.
   */
  claimDedupeKey(key: string, requestId: string | null): DeliveryRequest | null
  /** Answers false, and changes nothing, when somebody else has taken the request over or ended it. */
  updateRequest(
    requestId: string,
    patch: RequestPatch,
    only?: { fence?: number | undefined; phases?: readonly RequestPhase[] },
  ): boolean
  /** Answers the new fence; null when there is nothing to take up, or somebody is at work. */
  claimRequest(requestId: string, owner: string): number | null
  /** For work that takes longer than `LEASE_MS`. Changes nothing when it was taken over. */
  renewLease(requestId: string, fence: number): void
  listRecoverableRequests(options?: { limit?: number }): DeliveryRequest[]
  /** The oldest first. */
  listRequestsByPhase(phases: readonly RequestPhase[], options?: { runId?: string | null }): DeliveryRequest[]
  /** The runs of which something has ended since then that didn't come to its end at once. */
  listRunsWithLateRequests(since: string): string[]
  /** Those that still need their protection point. */
  listUnsealedSnapshotRefs(): { requestId: string; input: RequestInput }[]
  /** Every content that the workspace keeps, once; an earlier release didn't write down its size. */
  listRetainedContentIndexes(): { indexHash: string; totalBytes: number | null }[]
}

export const LEASE_MS = 60_000
const inMs = (ms: number) => new Date(Date.now() + ms).toISOString()

/** No lease is given for so long: one that seems to be comes from a clock that has been set back since. */
const LEASE_IS_OVER = '(lease_until IS NULL OR lease_until <= @now OR lease_until > @longest)'

export function createRequests(database: WorkspaceDatabase): Requests {
  const { projectName, prepare, transact } = database
  const among = (phases: readonly string[]) => phases.map((phase) => `'${phase}'`).join(', ')
  const find = (condition: string, ...values: unknown[]): DeliveryRequest | null => {
    const row = prepare<Row>(`${SELECT} WHERE ${condition}`).get(...values)
    return row ? toRequest(row) : null
  }
  const list = (rest: string, ...values: unknown[]) =>
    prepare<Row>(`${SELECT} ${rest}`)
      .all(...values)
      .map(toRequest)

  const getRequest: Requests['getRequest'] = (requestId) =>
    requestId ? find('request_id = ?', requestId) : null
  const getRequestByIdempotencyKey: Requests['getRequestByIdempotencyKey'] = (key) =>
    key ? find('idempotency_key = ?', key) : null

  const claimDedupeKey: Requests['claimDedupeKey'] = (key, requestId) => {
    const holder = find('dedupe_key = ?', key)
    if (!holder || holder.requestId === requestId) return null
    if ((CLAIMABLE as readonly string[]).includes(holder.phase) || isCurrent(holder)) return holder
    prepare('UPDATE delivery_requests SET dedupe_key = NULL WHERE request_id = ?').run(holder.requestId)
    return null
  }

  function isCurrent({ phase, deliveryId, revision }: DeliveryRequest): boolean {
    if (phase !== 'published') return false
    const sql = "SELECT 1 FROM deliveries WHERE id = ? AND current_revision = ? AND status = 'active'"
    return prepare(sql).get(deliveryId, revision) !== undefined
  }

  return {
    getRequest,
    getRequestByIdempotencyKey,
    claimDedupeKey,

    insertRequest: (request) =>
      transact(() => {
        const requestId = request.requestId ?? newId('dreq')
        const known = request.idempotencyKey
          ? getRequestByIdempotencyKey(request.idempotencyKey)
          : getRequest(requestId)
        if (known) return known
        const time = now()
        const epoch = request.epoch ?? prepare('SELECT epoch FROM delivery_control').pluck().get()
        const row: Record<string, unknown> = toColumns({ ...request, requestId })
        Object.assign(row, { workspace_id: projectName, epoch, created_at: time, updated_at: time })
        const columns = Object.keys(row)
        const places = columns.map((column) => `@${column}`).join(', ')
        prepare(`INSERT INTO delivery_requests (${columns.join(', ')}) VALUES (${places})`).run(row)
        return getRequest(requestId)!
      }),

    updateRequest(requestId, patch, { fence, phases } = {}) {
      const row = toColumns(patch)
      const changes = Object.keys(row).map((column) => `${column} = @${column}`)
      const sql = `
        UPDATE delivery_requests SET ${[...changes, 'updated_at = @now'].join(', ')}
        WHERE request_id = @id ${fence === undefined ? '' : 'AND fence = @fence'}
          ${phases ? `AND phase IN (${among(phases)})` : ''}`
      return (
        prepare(sql).run({ ...row, now: now(), id: requestId, ...(fence !== undefined && { fence }) })
          .changes > 0
      )
    },

    claimRequest(requestId, owner) {
      const sql = `
        UPDATE delivery_requests
        SET lease_owner = @owner, lease_until = @until, fence = fence + 1, attempt = attempt + 1, updated_at = @now
        WHERE request_id = @requestId AND phase IN (${among(CLAIMABLE)})
          AND (lease_owner IS NULL OR ${LEASE_IS_OVER})
        RETURNING fence`
      const until = inMs(LEASE_MS)
      const claimed = prepare<number>(sql)
        .pluck()
        .get({ requestId, owner, now: now(), until, longest: until })
      return claimed ?? null
    },

    renewLease(requestId, fence) {
      const sql = 'UPDATE delivery_requests SET lease_until = ? WHERE request_id = ? AND fence = ?'
      prepare(sql).run(inMs(LEASE_MS), requestId, fence)
    },

    listRecoverableRequests: ({ limit = 50 } = {}) =>
      list(
        `WHERE phase IN (${among(CLAIMABLE)}) AND ${LEASE_IS_OVER}
           AND (next_attempt_at IS NULL OR next_attempt_at <= @now)
         ORDER BY created_at, rowid LIMIT @limit`,
        { now: now(), longest: inMs(LEASE_MS), limit },
      ),

    listRequestsByPhase(phases, { runId = null } = {}) {
      const sql = `WHERE phase IN (${among(phases)}) ${runId ? 'AND run_id = ?' : ''} ORDER BY created_at, rowid`
      return runId ? list(sql, runId) : list(sql)
    },

    listRunsWithLateRequests: (since) =>
      prepare<string>(`
        SELECT DISTINCT run_id FROM delivery_requests
        WHERE updated_at >= ? AND attempt > 1 AND run_id IS NOT NULL AND phase NOT IN (${among(IN_FLIGHT)})`)
        .pluck()
        .all(since),

    listUnsealedSnapshotRefs: () =>
      list(`WHERE phase IN (${among(CLAIMABLE)}) AND index_hash IS NULL ORDER BY created_at, rowid`).flatMap(
        ({ requestId, input }) => (input?.mode === 'snapshot' ? [{ requestId, input }] : []),
      ),

    listRetainedContentIndexes: () =>
      prepare<{ indexHash: string; totalBytes: number | null }>(`
        SELECT index_hash AS indexHash, max(total_bytes) AS totalBytes FROM (
          SELECT index_hash, total_bytes FROM delivery_revisions
          UNION ALL
          SELECT index_hash, json_extract(input_json, '$.totalBytes') FROM delivery_requests
        ) WHERE index_hash IS NOT NULL GROUP BY index_hash`).all(),
  }
}

function toRequest(row: Row): DeliveryRequest {
  return {
    ...row,
    actor: readJson(row.actor),
    declaration: readJson(row.declaration),
    input: readJson(row.input),
    // An earlier release wrote plain texts.
    errorDetail: readJson(row.errorDetail) ?? row.errorDetail,
  }
}

/** Empty texts are kept as nothing. */
function toColumns(fields: Partial<DeliveryRequest>): Record<string, unknown> {
  return Object.fromEntries(
    (Object.keys(fields) as (keyof DeliveryRequest)[]).map((field) => {
      const value = fields[field]
      const isJson = (JSON_FIELDS as readonly string[]).includes(field)
      return [COLUMNS[field], isJson ? toJson(value) : value === '' ? null : (value ?? null)]
    }),
  )
}
