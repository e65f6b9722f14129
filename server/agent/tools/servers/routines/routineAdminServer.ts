import { z } from 'zod'
import { contextFilesOf, type Routine, versionOf } from '../../../../../contracts/routines/routine.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { MivoAuditLogger } from '../../../../office/assistant/index.ts'
import type { RoutinePayload, Routines } from '../../../../office/routines/index.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import type { MakeTools, UnattendedTriggerType } from '../../../runs/index.ts'
import { type BuiltInTool, toolAnswer } from '../../builtInTool.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'
import { createToolCallLog, READ_ONLY } from '../frame/toolCallLog.ts'
import {
  buildRoutineDiff,
  describeMailDelivery,
  type RoutineMailNeeds,
  sanitizeRoutine,
  summarizeRun,
} from './routineView.ts'

export interface RoutineAdminServerNeeds extends RoutineMailNeeds {
  routines: Pick<
    Routines,
    | 'appendFeedback'
    | 'assertRoutineContextFiles'
    | 'assertRoutineOutputPath'
    | 'assertRunsFor'
    | 'createRoutine'
    | 'deleteRoutine'
    | 'enqueueTaskRun'
    | 'getRoutine'
    | 'getRunStore'
    | 'hasRunStore'
    | 'listRoutines'
    | 'listRoutineVersions'
    | 'loadRoutineMemory'
    | 'reloadWorkspaceTasks'
    | 'rollbackRoutine'
    | 'toggleRoutine'
    | 'toRunUserFacingError'
    | 'updateRoutine'
  >
  assistant: { mivoAuditLogger: Pick<MivoAuditLogger, 'log'> }
  permissions: Pick<Confirmations, 'createConfirmationTool' | 'createTakeApproval' | 'previewAnswer'>
}

const SERVER = 'routine-admin'
const RECENT_RUNS = 5
/** Of runs that nobody follows. */
const UNATTENDED: readonly UnattendedTriggerType[] = ['routine', 'delegated']

const routineId = z.string().describe('The id of a routine, as list_routines answers it')
const schedule = z
  .object({
    type: z.enum(['daily', 'weekly', 'monthly', 'cron']),
    time: z.string().optional().describe('HH:MM, for all but cron'),
    dayOfWeek: z.number().int().min(0).max(6).optional().describe('For weekly; 0 is Sunday'),
    dayOfMonth: z.number().int().min(1).max(31).optional().describe('For monthly'),
    expression: z.string().optional().describe('For cron: minute, hour, day of month, month, day of week'),
    timezone: z.string().optional().describe('Such as Asia/Shanghai, which it is unless given'),
  })
  .describe('When the routine runs')
const output = z
  .looseObject({
    type: z.enum(['file', 'email', 'both']).optional(),
    path: z.string().optional().describe('A file in the workspace with its extension; may hold {{date}}'),
    to: z.array(z.string()).optional(),
    cc: z.array(z.string()).optional(),
    subject: z.string().optional().describe('Of the mail; the name of the routine unless given'),
    attachments: z.unknown().optional().describe('true attaches the files that each run delivers'),
    holdDeadlineHours: z.number().optional(),
    trialRuns: z.number().optional(),
  })
  .describe('Where the result goes; it always stays in the session, too')
const contextFiles = z.array(z.string()).describe('Files of the workspace that are read into the prompt')
const common = {
  timeoutSec: z.number().optional().describe('How long one run may take'),
  enabled: z.boolean().optional(),
  ownerEmployeeId: z.string().optional().describe('The employee who answers for it; yourself unless given'),
}

const CREATED_NOTES = [
  '建好之后，每次到点都会开一个完整的工作会话——你可以在会话列表里点开看全过程，也可以直接在里面追问。',
  '想改要求时不用来这里改配置，在履职会话里跟我说一句就行。',
]
const NOT_TOLD =
  '软沉淀必须先在会话中向用户明示将记录该反馈（宪法 §10）。请先告知用户，再以 acknowledgedToUser=true 调用。'
const NOT_THE_USER = '这次的话来自别的程序，不是用户本人：不能写入反馈。请在结果里说明需要用户处理什么。'

