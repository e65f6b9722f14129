/*
 * Puts stored works into plain objects that the assistant can read, one in full or a page in
 * brief. Each method first lets `callers` settle the scope, reads the store within it, and leaves
 * wording, status and permitted actions to the shared views and results. Nothing here changes a
 * work. The lists page backwards by creation time: the `nextBefore` of one answer is the `before`
 * of the next request.
 */
import { writtenContract } from '../../../../contracts/work/workContract.ts'
import { canReopenWorkPhase } from '../../../../contracts/work/workPhases.ts'
import { isoOf } from '../../routines/clock.ts'
import type { Clock } from '../../routines/index.ts'
import { revisableSince } from '../limits.ts'
import { describeSupplementForUser } from '../reports/supplementText.ts'
import type { ResolveWorkNames } from '../reports/workNames.ts'
import { describeContractDiff } from '../reports/workNotice.ts'
import type { Work, WorkStore } from '../store/index.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import { entryLabel, type WorkResults } from './workResults.ts'
import { executorView, type WorkViews } from './workViews.ts'

/**
 * `before` is the creation time at which the last page ended. `limit` is unknown because it is
 * handed to the store just as the caller gave it.
 */
export interface Page {
  before?: string | null | undefined
  limit?: unknown
}

/** What the assistant learns of works when somebody asks it. */
export interface AssistantViews {
  getWork(ctx: WorkContext, workId: string): Promise<object>
  /** Those that come from the conversation, or report to it. */
  listSessionWorks(ctx: WorkContext, page: Page): Promise<object>
  /** All that are under way, and those that can still be revised. */
  listMyWorks(ctx: WorkContext, page: Page): Promise<object>
}

/**
 * Null only for an empty page. A short last page still gives a time, so whoever pages on learns of
 * the end from the empty page after it.
 */
const nextBefore = (works: readonly Work[]) => works.at(-1)?.createdAt ?? null

