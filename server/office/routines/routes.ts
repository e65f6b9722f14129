/*
 * Answers the page's requests about the routines of a workspace: their definitions, versions and
 * memory, their runs, and the changes to both. A request first has its path parameters parsed and
 * its workspace found for the user; requests about one run also go through `runIn`, which checks
 * that the run may be seen and belongs there. The work itself is done by the parts passed in, and
 * the handlers shape the answers. Reading works wherever the server runs, while changes sit in a
 * scope of their own behind a hook that asks for hosting and for the right user. Thrown errors go
 * to the handler that `routes` sets up first.
 */
import type { FastifyInstance, FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { isEnabled, type Routine } from '../../../contracts/routines/routine.ts'
import type { Telemetry } from '../../agent/progress/index.ts'
import { recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import { contentDispositionFor } from '../../base/http/contentDisposition.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import type { Datasets } from '../../records/datasets/index.ts'
import type { Catalogue, Workspace } from '../../workspaces/catalogue/index.ts'
import type { Work } from '../work/index.ts'
import type { ConfirmedRoutines } from './definitions/confirmedRoutines.ts'
import { getMemoryFilePath, type RoutineMemory } from './definitions/routineMemory.ts'
import type { RoutineService } from './definitions/routineService.ts'
import type { RoutineVersions } from './definitions/routineVersions.ts'
import { foreignRun, runNotFound, workspaceNotFound } from './errors.ts'
import { presentRunRow, toRunUserFacingError } from './execution/runErrorText.ts'
import type { RoutineHosting } from './routineHosting.ts'
import type { RoutineRunUser } from './routineRunUser.ts'
import type { TaskRuntime } from './runtime/taskRuntime.ts'
import type { ExperienceArchiveRow } from './store/experienceArchive.ts'
import { RUN_BUSINESS_OUTCOMES } from './store/runOutcomes.ts'
import type { RunFilter, RunRow } from './store/runRows.ts'
import type { RunStore, RunStores } from './store/runStore.ts'
import type { SuggestRoutines } from './suggestions/routineSuggestions.ts'

export interface RoutineRoutesNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName' | 'listProjectsMetadata'>
  progress: { telemetry: Pick<Telemetry, 'getDatasetReadsByConversation'> }
  datasets: Pick<Datasets, 'readDatasetLabels' | 'listCandidatesByConversation'>
  memory: {
    /** How far the memory has taken in a run. */
    presentRoutineArchive(row: ExperienceArchiveRow): object
    /** What the run has learnt, and what it has read of what others have. */
    presentRunExperience(runId: string): object
  }
  /**
   * Decides which runs a user gets to see: lists leave out the runs of others, and a single one is
   * answered as not found.
   */
  work: Pick<Work, 'isOthersRun'>
}

interface Parts
  extends RoutineHosting,
    RoutineService,
    RoutineVersions,
    RoutineMemory,
    TaskRuntime,
    RunStores,
    Pick<ConfirmedRoutines, 'confirmRoutine'>,
    Pick<RoutineRunUser, 'assertRunsFor'> {
  suggestRoutines: SuggestRoutines
}

const PATH = '/api/workspace-tasks'
const MAX_EXPORTED = 2000
const USUALLY_EXPORTED = 500
/**
 * The order here is the order of the columns in the table, header and cells alike. `satisfies`
 * makes a name that `RunRow` lacks a type error and keeps the literal names, so that `run[column]`
 * stays typed.
 */
const EXPORTED_COLUMNS = [
  ...(['id', 'task_id', 'status', 'trigger_type', 'priority', 'attempts', 'max_attempts'] as const),
  ...(['timeout_sec', 'queued_at', 'started_at', 'finished_at', 'canceled_at', 'cancel_reason'] as const),
  ...(['result_summary', 'error_message', 'conversation_id', 'routine_version', 'executor'] as const),
] satisfies (keyof RunRow)[]

/**
 * One schema for all paths. A route without `:taskId`, `:runId` or `:version` gets an empty text
 * for it, so a handler must only use the names that its own path has.
 */
const Names = z.object({
  workspaceId: z.string().min(1, 'workspaceId is required'),
  taskId: z.string().default(''),
  runId: z.string().default(''),
  version: z.string().default(''),
})
/**
 * Everything in a query is text, so numbers are converted where they are used and days in
 * `toTime`. A key given twice arrives as an array and doesn't pass.
 */
const Filter = z.object({
  taskId: z.string().optional(),
  status: z.string().optional(),
  triggerType: z.string().optional(),
  from: z.string().optional(),
  to: z.string().optional(),
  limit: z.string().optional(),
  offset: z.string().optional(),
  format: z.string().optional(),
})
const Reason = z.object({ reason: z.string().nullish() })

/** The page's way to the routines of a workspace and their runs. */
export function createRoutineRoutes(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: RoutineRoutesNeeds,
  parts: Parts,
): FastifyPluginAsync {
  /** The page says the folder's name, or the key. */
  async function findWorkspace(requested: string, userId: number): Promise<Workspace> {
    // Checked before the catalogue is asked. Two dots are refused anywhere in the name, so `a..b`
    // fails as `..` does.
    if (!isPlainName(requested) || requested.includes('..')) {
      throw new AppError('INVALID_WORKSPACE', 'Invalid workspaceId', { statusCode: 400 })
    }
    // The name goes first: if one folder is called what is the key of another, the folder with
    // that name is found. The whole list is read only when no name fits.
    const project =
      (await needs.catalogue.findProjectByName(requested, userId)) ??
      (await needs.catalogue.listProjectsMetadata(userId)).find(({ id }) => id === requested)
    if (!project) throw workspaceNotFound(requested)
    return project
  }

  // Swaps the text `workspaceId` for the workspace it stands for, so no handler goes on with an
  // unchecked name.
  async function namesIn(request: FastifyRequest) {
    const { workspaceId, ...names } = parseInput(Names, request.params)
    return { ...names, workspace: await findWorkspace(workspaceId, request.user.id) }
  }

  /** Reading makes no database. */
  const storeOf = ({ fullPath }: Workspace): RunStore | null =>
    parts.hasRunStore(fullPath) ? parts.getRunStore(fullPath) : null

  // The limit and offset go to the store, and the runs of others are dropped from what it returns.
  // A page can therefore be shorter than asked for: 20 rows with 3 of somebody else's make 17, and
  // more may still follow.
  const listRuns = (request: FastifyRequest, workspace: Workspace, filter: RunFilter): RunRow[] =>
    (storeOf(workspace)?.listRuns(filter) ?? []).filter(
      (run) => !needs.work.isOthersRun(run, request.user.id),
    )

  async function runIn(request: FastifyRequest) {
    const { workspace, runId } = await namesIn(request)
    const store = storeOf(workspace)
    const run = store?.getRun(runId)
    // A run of somebody else gets the same answer as one that doesn't exist, so the answer doesn't
    // tell that it is there. This has to come before the check of the workspace, which answers
    // differently.
    if (!store || !run || needs.work.isOthersRun(run, request.user.id)) throw runNotFound(runId)
    if (run.workspace_id !== workspace.id) throw foreignRun()
    return { workspace, store, run }
  }

  /** What can't be read is left out of an answer that is about something else. */
  function orNull<T>(what: string, read: () => T): T | null {
    // Only catches what `read` throws while it runs. It must not return a promise, whose rejection
    // would come after the `try` is left.
    try {
      return read()
    } catch (error) {
      log.warn(`[Routines] ${what} could not be read:`, messageOf(error))
      return null
    }
  }

  function withRuns(store: RunStore | null, task: Routine) {
    // Without a store the optional call gives undefined, and JSON would drop the key; `?? null`
    // keeps `latestRun` in the answer. The schedule is read apart, so that a failure of one leaves
    // the other.
    const latest = orNull('The latest run', () => store?.getLatestRunForTask(task.id)) ?? null
    const state = orNull('The schedule', () => store?.getScheduleState(task.id)) ?? null
    return {
      ...task,
      latestRun: latest && presentRunRow(latest),
      // Stored by a server that ran them, it promises nothing here.
      nextFireAt: isEnabled(task) && parts.isRoutineHostingAvailable() ? (state?.next_fire_at ?? null) : null,
      lastFiredAt: state?.last_fired_at ?? null,
    }
  }

  function describeRun(store: RunStore, run: RunRow) {
    const { id: runId, conversation_id: conversationId } = run
    // Null in the answer means that the reads couldn't be read, an empty list that there were
    // none. The names are fetched only if there is a read to name, and a dataset without one gets
    // a null label.
    const reads = orNull('The datasets of a run', () =>
      needs.progress.telemetry.getDatasetReadsByConversation(conversationId),
    )
    const labels = reads?.length ? orNull('The names of datasets', needs.datasets.readDatasetLabels) : null
    // Without an archive the experiences are null as well. The two halves from the memory are read
    // under one guard, so if either fails neither is shown.
    const archive = orNull('The archive', () => store.getExperienceArchive(runId))
    return {
      ...presentRunRow(run),
      datasetReads:
        reads?.map((read) => ({ ...read, datasetLabel: labels?.get(read.datasetId) ?? null })) ?? null,
      candidatesProposed: orNull('The candidates of a run', () =>
        needs.datasets.listCandidatesByConversation(conversationId, { limit: 20 }),
      ),
      outcome: orNull('The outcome of a run', () => store.getRunOutcome(runId)),
      experienceArchive:
        archive &&
        orNull('The experiences of a run', () => ({
          ...needs.memory.presentRoutineArchive(archive),
          ...needs.memory.presentRunExperience(runId),
        })),
    }
  }

  const portal = () => {
    // Spaces go before the slashes, since the pattern only finds slashes at the very end. ` host//
    // ` thus becomes `host/portal/`, and a variable that is unset or blank gives null.
    const cloud = variables.KAVRO_CLOUD_URL?.trim().replace(/\/+$/, '')
    return cloud ? `${cloud}/portal/` : null
  }

  function definitionRoutes(app: FastifyInstance): void {
    app.get('/:workspaceId/tasks', async (request) => {
      const { workspace } = await namesIn(request)
      const { schemaVersion, tasks } = await parts.listRoutines(workspace.fullPath)
      // Even opening the runs may fail. The definitions are then still listed, each with null for
      // its latest run and its times.
      const store = orNull('The runs', () => storeOf(workspace))
      return { schemaVersion, items: tasks.map((task) => withRuns(store, task)) }
    })

    app.get('/:workspaceId/tasks/:taskId', async (request) => {
      const { workspace, taskId } = await namesIn(request)
      const task = await parts.getRoutine(workspace.fullPath, taskId)
      if (!task) throw new AppError('ROUTINE_NOT_FOUND', 'Task not found', { statusCode: 404 })
      return task
    })

    app.get('/:workspaceId/tasks/:taskId/versions', async (request) => {
      const { workspace, taskId } = await namesIn(request)
      return { items: await parts.listRoutineVersions(workspace.fullPath, taskId) }
    })

    app.get('/:workspaceId/tasks/:taskId/versions/:version', async (request) => {
      const { workspace, taskId, version } = await namesIn(request)
      const snapshot = await parts.getRoutineVersion(workspace.fullPath, taskId, version)
      if (snapshot) return snapshot
      throw new AppError('VERSION_NOT_FOUND', 'Version snapshot not found', { statusCode: 404 })
    })

    app.get('/:workspaceId/tasks/:taskId/memory', async (request) => {
      const { workspace, taskId } = await namesIn(request)
      const content = await parts.loadRoutineMemory(workspace.fullPath, taskId)
      const path = getMemoryFilePath(workspace.fullPath, taskId)
      // `exists` tells a memory that isn't there from an empty one, as `content` is an empty text
      // for both. The path is given either way.
      return { exists: content !== null, path, content: content ?? '' }
    })
  }

  function changeRoutes(app: FastifyInstance): void {
    // Holds for the routes added in this scope and runs before the body is parsed. It reads
    // `user`, so whatever signs the request in has to have run by then.
    app.addHook('onRequest', async ({ user }) => {
      parts.assertRoutineHostingAvailable()
      parts.assertRunsFor(user.id)
    })

    app.post('/:workspaceId/tasks', async (request, reply) => {
      const { workspace } = await namesIn(request)
      const task = await parts.createRoutine(workspace.fullPath, recordOf(request.body))
      // After the write, or the reload would take up the list as it was. The definition is
      // addressed by its full path, the reload by the workspace's name.
      await parts.reloadWorkspaceTasks(workspace.name)
      return reply.code(201).send(task)
    })

    app.put('/:workspaceId/tasks/:taskId', async (request) => {
      const { workspace, taskId } = await namesIn(request)
      // The id of the path comes last and wins: a body that says `b`, sent to the task `a`, still
      // changes `a`.
      const payload = { ...recordOf(request.body), id: taskId }
      const { task, versionBumped } = await parts.updateRoutine(workspace.fullPath, taskId, payload)
      // Whoever switches it on here agrees to what it does; the agent's tool does so unasked.
      if (isEnabled(task)) await parts.confirmRoutine(task)
      await parts.reloadWorkspaceTasks(workspace.name)
      return { ...task, versionBumped }
    })

    app.delete('/:workspaceId/tasks/:taskId', async (request) => {
      const { workspace, taskId } = await namesIn(request)
      const answer = await parts.deleteRoutine(workspace.fullPath, taskId)
      await parts.reloadWorkspaceTasks(workspace.name)
      return answer
    })

    app.post('/:workspaceId/tasks/:taskId/run', async (request, reply) => {
      const { workspace, taskId } = await namesIn(request)
      const task = await parts.getRoutine(workspace.fullPath, taskId)
      // Starting a routine by hand also counts as agreeing to what it does. A missing task isn't
      // refused here but left to `enqueueTaskRun`.
      if (task) await parts.confirmRoutine(task)
      try {
        const run = await parts.enqueueTaskRun({ projectName: workspace.name, taskId })
        return await reply.code(201).send(run)
      } catch (error) {
        // A routine that already runs is an answer the page can use, so it gets the run in
        // question with the 409. Any other error goes on to the common handler. The `instanceof`
        // lets the types reach `message` and `details`.
        if (codeOf(error) !== 'ROUTINE_ALREADY_RUNNING' || !(error instanceof AppError)) throw error
        return reply.code(409).send({ error: error.message, run: error.details?.run ?? null })
      }
    })

    app.post('/:workspaceId/runs/:runId/start', async (request) => {
      const { workspace, run } = await runIn(request)
      return parts.startAwaitingTaskRun({ projectName: workspace.name, runId: run.id })
    })

    // Both actions take the same path and body and differ in the function they call and in the
    // usual reason.
    for (const [action, act] of [
      ['skip', parts.skipAwaitingTaskRun],
      ['cancel', parts.cancelTaskRun],
    ] as const) {
      app.post(`/:workspaceId/runs/:runId/${action}`, async (request) => {
        const { workspace, run } = await runIn(request)
        const reason = textOf(parseInput(Reason, request.body).reason) || undefined
        // A cancel without a reason is noted as `manual`; a skip without one passes undefined and
        // leaves the choice to `skipAwaitingTaskRun`.
        const usual = action === 'cancel' ? 'manual' : undefined
        return act({ projectName: workspace.name, runId: run.id, reason: reason ?? usual })
      })
    }
  }

  function runRoutes(app: FastifyInstance): void {
    app.get('/:workspaceId/runs', async (request) => {
      const { workspace } = await namesIn(request)
      const { limit, offset, ...filter } = filterOf(request)
      // What isn't a number becomes undefined, and so does 0: `abc` and `0` both ask for no
      // particular limit.
      const page = { limit: Number(limit) || undefined, offset: Number(offset) || undefined }
      return { items: listRuns(request, workspace, { ...filter, ...page }).map(presentRunRow) }
    })

    // The router prefers a fixed segment to a parameter, so `export` arrives here and not at
    // `/runs/:runId`, whichever is added first.
    app.get('/:workspaceId/runs/export', async (request, reply) => {
      const { workspace } = await namesIn(request)
      // The offset is taken out and not used: an export begins with the first row. The format is
      // taken out too, as it says nothing about which runs are meant.
      const { limit, offset: _, format, ...filter } = filterOf(request)
      // Always a whole number from 1 to 2000: `5000` gives 2000, `-3` gives 1, `2.7` gives 2, and
      // `0` or `abc` gives 500.
      const most = Math.trunc(Math.min(MAX_EXPORTED, Math.max(1, Number(limit) || USUALLY_EXPORTED)))
      const items = listRuns(request, workspace, { ...filter, limit: most })
      const isJson = format === 'json'
      const name = `task-runs-${workspace.id}-${Date.now()}.${isJson ? 'json' : 'csv'}`
      reply.header('content-disposition', contentDispositionFor(name))
      // JSON carries whole rows; only the table is cut down to `EXPORTED_COLUMNS`.
      if (isJson) return reply.send({ items })
      const lines = [EXPORTED_COLUMNS, ...items.map((run) => EXPORTED_COLUMNS.map((column) => run[column]))]
      const table = lines.map((line) => `${line.map(toCsv).join(',')}\r\n`).join('')
      // Without the mark spreadsheet programs take it for another encoding.
      return reply.type('text/csv; charset=utf-8').send(`\uFEFF${table}`)
    })

    app.get('/:workspaceId/runs/:runId', async (request) => {
      const { store, run } = await runIn(request)
      return describeRun(store, run)
    })

    app.get('/:workspaceId/runs/:runId/events', async (request) => {
      const { store, run } = await runIn(request)
      const events = store.listRunEvents(run.id, Number(filterOf(request).limit) || undefined)
      // Only the text of errors and timeouts is put into words for the user. Other events go out
      // as they are stored.
      return {
        items: events.map((event) =>
          ['error', 'timeout'].includes(event.event_type)
            ? { ...event, content: toRunUserFacingError(event.content) }
            : event,
        ),
      }
    })

    app.get('/:workspaceId/runs/:runId/artifacts', async (request) => {
      const { store, run } = await runIn(request)
      return { items: store.listRunArtifacts(run.id) }
    })

    app.post('/:workspaceId/runs/:runId/outcome/business', async (request) => {
      const { value, note } = recordOf(request.body)
      // Comes before the run is looked up, so a wrong value is answered with 400 even if the run
      // doesn't exist. `some` is used because the value is still of unknown type.
      if (!RUN_BUSINESS_OUTCOMES.some((known) => known === value)) {
        const message = `value must be one of ${RUN_BUSINESS_OUTCOMES.join(', ')}`
        throw new AppError('INVALID_VERDICT', message, { statusCode: 400 })
      }
      const { store, run } = await runIn(request)
      // The value is one of the known ones by now, and `String` only tells the types so. Source
      // and actor are set here and never taken from the body.
      const verdict = { value: String(value), source: 'employee', evidence: textOf(note) || null }
      const outcome = store.recordBusinessVerdict(run.id, { ...verdict, actor: request.user.id })
      // The run was found above, so nothing returned means that it has no outcome yet to attach a
      // verdict to: a conflict, not a 404.
      if (outcome) return { outcome }
      throw new AppError('NO_OUTCOME', 'This run has no outcome to judge', { statusCode: 409 })
    })
  }

  async function routes(app: FastifyInstance): Promise<void> {
    answerErrors(app, 'coded', log)

    app.get('/hosting', async () => {
      const { available, environment } = parts.resolveRoutineHosting()
      return { available, environment, cloudWorkbenchUrl: portal() }
    })
    app.get('/:workspaceId/suggestions', async (request) => {
      // Asked before the workspace is looked up and before the suggestions are loaded. The page
      // gets an empty list with a reason instead of an error.
      if (!parts.isRoutineHostingAvailable()) {
        return { generatedBy: 'static', suggestions: [], reason: 'hosting-unavailable' }
      }
      const { workspace } = await namesIn(request)
      return parts.suggestRoutines(workspace, request.user)
    })
    definitionRoutes(app)
    runRoutes(app)
    // Registering makes a new scope, which keeps the hook of `changeRoutes` away from the reading
    // routes. The async wrapper is needed because Fastify would wait for a callback from a plain
    // function.
    await app.register(async (changes) => changeRoutes(changes))
  }

  return async (app) => {
    await app.register(routes, { prefix: PATH })
  }
}

function filterOf({ query }: FastifyRequest) {
  const { from, to, ...filter } = parseInput(Filter, query)
  // Both ends belong to the span: the same day as `from` and `to` covers it from its first to its
  // last millisecond.
  const times: Pick<RunFilter, 'from' | 'to'> = {
    from: toTime(from, '00:00'),
    to: toTime(to, '23:59:59.999'),
  }
  return { ...filter, ...times }
}

/** As rows write it; a day alone means all of it. */
function toTime(text: string | undefined, timeOfDay: string): string | undefined {
  // Blank means no bound at this end, not an error.
  if (!text?.trim()) return undefined
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(text.trim())
  // A day alone would be read as UTC; with a time of day it counts in the server's zone, and
  // `toISOString` then turns it into UTC. Two hours ahead of UTC, `from` a day thus becomes 22:00
  // of the day before.
  const time = new Date(isDay ? `${text.trim()}T${timeOfDay}` : text)
  if (!Number.isNaN(time.getTime())) return time.toISOString()
  throw new AppError('INVALID_DATE', `Invalid date: ${text}`, { statusCode: 400 })
}

/**
 * Null becomes an empty cell. A text with a quote, comma or line break is quoted and its quotes
 * doubled: `a"b` becomes `"a""b"`.
 */
function toCsv(value: string | number | null): string {
  const text = String(value ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