/** Lets the employee of a workspace look after what it does by itself. */
export function createRoutineAdminServer(log: Log, needs: RoutineAdminServerNeeds): MakeTools {
  return (run) => {
    const { routines } = needs
    const { actor, scope, turnRef } = run
    const { workspacePath } = scope
    const calls = createToolCallLog(log, SERVER, run)
    const askApproval = needs.permissions.createTakeApproval(SERVER, actor)
    const takeApproval: typeof askApproval = (...call) => {
      routines.assertRunsFor(actor.userId)
      return askApproval(...call)
    }
    const declare = needs.permissions.createConfirmationTool({ server: SERVER, actor })
    const workspace = actor.projectName ?? scope.workspaceId

    async function requireRoutine(id: string): Promise<Routine> {
      const task = await routines.getRoutine(workspacePath, id)
      if (task) return task
      throw new AppError('ROUTINE_NOT_FOUND', `Routine not found: ${id}`, { statusCode: 404 })
    }

    /** A routine that starts, changes or teaches others would go on for ever, with nobody to notice. */
    function requireSomebody(): void {
      routines.assertRunsFor(actor.userId)
      const trigger = turnRef.request?.triggerType
      if (!UNATTENDED.some((unattended) => unattended === trigger)) return
      // The result of the run doesn't pass for a clean one.
      const ledger = turnRef.runPermissionLedger
      if (ledger) ledger.unanswered = (ledger.unanswered ?? 0) + 1
      throw new AppError(
        'NOBODY_THERE',
        '这次运行没有人在场，不能启动、启停例行工作或写入反馈。请在结果里说明需要用户处理什么。',
      )
    }

    const isSomebodyThere = () => actor.confirmationContext?.interactive === true

    /** The definition is saved, whatever becomes of it. */
    async function reload(): Promise<void> {
      if (!workspace) return
      await routines.reloadWorkspaceTasks(workspace).catch((error) => {
        log.warn('[Routines] A changed definition waits for the next reload:', messageOf(error))
      })
    }

    async function audit(tool: string, summary: string, metadata: Record<string, unknown>): Promise<void> {
      const impact = getSystemToolMetadata(SERVER, tool)?.audit.operationImpact
      const entry = {
        action: `tool_${tool}`,
        actor: actor.userId || 'default',
        scope: 'routine',
        summary,
        metadata: { ...metadata, conversationId: actor.conversationId },
        ...(impact && impact !== 'read_only' && { operationImpact: impact }),
      }
      await needs.assistant.mivoAuditLogger.log(entry).catch((error) => {
        log.warn('[Routines] A call stays out of the audit log:', messageOf(error))
      })
    }

    const store = () => (routines.hasRunStore(workspacePath) ? routines.getRunStore(workspacePath) : null)
    const wordsOf = (error: string | null) => routines.toRunUserFacingError(error)
    const done = (data: Record<string, unknown>) => toolAnswer({ ok: true, data })

    const tools: BuiltInTool[] = [
      declare(
        'list_routines',
        'List what this workspace does by itself, when each is due next and how it went last.',
        {},
        async () => {
          const { tasks } = await routines.listRoutines(workspacePath)
          const runs = store()
          const listed = tasks.map((task) => {
            const latest = runs?.getLatestRunForTask(task.id)
            return {
              ...sanitizeRoutine(task),
              nextFireAt: runs?.getScheduleState(task.id)?.next_fire_at ?? null,
              latestRun: latest ? summarizeRun(latest, wordsOf) : null,
            }
          })
          await audit('list_routines', '列出工作空间 routine', { count: listed.length })
          return done({ routines: listed })
        },
        { annotations: READ_ONLY },
      ),
      declare(
        'get_routine',
        'Show one routine with its whole definition, what it remembers, its earlier versions and its last runs.',
        { routineId },
        async ({ routineId }) => {
          const task = await requireRoutine(routineId)
          const [memory, availableVersions] = await Promise.all([
            routines.loadRoutineMemory(workspacePath, routineId),
            routines.listRoutineVersions(workspacePath, routineId),
          ])
          const recentRuns = (store()?.listRuns({ taskId: routineId, limit: RECENT_RUNS }) ?? []).map(
            (run) => ({
              ...summarizeRun(run, wordsOf),
              triggerType: run.trigger_type,
              routineVersion: run.routine_version,
              queuedAt: run.queued_at,
            }),
          )
          await audit('get_routine', `读取 routine ${routineId}`, { routineId })
          const routine = { ...sanitizeRoutine(task), action: task.action }
          return done({ routine, memory, availableVersions, recentRuns })
        },
        { annotations: READ_ONLY },
      ),
      declare(
        'create_routine',
        'Set up something that this workspace does by itself at set times. Previews first; the user approves.',
        {
          routineId: z.string().describe('A short name in plain letters, such as weekly-report'),
          name: z.string().describe('What the user reads'),
          prompt: z.string().describe('The whole task, for somebody who knows nothing of this conversation'),
          schedule,
          output: output.optional(),
          contextFiles: contextFiles.optional(),
          ...common,
        },
        async (input) => {
          const ownerId = input.ownerEmployeeId || actor.employeeId
          const files = input.contextFiles ?? []
          await routines.assertRoutineOutputPath(workspacePath, input.output as Routine['output'])
          await routines.assertRoutineContextFiles(workspacePath, files)
          const context = files.length > 0 ? { context: { files } } : {}
          const definition = {
            id: input.routineId,
            name: input.name,
            enabled: input.enabled ?? true,
            timeoutSec: input.timeoutSec ?? null,
            schedule: input.schedule,
            output: input.output ?? {},
            action: { type: 'claude-prompt', prompt: input.prompt, ...context },
            ...(ownerId && { owner: { type: 'employee', id: ownerId } }),
          }
          if (!takeApproval('create_routine', input)) {
            const planned = { ...definition, version: 1 } as Partial<Routine>
            const mailDelivery = describeMailDelivery(needs, planned)
            return needs.permissions.previewAnswer({
              action: 'create_routine',
              created: false,
              routine: sanitizeRoutine(planned),
              promptPreview: input.prompt,
              ...(mailDelivery && { mailDelivery }),
              userFacingNotes: CREATED_NOTES,
            })
          }
          const task = await routines.createRoutine(workspacePath, definition)
          await reload()
          const metadata = { routineId: task.id, workspaceId: scope.workspaceId }
          await audit('create_routine', `创建 routine ${task.id}`, metadata)
          return done({ routine: sanitizeRoutine(task) })
        },
      ),
      declare(
        'update_routine',
        'Change what a routine does, when or for whom, from its next run on. Previews first; the user approves.',
        {
          routineId,
          name: z.string().optional(),
          prompt: z.string().optional(),
          schedule: schedule.optional(),
          output: output.optional(),
          ...common,
          contextFiles: contextFiles.optional().describe('Replaces the list; an empty one takes it away'),
          reason: z.string().optional(),
        },
        async (input) => {
          const { routineId, reason = null } = input
          const task = await requireRoutine(routineId)
          const patch = patchOf(task, input)
          const isNewOutput = JSON.stringify(patch.output) !== JSON.stringify(task.output)
          if (patch.output !== undefined && isNewOutput) {
            await routines.assertRoutineOutputPath(workspacePath, patch.output as Routine['output'])
          }
          if (input.contextFiles) {
            await routines.assertRoutineContextFiles(workspacePath, input.contextFiles)
          }
          if (!takeApproval('update_routine', input)) {
            const mailDelivery =
              patch.output === undefined
                ? null
                : describeMailDelivery(needs, { ...task, ...patch } as Routine)
            const note = `这是在改「${task.name || task.id}」的职责定义本身，以后每次履职都按新定义来；旧版本会存快照，随时可以回滚。`
            return needs.permissions.previewAnswer({
              action: 'update_routine',
              updated: false,
              routineId,
              currentVersion: versionOf(task),
              nextVersion: versionOf(task) + 1,
              diff: buildRoutineDiff(task, patch),
              ...(mailDelivery && { mailDelivery: { ...mailDelivery, restartsTrial: true } }),
              reason,
              userFacingNotes: [note],
            })
          }
          // The version that the preview has promised.
          const changed = await routines.updateRoutine(workspacePath, routineId, patch, { bumpVersion: true })
          await reload()
          const { version: toVersion } = changed.task
          const metadata = { routineId, toVersion, reason }
          await audit('update_routine', `更新 routine ${routineId} 至 v${toVersion}`, metadata)
          return done({ routine: sanitizeRoutine(changed.task) })
        },
      ),
      declare(
        'rollback_routine',
        'Bring back an earlier definition of a routine as its next version. Previews first; the user approves.',
        { routineId, toVersion: z.number().int().min(1) },
        async (input) => {
          const { routineId, toVersion } = input
          const currentVersion = versionOf(await requireRoutine(routineId))
          const availableVersions = await routines.listRoutineVersions(workspacePath, routineId)
          if (!takeApproval('rollback_routine', input)) {
            return needs.permissions.previewAnswer({
              action: 'rollback_routine',
              rolledBack: false,
              routineId,
              currentVersion,
              restoreVersion: toVersion,
              availableVersions,
              nextVersion: currentVersion + 1,
            })
          }
          const { task } = await routines.rollbackRoutine(workspacePath, routineId, toVersion)
          await reload()
          const metadata = { routineId, restoredVersion: toVersion, toVersion: task.version }
          await audit('rollback_routine', `回滚 routine ${routineId} 到 v${toVersion}`, metadata)
          return done({ routine: sanitizeRoutine(task) })
        },
      ),
      declare(
        'delete_routine',
        'Delete a routine; its runs and its memory stay. Previews first; the user approves.',
        { routineId },
        async (input) => {
          const { routineId } = input
          const task = await requireRoutine(routineId)
          if (!takeApproval('delete_routine', input)) {
            return needs.permissions.previewAnswer({
              action: 'delete_routine',
              deleted: false,
              routine: sanitizeRoutine(task),
              userFacingNotes: [
                '删除后这项工作不再自动执行；之前的履职记录和工作记忆会保留，需要时可以重新建。',
              ],
            })
          }
          await routines.deleteRoutine(workspacePath, routineId)
          await reload()
          await audit('delete_routine', `删除 routine ${routineId}`, { routineId })
          return done({ deleted: routineId })
        },
      ),
      declare(
        'toggle_routine',
        'Switch a routine on or off.',
        { routineId, enabled: z.boolean() },
        async ({ routineId, enabled }) => {
          requireSomebody()
          const { task } = await routines.toggleRoutine(workspacePath, routineId, enabled)
          await reload()
          const what = `${enabled ? '启用' : '停用'} routine ${routineId}`
          await audit('toggle_routine', what, { routineId, enabled })
          return done({ routine: sanitizeRoutine(task) })
        },
      ),
      declare(
        'trigger_routine_run',
        'Run a routine now, in a session of its own. It does not run beside itself.',
        { routineId },
        async ({ routineId }) => {
          requireSomebody()
          if (!workspace) {
            throw new AppError('WORKSPACE_REQUIRED', 'trigger_routine_run requires a resolved workspaceId')
          }
          const request = { projectName: workspace, taskId: routineId, force: isSomebodyThere() }
          const queued = await routines.enqueueTaskRun({ ...request, triggerType: 'manual' })
          await audit('trigger_routine_run', `手动触发 routine ${routineId}`, { routineId, runId: queued.id })
          return done({ run: queued })
        },
      ),
      declare(
        'record_routine_feedback',
        'Note what the user wants a routine to do differently from now on. Tell them first that you will remember it.',
        { routineId, feedback: z.string(), acknowledgedToUser: z.boolean().optional() },
        async ({ routineId, feedback, acknowledgedToUser }) => {
          requireSomebody()
          // It would be kept to as the user's own word from then on.
          if (turnRef.request?.isFromProgram) throw new AppError('NOT_THE_USER', NOT_THE_USER)
          if (acknowledgedToUser !== true) throw new AppError('USER_NOT_TOLD', NOT_TOLD)
          const { name: routineName } = await requireRoutine(routineId)
          const entry = { text: feedback, routineName }
          const memoryPath = await routines.appendFeedback(workspacePath, routineId, entry)
          const metadata = { routineId, feedback }
          await audit('record_routine_feedback', `软沉淀写入 routine ${routineId}`, metadata)
          return done({ routineId, memoryPath, feedback })
        },
      ),
    ]
    return tools.map((tool) =>
      calls.wrap(tool, {
        input: ({ routineId = null, toVersion = null, dryRun = null }) => ({ routineId, toVersion, dryRun }),
        end: ({ stage }) => (stage === 'preview' ? { dryRun: true } : {}),
      }),
    )
  }
}

