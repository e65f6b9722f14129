/*
 * Records what reaches a work after its acceptance and reads it back: supplements, the user's
 * words and submissions are rows in cw_outcomes, and checks of inputs are updates in cw_inputs.
 * Appends run in a transaction that first reads the work, so the phase, contract hash and attempt
 * number they go by belong to one state. The rowid of an outcome gives the order and also serves
 * as the cursor: attempts and blockers remember a rowid, and the supplement lists are windows
 * between two of them. A supplement may also narrow the contract and queue the next attempt, all
 * within the same transaction.
 */
import type { Submission } from '../../../../contracts/work/submission.ts'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { AttemptTrigger, OutcomeKind } from '../../../../contracts/work/workVocabulary.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { firstLetters } from '../clip.ts'
import {
  type QueuedAttempt,
  required,
  type StoreParts,
  staleWork,
  stateConflict,
  type WorkChanges,
} from './changes.ts'
import {
  INPUT_CHECKS,
  type InputCheck,
  type Narrowing,
  type Outcome,
  type SupplementBody,
  type SupplementSource,
  type Work,
  type WorkInput,
  type WorkScope,
} from './records.ts'
import {
  type InputRow,
  inputKeyOf,
  jsonOr,
  type OutcomeRow,
  toInput,
  toOutcome,
  toWork,
  type WorkRow,
} from './rows.ts'
import { holdsResumption } from './waiting.ts'

/** Of the words that a user types into a running execution session. */
export const USER_SUPPLEMENT_TEXT_CHARS = 4000

export interface NewSupplement {
  workId: string
  /** Missing when the host itself has something for the work. */
  scope?: WorkScope | null
  source: SupplementSource
  body: Omit<SupplementBody, 'source' | 'narrowing' | 'messageRef' | 'requestHash'>
  /** Of the user's message: with the same content again it brings nothing new. */
  messageRef?: string | null
  /** What was asked for, where the body alone would look different each time. */
  requestHash?: string
  narrowing?: {
    /** The agreement from which the units were taken. */
    baseRevision: number
    contract: WorkContract
    /**
     * Taken over as given: it is stored with the new revision and becomes the hash on the
     * supplement's own outcome.
     */
    contractHash: string
    excludedUnits: string[]
  } | null
  /** How the work goes on if it waits. */
  resume?: { runId: string; trigger: AttemptTrigger } | null
}

/** What arrives for a work after it was accepted, what its executor declares, and what it works with. */
export interface Supplements {
  /**
   * `queued` is null when the supplement was only recorded: for a replay, without `resume`, or
   * when the work does not wait or its blocker holds it.
   */
  supplyWork(supplement: NewSupplement): { work: Work; queued: QueuedAttempt | null; replayed: boolean }
  /** Refuses for a work that has ended or is being stopped: nothing that comes revives it. */
  assertTakesSupplements(workId: string): void
  /** The same message that said the same before. */
  findSupplement(workId: string, messageRef: string, requestHash: string): Outcome<'supplement'> | null
  listUnconsumedSupplements(workId: string): Outcome<'supplement'>[]
  /** What the agent of an attempt is to hear of. */
  listAttemptSupplements(workId: string, attemptNo: number): Outcome<'supplement'>[]
  /** What the user has said into an attempt, and into the one before if that was cut off: it may not have listened yet. */
  listAttemptWords(workId: string, attemptNo: number): Outcome<'user_supplement'>[]
  /** Null when the work has ended. */
  appendUserSupplement(words: {
    workId: string
    runId?: string | null
    messageRef: string
    text?: string
    at?: string
  }): Outcome<'user_supplement'> | null
  /**
   * `contractHash` is the agreement that the run worked by; a submission for any other than the
   * present one is refused.
   */
  appendSubmission(declaration: { workId: string; runId: string; contractHash: string; body: Submission }): {
    replayed: boolean
    outcome: Outcome<'submission'>
  }
  /** What the run has declared; it does so once. */
  findSubmission(workId: string, runId: string | undefined): Outcome<'submission'> | null
  /** Of all works that go to the workspace with this folder name. */
  listWorkspaceSupplementsForHost(
    workspaceId: string,
    options?: { excludeWorkId?: string | null },
  ): Outcome<'supplement'>[]
  getOutcome(outcomeId: string): Outcome | null
  listOutcomes<Kind extends OutcomeKind>(workId: string, options: { kind: Kind }): Outcome<Kind>[]
  listOutcomes(workId: string): Outcome[]
  /** What the present contract names. */
  listInputs(workId: string): WorkInput[]
  recordInputCheck(
    workId: string,
    inputKey: string,
    check: { finalFingerprint: string | null; finalCheck: InputCheck },
  ): true
}

