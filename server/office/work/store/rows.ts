/*
 * Translates database rows into the records that the store hands out. The row types repeat the
 * snake_case columns of the tables, and the `to…` functions rename them, gather related columns
 * into nested objects and parse the `_json` columns. Parsing goes through `jsonOr`, so a value
 * that can't be read becomes an empty one or null and the rest of the record survives. Nothing
 * here queries or writes; a caller selects the row first and passes it in. The two functions at
 * the end go the other way and derive the keys by which inputs and blockers are recognised again.
 */
import type { WorkInputRef } from '../../../../contracts/work/workContract.ts'
import type { OutcomeKind } from '../../../../contracts/work/workVocabulary.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { parseJson } from '../../../base/data/jsonValues.ts'
import type {
  Attempt,
  Blocker,
  BlockerContent,
  HandoffDraft,
  Outcome,
  Revision,
  Work,
  WorkExecutor,
  WorkInput,
  WorkReport,
} from './records.ts'

/** The columns that operations read by themselves; records have all of them. */
export interface WorkRow extends ReportColumns {
  work_id: string
  local_epoch: string
  owner_user_id: string
  origin_workspace_id: string
  origin_conversation_id: string
  origin_request_ref: string
  origin_aliases_json: string
  request_fingerprint: string
  title: string
  target_workspace_id: string
  target_project_name: string
  executor_kind: WorkExecutor['kind']
  /**
   * Set exactly when `executor_kind` is 'employee', and never blank then. A CHECK in cw_works
   * keeps this, and `toWork` relies on it for its non-null assertion.
   */
  employee_id: string | null
  approval_preset: string
  /**
   * Starts at 1, as do `state_seq` and `current_attempt_no`; the table refuses anything lower.
   */
  contract_revision: number
  contract_json: string
  contract_hash: string
  related_work_id: string | null
  routing_id: string | null
  phase: Work['phase']
  state_seq: number
  /**
   * Null together with `run_id` or set together with it, by a CHECK in cw_works. That is why
   * `toWork` tests `run_id` alone.
   */
  run_workspace_id: string | null
  run_id: string | null
  engine_run_id: string | null
  provider_session_ref: string | null
  cancel_requested_at: string | null
  cancel_source: string | null
  result_outcome_id: string | null
  created_at: string
  updated_at: string
  finished_at: string | null
  current_attempt_no: number
  waiting_since: string | null
  origin_kind: Work['originKind']
  /**
   * Null here or in `report_conversation_id` means the place the request came from; `toWork` fills
   * it in.
   */
  report_workspace_id: string | null
  report_conversation_id: string | null
  pending_revision: number | null
  stop_reason: Work['stopReason']
  /**
   * Nullable, unlike the other JSON columns of a work; null reads as an empty list.
   */
  prior_deliveries_json: string | null
}

/**
 * Works and revisions both carry these four columns under the same names, so `reportOf` can read
 * either.
 */
interface ReportColumns {
  report_state: WorkReport['state']
  report_message_id: string | null
  report_published_at: string | null
  report_attempts: number
}

export interface AttemptRow {
  work_id: string
  attempt_no: number
  trigger_kind: Attempt['trigger']
  run_workspace_id: string
  run_id: string
  engine_run_id: string | null
  provider_session_ref: string | null
  session_mode: Attempt['sessionMode']
  supplement_cursor: number | null
  contract_revision: number
  created_at: string
  started_at: string | null
  ended_at: string | null
  end_state: Attempt['endState']
}

export interface OutcomeRow {
  /**
   * The table cw_outcomes declares no column of this name, so a query has to select a value as
   * `seq`. A bare `SELECT *` would leave it undefined, and `toOutcome` would pass that on
   * unnoticed.
   */
  seq: number
  outcome_id: string
  work_id: string
  run_id: string | null
  contract_hash: string | null
  kind: OutcomeKind
  body_json: string
  content_hash: string
  attempt_no: number | null
  created_at: string
}

