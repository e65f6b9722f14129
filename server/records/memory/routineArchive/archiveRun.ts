import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Experiences } from '../experiences/experiences.ts'
import type { OpenVikingClient, SessionMessage } from '../service/openVikingClient.ts'
import {
  isOpenVikingAuthError,
  isOpenVikingNotFoundError,
  OpenVikingError,
} from '../service/openVikingErrors.ts'
import { type ArchiveBreakers, markerIn } from './archiveBreakers.ts'
import { type ArchiveMode, buildRoutineArchiveMessages, type ToolEvidence } from './archiveMessages.ts'
import type { CaseNameOf } from './routineCases.ts'
import {
  type ArchivedWorkspace,
  type ArchiveRow,
  isoOf,
  type RoutineArchiveNeeds,
  type RunStore,
} from './routineRuns.ts'
import { readRunAttempts } from './runAttempts.ts'

/** A run that is being told to the memory service. */
export interface ArchiveWork {
  store: RunStore
  row: ArchiveRow
  workspace: ArchivedWorkspace
  client: OpenVikingClient
  /** Runs before belong to somebody else. */
  since: number
  signal: AbortSignal
  /**
   * Throws when the server stops, the workspace has gone or somebody else has come meanwhile: then nothing is to be
   * touched any more.
   */
  assertGoingOn(): void
}

/** Tells one run. "unavailable" is a failure of the service, which others would meet as well. */
export type ArchiveRun = (work: ArchiveWork) => Promise<'done' | 'failed' | 'unavailable'>

type Parts = Pick<
  Experiences,
  'auditPublishedExperiences' | 'listExperienceReads' | 'recordRoutineToolObservations'
> & {
  caseNameOf: CaseNameOf
  now(): number
}

/** Nothing but what routines can learn from. */
const ROUTINE_ARCHIVE_MEMORY_POLICY = { memory_types: ['experiences'] }
const FIRST_CHECK_MS = 1000
const MAX_WAIT_MS = 30 * 24 * 3_600_000
const FIRST_RETRY_MS = 10_000
const LONGEST_RETRY_MS = 24 * 3_600_000

/** The first follows soon, the last days later: a service may be away for a weekend. */
const retryAfter = (attempts: number) =>
  Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 6 ** Math.max(0, attempts - 1))

const isRefused = (error: unknown) =>
  error instanceof OpenVikingError && [400, 422].includes(error.status ?? 0)

/** The service takes no part in what it can't understand; that is no failure of the run. */
class Refusal extends Error {}

