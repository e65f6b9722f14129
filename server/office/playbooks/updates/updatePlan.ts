import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { ownEntry } from '../../assistant/organisation/registry.ts'
import { describeToolServer } from '../building/describeToolServer.ts'
import type { DeclarationNeeds } from '../distilling/toolServerDeclaration.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { toAppliedView } from '../state/applied.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { Capture } from './capture.ts'
import type { Gaps } from './gaps.ts'
import {
  applyProjectedChange,
  contentHashOf,
  type PlaybookChange,
  pathParts,
  pointerTo,
  type Resolutions,
} from './mergePlaybook.ts'
import {
  inspectPlaybookFacts,
  type PlaybookDifferences,
  type ReleaseTransition,
  releaseTransition,
} from './planFacts.ts'
import { type Projection, projectPlaybook } from './projection.ts'
import { findRecovery, skeletonOf } from './recovery.ts'
import { identityOf, type UpdateJournal } from './updateJournal.ts'

export interface PlanOptions {
  resolutions?: Resolutions | undefined
  /** Nothing is known of the release that was applied: every difference is decided by the user. */
  rebuildBaseline?: boolean | undefined
  /** Takes back what an update has left halfway. */
  recovery?: boolean | undefined
  acknowledgeVersionChange?: boolean | undefined
  /** Who asks: nobody else can carry it out. */
  actor: string
}

/** What an update would do now. The same for as long as nothing changes that it depends on. */
export interface UpdatePlan extends PlaybookDifferences {
  id: string
  /** It can be agreed to as it is. */
  ready: boolean
  gaps: string[]
  transition: ReleaseTransition
  targetHash: string
  /** Every program that would be started anew or otherwise, and every address that would be called. */
  toolServers: string[]
  options: Omit<PlanOptions, 'actor'>
  actor: string
}

/** A plan with what it was made from. */
export interface Planned {
  plan: UpdatePlan
  target: Projection
  current: Projection
  /** How things will be, with what people keep. */
  reached: Projection
  known: Projection[]
  leadsBack: boolean
}

export function createMakePlan(
  env: Pick<Environment, 'paths'>,
  needs: DeclarationNeeds,
  { states, capture, gaps }: { states: Pick<PlaybookStates, 'loadState'>; capture: Capture; gaps: Gaps },
) {
  return async (
    record: PlaybookRecord,
    journal: UpdateJournal | null,
    given: PlanOptions,
  ): Promise<Planned> => {
    const { actor } = given
    const options = chosenOf(given)
    const operation = journal?.status === 'FAILED_PARTIAL' ? journal.operation : null
    if (operation && !options.recovery) throw recoveryRequired()
    const state = await states.loadState(record.id)
    if (Object.keys(state.workspaces).length === 0) throw notApplied(record)

    const release = await projectPlaybook(env, needs, record)
    const known = [journal?.baseline, release, operation?.intended, operation?.before].filter(
      (each) => each !== undefined,
    )
    const current = await capture(release, state, { known })
    const recovery =
      operation &&
      findRecovery(operation, current, await capture(release, state, { known, withDetached: true }))
    const target = recovery?.target ?? release
    const baseline =
      recovery?.base ??
      (options.rebuildBaseline
        ? (skeletonOf(current, target) as unknown as Projection)
        : journal?.baseline) ??
      null
    const differences = inspectPlaybookFacts({
      baseline,
      current,
      target,
      resolutions: withPeople(options.resolutions ?? {}, current, target),
    })
    const { changes, conflicts } = differences
    const reached = changes.reduce(applyProjectedChange<Projection>, current)
    const wish = {
      record,
      target,
      reached,
      state,
      changes,
      releasedSkills: journal?.releasedSkills ?? [],
    }
    const found = recovery ? await gaps.findLosses(wish) : await gaps.findGaps(wish)
    if (!baseline) {
      found.unshift('BASELINE_REQUIRED: 没有上次应用的基线，请带 rebuildBaseline 重新预览，逐项核对差异')
    }
    const transition = releaseTransition(
      journal?.appliedHash ? journal : toAppliedView(record.id, state),
      record,
    )
    const isAcknowledged =
      !transition.requiresAcknowledgement ||
      options.acknowledgeVersionChange === true ||
      options.recovery === true
    const facts = {
      ...differences,
      gaps: found,
      transition,
      targetHash: contentHashOf([record.manifestHash, differences.targetProjectionHash]),
      toolServers: changedServers(changes, reached, needs),
      options,
      actor,
    }
    const id = contentHashOf([identityOf(record), objectsOf(state), facts]).slice(0, 24)
    const plan: UpdatePlan = {
      id: `playbook-update-${id}`,
      ready: conflicts.length === 0 && found.length === 0 && isAcknowledged,
      ...facts,
    }
    return { plan, target, current, reached, known, leadsBack: recovery !== null }
  }
}

/** Whoever wants a workspace or an employee back wants the employee at work there, too: that has gone with either. */
function withPeople(resolutions: Resolutions, current: Projection, target: Projection): Resolutions {
  const back = Object.keys(target.assignments).filter((key) => {
    const [employee, workspace] = key.split('@') as [string, string]
    const gone = [
      ...(Object.hasOwn(current.employees, employee) ? [] : [pointerTo('employees', employee)]),
      ...(Object.hasOwn(current.workspaces, workspace) ? [] : [pointerTo('workspaces', workspace)]),
    ]
    return gone.length > 0 && gone.every((path) => resolutions[path] === 'target')
  })
  const wanted = back.map((key) => [pointerTo('assignments', key), 'target'] as const)
  return { ...Object.fromEntries(wanted), ...resolutions }
}

/** Only what was chosen, so that a plan that was kept in a file is the same as before. */
function chosenOf({ resolutions = {}, ...switches }: PlanOptions): UpdatePlan['options'] {
  const names = ['rebuildBaseline', 'recovery', 'acknowledgeVersionChange'] as const
  return {
    ...(Object.keys(resolutions).length > 0 && { resolutions }),
    ...Object.fromEntries(names.filter((name) => switches[name] === true).map((name) => [name, true])),
  }
}

/** Whom a plan would change: a playbook may have been built anew meanwhile, and look the same. */
const objectsOf = ({ workspaces, employees, detachedEmployees = [] }: InstantiationState) => [
  workspaces,
  employees,
  detachedEmployees,
]

function changedServers(
  changes: readonly PlaybookChange[],
  reached: Projection,
  needs: DeclarationNeeds,
): string[] {
  const told = changes.flatMap(({ path }) => {
    const [root, slug, field, name] = pathParts(path)
    const workspace = root === 'workspaces' && ownEntry(reached.workspaces, slug!)
    if (!workspace || (field && field !== 'mcpServers')) return []
    return Object.entries(workspace.mcpServers)
      .filter(([each]) => !name || each === name)
      .map(([each, { type, command, args, url, given }]) =>
        describeToolServer(needs, {
          name: each,
          type: type as 'stdio',
          command,
          args,
          url,
          env: given,
        }),
      )
  })
  return [...new Set(told)]
}

const recoveryRequired = () =>
  new AppError(
    'RECOVERY_REQUIRED',
    'RECOVERY_REQUIRED: 上一次更新没有完成，请先带 recovery 重新预览并确认恢复',
    { statusCode: 409 },
  )
const notApplied = ({ id }: PlaybookRecord) =>
  new AppError('PLAYBOOK_NOT_APPLIED', `这份蓝图还没有组建，请先用 apply_org_playbook 组建：${id}`, {
    statusCode: 409,
  })
