/*
 * Turns stored works into what the pages show, and into a snapshot of the works that concern one
 * room. Page requests first settle the caller's scope, read from the store and then build on one
 * shared summary, to which the detail view adds cards, attempts, supplements and history. The
 * project list is loaded once per request and handed down, since names are resolved from it. The
 * room snapshot goes another way: it sorts the works bound to a conversation by their part in it
 * and gives out briefs.
 */
import { canReopenWorkPhase, isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Clock, Routines } from '../../routines/index.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import { MAX_ACTIVE_WORKS_PER_USER, revisableSince } from '../limits.ts'
import { buildWorkBlockerCard } from '../reports/blockerCard.ts'
import { buildWorkResultCard } from '../reports/resultCard.ts'
import { describeSupplementForUser } from '../reports/supplementText.ts'
import type { ResolveWorkNames } from '../reports/workNames.ts'
import type { Work, WorkStore } from '../store/index.ts'
import type { Page } from './assistantViews.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import { entryLabel, type WorkResults } from './workResults.ts'
import type { WorkBrief, WorkViews } from './workViews.ts'

export interface ClientViewsNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  routines: Pick<Routines, 'isRoutineHostingAvailable' | 'resolveRoutineApprovalPreset'>
}

/**
 * The fields can be read only after available has been checked; an unavailable snapshot says
 * nothing about why.
 */
export type RoomWorkSnapshot =
  | { available: false }
  | {
      available: true
      isMivoRoom: boolean
      hostingAvailable: boolean
      /** Everything waits for the user's approval. */
      manualPreset: boolean
      activeWorksFull: boolean
      boundWork: WorkBrief | null
      /**
       * Filled only when boundWork is null, so a room is never told of an unfinished and a
       * finished work as its own at once.
       */
      recentFinishedWork: WorkBrief | null
      handedOutWorks: WorkBrief[]
    }

/** What the pages show of works, and what a room knows of those that belong to it. */
export interface ClientViews {
  listOriginWorksForClient(ctx: WorkContext, page: Page & { originSessionId: string }): Promise<object>
  /** Those that a conversation has given away, without those that are done in it. */
  listHandedOffWorksForClient(ctx: WorkContext, session: { sessionId: string }): Promise<object>
  getWorkForClient(ctx: WorkContext, workId: string): Promise<object>
  findExecutionWorkForClient(ctx: WorkContext, session: { executionSessionId: string }): Promise<object>
  roomWorkSnapshot(
    ctx: WorkContext,
    room: { conversationId: string; workspaceId: string; isMivoRoom: boolean },
  ): Promise<RoomWorkSnapshot>
}

/**
 * Limits the words shown in the execution conversation; the detail view of a work lists its
 * supplements without this cut.
 */
const SHOWN_SUPPLEMENTS = 20
const MOST_HANDED_OUT = 3

