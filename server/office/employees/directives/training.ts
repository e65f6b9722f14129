/*
 * Plans and carries out changes to the rules of one employee. A preview and the change itself
 * share one planning step, which reads the present text, works out the new one and throws on
 * whatever isn't allowed. Only the change goes on from there: replaceText keeps the old text as a
 * snapshot, writes the new one and raises the version, and an audit entry follows. Planning and
 * writing are handed to folders.inTurn as one piece of work for that employee.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import type { EmployeeRecord } from '../../assistant/index.ts'
import type { EmployeeFolders } from '../employeeFiles.ts'
import {
  audit,
  type By,
  type EmployeeRegistryNeeds,
  inWords,
  requireActiveEmployee,
  requireEmployee,
} from '../employeeRegistry.ts'
import {
  type AppliedChange,
  applyDirectiveChanges,
  assertDirectiveBudget,
  type DirectiveBudget,
  type DirectiveChange,
  type DirectiveDiff,
  defaultOrigin,
  diffDirectiveEntries,
  EMPLOYEE_DIRECTIVE_LIMITS,
} from './directiveChanges.ts'
import {
  type DirectiveEntry,
  parseDirectiveDocument,
  readWordsAbove,
  renderDirectiveDocument,
} from './directiveDocument.ts'
import { listSnapshots, readSnapshot, writeSnapshot } from './directiveSnapshots.ts'

/**
 * What a set of changes comes to, in the same form for a preview and for the change itself.
 */
interface Trained {
  diff: DirectiveDiff
  applied: AppliedChange[]
  budget: DirectiveBudget
}

interface TrainedEmployee {
  id: string
  name: string
  /**
   * The version that a change starts from. It can be higher than the one in the registry when an
   * earlier training broke off.
   */
  version: number
}

/**
 * The rules of one employee, which it takes along into every workspace. Each change makes a new version and keeps
 * the text of the old one; going back makes a new version, too.
 */
export interface Training {
  readDirectiveEntries(employeeId: string): Promise<DirectiveEntry[]>
  /** Fails wherever the change itself would fail, and writes nothing. */
  previewDirectiveChanges(
    employeeId: string,
    changes: readonly DirectiveChange[],
    options?: { origin?: string | undefined },
  ): Promise<Trained & { employee: TrainedEmployee; nextVersion: number }>
  updateDirectives(
    employeeId: string,
    changes: readonly DirectiveChange[],
    options?: By & { origin?: string | undefined },
  ): Promise<Trained & { employeeId: string; version: number }>
  listDirectiveSnapshots(employeeId: string): Promise<number[]>
  previewRollbackDirectives(
    employeeId: string,
    toVersion: number | string,
  ): Promise<{
    employee: TrainedEmployee
    restoreVersion: number
    availableVersions: number[]
    diff: DirectiveDiff
  }>
  rollbackDirectives(
    employeeId: string,
    toVersion: number | string,
    by?: By,
  ): Promise<{ employeeId: string; restoredVersion: number; version: number; diff: DirectiveDiff }>
  directiveSnapshotDir(employeeId: string): string
  defaultOrigin(): string
}