export function createAssistantViews(parts: {
  store: WorkStore
  callers: Callers
  views: WorkViews
  results: WorkResults
  namesOf: ResolveWorkNames
  clock: Pick<Clock, 'now'>
}): AssistantViews {
  const { store, callers, views, results, clock } = parts

  return {
    async getWork(ctx, workId) {
      // Refuses an unknown work, or one outside the caller's scope, before anything else is read
      // about it.
      const { work, scope } = callers.requireWork(ctx, workId)
      const assistantWorkspaces = await views.listAssistantWorkspaces(scope.ownerUserId)
      const names = await parts.namesOf(work)
      const blocker = views.blockerOf(work)
      const supplements = store.listOutcomes(workId, { kind: 'supplement' })
      // Used twice: to find the pending contract, and for the recent changes, where the initial
      // revision is left out because it changed nothing.
      const revisions = store.listRevisions(workId)
      // A change that waits for the result is what the next one builds on.
      const pending = revisions.find(({ revision }) => revision === work.pendingRevision)
      // With revision 2 in force and 3 pending, both the contract and the `revision` shown are
      // those of 3. Without a pending revision nothing matches, and the contract of the work
      // itself is shown.
      const contract = pending?.contract ?? work.contract
      // Undefined until there is a result; the `result` field is then undefined as well, and
      // `deliveries` is an empty list.
      const result = results.resultOf(work)?.body
      // Supplements and contract changes are merged by time and only the latest ten are kept: of
      // seven supplements and six revisions, the oldest three drop out. Under `deliveries`,
      // whatever has no `deliveryId` is left out, since the assistant couldn't refer to it.
      return {
        ok: true,
        asOf: isoOf(clock.now()),
        work: {
          ...views.briefOf(work, ctx.sessionId ?? null, assistantWorkspaces),
          revision: work.pendingRevision ?? work.contractRevision,
          workspace: { workspaceId: work.target.workspaceId, name: names.workspaceName },
          executor: { ...executorView(work), ...(names.employeeName && { name: names.employeeName }) },
          contract: contract && writtenContract(contract),
          inputs: store
            .listInputs(workId)
            .map(({ kind, datasetId, datasetRevision, recordId, path, finalCheck }) => ({
              kind,
              ...(datasetId && { datasetId, datasetRevision }),
              ...(recordId && { recordId }),
              ...(path && { path }),
              ...(finalCheck && { finalCheck }),
            })),
          blocker: blocker && {
            kind: blocker.kind,
            gaps: blocker.gaps,
            resolvableBy: blocker.resolvableBy,
            message: blocker.reason.message ?? null,
            done: blocker.completedScope.summary ?? null,
            expiresAt: blocker.expiresAt,
          },
          recentChanges: [
            ...supplements.map(({ body, createdAt }) => ({
              at: createdAt,
              kind: 'supplement',
              from: entryLabel(body?.source ?? 'mivo_turn'),
              summary: body ? describeSupplementForUser(body) : '补充',
            })),
            ...revisions
              .filter(({ kind }) => kind !== 'initial')
              .map(({ createdAt, source, diff }) => ({
                at: createdAt,
                kind: 'contract',
                from: entryLabel(source),
                summary: describeContractDiff(diff).join('；'),
              })),
          ]
            .sort((one, other) => (one.at < other.at ? -1 : 1))
            .slice(-10),
          result: result && {
            phase: result.phase,
            message: result.message ?? null,
            summary: result.summary ?? null,
            openIssues: result.openIssues ?? [],
          },
          versions: results.listVersions(work).map(({ deliveries, ...version }) => ({
            ...version,
            deliveries: deliveries.map(({ title, state, ref }) => ({
              title,
              state,
              deliveryId: ref.deliveryId,
              deliveryRevision: ref.revision,
            })),
          })),
          deliveries: (result?.deliveries ?? []).flatMap(({ title, state, deliveryId, revision }) =>
            deliveryId ? [{ title, state, deliveryId, deliveryRevision: revision }] : [],
          ),
          allowedActions: views.allowedActionsOf(work),
        },
      }
    },

    async listSessionWorks(ctx, page) {
      const scope = callers.requireScope(ctx)
      // The current session is the only one asked for. The entries stay brief: no names are looked
      // up, so the workspace appears with its id alone.
      const works = store.listSessionWorks(scope, [ctx.sessionId], page)
      return {
        ok: true,
        works: works.map((work) => ({
          workId: work.workId,
          title: work.title,
          ...views.displayOf(work),
          workspace: { workspaceId: work.target.workspaceId },
          executor: executorView(work),
          createdAt: work.createdAt,
          finishedAt: work.finishedAt,
        })),
        nextBefore: nextBefore(works),
      }
    },

    async listMyWorks(ctx, page) {
      const scope = callers.requireScope(ctx)
      // Worked out once and used both for the query and for `revisable`, so the two can't disagree
      // about a work that ends right at the border.
      const endedSince = revisableSince(clock.now())
      const works = store.listOwnerWorks(scope, { ...page, endedSince })
      // An empty page needs no workspaces, so the lookup is spared and an empty set stands in.
      const assistantWorkspaces =
        works.length > 0 ? await views.listAssistantWorkspaces(scope.ownerUserId) : new Set<string>()
      // To be `revisable`, a work needs a phase that can be reopened and an end no earlier than
      // `endedSince`. One without `finishedAt` counts as empty text, which sorts before any time,
      // so it is listed but not revisable.
      return {
        ok: true,
        works: works.map((work) => ({
          ...views.briefOf(work, ctx.sessionId ?? null, assistantWorkspaces),
          executor: executorView(work),
          revisable: canReopenWorkPhase(work.phase) && (work.finishedAt ?? '') >= endedSince,
          createdAt: work.createdAt,
        })),
        nextBefore: nextBefore(works),
      }
    },
  }
}
