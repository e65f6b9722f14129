import { scopePathOf } from '../declaration/declaration.ts'
import { isSameOrBelow } from '../paths.ts'
import type { RunDeliveryRef } from '../reads/runReads.ts'
import type { ContractReceipt } from '../runEnd/obligations.ts'
import type { FinalizedRun } from '../runEnd/runEnd.ts'

export type RunDeliveries = Pick<FinalizedRun, 'deliveryRefs' | 'receipts' | 'missing'> &
  Partial<Pick<FinalizedRun, 'sourceChanged'>>

interface RunCard {
  stat: object
  deliverables?: readonly unknown[]
}

/** What is shown for requests that ended without a reason of their own. */
const CODES: Partial<Record<ContractReceipt['status'], string | undefined>> = {
  failed: undefined,
  superseded: 'DELIVERY_SUPERSEDED',
  cancelled: 'DELIVERY_CANCELLED',
}

/** Adds to the card of a run what it has formally delivered, and what came of the rest; the same card when nothing did. */
export function applyDeliveryRefsToSummary<Card extends RunCard>(card: Card, run: RunDeliveries): Card {
  const { deliveryRefs, receipts, missing, sourceChanged = [] } = run
  const failures = [
    ...receipts.filter(({ status }) => status in CODES).map(toProblem),
    ...missing.map(({ requestId, path, code, skillName }) => ({ requestId, path, code, skillName })),
  ]
  const pending = receipts
    .filter(({ status, deliveryId }) => status === 'pending' && !deliveryId)
    .map(toProblem)
  if (deliveryRefs.length + sourceChanged.length + failures.length + pending.length === 0) return card
  return {
    ...card,
    ...(deliveryRefs.length > 0 && withRefs(card, deliveryRefs)),
    ...(sourceChanged.length > 0 && { deliverySourceChanged: sourceChanged }),
    ...(failures.length > 0 && { deliveryFailures: failures }),
    ...(pending.length > 0 && { deliveryPending: pending }),
  }
}

/** What was formally delivered isn't listed a second time as a mere file. */
function withRefs({ stat, deliverables }: RunCard, deliveryRefs: readonly RunDeliveryRef[]) {
  const deliveryCount = new Set(deliveryRefs.map(({ deliveryId }) => deliveryId)).size
  if (!deliverables) return { deliveryRefs, stat: { ...stat, deliveryCount } }
  const others = deliverables.filter((entry) => {
    const path = (entry as { path?: string }).path ?? ''
    return !deliveryRefs.some((ref) =>
      ref.sourceKind === 'directory' ? isSameOrBelow(path, ref.path) : path === ref.path,
    )
  })
  return {
    deliveryRefs,
    deliverables: others,
    stat: { ...stat, deliveryCount, deliverableCount: others.length },
  }
}

function toProblem({ requestId, status, source, error, skillName }: ContractReceipt) {
  const path = source ? scopePathOf(source) : null
  const code = error?.code ?? CODES[status]
  return { requestId, path, ...(code && { code }), ...(skillName && { skillName }) }
}

interface RunOfCard {
  sessionId: string
  projectName: string
  runId: string
  preRef: string | null
  postRef: string | null
}

/** The card of a run that has changed no file. It offers no undo: there is nothing to take back. */
export function buildDeliveryOnlySummary({ preRef, postRef, ...run }: RunOfCard) {
  return {
    ...run,
    preRef,
    postRef: postRef ?? preRef,
    stat: {
      totalFiles: 0,
      totalInsertions: 0,
      totalDeletions: 0,
      truncated: false,
      deliverableCount: 0,
      userModifiedCount: 0,
    },
    files: [],
    deliverables: [],
    concurrentRuns: false,
    undone: false,
    createdAt: new Date().toISOString(),
  }
}

/** One for each delivery, at its highest revision, in the order in which the deliveries came. */
export function latestRefPerDelivery<Ref extends Pick<RunDeliveryRef, 'deliveryId' | 'revision'>>(
  refs: readonly Ref[],
): Ref[] {
  const latest = new Map<string, Ref>()
  for (const ref of refs) {
    if (ref.revision > (latest.get(ref.deliveryId)?.revision ?? 0)) latest.set(ref.deliveryId, ref)
  }
  return [...latest.values()]
}
