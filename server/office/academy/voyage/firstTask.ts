/*
 * Carries a user through a first task: the tasks of the suggested playbook are offered, the chosen
 * one is confirmed and built where needed, then the colleague is taught one directive and the task
 * is sent again. The offer hands out a plan id and a manifest hash, and confirming works only
 * while both still hold. Confirming begins the first task's record in the triage state; teaching,
 * retrying and closing patch that record, and retrying needs an improvement in it. Nothing but the
 * queue for writing directives is kept in memory between calls.
 */
import type { Runs } from '../../../agent/runs/index.ts'
import { createTurns } from '../../../base/async/createTurns.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { MivoAuditLogger } from '../../assistant/index.ts'
import type { Employees } from '../../employees/index.ts'
import type {
  FirstTaskDeclaration,
  InstantiationState,
  PlaybookManifest,
  PlaybookRecord,
} from '../../playbooks/index.ts'
import type { AcademyStateFile, FirstTask } from '../academyState.ts'
import type { AcademyEvents } from '../events.ts'
import type { Teachers } from '../lessons/teachers.ts'
import type { TriageRecords } from '../triage.ts'
import { buildFirstTaskOpener, deriveRetryInstruction, readSampleMaterial } from './firstTaskTexts.ts'
import type { Landings } from './landing.ts'
import { resolveSuggestedPlaybook, type VoyagePlaybooksNeeds } from './playbooks.ts'