export interface BlockerRow {
  blocker_id: string
  work_id: string
  attempt_no: number | null
  kind: Blocker['kind']
  gaps_json: string
  completed_scope_json: string
  resolvable_by_json: string
  reason_json: string
  fingerprint: string
  /**
   * Null reads as 0 in `toBlocker`.
   */
  supplement_baseline: number | null
  state: Blocker['state']
  card_state: Blocker['card']['state']
  card_message_id: string | null
  card_published_at: string | null
  expires_at: string | null
  created_at: string
  updated_at: string
  closed_at: string | null
}

export interface RevisionRow extends ReportColumns {
  work_id: string
  revision: number
  base_revision: number | null
  kind: Revision['kind']
  source: Revision['source']
  contract_json: string
  contract_hash: string
  user_quote: string | null
  quote_message_ref: string | null
  diff_json: string
  state: Revision['state']
  result_outcome_id: string | null
  finished_at: string | null
  notice_message_id: string | null
  created_at: string
}

/**
 * The table accepts null in the dataset, record and path columns whatever the kind is, so their
 * presence has to be checked by whoever reads them. Together with `work_id` the key is the primary
 * key: a work can't hold the same input twice.
 */
export interface InputRow {
  work_id: string
  input_key: string
  kind: WorkInput['kind']
  dataset_id: string | null
  dataset_revision: number | null
  record_id: string | null
  record_revision: number | null
  path: string | null
  accepted_fingerprint: string | null
  final_fingerprint: string | null
  final_check: WorkInput['finalCheck']
  checked_at: string | null
}

export interface HandoffDraftRow {
  draft_id: string
  local_epoch: string
  owner_user_id: string
  takeover_id: string
  request_ref: string
  source_workspace_id: string
  source_conversation_id: string
  target_workspace_id: string
  /**
   * The whole executor as one JSON value, where a work spreads it over `executor_kind` and
   * `employee_id`. The CHECK that ties those two together has no counterpart here.
   */
  executor_json: string
  contract_json: string
  routing_id: string
  evidence_refs_json: string
  materials_json: string
  /**
   * SQLite has no boolean type; `toHandoffDraft` takes exactly 1 as true.
   */
  user_choice: 0 | 1
  state: HandoffDraft['state']
  card_message_id: string | null
  work_id: string | null
  expires_at: string
  created_at: string
  updated_at: string
}

/** A damaged value costs no more than itself. */
export function jsonOr<Value>(text: string | null, otherwise: Value): Value {
  // Null and empty text skip the parser. A parsed value that is falsy gives way to the fallback as
  // well, so a stored `false` or `0` can't be told from none; use this for lists and objects.
  // `Value` is a claim and not a check: a stored `{}` read with the fallback `[]` comes back as an
  // object.
  return ((text && parseJson(text)) || otherwise) as Value
}

/**
 * Shared by `toWork` and `toRevision`, so that the report of a work and that of a single version
 * have the same shape.
 */
const reportOf = (row: ReportColumns): WorkReport => ({
  state: row.report_state,
  messageId: row.report_message_id,
  publishedAt: row.report_published_at,
  attempts: row.report_attempts,
})

/**
 * An unreadable contract becomes null, while aliases and prior deliveries become empty lists. The
 * place to report to falls back column by column: with a report workspace but no report
 * conversation, the result pairs that workspace with the conversation of origin. Here `||` is
 * used, so an empty string counts as unset too.
 */
