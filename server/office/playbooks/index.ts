/*
 * Joins the parts that handle playbooks into one object for the rest of the server. Guards, lock,
 * states and markers are created at once and shared, since cheap synchronous questions depend on
 * them; the library, building, updates, distilling and the workspace lifecycle are imported only
 * when a call first needs them. Most methods therefore just await the right part and pass their
 * arguments on. It also subscribes to workspaces that arrive and owners that depart. At a start,
 * settlePlaybooks deals with builds and updates that were interrupted, and finishLifecycleChanges
 * with workspaces that were on their way out.
 */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Building, BuildingNeeds } from './building/index.ts'
import type { Distilling, DistillNeeds } from './distilling/index.ts'
import { createLifecycleGuards, type LifecycleGuards } from './lifecycle/guards.ts'
import type { LifecycleNeeds, WorkspaceLifecycle } from './lifecycle/workspaceLifecycle.ts'
import { createListManagedPlaybooks, type ListManagedPlaybooks } from './manifest/managedPlaybooks.ts'
import type { PlaybookLibrary } from './manifest/playbookLibrary.ts'
import type { PlaybookRecord } from './manifest/playbookRecords.ts'
import type { summarizePlaybook } from './manifest/summary.ts'
import { createOrganisationLock, type OrganisationLock } from './organisationLock.ts'
import { type AppliedView, createReadApplied, createReadAppliedSync } from './state/applied.ts'
import { createFormerOwners, type FormerOwners } from './state/formerOwners.ts'
import {
  createPlaybookStates,
  type PlaybookStates,
  type PlaybookStatesNeeds,
} from './state/playbookStates.ts'
import { createWorkspaceMarkers, type WorkspaceMarkers } from './state/workspaceMarkers.ts'
import type { PlaybookUpdates, PlaybookUpdatesNeeds } from './updates/index.ts'
import type { ReleaseTransition } from './updates/planFacts.ts'
import type { RefreshSkillCopiesNeeds } from './updates/refreshSkillCopies.ts'
import type { UpdateJournal } from './updates/updateJournal.ts'

export type { FirstTaskDeclaration, PlaybookManifest } from './manifest/manifest.ts'
export type { PlaybookRecord } from './manifest/playbookRecords.ts'
export type { InstantiationState } from './state/instantiationState.ts'

export type PlaybooksNeeds = BuildingNeeds &
  DistillNeeds &
  LifecycleNeeds &
  PlaybookStatesNeeds &
  PlaybookUpdatesNeeds &
  RefreshSkillCopiesNeeds

/**
 * Invalid playbooks, and those shadowed by another, carry neither extra field. For the others,
 * applied holds an error when the state couldn't be read, and transition is then null.
 */
export type DescribedPlaybook = ReturnType<typeof summarizePlaybook> & {
  applied?: AppliedView | { error: string }
  transition?: ReleaseTransition | null
}

/**
 * A whole office from one plan: its workspaces, employees, skills and tools are described once, and stand after one yes.
 * Later releases leave what people have made of it. Here it is settled, too, how a workspace leaves the organisation.
 */
export interface Playbooks
  extends PlaybookLibrary,
    Pick<OrganisationLock, 'enterOrganizationRun'>,
    Pick<LifecycleGuards, 'assertWorkspaceAvailable'>,
    Pick<WorkspaceMarkers, 'readPlaybookMarkerSync'>,
    Pick<FormerOwners, 'settleOrganisation'>,
    Distilling,
    WorkspaceLifecycle {
  listManagedPlaybooks: ListManagedPlaybooks
  /** Of the manifest in a folder; fails when it isn't whole. */
  fingerprintPlaybook(dir: string): Promise<string>
  /** All of them as lists show them; those that count with what of them is applied here. */
  describePlaybooks(): Promise<DescribedPlaybook[]>
  /** What it has made here, by the names that it uses itself. */
  loadPlaybookState: PlaybookStates['loadState']
  /** What is known of its releases; null before one was applied as a whole. */
  readApplicationJournal(record: PlaybookRecord): Promise<UpdateJournal | null>
  /** At once; null when nobody can tell. */
  readPlaybookAppliedSync(playbookId: string): boolean | null
  planPlaybook: Building['plan']
  buildPlaybook: Building['execute']
  planPlaybookUpdate: PlaybookUpdates['plan']
  updatePlaybook: PlaybookUpdates['execute']
  inspectPlaybookApplication: PlaybookUpdates['inspectApplication']
  /** Brings workspaces the new versions of skills that came with their playbook, where nobody has changed them. */
  refreshBundledSkills(): Promise<void>
  /** For a start: what a kill has cut off has failed, and can be gone on with. */
  settlePlaybooks(): Promise<void>
}

