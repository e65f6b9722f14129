/*
 * Keeps one row per finished agent run in `agent_runs` and amends it afterwards. Recording turns a
 * run's report into columns and replaces the row of the same run id; later costs and degraded
 * events are updates that need the row to be there and return false without it. Forgetting blanks
 * the columns that can quote a conversation, batch by batch, and leaves the row. The database work
 * goes through `attempt`, and nothing is held in memory between calls.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { DatasetRead, DatasetReads } from './datasetReads.ts'
import { parseJson, type RunDatabase, toJson, toNumber, toText, toWholeNumber } from './runDatabase.ts'

type Maybe<T> = T | null | undefined

/** One finished run, as the engine adapter reports it. What isn't known is left out. */
interface AgentRunRecord {
  /**
   * When blank, a key is made of the conversation and the end time, such as "talk:5000", so two
   * such reports replace each other only if both parts agree.
   */
  runId?: Maybe<string>
  progress?: unknown
  /**
   * Also the second key under which dataset reads are looked up, after the engine's session id.
   */
  conversationId?: Maybe<string>
  /** The engine's own session id. */
  providerConversationRef?: Maybe<string>
  workspaceId?: Maybe<string>
  /** The workspace key. */
  projectName?: Maybe<string>
  userId?: Maybe<string | number>
  employeeId?: Maybe<string>
  employeeDirectiveVersion?: Maybe<number>
  workspaceDirectiveSnapshot?: Maybe<number>
  /** "interactive" unless given. */
  triggerType?: Maybe<string>
  playbookId?: Maybe<string>
  playbookManifestHash?: Maybe<string>
  skillId?: Maybe<string>
  /**
   * In milliseconds on the clock of `Date.now()`, which stands in for a missing end.
   */
  startedAt?: Maybe<number>
  /** Now unless given. */
  completedAt?: Maybe<number>
  /** From the start to the end unless given. */
  durationMs?: Maybe<number>
  durationApiMs?: Maybe<number>
  numTurns?: Maybe<number>
  /** What this run alone has cost. */
  totalCostUsd?: Maybe<number>
  /** The engine's token counts, in either of its spellings. */
  usage?: Maybe<object>
  stopReason?: Maybe<string>
  /**
   * Stored as 1 for a truthy value of whatever type, otherwise as 0.
   */
  isError?: unknown
  errorKind?: Maybe<string>
  /**
   * Stored as 0 when missing, unlike the other counts given here directly, which stay null.
   */
  permissionDenialCount?: Maybe<number>
  /** Tool name to number of calls. */
  toolCounts?: Maybe<Readonly<Record<string, number>>>
  runtimeMode?: Maybe<string>
  featureFlagSnapshot?: unknown
  stageTimings?: unknown
  projectionHash?: Maybe<string>
  contextHash?: Maybe<string>
  nativeFeatureFlags?: unknown
  mcpStartupSummary?: unknown
  /**
   * Stored at its full length; the limit on events applies when a later one is appended.
   */
  degradedEvents?: Maybe<readonly unknown[]>
  structuredOutputStatus?: unknown
  timeToFirstEventMs?: Maybe<number>
  timeToFirstTextMs?: Maybe<number>
  timeToFirstToolMs?: Maybe<number>
  abortCleanupMs?: Maybe<number>
  userMessageSnippet?: Maybe<string>
  resultSnippet?: Maybe<string>
  /** Unless given, what the conversation has read since its last run. */
  datasetReads?: Maybe<readonly DatasetRead[]>
}

const SNIPPET_CHARS = 200
const MAX_DEGRADED_EVENTS = 20

/**
 * The first three finish within the call and tell whether a row was written. `forgetWords` gives
 * way between batches, so its work is done only when the promise resolves.
 */
export interface AgentRuns {
  /** Whether a row was written. A repeated run, such as a routine's second try, takes the place of the first. */
  recordAgentRun(record: AgentRunRecord): boolean
  /** Adds what the engine spent for the run after its end; a run whose cost is unknown stays so. */
  addRunBackgroundCost(cost: { runId: Maybe<string>; costUsd: Maybe<number> }): boolean
  /** False while the run has no row; its record brings the whole list. */
  recordRunDegradedEvent(entry: { runId: Maybe<string>; event: Maybe<object> }): boolean
  /** Empties what quotes a user's conversation, or all of a workspace; the figures stay. */
  forgetWords(of: { projectName: string; userId: string; sessionId?: string }): Promise<void>
}

const ROWS_AT_ONCE = 1000

