import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Sockets } from '../../../../host/socket/index.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { WorkspaceSnapshotService } from '../../../../workspaces/snapshots/index.ts'
import type { Progress } from '../../../progress/index.ts'
import { buildMeta, createRunEventSink, type TellPage } from '../../request/runEvents.ts'
import { type ClosedRun, type EndedRun, type EndedRuns, isClosed, type RunNote } from './endedRuns.ts'
import type { EmitRunChangeSummary } from './runChangeSummary.ts'

export interface InterruptedRunsNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  snapshots: Pick<WorkspaceSnapshotService, 'createRunSnapshot'>
  sessions: Pick<Sessions, 'getSessionRunChangeSummaries'>
  progress: Pick<Progress, 'markRunDeliveryFinalizing'>
  sockets: Pick<Sockets, 'broadcastToUser'>
}

/** Finishes the runs whose turn was over when the last process was killed, and whose card was not there yet. */
export interface InterruptedRuns {
  /** From then on whoever asks for the deliveries of one waits until it is finished. */
  findInterruptedRuns(): Promise<void>
  finishInterruptedRuns(): Promise<void>
  /**
   * For a run of this process whose closing point could not be taken, on a full disk for instance: it is tried once more
   * after a while, or before somebody else writes into the workspace.
   */
  finishLater(left: UnfinishedRun): void
  /** Until then nobody may write into the workspace: it would count as the work of those runs. Never fails. */
  untilSecured(projectName: string | null): Promise<void>
  untilFinished(projectName: string): Promise<void>
  /** With their workspace, when nothing runs there any more: a new one of its name has nothing to do with them. */
  forgetEndedRuns(projectName: string): Promise<void>
  /** People have renamed its folder: what waited there is finished under the new name. */
  followWorkspace(before: string, now: string): void
}

interface Parts extends Pick<EndedRuns, 'listLeft' | 'removeNotes'> {
  emitRunChangeSummary: EmitRunChangeSummary
  tellPage: TellPage
}

export interface UnfinishedRun {
  run: EndedRun
  note: RunNote
}

interface WorkspaceEnds {
  secured: Promise<unknown>
  finished: Promise<unknown>
}

/** A full disk or a busy workspace may be better by then. */
const RETRY_MS = 60_000
/** Whoever waits for it wants to begin a turn. */
const POINT_LIMIT_MS = 60_000
/** What fails again and again is given up. */
const MOST_TRIES = 3
/** Nobody expects a workspace back that has been away for longer. */
const AWAY_MS = 90 * 24 * 3_600_000

