/*
 * Works handed to employees become items here, read from the work store on each call. Every path
 * first settles whom the installation belongs to: list yields nothing while it belongs to nobody,
 * the others throw. A work is then joined with its stored outcome, and stateOf turns phase,
 * statement and open blocker into what the item shows. Whether a work was taken back is asked
 * before its result is used, so facts, files and papers agree that such a work has nothing to
 * show.
 */
import type { PaperBlock } from '../../../../../contracts/body/paper.ts'
import { isTerminalWorkPhase } from '../../../../../contracts/work/workPhases.ts'
import type { Identity } from '../../../../host/identity/index.ts'
import { clipLine } from '../../../../office/work/clip.ts'
import type { Work as Works } from '../../../../office/work/index.ts'
import { EMPLOYEE_AWAY, WORKSPACE_AWAY } from '../../../../office/work/store/records.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { ItemFact, Owed } from '../itemFact.ts'
import { BelongsToNobody, type ItemSource, type ReadContext } from '../itemSource.ts'
import type { OutputFiles } from '../outputFiles.ts'
import { gistOf, splitBlocks } from '../replyText.ts'

type WorkStore = Works['continuousWorkStore']
type Work = NonNullable<ReturnType<WorkStore['getWorkForHost']>>

export interface WorkSourceNeeds {
  work: Pick<Works, 'isResultUndone' | 'resolveWorkNames'> & {
    continuousWorkStore: Pick<
      WorkStore,
      'getOpenBlocker' | 'getOutcome' | 'getWorkForHost' | 'listAttempts' | 'listChangedWorksForHost'
    >
  }
  identity: Pick<Identity, 'currentEpoch'>
  catalogue: Pick<Catalogue, 'getProjectByName'>
}

/** As the works' own results have it; an older one may lack anything. */
interface Statement {
  outcome?: string | null
  summary?: string | null
  message?: string | null
  openIssues?: string[]
  coverage?: { missingUnits?: string[] } | null
  deliveries?: { state: string }[]
}

const GIST_MAX = 120
const PAGE_TITLE_MAX = 120
/**
 * Typed as unknown so that includes can be asked with any reason code, also with undefined when
 * there is no blocker.
 */
const AWAY: readonly unknown[] = [WORKSPACE_AWAY, EMPLOYEE_AWAY]
/**
 * The terminal phases whose files are handed out; a failed, interrupted or canceled work gives an
 * empty list.
 */
const WITH_FILES = ['succeeded', 'incomplete']

