import type { Progress } from '../../../agent/progress/index.ts'
import type { FirstTask } from '../academyState.ts'

export interface RunTimingsNeeds {
  progress: { telemetry: Pick<Progress['telemetry'], 'listRunTimingsBetween'> }
}

type RunTiming = ReturnType<Progress['telemetry']['listRunTimingsBetween']>[number]

/** The agent program's tools that leave a file behind. */
const WRITING_TOOLS = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit']
const MOST_RUNS = 200

/** When the first run that was begun since then had written something; in any workspace unless one is named. */
export function findFirstDeliverableAt(
  runs: readonly RunTiming[],
  { workspaceId, since }: { workspaceId?: string; since: number },
): number | null {
  const first = runs.find(
    ({ projectName, isError, toolStats, startedAt, completedAt }) =>
      (workspaceId === undefined || projectName === workspaceId) &&
      !isError &&
      WRITING_TOOLS.some((tool) => Number(toolStats?.[tool]) > 0) &&
      (startedAt ?? completedAt) >= since,
  )
  return first?.completedAt ?? null
}

/** What has come of a first task so far, in milliseconds. */
export interface FirstTaskFacts {
  deliverableAt: number | null
  /** The first result after something was taught, and the task begun once more. */
  witnessAt: number | null
}

export function detectFirstTaskFacts(
  { progress }: RunTimingsNeeds,
  { workspaceId, at, retryAt = '' }: FirstTask,
): FirstTaskFacts {
  const [since, retriedAt] = [Date.parse(at), Date.parse(retryAt)]
  if (Number.isNaN(since)) return { deliverableAt: null, witnessAt: null }
  const runs = progress.telemetry.listRunTimingsBetween({ from: since, limit: MOST_RUNS })
  return {
    deliverableAt: findFirstDeliverableAt(runs, { workspaceId, since }),
    witnessAt: Number.isNaN(retriedAt)
      ? null
      : findFirstDeliverableAt(runs, { workspaceId, since: retriedAt }),
  }
}
