/*
 * Collects what a work has delivered by matching its agreed outputs with the delivery records of
 * its run. The submission leads from an output's key to a request, the receipt of that request
 * gives the state, and a single gap may be filled from the run's own deliveries. Earlier attempts
 * and the last contract revision with a result are read separately, for comparison. Each call
 * reads the records afresh, and nothing is kept between calls.
 */
import type { Submission } from '../../../../contracts/work/submission.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { WorkStore } from '../store/index.ts'
import type { Attempt, DeliveryEntry, DeliveryRef, ResultBody, Work } from '../store/records.ts'
import type { WorkRuns } from './workRuns.ts'

export interface AttemptDeliveriesNeeds {
  deliveries: Pick<Deliveries, 'getDeliveryRequestStatus' | 'listRunDeliveryRefs'>
}

/** What was delivered for a work, as the records of the deliveries tell it and never as a model does. */
export interface AttemptDeliveries {
  /** One for each agreed output. */
  readOutputs(work: Work, submission: Submission | null): DeliveryEntry[]
  /** Of the attempts before, for comparison only. */
  readEarlier(work: Work): Required<Pick<ResultBody, 'earlierDeliveries' | 'supersededDeliveries'>>
  readPreviousVersion(work: Work): NonNullable<ResultBody['previousVersion']> | null
}

const MOST_PREVIOUS = 20
const keyOf = ({ deliveryId, revision }: Pick<DeliveryEntry, 'deliveryId' | 'revision'>) =>
  `${deliveryId}@${revision}`

export function createAttemptDeliveries(
  needs: AttemptDeliveriesNeeds,
  { store, runs }: { store: WorkStore; runs: WorkRuns },
): AttemptDeliveries {
  /** Null when the declaration names no request, or one that nobody knows. */
  function readRequest({ target }: Work, requestId: string | null, owned: ReadonlySet<string>) {
    const receipt = requestId
      ? needs.deliveries.getDeliveryRequestStatus(target.projectName, requestId)
      : null
    if (!receipt) return null
    const { status, deliveryId = null, revision = null, title = null, error } = receipt
    if (status === 'published') {
      // A request may be published and still not belong to this work. The revision is part of the
      // key, so owning revision 1 doesn't cover revision 2.
      const state = owned.has(keyOf({ deliveryId, revision }))
        ? ('published' as const)
        : ('not_owned' as const)
      return { state, deliveryId, revision, title }
    }
    if (status === 'pending' || status === 'open') return { state: 'pending' as const, title }
    // The remaining statuses count as failures, and the status itself stands in when the receipt
    // has no error code.
    return { state: 'failed' as const, title, error: error?.code ?? status }
  }

  // Attempts without a run id are dropped, for there is no run to look up; building the object
  // anew also tells the type checker that the id is set.
  const earlierAttempts = ({ workId, currentAttemptNo }: Work): (Attempt & { engineRunId: string })[] =>
    store
      .listAttempts(workId)
      .flatMap((attempt) =>
        attempt.attemptNo < currentAttemptNo && attempt.engineRunId
          ? [{ ...attempt, engineRunId: attempt.engineRunId }]
          : [],
      )

  return {
    readOutputs(work, submission) {
      const runId = work.engineRunId ?? work.run?.runId
      const occurrences = runId ? needs.deliveries.listRunDeliveryRefs(work.target.projectName, runId) : []
      // The latest entry is taken before the filter, so a delivery that ends in a withdrawal
      // disappears. The other way round, its older revision would come back.
      const own = latestOf(occurrences).filter(({ kind }) => kind !== 'withdraw')
      const prior = priorOwnedRevisions(work)
      // Takes all occurrences and not only the latest: a request for revision 1 stays owned after
      // the run has published revision 2.
      const owned = new Set([...occurrences, ...prior].map(keyOf))
      const requestIds = new Map(submission?.outputs.map((each) => [each.key, each.deliveryRequestId]))

      // The contract sets the list: an agreed output that wasn't submitted shows as missing, and a
      // submitted key that wasn't agreed is ignored.
      const outputs = (work.contract?.outputs ?? []).map(({ key, required }): DeliveryEntry => {
        const requestId = requestIds.get(key) ?? null
        const missing = { state: 'missing' as const, deliveryId: null, revision: null, title: null }
        return { key, required, requestId, ...missing, ...readRequest(work, requestId, owned) }
      })
      return bindForgotten(outputs, [own, prior])
    },

    readEarlier(work) {
      const answered = store
        .listRevisions(work.workId)
        .filter(({ revision, resultOutcomeId }) => resultOutcomeId && revision !== work.contractRevision)
        .map(({ revision }) => revision)
      const earlierDeliveries: DeliveryEntry[] = []
      const supersededDeliveries: DeliveryEntry[] = []
      for (const { attemptNo, endState, engineRunId, contractRevision } of earlierAttempts(work)) {
        const state = endState === 'superseded' ? ('superseded' as const) : ('earlier' as const)
        // What belongs to an earlier result is shown as that version.
        if (state === 'earlier' && answered.includes(contractRevision)) continue
        const list = state === 'superseded' ? supersededDeliveries : earlierDeliveries
        list.push(...runs.listReferences(work, engineRunId).map((each) => ({ ...each, state, attemptNo })))
      }
      return { earlierDeliveries, supersededDeliveries }
    },

    readPreviousVersion({ workId, contractRevision }) {
      // Relies on listRevisions giving older revisions first. Those without a result are skipped:
      // at revision 4, with results on 1 and 2 only, 2 is chosen.
      const previous = store
        .listRevisions(workId)
        .findLast(({ revision, resultOutcomeId }) => revision < contractRevision && resultOutcomeId)
      if (!previous?.resultOutcomeId) return null
      const body = store.getOutcome(previous.resultOutcomeId)?.body as ResultBody | null | undefined
      const deliveries = (body?.deliveries ?? []).flatMap(({ state, deliveryId, revision, title }) =>
        state === 'published' && deliveryId && revision ? [{ deliveryId, revision, title }] : [],
      )
      return {
        revision: previous.revision,
        resultId: previous.resultOutcomeId,
        phase: body?.phase ?? null,
        finishedAt: previous.finishedAt,
        deliveries: deliveries.slice(0, MOST_PREVIOUS),
      }
    },
  }
}

