/*
 * Serves the routes by which a program starts, watches, cancels and retries tasks. Starting and
 * retrying both go through begin, which checks, stores, announces and schedules in this order, and
 * they answer 202 while the work goes on. Routes for an existing task call requireTask first, so
 * unknown and expired ones are refused before anything else happens. The stored row is what
 * counts; events only keep open streams up to date.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { listOf, recordOf, stringOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import type { ClientAccess } from '../access.ts'
import { getClientMetadata } from '../chat/metadata.ts'
import { openEventStream } from '../chat/patientAnswer.ts'
import { applyNonInteractiveHint, withFiles } from '../chat/prompt.ts'
import { refusal } from '../errors.ts'
import type { FileStorage } from '../files/fileStorage.ts'
import { type ClientTask, type ClientTasks, TERMINAL_TASK_STATUSES } from '../store/tasks.ts'
import { createTaskEventPayload, type TaskEvents } from './taskEvents.ts'
import type { TaskRuns } from './taskRuns.ts'
import { normalizeTaskType } from './taskTypes.ts'

interface Parts {
  access: ClientAccess
  tasks: ClientTasks
  events: TaskEvents
  files: Pick<FileStorage, 'requireFiles'>
  runs: TaskRuns
}

interface OfTask {
  Params: { taskId: string }
  Querystring: { since?: string }
}

interface NewTask {
  prompt: string
  type: string
  title: unknown
  inputs: unknown
  fileIds: string[]
  retryOf?: string
}

export function createTaskRoutes({ metrics }: Environment, parts: Parts): FastifyPluginAsync {
  const { access, tasks, events, runs } = parts

  // The lookup covers the client's own place, so somebody else's task is reported as not found. An
  // expired one still has its row but no content, hence a refusal of its own.
  function requireTask({ client, params }: FastifyRequest<OfTask>): ClientTask {
    const task = tasks.getClientTask(params.taskId, client.place)
    if (!task) throw refusal('task_not_found')
    if (task.status === 'expired') throw refusal('task_expired')
    return task
  }

  async function begin(request: FastifyRequest, given: NewTask) {
    const { client } = request
    const { prompt, type, title, inputs, fileIds, retryOf } = given
    // Files and limits come before the row is created, so an error in either leaves no task
    // behind.
    const attached = parts.files.requireFiles(client.place, fileIds)
    await access.enforceTaskLimits(client)
    const taskId = `task_${randomUUID()}`
    const mode = retryOf ? 'retry' : 'task'
    // A retry starts from what is kept here: it reads prompt, type, title, inputs and file_ids
    // back. The client's metadata is spread last and wins where names coincide.
    const metadata = {
      type,
      title: title ?? null,
      inputs: inputs ?? null,
      prompt,
      file_ids: fileIds,
      source: mode,
      ...(retryOf && { retry_of: retryOf }),
      client_session_id: taskId,
      ...getClientMetadata(request),
    }
    // Must precede the scheduling, because the run reports its session and its end through
    // updateRunningTask, which changes nothing without a running row.
    tasks.createClientTask({ ...client.place, taskId, stage: 'task', metadata })
    metrics.incrementMetric('client.task.created', { mode })
    const { workspaceId } = client.place
    const data = { status: 'running', stage: 'task' }
    events.publishTaskEvent({ taskId, workspaceId, event: 'task.status', data })
    const clientInstanceId = metadata.client_instance_id
    // Isn't awaited, as the run deals with its own errors. Attached files go into this prompt
    // only; the stored one stays without them, and a retry attaches them afresh.
    runs.scheduleTaskExecution(client, { taskId, prompt: withFiles(prompt, attached), clientInstanceId })
    return {
      task_id: taskId,
      status: 'started',
      ...(retryOf && { retry_of: retryOf }),
      created_at: new Date().toISOString(),
    }
  }

  return async (app) => {
    const scope = access.requireScope('tasks')
    const PATH = '/workspaces/:workspaceId/tasks'

    app.post(PATH, scope, async (request, reply) => {
      const { prompt: given, type: wanted, title, inputs } = recordOf(request.body)
      const prompt = applyNonInteractiveHint(stringOf(given))
      if (!prompt) throw refusal('missing_prompt')
      // A missing, null or empty type becomes 'task'; another unknown value gives null and is
      // refused.
      const type = normalizeTaskType(wanted)
      if (!type) throw refusal('invalid_task_type')
      const task = { prompt, type, title, inputs, fileIds: fileIdsIn(inputs) }
      return reply.code(202).send(await begin(request, task))
    })

    app.get<OfTask>(`${PATH}/:taskId/status`, scope, async (request) => {
      const task = requireTask(request)
      const since = momentOf(request.query.since)
      // Equal seconds count as new: for a since of 12:00:05.700, cut to 12:00:05, a task changed
      // at 12:00:05 sends its artifacts, possibly a second time. Without a readable updatedAt the
      // comparison is with NaN and the delta is empty.
      const isNew = since === null || Date.parse(task.updatedAt ?? '') >= since
      return {
        task_id: task.taskId,
        status: task.status,
        stage: task.stage,
        summary: task.summary,
        artifacts_delta: isNew ? task.artifacts : [],
        updated_at: task.updatedAt,
      }
    })

    app.get<OfTask>(`${PATH}/:taskId`, scope, async (request) => {
      const task = requireTask(request)
      return {
        task_id: task.taskId,
        workspace_id: task.workspaceId,
        status: task.status,
        stage: task.stage,
        summary: task.summary,
        created_at: task.createdAt,
        updated_at: task.updatedAt,
        artifacts: task.artifacts,
        session_id: task.sessionId,
        failure_reason: task.failureReason,
      }
    })

    app.get<OfTask>(`${PATH}/:taskId/artifacts`, scope, async (request) => {
      const { taskId, artifacts } = requireTask(request)
      return { task_id: taskId, items: artifacts }
    })

    app.get<OfTask>(`${PATH}/:taskId/events`, scope, async (request, reply) => {
      const { taskId, workspaceId, status, stage, summary } = requireTask(request)
      const stream = openEventStream(reply)
      const about = { taskId, workspaceId }
      const send = (event: ReturnType<typeof createTaskEventPayload>) => stream.send(event, event.event)
      // The stored state goes first, since past events can't be had again. Nothing is awaited
      // between reading the task and subscribing, so no event published in this process can fall
      // in between.
      send(createTaskEventPayload({ ...about, event: 'task.status', data: { status, stage } }))
      if (summary) send(createTaskEventPayload({ ...about, event: 'task.summary', data: { summary } }))
      // Subscribes at once; what is registered for the close is the returned function, which ends
      // the subscription.
      reply.raw.once('close', events.subscribeTaskEvents(taskId, send))
      return reply
    })

    app.post<OfTask>(`${PATH}/:taskId/cancel`, scope, async (request) => {
      const task = requireTask(request)
      const { taskId, workspaceId, stage } = task
      const end = { status: 'cancelled', failureReason: 'cancelled' } as const
      // The task may have ended before it was read or between the reading and the update. Either
      // way it is read again, so that the answer gives the end that really holds.
      if (TERMINAL_TASK_STATUSES.includes(task.status) || !tasks.updateRunningTask(taskId, end)) {
        const { status, updatedAt } = requireTask(request)
        return { task_id: taskId, status, updated_at: updatedAt }
      }
      // Comes after the row is 'cancelled': when the aborted run then fails, finish finds no
      // running task and can't turn the cancellation into a failure.
      runs.stopTask(taskId)
      events.publishTaskEvent({
        taskId,
        workspaceId,
        event: 'task.status',
        data: { status: 'cancelled', stage },
      })
      metrics.incrementMetric('client.task.cancelled', { mode: stage ?? 'task' })
      return { task_id: taskId, status: 'cancelled', updated_at: new Date().toISOString() }
    })

    app.post<OfTask>(`${PATH}/:taskId/retry`, scope, async (request, reply) => {
      const { taskId, metadata } = requireTask(request)
      // Metadata may be null, which leaves no prompt and so ends in the refusal below.
      const { prompt: given, type, title, inputs, file_ids } = metadata ?? {}
      const prompt = applyNonInteractiveHint(stringOf(given))
      if (!prompt) throw refusal('task_not_retryable')
      const asked = fileIdsIn(inputs)
      // Ids named in the inputs take precedence; the stored file_ids serve when there are none.
      const fileIds = asked.length > 0 ? asked : listOf(file_ids).map(textOf).filter(Boolean)
      const task = {
        prompt,
        type: normalizeTaskType(type) ?? 'task',
        title,
        inputs,
        fileIds,
        retryOf: taskId,
      }
      return reply.code(202).send(await begin(request, task))
    })
  }
}

const fileIdsIn = (inputs: unknown) => listOf(recordOf(inputs).file_ids).map(textOf).filter(Boolean)

/**
 * In seconds, in milliseconds or as a date; null for what is none. Of a task only the second is known in which it has
 * changed: whoever asked earlier in it must not miss what came later.
 */
function momentOf(since = ''): number | null {
  const number = Number(since)
  // Number('') and Number(' ') are 0, so blank text would otherwise pass for the year 1970.
  if (since.trim() === '') return null
  // Numbers below 1e12 are taken as seconds: 1700000000 becomes 1700000000000, while 1700000000123
  // is already in milliseconds and is cut to the same value in the next step. Text that is no
  // number is read as a date.
  const time = Number.isNaN(number) ? Date.parse(since) : number < 1e12 ? number * 1000 : number
  return Number.isNaN(time) ? null : Math.floor(time / 1000) * 1000
}
