/*
 * Puts the parts of playbook updates together and offers the calls to compare, plan, carry out and
 * inspect a release. The journal of each playbook ties them together: `recordInitial` writes the
 * baseline, `plan` leaves a pending plan, and `execute` takes that plan if it comes out with the
 * same id once the locks are held. So a plan has to come before its execution, and carrying it out
 * uses it up. Reading through `operations.readJournal` can itself write, because an update found
 * cut off is marked as failed on the way.
 */
import type { Progress } from '../../../agent/progress/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Building } from '../building/index.ts'
import { createWorkspaceParts } from '../distilling/workspaceParts.ts'
import type { PlaybookLibrary } from '../manifest/playbookLibrary.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import type { OrganisationLock } from '../organisationLock.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import { type ApplyingNeeds, createApplying } from './applying/applyChanges.ts'
import { type AuthorizeNeeds, createAuthorize } from './authorize.ts'
import { type CaptureNeeds, createCapture } from './capture.ts'
import { createCommitApplication } from './commitApplication.ts'
import { createGaps, type GapsNeeds } from './gaps.ts'
import { toApplied, toPlaybook, unknownJournal } from './journalStates.ts'
import { createOperations } from './operations.ts'
import { type PlaybookDifferences, releaseTransition } from './planFacts.ts'
import { type Projection, projectPlaybook } from './projection.ts'
import {
  type ApplicationStatus,
  createUpdateJournals,
  identityOf,
  type JournalNeeds,
  type UpdateJournal,
  type UpdateOperation,
} from './updateJournal.ts'
import { createMakePlan, type PlanOptions, type UpdatePlan } from './updatePlan.ts'

export type PlaybookUpdatesNeeds = ApplyingNeeds &
  AuthorizeNeeds &
  CaptureNeeds &
  GapsNeeds &
  JournalNeeds & {
    cloud: {
      /** Tells the organisation what has become of its playbook. */
      schedulePlaybookApplicationReport(
        record: PlaybookRecord,
        about: { localEpoch: string | null },
      ): Promise<unknown>
    }
    identity: Pick<Identity, 'currentEpoch'>
    progress: { telemetry: Pick<Progress['telemetry'], 'recordProactiveRepreview'> }
  }

export interface PlaybookUpdatesParts {
  library: Pick<PlaybookLibrary, 'loadPlaybook'>
  states: PlaybookStates
  lock: Pick<OrganisationLock, 'lockOrganizationUpdate'>
  markers: Pick<WorkspaceMarkers, 'writePlaybookMarker'>
  /**
   * A function and not the building itself, so that it is asked for when a part is to be built and
   * needn't exist before.
   */
  building(): Pick<Building, 'buildPart'>
}

export interface UpdateResult {
  planId: string
  status: ApplicationStatus
  appliedVersion: string | null
  /** What people have made of it, and what stays so. */
  overrides: UpdateJournal['overrides']
}

/** How a playbook of the organisation is doing here, for whoever looks after it. */
interface InspectedApplication {
  receivedVersion: string
  receivedHash: string
  appliedVersion: string | null
  applicationStatus: ApplicationStatus | null
  /**
   * Null while nothing is set up here, or while the journal has no baseline to compare with.
   */
  differences: PlaybookDifferences | null
  dependencyAndPermissionGaps: string[]
  inFlightOperation: Pick<UpdateOperation, 'id' | 'status'> | null
}

/** Brings a playbook that is applied to another release, and leaves what people have made of it. */
export interface PlaybookUpdates {
  /** What a release wants. */
  project(record: PlaybookRecord): Promise<Projection>
  /** What has become of it here. */
  capture(record: PlaybookRecord, state: InstantiationState): Promise<Projection>
  /** For a playbook that was just built: from now on its releases are compared with this one. Can be done again. */
  recordInitial(record: PlaybookRecord): Promise<void>
  /** Changes nothing but that the plan can be agreed to. */
  plan(record: PlaybookRecord, options: PlanOptions): Promise<UpdatePlan>
  /** Only exactly what that person was shown, and only once. */
  execute(record: PlaybookRecord, request: { planId: string; actor: string }): Promise<UpdateResult>
  inspectApplication(record: PlaybookRecord): Promise<InspectedApplication>
  releaseTransition: typeof releaseTransition
  /** For a start: an update that a kill has cut off has failed. */
  settleInterruptedUpdates(): Promise<void>
}

