/*
 * Decides which extracted texts later runs may read, and withdraws published ones that successful
 * tool calls contradict. A publishing pass first requeues candidates that had no model answer,
 * then walks the waiting ones page by page: fixed checks against the entry's head, its lineage and
 * the routine's successful calls settle some, and the rest go to the safety review. What is
 * decided is handed over together with the head it was based on, so that a change during the wait
 * is noticed. The audit needs no model and leaves manual content alone.
 */
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { type CheckResult, checkExperienceCandidate } from './candidateChecks.ts'
import type { ExperienceActions } from './experienceActions.ts'
import { deriveExperienceIndexFields, experienceHandle } from './experienceHandle.ts'
import { type Binding, type ExperienceRow, isComplete } from './experienceRows.ts'
import type { Decision, ExperienceVersions, Scope } from './experienceVersions.ts'
import type { ReviewExperienceSafety } from './safetyReview.ts'
import { findSuccessContradictions, type SuccessPaths, shortToolName } from './successContradictions.ts'
import type { ToolObservations } from './toolObservations.ts'

interface Parts
  extends ExperienceVersions,
    Pick<ExperienceActions, 'suppressExperienceEntry'>,
    Pick<ToolObservations, 'getRoutineToolSuccessPaths'> {
  reviewExperienceSafety: ReviewExperienceSafety
  now(): number
}

export interface PublishExperiences {
  /** Decides about what has arrived, one after the other in the order in which it was written. */
  publishExperienceCandidates(identity: Binding, signal?: AbortSignal): Promise<Totals>
  /** Stops what the system has published and a run has shown to be wrong. Answers the handles. */
  auditPublishedExperiences(scope: Scope, identity: Binding): string[]
}

interface Totals {
  checked: number
  published: number
  rejected: number
  pendingReview: number
  suppressed: number
  /** They wait for a model to answer again. */
  requeued: number
  /** People have decided about them meanwhile. */
  headChanged: number
  /** They wait for the run that has created their entry. */
  deferred: number
}

/** So many are decided at once; those that wait are passed over. */
const LIMIT = 50
const SAFETY_REVIEW_RETRY_MS = 10 * 60_000

/**
 * Check decisions that settle a candidate without the model. There is no entry for 'review', since
 * its state comes from the safety review.
 */
const STATES = { reject: 'rejected', pending_review: 'pending_review', suppress: 'suppressed' } as const
const COUNTED = {
  published: 'published',
  rejected: 'rejected',
  pending_review: 'pendingReview',
  suppressed: 'suppressed',
} as const