export function createTraining(
  { paths }: Environment,
  needs: EmployeeRegistryNeeds,
  folders: EmployeeFolders,
): Training {
  const directiveSnapshotDir = (employeeId: string) =>
    join(paths.getMivoSnapshotsDir(), 'employee-directives', employeeId)

  /** The employee as it is trained now. */
  async function readState(employeeId: string) {
    const record = await requireActiveEmployee(needs, employeeId)
    // The list is ascending, so its last number comes first after the reversal; an empty folder
    // gives 0. If the record says 1 and v1.md exists already, the version below is the greater of
    // 1 and 2, and the present text will be kept as v2.md.
    const [newest = 0] = (await listSnapshots(directiveSnapshotDir(employeeId))).reverse()
    // A training that broke off has kept its version's text already; the next one must not write over that.
    const version = Math.max(record.version ?? 1, newest + 1)
    const text = await folders.readDirectives(employeeId)
    const employee: TrainedEmployee = { id: record.id, name: record.name, version }
    return { record, employee, text, entries: parseDirectiveDocument(text) }
  }

  async function planTraining(employeeId: string, changes: readonly DirectiveChange[], origin?: string) {
    const state = await readState(employeeId)
    // An empty origin falls back to today's training mark just as a missing one does.
    const { entries, applied } = applyDirectiveChanges(state.entries, changes, {
      defaultOrigin: origin || defaultOrigin(),
    })
    // Parsing drops whatever stands above the first marker. It is read from the old text
    // separately and put back here, or the next training would erase what people have written
    // there.
    const text = renderDirectiveDocument(entries, readWordsAbove(state.text))
    // Measured on the finished text, words above the entries included, and before anything is
    // written.
    const budget = assertDirectiveBudget(entries, EMPLOYEE_DIRECTIVE_LIMITS, text)
    const diff = diffDirectiveEntries(state.entries, entries)
    return { state, text, trained: { diff, applied, budget } }
  }

  async function planRollback(employeeId: string, toVersion: number | string) {
    const state = await readState(employeeId)
    const snapshot = await readSnapshot(directiveSnapshotDir(employeeId), toVersion)
    // The parsed entries serve the comparison alone. A rollback writes the snapshot's text as it
    // stands, so words above the entries come back too, though the diff doesn't show them.
    const diff = diffDirectiveEntries(state.entries, parseDirectiveDocument(snapshot.text))
    return { state, snapshot, diff }
  }

  /** The version last: agents are started anew for it, and must then find the new text. */
  async function replaceText(
    { employee: { id, version }, text }: { employee: TrainedEmployee; text: string },
    newText: string,
  ): Promise<number> {
    // Before the new text, or a stop between the two steps would lose the old one. If it stops
    // after this line, readState finds the snapshot and counts past it.
    await writeSnapshot(directiveSnapshotDir(id), version, text)
    await folders.writeDirectives(id, newText)
    // One object for both places, so that profile and registry carry the same version and the same
    // time.
    const raised = { version: version + 1, updatedAt: new Date().toISOString() }
    const profile = await folders.findEmployeeFile(id)
    // Without a profile file the version is raised in the registry alone.
    if (profile) await folders.writeEmployeeFile(id, { ...profile, ...raised })
    await needs.assistant.mivoStore.update((registry) => {
      // The employee is looked up anew in the registry that is being updated, not taken from the
      // record read earlier. Only these two fields are set, so the others stay as they are there.
      Object.assign<EmployeeRecord, typeof raised>(requireEmployee(registry, id), raised)
    })
    return raised.version
  }

  return {
    directiveSnapshotDir,
    defaultOrigin,
    listDirectiveSnapshots: (employeeId) => listSnapshots(directiveSnapshotDir(employeeId)),
    readDirectiveEntries: async (employeeId) =>
      parseDirectiveDocument(await folders.readDirectives(employeeId)),

    async previewDirectiveChanges(employeeId, changes, { origin } = {}) {
      // Takes no turn, as it writes nothing. If a change is made in the meantime, nextVersion may
      // be out of date by the time it is used.
      const { state, trained } = await planTraining(employeeId, changes, origin)
      return { employee: state.employee, ...trained, nextVersion: state.employee.version + 1 }
    },

    // What the options hold besides origin says who made the change, and goes to the audit alone.
    updateDirectives: (employeeId, changes, { origin, ...by } = {}) =>
      folders.inTurn(employeeId, async () => {
        // Planned within the turn, since a plan made earlier could rest on a text that another
        // change has replaced by now.
        const { state, text, trained } = await planTraining(employeeId, changes, origin)
        const fromVersion = state.employee.version
        const version = await replaceText(state, text)
        const summary = `训练员工 ${inWords(state.record)}行为准则 v${fromVersion} → v${version}`
        const metadata = { employeeId, fromVersion, toVersion: version, ...trained }
        // Comes after the writing, so a training that failed there leaves no entry claiming that
        // it was done.
        await audit(needs, 'train_employee_directives', by, summary, metadata)
        return { employeeId, version, ...trained }
      }),

    async previewRollbackDirectives(employeeId, toVersion) {
      const { state, snapshot, diff } = await planRollback(employeeId, toVersion)
      const { version: restoreVersion, available: availableVersions } = snapshot
      return { employee: state.employee, restoreVersion, availableVersions, diff }
    },

    rollbackDirectives: (employeeId, toVersion, by = {}) =>
      folders.inTurn(employeeId, async () => {
        const { state, snapshot, diff } = await planRollback(employeeId, toVersion)
        const [fromVersion, restoredVersion] = [state.employee.version, snapshot.version]
        // An old text under a new number: from version 3, going back to 1 keeps 3 as a snapshot
        // and gives 4. The rollback can therefore be taken back in the same way.
        const version = await replaceText(state, snapshot.text)
        const way = `行为准则至 v${restoredVersion}（当前 v${fromVersion} → v${version}）`
        const metadata = { employeeId, restoredVersion, fromVersion, toVersion: version, diff }
        await audit(
          needs,
          'rollback_employee_directives',
          by,
          `回滚员工 ${inWords(state.record)}${way}`,
          metadata,
        )
        return { employeeId, restoredVersion, version, diff }
      }),
  }
}
