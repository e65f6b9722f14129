/*
 * Builds, for one run, six read-only tools that report on workspaces, the server, agent runs and
 * recorded output. A handler turns its input into queries against the catalogue, the file system,
 * telemetry or the datasets, shapes the result, and hands a summary, metadata and data to the
 * shared `done`. The run supplies the user for whom workspaces are listed. Run statistics leave
 * this path twice, when recording is off and when reading fails, so that neither case looks like a
 * count of zero. The two tools on recorded output also pass narration rules beside their data.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { countBy } from '../../../../base/data/countBy.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import { isMultiUserMode } from '../../../../base/installation/multiUserMode.ts'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { Datasets } from '../../../../records/datasets/index.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { Live } from '../../../live/index.ts'
import type { Progress } from '../../../progress/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { toolAnswer } from '../../builtInTool.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import { type AdministrationNeeds, createAdministration } from './administration.ts'

/**
 * Each property is narrowed to the members used here. The intersections keep what
 * createAdministration asks for, because the same object is passed on to it whole.
 */
export interface MonitorServerNeeds extends AdministrationNeeds {
  assistant: AdministrationNeeds['assistant'] & Pick<Assistant, 'mivoGovernanceService'>
  catalogue: AdministrationNeeds['catalogue'] & Pick<Catalogue, 'getProjects'>
  datasets: Pick<
    Datasets,
    | 'buildOrgOutputDigest'
    | 'buildRecordStatusLookup'
    | 'ORG_DIGEST_NARRATION_RULES'
    | 'RECORD_STATUS_NARRATION_RULES'
    | 'renderOrgOutputDigest'
  >
  live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
  progress: Pick<Progress, 'telemetry'>
}

/** What a workspace has when all is well; without its folder nothing works. */
const PARTS = [
  ['workspaceDirectory', '', 'high'],
  ['readme', 'README.md', 'low'],
  ['gitDirectory', '.git', 'low'],
  ['serviceConfig', '.workspace/service.json', 'low'],
  ['outputDirectory', '.output', 'low'],
] as const

/**
 * Caps the list of single runs, however long the window is; the grouped figures are not cut by it.
 */
const RECENT_RUNS = 10
const DIGEST_DAYS = 7
const RECORDING_OFF = 'RUN_DATA_ENABLED=false：运行数据写入已关闭，没有可用的运行指标。'
const workspaceId = z.string().describe('The key of a workspace')

