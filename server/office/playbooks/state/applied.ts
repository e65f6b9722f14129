/*
 * Works out from the stored state of a playbook whether it counts as applied, and which version,
 * since when and with how many steps. One function makes that decision, and both the full view and
 * the quick yes or no use it, so they can't disagree on the same state. It takes unknown data,
 * since the quick way hands it freshly parsed JSON.
 */
import { join } from 'node:path'
import { listOf, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import type { InstantiationState, PlaybookRun } from './instantiationState.ts'
import { isPlaybookKey, type PlaybookStates } from './playbookStates.ts'

/** What of a playbook stands here. */
export interface AppliedView {
  playbookId: string
  applied: boolean
  /** Null, too, where an earlier release hasn't kept it. */
  appliedVersion: string | null
  appliedManifestHash: string | null
  appliedAt: string | null
  stepsDone: number
  stepsFailed: number
  workspaces: number
  employees: number
}

/** Whether a playbook counts as applied: for the assistant, for the cloud and in every list. */
export function appliedFromInstantiationState(state: unknown): {
  applied: boolean
  doneCount: number
  lastRun: PlaybookRun | null
} {
  const { steps, runs, iterationBaseline } = recordOf(state)
  const doneCount = countSteps(steps, 'done')
  // Searched from the end, past runs with another outcome: after "completed" and then a failed
  // run, the completed one is still the last. A run without an outcome counts, too.
  const lastRun =
    (listOf(runs) as PlaybookRun[]).findLast(
      ({ outcome }) => !outcome || outcome === 'completed' || outcome === 'noop',
    ) ?? null
  const hasBaseline = Boolean(recordOf(iterationBaseline).manifestHash)
  // Finished steps alone aren't enough: there must also be a baseline with a manifest hash or a
  // run that counts.
  return { applied: doneCount > 0 && (hasBaseline || lastRun !== null), doneCount, lastRun }
}

const countSteps = (steps: unknown, status: string) =>
  Object.values(recordOf(steps)).filter((step) => recordOf(step).status === status).length

export function toAppliedView(playbookId: string, state: InstantiationState): AppliedView {
  const { applied, doneCount, lastRun } = appliedFromInstantiationState(state)
  // Without being applied, version, hash and time are all null, though the counts still show what
  // is there. Otherwise each value comes from the baseline first and from the run where that has
  // none.
  const baseline = applied ? state.iterationBaseline : undefined
  const run = applied ? lastRun : null
  return {
    playbookId,
    applied,
    appliedVersion: baseline?.version ?? run?.version ?? null,
    appliedManifestHash: baseline?.manifestHash ?? run?.manifestHash ?? null,
    appliedAt: baseline?.appliedAt ?? run?.finishedAt ?? run?.startedAt ?? null,
    stepsDone: doneCount,
    stepsFailed: countSteps(state.steps, 'failed'),
    workspaces: Object.keys(state.workspaces).length,
    employees: Object.keys(state.employees).length,
  }
}

export const createReadApplied =
  ({ loadState }: Pick<PlaybookStates, 'loadState'>) =>
  async (playbookId: string): Promise<AppliedView> =>
    toAppliedView(playbookId, await loadState(playbookId))

/** At once, for whoever looks at every beat. Null when nobody can tell, which must not pass for a no. */
export const createReadAppliedSync =
  ({ paths }: Pick<Environment, 'paths'>) =>
  (playbookId: string): boolean | null => {
    // Checked before the key becomes part of a path.
    if (!isPlaybookKey(playbookId)) return null
    try {
      const text = readSmallFileSync(join(paths.getLocalPlaybooksStateDir(), `${playbookId}.json`))
      return appliedFromInstantiationState(JSON.parse(text)).applied
    } catch (error) {
      // No state file is a clear no; one that can't be read or parsed leaves the question open.
      return codeOf(error) === 'ENOENT' ? false : null
    }
  }