export function createSupplements(
  { prepare, now, inTransaction }: StoreParts,
  changes: WorkChanges,
): Supplements {
  const { read } = changes

  // The window excludes `after` and includes `upTo`, so neighbouring windows can share a cursor
  // without listing a row twice: after 5 up to 8 gives rowids 6, 7 and 8.
  const listSupplements = (workId: string, after: number, upTo = Number.MAX_SAFE_INTEGER) =>
    prepare<OutcomeRow>(`
      SELECT rowid AS seq, * FROM cw_outcomes
      WHERE work_id = ? AND kind = 'supplement' AND rowid > ? AND rowid <= ? ORDER BY rowid
    `)
      .all(workId, after, upTo)
      .map(toOutcome<'supplement'>)

  // Both values must match. The same message with another hash is new content and does not count
  // as a replay.
  const findSupplement = (workId: string, messageRef: string, requestHash: string) =>
    listSupplements(workId, 0).find(
      ({ body }) => body?.messageRef === messageRef && body.requestHash === requestHash,
    ) ?? null

  // A missing run id is bound as null, and in SQL `run_id = NULL` matches no row, so the answer is
  // null and not some submission stored without a run.
  const findSubmission: Supplements['findSubmission'] = (workId, runId) => {
    const row = prepare<OutcomeRow>(`
      SELECT rowid AS seq, * FROM cw_outcomes WHERE work_id = ? AND kind = 'submission' AND run_id = ?
    `).get(workId, runId ?? null)
    return row ? toOutcome(row) : null
  }

  /** The work with its narrowed contract, and what the supplement says of that. */
  function narrow(
    work: WorkRow,
    { baseRevision, contract, contractHash: hash, excludedUnits }: NonNullable<NewSupplement['narrowing']>,
    messageRef: string | null,
  ): { patch: Partial<WorkRow>; narrowing: Narrowing } {
    const { work_id: workId, contract_revision: previousRevision } = work
    // An attempt works by the agreement that it began with.
    if (work.phase !== 'waiting_input' || work.pending_revision !== null) {
      throw stateConflict('这件工作现在没有在等补充，不能直接缩小范围；要改约定请用 revise_work', { workId })
    }
    // Two narrowings at once would each bring back what the other has left out.
    if (baseRevision !== previousRevision) throw staleWork({ workId, baseRevision, previousRevision })
    // The new revision gets its own number but builds on the one in force, which may be lower than
    // the newest stored. `narrow` does not write the patch to the work itself: supplyWork does so,
    // through `queueNextAttempt` or `change`.
    const row = changes.insertRevision({
      work_id: workId,
      revision: changes.nextRevision(workId),
      base_revision: previousRevision,
      kind: 'narrow',
      source: 'scope_narrowing',
      contract_json: JSON.stringify(contract),
      contract_hash: required('contractHash', hash),
      quote_message_ref: messageRef,
      diff_json: JSON.stringify({
        changed: ['coverage'],
        coverage: { removed: excludedUnits, added: [] },
        addedRequirements: [],
        addedConstraints: [],
      }),
    })
    // `work` is the row as read before the patch, so this is still the hash of the wider contract.
    const previousContractHash = work.contract_hash
    const narrowing = { revision: row.revision, previousRevision, previousContractHash, excludedUnits }
    return { patch: changes.activate(row), narrowing }
  }

  return {
    findSupplement,
    findSubmission,
    assertTakesSupplements: (workId) => assertTakesSupplements(read(workId)),

    // The order matters: look for a replay, refuse ended works, narrow, append, then resume. The
    // body needs the revision number that narrowing produces, and the supplement has its rowid
    // before the next attempt is queued.
    supplyWork: ({ workId, scope, source, body: given, narrowing, resume, ...request }) =>
      inTransaction(() => {
        // The default hash covers source, body and narrowing, but not `resume` or `scope`. A
        // repeat that differs only in those two is therefore still a replay.
        const { messageRef = null, requestHash = contentHash([source, given, narrowing ?? null]) } = request
        const work = scope ? changes.readIn(scope, workId) : read(workId)
        // Looked up before the phase is checked, so repeating a message that was already taken
        // gets its answer even if the work has ended since. Without a messageRef nothing is
        // compared, and each call appends another row.
        if (messageRef && findSupplement(workId, messageRef, requestHash)) {
          return { work: toWork(work), queued: null, replayed: true }
        }
        assertTakesSupplements(work)
        const narrowed = narrowing ? narrow(work, narrowing, messageRef) : null
        // `source` and the narrowing come after `given` and so win over fields of the same name.
        // The hash is kept only along with a messageRef, because findSupplement needs the pair.
        const body: SupplementBody = {
          ...given,
          source,
          ...(narrowed && { narrowing: narrowed.narrowing }),
          ...(messageRef && { messageRef, requestHash }),
        }
        // `work` still holds the old hash here, so a narrowing has to name its new one itself.
        changes.appendOutcome({
          workId,
          kind: 'supplement',
          body,
          contractHash: narrowing?.contractHash ?? work.contract_hash,
          attemptNo: work.current_attempt_no,
        })
        const patch = narrowed?.patch ?? {}
        // Some blockers hold a work whatever arrives, and only `continue` overrides them. Material
        // for a paused work is recorded and the work stays paused; the same material with
        // `continue` set lets it go on.
        const goesOn =
          work.phase === 'waiting_input' &&
          (given.continue || !holdsResumption(changes.findOpenBlocker(workId)))
        // The blocker is closed as resolved before the attempt is queued, and the narrowed
        // contract travels in `patch`, so the work does not need a separate change for it.
        if (resume && goesOn) {
          changes.closeBlocker(workId, 'resolved')
          const next = changes.queueNextAttempt(work, { ...resume, patch })
          return { ...next, work: toWork(next.work), replayed: false }
        }
        // Nothing resumes here, but a narrowing must still reach the work row. Without one the row
        // stays as it was read.
        const supplied = narrowed ? changes.change(work, patch) : work
        return { work: toWork(supplied), queued: null, replayed: false }
      }),

    // While a blocker is open its baseline decides, even if it is 0. After a start that failed,
    // the baseline is the latest supplement: with 3 consumed and 7 the latest, rows 4 to 7 are not
    // listed again, only what comes after 7.
    listUnconsumedSupplements: (workId) =>
      listSupplements(
        workId,
        changes.findOpenBlocker(workId)?.supplement_baseline ?? changes.consumedUpTo(workId),
      ),

    // An attempt that does not exist or has no cursor yet has been told nothing, hence the empty
    // list. Otherwise it gets what came after the earlier attempts' share: told before up to 4
    // with a cursor of 6 gives rows 5 and 6.
    listAttemptSupplements(workId, attemptNo) {
      const cursor = changes.findAttempt(workId, attemptNo)?.supplement_cursor
      return cursor == null ? [] : listSupplements(workId, changes.toldBefore(workId, attemptNo), cursor)
    },

    // The inner query first picks the nearest earlier attempt that had a provider session; only
    // then is its end state tested. With both tests in one WHERE, an attempt that finished
    // normally would be skipped in favour of an older interrupted one. If attempt 1 was
    // interrupted and attempt 2 never had a session, asking for 3 gives the words of 3 and 1.
    listAttemptWords: (workId, attemptNo) =>
      prepare<OutcomeRow>(`
        SELECT rowid AS seq, * FROM cw_outcomes
        WHERE work_id = @workId AND kind = 'user_supplement' AND attempt_no IN (
          SELECT @attemptNo UNION ALL
          SELECT attempt_no FROM (
            SELECT attempt_no, end_state FROM cw_attempts
            WHERE work_id = @workId AND attempt_no < @attemptNo AND provider_session_ref IS NOT NULL
            ORDER BY attempt_no DESC LIMIT 1
          ) WHERE end_state IN ('interrupted', 'paused', 'superseded')
        ) ORDER BY rowid
      `)
        .all({ workId, attemptNo })
        .map(toOutcome<'user_supplement'>),

    // Unlike supplyWork this never changes the work or queues an attempt, and it answers an ended
    // work with null instead of throwing.
    appendUserSupplement: ({ workId, runId, messageRef: ref, text, at }) => {
      const messageRef = required('messageRef', ref)
      return inTransaction(() => {
        const work = read(workId)
        if (isTerminalWorkPhase(work.phase)) return null
        // Trimmed before it is cut, so leading blanks do not use up the limit. If nothing remains,
        // the row is still written, with its messageRef but no `text`.
        const words = firstLetters((text ?? '').trim(), USER_SUPPLEMENT_TEXT_CHARS)
        return changes.appendOutcome<'user_supplement'>({
          workId,
          kind: 'user_supplement',
          body: { messageRef, at: at ?? now(), ...(words && { text: words }) },
          runId,
          contractHash: work.contract_hash,
          attemptNo: work.current_attempt_no,
        })
      })
    },

    // The checks run from the state of the work to the run and then to the content, so a run that
    // was stopped or replaced hears that first, even when it repeats a submission that was
    // accepted earlier.
    appendSubmission({ workId, runId, contractHash: agreed, body }) {
      required('runId', runId)
      return inTransaction(() => {
        const work = read(workId)
        const isPresent = work.run_id === runId
        const hadRun = prepare('SELECT 1 FROM cw_attempts WHERE work_id = ? AND run_id = ?').get(
          workId,
          runId,
        )
        // A run counts as replaced if its agreement is no longer the present one, or if it belongs
        // to another attempt of this work. With `w-2` present, `w-1` is told that it was replaced,
        // while a run this work never had falls through to the binding error below.
        const isReplaced = agreed !== work.contract_hash || (!isPresent && hadRun !== undefined)
        const isStopped = work.phase === 'attempt_stopping' || work.phase === 'waiting_input'
        if (isReplaced || isStopped) {
          // A pause shows in `stop_reason` while the attempt is stopping. Parking clears that
          // field, and from then on the open blocker tells of it.
          const isPaused = work.stop_reason === 'pause' || changes.findOpenBlocker(workId)?.kind === 'paused'
          const why = isPresent && isPaused ? '这件工作已暂停，' : '约定已经更新，'
          // A present run whose work waits for some reason other than a pause gets no cause in the
          // message, since the agreement has not changed either.
          const isInterrupted = !isReplaced && !isPaused && work.phase === 'waiting_input'
          throw stateConflict(`${isInterrupted ? '' : why}这次处理已停下，不用再提交`, { workId })
        }
        if (!isPresent) {
          throw new WorkError('WORK_BINDING_FAILED', '完成声明不属于这件工作当前的执行', { workId })
        }
        // One submission per run: the same content returns the first row, different content is a
        // conflict.
        const known = findSubmission(workId, runId)
        if (known) {
          if (known.contentHash === contentHash(body)) return { replayed: true, outcome: known }
          throw new WorkError('WORK_REQUEST_CONFLICT', '这次执行已经提交过不同的完成声明', { workId })
        }
        const attemptNo = work.current_attempt_no
        const about = { workId, runId, contractHash: agreed, attemptNo }
        return { replayed: false, outcome: changes.appendOutcome({ ...about, kind: 'submission', body }) }
      })
    },

    // `IS NOT` is needed for the default: `work_id IS NOT NULL` keeps the rows, whereas `<> NULL`
    // would drop all of them.
    listWorkspaceSupplementsForHost: (workspaceId, { excludeWorkId = null } = {}) =>
      prepare<OutcomeRow>(`
        SELECT cw_outcomes.rowid AS seq, cw_outcomes.* FROM cw_outcomes JOIN cw_works USING (work_id)
        WHERE target_workspace_id = ? AND kind = 'supplement' AND work_id IS NOT ? ORDER BY cw_outcomes.rowid
      `)
        .all(workspaceId, excludeWorkId)
        .map(toOutcome<'supplement'>),

    getOutcome(outcomeId) {
      const row = prepare<OutcomeRow>('SELECT rowid AS seq, * FROM cw_outcomes WHERE outcome_id = ?').get(
        outcomeId,
      )
      return row ? toOutcome(row) : null
    },

    // Without a kind, `coalesce` compares the column with itself, so the filter lets rows of each
    // kind through.
    listOutcomes: <Kind extends OutcomeKind>(workId: string, { kind }: { kind?: Kind } = {}) =>
      prepare<OutcomeRow>(`
        SELECT rowid AS seq, * FROM cw_outcomes WHERE work_id = ? AND kind = coalesce(?, kind) ORDER BY rowid
      `)
        .all(workId, kind ?? null)
        .map(toOutcome<Kind>),

    // Inputs that a later contract no longer names stay in the table and are left out here. A
    // contract that cannot be parsed filters nothing, while one with empty `inputRefs` yields no
    // inputs.
    listInputs(workId) {
      const { contract_json: contract } = read(workId)
      const named = jsonOr<Work['contract']>(contract, null)?.inputRefs.map(inputKeyOf)
      return prepare<InputRow>('SELECT * FROM cw_inputs WHERE work_id = ? ORDER BY rowid')
        .all(workId)
        .filter(({ input_key: key }) => !named || named.includes(key))
        .map(toInput)
    },

    // Overwrites the previous check and its time. An update that hits no row means that the work
    // has no such input, and this is reported instead of passing silently.
    recordInputCheck(workId, inputKey, { finalFingerprint, finalCheck }) {
      if (!INPUT_CHECKS.includes(finalCheck)) throw stateConflict('finalCheck 无效', { workId, finalCheck })
      const { changes: changed } = prepare(`
        UPDATE cw_inputs SET final_fingerprint = ?, final_check = ?, checked_at = ?
        WHERE work_id = ? AND input_key = ?
      `).run(finalFingerprint, finalCheck, now(), workId, inputKey)
      if (changed !== 1) throw new WorkError('WORK_NOT_FOUND', '找不到这项输入', { workId, inputKey })
      return true
    },
  }
}

/**
 * A requested cancellation is refused like an ended work, although its attempt may still be
 * stopping.
 */
function assertTakesSupplements({ phase, work_id: workId }: WorkRow): void {
  if (!isTerminalWorkPhase(phase) && phase !== 'cancel_requested') return
  throw stateConflict('这件工作已经结束，补充不会让它重新开始；还要做的话需要重新交代一件', { workId })
}