export function createPublishExperiences(
  { log }: Pick<Environment, 'log'>,
  parts: Parts,
): PublishExperiences {
  // Turns a check result into the record to be stored. Reject, pending_review and suppress need no
  // model; review derives the index fields and waits for the safety review, whose state and reason
  // replace those of the check.
  async function decisionFor(
    candidate: ExperienceRow,
    head: ExperienceRow | null,
    { decision, reason, checks }: CheckResult & { decision: Exclude<CheckResult['decision'], 'defer'> },
  ): Promise<Decision> {
    const handle = experienceHandle(candidate.entryUri)
    const note = { checks, headId: head?.id ?? null }
    // The head as it was before the wait for the model. It goes along with the decision for
    // comparison; null says that the entry had no head.
    const expectedHead = head && { id: head.id, state: head.state }
    if (decision !== 'review') return { state: STATES[decision], reason, note, handle, expectedHead }
    const fields = deriveExperienceIndexFields(candidate)
    const { title } = fields
    const content = candidate.content ?? ''
    const { review, ...reviewed } = await parts.reviewExperienceSafety({ title, content })
    return { ...reviewed, ...fields, note: { ...note, review }, handle, expectedHead }
  }

  return {
    async publishExperienceCandidates(identity, signal) {
      const totals: Totals = {
        checked: 0,
        published: 0,
        rejected: 0,
        pendingReview: 0,
        suppressed: 0,
        requeued: 0,
        headChanged: 0,
        deferred: 0,
      }
      if (!isComplete(identity)) return totals
      totals.requeued = parts.requeueUnreviewedExperienceCandidates({
        decidedBefore: parts.now() - SAFETY_REVIEW_RETRY_MS,
        limit: LIMIT,
      })
      // Paths found during this call, so that candidates of one routine share a single lookup. The
      // next call starts empty and looks them up afresh.
      const known = new Map<string, SuccessPaths>()
      const pathsOf = ({ workspaceId, routineId }: ExperienceRow): SuccessPaths => {
        if (!workspaceId || !routineId) return new Map()
        // JSON keeps the two ids apart: joined by a colon, 'a:b' with 'c' and 'a' with 'b:c' would
        // give the same key.
        const scope = JSON.stringify([workspaceId, routineId])
        const paths = known.get(scope) ?? parts.getRoutineToolSuccessPaths({ workspaceId, routineId })
        known.set(scope, paths)
        return paths
      }

      async function decide(candidate: ExperienceRow): Promise<void> {
        totals.checked += 1
        // Read here and not for the whole page beforehand: an earlier candidate of the same entry
        // may just have changed the head.
        const head = parts.getExperienceEntryHead(candidate)
        const result = checkExperienceCandidate(candidate, {
          identity,
          head,
          lineage: parts.getExperienceEntryLineage(candidate),
          successPaths: pathsOf(candidate),
          now: parts.now(),
        })
        const { decision } = result
        // Nothing is stored for a deferred candidate, so it is left as it was for a later pass.
        if (decision === 'defer') {
          totals.deferred += 1
          return
        }
        const decided = await decisionFor(candidate, head, { ...result, decision })
        // The model may have taken long. Aborting here leaves this candidate undecided, while
        // decisions already made in this pass stay.
        signal?.throwIfAborted()
        const { changed, version, headChanged } = parts.decideExperienceCandidate(candidate.id, decided)
        const { id, sourceRunId } = candidate
        const { handle, state, reason } = decided
        // When neither flag is set, the candidate adds to checked alone and nothing is logged.
        if (headChanged) {
          totals.headChanged += 1
          log.info('[OpenViking] 经验候选检查期间条目有变化,下一轮重查:', { id, handle })
        } else if (changed) {
          totals[COUNTED[state]] += 1
          log.info('[OpenViking] 经验候选已检查:', { id, sourceRunId, handle, state, reason, version })
        }
      }

      let after: ExperienceRow | null = null
      // Deferred candidates don't use up the limit. With 50 checked and 12 of them deferred, 38 is
      // below 50 and another page is fetched; with none deferred the loop ends after one full
      // page.
      while (totals.checked - totals.deferred < LIMIT) {
        const candidates = parts.listExperienceCandidatesForCheck({ limit: LIMIT, after })
        for (const candidate of candidates) await decide(candidate)
        // Continuing behind the last row keeps deferred candidates from coming up again in this
        // pass. A page shorter than the limit was the last one.
        after = candidates.at(-1) ?? null
        if (candidates.length < LIMIT) break
      }
      return totals
    },

    auditPublishedExperiences(scope, identity) {
      if (!isComplete(identity)) return []
      // What a person has brought back or confirmed is their choice.
      const published = parts
        .listReadableExperiences({ ...scope, ...identity })
        .filter(({ state, contentSource }) => state === 'published' && contentSource !== 'manual')
      if (published.length === 0) return []
      // Looked up once for the routine, and not at all when nothing is left to audit.
      const successPaths = parts.getRoutineToolSuccessPaths(scope)
      return published.flatMap((row) => {
        const found = findSuccessContradictions(row.content ?? '', successPaths)
        if (found.length === 0) return []
        // Names each contradiction as tool:field, separated by commas, for both the stored note
        // and the log.
        const note = found.map(({ tool, field }) => `${shortToolName(tool)}:${field}`).join(',')
        const { handle, version } = row
        try {
          parts.suppressExperienceEntry(row, {
            expectedHeadId: row.id,
            actor: 'system',
            reason: 'contradicted-by-success',
            note,
          })
        } catch (error) {
          // Somebody has decided about it meanwhile.
          if (/^EXPERIENCE_(?:HEAD_CHANGED|INVALID_STATE)$/.test(codeOf(error) ?? '')) return []
          // An unexpected error ends the audit. Rows stopped before it are not brought back here,
          // and their handles don't reach the caller.
          throw error
        }
        log.warn('[OpenViking] 已发布经验与成功调用矛盾,系统已停用(设置页可恢复):', { handle, version, note })
        return [String(handle)]
      })
    },
  }
}