export function createInterruptedRuns(
  { log, closing }: Pick<Environment, 'log' | 'closing'>,
  needs: InterruptedRunsNeeds,
  parts: Parts,
): InterruptedRuns {
  const workspaces = new Map<string, WorkspaceEnds>()
  const later = new Map<string, UnfinishedRun[]>()
  let beginning: Promise<void> | undefined

  /** Whoever asks first begins it, for all workspaces. */
  function begin(): Promise<void> {
    beginning ??= parts.listLeft().then(
      (left) => {
        for (const [projectName, runs] of Map.groupBy(left, ({ run }) => run.projectName)) {
          workspaces.set(projectName, finishAll(runs))
        }
      },
      (error) => log.warn('[Delivery] runs that a kill has cut off can’t be finished:', messageOf(error)),
    )
    return beginning
  }

  async function endsOf(projectName: string): Promise<WorkspaceEnds | undefined> {
    await begin()
    const runs = later.get(projectName)
    later.delete(projectName)
    const before = workspaces.get(projectName)
    if (!runs) return before
    const { secured, finished } = finishAll(runs)
    const ends = { secured, finished: Promise.all([before?.finished, finished]) }
    workspaces.set(projectName, ends)
    return ends
  }

  /** Until somebody wants to write into its workspace. */
  function keep(left: UnfinishedRun): void {
    const { projectName } = left.run
    later.set(projectName, [...(later.get(projectName) ?? []), left])
  }

  function finishLater(left: UnfinishedRun): void {
    const { projectName } = left.run
    keep(left)
    const timer = setTimeout(() => {
      forget()
      void endsOf(projectName)
    }, RETRY_MS).unref()
    const forget = closing.add('another try to close a run', () => clearTimeout(timer))
  }

  function finishAll(left: UnfinishedRun[]): WorkspaceEnds {
    const secured = secureAll(left)
    const finished = secured.then(async (runs) => {
      for (const { run, note } of runs) {
        const isDone = await finish(run).catch((error) => {
          log.warn('[Delivery] an interrupted run has no card:', {
            runId: run.runId,
            error: messageOf(error),
          })
          return false
        })
        const isOver = isDone || run.tries === MOST_TRIES
        await (isOver ? note.remove() : note.update({ ...run, hasFailed: true }))
      }
    })
    for (const { run } of left) needs.progress.markRunDeliveryFinalizing(run.runId, finished)
    const forget = closing.add('the ends of interrupted runs', () => finished)
    void finished.then(forget)
    return { secured, finished }
  }

  async function secureAll(left: UnfinishedRun[]): Promise<{ run: ClosedRun; note: RunNote }[]> {
    const secured: { run: ClosedRun; note: RunNote }[] = []
    // The turns of one conversation never overlap.
    const areConcurrent = left.filter(({ run }) => !isClosed(run)).length > 1
    let point: Promise<string | null> | undefined
    /** One point does for all, since nobody else writes meanwhile. */
    const takeOnce = (run: EndedRun) => {
      point ??= takePoint(run)
      return point
    }
    for (const { run, note } of left) {
      const workspacePath = await needs.catalogue.resolveProjectFullPath(run.projectName).catch((error) => {
        log.warn('[Delivery] an interrupted run has to wait:', messageOf(error))
        return null
      })
      if (!workspacePath) {
        await leaveWaiting({ run, note })
        continue
      }
      const again = { ...run, workspacePath, tries: run.tries + 1 }
      const postRef = isClosed(run) ? run.postRef : run.preRef && (await takeOnce(run))
      if (run.preRef && !postRef && again.tries < MOST_TRIES) {
        await note.update(again)
        finishLater({ run: again, note })
        continue
      }
      // By a later try somebody else may have written.
      const concurrentRuns = run.concurrentRuns || areConcurrent || (!isClosed(run) && run.tries > 0)
      const tried = { ...again, postRef, concurrentRuns }
      await note.update(tried)
      secured.push({ note, run: tried })
    }
    return secured
  }

  /** Somebody has archived its workspace, or its disk is away. */
  async function leaveWaiting({ run, note }: UnfinishedRun): Promise<void> {
    if (run.endedAt + AWAY_MS < Date.now()) return note.remove()
    // By then somebody else may have written there.
    const waiting = { ...run, concurrentRuns: run.concurrentRuns || !isClosed(run) }
    await note.update(waiting)
    keep({ run: waiting, note })
  }

  async function takePoint({ projectName, runId, sessionId, actor }: EndedRun): Promise<string | null> {
    try {
      const cause = { runId, sessionId, actor: actor.name, phase: 'post' as const, limitMs: POINT_LIMIT_MS }
      const taken = await needs.snapshots.createRunSnapshot(projectName, cause)
      return taken.committed ? taken.commitId : taken.headCommit
    } catch (error) {
      log.warn('[RunSnapshot] an interrupted run has no closing point', { runId, error: messageOf(error) })
      return null
    }
  }

  /** False when something of it could not be had or kept. */
  async function finish(run: ClosedRun): Promise<boolean> {
    const { projectName, runId, sessionId, conversationId, userId, preRef, postRef } = run
    const cards = await needs.sessions.getSessionRunChangeSummaries(projectName, sessionId, userId)
    // Killed between the card and the end of the note: it may have been undone since.
    const isThere = cards.some(
      (card) => card.runId === runId && card.preRef === preRef && card.postRef === (postRef ?? preRef),
    )
    if (isThere && !run.hasFailed) return true
    const sink = createRunEventSink({ send: (message) => needs.sockets.broadcastToUser(userId, message) })
    const meta = buildMeta({ runId, projectName, conversationId })
    log.info('[Delivery] finishing a run that was cut off at its end:', runId)
    return parts.emitRunChangeSummary(run, (event) =>
      parts.tellPage({ sink, meta, conversationId, sessionId }, event),
    )
  }

  return {
    findInterruptedRuns: begin,
    async finishInterruptedRuns() {
      await begin()
      await Promise.all([...workspaces.values()].map(({ finished }) => finished))
    },
    finishLater,
    async untilSecured(projectName) {
      if (projectName) await (await endsOf(projectName))?.secured
    },
    async untilFinished(projectName) {
      await (await endsOf(projectName))?.finished
    },
    followWorkspace(before, now) {
      const left = later.get(before) ?? []
      later.delete(before)
      for (const { run, note } of left) keep({ run: { ...run, projectName: now }, note })
      if (left.length > 0) void endsOf(now)
    },
    async forgetEndedRuns(projectName) {
      later.delete(projectName)
      await parts.removeNotes(projectName)
    },
  }
}
