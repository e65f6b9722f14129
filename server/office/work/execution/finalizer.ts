/*
 * Turns the declaration and the deliveries of a finished attempt into the work's next state: a
 * stored result, or a wait for what is still lacking. Calls for the same work share one pass while
 * it is under way. Each round of a pass reads the work anew, waits for deliveries up to a limit,
 * compares the inputs with what was accepted and writes only against the state it has read. When
 * that write is refused, the work is looked at again; after a written result a pending revision
 * gets its turn.
 */
import type { Submission } from '../../../../contracts/work/submission.ts'
import type { WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { Progress } from '../../../agent/progress/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Datasets } from '../../../records/datasets/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Clock } from '../../routines/index.ts'
import { resolveWorkspaceFile, sha256File } from '../inputs/workspaceFiles.ts'
import { describeSupplementForUser } from '../reports/supplementText.ts'
import type { WorkStore } from '../store/index.ts'
import type { DeliveryEntry, InputCheck, ResultBody, Work, WorkInput } from '../store/records.ts'
import type { AttemptDeliveries } from './attemptDeliveries.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import { buildGapBlocker } from './blockers.ts'
import { declaredOutcome, describeReason, judgeAttempt } from './judgeAttempt.ts'
import type { NextAttempts } from './nextAttempts.ts'
import type { WorkRuns } from './workRuns.ts'

export interface FinalizerNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  datasets: Pick<Datasets, 'getDataset'>
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
}

interface Parts {
  store: WorkStore
  runs: WorkRuns
  ends: AttemptEnds
  deliveries: AttemptDeliveries
  nextAttempts: NextAttempts
  clock: Clock
}

export interface Finalizer {
  /**
   * Takes in what an attempt has brought, once its run is over: its declaration, its deliveries and nothing that a
   * model only says. Answers where the work stands then; one that isn't being finalised is left alone. Never fails.
   */
  finalizeWork(workId: string): Promise<WorkPhase | null>
}

const DEFAULT_WAIT_MS = 120_000
const POLL_MS = 2000