export interface FirstTaskNeeds extends Pick<VoyagePlaybooksNeeds, 'playbooks'> {
  employees: Pick<Employees, 'getEmployee' | 'readDirectiveEntries' | 'updateDirectives'>
  assistant: { mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
  runs: Pick<Runs, 'clearAllTriageScriptDecisions'>
}

/**
 * Counted by `length` after trimming: 200 pass, 201 are refused. Only the user's own words are
 * measured, not the directives a playbook offers.
 */
const CUSTOM_IMPROVEMENT_MAX_CHARS = 200
/** As directives are called. */
const LONGEST_DIRECTIVE_ID = 64

interface Confirmation {
  taskId: string
  /** Of the offer that the user has seen. */
  planId: string
  manifestHash: string
  ownMaterial?: string | undefined
}

export type FirstTasks = ReturnType<typeof createFirstTasks>

/**
 * A small task to begin with: the user picks it, a colleague does it, the user teaches them one thing, and sees in a new
 * conversation that they remember.
 */
export function createFirstTasks(
  env: Pick<Environment, 'paths'>,
  needs: FirstTaskNeeds,
  parts: Pick<AcademyStateFile, 'loadState'> &
    Pick<AcademyEvents, 'recordAcademyEvent'> &
    Pick<Teachers, 'isAtWork'> &
    Pick<TriageRecords, 'beginWithTask' | 'patchFirstTask'> &
    Pick<Landings, 'settleTriageLanding'>,
) {
  const { playbooks } = needs
  /** Of two clicks the second replaces what the first has taught. */
  const teachInTurn = createTurns()

  // Answers null rather than an empty list, so whoever holds a suggestion may take `tasks[0]` for
  // granted.
  async function loadSuggestion() {
    const suggested = await resolveSuggestedPlaybook(needs)
    if (!suggested?.hasFirstTasks) return null
    const playbook = await playbooks.loadPlaybook(suggested.id)
    const { manifest } = playbook
    const tasks = manifest.teaching?.firstTasks ?? []
    return tasks.length > 0 ? { playbook, manifest, tasks } : null
  }

  /** Who does a task, and where; null unless they are there. */
  async function findPlace(manifest: PlaybookManifest, state: InstantiationState, owner: string | null) {
    const place = resolveOwnerPlacement(manifest, state, owner)
    return place && (await parts.isAtWork(place)) ? place : null
  }

  /** What can be done with the playbook as it stands now. */
  async function planFor({ playbook, manifest, tasks }: Suggestion, userId: string) {
    // A plan that is ready over a state not yet applied means building, with no look at who is
    // there. A ready plan over an applied state also means building, but only if the owner of each
    // task is in place. Under the same condition a playbook whose plan is not ready is used as it
    // stands; otherwise the answer is null.
    const plan = await playbooks.planPlaybook(playbook, { userId })
    const { id: planId, ready, needsBuild, runtimeState } = plan
    const confirmation = { planId, manifestHash: playbook.manifestHash }
    const build = { mode: 'build' as const, ...confirmation, needsBuild }
    // Of what stands as a whole nothing is made again: who has left since, or whose workspace has gone, stays away.
    if (ready && runtimeState !== 'applied') return build
    const state = await playbooks.loadPlaybookState(playbook.id)
    const owners = [...new Set(tasks.map((task) => taskOwner(manifest, task)))]
    const places = await Promise.all(owners.map((owner) => findPlace(manifest, state, owner)))
    // One missing owner withdraws the whole offer, not just the tasks of that owner.
    if (places.includes(null)) return null
    return ready ? build : { mode: 'reuse' as const, ...confirmation, needsBuild: false }
  }

  /** The recorded task with all that its playbook says of it. */
  async function loadFirstTaskContext(firstTask: FirstTask | undefined) {
    if (!firstTask?.taskId) throw refusal('FIRST_TASK_MISSING', '还没有选首航任务')
    const playbook = await playbooks.loadPlaybook(firstTask.playbookId)
    // Looked up in the playbook as it is now, so a task dropped from it since the choice is
    // refused.
    const task = playbook.manifest.teaching?.firstTasks?.find(({ id }) => id === firstTask.taskId)
    if (!task) throw refusal('FIRST_TASK_NOT_FOUND', `首航任务不存在：${firstTask.taskId}`)
    return { firstTask, playbook, task }
  }

  async function requireFirstTask() {
    const context = await loadFirstTaskContext((await parts.loadState()).triage.firstTask)
    if (await parts.isAtWork(context.firstTask)) return context
    throw refusal('FIRST_TASK_EMPLOYEE_GONE', '做这件事的同事已经不在那个工作空间了')
  }

  async function openerOf(playbook: PlaybookRecord, task: FirstTaskDeclaration, own = ''): Promise<string> {
    const ownMaterial = own.trim()
    // The sample is read only when nothing of the user's own is left after trimming. If it is
    // empty too, the opener is the bare instruction.
    const material = ownMaterial || (await readSampleMaterial(env, playbook, task.material))
    return buildFirstTaskOpener({
      instruction: task.instruction,
      material,
      ownMaterial: ownMaterial !== '',
    })
  }

  return {
    /** The tasks from which the user can choose; null when there are none, or nobody could do them. */
    async describeFirstTaskOffer(userId: string) {
      const suggestion = await loadSuggestion()
      const confirmation = suggestion && (await planFor(suggestion, userId))
      if (!confirmation) return null
      const { manifest, tasks } = suggestion
      const { meta, employees, workspaces, assignments, teaching } = manifest
      const nameOf = (id: string | null) => employees.find((employee) => employee.id === id)?.name ?? ''
      const spotlight = teaching?.spotlight ?? taskOwner(manifest, tasks[0]!)
      const place = assignments.find(({ employee }) => employee === spotlight)?.workspace
      const workspace = workspaces.find(({ id }) => id === place)
      return {
        playbookId: meta.id,
        playbookName: meta.name,
        tagline: meta.tagline ?? null,
        spotlightName: nameOf(spotlight),
        workspaceName: workspace?.displayName || workspace?.name || '',
        team: employees.map(({ name }) => ({ name })),
        tasks: tasks.map((task) => ({
          id: task.id,
          label: task.label,
          pitch: task.pitch ?? null,
          employeeName: nameOf(taskOwner(manifest, task)),
        })),
        confirmation,
      }
    },

    /** Builds what it takes, and answers where the task is done. Whatever stands already is taken up. */
    async confirmFirstTask({ taskId, planId, manifestHash, ownMaterial }: Confirmation, userId: string) {
      const suggestion = await loadSuggestion()
      if (!suggestion || suggestion.playbook.manifestHash !== manifestHash) throw stale()
      const { playbook, manifest, tasks } = suggestion
      const task = tasks.find(({ id }) => id === taskId)
      if (!task) throw refusal('FIRST_TASK_NOT_FOUND', `首航任务不存在：${taskId}`)
      const plan = await planFor(suggestion, userId)
      // No plan at all, because a colleague has left meanwhile, is answered like a changed one:
      // the user has to look again.
      if (!plan || plan.planId !== planId) throw stale()

      const startedAt = performance.now()
      if (plan.mode === 'build') {
        const order = { planId, expectedPlanId: planId, actor: userId, userId }
        try {
          await playbooks.buildPlaybook(playbook, { ...order, confirmation: 'user_click' })
        } catch (error) {
          // The plan can still go out of date between the check above and the build. Only that
          // case becomes the 409 refusal; other errors pass through as they are.
          throw codeOf(error) === 'PLAYBOOK_PLAN_STALE' ? stale() : error
        }
      }
      const buildMs = Math.round(performance.now() - startedAt)
      // Read only after the build, which may have added the ids looked up next.
      const state = await playbooks.loadPlaybookState(playbook.id)
      const place = await findPlace(manifest, state, taskOwner(manifest, task))
      if (!place) throw refusal('FIRST_TASK_EMPLOYEE_GONE', '做这件事的同事没有就位，请重新选一件事')

      const { employeeId, workspaceId } = place
      const chosen = { playbookId: playbook.id, taskId, workspaceId, employeeId }
      const begun = await parts.beginWithTask({ ...chosen, ...(ownMaterial && { ownMaterial }) })
      needs.runs.clearAllTriageScriptDecisions()
      // The landing is decided from the record just begun, so it has to come second. The triage
      // that comes back may be newer than `begun`, since landing can mark the script as played,
      // and is the one to return.
      const { triage, landing } = await parts.settleTriageLanding(begun, userId)
      await parts.recordAcademyEvent({
        name: 'voyage_task_chosen',
        taskId,
        mode: plan.mode,
        buildMs,
        ownMaterial: Boolean(ownMaterial?.trim()),
      })
      return { workspaceId, employeeId, opener: await openerOf(playbook, task, ownMaterial), triage, landing }
    },

    /** The first of the tasks, ready to be sent; null when there is none. */
    async describeStarterTask() {
      // No plan is made and nobody's presence is checked, so an answer here does not mean that
      // somebody is there to do the task.
      const suggestion = await loadSuggestion()
      const task = suggestion?.tasks[0]
      if (!task?.id || !task.label.trim()) return null
      const opener = await openerOf(suggestion!.playbook, task)
      return { taskId: task.id, label: task.label.trim(), opener }
    },

    /** What the page shows below the result; null when there is nothing to show. */
    async describeFirstTaskCoach(firstTask: FirstTask | undefined) {
      // Whatever fails in here, from a missing choice to a playbook that does not load, ends as
      // null, so callers need no handling of their own.
      try {
        const { task, ...context } = await loadFirstTaskContext(firstTask)
        // Nobody is there who could be taught.
        if (!(await parts.isAtWork(context.firstTask))) return null
        const { employeeId, improvement, retryAt = null, closedAt = null } = context.firstTask
        // A failed lookup costs only the name, not the whole coach.
        const employee = await needs.employees.getEmployee(employeeId).catch(() => null)
        return {
          taskId: task.id,
          label: task.label,
          employeeName: employee?.name ?? '',
          improvements: task.improvements.map(({ label, directive }) => ({ label, directive })),
          files: deriveRetryInstruction(task.instruction).files,
          improvement: improvement ? { label: improvement.label, content: improvement.content } : null,
          retryAt,
          closedAt,
        }
      } catch {
        return null
      }
    },

    /** Teaches whoever has done the task one thing. Teaching again replaces it. */
    async improveFirstTask(
      given: { kind: string; index?: number | undefined; content: string },
      actor: string,
    ) {
      const { firstTask, task } = await requireFirstTask()
      const { label, content } = chooseImprovement(task, { ...given, content: given.content.trim() })
      const { employeeId } = firstTask
      // Derived from the task alone, so teaching the same task again hits the same entry. A task
      // `weekly` gives `first-task-weekly`; the prefix takes 11 of the 64 characters.
      const directiveId = firstCharacters(`first-task-${task.id}`, LONGEST_DIRECTIVE_ID)
      const version = await teachInTurn(() => writeDirective(employeeId, directiveId, content, actor))
      const metadata = { taskId: task.id, employeeId, directiveId, version }
      await needs.assistant.mivoAuditLogger.note({
        action: 'voyage_first_task_improve',
        actor,
        scope: 'mivo',
        summary: `首航「教它一次」：用户确认给员工写入准则（${label}）`,
        metadata: { ...metadata, confirmation: 'user_click', operationImpact: 'read_write' },
      })
      // Recorded only once the directive is written, because a retry takes this entry as proof
      // that there is something to show.
      const at = new Date().toISOString()
      await parts.patchFirstTask({ improvement: { label, content, directiveId, version, at } })
      await parts.recordAcademyEvent({ name: 'voyage_task_improved', taskId: task.id, kind: given.kind })
      return { version, label, content }
    },

    /** The same task for a new conversation, which shows what was learnt. */
    async retryFirstTask() {
      const { firstTask, playbook, task } = await requireFirstTask()
      if (!firstTask.improvement) {
        throw refusal('FIRST_TASK_NOT_IMPROVED', '先教它一次，再试才看得出变化')
      }
      // For `写成report.md` the new instruction asks for `report-再试.md`, and `files` holds both
      // names; it is null when no file name is found.
      const { instruction, files } = deriveRetryInstruction(task.instruction)
      // Built before the retry is recorded, so a failure here leaves no trace of one. The material
      // is chosen as it was the first time, which keeps the two results comparable.
      const opener = await openerOf(playbook, { ...task, instruction }, firstTask.ownMaterial)
      await parts.patchFirstTask({ retryAt: new Date().toISOString() })
      await parts.recordAcademyEvent({ name: 'voyage_task_retried', taskId: task.id })
      const { workspaceId, employeeId } = firstTask
      return { workspaceId, employeeId, opener, files }
    },

    async closeFirstTaskCoach() {
      const triage = await parts.patchFirstTask({ closedAt: new Date().toISOString() })
      await parts.recordAcademyEvent({ name: 'voyage_task_closed' })
      return triage
    },
  }

  // Reads first and writes after, which is why calls go through `teachInTurn`: two at once could
  // both find no entry and both add one. It can stand below the return because function
  // declarations are hoisted.
  async function writeDirective(employeeId: string, id: string, content: string, actor: string) {
    try {
      const entries = await needs.employees.readDirectiveEntries(employeeId)
      const op = entries.some((entry) => entry.id === id) ? 'update' : 'add'
      const by = { actor, origin: 'first-voyage' }
      return (await needs.employees.updateDirectives(employeeId, [{ op, id, content }], by)).version
    } catch (error) {
      // A failure of either the reading or the writing becomes a 400 with the original message, or
      // with this sentence when that is empty.
      throw refusal('FIRST_TASK_IMPROVEMENT_FAILED', messageOf(error) || '这条要求没能记下来')
    }
  }
}

interface Suggestion {
  playbook: PlaybookRecord
  manifest: PlaybookManifest
  tasks: FirstTaskDeclaration[]
}

/**
 * The task's own employee goes before the spotlight; null when neither is named, which leaves the
 * task without a place.
 */
const taskOwner = ({ teaching }: PlaybookManifest, { employee }: FirstTaskDeclaration) =>
  employee ?? teaching?.spotlight ?? null

/**
 * Turns the names used in the manifest into the ids of what was built. With owner `ada` assigned
 * to `desk`, `employees.ada` being `e1` and `workspaces.desk.projectName` being `p1`, the place is
 * `e1` in `p1`. Of several assignments the first counts. A null owner or a gap on the way gives
 * null.
 */
function resolveOwnerPlacement(
  { assignments }: PlaybookManifest,
  { employees, workspaces }: InstantiationState,
  owner: string | null,
): { employeeId: string; workspaceId: string } | null {
  const slug = assignments.find(({ employee }) => employee === owner)?.workspace
  const employeeId = owner && employees[owner]
  const workspaceId = slug && workspaces[slug]?.projectName
  return employeeId && workspaceId ? { employeeId, workspaceId } : null
}

function chooseImprovement(
  { improvements }: FirstTaskDeclaration,
  { kind, index, content }: { kind: string; index?: number | undefined; content: string },
): { label: string; content: string } {
  if (kind === 'option') {
    // A missing index becomes NaN, which finds nothing and is refused like one out of range.
    const option = improvements[Number(index)]
    if (!option) throw refusal('FIRST_TASK_IMPROVEMENT_NOT_FOUND', '这个改进选项不存在')
    // The index alone would not do: the playbook may have changed since the page was drawn, and
    // the text written must be the very one that was confirmed.
    if (option.directive === content) return { label: option.label, content }
    throw refusal('FIRST_TASK_IMPROVEMENT_STALE', '改进内容有了变化，请重新确认')
  }
  if (kind !== 'custom') throw refusal('FIRST_TASK_IMPROVEMENT_INVALID', '未知的改进方式')
  if (content === '') throw refusal('FIRST_TASK_IMPROVEMENT_EMPTY', '请先写下你希望它怎么做')
  if (content.length > CUSTOM_IMPROVEMENT_MAX_CHARS) {
    const words = `一条要求不超过 ${CUSTOM_IMPROVEMENT_MAX_CHARS} 字`
    throw refusal('FIRST_TASK_IMPROVEMENT_TOO_LONG', words)
  }
  return { label: '我自己说的', content }
}

const refusal = (code: string, message: string, statusCode = 400) =>
  new AppError(code, message, { statusCode })

/**
 * One answer for a changed manifest, a changed or impossible plan and a plan that went stale
 * during the build. 409 sets it apart from the other refusals, which use 400.
 */
const stale = () => refusal('FIRST_TASK_PLAN_STALE', '这份任务清单有了变化，请重新看一眼再选', 409)
