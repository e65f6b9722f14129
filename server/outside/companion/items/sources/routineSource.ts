/*
 * Turns the scheduled runs of routines into items for the one user who has the installation.
 * Listing asks each open run store for changed runs, and a read looks for one run through the same
 * stores; both let toFact join the run with its routine's definition and its workspace, while
 * stateOf maps the status. A read keeps apart what is gone, which gives null, and what can't be
 * known now, which throws.
 */
import { basename, resolve } from 'node:path'
import { findTaskById } from '../../../../../contracts/routines/routine.ts'
import { stringOf } from '../../../../base/data/jsonValues.ts'
import { userIdText } from '../../../../base/installation/userId.ts'
import type { Identity } from '../../../../host/identity/index.ts'
import type { Routines, RunRow, RunStore } from '../../../../office/routines/index.ts'
import { workspaceTitle } from '../../../../office/work/reports/workNames.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { ItemFact } from '../itemFact.ts'
import { BelongsToNobody, type ItemSource, type ReadContext } from '../itemSource.ts'

export interface RoutineSourceNeeds {
  routines: Pick<
    Routines,
    | 'getRunStore'
    | 'hasRunStore'
    | 'listRoutines'
    | 'listRunStorePaths'
    | 'releaseRunStore'
    | 'resolveRoutineRunUser'
  >
  identity: Pick<Identity, 'currentEpoch'>
  catalogue: Pick<Catalogue, 'findProjectByWorkspacePath' | 'loadProjectConfig'>
}

/** Others belong to whoever has started them. */
const TRIGGERS: readonly string[] = ['cron', 'catchup']
/**
 * Stands in when the routine has no name or is no longer defined.
 */
const TITLE = '例行工作'
const REVIEW_MARK = /\[needs-review\]/i

/** The runs of routines, which concern whoever has the installation. */
export function createRoutineSource({ routines, identity, catalogue }: RoutineSourceNeeds): ItemSource {
  /** Null while the installation belongs to nobody, or to a member who hasn't signed in here. */
  function ownerOfRuns(): string | null {
    try {
      return userIdText(routines.resolveRoutineRunUser()?.userId)
    } catch {
      return null
    }
  }

  /** One that can't be read now costs the others nothing, and what came of its runs stays as it is. */
  const openStores = () =>
    routines.listRunStorePaths().flatMap((path) => {
      try {
        const store = routines.getRunStore(path)
        // A store that is handed out with its database closed is left out like one that throws.
        return store.database.open ? store : []
      } catch {
        return []
      }
    })

  /** Whoever archives a workspace calls off what waits there, and closes its runs before everybody has read that. */
  async function isCalledOff(workspaceId: string, runId: string): Promise<boolean> {
    const places = Object.values(await catalogue.loadProjectConfig()).map((it) => stringOf(it.originalPath))
    return places.some((path) => {
      // Run stores are known by path, while a key has just the folder's name, so the configured
      // projects are searched for a folder of that name.
      if (basename(path) !== workspaceId || !routines.hasRunStore(path)) return false
      // Asked before the store is fetched, since fetching may itself put the path on the list.
      const isInUse = routines.listRunStorePaths().includes(resolve(path))
      try {
        return routines.getRunStore(path).getRun(runId)?.status === 'canceled'
      } finally {
        // What was opened just for this question is given back, even when reading fails. A store
        // already in use stays open for its users.
        if (!isInUse) routines.releaseRunStore(path)
      }
    })
  }

  const definitionsIn = (path: string, ctx: ReadContext) =>
    ctx.memo(`routines:${path}`, () => routines.listRoutines(path))

  async function toFact(
    store: RunStore,
    run: RunRow,
    ownerUserId: string,
    ctx: ReadContext,
  ): Promise<ItemFact | null> {
    const { id, task_id: taskId, workspace_id: workspaceId, conversation_id: conversationId } = run
    // The query for lists filters the same way, but a read by key arrives here unfiltered.
    if (!taskId || !TRIGGERS.includes(run.trigger_type)) return null
    const path = store.workspacePath
    const definitions = await definitionsIn(path, ctx)
    const definition = definitions && findTaskById(definitions, taskId)
    const state = stateOf(run, store)
    // Silence needs a definition that says so: the runs of a deleted routine are still reported,
    // under the general title.
    if (definition?.notify?.owner === 'off' || !state) return null
    const project = await ctx.memo(`folder:${path}`, () =>
      catalogue.findProjectByWorkspacePath(path, ownerUserId),
    )
    return {
      key: `${workspaceId}:${id}`,
      ownerUserId,
      sourceRef: {
        workspaceId,
        runId: id,
        taskId,
        projectName: project?.name ?? null,
        conversationIds: conversationId ? [conversationId] : [],
        ...(hasOwnMail(run, store) && { hasOwnMail: true }),
      },
      title: definition?.name || TITLE,
      speaker: {
        workspaceId: project?.name ?? workspaceId,
        workspace: project && workspaceTitle(project),
        employee: null,
      },
      gist: null,
      brief: [],
      decideBy: null,
      brakes: [],
      openedAt: run.queued_at || run.created_at,
      closedAt: state.phase === 'closed' ? run.finished_at || run.canceled_at || run.queued_at : null,
      ...state,
    }
  }

  return {
    kind: 'routine',

    async *list({ ownerUserId, sinceIso, isFull, ctx }) {
      const owner = ownerOfRuns()
      // Asking for any other user's items gives an empty list, not an error.
      if (owner === null || (ownerUserId !== null && ownerUserId !== owner)) return
      // What ran for somebody else before is none of their business.
      const bound = identity.currentEpoch()?.prevEpochs.at(-1)?.endedAt ?? ''
      for (const store of openStores()) {
        // With isFull false, waiting is 0 and the query leaves out runs that wait for approval.
        // Without an earlier epoch the bound is the empty string, which sorts before any time.
        const runs = changedRuns(store, { since: sinceIso, bound, waiting: Number(isFull) })
        const definitions = runs.length > 0 ? await definitionsIn(store.workspacePath, ctx) : null
        for (const { id, task_id: taskId, workspace_id: workspaceId } of runs) {
          const isSilent = definitions && findTaskById(definitions, taskId)?.notify?.owner === 'off'
          // Silent and settled runs are dropped here, before the full row, its events and its
          // project are looked up.
          if (isSilent || ctx.isSettled('routine', `${workspaceId}:${id}`)) continue
          const run = store.getRun(id)
          const fact = run && (await toFact(store, run, owner, ctx))
          if (fact) yield fact
        }
      }
    },

    async read(key, ctx) {
      // Split at the last colon, so a workspace id may hold colons itself: "a:b:r1" is run "r1" of
      // "a:b". A key without a workspace is refused.
      const at = key.lastIndexOf(':')
      if (at < 1) return null
      const [workspaceId, runId] = [key.slice(0, at), key.slice(at + 1)]
      const owner = ownerOfRuns()
      // Null would say that the run is gone, which nobody can know while there is no owner.
      if (owner === null) throw new BelongsToNobody()
      let isRead = false
      for (const store of openStores()) {
        const run = store.getRun(runId)
        if (run?.workspace_id === workspaceId) return toFact(store, run, owner, ctx)
        // An open store of that workspace without the run proves that the run is gone.
        isRead ||= basename(store.workspacePath) === workspaceId
      }
      // Of a workspace whose disk is away nobody can say that.
      if (!isRead && !(await isCalledOff(workspaceId, runId)))
        throw new Error('The runs of the workspace are not open')
      return null
    },
  }
}