export function createAgentRuns({ prepare, attempt, emptyLog }: RunDatabase, reads: DatasetReads): AgentRuns {
  return {
    recordAgentRun(record) {
      // Taking the reads and building the row belong to the attempt as much as the write does.
      const insert = () => {
        const { conversationId, providerConversationRef } = record
        // Called only when the record brings no list of its own. An empty list counts as an
        // answer, both from the record and from the first lookup, and ends the search.
        const takeReads = () =>
          reads.takeDatasetReads(providerConversationRef) ?? reads.takeDatasetReads(conversationId)
        const row = toRow(record, record.datasetReads ?? takeReads())
        // The new row is built from this record alone: a cost or an event added to the earlier row
        // is lost unless the record includes it.
        return insertRow(prepare, 'agent_runs', row, 'INSERT OR REPLACE')
      }
      return attempt('agent run', false, insert, record.runId || record.conversationId)
    },

    addRunBackgroundCost({ runId, costUsd }) {
      // Zero and negative amounts are refused, so the total can only grow here.
      const cost = toNumber(costUsd)
      if (!runId || cost === null || cost <= 0) return false
      // The database does the sum, so 0.40 and a cost of 0.05 become 0.45 without a read first.
      // The NULL test matters for the result: NULL plus a number is still NULL, but the row would
      // count as changed and the answer would be true. A known cost of 0 does take the addition.
      const add = () =>
        prepare(
          `UPDATE agent_runs SET total_cost_usd = total_cost_usd + ?
           WHERE run_id = ? AND total_cost_usd IS NOT NULL`,
        ).run(cost, runId).changes > 0
      return attempt('background cost', false, add, runId)
    },

    recordRunDegradedEvent({ runId, event }) {
      if (!runId || !event) return false
      // Reading the list and writing it back happen without an await between them, so no other
      // call in this process can slip in and have its event overwritten.
      const append = () => {
        const run = prepare<{ events: string | null }>(
          'SELECT degraded_events_json AS events FROM agent_runs WHERE run_id = ?',
        ).get(runId)
        if (!run) return false
        const known = parseJson(run.events)
        // A column that holds no list starts a new one. With 20 events known, the new one makes 21
        // and the oldest is dropped.
        const events = [...(Array.isArray(known) ? known : []), event].slice(-MAX_DEGRADED_EVENTS)
        const update = prepare('UPDATE agent_runs SET degraded_events_json = ? WHERE run_id = ?')
        return update.run(toJson(events), runId).changes > 0
      }
      return attempt('degraded event', false, append, runId)
    },

    // Without a session the default null switches that condition off, and all of the user's runs
    // in the workspace match. A given session may be either the engine's id or the conversation's.
    async forgetWords({ projectName, userId, sessionId = null }) {
      const find = () =>
        prepare<number>(
          `SELECT rowid FROM agent_runs WHERE project_name = @projectName AND user_id = @userId
             AND (@sessionId IS NULL OR @sessionId IN (provider_conversation_ref, conversation_id))`,
        )
          .pluck()
          .all({ projectName, userId, sessionId })
      // The row ids travel as one JSON parameter, so the statement's text is the same for a batch
      // of any size.
      const empty = (rows: number[]) =>
        prepare(
          `UPDATE agent_runs SET user_message_snippet = NULL, result_snippet = NULL, progress_json = NULL,
             structured_output_status_json = NULL
           WHERE rowid IN (SELECT value FROM json_each(?))`,
        ).run(JSON.stringify(rows))
      const rows = attempt('forgetting', [], find)
      // A routine may have left tens of thousands, and others have their turn in between.
      for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
        // For 2500 rows the batches are 1000, 1000 and 500. Each is an attempt of its own, so the
        // updates don't form one unit.
        attempt('forgetting', undefined, () => void empty(rows.slice(from, from + ROWS_AT_ONCE)))
        await nextTurn()
      }
      // Runs once, after the last batch, and also when no row matched.
      attempt('forgetting', undefined, emptyLog)
    },
  }
}

/**
 * Maps a report to column names. `??` keeps a given 0, as for a duration, while `||` also replaces
 * an empty text, as for the trigger type.
 */