/**
 * Capture, gaps and applying share one set of workspace parts. The journals are shared too:
 * operations move them forward, while `plan` and `recordInitial` here write their own entries.
 */
export function createPlaybookUpdates(
  env: Environment,
  needs: PlaybookUpdatesNeeds,
  { library, states, lock, markers, building }: PlaybookUpdatesParts,
): PlaybookUpdates {
  const journals = createUpdateJournals(env, needs)
  const workspaceParts = createWorkspaceParts(needs)
  const capture = createCapture(env, needs, workspaceParts)
  const makePlan = createMakePlan(env, needs, {
    states,
    capture,
    gaps: createGaps(env, needs, workspaceParts),
  })
  const applying = createApplying(env, needs, {
    states,
    workspaceParts,
    buildPart: (...args) => building().buildPart(...args),
  })
  const authorize = createAuthorize(needs, library)
  const commit = createCommitApplication(env, { states, markers })
  // Null stands for having no epoch, as the report and the telemetry expect.
  const currentEpoch = () => needs.identity.currentEpoch()?.localEpoch ?? null
  const operations = createOperations(env, { journals, states, applying, capture, commit })

  /** The figure is not worth a plan. */
  function countRepreview(previousPlan: UpdatePlan | undefined, plan: UpdatePlan): void {
    // Telemetry runs after the plan is already in the journal. An error from it is logged, since
    // otherwise the caller would lose a plan that is ready to be agreed to.
    try {
      const localEpoch = currentEpoch()
      needs.progress.telemetry.recordProactiveRepreview({ previousPlan, plan, localEpoch })
    } catch (error) {
      env.log.warn('[Playbook] A plan that was shown again is not counted:', messageOf(error))
    }
  }

  return {
    releaseTransition,
    project: (record) => projectPlaybook(env, needs, record),

    async capture(record, state) {
      const target = await projectPlaybook(env, needs, record)
      // Reads the journal directly, so that looking at the workspace doesn't mark a cut-off update
      // as failed. Without a baseline, the target alone is passed on as known.
      const { baseline } = (await journals.read(identityOf(record))) ?? {}
      return capture(target, state, { known: baseline ? [baseline, target] : [target] })
    },

    async recordInitial(record) {
      const identity = identityOf(record)
      // Has to come before the journal is changed: it settles a cut-off update first, and its hash
      // decides below whether this release is already written down.
      const known = await operations.readJournal(identity)
      const baseline = await projectPlaybook(env, needs, record)
      const current = await capture(baseline, await states.loadState(record.id), { known: [baseline] })
      const journal = toApplied(record, known, { baseline, current })
      // Of the same release it is there already: a kill came between the journal and the rest.
      if (known?.appliedHash !== record.manifestHash) await journals.change(identity, () => journal)
      // Stands outside the condition, so that a repeated call still commits when the journal is
      // already written.
      await commit(journal)
    },

    async plan(record, options) {
      const identity = identityOf(record)
      // An update at work ends by replacing the journal with one that has no pending plan, so a
      // plan stored in the meantime would be lost.
      if (operations.isAtWork(identity)) throw updating()
      const journal = await operations.readJournal(identity)
      const { plan } = await makePlan(record, journal, options)
      // Builds on the latest journal and not on the one read above, because making the plan takes
      // time. Besides the pending plan, it just refreshes what is noted about the playbook.
      await journals.change(identity, (latest) => ({
        ...(latest ?? unknownJournal(record)),
        playbook: toPlaybook(record),
        pendingPlan: plan,
      }))
      // Gets the plan that was pending before this one, taken from the journal as it was read at
      // the start.
      countRepreview(journal?.pendingPlan, plan)
      return plan
    },

    async execute(record, { planId, actor }) {
      const identity = identityOf(record)
      // A first look without locks, which turns away a wrong id or another person early. With no
      // pending plan the id is undefined, and the request counts as stale as well.
      const pending = (await journals.read(identity))?.pendingPlan
      if (pending?.id !== planId || pending.actor !== actor) throw planStale()
      const { workspaces } = await states.loadState(record.id)
      // Locks go by playbook and by path, name and id of each workspace. A playbook with two
      // workspaces therefore asks for seven keys.
      const keys = Object.values(workspaces).flatMap(({ workspacePath, projectName, projectId }) => [
        workspacePath,
        projectName,
        projectId,
      ])
      // Taken before the `try`: if the lock is refused, there is nothing to release and nothing to
      // report.
      const release = lock.lockOrganizationUpdate([`playbook:${record.id}`, ...keys])
      try {
        // Before it was the last one's turn, everything may have changed.
        const journal = await operations.readJournal(identity)
        if (!journal) throw planStale()
        // Makes the plan again from the options it was first made with. Its id must equal the one
        // agreed to, and the journal must still hold that plan, as another may have replaced it
        // before the lock was taken.
        const planned = await makePlan(record, journal, { ...pending.options, actor })
        if (planned.plan.id !== planId || journal.pendingPlan?.id !== planId) throw planStale()
        if (!planned.plan.ready) {
          const message = '请先处理预览中的冲突、缺口或基线核对事项'
          throw new AppError('PLAYBOOK_NOT_READY', message, { statusCode: 409 })
        }
        // Comes after the checks and before `carryOut`, so a refusal ends the request before the
        // journal says that anything is being applied.
        await authorize(record)
        const done = await operations.carryOut(record, journal, planned)
        const { status, appliedVersion = null, overrides } = done
        return { planId, status, appliedVersion, overrides }
      } finally {
        // The locks go first, so that nobody waits for the report. The report is scheduled after
        // success and failure alike, and a rejection from it is dropped so that it can't replace
        // the outcome of the update.
        release()
        if (record.source === 'cloud') {
          const about = { localEpoch: currentEpoch() }
          await needs.cloud.schedulePlaybookApplicationReport(record, about).catch(() => {})
        }
      }
    },

    async inspectApplication(record) {
      const journal = await operations.readJournal(identityOf(record))
      const { manifest, manifestHash } = record
      const known = {
        receivedVersion: manifest.meta.version,
        receivedHash: manifestHash,
        appliedVersion: journal?.appliedVersion ?? null,
        applicationStatus: journal?.status ?? null,
        inFlightOperation: journal?.operation
          ? { id: journal.operation.id, status: journal.operation.status }
          : null,
      }
      const { workspaces } = await states.loadState(record.id)
      // Without workspaces there is nothing to compare, so no plan is made.
      if (Object.keys(workspaces).length === 0) {
        return { ...known, differences: null, dependencyAndPermissionGaps: [] }
      }
      // This plan isn't written to the journal, so inspecting never replaces one that waits for
      // somebody's agreement. Its gaps are reported even where a missing baseline leaves the
      // differences null.
      const { plan } = await makePlan(record, journal, { recovery: true, actor: '' })
      return {
        ...known,
        differences: journal?.baseline ? plan : null,
        dependencyAndPermissionGaps: plan.gaps,
      }
    },

    settleInterruptedUpdates: operations.settleInterruptedUpdates,
  }
}

const updating = () =>
  new AppError('PLAYBOOK_WORKSPACE_BUSY', 'PLAYBOOK_WORKSPACE_BUSY: 这份蓝图正在更新，请稍后再预览', {
    statusCode: 409,
  })
/**
 * Covers a plan that isn't pending, one that belongs to another person, and one that comes out
 * differently when made again.
 */
const planStale = () =>
  new AppError('PLAN_STALE', 'PLAN_STALE: 本机配置或蓝图版本在预览之后有变化，请重新预览并确认', {
    statusCode: 409,
  })