export function createPlaybooks(env: Environment, needs: PlaybooksNeeds): Playbooks {
  const guards = createLifecycleGuards(env)
  // The lock asks the very guards that the lifecycle sets, so a run can't be entered for a
  // workspace that these guards block.
  const lock = createOrganisationLock(guards.assertWorkspaceAvailable)
  const states = createPlaybookStates(env, needs)
  const markers = createWorkspaceMarkers(env)

  // The same guards, lock and states go in that the other parts use. With separate instances, a
  // lifecycle change and a run would not see each other.
  const getLifecycle = atFirstUse(async () => {
    const { createWorkspaceLifecycle } = await import('./lifecycle/workspaceLifecycle.ts')
    return createWorkspaceLifecycle(env, needs, { guards, lock, states })
  })
  // Anything that puts a workspace on the list ends up here, so that a folder coming back by
  // another way than a restore is also let in again.
  env.arrivals.workspace.add(async ({ folder }) => {
    // An archived one may have been renamed.
    await guards.renameAfterMove()
    // Most arrivals were never archived. The test for a journal file keeps them from loading the
    // lifecycle code. The path is resolved first because the journal's name is a hash of the exact
    // path string.
    if (existsSync(guards.journalPath(resolve(folder)))) await (await getLifecycle()).welcomeBack(folder)
  })

  const readApplied = createReadApplied(states)

  const getLibrary = atFirstUse(async () =>
    (await import('./manifest/playbookLibrary.ts')).createPlaybookLibrary(env),
  )
  /** They need one another. */
  const getOffice = atFirstUse(async () => {
    // The library is awaited along with both modules, because it is handed over as a finished
    // object and not as a promise.
    const [{ createBuilding }, { createPlaybookUpdates }, library] = await Promise.all([
      import('./building/index.ts'),
      import('./updates/index.ts'),
      getLibrary(),
    ])
    const parts = { library, states, lock, markers }
    // Updates get the building as a function, since the constant is only assigned on the next
    // line. Calling it while createPlaybookUpdates is still running would throw a ReferenceError;
    // it may be called only afterwards.
    const updates: PlaybookUpdates = createPlaybookUpdates(env, needs, { ...parts, building: () => building })
    const building = createBuilding(env, needs, { ...parts, updates })
    return { building, updates }
  })

  const hasPlaybooks = async () => (await states.listAppliedIds()).length > 0
  const { forgetFormerOwner, settleOrganisation } = createFormerOwners(env)
  // Subscribed at creation, so a departing owner is noticed even if no playbook method was ever
  // called.
  env.departures.owner.add(forgetFormerOwner)

  const getDistilling = atFirstUse(async () => {
    const [{ createDistilling }, library] = await Promise.all([import('./distilling/index.ts'), getLibrary()])
    return createDistilling(env, needs, { library, states, markers })
  })

  /** Builds and updates alike: both are noted there. */
  async function listCutOff(): Promise<string[]> {
    const cutOff: string[] = []
    for (const id of await states.listAppliedIds()) {
      // A state that can't be read counts as not interrupted, so that one broken file doesn't hold
      // up the others.
      const state = await states.loadState(id).catch(() => null)
      // Only the last run matters. With runs [failed, running] the id is listed; with [running,
      // succeeded] it is not.
      if (state?.runs.at(-1)?.outcome === 'running') cutOff.push(id)
    }
    return cutOff
  }

  /** An update writes its journal first, before anything else says that it has begun. */
  async function isUpdateCutOff(): Promise<boolean> {
    // With no playbook applied, the journal module isn't even loaded, which keeps an ordinary
    // start short.
    if (!(await hasPlaybooks())) return false
    const { createUpdateJournals } = await import('./updates/updateJournal.ts')
    const journals = await createUpdateJournals(env, needs).list()
    // Needed beside listCutOff: an update killed right after writing its journal has no run marked
    // as running in the state yet.
    return journals.some(({ status }) => status === 'APPLYING')
  }

  async function noteCutOff(id: string): Promise<void> {
    // The same three fields are laid over the interrupted run; whatever else was recorded in it
    // stays.
    const failed = { outcome: 'failed', finishedAt: new Date().toISOString(), error: '服务中断，没有完成' }
    // The present epoch is entered before the state is changed. If either step fails, it is logged
    // and swallowed, so that the remaining ids still get their turn.
    await states
      .enterPresentEpoch(id)
      .then(() =>
        states.changeState(id, ({ runs }) => {
          // Checked again on the state being changed, because settling the updates ran after the
          // list was made and may already have ended this run. Its outcome must not be overwritten
          // with a failure.
          if (runs.at(-1)?.outcome === 'running') Object.assign(runs.at(-1)!, failed)
        }),
      )
      .catch((error) => env.log.warn('[Playbook] What was cut off could not be noted:', id, messageOf(error)))
  }

  return {
    planWorkspaceLifecycle: async (request) => (await getLifecycle()).planWorkspaceLifecycle(request),
    executeWorkspaceLifecycle: async (request) => (await getLifecycle()).executeWorkspaceLifecycle(request),
    changeWorkspace: async (request) => (await getLifecycle()).changeWorkspace(request),
    async finishLifecycleChanges() {
      // The journals are listed through the guards alone, so the lifecycle code is loaded only
      // when there is at least one to look at.
      if ((await guards.listJournals()).length > 0) await (await getLifecycle()).finishLifecycleChanges()
    },
    assertWorkspaceAvailable: guards.assertWorkspaceAvailable,
    enterOrganizationRun: lock.enterOrganizationRun,
    readPlaybookMarkerSync: markers.readPlaybookMarkerSync,
    settleOrganisation,
    listManagedPlaybooks: createListManagedPlaybooks(env),
    listPlaybooks: async () => (await getLibrary()).listPlaybooks(),
    loadPlaybook: async (id) => (await getLibrary()).loadPlaybook(id),
    fingerprintPlaybook: async (dir) =>
      (await import('./manifest/playbookLibrary.ts')).fingerprintPlaybook(dir),
    async describePlaybooks() {
      const [{ summarizePlaybook }, { releaseTransition }, playbooks] = await Promise.all([
        import('./manifest/summary.ts'),
        import('./updates/planFacts.ts'),
        (await getLibrary()).listPlaybooks(),
      ])
      // Playbooks are described side by side, while the result keeps the library's order.
      return Promise.all(
        playbooks.map(async (playbook) => {
          const summary = summarizePlaybook(playbook)
          // A shadowed playbook has the id of another one, so the state found under that id would
          // be shown for the wrong entry.
          if (!playbook.valid || playbook.shadowedBy) return summary
          // One whose state can't be read is no reason to show none.
          const applied = await readApplied(playbook.id).catch((error: unknown) => ({
            error: messageOf(error),
          }))
          // The error object from the catch above stands in for the view, and no transition can be
          // worked out from it.
          const transition = 'error' in applied ? null : releaseTransition(applied, playbook)
          return { ...summary, applied, transition }
        }),
      )
    },
    loadPlaybookState: states.loadState,
    async readApplicationJournal(record) {
      const { createUpdateJournals, identityOf } = await import('./updates/updateJournal.ts')
      // Journals are found by the identity derived from the whole record, not by the bare id.
      return createUpdateJournals(env, needs).read(identityOf(record))
    },
    readPlaybookAppliedSync: createReadAppliedSync(env),
    planPlaybook: async (...args) => (await getOffice()).building.plan(...args),
    buildPlaybook: async (...args) => (await getOffice()).building.execute(...args),
    planPlaybookUpdate: async (...args) => (await getOffice()).updates.plan(...args),
    updatePlaybook: async (...args) => (await getOffice()).updates.execute(...args),
    inspectPlaybookApplication: async (record) => (await getOffice()).updates.inspectApplication(record),

    previewDistillation: async (request) => (await getDistilling()).previewDistillation(request),
    distillPlaybook: async (request) => (await getDistilling()).distillPlaybook(request),

    async refreshBundledSkills() {
      const { createRefreshSkillCopies } = await import('./updates/refreshSkillCopies.ts')
      // Built anew for each call with the shared markers; nothing is kept between two refreshes.
      await createRefreshSkillCopies(env, needs, markers).refreshAllBundledWorkspaceSkills()
    },

    async settlePlaybooks() {
      // The list is taken before anything is settled, and the states are consulted before the
      // journals: one interrupted run is enough to go on, and isUpdateCutOff is then skipped.
      const cutOff = await listCutOff()
      if (cutOff.length === 0 && !(await isUpdateCutOff())) return
      // Updates are settled first, while their runs still say running. Only what is left in that
      // condition is then marked as failed. If settling itself fails, the error reaches the caller
      // and no run is marked.
      await (await getOffice()).updates.settleInterruptedUpdates()
      for (const id of cutOff) await noteCutOff(id)
    },
  }
}
