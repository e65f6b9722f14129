import { AppError } from '../../base/errors.ts'
import { firstCharacters } from '../../base/text/clipText.ts'
import {
  type AcademyStateFile,
  type FirstTask,
  pendingTriage,
  TRIAGE_CHOICES,
  type Triage,
  type TriageChoice,
} from './academyState.ts'
import type { AcademyEvents } from './events.ts'
import { sanitizePreferredName } from './preferredName.ts'

/** How the user wants to begin, and to be called. */
export interface TriageRecords {
  /** From which way the choice came is only told in its event. */
  recordTriage(choice: unknown, options?: { via?: string }): Promise<Triage>
  /**
   * Begins from zero with a task. Choice and task are one change, so that a kill leaves both or neither; with the task
   * there is nothing left for the assistant to open.
   */
  beginWithTask(task: Omit<FirstTask, 'at'>): Promise<Triage>
  /** The user wants to choose once more. Lessons, names and workspaces stay. */
  resetTriage(): Promise<Triage>
  /**
   * For whoever gives the assistant's opening, or makes it unnecessary, and then says how. `isFirst` is true once: of two
   * conversations that begin at the same time, one has it.
   */
  markTriageScriptPlayed(options?: {
    via?: string
    playbookId?: string | null
  }): Promise<{ triage: Triage; isFirst: boolean }>
  setTriageFocus(status: unknown): Promise<Triage>
  /** What has come of it; which task it is, by whom and where never changes. */
  patchFirstTask(facts: Pick<Partial<FirstTask>, 'closedAt' | 'improvement' | 'retryAt'>): Promise<Triage>
  setPreferredName(name: unknown): Promise<void>
}

const LONGEST_VIA = 32
const LONGEST_MATERIAL = 8000
const FOCUS = ['active', 'exited'] as const

export function createTriageRecords({
  changeState,
  recordAcademyEvent,
}: Pick<AcademyStateFile, 'changeState'> & Pick<AcademyEvents, 'recordAcademyEvent'>): TriageRecords {
  const replaceTriage = (next: (previous: Triage) => Triage) =>
    changeState((state) => {
      state.triage = next(state.triage)
      return state.triage
    })

  async function choose(choice: TriageChoice, via: string, more: Partial<Triage> = {}): Promise<Triage> {
    const isFresh = choice === 'fresh'
    const triage = await replaceTriage(() => ({
      ...pendingTriage(),
      status: 'done',
      choice,
      at: new Date().toISOString(),
      focus: isFresh ? 'active' : null,
      ...more,
    }))
    const way = firstCharacters(via.trim(), LONGEST_VIA)
    await recordAcademyEvent({ name: 'triage_choice', choice, ...(way !== '' && { via: way }) })
    await recordAcademyEvent(
      isFresh
        ? { name: 'voyage_act_started', act: 'build' }
        : { name: 'voyage_act_skipped', act: 'build', choice },
    )
    return triage
  }

  return {
    async recordTriage(given, { via = '' } = {}) {
      const text = String(given ?? '').trim()
      const choice = TRIAGE_CHOICES.find((known) => known === text)
      if (choice) return choose(choice, via)
      throw refusal('TRIAGE_CHOICE_INVALID', `未知的分流选项：${text}（合法值：${TRIAGE_CHOICES.join('|')}）`)
    },

    async beginWithTask({ playbookId, taskId, workspaceId, employeeId, ownMaterial = '' }) {
      const ids = { playbookId, taskId, workspaceId, employeeId }
      if (Object.values(ids).some((id) => !id?.trim())) {
        throw refusal('FIRST_TASK_INCOMPLETE', '首航任务记录不完整')
      }
      const material = firstCharacters(ownMaterial.trim(), LONGEST_MATERIAL)
      const at = new Date().toISOString()
      return choose('fresh', 'task', {
        scriptPlayed: true,
        scriptPlaybookId: playbookId,
        firstTask: { ...ids, at, ...(material !== '' && { ownMaterial: material }) },
      })
    },

    async resetTriage() {
      const triage = await replaceTriage(({ choice }) => ({
        ...pendingTriage(),
        resetAt: new Date().toISOString(),
        previousChoice: choice,
      }))
      await recordAcademyEvent({ name: 'voyage_reentered', previousChoice: triage.previousChoice })
      return triage
    },

    async markTriageScriptPlayed({ via = 'inject', playbookId = null } = {}) {
      let isFirst = false
      const triage = await replaceTriage((previous) => {
        isFirst = !previous.scriptPlayed
        return isFirst ? { ...previous, scriptPlayed: true, scriptPlaybookId: playbookId } : previous
      })
      const way = firstCharacters(via.trim(), LONGEST_VIA)
      if (isFirst && way !== '' && way !== 'inject') {
        await recordAcademyEvent({ name: 'triage_script_skipped', via: way, choice: triage.choice })
      }
      return { triage, isFirst }
    },

    async setTriageFocus(given) {
      const text = String(given ?? '').trim()
      const focus = FOCUS.find((known) => known === text)
      if (!focus) {
        throw refusal('VOYAGE_FOCUS_INVALID', `未知的专注模式状态：${text}（合法值：${FOCUS.join('|')}）`)
      }
      const triage = await replaceTriage((previous) => ({ ...previous, focus }))
      if (focus === 'exited') await recordAcademyEvent({ name: 'voyage_focus_exited', choice: triage.choice })
      return triage
    },

    patchFirstTask: (facts) =>
      replaceTriage((previous) => {
        const { firstTask } = previous
        if (!firstTask?.taskId) throw refusal('FIRST_TASK_MISSING', '还没有首航任务')
        return { ...previous, firstTask: { ...firstTask, ...facts } }
      }),

    setPreferredName: (name) =>
      changeState((state) => {
        state.profile.preferredName = sanitizePreferredName(name)
      }),
  }
}

const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 400 })
