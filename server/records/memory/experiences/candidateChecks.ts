import type { ExperienceReason } from '../../../../contracts/memory/experienceLabels.ts'
import { type Binding, type ExperienceRow, isStoppedBySystem } from './experienceRows.ts'
import type { Lineage } from './experienceVersions.ts'
import { findSuccessContradictions, type SuccessPaths, shortToolName } from './successContradictions.ts'

/** With what a candidate is compared. */
export interface CheckInputs {
  identity: Binding
  head: ExperienceRow | null
  lineage: Lineage
  /** With which arguments the routine's tools have worked. */
  successPaths: SuccessPaths
  now: number
}

export interface CheckResult {
  /** Those that pass go to the review of their safety; "defer" leaves one for a later pass. */
  decision: 'review' | 'reject' | 'pending_review' | 'suppress' | 'defer'
  reason: ExperienceReason | null
  /** What was found, for whoever wonders about the decision. */
  checks: { contradictions?: string[] }
}

/** The run that created an entry may still be on its way through the memory service. */
export const ORIGIN_WAIT_MS = 24 * 3_600_000

/**
 * Whether a text may become what a routine reads. It goes by our own records: whose it is, where it comes from, what
 * people have decided, and what has worked. The first check that concludes decides.
 */
export function checkExperienceCandidate(candidate: ExperienceRow, inputs: CheckInputs): CheckResult {
  const { head, lineage } = inputs
  const conclude = (decision: CheckResult['decision'], reason: ExperienceReason | null, checks = {}) => ({
    decision,
    reason,
    checks,
  })
  const reject = (reason: ExperienceReason) => conclude('reject', reason)

  const isOfBinding =
    candidate.accountId === inputs.identity.accountId && candidate.ovUserId === inputs.identity.ovUserId
  if (!isOfBinding) return reject('identity-mismatch')
  if (!candidate.archiveUri) return reject('source-missing')
  const isLate = candidate.extractedAt && head?.extractedAt && candidate.extractedAt < head.extractedAt
  if (isLate) return reject('stale-version')
  const isDeletion = candidate.op === 'delete'
  const hasText = candidate.contentSource !== 'unavailable' && Boolean(candidate.content?.trim())
  if (!isDeletion && !hasText) return reject('content-unavailable')

  if (!candidate.workspaceId || !candidate.routineId) return reject('scope-missing')
  if (head && !isSameScope(head, candidate)) return reject('scope-mismatch')
  if (!head && candidate.op === 'update') {
    const { origin } = lineage
    if (origin && !isSameScope(origin, candidate)) return reject('scope-mismatch')
    if (origin?.op !== 'add') {
      const hasWaited = inputs.now - candidate.createdAt > ORIGIN_WAIT_MS
      return conclude(hasWaited ? 'reject' : 'defer', 'origin-unknown')
    }
  }

  if (head?.state === 'suppressed' && !isStoppedBySystem(head.rejectReason)) {
    return conclude('suppress', 'inherited-suppression')
  }
  if (head?.state === 'confirmed') {
    return conclude('pending_review', isDeletion ? 'delete-needs-confirmation' : 'confirmed-protected')
  }
  if (!head && !candidate.traceComplete) return reject('trace-incomplete-new')
  if (!head && ['failed', 'timeout'].includes(candidate.sourceExecution ?? ''))
    return reject('failed-run-new')
  if (head && candidate.contentHash && candidate.contentHash === head.contentHash) return reject('unchanged')

  const isInUse = head?.state === 'published'
  if (isDeletion) {
    return isInUse
      ? conclude('pending_review', 'delete-needs-confirmation')
      : reject('delete-without-published')
  }
  if (lineage.tainted) return conclude(head ? 'pending_review' : 'reject', 'tainted-base')
  const found = findSuccessContradictions(candidate.content ?? '', inputs.successPaths)
  if (found.length > 0) {
    const contradictions = found.map(({ tool, field }) => `${shortToolName(tool)}:${field}`)
    return conclude(isInUse ? 'pending_review' : 'reject', 'contradicted-by-success', { contradictions })
  }
  return conclude('review', null)
}

type Scoped = Pick<ExperienceRow, 'workspaceId' | 'routineId'>
const isSameScope = (one: Scoped, other: Scoped) =>
  one.workspaceId === other.workspaceId && one.routineId === other.routineId