/** Tens of thousands in a month, of which hardly one is new. */
function changedRuns(
  { database }: RunStore,
  query: { since: string; bound: string; waiting: number },
): Pick<RunRow, 'id' | 'task_id' | 'workspace_id'>[] {
  // Times are compared as text, and the later of the two bounds wins. The plus before status keeps
  // SQLite from choosing an index on it, leaving finished_at to narrow the search. The two halves
  // ask for different statuses, so UNION ALL repeats no run. Canceled and skipped runs are in
  // neither and are found by key alone.
  return database
    .prepare<object, Pick<RunRow, 'id' | 'task_id' | 'workspace_id'>>(`
      SELECT id, task_id, workspace_id FROM runs
      WHERE finished_at >= max(@since, @bound) AND +status IN ('success', 'failed', 'timeout', 'missed')
        AND task_id IS NOT NULL AND trigger_type IN ('cron', 'catchup')
      UNION ALL
      SELECT id, task_id, workspace_id FROM runs
      WHERE @waiting AND status = 'awaiting_approval' AND task_id IS NOT NULL AND trigger_type IN ('cron', 'catchup')
    `)
    .all(query)
}

/** Of a run that has failed its owner gets a mail. Nobody writes of one that was missed, or cut off with the server. */
const hasOwnMail = ({ id, status }: RunRow, store: RunStore): boolean =>
  (status === 'failed' || status === 'timeout') &&
  store.listRunEvents(id).some(({ event_type }) => event_type === 'error')

type State = Pick<ItemFact, 'phase' | 'outcome' | 'waitingFor' | 'attention' | 'must' | 'page'>

function stateOf(run: RunRow, store: RunStore): State | null {
  // The two bases differ in attention alone. What a case sets itself has to follow the spread, or
  // the base would overwrite it.
  const calm = { waitingFor: null, attention: 'none', must: false, page: { mode: 'none' } } as const
  const look = { ...calm, attention: 'needed' } as const
  switch (run.status) {
    case 'awaiting_approval':
      return { phase: 'waiting', outcome: null, ...look, waitingFor: 'decision' }
    case 'queued':
    case 'running':
      return { phase: 'doing', outcome: null, ...calm }
    case 'canceled':
      return { phase: 'closed', outcome: 'cancelled', ...calm }
    case 'skipped':
      return { phase: 'closed', outcome: 'expired', ...calm }
    case 'failed':
    case 'timeout':
    case 'missed':
      return { phase: 'closed', outcome: 'failed', ...look, must: true }
    case 'success': {
      const summary = run.result_summary ?? ''
      const delivery = store.listRunOutcomes([run.id])[0]?.delivery
      const page = { mode: summary ? 'native' : 'none' } as const
      // A success asks to be looked at when its summary carries the mark, in capitals or not, or
      // when its delivery was held or blocked. The page depends on the summary alone.
      return REVIEW_MARK.test(summary) || delivery === 'held' || delivery === 'blocked'
        ? { phase: 'closed', outcome: 'done_review', ...look, page }
        : { phase: 'closed', outcome: 'done', ...calm, page }
    }
    // A status not named above makes toFact return null, so such a run is no item.
    default:
      return null
  }
}
