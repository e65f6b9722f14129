import { basename, join } from 'node:path'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Assistant } from '../../assistant/index.ts'
import type { InstantiationState, PlaybookRun } from './instantiationState.ts'

export interface PlaybookStatesNeeds {
  assistant: Pick<Assistant, 'applicationFact' | 'flushFactJournal'>
  identity: Pick<Identity, 'assertCurrentEpoch' | 'currentEpoch'>
}

/** The files that say what each playbook has made here. */
export interface PlaybookStates {
  statePath(playbookId: string): string
  /** With nothing in it for a playbook that was never applied. Fails when the file can't be read. */
  loadState(playbookId: string): Promise<InstantiationState>
  /**
   * Each change is made to what the one before has written, and the answer is what stands there now. With the state goes
   * what the assistant has to know of it, except when the playbook itself isn't concerned. Only who begins to build may
   * find nothing: from everybody else the installation has been taken meanwhile, and they go no further.
   */
  changeState(
    playbookId: string,
    change: (state: InstantiationState) => unknown,
    options?: { isAboutPlaybook?: boolean; mayBegin?: boolean },
  ): Promise<InstantiationState>
  /** The ids of the playbooks that were applied here, or tried to be. */
  listAppliedIds(): Promise<string[]>
  /**
   * For whoever begins something with a playbook: its organisation may have bound the installation anew since the last
   * time, and then what waits to be told is never told.
   */
  enterPresentEpoch(playbookId: string): Promise<void>
}

const STATUS_OF_RUN: Partial<Record<NonNullable<PlaybookRun['outcome']>, string>> = {
  running: 'APPLYING',
  failed: 'FAILED_PARTIAL',
  deferred: 'AWAITING_CONFIRMATION',
}

export const isPlaybookKey = (id: unknown): id is string =>
  typeof id === 'string' && /^[a-z0-9][a-z0-9._-]{0,127}$/i.test(id)

export function createPlaybookStates(
  { log, paths, stateFiles }: Environment,
  needs: PlaybookStatesNeeds,
): PlaybookStates {
  function statePath(playbookId: string): string {
    if (isPlaybookKey(playbookId)) return join(paths.getLocalPlaybooksStateDir(), `${playbookId}.json`)
    throw new AppError('INVALID_PLAYBOOK_ID', `无效的蓝图 id：${playbookId}`, { statusCode: 400 })
  }

  const unreadable = (playbookId: string, cause: unknown) =>
    new AppError(
      'PLAYBOOK_STATE_UNREADABLE',
      `PLAYBOOK_STATE_UNREADABLE: ${playbookId}: ${messageOf(cause)}`,
      {
        cause,
      },
    )

  async function listAppliedIds(): Promise<string[]> {
    const names = await readFolder(paths.getLocalPlaybooksStateDir())
    const ids = names.flatMap((name) => (name.endsWith('.json') ? [name.slice(0, -'.json'.length)] : []))
    return ids.filter(isPlaybookKey)
  }

  function noteFact(state: InstantiationState): void {
    const record = state.proactiveRecord
    if (!record) return
    needs.identity.assertCurrentEpoch(state.localEpoch)
    // From then on the journal of its updates speaks.
    if (state.iterationBaseline) return
    const run = state.runs.at(-1)
    const status = run?.outcome && STATUS_OF_RUN[run.outcome]
    if (!status) return
    const fact = needs.assistant.applicationFact(record, { status, operation: { id: run.planId } })
    if (!fact) return
    const others = (state.pendingFacts ?? []).filter(({ key }) => key !== fact.key)
    state.pendingFacts = [...others, fact]
  }

  const loadState: PlaybookStates['loadState'] = async (playbookId) => {
    try {
      return toState(await stateFiles.read(statePath(playbookId)))
    } catch (error) {
      throw unreadable(playbookId, error)
    }
  }

  const changeState: PlaybookStates['changeState'] = async (
    playbookId,
    change,
    { isAboutPlaybook = true, mayBegin = false } = {},
  ) => {
    const path = statePath(playbookId)
    let state = toState(undefined)
    const replace = async (stored: unknown) => {
      if (stored === undefined && !mayBegin) throw stateGone(playbookId)
      state = toState(stored)
      await change(state)
      if (isAboutPlaybook) noteFact(state)
      return state
    }
    await stateFiles.update(path, replace, { mode: 0o600 }).catch((error: unknown) => {
      throw codeOf(error) === 'STATE_FILE_DAMAGED' ? unreadable(playbookId, error) : error
    })
    if (!state.pendingFacts?.length) return state
    try {
      return toState(await needs.assistant.flushFactJournal(path))
    } catch (error) {
      // They stay in the file, and the next change or start goes on with them.
      log.warn('[MivoEvents] Pending instantiation fact:', messageOf(error))
      return state
    }
  }

  return {
    statePath,
    loadState,
    changeState,
    listAppliedIds,

    async enterPresentEpoch(playbookId) {
      const present = needs.identity.currentEpoch()?.localEpoch
      const { proactiveRecord, localEpoch } = await loadState(playbookId)
      if (!present || !proactiveRecord || localEpoch === present) return
      const enter = (state: InstantiationState) =>
        Object.assign(state, { localEpoch: present, pendingFacts: [] })
      await changeState(playbookId, enter, { isAboutPlaybook: false })
    },
  }
}

const stateGone = (playbookId: string) =>
  new AppError('PLAYBOOK_STATE_GONE', `本机已换组织或成员，蓝图「${playbookId}」不再继续`, {
    statusCode: 409,
  })

function toState(stored: unknown): InstantiationState {
  const { workspaces, employees, steps, runs, handoff = null, ...others } = recordOf(stored)
  const mappings = Object.entries(recordOf(workspaces)).map(([slug, mapping]) => {
    const folder = stringOf(recordOf(mapping).workspacePath)
    // The path follows a folder that is renamed, its mere name doesn't.
    return [slug, { ...recordOf(mapping), ...(folder && { projectId: basename(folder) }) }]
  })
  return {
    workspaces: Object.fromEntries(mappings),
    employees: recordOf(employees),
    steps: recordOf(steps),
    runs: listOf(runs),
    handoff,
    ...others,
  } as InstantiationState
}