/** Lets the assistant see how the installation does. It changes nothing. */
export function createMonitorServer(
  { log, metrics, variables }: Pick<Environment, 'log' | 'metrics' | 'variables'>,
  needs: MonitorServerNeeds,
): MakeTools {
  return (run) => {
    const { catalogue, datasets, progress } = needs
    const { userId } = run.actor
    const administration = createAdministration(
      needs,
      { server: 'system-monitor', kind: 'system monitor' },
      run,
    )
    const { findWorkspace, done } = administration
    // Narrows `declare` to four arguments and fixes the annotations, so a tool added to the list
    // below is marked read-only without having to say so. A tool that changes something must not
    // be declared through this wrapper.
    const declare: typeof administration.declare = (name, description, schema, handler) =>
      administration.declare(name, description, schema, handler, { annotations: READ_ONLY })

    return [
      declare(
        'get_workspace_metrics',
        'Count the conversations of the workspaces, and read the figures of the server.',
        { workspaceId: workspaceId.optional() },
        async ({ workspaceId: given }) => {
          // The given key is resolved to the workspace's name, since the listing is filtered by
          // name. Null stands for no filter, and a rejected lookup ends the call before anything
          // is listed.
          const wanted = given ? (await findWorkspace(given)).name : null
          const listed = await catalogue.getProjects(userId)
          // The filter works on this user's listing, so a workspace that resolves but isn't listed
          // for the user yields an empty array and a count of 0. `sessionCount` counts the
          // sessions that came with the listing, while `sessionTotal` is the total its metadata
          // states, or null without one; the two may differ.
          const workspaces = listed
            .filter(({ name }) => wanted === null || name === wanted)
            .map(({ id, name, displayName, type, sessions, sessionMeta }) => ({
              id,
              name,
              displayName,
              type,
              sessionCount: sessions.length,
              sessionTotal: sessionMeta?.total ?? null,
            }))
          const metadata = { workspaceId: wanted, workspaceCount: workspaces.length }
          return done('get_workspace_metrics', 'Mivo read workspace metrics', metadata, {
            workspaceCount: workspaces.length,
            workspaces,
            metrics: metrics.getMetricsSummary(),
          })
        },
      ),

      declare(
        'diagnose_workspace',
        'Look whether the folder of a workspace has all its parts.',
        { workspaceId },
        async ({ workspaceId }) => {
          const { id, name, displayName, fullPath: path } = await findWorkspace(workspaceId)
          // The parts are looked up at the same time, and Promise.all keeps the order of PARTS.
          // The empty file name of the first part makes `join` return the workspace folder itself,
          // so that one check covers the folder.
          const found = await Promise.all(
            PARTS.map(async ([check, file, severity]) => {
              return { check, severity, isThere: await pathExists(join(path, file)) }
            }),
          )
          // Severity is only reported and does not weigh in the status: one missing low part is
          // enough for needs_attention. With only the README and .git missing, `checks` still has
          // five keys, two of them false, and `issues` has two entries.
          const issues = found.filter(({ isThere }) => !isThere)
          const status = issues.length === 0 ? 'healthy' : 'needs_attention'
          const summary = `Mivo diagnosed workspace ${workspaceId}`
          return done(
            'diagnose_workspace',
            summary,
            { workspaceId, status },
            {
              workspace: { id, name, displayName, path },
              checks: Object.fromEntries(found.map(({ check, isThere }) => [check, isThere])),
              status,
              issues: issues.map(({ check, severity }) => ({ check, severity })),
            },
          )
        },
      ),

      declare(
        'get_system_insights',
        'Read how many workspaces there are, and how the server runs.',
        {},
        async () => {
          // The metadata listing is enough here, as only the number of workspaces and their types
          // are used. With types a, a and b, `total` is 3 and `byType` counts two of a and one of
          // b.
          const workspaces = await catalogue.listProjectsMetadata(userId)
          const total = workspaces.length
          return done(
            'get_system_insights',
            'Mivo read system insights',
            { projectCount: total },
            {
              projects: { total, byType: countBy(workspaces, ({ type }) => type) },
              governance: await needs.assistant.mivoGovernanceService.getGovernanceSummary(),
              runtime: needs.live.getRuntimeEnvironmentSnapshot(),
              metrics: metrics.getMetricsSummary(),
            },
          )
        },
      ),

      declare(
        'get_run_stats',
        'Count the runs of agents, how long they took, what they cost and how many failed. Groups with sampleSufficient false are too small for a conclusion.',
        {
          employeeId: z.string().optional(),
          workspaceId: workspaceId.optional(),
          sinceDays: z.number().optional(),
          groupBy: z.enum(['none', 'day', 'employee_directive_version']).optional(),
          includeRecentRuns: z.boolean().optional(),
        },
        async ({ employeeId = null, workspaceId = null, sinceDays, groupBy = 'none', ...input }) => {
          const { telemetry } = progress
          // This comes before the workspace lookup and any query. The answer is ok with `enabled:
          // false` and a reason, which tells the assistant that figures are not being recorded, as
          // opposed to there being no runs.
          if (!telemetry.isRunDataEnabled()) {
            return toolAnswer({ ok: true, data: { enabled: false, reason: RECORDING_OFF } })
          }
          // A workspace that is gone, or too new for any run, has figures, too.
          const projectName =
            workspaceId &&
            (await findWorkspace(workspaceId).then(
              ({ name }) => name,
              () => workspaceId,
            ))
          // The window is resolved once, and its `days`, `from` and `to` serve both the queries
          // and the report. The answer therefore names the period really used, even when
          // `sinceDays` was left out.
          const { days, from, to } = telemetry.resolveStatsWindow(sinceDays)
          const filters = { employeeId, projectName, from, to }
          const about = { employeeId, workspaceId }
          try {
            const stats = telemetry.getRunStats({ ...filters, groupBy })
            // Adds up the groups, so the total doesn't depend on `groupBy`'s labels: groups of 4
            // and 7 runs give 11, and no groups give 0.
            const totalRuns = stats.reduce((sum, { runCount }) => sum + runCount, 0)
            // Of single runs, people learn only of their own.
            const whose = isMultiUserMode(variables) ? { userId } : {}
            // Unless the caller asks for recent runs this is falsy, and the spread below adds no
            // `recentRuns` key. An empty list is truthy, so "asked for, but none found" still
            // shows as an empty array.
            const recentRuns =
              input.includeRecentRuns &&
              telemetry.listRecentRuns({ ...filters, ...whose, limit: RECENT_RUNS })
            const metadata = { ...about, groupBy, sinceDays: days, totalRuns }
            // The `await` matters: without it, a rejection of `done` would bypass the catch below
            // and reach the caller raw.
            return await done('get_run_stats', 'Mivo read agent run stats', metadata, {
              enabled: true,
              window: { sinceDays: days, from, to },
              filters: { ...about, projectName },
              groupBy,
              totalRuns,
              sampleSufficientMinRuns: telemetry.RUN_DATA_CONSTANTS.SAMPLE_SUFFICIENT_MIN_RUNS,
              stats,
              ...(recentRuns && { recentRuns }),
            })
          } catch (failure) {
            // Failures of the two queries and of `done` end here; those of resolving the window do
            // not. The failed read is passed to `done` with empty data, but that result is
            // dropped, and the assistant gets an error whose text asks it to report a failed read
            // and not an absence of runs.
            const error = messageOf(failure)
            log.warn('[RunData] get_run_stats read failed', error)
            await done('get_run_stats', 'Mivo run stats read failed', { ...about, error }, {})
            const message = `运行数据读取失败：${error}。请如实说明是读取失败，不要当作"没有运行记录"。`
            return toolAnswer({ ok: false, error: { code: 'RUN_DATA_UNAVAILABLE', message } })
          }
        },
      ),

      declare(
        'get_org_output_digest',
        'Read what the organisation has recorded and confirmed lately. Tell it as howToTell says.',
        { sinceDays: z.number().optional() },
        async ({ sinceDays }) => {
          // With `||`, a window of 0 falls back to 7 days just as a missing one does, while 30
          // stays 30.
          const days = sinceDays || DIGEST_DAYS
          const digest = await datasets.buildOrgOutputDigest({ sinceDays: days })
          const data = { period: digest.period, text: datasets.renderOrgOutputDigest(digest) }
          // The two availability flags go into the metadata only; the assistant gets the period
          // and the rendered text.
          const metadata = {
            sinceDays: days,
            recordsAvailable: digest.records.available,
            memoryAvailable: digest.memory.available,
          }
          const howToTell = [...datasets.ORG_DIGEST_NARRATION_RULES]
          const summary = 'Mivo read organisation output digest'
          return done('get_org_output_digest', summary, metadata, data, { howToTell })
        },
      ),

      declare(
        'get_record_status',
        'Read whether records that somebody cites still hold. Tell it as howToTell says.',
        {
          refs: z.array(z.string()).optional().describe('Citations as they stand in a text'),
          records: z
            .array(z.object({ key: z.string(), table: z.string().optional() }))
            .optional()
            .describe('Business keys, with the name of the table where it is known'),
        },
        async ({ refs = [], records = [] }) => {
          // Both lists default to empty, so the lookup runs even when the caller gives neither.
          // Its text goes to the assistant, while `found` and `missing` stay in the metadata.
          const { text, found, missing } = await datasets.buildRecordStatusLookup({ refs, records })
          const metadata = { refs: refs.length, records: records.length, found, missing }
          const howToTell = [...datasets.RECORD_STATUS_NARRATION_RULES]
          return done('get_record_status', 'Mivo read record status', metadata, { text }, { howToTell })
        },
      ),
    ]
  }
}
