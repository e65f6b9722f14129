/*
 * Opens, extends and ends the waits of one turn by dispatching events to its session. It keeps no
 * decisions of its own: each answer is read from the session's state, also right after a dispatch,
 * because that shows whether the event was taken. A wait passes the checks in `waitBegin`, has its
 * request fitted to the size limit and then gets its deadline and owner. Timeouts are not
 * triggered here; the caller reports them through `waitEnd`.
 */
import {
  DECISION_REQUEST_MAX_BYTES,
  decisionOperability,
} from '../../../../contracts/decisions/decisionOperability.ts'
import {
  DECISION_TIMEOUT_DEFAULTS,
  type DecisionKind,
  normalizeDecisionTimeouts,
} from '../../../../contracts/decisions/decisionTimeouts.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import type { ProgressSession } from '../sessions/progressSession.ts'
import type { DecisionRequest, WaitResult } from '../state/progressEvent.ts'
import { type Decision, entryOf } from '../state/progressState.ts'
import type { ProgressRecords } from '../store/progressRecords.ts'

export type WaitRefusal =
  | 'runtime_unavailable'
  | 'invalid_kind'
  | 'invalid_request'
  | 'duplicate_decision_id'
  | 'request_storage_unavailable'
  | 'run_ended'

export interface WaitFields {
  kind: DecisionKind
  toolUseId: string
  request: DecisionRequest
  line?: string | null
  timeoutMs?: unknown
  stepId?: string | null
}

/** The decisions that one turn waits for. The waiter has the timers; this says what is waited for and until when. */
export interface DecisionRuntime {
  /** Whether the turn can wait for its user at all. */
  readonly enabled: boolean
  /** How many decisions are still open. */
  count(): number
  /**
   * `persisted` is false when the session is degraded, although the wait has begun.
   */
  waitBegin(
    wait: WaitFields,
  ): { ok: true; persisted: boolean; record: Decision } | { ok: false; reason: WaitRefusal }
  /**
   * Null for an unknown decision; one that has ended still gives its last deadline.
   */
  deadlineOf(id: string): number | null
  /** Ends a wait once; answers the decision as it then is. */
  waitEnd(id: string, result: WaitResult): Decision | null
  /** Lets the answer settle another tool call too, or no longer. */
  waitAlias(id: string, toolUseId: string, remove?: boolean): void
}

/**
 * What a timeout amounts to for each kind. It is written into the policy of the wait and not
 * carried out here.
 */
const ON_TIMEOUT = { permission: 'deny', question: 'decline', elicitation: 'cancel' } as const

export function createDecisionRuntime(
  env: Environment,
  records: ProgressRecords,
  /** This server process. */
  executor: string,
  session: ProgressSession,
  now: () => number,
): DecisionRuntime {
  const decisionOf = (id: string) => entryOf(session.state.decisions, id) ?? null

  /** The request as it fits into an event; a larger one is stored apart. */
  function fitRequest(id: string, request: DecisionRequest): DecisionRequest | null {
    if (isSmall(request)) return request
    try {
      // Stored before the event is made, so that `requestRef` never names a request whose storing
      // failed.
      records.putRequest(session.conversationId, id, request)
      return { ...request, input: null, truncated: true, requestRef: id }
    } catch (error) {
      env.log.warn('[Decision] request could not be stored apart', { id, reason: codeOf(error) ?? 'failed' })
    }
    // The preview is for reading only; choices and scope are what the answer needs.
    const { rawInputPreview: _, ...input } = isRecord(request.input) ? request.input : {}
    const reduced = { ...request, input, truncated: true }
    // Without the preview it may still be too large; null then makes `waitBegin` refuse the wait.
    return isSmall(reduced) ? reduced : null
  }

  const runtime: DecisionRuntime = {
    get enabled() {
      // Read afresh at every use, since the session can end or be disposed of while this object
      // lives on.
      return session.state.capabilities?.decisionProjection === true && !session.disposed && !session.ended
    },

    // The snapshot's waits can include entries without a `resolution` field, which are no
    // decisions and don't count.
    count: () => session.snapshot().waits.filter((wait) => 'resolution' in wait && !wait.resolution).length,

    waitBegin({ kind, toolUseId, request, line, timeoutMs, stepId }) {
      const refuse = (reason: WaitRefusal) => ({ ok: false, reason }) as const
      if (!runtime.enabled) return refuse('runtime_unavailable')
      // `hasOwn` also turns away inherited names such as `constructor`, which `in` would accept.
      if (!Object.hasOwn(DECISION_TIMEOUT_DEFAULTS, kind)) return refuse('invalid_kind')
      if (decisionOperability(request) !== 'ready') return refuse('invalid_request')
      // A permission for tool call `t1` becomes `permission:t1`. An ended decision keeps its id
      // taken for as long as the state holds it.
      const id = `${kind}:${toolUseId}`
      if (decisionOf(id)) return refuse('duplicate_decision_id')
      const fitting = fitRequest(id, request)
      if (!fitting) return refuse('request_storage_unavailable')

      const ms = normalizeDecisionTimeouts({ [kind]: timeoutMs }, env.variables)[kind]
      const since = now()
      session.dispatch('wait.begin', {
        id,
        kind,
        toolUseId,
        request: fitting,
        line: line || (kind === 'permission' ? '等待操作授权' : '等待补充信息'),
        owner: {
          userId: session.owner.userId,
          workspaceId: session.owner.projectName,
          conversationId: session.conversationId,
          runId: session.runId,
          executor,
        },
        stepId: stepId ?? entryOf(session.state.bindings, toolUseId)?.stepId ?? null,
        since,
        deadlineAt: since + ms,
        timeoutPolicy: { kind, ms, onTimeout: ON_TIMEOUT[kind] },
      })
      // If the decision is missing after the dispatch, the session did not take the event, and the
      // caller must not wait.
      const record = decisionOf(id)
      return record ? { ok: true, persisted: !session.degraded, record } : refuse('run_ended')
    },

    deadlineOf: (id) => decisionOf(id)?.deadlineAt ?? null,

    waitEnd(id, result) {
      const decision = decisionOf(id)
      // The first result stands: a timeout that comes after the answer changes nothing and gets
      // the answered decision back.
      if (!decision || decision.resolution) return decision
      const { runId } = decision.owner
      session.dispatch('wait.end', { id, ...result }, { runId })
      // A timeout also leaves a block behind, so that the turn shows as blocked and not as working
      // again.
      if (result.resolution === 'timeout') {
        const block = { id: `decision-timeout:${id}`, source: 'decision-timeout' }
        const { toolUseId } = decision
        session.dispatch('block.begin', { ...block, line: '等待超时，本次请求已结束', toolUseId }, { runId })
      }
      return decisionOf(id)
    },

    waitAlias(id, toolUseId, remove = false) {
      if (runtime.enabled)
        session.dispatch(remove ? 'wait.alias.remove' : 'wait.alias.add', { id, toolUseId })
    },
  }
  return runtime
}

/**
 * Counts UTF-8 bytes and not characters: a Chinese character mostly takes three. A request of
 * exactly the limit still fits.
 */
const isSmall = (request: DecisionRequest) =>
  Buffer.byteLength(JSON.stringify(request)) <= DECISION_REQUEST_MAX_BYTES