export function createClientViews(
  needs: ClientViewsNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    views: WorkViews
    results: WorkResults
    directory: Pick<CapabilityDirectory, 'datasetLabels'>
    namesOf: ResolveWorkNames
    clock: Pick<Clock, 'now'>
  },
): ClientViews {
  const { store, callers, views, results } = parts
  type Projects = Awaited<ReturnType<Catalogue['listProjectsMetadata']>>

  // A failed listing counts as an empty one, so the works are still shown and names are resolved
  // without the projects.
  const listProjects = (userId: string): Promise<Projects> =>
    needs.catalogue.listProjectsMetadata(userId).catch(() => [])

  // Expects the projects from the caller, so that a list of works doesn't load them again for
  // every entry. The executor's shown name is the employee's if one does the work, otherwise the
  // workspace's.
  async function summaryOf(work: Work, projects: Projects) {
    const { target, origin } = work
    const { projectName, executor } = target
    const names = await parts.namesOf(work, { projects })
    const { displayStatus, displayLabel } = views.displayOf(work)
    return {
      workId: work.workId,
      title: work.title,
      stateSeq: work.stateSeq,
      executionStatus: work.phase,
      reportStatus: work.report.state,
      displayStatus,
      displayLabel,
      workspace: { workspaceId: target.workspaceId, projectName, name: names.workspaceName },
      executor:
        executor.kind === 'employee'
          ? { ...executor, name: names.employeeName }
          : { ...executor, name: names.workspaceName },
      // A claimed conversation is where it will be done, also before the first attempt.
      execution: {
        projectName,
        sessionId: store.getActiveExecutionSession(work.workId) ?? work.providerSessionRef,
      },
      origin: { projectName: origin.workspaceId, sessionId: origin.conversationId },
      cancelRequestedAt: work.cancelRequestedAt,
      createdAt: work.createdAt,
      finishedAt: work.finishedAt,
      allowedActions: views.allowedActionsOf(work),
    }
  }

  async function summariesOf(works: readonly Work[], userId: string) {
    // Spares the project listing when there is nothing to name.
    if (works.length === 0) return []
    const projects = await listProjects(userId)
    return Promise.all(works.map((work) => summaryOf(work, projects)))
  }

  // Outcomes without a body are left out, so the count in the detail view agrees with the records
  // listed there.
  const listSupplements = (workId: string) =>
    store
      .listOutcomes(workId, { kind: 'supplement' })
      .flatMap(({ body, createdAt }) => (body ? [{ at: createdAt, body }] : []))

  return {
    async listOriginWorksForClient(ctx, { originSessionId, ...page }) {
      const scope = callers.requireScope(ctx)
      const works = store.listSessionWorks(scope, [originSessionId], page)
      // nextBefore is the creation time of the last work on this page and serves as the mark for
      // the next one. It is null for an empty page.
      return {
        ok: true,
        works: await summariesOf(works, scope.ownerUserId),
        nextBefore: works.at(-1)?.createdAt ?? null,
      }
    },

    async listHandedOffWorksForClient(ctx, { sessionId }) {
      const scope = callers.requireScope(ctx)
      // The limit of 20 applies before the filter: with 20 bound works of which 5 are done here,
      // 15 are returned. There is no further page, hence the null nextBefore.
      const bound = store.listSessionBoundWorks(scope, [sessionId], { limit: 20 })
      const given = bound.filter(({ sessionRoles }) => !sessionRoles.includes('execution'))
      return { ok: true, works: await summariesOf(given, scope.ownerUserId), nextBefore: null }
    },

    async getWorkForClient(ctx, workId) {
      // The work is looked up through the caller's context, and the scope that comes with it
      // decides whose projects are listed below.
      const { work, scope } = callers.requireWork(ctx, workId)
      const projects = await listProjects(scope.ownerUserId)
      // The cards for result and blocker need the names themselves; summaryOf resolves them for
      // its own part from the same projects.
      const names = await parts.namesOf(work, { projects })
      // Looked up once for all inputs. An input without a dataset, or with one that has no label,
      // shows null.
      const labels = parts.directory.datasetLabels()
      const blocker = views.blockerOf(work)
      const result = results.resultOf(work)
      const supplements = listSupplements(workId)
      return {
        ok: true,
        work: {
          ...(await summaryOf(work, projects)),
          contract: work.contract,
          run: work.run,
          supplements: supplements.length,
          inputs: store
            .listInputs(workId)
            .map((input) => ({ ...input, datasetLabel: labels.get(input.datasetId ?? '') ?? null })),
          result: result && buildWorkResultCard({ work, result, names }),
          blocker: blocker && buildWorkBlockerCard({ work, blocker, names }),
          attempts: store.listAttempts(workId).map((attempt) => ({
            no: attempt.attemptNo,
            trigger: attempt.trigger,
            endState: attempt.endState,
            startedAt: attempt.startedAt,
            endedAt: attempt.endedAt,
            execution: attempt.providerSessionRef && {
              projectName: work.target.projectName,
              sessionId: attempt.providerSessionRef,
            },
          })),
          supplementRecords: supplements.map(({ at, body }) => ({
            at,
            source: body.source,
            from: entryLabel(body.source),
            text: describeSupplementForUser(body),
          })),
          ...results.contractHistoryView(work),
          technical: {
            runId: work.run?.runId ?? null,
            engineRunId: work.engineRunId,
            resultId: work.resultOutcomeId,
          },
        },
      }
    },

    async findExecutionWorkForClient(ctx, { executionSessionId }) {
      const scope = callers.requireScope(ctx)
      const work = store.findWorkBySession(scope, [executionSessionId])
      // A conversation in which no work is done is an ordinary answer and not an error.
      if (!work) return { ok: true, work: null }
      // Said here as supplements, these words stand in no transcript.
      const said = listSupplements(work.workId).flatMap(({ at, body }) =>
        body.source === 'execution_session' && body.text ? [{ at, text: body.text }] : [],
      )
      // The summary is widened by whether the work is still going on and by the last 20 of those
      // words, in the order in which the store lists them.
      return {
        ok: true,
        work: {
          ...(await summaryOf(work, await listProjects(scope.ownerUserId))),
          active: !isTerminalWorkPhase(work.phase),
          sessionSupplements: said.slice(-SHOWN_SUPPLEMENTS),
        },
      }
    },

    async roomWorkSnapshot(ctx, { conversationId, workspaceId, isMivoRoom }) {
      // Declared outside the try because the sorting below needs both values once the reads have
      // succeeded.
      let bound: ReturnType<WorkStore['listSessionBoundWorks']>
      let activeWorksFull: boolean
      try {
        // Membership is asked before the scope is required, so somebody who isn't a member gets
        // the plain unavailable answer.
        if (!conversationId || !callers.isMember(ctx)) return { available: false }
        const scope = callers.requireScope(ctx)
        bound = store.listSessionBoundWorks(scope, [conversationId], { limit: 10 })
        activeWorksFull = store.countActiveWorks(scope) >= MAX_ACTIVE_WORKS_PER_USER
      } catch {
        // The assistant answers as usual, and takes on nothing.
        return { available: false }
      }
      const unfinished = bound.filter(({ phase }) => !isTerminalWorkPhase(phase))
      // A conversation can have several roles for one work, so the roles are tested one by one:
      // 'origin' where it was asked for, 'execution' where it is done.
      const executed = ({ sessionRoles }: (typeof bound)[number]) => sessionRoles.includes('execution')
      const originates = ({ sessionRoles }: (typeof bound)[number]) => sessionRoles.includes('origin')
      // The room's workspaceId is compared with the target's project name and not with
      // target.workspaceId.
      const isDoneHere = ({ target }: Work) => target.projectName === workspaceId
      const hasRoom = ({ workId }: Work) => store.getActiveExecutionSession(workId) === conversationId
      // The closest tie wins: first the work whose active execution session is this conversation,
      // then one that has it in the execution role, then one that was asked for here and is done
      // in this same workspace. A work sent elsewhere never becomes the bound one; it goes to
      // handedOut.
      const boundWork =
        unfinished.find(hasRoom) ??
        unfinished.find(executed) ??
        unfinished.find((work) => originates(work) && isDoneHere(work)) ??
        null
      // Finished works count as recent from this time on. The times are compared as text, and a
      // missing finishedAt becomes an empty string, which sorts before every other time and so
      // drops out.
      const since = revisableSince(parts.clock.now())
      const recent = bound.find(
        (work) => executed(work) && canReopenWorkPhase(work.phase) && (work.finishedAt ?? '') >= since,
      )
      // Leaves out the bound work, so that no work appears in both places.
      const handedOut = unfinished.filter(
        (work) => work !== boundWork && originates(work) && !isDoneHere(work),
      )
      // Without bound works no brief is made, so the lookup is skipped and an empty set will do.
      const assistantWorkspaces =
        bound.length > 0 ? await views.listAssistantWorkspaces(String(ctx.userId)) : new Set<string>()
      const brief = (work: Work) => views.briefOf(work, conversationId, assistantWorkspaces)
      // The preset and hosting are read at this moment and are not taken from the works. Of the
      // works handed out at most three are passed on, in the store's order.
      return {
        available: true,
        isMivoRoom,
        hostingAvailable: needs.routines.isRoutineHostingAvailable(),
        manualPreset: needs.routines.resolveRoutineApprovalPreset() === 'ask',
        activeWorksFull,
        boundWork: boundWork && brief(boundWork),
        recentFinishedWork: !boundWork && recent ? brief(recent) : null,
        handedOutWorks: handedOut.slice(0, MOST_HANDED_OUT).map(brief),
      }
    },
  }
}