/** What the assistant has given away for its user. */
export function createWorkSource(needs: WorkSourceNeeds, { runDeliveryFiles }: OutputFiles): ItemSource {
  const { continuousWorkStore: store, resolveWorkNames } = needs.work

  /** Null for a work of an earlier binding. Fails while nobody has the installation: works are not gone for it. */
  function findWork(workId: string): Work | null {
    const epoch = needs.identity.currentEpoch()
    // Throwing keeps this apart from null, which tells the caller that there is no such work.
    if (!epoch) throw new BelongsToNobody()
    const work = store.getWorkForHost(workId)
    return work?.localEpoch === epoch.localEpoch ? work : null
  }

  function resultOf({ phase, resultOutcomeId }: Work) {
    // An outcome is looked up only once the phase is terminal, so a work that is still going has
    // no result here even if it refers to one.
    const outcome = isTerminalWorkPhase(phase) && resultOutcomeId ? store.getOutcome(resultOutcomeId) : null
    return outcome && { statement: outcome.body as Statement | null, createdAt: outcome.createdAt }
  }

  /** Called off by its user, or undone on the page since. */
  const isTakenBack = (work: Work) =>
    work.phase === 'canceled' || (isTerminalWorkPhase(work.phase) && needs.work.isResultUndone(work))

  async function namesOf(work: Work, ctx: ReadContext) {
    const { projectName } = work.target
    // The owner is part of the memo key because the project is looked up for that owner. Works of
    // one owner in one project share a single lookup per context.
    const project = await ctx.memo(`project:${projectName}:${work.ownerUserId}`, () =>
      needs.catalogue.getProjectByName(projectName, work.ownerUserId),
    )
    // Names are an extra. If they can't be resolved the item still appears, with null for
    // workspace and employee.
    return resolveWorkNames(work, { projects: project ? [project] : [] }).catch(() => null)
  }

  async function toFact(work: Work, ctx: ReadContext): Promise<ItemFact> {
    const { origin, reportTo, target } = work
    const names = await namesOf(work, ctx)
    const result = resultOf(work)
    const state = stateOf(work, result?.statement ?? null)
    const owed = owedTo(origin.requestRef)
    const conversationIds = [reportTo.conversationId, origin.conversationId, work.providerSessionRef]
    // Taken from the computed state rather than the phase, so gist, brakes and closing time follow
    // it together. A closed item can't be paused or cancelled, and an open one has neither gist
    // nor closing time.
    const isClosed = state.phase === 'closed'
    // A cancelled work keeps its stored summary, but its gist mustn't tell of a result that no
    // longer counts.
    const summary = state.outcome === 'cancelled' ? '' : (result?.statement?.summary ?? '')
    return {
      key: work.workId,
      ownerUserId: work.ownerUserId,
      sourceRef: {
        workId: work.workId,
        contractRevision: work.contractRevision,
        // Where its result is reported, which is not where it is done.
        projectName: reportTo.workspaceId || origin.workspaceId || null,
        conversationIds: [...new Set(conversationIds.filter(Boolean))],
      },
      title: work.title,
      speaker: {
        workspaceId: target.projectName,
        workspace: names?.workspaceName ?? null,
        employee: names?.employeeName ?? null,
      },
      ...state,
      gist: (isClosed && clipLine(summary, GIST_MAX)) || null,
      brief: [],
      decideBy: null,
      page: { mode: 'native' },
      brakes: isClosed ? [] : ['pause', 'cancel'],
      openedAt: work.createdAt,
      closedAt: isClosed ? (work.finishedAt ?? result?.createdAt ?? work.updatedAt) : null,
      ...(owed && { owed }),
    }
  }

  function stateOf(
    work: Work,
    statement: Statement | null,
  ): Pick<ItemFact, 'phase' | 'outcome' | 'waitingFor' | 'attention' | 'must'> {
    const calm = { waitingFor: null, attention: 'none', must: false } as const
    // Comes before the switch, which would otherwise show an undone work as done.
    if (isTakenBack(work)) return { phase: 'closed', outcome: 'cancelled', ...calm }
    const look = { ...calm, attention: 'needed' } as const
    switch (work.phase) {
      case 'waiting_input': {
        // With no open blocker at all the work falls through to waiting for material, which asks
        // for the user's attention.
        const blocker = store.getOpenBlocker(work.workId)
        // Its user has stopped it, or put its workspace away, and knows.
        if (blocker?.kind === 'paused' || AWAY.includes(blocker?.reason.code))
          return { phase: 'waiting', outcome: null, ...calm }
        return { phase: 'waiting', outcome: null, waitingFor: 'material', attention: 'needed', must: true }
      }
      // Succeeded isn't enough for done: open issues or uncovered units turn it into done_review,
      // which wants a look but isn't a must.
      case 'succeeded':
        return isPartial(statement)
          ? { phase: 'closed', outcome: 'done_review', ...look }
          : { phase: 'closed', outcome: 'done', ...calm }
      case 'incomplete':
        // It would be said to be done.
        if (isFruitless(statement)) return { phase: 'closed', outcome: 'failed', ...look, must: true }
        return { phase: 'closed', outcome: 'done_review', ...look }
      case 'failed':
      case 'interrupted':
        return { phase: 'closed', outcome: 'failed', ...look, must: true }
      // Any phase not named above is shown as being worked on.
      default:
        return { phase: 'doing', outcome: null, ...calm }
    }
  }

  return {
    kind: 'work',

    async *list({ ownerUserId, sinceIso, isFull, ctx }) {
      const epoch = needs.identity.currentEpoch()
      if (!epoch) return
      const { localEpoch } = epoch
      const query = { localEpoch, ownerUserId, since: sinceIso, unfinished: isFull }
      // Each fact is built when the consumer asks for the next one, so works are handled one after
      // the other.
      for (const work of store.listChangedWorksForHost(query)) yield await toFact(work, ctx)
    },

    async read(key, ctx) {
      const work = findWork(key)
      return work && toFact(work, ctx)
    },

    async files(key) {
      const work = findWork(key)
      if (!work) return []
      // Null as long as the work can still deliver; an empty list once it is settled that there is
      // nothing to hand out.
      if (!isTerminalWorkPhase(work.phase)) return null
      if (!WITH_FILES.includes(work.phase) || isTakenBack(work)) return []
      // A work can take several attempts. The files are those of the last one that has an engine
      // run; later attempts without one are passed over.
      const runId = store.listAttempts(key).findLast(({ engineRunId }) => engineRunId)?.engineRunId
      return runId ? runDeliveryFiles(work.target.projectName, runId) : []
    },

    async paper(key) {
      const work = findWork(key)
      // Null for a work that isn't finished too, because resultOf gives no outcome before the end.
      const statement = work && !isTakenBack(work) ? resultOf(work)?.statement : null
      if (!work || !statement) return null
      const summary = statement.summary ?? ''
      // When the whole summary fits into the gist, the blocks below leave it out, so that the page
      // doesn't say the same thing twice.
      const gist = gistOf(summary, GIST_MAX)
      // Line breaks and runs of spaces become single spaces, so a goal that differs from the title
      // just in these isn't shown as a second title.
      const goal = (work.contract?.goal ?? '').replace(/\s+/g, ' ').trim()
      return {
        title: goal && goal !== work.title ? clipLine(goal, PAGE_TITLE_MAX) : null,
        gist,
        blocks: [
          ...(summary.trim() === gist ? [] : splitBlocks(summary, { gist })),
          ...paragraph(statement.message?.trim()),
          ...listUnder('还没解决的：', statement.openIssues),
          ...listUnder('没覆盖到的：', statement.coverage?.missingUnits),
        ],
      }
    },
  }
}

const isPartial = (statement: Statement | null) =>
  statement?.outcome === 'partial' ||
  Boolean(statement?.openIssues?.length || statement?.coverage?.missingUnits?.length)

/** Not even begun, for instance because its employee has left, or ended without anything to look at. */
const isFruitless = (statement: Statement | null) =>
  statement !== null &&
  !['completed', 'partial'].includes(statement.outcome ?? '') &&
  !statement.deliveries?.some(({ state }) => state === 'published')

/** One that was asked for on a device is answered there. */
function owedTo(requestRef: string): Owed | null {
  // The whole reference has to match: "say:in_0a1b" gives the inbound id "in_0a1b", while
  // "say:in_xyz" or one with anything after it gives null, and nothing is owed to a device.
  const inboundId = /^say:(in_[0-9a-f]{4,64})$/.exec(requestRef)?.[1]
  return inboundId ? { kind: 'delegated', target: { type: 'origin', inboundId } } : null
}

const paragraph = (text: string | undefined): PaperBlock[] => (text ? [{ type: 'paragraph', text }] : [])

/**
 * An empty or undefined list gives no heading either, so none stands alone on the page.
 */
const listUnder = (heading: string, items: string[] = []): PaperBlock[] =>
  items.length > 0 ? [...paragraph(heading), { type: 'bullets', items }] : []
