/*
 * Switches routines off and on so that those enabled in a workspace match the organisation that is
 * present. For one workspace, `settleIn` rests the routines of others, wakes those of the present
 * organisation, then cancels queued runs of whatever still rests. The steps share the table
 * `kavro_resting_routines`, with one row per organisation, workspace path and routine. The order
 * matters: the cancelling step finds its routines through the notes that the resting step has just
 * written.
 */
import { findTaskById, isEnabled } from '../../../../contracts/routines/routine.ts'
import type { Database } from '../../../base/data/databases.ts'
import { textOf } from '../../../base/data/jsonValues.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Routines } from '../../../office/routines/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'

export interface RestingRoutinesNeeds {
  accounts: { readonly db: Database }
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  routines: Pick<
    Routines,
    | 'cancelTaskRun'
    | 'getRunStore'
    | 'hasRunStore'
    | 'listRoutines'
    | 'reloadWorkspaceTasks'
    | 'toggleRoutine'
  >
}

interface Workspace {
  name: string
  fullPath: string
}

/**
 * Routines belong to the organisation for which somebody made them: with another one they are switched off, and on again
 * when it is back. Which of them is written down first.
 */
export function createRestingRoutines({ log }: Pick<Environment, 'log'>, needs: RestingRoutinesNeeds) {
  const { routines } = needs
  const prepare = prepareOnce(() => needs.accounts.db)

  // Goes through the ids one after another, so a toggle that fails ends the loop, skips the reload
  // and reaches the caller. A failing reload is only logged: the switches themselves are already
  // stored by then.
  async function toggle({ name, fullPath }: Workspace, ids: string[], isOn: boolean): Promise<void> {
    for (const id of ids) await routines.toggleRoutine(fullPath, id, isOn)
    if (ids.length === 0) return
    // Where nothing runs by itself, nothing is registered.
    await routines.reloadWorkspaceTasks(name).catch((error) => {
      if (codeOf(error) === 'ROUTINE_HOSTING_UNAVAILABLE') return
      log.warn('[KavroCloud] The schedules of a workspace are still the old ones:', messageOf(error))
    })
  }

  async function restOthers(workspace: Workspace, presentOrgId: string): Promise<void> {
    const { tasks } = await routines.listRoutines(workspace.fullPath)
    // Only enabled routines with a known other organisation are taken. One that somebody had
    // switched off gets no note, so it isn't switched on later by mistake; one without an
    // organisation stays as it is.
    const others = tasks.flatMap((task) => {
      const orgId = textOf(task.provenance?.orgId)
      return isEnabled(task) && orgId && orgId !== presentOrgId ? [{ id: task.id, orgId }] : []
    })
    // Noted before they are switched off: if the toggling fails halfway, the notes already name
    // every routine that may be off. The next attempt meets the same rows again, which `OR IGNORE`
    // allows for.
    const note = prepare('INSERT OR IGNORE INTO kavro_resting_routines VALUES (?, ?, ?)')
    for (const { id, orgId } of others) note.run(orgId, workspace.fullPath, id)
    const ids = others.map(({ id }) => id)
    await toggle(workspace, ids, false)
  }

  async function wakeOwn(workspace: Workspace, presentOrgId: string): Promise<void> {
    const place = [presentOrgId, workspace.fullPath]
    const resting = prepare<{ routine_id: string }>(
      'SELECT routine_id FROM kavro_resting_routines WHERE org_id = ? AND workspace_path = ?',
    ).all(place)
    if (resting.length === 0) return
    const config = await routines.listRoutines(workspace.fullPath)
    // A routine may have been deleted while it rested. Its id is dropped here, and its note goes
    // with the others below.
    const ids = resting.map(({ routine_id }) => routine_id).filter((id) => findTaskById(config, id))
    await toggle(workspace, ids, true)
    // Deleted only after the toggling has succeeded; otherwise the notes stay and the next
    // settling tries again.
    prepare('DELETE FROM kavro_resting_routines WHERE org_id = ? AND workspace_path = ?').run(place)
  }

  /** Runs that still wait for their turn would begin on behalf of the organisation that is here now. */
  async function cancelWaiting({ name, fullPath }: Workspace, presentOrgId: string): Promise<void> {
    // With B present and routine r1 noted for A, this finds r1, and its queued runs are cancelled.
    // Notes of B itself are left out by `<>`.
    const resting = prepare<{ routine_id: string }>(
      'SELECT routine_id FROM kavro_resting_routines WHERE org_id <> ? AND workspace_path = ?',
    ).all(presentOrgId, fullPath)
    if (resting.length === 0 || !routines.hasRunStore(fullPath)) return
    // Null is allowed in the type because a run may have no task. The set holds only noted ids, so
    // such a run never matches.
    const ids = new Set<string | null>(resting.map(({ routine_id }) => routine_id))
    const waiting = routines.getRunStore(fullPath).listRunsByStatus('queued')
    for (const { id: runId } of waiting.filter((run) => ids.has(run.task_id))) {
      await routines.cancelTaskRun({ projectName: name, runId, reason: 'organisation-changed' })
    }
  }

  async function settleIn(workspace: Workspace, presentOrgId: string): Promise<void> {
    await restOthers(workspace, presentOrgId)
    await wakeOwn(workspace, presentOrgId)
    await cancelWaiting(workspace, presentOrgId)
  }

  return {
    settleIn,

    /** One workspace that can't be read keeps no other from it. */
    async settleRoutines(presentOrgId: string): Promise<void> {
      // Workspaces are settled one by one, and a failure is kept until all have had their turn.
      // Then the first is thrown, so the caller still learns that something is left to do.
      const failures: unknown[] = []
      for (const workspace of await needs.catalogue.listProjectsMetadata()) {
        await settleIn(workspace, presentOrgId).catch((error) => failures.push(error))
      }
      if (failures.length > 0) throw failures[0]
    },
  }
}