/** What its executor had published before a claimed job became a work, as long as nothing else was agreed. */
export function priorOwnedRevisions({
  originKind,
  contractRevision,
  priorDeliveries,
}: Pick<Work, 'originKind' | 'contractRevision' | 'priorDeliveries'>): DeliveryRef[] {
  // From contract revision 2 on, prior deliveries neither count as owned nor fill a gap.
  if (originKind !== 'claimed' || contractRevision !== 1) return []
  return priorDeliveries.filter(({ deliveryId, revision }) => deliveryId && revision)
}

/** A run that improves on its own delivery means the last version. */
function latestOf<Ref extends { deliveryId: string }>(refs: readonly Ref[]): Ref[] {
  // A Map keeps the last value for a key, so refs must come oldest first: d1@1, d2@1, d1@2 become
  // d1@2, d2@1.
  return [...new Map(refs.map((ref) => [ref.deliveryId, ref])).values()]
}

/**
 * An executor may forget to name the request. Where one output lacks its delivery and only one delivery can be meant,
 * that is it; among several nobody guesses.
 */
function bindForgotten(
  outputs: DeliveryEntry[],
  sources: readonly (readonly DeliveryRef[])[],
): DeliveryEntry[] {
  // Optional outputs don't count here. An output whose request is unknown is missing as well as
  // one that names none.
  const missing = outputs.filter(({ required, state }) => required && state === 'missing')
  if (missing.length !== 1) return outputs
  // A delivery already shown for one output can't be bound to another, whatever its state there.
  const taken = new Set(outputs.flatMap(({ deliveryId }) => deliveryId ?? []))
  const free = sources.map((refs) => refs.filter(({ deliveryId }) => !taken.has(deliveryId)))
  // The first source with anything free decides. Prior deliveries are considered only if the run
  // has none free, and two free ones of the run end the search without a binding.
  const candidates = free.find((refs) => refs.length > 0) ?? []
  if (candidates.length !== 1) return outputs
  const { deliveryId, revision, title } = candidates[0]!
  // Compared by identity, so just the one gap is filled. Its requestId stays as it was, and
  // boundBy tells that the run and not a request led to the delivery.
  return outputs.map((output) =>
    output === missing[0]
      ? { ...output, state: 'published', deliveryId, revision, title, boundBy: 'run_occurrence' }
      : output,
  )
}
