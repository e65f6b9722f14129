import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import type { InstantiationState, PlaybookRun } from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { Applying } from './applying/applyChanges.ts'
import type { Capture } from './capture.ts'
import type { CommitApplication } from './commitApplication.ts'
import { isApplied, toApplied, toRecovered } from './journalStates.ts'
import type { UpdateJournal, UpdateJournals, UpdateOperation } from './updateJournal.ts'
import type { Planned } from './updatePlan.ts'

interface Parts {
  journals: UpdateJournals
  states: Pick<PlaybookStates, 'changeState' | 'enterPresentEpoch' | 'loadState'>
  applying: Applying
  capture: Capture
  commit: CommitApplication
}

/**
 * Updates at work. Several stores change one after the other, so that the journal first says how everything was and how
 * it is to become: from there an update that a failure or a kill has cut off is taken back.
 */
export function createOperations(
  { log }: Pick<Environment, 'log'>,
  { journals, states, applying, capture, commit }: Parts,
) {
  /** Those that this process is carrying out, by their identity. */
  const atWork = new Set<string>()

  async function fail(identity: string, error: string): Promise<UpdateJournal> {
    const failed = await journals.change(identity, (journal) => {
      const operation = journal!.operation && { ...journal!.operation, status: 'failed' as const }
      return { ...journal!, status: 'FAILED_PARTIAL', operation }
    })
    const { operation, playbook } = failed
    if (operation) await noteRun(playbook.id, { planId: operation.id, outcome: 'failed', error })
    return failed
  }

  /** Also where the playbook itself says what was done with it. */
  async function noteRun(
    playbookId: string,
    { planId, ...change }: Partial<PlaybookRun> & { planId: string },
  ): Promise<void> {
    const isBeginning = change.outcome === 'running'
    const note = (state: InstantiationState) => {
      const now = new Date().toISOString()
      const known = state.runs.find((run) => run.planId === planId) ?? { planId, startedAt: now }
      const run: PlaybookRun = { ...known, ...change, ...(!isBeginning && { finishedAt: now }) }
      state.runs = [...state.runs.filter((each) => each.planId !== planId), run]
    }
    await states.changeState(playbookId, note, { mayBegin: isBeginning })
  }

  /** The journal as it is: what is at work for nobody has failed. */
  async function readJournal(identity: string): Promise<UpdateJournal | null> {
    if (atWork.has(identity)) return journals.read(identity)
    await journals.enterPresentEpoch(identity)
    const journal = await journals.read(identity)
    if (!journal) return null
    await states.enterPresentEpoch(journal.playbook.id)
    if (journal.status !== 'APPLYING') return journal
    return fail(identity, '更新被中断')
  }

  async function run(
    record: PlaybookRecord,
    journal: UpdateJournal,
    { plan, target, current, reached, known, leadsBack }: Planned,
  ): Promise<UpdateJournal> {
    const { identity } = journal
    // What a failed update meant to write goes on counting until everything is back.
    const operation: UpdateOperation = {
      ...(leadsBack ? journal.operation! : { before: current, intended: reached, changes: plan.changes }),
      id: plan.id,
      status: 'running',
    }
    const application = {
      record,
      changes: leadsBack ? [...plan.changes, ...operation.changes] : plan.changes,
      wanted: reached,
      leadsBack,
      known,
      keptIn: journals.folderOf(identity),
      actor: plan.actor,
    }
    if (!leadsBack) await applying.keepSkills(application)
    await journals.change(identity, () => ({
      ...journal,
      status: 'APPLYING',
      operation,
      pendingPlan: undefined,
    }))
    let done: UpdateJournal
    try {
      const release = { version: record.manifest.meta.version, manifestHash: record.manifestHash }
      await noteRun(record.id, { planId: plan.id, outcome: 'running', ...release })
      await applying.applyChanges(application)
      const after = await capture(target, await states.loadState(record.id), { known })
      const next = leadsBack
        ? toRecovered(journal, after)
        : toApplied(record, journal, { baseline: target, current: after })
      if (isApplied(next)) await commit(next)
      const { appliedVersion: version, appliedHash: manifestHash, overrides } = next
      await noteRun(record.id, {
        planId: plan.id,
        outcome: 'completed',
        summary: { changes: plan.changes.length, overrides: overrides.length },
        ...(version && manifestHash && { version, manifestHash }),
      })
      // Last: until it says so, nothing of this has happened.
      done = await journals.change(identity, () => next)
    } catch (error) {
      // Where that can't be written down either, it is found out as after a kill.
      await fail(identity, messageOf(error)).catch((fault) => {
        log.warn('[Playbook] A failed update was not noted:', messageOf(fault))
      })
      throw error
    }
    await applying.contents.forget(application.keptIn).catch((error) => {
      log.warn('[Playbook] Replaced skills were not cleared away:', messageOf(error))
    })
    return done
  }

  return {
    readJournal,
    isAtWork: (identity: string): boolean => atWork.has(identity),

    /** For whoever holds the locks of the playbook. */
    async carryOut(record: PlaybookRecord, journal: UpdateJournal, planned: Planned): Promise<UpdateJournal> {
      atWork.add(journal.identity)
      try {
        return await run(record, journal, planned)
      } finally {
        atWork.delete(journal.identity)
      }
    },

    async settleInterruptedUpdates(): Promise<void> {
      for (const { identity, status, playbook } of await journals.list()) {
        if (status !== 'APPLYING') continue
        await readJournal(identity).catch((error) => {
          log.warn('[Playbook] An update that was cut off could not be noted:', playbook.id, messageOf(error))
        })
      }
    },
  }
}