export function toWork(row: WorkRow): Work {
  return {
    workId: row.work_id,
    localEpoch: row.local_epoch,
    ownerUserId: row.owner_user_id,
    origin: {
      workspaceId: row.origin_workspace_id,
      conversationId: row.origin_conversation_id,
      requestRef: row.origin_request_ref,
      aliases: jsonOr<string[]>(row.origin_aliases_json, []),
    },
    requestFingerprint: row.request_fingerprint,
    title: row.title,
    target: {
      workspaceId: row.target_workspace_id,
      projectName: row.target_project_name,
      executor:
        row.executor_kind === 'employee'
          ? { kind: 'employee', employeeId: row.employee_id! }
          : { kind: 'workspace' },
    },
    approvalPreset: row.approval_preset,
    contractRevision: row.contract_revision,
    contract: jsonOr<Work['contract']>(row.contract_json, null),
    contractHash: row.contract_hash,
    relatedWorkId: row.related_work_id,
    routingId: row.routing_id,
    phase: row.phase,
    stateSeq: row.state_seq,
    run: row.run_id === null ? null : { workspaceId: row.run_workspace_id!, runId: row.run_id },
    engineRunId: row.engine_run_id,
    providerSessionRef: row.provider_session_ref,
    cancelRequestedAt: row.cancel_requested_at,
    cancelSource: row.cancel_source,
    resultOutcomeId: row.result_outcome_id,
    report: reportOf(row),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    finishedAt: row.finished_at,
    currentAttemptNo: row.current_attempt_no,
    waitingSince: row.waiting_since,
    originKind: row.origin_kind,
    reportTo: {
      workspaceId: row.report_workspace_id || row.origin_workspace_id,
      conversationId: row.report_conversation_id || row.origin_conversation_id,
    },
    pendingRevision: row.pending_revision,
    stopReason: row.stop_reason,
    priorDeliveries: jsonOr<Work['priorDeliveries']>(row.prior_deliveries_json, []),
  }
}

/**
 * An attempt always has a run, unlike a work: both run columns are NOT NULL in cw_attempts, so no
 * null case is needed.
 */
export function toAttempt(row: AttemptRow): Attempt {
  return {
    workId: row.work_id,
    attemptNo: row.attempt_no,
    trigger: row.trigger_kind,
    run: { workspaceId: row.run_workspace_id, runId: row.run_id },
    engineRunId: row.engine_run_id,
    providerSessionRef: row.provider_session_ref,
    sessionMode: row.session_mode,
    supplementCursor: row.supplement_cursor,
    contractRevision: row.contract_revision,
    createdAt: row.created_at,
    startedAt: row.started_at,
    endedAt: row.ended_at,
    endState: row.end_state,
  }
}

/**
 * The caller picks `Kind`, and the cast takes its word for it; the query must have selected rows
 * of that kind. With a row of another kind the body would have the wrong type without an error. An
 * unreadable body is null.
 */
export function toOutcome<Kind extends OutcomeKind>(row: OutcomeRow): Outcome<Kind> {
  return {
    seq: row.seq,
    attemptNo: row.attempt_no,
    outcomeId: row.outcome_id,
    workId: row.work_id,
    runId: row.run_id,
    contractHash: row.contract_hash,
    kind: row.kind as Kind,
    body: jsonOr<Outcome<Kind>['body']>(row.body_json, null),
    contentHash: row.content_hash,
    createdAt: row.created_at,
  }
}

/**
 * The fallbacks equal the defaults of the columns in cw_blockers, so a damaged list looks like one
 * that was never filled.
 */
export function toBlocker(row: BlockerRow): Blocker {
  return {
    blockerId: row.blocker_id,
    workId: row.work_id,
    attemptNo: row.attempt_no,
    kind: row.kind,
    gaps: jsonOr<Blocker['gaps']>(row.gaps_json, []),
    completedScope: jsonOr<Blocker['completedScope']>(row.completed_scope_json, {}),
    resolvableBy: jsonOr<Blocker['resolvableBy']>(row.resolvable_by_json, []),
    reason: jsonOr<Blocker['reason']>(row.reason_json, {}),
    fingerprint: row.fingerprint,
    supplementBaseline: row.supplement_baseline ?? 0,
    state: row.state,
    card: { state: row.card_state, messageId: row.card_message_id, publishedAt: row.card_published_at },
    expiresAt: row.expires_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    closedAt: row.closed_at,
  }
}

/**
 * The report comes from the revision's own columns and not from the work, which is how an older
 * version can keep its report after the work has moved on to a new one.
 */