export function createArchiveRun(
  { log }: Pick<Environment, 'log'>,
  needs: RoutineArchiveNeeds,
  breakers: ArchiveBreakers,
  parts: Parts,
): ArchiveRun {
  /** The last run whose session the service has refused. */
  let refusedRun: string | null = null

  /** What was begun in one way is ended in it. */
  function resolveArchiveMode({ messages_sent: sent, payload }: ArchiveRow): ArchiveMode {
    if (sent === 0) return breakers.takesDeclarations ? 'declaration' : 'observation'
    const kept = parseJson(payload ?? '')
    return isJsonObject(kept) && kept.mode === 'declaration' ? 'declaration' : 'observation'
  }

  /** What has worked is known here alone, and speaks against experiences that forbid it. */
  function noteToolEvidence(
    { row, workspace, client }: ArchiveWork,
    routineId: string,
    { called, successKeyPaths }: ToolEvidence,
  ): void {
    const scope = { workspaceId: workspace.projectName, routineId }
    const { tenantId: accountId, defaultUserId: ovUserId } = client.config
    try {
      parts.recordRoutineToolObservations({ ...scope, runId: row.run_id, called, successKeyPaths })
      const suppressed = parts.auditPublishedExperiences(scope, { accountId, ovUserId })
      if (suppressed.length > 0) {
        log.info('[OpenViking] 经验成功反例复查:', { runId: row.run_id, suppressed })
      }
    } catch (error) {
      log.warn('[OpenViking] 例行工具事实记录或经验复查失败(不影响归档):', messageOf(error))
    }
  }

  /** One for each run, however often it is begun: after a lost answer it may be there already. */
  async function openSession(work: ArchiveWork, routineId: string): Promise<string> {
    const { store, row, client, signal } = work
    if (row.ov_session_id) return row.ov_session_id
    const id = `routine-${routineId}-${row.run_id}`
    const exists = row.attempts > 1 && (await isThere(client, id))
    if (!exists) {
      const session = { session_id: id, memory_policy: ROUTINE_ARCHIVE_MEMORY_POLICY }
      await client.createSession(session, { signal }).catch((error) => {
        throw isRefused(error) ? refusalOfSession(row.run_id, id, error) : error
      })
    }
    refusedRun = null
    work.assertGoingOn()
    store.saveExperienceArchiveProgress(row.run_id, { ovSessionId: id })
    return id
  }

  async function isThere(client: OpenVikingClient, sessionId: string): Promise<boolean> {
    try {
      await client.getSession(sessionId)
      return true
    } catch (error) {
      if (isOpenVikingNotFoundError(error)) return false
      throw error
    }
  }

  /** The service may only dislike the id, which people have chosen. Twice in a row it is the whole request. */
  function refusalOfSession(runId: string, sessionId: string, error: unknown): unknown {
    const mayBeItsId = !/^[\w-]+$/.test(sessionId)
    if (mayBeItsId || refusedRun === null || refusedRun === runId) {
      if (!mayBeItsId) refusedRun = runId
      return error
    }
    breakers.openArchiveBreaker('session-refused')
    return new Refusal('session-refused')
  }

  async function send(
    work: ArchiveWork,
    sessionId: string,
    messages: readonly SessionMessage[],
    mode: ArchiveMode,
  ): Promise<void> {
    const { store, row, client, signal } = work
    for (let sent = row.messages_sent; sent < messages.length; sent++) {
      try {
        await client.addMessage(sessionId, messages[sent]!, { signal })
      } catch (error) {
        if (sent > 0 || mode !== 'declaration' || !isRefused(error)) throw error
        breakers.openDeclarationBreaker('case-spec-refused')
        throw new Refusal('case-spec-refused')
      }
      work.assertGoingOn()
      store.saveExperienceArchiveProgress(row.run_id, { messagesSent: sent + 1 })
      // Its session was deleted meanwhile.
      if (!store.getExperienceArchive(row.run_id)?.payload) throw new Refusal('session-deleted')
    }
  }

  async function archive(work: ArchiveWork): Promise<void> {
    const { store, row, workspace, client, signal } = work
    const runId = row.run_id
    const skip = (reason: string) => store.completeExperienceArchive(runId, { status: 'skipped', reason })
    const run = store.getRun(runId)
    if (!run?.task_id) return void skip('run-missing')
    if (Date.parse(run.started_at ?? row.created_at) < work.since) return void skip('before-this-memory')
    if (Date.parse(row.created_at) < parts.now() - MAX_WAIT_MS) return void skip('expired')
    const task = await needs.routines.getRoutine(workspace.workspacePath, run.task_id)
    const attempts = await readRunAttempts(needs, workspace, store, row)
    work.assertGoingOn()
    if (!task) return void skip('routine-missing')

    const mode = resolveArchiveMode(row)
    const reads = parts.listExperienceReads(runId).map(({ handle, entryUri }) => [handle, entryUri] as const)
    const { messages, stats, evidence } = buildRoutineArchiveMessages({
      task,
      caseName: parts.caseNameOf({ workspaceId: workspace.projectName, routineId: task.id }),
      outcome: store.getRunOutcome(runId) ?? { execution: null, delivery: null, business: null },
      attempts,
      mode,
      readExperiences: new Map(reads),
    })
    if (stats.toolCalls === 0) return void skip('no-tool-calls')
    noteToolEvidence(work, task.id, evidence)

    store.saveExperienceArchiveProgress(runId, { payload: JSON.stringify({ mode, messages }) })
    const ovSessionId = await openSession(work, task.id)
    await send(work, ovSessionId, messages, mode)
    const { status, taskId, archiveUri, reason } = await client.commitSession(ovSessionId, { signal })
    work.assertGoingOn()
    const marker = status === 'skipped' ? markerIn(reason) : null
    if (marker) {
      breakers.openArchiveBreaker(marker)
      throw new Refusal(marker)
    }
    // An earlier commit may have arrived, and its answer been lost.
    if (status === 'skipped' && row.attempts === 1) return void skip(reason ?? 'nothing-to-extract')
    const extraction = { status: 'pending' }
    store.completeExperienceArchive(
      runId,
      { status, taskId, archiveUri, ovSessionId, messages: messages.length, stats, extraction },
      { extractionCheckAt: isoOf(parts.now() + FIRST_CHECK_MS) },
    )
  }

  return async (work) => {
    const { store, row } = work
    try {
      await archive(work)
      return 'done'
    } catch (error) {
      // Whoever goes on finds the row as it is.
      work.assertGoingOn()
      const isRefusal = error instanceof Refusal
      const retryAt = isRefusal ? null : isoOf(parts.now() + retryAfter(row.attempts))
      store.failExperienceArchive(row.run_id, error, { retryAt, countAttempt: !isRefusal })
      if (isRefusal) return 'failed'
      log.warn('[OpenViking] 例行归档失败,稍后再试:', { runId: row.run_id, message: messageOf(error) })
      const isOfService =
        error instanceof OpenVikingError && (error.retryable || isOpenVikingAuthError(error))
      return isOfService ? 'unavailable' : 'failed'
    }
  }
}
