/*
 * Turns a playbook record into a plan and carries that plan out step by step. Planning compares
 * what the playbook wants with what stands now; execute plans once to learn which locks it needs,
 * plans again under them, and goes on only if the plan id is the expected one. The run lives in
 * the stored playbook state: begin adds it, runSteps records the steps beside it, and finish or a
 * failure closes it. Order matters, because later steps look up the workspaces and employees that
 * earlier ones wrote into that state.
 */
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { MivoAuditLogger } from '../../assistant/index.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import type { OrganisationLock } from '../organisationLock.ts'
import type {
  InstantiationState,
  PlaybookHandoff,
  PlaybookRun,
  RunOutcome,
} from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import { summarize, titleOf } from './describeSteps.ts'
import { createFindExisting, type ExistingNeeds } from './existing.ts'
import { type ApplySummary, buildApplyCompletionNotes } from './handoff.ts'
import {
  createMakePlan,
  hashOf,
  type Planned,
  type PlannedStep,
  type PlanningNeeds,
  type Projecting,
} from './planning.ts'
import { createRunStep, type StepNeeds } from './stepEffects.ts'

/**
 * Planning, finding and running steps ask for different methods of the same services, so the types
 * are intersected and one object has to satisfy them all.
 */
export interface BuildingNeeds extends ExistingNeeds, PlanningNeeds {
  academy: {
    loadClassroom(): Promise<{ recordAcademyEvent(event: Record<string, unknown>): Promise<unknown> }>
  }
  assistant: { mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
  catalogue: ExistingNeeds['catalogue'] & StepNeeds['catalogue']
  cloud: {
    /** Tells the organisation what has become of its playbook, now or as soon as it can be told. */
    schedulePlaybookApplicationReport(
      record: PlaybookRecord,
      about: { localEpoch: string | null },
    ): Promise<unknown>
  }
  connectors: PlanningNeeds['connectors'] & StepNeeds['connectors']
  employees: ExistingNeeds['employees'] & StepNeeds['employees']
  identity: Pick<Identity, 'currentEpoch'>
  mcp: PlanningNeeds['mcp'] & StepNeeds['mcp']
  skills: StepNeeds['skills']
}

/** What a preview shows. */
export interface BuildPlan {
  id: string
  ready: boolean
  /** False when everything stands already. */
  needsBuild: boolean
  /**
   * A single entry makes ready false, and execute refuses such a plan with PLAYBOOK_NOT_READY.
   */
  blockers: string[]
  steps: { key: string; kind: string; title: string; action: string; reason?: string }[]
  /**
   * A playbook that isn't applied counts as partial as soon as one step has a record, even if that
   * record says failed or skipped.
   */
  runtimeState: 'new' | 'partial' | 'applied'
  summary: Planned['summary']
}

export interface BuildResult {
  planId: string
  outcome: 'completed' | 'noop'
  handoff: PlaybookHandoff | null
  summary: ApplySummary
  /** For the user, as they stand. */
  userFacingNotes: string[]
  workspaces: { id: string; name: string; workspacePath: string }[]
}

interface BuildRequest {
  /** Of the plan that was agreed to. */
  planId?: string
  actor?: string
  userId?: string
  /** How the user has agreed, for the organisation's records. */
  confirmation?: string
}

/** Makes real workspaces and employees of a playbook: only after a yes to exactly that plan, and each thing once. */
export interface Building {
  /** Changes nothing, but finds folders that people have renamed. */
  plan(record: PlaybookRecord, options?: { userId?: string }): Promise<BuildPlan>
  /** What it has done stays done when it breaks off; the next time goes on from there. */
  execute(record: PlaybookRecord, request?: BuildRequest): Promise<BuildResult>
  /** For an update: a whole workspace or employee that the playbook has got. Takes no lock; answers the state as it stands. */
  buildPart(
    record: PlaybookRecord,
    part: { workspace: string } | { employee: string },
    by?: { actor?: string; userId?: string },
  ): Promise<InstantiationState>
}

interface Parts {
  lock: Pick<OrganisationLock, 'lockLifecycleChange' | 'lockOrganizationUpdate'>
  markers: WorkspaceMarkers
  states: PlaybookStates
  updates: Projecting & {
    recordInitial(record: PlaybookRecord): Promise<unknown>
  }
}

/** Nobody reads further back. */
const KEPT_RUNS = 50
/**
 * The other four actions have no effect to run, yet runSteps still writes a record for them.
 */
const isToDo = ({ action }: PlannedStep) => action === 'create' || action === 'change'

export function createBuilding(env: Environment, needs: BuildingNeeds, parts: Parts): Building {
  const { lock, markers, states } = parts
  const findExisting = createFindExisting(needs, markers)
  const makePlan = createMakePlan(env, needs, { findExisting, projecting: parts.updates, states })
  // The spread takes own properties only, so markers and states must carry their functions
  // themselves and not on a prototype.
  const runStep = createRunStep(env, needs, { ...markers, ...states })

  const epochNow = () => needs.identity.currentEpoch()?.localEpoch ?? null
  /** Why something has failed counts for more than that this couldn't be written down. */
  const complain = (error: unknown) =>
    env.log.warn('[Playbook] A failure could not be noted:', messageOf(error))

  // Needs the run that begin has added. The search goes from the end because a plan id can come
  // back: the id depends on the number of runs, and that number stands still once the list is
  // full.
  const changeRun = (id: string, planId: string, change: Partial<PlaybookRun>) =>
    states.changeState(id, ({ runs }) => {
      const run = runs.findLast((each) => each.planId === planId)
      Object.assign(run!, { finishedAt: new Date().toISOString() }, change)
    })

  /** Takes what was found here, and says that the playbook is at work. */
  async function begin(record: PlaybookRecord, planned: Planned, localEpoch: string | null): Promise<void> {
    const { id, manifest, manifestHash, source, cloud } = record
    const { version } = manifest.meta
    const start = (state: InstantiationState) => {
      // Laid over the stored entries by slug: what planning found replaces an entry of the same
      // slug, and other slugs stay.
      Object.assign(state.workspaces, planned.state.workspaces)
      Object.assign(state.employees, planned.state.employees)
      // For any other source, or without an epoch, whatever these two fields held before is left
      // alone.
      if (source === 'cloud' && localEpoch) {
        state.localEpoch = localEpoch
        state.proactiveRecord = {
          id,
          source,
          manifestHash,
          manifest: { meta: { version } },
          ...(cloud && { cloud }),
        }
      }
      // Refreshed from the manifest until the playbook is applied; from then on the stored
      // teaching stays, whatever the manifest says.
      if (!planned.isApplied) state.teaching = manifest.teaching ?? {}
      const startedAt = new Date().toISOString()
      const run: PlaybookRun = { planId: planned.id, outcome: 'running', startedAt, version, manifestHash }
      // The newest stay: with 50 runs stored, adding one drops the oldest.
      state.runs = [...state.runs, run].slice(-KEPT_RUNS)
    }
    await states.changeState(id, start, { mayBegin: true })
    // Workspaces that stood before this run get a marker with the present version and hash; new
    // ones get theirs when their step makes them.
    for (const [workspaceSlug, { workspacePath, detached }] of Object.entries(planned.state.workspaces)) {
      if (detached) continue
      await markers.writePlaybookMarker(workspacePath, {
        playbookId: id,
        workspaceSlug,
        version,
        manifestHash,
        source,
      })
    }
  }

  /** It belongs to what is known of somebody's first hour. */
  async function noteEvent(event: { playbookId: string; outcome: RunOutcome }, startedAt: number) {
    // Taken from the monotonic clock, so a change of the system time can't distort it.
    const durationMs = Math.round(performance.now() - startedAt)
    const { recordAcademyEvent } = await needs.academy.loadClassroom()
    await recordAcademyEvent({ name: 'playbook_applied', ...event, durationMs })
  }

  // Runs the steps one after another and stops at the first failure, leaving earlier ones done and
  // recorded. Execute and buildPart share it; only execute passes onWorkspace, since buildPart
  // takes no locks.
  async function runSteps(
    record: PlaybookRecord,
    steps: readonly PlannedStep[],
    by: { userId: string; actor: string },
    onWorkspace: (keys: string[]) => void = () => {},
  ): Promise<void> {
    // Fixed once for the whole pass, so each later reading is compared with the person it began
    // for.
    const localEpoch = epochNow()
    for (const [done, planned] of steps.entries()) {
      const { key } = planned.step
      // What was begun for one person doesn't go on under the next.
      if (epochNow() !== localEpoch) throw ownerLeft()
      try {
        // The state is loaded afresh for each step, because a workspace or employee made a moment
        // ago is found only there.
        if (isToDo(planned)) {
          await runStep(planned, { record, state: await states.loadState(record.id), ...by })
        }
        // Comes after the effect, so a kill in between leaves no false "done"; the next plan
        // judges by what it finds.
        const { workspaces } = await states.changeState(record.id, (state) => {
          state.steps[key] = recordOfStep(planned)
        })
        // Workspace steps that had nothing to do come by here too; it is the callback that sorts
        // out the ones already known.
        if (planned.step.kind !== 'workspace') continue
        const mapping = workspaces[planned.step.ws.id]
        if (mapping) onWorkspace([mapping.workspacePath, mapping.projectName, mapping.projectId])
      } catch (cause) {
        // The state steps aside a moment before the installation is somebody else's.
        if (codeOf(cause) === 'PLAYBOOK_STATE_GONE' || epochNow() !== localEpoch) throw ownerLeft()
        const error = messageOf(cause)
        const failed = { status: 'failed' as const, error, at: new Date().toISOString() }
        // Should this fail as well, it is only logged, and the step's own error still reaches the
        // caller.
        await states
          .changeState(record.id, ({ steps }) => void Object.assign(steps, { [key]: failed }))
          .catch(complain)
        // The index counts the steps before this one: a failure at index 3 of 10 reads 3/10.
        const progress = `已完成 ${done}/${steps.length} 步，停在「${titleOf(planned.step)}」`
        throw new AppError('PLAYBOOK_STEP_FAILED', `${error}（${progress}；重新预览并确认后从这里继续）`, {
          cause,
        })
      }
    }
  }

  const execute: Building['execute'] = async (record, request = {}) => {
    const { actor = 'mivo', userId = 'default', confirmation } = request
    // Made without a lock, to learn the names of the workspaces to be locked and to stand in when
    // the request brings no plan id.
    const first = await makePlan(record, { userId })
    const release = lock.lockOrganizationUpdate([`playbook:${record.id}`, ...keysOf(first.state)])
    const locks = [release]
    const localEpoch = epochNow()
    let isAttempted = false
    let outcome: RunOutcome = 'failed'
    const startedAt = performance.now()
    try {
      // Things may have moved before the lock was held. The id is a hash over the manifest, the
      // actions, what stands now, the objects found, the number of runs and the blockers, so a
      // change in one of them makes the agreed plan stale.
      const planned = await makePlan(record, { userId })
      if (planned.id !== (request.planId ?? first.id)) throw planStale()
      if (planned.blockers.length > 0) {
        throw new AppError('PLAYBOOK_NOT_READY', planned.blockers.join('; '), { statusCode: 409 })
      }
      // A stale or blocked plan stops before this point and so causes neither an event nor a
      // report.
      isAttempted = true
      await begin(record, planned, localEpoch)
      try {
        // Nobody begins to work in a place that is only half there.
        const hold = (keys: string[]) => {
          // The first key is the workspace path. Workspaces that the plan already knew were named
          // when the first lock was taken; only new ones need one of their own.
          if (
            !Object.values(planned.state.workspaces).some(({ workspacePath }) => keys[0] === workspacePath)
          ) {
            // Kept in the list so that the finally block frees it with the first one, even after a
            // later step fails.
            locks.push(lock.lockLifecycleChange(keys))
          }
        }
        await runSteps(record, planned.steps, { userId, actor }, hold)
        // Waits until all steps have passed, so a build that broke off records no initial state.
        await parts.updates.recordInitial(record)
        const built = await finish(record, planned, { actor, confirmation })
        outcome = built.outcome
        return built
      } catch (error) {
        const failed = { outcome: 'failed' as const, error: messageOf(error) }
        await changeRun(record.id, planned.id, failed).catch(complain)
        throw error
      }
    } finally {
      // The locks go first, so that nobody waits for the event or the report.
      for (const release of locks) release()
      // The outcome is still "failed" here unless finish has returned.
      if (isAttempted) await noteEvent({ playbookId: record.id, outcome }, startedAt)
      if (isAttempted && record.source === 'cloud') await report(record, localEpoch)
    }
  }

  async function finish(
    record: PlaybookRecord,
    planned: Planned,
    { actor, confirmation }: { actor: string; confirmation: string | undefined },
  ): Promise<BuildResult> {
    const summary = summarize(planned.steps)
    // Judged by how things stood before the run: a playbook not yet applied ends as "completed"
    // even if every step was already done, while an applied one with nothing to create or change
    // is a "noop".
    const outcome = planned.isApplied && !planned.steps.some(isToDo) ? 'noop' : 'completed'
    const { handoff, workspaces } = await changeRun(record.id, planned.id, { outcome, summary })
    const { id: playbookId, manifest, manifestHash } = record
    const metadata = {
      playbookId,
      planId: planned.id,
      manifestHash,
      outcome,
      ...(confirmation && { confirmation }),
    }
    await needs.assistant.mivoAuditLogger.note({
      action: 'apply_org_playbook',
      actor,
      scope: 'mivo',
      summary: `组建蓝图「${manifest.meta.name}」`,
      metadata,
    })
    return {
      planId: planned.id,
      outcome,
      handoff,
      summary,
      userFacingNotes: buildApplyCompletionNotes({ handoff, summary, manifest }),
      workspaces: manifest.workspaces.flatMap(({ id, name, displayName }) => {
        // A workspace without a mapping is left out of the answer. The id given back is the
        // project name, not the slug from the manifest.
        const mapping = workspaces[id]
        if (!mapping) return []
        const { projectName, workspacePath } = mapping
        return { id: projectName, name: displayName || name, workspacePath }
      }),
    }
  }

  // Catches its own errors, because a report that can't be queued must not turn a finished build
  // into a failed one.
  async function report(record: PlaybookRecord, localEpoch: string | null): Promise<void> {
    try {
      await needs.cloud.schedulePlaybookApplicationReport(record, { localEpoch })
    } catch (error) {
      const code = (error as { code?: unknown }).code ?? 'REPORT_QUEUE_FAILED'
      env.log.warn('[ProvisionReport] Could not queue initial application receipt:', code)
    }
  }

  return {
    execute,

    async plan(record, { userId = 'default' } = {}) {
      // Takes no lock, so the answer can be out of date by the time of the yes; execute finds that
      // out by the id.
      const planned = await makePlan(record, { userId })
      const { id, blockers, steps, isApplied, isResumed, summary } = planned
      return {
        id,
        ready: blockers.length === 0,
        needsBuild: !isApplied || steps.some(isToDo),
        blockers,
        steps: steps.map(({ step, action, reason }) => ({
          key: step.key,
          kind: step.kind,
          title: titleOf(step),
          action,
          ...(reason && { reason }),
        })),
        runtimeState: isApplied ? 'applied' : isResumed ? 'partial' : 'new',
        summary,
      }
    },

    async buildPart(record, part, { actor = 'mivo', userId = 'default' } = {}) {
      // As an addition, the plan doesn't count the playbook as settled: steps recorded as done are
      // judged by their content again, and a changed manifest is no blocker.
      const planned = await makePlan(record, { userId, isAddition: true })
      // Takes the workspace or employee itself with everything that hangs on it; a step that
      // carries neither field drops out.
      const steps = planned.steps.filter(({ step }) =>
        'workspace' in part
          ? 'ws' in step && step.ws.id === part.workspace
          : 'emp' in step && step.emp.id === part.employee,
      )
      // Stores what was found for this one part before its steps run, since they look up its path
      // or id. A part that doesn't exist yet is passed over, and its own step will enter it.
      await states.changeState(record.id, ({ workspaces, employees }) => {
        const [kind, slug] = Object.entries(part)[0]!
        const [all, found] =
          kind === 'workspace' ? [workspaces, planned.state.workspaces] : [employees, planned.state.employees]
        if (Object.hasOwn(found, slug)) Object.assign(all, { [slug]: found[slug] })
      })
      await runSteps(record, steps, { userId, actor })
      return states.loadState(record.id)
    },
  }
}

/**
 * Three names for each workspace, in the order in which runSteps hands them on, so that a lock
 * meets others whichever name they use.
 */
const keysOf = ({ workspaces }: InstantiationState): string[] =>
  Object.values(workspaces).flatMap(({ workspacePath, projectName, projectId }) => [
    workspacePath,
    projectName,
    projectId,
  ])

/** What was written is remembered by its fingerprint: as long as it stands so, nobody else has touched it. */
function recordOfStep({ action, wanted, reason, step }: PlannedStep): InstantiationState['steps'][string] {
  const at = new Date().toISOString()
  // Without a fingerprint, nothing here can later pass for the playbook's own text, and the next
  // plan judges the step anew.
  if (action === 'waiting' || action === 'unavailable') {
    return { status: 'skipped', at, ...(reason && { reason }) }
  }
  // Each rule gets its own fingerprint: if somebody edits rule b of a and b, a can still be
  // renewed while b is left to them.
  const isList = step.kind === 'workspaceDirectives' || step.kind === 'employeeDirectives'
  const written = isList
    ? Object.fromEntries(
        Object.entries(wanted as Record<string, string>).map(([id, text]) => [id, hashOf(text)]),
      )
    : hashOf(wanted)
  // The fingerprint is of the wanted value even when people's own was kept. Say X stands and Y was
  // wanted: the hash of Y is stored, X doesn't match it, and so X isn't taken for the playbook's.
  return { status: 'done', at, written }
}

const ownerLeft = () =>
  new AppError('PLAYBOOK_OWNER_LEFT', '这台设备已经换了使用者，没有继续组建', { statusCode: 409 })

const planStale = () =>
  new AppError(
    'PLAYBOOK_PLAN_STALE',
    'PLAYBOOK_PLAN_STALE: 组织配置、依赖或运行状态已变化，请重新预览并确认',
    {
      statusCode: 409,
    },
  )