export function toRevision(row: RevisionRow): Revision {
  return {
    workId: row.work_id,
    revision: row.revision,
    baseRevision: row.base_revision,
    kind: row.kind,
    source: row.source,
    contract: jsonOr<Revision['contract']>(row.contract_json, null),
    contractHash: row.contract_hash,
    userQuote: row.user_quote,
    quoteMessageRef: row.quote_message_ref,
    diff: jsonOr<Revision['diff']>(row.diff_json, {}),
    state: row.state,
    resultOutcomeId: row.result_outcome_id,
    report: reportOf(row),
    finishedAt: row.finished_at,
    noticeMessageId: row.notice_message_id,
    createdAt: row.created_at,
  }
}

export function toInput(row: InputRow): WorkInput {
  return {
    workId: row.work_id,
    inputKey: row.input_key,
    kind: row.kind,
    datasetId: row.dataset_id,
    datasetRevision: row.dataset_revision,
    recordId: row.record_id,
    recordRevision: row.record_revision,
    path: row.path,
    acceptedFingerprint: row.accepted_fingerprint,
    finalFingerprint: row.final_fingerprint,
    finalCheck: row.final_check,
    checkedAt: row.checked_at,
  }
}

/**
 * An executor that can't be read turns into the workspace itself, which is also the default of the
 * column. An unreadable contract is null, so a caller has to look before using it.
 */
export function toHandoffDraft(row: HandoffDraftRow): HandoffDraft {
  return {
    draftId: row.draft_id,
    localEpoch: row.local_epoch,
    ownerUserId: row.owner_user_id,
    takeoverId: row.takeover_id,
    requestRef: row.request_ref,
    source: { workspaceId: row.source_workspace_id, conversationId: row.source_conversation_id },
    target: {
      workspaceId: row.target_workspace_id,
      executor: jsonOr<WorkExecutor>(row.executor_json, { kind: 'workspace' }),
    },
    contract: jsonOr<HandoffDraft['contract']>(row.contract_json, null),
    routingId: row.routing_id,
    evidenceRefs: jsonOr<string[]>(row.evidence_refs_json, []),
    materials: jsonOr<HandoffDraft['materials']>(row.materials_json, []),
    userChoice: row.user_choice === 1,
    state: row.state,
    cardMessageId: row.card_message_id,
    workId: row.work_id,
    expiresAt: row.expires_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/** An input by what it is, whatever version of it is meant; a record is its revision. */
export function inputKeyOf(ref: WorkInputRef): string {
  // Only `./` at the very start is dropped: `././a.csv` and `a.csv` both give `file:a.csv`, while
  // `../a.csv` and `x/./a.csv` stay as they are.
  if (ref.kind === 'workspace_file') return `file:${ref.path.replace(/^(?:\.\/)+/, '')}`
  // Record `r1` at revisions 2 and 3 has two keys, `record:r1@2` and `record:r1@3`. A dataset
  // leaves its revision out, so two revisions of `d1` share `dataset:d1` and can't both be inputs
  // of one work.
  return ref.kind === 'record' ? `record:${ref.recordId}@${ref.revision}` : `dataset:${ref.datasetId}`
}

/**
 * Hashes just what makes two blockers the same problem. Of each gap `key`, `need` and `impact`
 * count, and of the reason its code, so other details may differ without changing the result.
 * Absent lists count as empty ones and an absent reason as a null code: `{ kind }` and `{ kind,
 * gaps: [], resolvableBy: [] }` have the same fingerprint. Taking in another field would make
 * stored fingerprints differ from newly computed ones.
 */
export const blockerFingerprint = ({ kind, gaps, resolvableBy, reason }: Partial<BlockerContent>): string =>
  contentHash({
    kind,
    gaps: (gaps ?? []).map(({ key, need, impact }) => ({ key, need, impact })),
    resolvableBy: resolvableBy ?? [],
    reasonCode: reason?.code ?? null,
  })