function toRow(record: AgentRunRecord, datasetReads: readonly DatasetRead[] | null) {
  // Read once, so that the creation time and a defaulted end are the same instant.
  const now = Date.now()
  const completedAt = toWholeNumber(record.completedAt) ?? now
  const startedAt = toWholeNumber(record.startedAt)
  // A start at 1000 and an end at 4500 give 3500. An unknown start leaves the duration unknown
  // instead of counting from zero.
  const elapsed = startedAt === null ? null : completedAt - startedAt
  const { calls, stats } = normalizeToolCounts(record.toolCounts)
  return {
    run_id: toText(record.runId)?.trim() || `${record.conversationId || 'unknown'}:${completedAt}`,
    progress_json: toJson(record.progress),
    conversation_id: toText(record.conversationId),
    provider_conversation_ref: toText(record.providerConversationRef),
    workspace_id: toText(record.workspaceId),
    project_name: toText(record.projectName),
    user_id: toText(record.userId),
    employee_id: toText(record.employeeId),
    employee_directive_version: toWholeNumber(record.employeeDirectiveVersion),
    workspace_directive_snapshot: toWholeNumber(record.workspaceDirectiveSnapshot),
    trigger_type: record.triggerType || 'interactive',
    playbook_id: toText(record.playbookId),
    playbook_manifest_hash: toText(record.playbookManifestHash),
    skill_id: record.skillId || null,
    started_at: startedAt,
    completed_at: completedAt,
    duration_ms: toWholeNumber(record.durationMs) ?? elapsed,
    duration_api_ms: toWholeNumber(record.durationApiMs),
    num_turns: toWholeNumber(record.numTurns),
    total_cost_usd: toNumber(record.totalCostUsd),
    ...splitUsage(record.usage ?? {}),
    stop_reason: toText(record.stopReason),
    is_error: record.isError ? 1 : 0,
    error_kind: toText(record.errorKind),
    permission_denial_count: toWholeNumber(record.permissionDenialCount) ?? 0,
    tool_call_count: calls,
    tool_stats: stats,
    runtime_mode: toText(record.runtimeMode),
    feature_flag_snapshot_json: toJson(record.featureFlagSnapshot),
    stage_timings_json: toJson(record.stageTimings),
    projection_hash: toText(record.projectionHash),
    context_hash: toText(record.contextHash),
    native_feature_flags_json: toJson(record.nativeFeatureFlags),
    mcp_startup_summary_json: toJson(record.mcpStartupSummary),
    degraded_events_json: toJson(record.degradedEvents),
    structured_output_status_json: toJson(record.structuredOutputStatus),
    time_to_first_event_ms: toWholeNumber(record.timeToFirstEventMs),
    time_to_first_text_ms: toWholeNumber(record.timeToFirstTextMs),
    time_to_first_tool_ms: toWholeNumber(record.timeToFirstToolMs),
    abort_cleanup_ms: toWholeNumber(record.abortCleanupMs),
    user_message_snippet: toSnippet(record.userMessageSnippet),
    result_snippet: toSnippet(record.resultSnippet),
    dataset_reads_json: toJson(datasetReads),
    created_at: now,
  }
}

/**
 * Yields the four token columns that `toRow` spreads into the row; a count found under none of its
 * names is null.
 */
function splitUsage(given: object) {
  const usage = given as Readonly<Record<string, unknown>>
  const read = (...names: string[]) => {
    // The first name with a value wins, and 0 is a value: with `input_tokens` null and
    // `inputTokens` 120 the result is 120, but with `input_tokens` 0 it is 0.
    const name = names.find((name) => usage[name] !== null && usage[name] !== undefined)
    return name === undefined ? null : toWholeNumber(usage[name])
  }
  return {
    input_tokens: read('input_tokens', 'inputTokens'),
    output_tokens: read('output_tokens', 'outputTokens'),
    cache_read_tokens: read('cache_read_input_tokens', 'cacheReadInputTokens', 'cache_read_tokens'),
    cache_creation_tokens: read(
      'cache_creation_input_tokens',
      'cacheCreationInputTokens',
      'cache_creation_tokens',
    ),
  }
}

/**
 * Drops unnamed tools and counts that aren't finite positive numbers, so that the total and the
 * stored list agree: Read 3 and Bash 0 give 3 calls and a list with Read alone.
 */
function normalizeToolCounts(counts: AgentRunRecord['toolCounts']): { calls: number; stats: string | null } {
  const kept = Object.entries(counts ?? {}).filter(
    ([tool, count]) => tool && Number.isFinite(count) && count > 0,
  )
  // Without a usable count the total is 0 but the list is null, not an empty object.
  if (kept.length === 0) return { calls: 0, stats: null }
  return { calls: kept.reduce((sum, [, count]) => sum + count, 0), stats: toJson(Object.fromEntries(kept)) }
}

/**
 * Null stays null, the same value that `forgetWords` leaves behind. `String` covers a value that
 * isn't text at run time despite its type.
 */
function toSnippet(text: Maybe<string>): string | null {
  return text === null || text === undefined ? null : firstCharacters(String(text), SNIPPET_CHARS)
}