export function createFinalizer(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: FinalizerNeeds,
  parts: Parts,
): Finalizer {
  const { store, runs, ends, deliveries, nextAttempts, clock } = parts
  // Holds the passes under way by work id, in this process's memory. An entry goes when its pass
  // settles, so a later call starts a new one.
  const underWay = new Map<string, Promise<WorkPhase | null>>()

  /** How long deliveries that are still on their way are waited for. */
  function waitMs(): number {
    const given = Number.parseInt(variables.DELEGATED_WORK_FINALIZE_WAIT_MS ?? '', 10)
    // A missing or unreadable value parses to NaN, which is not greater than 0, so it falls back
    // to the default just as 0 and negative numbers do.
    return given > 0 ? given : DEFAULT_WAIT_MS
  }

  async function finalize(workId: string): Promise<WorkPhase | null> {
    // The limit is set once for the whole pass, so reading the work again doesn't prolong the
    // wait.
    const limit = clock.elapsed() + waitMs()
    let seen = 0
    for (;;) {
      const work = store.getWorkForHost(workId)
      if (work?.phase === 'cancel_requested') {
        // A stop that came in between holds, whatever the attempt has brought.
        ends.endStopped(work, { deliveries: runs.listReferences(work) })
      }
      // The phase is read anew because ending a stopped work has just changed what the store
      // holds. An unknown work gives null.
      if (work?.phase !== 'finalizing') return store.getWorkForHost(workId)?.phase ?? null
      // `seen` is the state of the last round whose write was refused. A refusal is expected only
      // after a change; if the state is still the same, another round would fare no better, and
      // the loop would never end.
      if (work.stateSeq === seen) throw new Error(`The result of ${workId} can't be taken in`)

      const runId = work.run?.runId ?? ''
      // What a run declares is delivered after it has returned. A stop is heard meanwhile.
      const delivered = await needs.progress.awaitRunDeliveryFinalization(runId, { timeoutMs: POLL_MS })
      // Waiting in short slices brings the loop back to the store, where a stop shows up as
      // another phase. Once the limit is over, the pass goes on with what there is.
      if (delivered === 'timeout' && clock.elapsed() < limit) continue
      const submission = store.findSubmission(workId, work.run?.runId)?.body ?? null
      const outputs = deliveries.readOutputs(work, submission)
      // Optional outputs that are still pending don't hold the result up.
      const isPending = outputs.some(({ required, state }) => required && state === 'pending')
      if (isPending && clock.elapsed() < limit) {
        await new Promise<void>((resolve) => clock.after(POLL_MS, resolve))
        continue
      }
      const checks = await checkInputs(work)
      const refused = await listRefused(work)
      // Remembers the state as it was read at the start of the round. The checks before this took
      // time, so the work may have moved on meanwhile, and the write below then has to fail.
      seen = work.stateSeq
      if (await settle(work, submission, outputs, checks, refused))
        return store.getWorkForHost(workId)?.phase ?? null
    }
  }

  function readRevision(datasetId: string): number | null {
    try {
      // An unknown dataset and one that can't be read both give null, so a failed read doesn't
      // keep the blocker from being built.
      return needs.datasets.getDataset(datasetId)?.revision ?? null
    } catch (error) {
      log.warn('[ContinuousWork] dataset not readable:', datasetId, messageOf(error))
      return null
    }
  }

  /** What the attempts by the present agreement were not allowed to do. A later one may not have tried it again. */
  function listRefused({ workId, contractRevision, target }: Work): Promise<string[]> {
    const attempts = store.listAttempts(workId).filter((each) => each.contractRevision === contractRevision)
    return runs.listRefusedOperations(
      target.projectName,
      attempts.map(({ run }) => run.runId),
    )
  }

  /** False when the work has changed since it was read: then it is looked at again. */
  async function settle(
    work: Work,
    submission: Submission | null,
    outputs: DeliveryEntry[],
    inputChecks: NonNullable<ResultBody['inputChecks']>,
    refused: readonly string[],
  ): Promise<boolean> {
    const { workId, currentAttemptNo, stateSeq: expectedSeq } = work
    const verdict = judgeAttempt(submission, outputs)
    const supplements = store.listAttemptSupplements(workId, currentAttemptNo)
    if (verdict.to === 'waiting_input') {
      // The assertion on `submission` relies on `judgeAttempt` choosing `waiting_input` only where
      // something was declared. No result is written on this path.
      const blocker = buildGapBlocker(
        { submission: submission!, deliveries: outputs, checkedSupplements: supplements.length },
        readRevision,
      )
      return ends.wait(work, { attemptEndState: verdict.reason, blocker, expectedSeq })
    }
    const { to, reason } = verdict
    // Without a submission the spread adds nothing, so the result has no summary or coverage
    // rather than empty ones.
    const body = {
      reason,
      message: describeReason(reason, refused),
      ...(submission && declared(work, submission)),
      deliveries: outputs,
      ...deliveries.readEarlier(work),
      previousVersion: deliveries.readPreviousVersion(work),
      inputChecks,
      supplements: supplements.length,
      supplementsHandled: supplements.flatMap(({ body }) => (body ? [describeSupplementForUser(body)] : [])),
      lateSupplements: store.listUnconsumedSupplements(workId).length,
      scopeNarrowing: narrowingOf(work),
    }
    // The promotion must come after the result is written. If the write is refused, the revision
    // stays pending and the next round decides again.
    if (!ends.end(work, to, body, { expectedSeq })) return false
    await nextAttempts.promotePendingRevision(workId)
    return true
  }

  function declared({ workId }: Work, submission: Submission): Omit<ResultBody, 'phase'> {
    const accepted = new Map(
      // Single records of a dataset are pinned beside it.
      store
        .listInputs(workId)
        .flatMap((input) => (input.kind === 'record' ? [] : [[input.datasetId, input.datasetRevision]])),
    )
    const { summary, coverage, openIssues, checks, gaps = [], inputRevisionsUsed } = submission
    return {
      outcome: declaredOutcome(submission),
      summary,
      summarySource: 'executor_submission',
      coverage,
      openIssues,
      checks,
      gaps: gaps.map(({ key, need, impact }) => ({ key, need, impact })),
      inputRevisionMismatch: inputRevisionsUsed.flatMap(({ datasetId, revision: used }) => {
        // A dataset that was not pinned for this work has no accepted revision and so can't
        // produce a mismatch.
        const pinned = accepted.get(datasetId) ?? null
        return pinned !== null && pinned !== used ? [{ datasetId, accepted: pinned, used }] : []
      }),
    }
  }

  function narrowingOf({ workId, contract }: Work): { excludedUnits: string[] } | null {
    // Units that the present contract expects again are dropped, and duplicates are merged: with
    // A, B and A excluded and B expected, only A remains. A contract without coverage drops none.
    const excluded = store
      .listOutcomes(workId, { kind: 'supplement' })
      .flatMap(({ body }) => body?.narrowing?.excludedUnits ?? [])
      .filter((unit) => !contract?.coverage?.expectedUnits.includes(unit))
    return excluded.length > 0 ? { excludedUnits: [...new Set(excluded)] } : null
  }

  /** A change never spoils a result: it says on which version it rests. */
  async function checkInputs({ workId, target }: Work): Promise<NonNullable<ResultBody['inputChecks']>> {
    // If the project can't be looked up, its files become `unavailable`, but datasets and records
    // are still compared.
    const project = await needs.catalogue.findProjectByName(target.projectName).catch(() => null)
    const checks: NonNullable<ResultBody['inputChecks']> = []
    for (const input of store.listInputs(workId)) {
      const { inputKey, kind } = input
      // `compareInput` is async, so even an error thrown at once by the dataset lookup arrives as
      // a rejection. It ends as `unavailable` for this input and leaves the others alone.
      const found = await compareInput(input, project?.fullPath).catch(() => null)
      const finalCheck: InputCheck = found === null ? 'unavailable' : found.isSame ? 'unchanged' : 'changed'
      // For other kinds this is false, and spreading false adds no fields. `Number` undoes the
      // `String` with which the revision was made a fingerprint.
      const revisions = kind === 'dataset_revision' && {
        acceptedRevision: input.datasetRevision,
        currentRevision: found ? Number(found.fingerprint) : null,
      }
      checks.push({ inputKey, kind, check: finalCheck, ...revisions })
      // The check is already in the list for the result, so a failure to record it is logged and
      // the remaining inputs are still checked.
      try {
        const finalFingerprint = found?.fingerprint ?? null
        store.recordInputCheck(workId, inputKey, { finalFingerprint, finalCheck })
      } catch (error) {
        log.warn('[ContinuousWork] input check not recorded:', workId, inputKey, messageOf(error))
      }
    }
    return checks
  }

  async function compareInput(input: WorkInput, workspacePath: string | undefined) {
    const { kind, datasetId, datasetRevision, path, acceptedFingerprint } = input
    switch (kind) {
      case 'dataset_revision': {
        const revision = needs.datasets.getDataset(datasetId)?.revision
        if (revision === undefined) return null
        return { fingerprint: String(revision), isSame: revision === datasetRevision }
      }
      case 'workspace_file': {
        if (!workspacePath || !path) return null
        const { realPath } = await resolveWorkspaceFile(workspacePath, path)
        const fingerprint = await sha256File(realPath)
        return { fingerprint, isSame: fingerprint === acceptedFingerprint }
      }
      // A revision of a record never changes.
      case 'record':
        return { fingerprint: acceptedFingerprint, isSame: true }
    }
  }

  return {
    finalizeWork(workId) {
      // The function isn't async, so callers that come during a pass get the very same promise and
      // its answer.
      const present = underWay.get(workId)
      if (present) return present
      const own = finalize(workId)
        .catch((error) => {
          log.error('[ContinuousWork] result not taken in; it is tried again:', workId, messageOf(error))
          // After a failure the answer is null, as for an unknown work, so a caller can't tell the
          // two apart by it.
          return null
        })
        .finally(() => underWay.delete(workId))
      underWay.set(workId, own)
      return own
    },
  }
}
