/*
 * Takes workspaces out of the organisation and lets them back in. A plan carries a hash of the
 * facts it was shown with, and a change goes ahead only while that hash can be computed again.
 * Execution writes a journal, blocks the workspace's names, lets the catalogue purge it and then
 * ends assignments, bindings and playbook mappings; the order matters, because until the purge has
 * succeeded everything can be undone. The journal's status tells a later start how far things had
 * got. Coming back is handled by welcomeBack, whoever put the folder on the list.
 */
import { access } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { MivoAuditLogger, MivoStore } from '../../assistant/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { Work } from '../../work/index.ts'
import type { OrganisationLock } from '../organisationLock.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { LifecycleGuards } from './guards.ts'
import {
  createInspectWorkspace,
  type InspectNeeds,
  type Journal,
  type Status,
  type WorkspaceFacts,
} from './inspectWorkspace.ts'

export interface LifecycleNeeds extends InspectNeeds {
  assistant: { mivoStore: Pick<MivoStore, 'load' | 'update'>; mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
  catalogue: Pick<
    Catalogue,
    | 'addProjectManually'
    | 'deleteProject'
    | 'findProjectByWorkspacePath'
    | 'listProjectsMetadata'
    | 'loadProjectConfig'
  >
  connectors: Pick<Connectors, 'listWorkspaceBindings' | 'revokeWorkspaceBindings'>
  employees: Pick<Employees, 'unassignEmployee'> & {
    workspaceBehaviorService: Pick<Employees['workspaceBehaviorService'], 'forgetSnapshots'>
  }
  work: { continuousWorkService: Pick<Work['continuousWorkService'], 'endWorksOf'> }
}

export type LifecycleAction = 'archive' | 'restore' | 'delete'

export interface LifecyclePlan {
  /** Another one as soon as anything about the workspace has changed. */
  id: string
  action: LifecycleAction
  workspaceId: string
  projectName: string
  displayName: string
  workspacePath: string
  assignments: { employeeId: string; workspaceId: string }[]
  bindings: { id: string; instanceId: string }[]
  status: string
  message: string
}

/**
 * Without an action the request means archive, and without a user "default".
 */
interface LifecycleRequest {
  workspaceId: string
  action?: LifecycleAction
  userId?: string
}

/** How a workspace leaves the organisation and comes back. */
export interface WorkspaceLifecycle {
  /** Changes nothing. */
  planWorkspaceLifecycle(request: LifecycleRequest): Promise<LifecyclePlan>
  /**
   * For the catalogue, which takes the workspace off the list or deletes it in `purge`. Nobody gets in any more from the
   * beginning; when the workspace can't go, everything is as it was.
   */
  executeWorkspaceLifecycle(
    request: LifecycleRequest & {
      /**
       * The id from the plan that was shown; execution refuses when the present facts give another
       * one.
       */
      planId: string
      action: 'archive' | 'delete'
      purge: () => Promise<unknown>
    },
  ): Promise<LifecycleResult>
  /** For whoever has shown the plan to a person and got a yes: the same ways that the list of workspaces has. */
  changeWorkspace(request: LifecycleRequest & { planId: string }): Promise<LifecycleResult>
  /** For a start: finishes what a kill has cut off. */
  finishLifecycleChanges(): Promise<void>
}

export interface LoadedLifecycle extends WorkspaceLifecycle {
  /** The folder is on the list again, whoever has put it there. */
  welcomeBack(folder: string): Promise<void>
}

export interface LifecycleResult {
  action: LifecycleAction
  status: Status
  projectName: string
  workspacePath: string
}

const VERBS: Readonly<Record<LifecycleAction, string>> = { archive: '归档', restore: '恢复', delete: '删除' }
const MESSAGES: Readonly<Record<LifecycleAction, string>> = {
  restore: '恢复空间可用性；派驻和空间授权需另行确认，不自动恢复。',
  delete: '先注销组织关系，再删除工作目录与会话。历史审计保留。',
  archive: '保留文件与会话，停止调度，撤销派驻和空间授权。历史审计保留。',
}

export function createWorkspaceLifecycle(
  env: Environment,
  needs: LifecycleNeeds,
  parts: {
    /**
     * The guards outlast the process because they are files; the lock below covers the time during
     * which a change runs.
     */
    guards: LifecycleGuards
    lock: Pick<OrganisationLock, 'lockLifecycleChange'>
    states: Pick<PlaybookStates, 'changeState' | 'listAppliedIds' | 'loadState'>
  },
): LoadedLifecycle {
  const { log, stateFiles } = env
  const { guards, lock, states } = parts
  /** The folders of those that are leaving at this moment. */
  const leaving = new Set<string>()

  const { inspect, readJournal, writeJournal, removeJournal } = createInspectWorkspace(env, needs, guards)

  function toPlan(action: LifecycleAction, facts: WorkspaceFacts): LifecyclePlan {
    const { workspaceId, projectName, displayName, workspacePath, assignments, bindings, journal } = facts
    // A workspace without a journal has never left.
    const status = journal?.status ?? 'active'
    // Another folder may have come to its place, with files that nobody was asked about.
    const seen = { projectName, workspacePath, folderId: facts.folderId, assignments, bindings, status }
    // The id hashes the action with the facts, so a plan to archive can't be used to delete. The
    // displayed name isn't among them: changing it leaves the plan valid, while a new assignment
    // or binding makes it stale.
    return {
      id: `workspace-plan-${contentHash({ action, facts: seen }).slice(0, 24)}`,
      action,
      workspaceId,
      projectName,
      displayName,
      workspacePath,
      assignments,
      bindings,
      status,
      message: MESSAGES[action],
    }
  }

  async function prepare(request: LifecycleRequest): Promise<{ facts: WorkspaceFacts; plan: LifecyclePlan }> {
    const { action = 'archive' } = request
    // Object.hasOwn refuses names such as "toString", which a plain lookup would find on the
    // prototype.
    if (!Object.hasOwn(MESSAGES, action)) throw refusal('无效的工作空间生命周期操作')
    const facts = await inspect(request)
    // A snapshot alone isn't enough: finish() can leave a deleted journal that still has one, so
    // the status is tested too.
    if (action === 'restore') {
      if (!facts.journal?.snapshot || facts.journal.status === 'deleted')
        throw refusal('没有可恢复的归档记录')
      // Rejects when the folder is no longer there, so no plan is offered to restore something
      // that is missing.
      await access(facts.workspacePath)
    }
    return { facts, plan: toPlan(action, facts) }
  }

  // The facts are gathered afresh and the plan is made again; equal ids mean that what the person
  // agreed to still holds. The fresh facts, not those of the preview, are what the caller goes on
  // with.
  async function prepareAsShown(request: LifecycleRequest & { planId: string }) {
    const prepared = await prepare(request)
    if (prepared.plan.id === request.planId) return prepared
    throw new AppError('PLAN_STALE', '工作空间的状态已变化，请重新预览并确认', { statusCode: 409 })
  }

  /** What can't be read, or belongs to an earlier organisation, keeps no workspace from going. */
  async function updatePlaybookMappings(
    facts: Pick<WorkspaceFacts, 'workspacePath' | 'keys'>,
    status: 'active' | 'archived' | 'deleted',
  ) {
    const { workspacePath, keys } = facts
    for (const id of await states.listAppliedIds()) {
      try {
        const isMapped = (workspaces: object) =>
          Object.values(workspaces).filter((mapping) => mapping.workspacePath === workspacePath)
        // Looks before it writes, so that playbooks without this workspace don't have their state
        // touched.
        if (isMapped((await states.loadState(id)).workspaces).length === 0) continue
        await states.changeState(
          id,
          (state) => {
            // The mappings are searched again in the state passed to the change, since the one
            // loaded above may be outdated by now. A handoff to a workspace that leaves is
            // cleared; one that comes back doesn't get it again.
            for (const mapping of isMapped(state.workspaces)) mapping.lifecycle = status
            if (status !== 'active' && state.handoff && keys.includes(state.handoff.workspaceId))
              state.handoff = null
          },
          { isAboutPlaybook: false },
        )
      } catch (error) {
        // Caught inside the loop: one playbook's failure is logged and the next one is still told.
        log.warn(
          '[WorkspaceLifecycle] A playbook does not know what became of its workspace:',
          messageOf(error),
        )
      }
    }
  }

  async function endRelations(
    facts: WorkspaceFacts,
    action: 'archive' | 'delete',
    actor: string,
  ): Promise<void> {
    const { projectName, workspacePath, registeredId } = facts
    // The assignments are loaded again instead of taken from the facts, so one that was made
    // between plan and purge ends as well.
    const { assignments } = await needs.assistant.mivoStore.load()
    for (const { employeeId, workspaceId, status } of assignments) {
      if (status !== 'active' || !facts.keys.includes(workspaceId)) continue
      await needs.employees.unassignEmployee({ employeeId, workspaceId }, { actor })
    }
    await needs.connectors.revokeWorkspaceBindings(workspacePath)
    if (registeredId) {
      // The record is looked up inside the update, and a missing one is left alone.
      await needs.assistant.mivoStore.update(({ workspaces }) => {
        const record = workspaces[registeredId]
        if (!record) return
        // A later workspace in the same place must not begin with what was known of this one.
        if (action === 'delete') delete workspaces[registeredId]
        else record.status = 'archived'
      })
    }
    if (action === 'delete') {
      // Continuous work and behaviour snapshots end only with a deletion; an archived workspace
      // keeps them. Both are found by project name.
      await needs.work.continuousWorkService.endWorksOf(projectName)
      await needs.employees.workspaceBehaviorService.forgetSnapshots(projectName)
    }
    await updatePlaybookMappings(facts, action === 'delete' ? 'deleted' : 'archived')
  }

  async function welcomeBack(folder: string): Promise<void> {
    const workspacePath = resolve(folder)
    // Whoever takes it off the list looks once more when that is done.
    if (leaving.has(workspacePath)) return
    const journal = await readJournal(workspacePath)
    // Acts on archiving, archived and deleted journals. An active one has nothing to undo, and a
    // workspace being deleted stays shut until that is finished.
    if (!journal || (journal.status !== 'deleted' && !isAway(journal))) return
    // A journal and an existing folder don't prove a return; the workspace must really be on the
    // catalogue's list. This makes it harmless to call for one that has just left.
    if (!(await needs.catalogue.findProjectByWorkspacePath(workspacePath))) return
    // Lifts more than the journal's names: the folder may be asked for by its path, project name
    // or folder name, and a guard left on one of them would still shut it out.
    await guards.lift([...journal.keys, workspacePath, journal.projectName, basename(workspacePath)])
    // A new workspace in a deleted one's place only needs open doors; the old journal and
    // relations aren't its own.
    if (journal.status === 'deleted') return
    // The snapshot goes without being applied, since assignments and bindings aren't restored by
    // themselves. The next archiving takes a new one.
    const { snapshot: _, ...others } = journal
    await writeJournal({ ...others, status: 'active', at: new Date().toISOString() })
    await needs.assistant.mivoStore.update(({ workspaces }) => {
      const record = Object.values(workspaces).find(({ path }) => path === workspacePath)
      // Only the archived status is turned back; a record with another one keeps it.
      if (record?.status === 'archived') record.status = 'active'
    })
    await updatePlaybookMappings({ workspacePath, keys: journal.keys }, 'active')
  }

  async function note({ action, projectName, workspacePath }: LifecyclePlan, actor: string): Promise<void> {
    await needs.assistant.mivoAuditLogger.note({
      action: `workspace_${action}`,
      actor,
      scope: 'mivo',
      summary: `${VERBS[action]}工作空间 ${projectName}`,
      metadata: { workspaceId: projectName, workspacePath },
    })
  }

  /** The journal before the first guard: whoever finds one can tell what it is for. */
  async function closeDoors(journal: Journal): Promise<void> {
    // Kept from before the write, so that a failure can put the old journal back.
    const before = await readJournal(journal.workspacePath)
    try {
      await writeJournal(journal)
      await guards.block(journal.keys)
    } catch (error) {
      // Some names may already be blocked when this fails, so the undo covers all of them.
      // Afterwards only a deletion on a full disk or quota goes on to the purge; an archiving, or
      // another error, stops here.
      await openDoors(journal, before)
      // Whoever deletes something makes the room that is missing.
      if (journal.status !== 'deleting' || !['ENOSPC', 'EDQUOT'].includes(codeOf(error) ?? '')) throw error
    }
  }

  async function openDoors({ workspacePath, keys }: Journal, before: Journal | null): Promise<void> {
    // A workspace that was archived before stays blocked: if deleting it fails, it is still
    // archived. For one that was in use, the doors open again.
    if (!isAway(before)) await guards.lift(keys)
    // Failing to write the old journal back is ignored, so that the caller can still report the
    // error that led here.
    if (before) await writeJournal(before).catch(() => {})
    else await removeJournal(workspacePath)
  }

  async function execute(
    request: LifecycleRequest & {
      planId: string
      action: 'archive' | 'delete'
      purge: () => Promise<unknown>
    },
  ): Promise<LifecycleResult> {
    const { action, purge, userId = 'default' } = request
    const { facts, plan } = await prepareAsShown(request)
    const { projectName, workspacePath, keys, assignments, bindings, journal: before } = facts
    // Taken after the facts are known, since it needs the names, and outside the try: if the lock
    // refuses, nothing has been changed that would have to be undone.
    const release = lock.lockLifecycleChange(keys)
    const isArchive = action === 'archive'
    leaving.add(workspacePath)
    try {
      // Deleting or repeating on an archived workspace keeps the earlier snapshot. Its two
      // assignments, say, were ended by the archiving, so the present facts list none, and a new
      // snapshot would lose them.
      const journal: Journal = {
        workspacePath,
        projectName,
        keys,
        status: isArchive ? 'archiving' : 'deleting',
        userId,
        at: new Date().toISOString(),
        snapshot: (isAway(before) && before?.snapshot) || { assignments, bindings },
      }
      await closeDoors(journal)
      try {
        // Comes before the relations are ended. If it fails, people and bindings are untouched,
        // and opening the doors is all the undoing there is.
        await purge()
      } catch (error) {
        // It is still there, and goes on with what it did.
        await openDoors(journal, before)
        throw error
      }
      // From here on there is no way back. If something fails now, the journal still says
      // archiving or deleting, by which finish() at the next start knows what to complete.
      await endRelations(facts, action, userId)
      const { snapshot, ...others } = journal
      const status = isArchive ? 'archived' : 'deleted'
      // An archived workspace keeps its guards and its snapshot, which a restore asks for.
      if (isArchive) await writeJournal({ ...others, status, snapshot: snapshot! })
      else {
        // After a deletion the names are free again, so that a new workspace may use them. The
        // journal is written without the snapshot.
        await guards.lift(keys)
        // What can't be written down any more needn't be known either.
        await writeJournal({ ...others, status }).catch(() => removeJournal(workspacePath))
      }
      await note(plan, userId)
      return { action, status, projectName, workspacePath }
    } finally {
      // Must come before welcomeBack, which returns at once for a folder in this set; an arrival
      // skipped during the change would then never be caught up on.
      leaving.delete(workspacePath)
      release()
      // Somebody may have brought it back before its people were gone.
      await welcomeBack(workspacePath).catch((error) =>
        log.warn('[WorkspaceLifecycle] Whoever is back waits for the next start:', messageOf(error)),
      )
    }
  }

  async function finish(file: string): Promise<void> {
    const journal = (await stateFiles.read(file)) as Partial<Journal> | undefined
    // A file without a path or project name can't be acted on and is passed over.
    if (!isJsonObject(journal) || !journal.workspacePath || !journal.projectName) return
    const { status, projectName, workspacePath, userId = 'default' } = journal as Journal
    // Brought back while the guards could not be lifted.
    if (status === 'archived') return welcomeBack(workspacePath)
    // Active and deleted journals are settled, and nothing is left to do for them.
    if (status !== 'archiving' && status !== 'deleting') return
    const deleteWorkspace = status === 'deleting'
    try {
      // Taken up through the catalogue again, under the user and with the kind of removal that the
      // journal records.
      await needs.catalogue.deleteProject(projectName, { force: true, deleteWorkspace, userId })
    } catch (error) {
      // Nothing is left of it that could be deleted, or it can't go.
      if (!['PROJECT_NOT_FOUND'].includes(codeOf(error) ?? '')) throw error
      // Other errors leave the journal as it is, to be tried at the next start. When the project
      // isn't found, the names are freed and the journal is closed, so the attempt isn't repeated.
      await guards.lift((journal as Journal).keys)
      await writeJournal({ ...(journal as Journal), status: 'deleted' })
    }
  }

  return {
    planWorkspaceLifecycle: async (request) => (await prepare(request)).plan,
    executeWorkspaceLifecycle: execute,

    async changeWorkspace(request) {
      const { plan } = await prepareAsShown(request)
      const { action, projectName, workspacePath } = plan
      const userId = request.userId ?? 'default'
      if (action === 'restore') {
        // Only puts the folder on the list. Guards, journal and registry are set right by
        // welcomeBack, which index.ts calls when a workspace arrives.
        await needs.catalogue.addProjectManually(workspacePath)
        await note(plan, userId)
        return { action, status: 'active', projectName, workspacePath }
      }
      const deleteWorkspace = action === 'delete'
      // Unlike the restore above, this writes no audit note of its own; execute() does that once
      // the relations have ended.
      await needs.catalogue.deleteProject(projectName, { force: true, deleteWorkspace, userId })
      return { action, status: deleteWorkspace ? 'deleted' : 'archived', projectName, workspacePath }
    },

    welcomeBack,

    async finishLifecycleChanges() {
      // Journal and guard names are hashes of paths and keys, so they are brought up to date
      // before the files are listed; otherwise later lookups by path would miss them.
      await guards.renameAfterMove()
      for (const file of await guards.listJournals()) {
        // Caught for each file, so that one workspace that can't be finished doesn't keep the
        // others waiting.
        await finish(file).catch((error) =>
          log.error('[WorkspaceLifecycle] What was cut off could not be finished:', file, messageOf(error)),
        )
      }
    },
  }
}

/**
 * False for null and for deleting. On this depend which snapshot is kept, whether an undo leaves
 * the guards in place and whether welcomeBack acts.
 */
const isAway = (journal: Journal | null) => journal?.status === 'archived' || journal?.status === 'archiving'

const refusal = (message: string) => new AppError('LIFECYCLE_REFUSED', message, { statusCode: 400 })
