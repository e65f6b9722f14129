import type { Progress } from '../../../agent/progress/index.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Routines, RunRow } from '../../routines/index.ts'
import { DELEGATED_WORK_TIMEOUT_SEC } from '../limits.ts'
import type { DeliveryEntry, Work } from '../store/records.ts'
import { referenceTo } from './blockers.ts'

export interface WorkRunsNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  deliveries: Pick<Deliveries, 'listRunDeliveryRefs'>
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
  routines: Pick<Routines, 'buildRunId' | 'enqueueDelegatedRun' | 'getRunStore' | 'hasRunStore'>
  runs: Pick<Runs, 'listActiveConversations'>
}

/** How far a run has come: its row alone doesn't tell, for it is closed before the agent has stopped. */
type RunState =
  /** Somebody is carrying it out. */
  | { is: 'going on' }
  | { is: 'over'; row: RunRow }
  /** For its turn, or for somebody to write it down: whoever orders it again gives it the place that it lacks. */
  | { is: 'waiting' }

/** The runs in which works are carried out, wherever their rows lie. */
export interface WorkRuns {
  newRunId(): string
  /** Never fails: the run's id stands on the work, under which whoever comes by next enqueues it again. */
  enqueue(work: Work, runId: string): Promise<void>
  /** For as long as somebody sees to the run. */
  whileCarriedOut<T>(runId: string, work: () => Promise<T>): Promise<T>
  /** From the moment at which an agent may begin until its process can write nothing any more. */
  trackAgent(runId: string, turn: Promise<unknown>): void
  /** At once when none is at work. */
  endOfAgent(runId: string): Promise<unknown>
  /** Null when the workspace is gone. The answer holds until somebody waits for something. */
  openRuns(projectName: string): Promise<((runId: string) => RunState) | null>
  /** Whether somebody has a turn in the session. */
  isSessionActive(projectName: string, sessionId: string): boolean
  /** What a run that was cut off has published. */
  listReferences(work: Work, runId?: string | null): DeliveryEntry[]
  /** Each operation once that runs did not carry out, because nobody was there to allow it. */
  listRefusedOperations(projectName: string, runIds: readonly string[]): Promise<string[]>
}

/** Under this name a run keeps what was refused to it: its result is told with it, also after a kill. */
export const OPERATION_REFUSED = 'operation-refused'

export function createWorkRuns({ log }: Pick<Environment, 'log'>, needs: WorkRunsNeeds): WorkRuns {
  const carriedOut = new Set<string>()
  const atWork = new Map<string, Promise<unknown>>()

  return {
    newRunId: () => needs.routines.buildRunId(),

    async enqueue({ workId, target }, runId) {
      const { projectName } = target
      const timeoutSec = DELEGATED_WORK_TIMEOUT_SEC
      await needs.routines.enqueueDelegatedRun({ projectName, runId, timeoutSec }).catch((error) => {
        log.warn('[ContinuousWork] run not enqueued; it is tried again:', workId, runId, messageOf(error))
      })
    },

    async whileCarriedOut(runId, work) {
      carriedOut.add(runId)
      try {
        return await work()
      } finally {
        carriedOut.delete(runId)
      }
    },

    trackAgent(runId, turn) {
      // A process that was told to end writes until it has ended.
      const end = turn.catch(() => {}).then(() => needs.progress.awaitRunDeliveryFinalization(runId))
      atWork.set(runId, end)
      void end.finally(() => atWork.delete(runId))
    },
    endOfAgent: async (runId) => atWork.get(runId),

    async openRuns(projectName) {
      const project = await needs.catalogue.findProjectByName(projectName)
      if (!project) return null
      return (runId) => {
        if (carriedOut.has(runId) || atWork.has(runId)) return { is: 'going on' }
        const { fullPath } = project
        const row = needs.routines.hasRunStore(fullPath)
          ? needs.routines.getRunStore(fullPath).getRun(runId)
          : undefined
        return row && row.status !== 'queued' ? { is: 'over', row } : { is: 'waiting' }
      }
    },

    isSessionActive: (projectName, sessionId) =>
      needs.runs
        .listActiveConversations()
        .some(
          (run) =>
            (run.projectName === null || run.projectName === projectName) &&
            (run.sessionId === sessionId || run.aliases.includes(sessionId)),
        ),

    listReferences({ workId, target, ...work }, runId = work.engineRunId ?? work.run?.runId) {
      if (!runId) return []
      try {
        return needs.deliveries
          .listRunDeliveryRefs(target.projectName, runId)
          .filter(({ kind }) => kind !== 'withdraw')
          .map(referenceTo)
      } catch (error) {
        log.warn('[ContinuousWork] deliveries of a run not readable:', workId, messageOf(error))
        return []
      }
    },

    async listRefusedOperations(projectName, runIds) {
      const project = await needs.catalogue.findProjectByName(projectName)
      if (!project || !needs.routines.hasRunStore(project.fullPath)) return []
      const rows = needs.routines.getRunStore(project.fullPath)
      const events = runIds.flatMap((runId) => rows.listRunEvents(runId))
      return [
        ...new Set(
          events.flatMap(({ event_type: type, content }) =>
            type === OPERATION_REFUSED && content ? [content] : [],
          ),
        ),
      ]
    },
  }
}