interface Update {
  prompt?: string | undefined
  contextFiles?: string[] | undefined
  ownerEmployeeId?: string | undefined
  name?: string | undefined
  schedule?: object | undefined
  output?: object | undefined
  timeoutSec?: number | undefined
  enabled?: boolean | undefined
}

/** Only what was given. */
function patchOf(task: Routine, update: Update): RoutinePayload {
  const { prompt, contextFiles, ownerEmployeeId, name, schedule, output, timeoutSec, enabled } = update
  const given = Object.entries({ name, schedule, output, timeoutSec, enabled })
  const patch: RoutinePayload = Object.fromEntries(given.filter(([, value]) => value !== undefined))
  if (ownerEmployeeId) patch.owner = { type: 'employee', id: ownerEmployeeId }
  if (prompt === undefined && contextFiles === undefined) return patch
  const { context: { files: _, ...others } = {}, ...action } = task.action
  const files = contextFiles ?? contextFilesOf(task.action) ?? []
  const context = { ...others, ...(files.length > 0 && { files }) }
  // An empty list takes the whole context away.
  const keepsContext = contextFiles?.length !== 0 && Object.keys(context).length > 0
  patch.action = {
    ...action,
    ...(prompt !== undefined && { type: 'claude-prompt', prompt }),
    ...(keepsContext && { context }),
  }
  return patch
}
