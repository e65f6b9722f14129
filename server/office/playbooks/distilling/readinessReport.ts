/*
 * Gathers what should be weighed before a playbook is published: how settled its employees are,
 * how their runs went, what is carried or left behind, and how much text needs reading. The
 * factory takes its sources once, and the function it returns builds one report per call. That
 * function first counts rollbacks, then judges the employees by them, and passes the judged staff
 * on to the run figures. Missing run data is reported with its reason, whereas a failing audit log
 * or employee lookup rejects the whole call.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Progress } from '../../../agent/progress/index.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Assistant } from '../../assistant/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { PlaybookManifest } from '../manifest/manifest.ts'
import type { BundledSkill, LeftSkill } from './carriedSkills.ts'
import type { CollectedServers, ExcludedServer } from './workspaceParts.ts'

export interface ReadinessNeeds {
  assistant: { mivoAuditLogger: Pick<Assistant['mivoAuditLogger'], 'list'> }
  employees: Pick<Employees, 'directiveSnapshotDir' | 'getEmployee' | 'listDirectiveSnapshots'>
  progress: {
    telemetry: Pick<
      Progress['telemetry'],
      'getRunStats' | 'isRunDataEnabled' | 'resolveStatsWindow' | 'RUN_DATA_CONSTANTS'
    >
  }
}

/** What was decided while the playbook was put together. */
export interface Carried {
  bundledSkills: BundledSkill[]
  poolDependencies: LeftSkill[]
  skillGaps: LeftSkill[]
  excludedMcpServers: ExcludedServer[]
  excludedEmployees: { id: string; name: string; reason: string }[]
  /**
   * Names of variables and headers, without values. They are kept apart here and become one list
   * in the report.
   */
  envRequiredByServer: CollectedServers['envRequiredByServer']
}

const DAY_MS = 86_400_000
/** Rules that are younger may change again tomorrow. */
const FRESH_DAYS = 7

/**
 * Derived from what the inner function resolves to, so a field changed there changes this type for
 * whoever uses it.
 */
export type ReadinessReport = Awaited<ReturnType<ReturnType<typeof createReadinessReport>>>

/** What somebody has to know who gives a playbook out of their hands. */
export function createReadinessReport(needs: ReadinessNeeds) {
  const { employees, assistant } = needs

  async function countRollbacks(): Promise<Map<string, number>> {
    // The limit is as high as a whole number safely goes, because a rollback of any age counts
    // against an employee.
    const { items } = await assistant.mivoAuditLogger.list({ limit: Number.MAX_SAFE_INTEGER })
    const counts = new Map<string, number>()
    for (const item of items) {
      const { action, metadata } = recordOf(item)
      const { employeeId } = recordOf(metadata)
      // Entries of other actions, or without a textual employee id, are passed over and don't stop
      // the count.
      if (action !== 'rollback_employee_directives' || typeof employeeId !== 'string') continue
      counts.set(employeeId, (counts.get(employeeId) ?? 0) + 1)
    }
    return counts
  }

  async function stabilityOf(id: string, rollbackCount: number, now: number) {
    const employee = await employees.getEmployee(id)
    const snapshots = await employees.listDirectiveSnapshots(id)
    // Takes the last entry for the newest, so the list has to end with it. For an empty list this
    // path leads nowhere, which is why the next step looks at the length first.
    const newest = join(employees.directiveSnapshotDir(id), `v${snapshots.at(-1)}.md`)
    // An unreadable file isn't an error: the date then comes from the employee's updatedAt, and is
    // null if there is none either.
    const facts = snapshots.length > 0 ? await stat(newest).catch(() => null) : null
    const currentVersionSince = facts?.mtime.toISOString() ?? employee?.updatedAt ?? null
    // Counts whole days that have passed: a version that is 36 hours old gives 1.
    const age = currentVersionSince && Math.floor((now - Date.parse(currentVersionSince)) / DAY_MS)
    // Asks for the type and not for truth, since an age of 0 is a real one. A date that lies ahead
    // of now gives a negative age, which is raised to 0.
    const currentVersionAgeDays = typeof age === 'number' ? Math.max(0, age) : null
    // Without a snapshot nobody counts as fresh. With snapshots but no known age, 0 is assumed,
    // and so the employee does count as fresh.
    const isFresh = snapshots.length > 0 && (currentVersionAgeDays ?? 0) < FRESH_DAYS
    const stillTraining = rollbackCount > 0 || isFresh
    const rollbacks = rollbackCount > 0 ? `有 ${rollbackCount} 次回滚记录；` : ''
    return {
      id,
      name: employee?.name || id,
      currentVersion: employee?.version ?? 1,
      snapshotCount: snapshots.length,
      currentVersionSince,
      currentVersionAgeDays,
      rollbackCount,
      stillTraining,
      note: stillTraining
        ? `近期仍在调教（${rollbacks}当前版本存续 ${currentVersionAgeDays ?? '?'} 天），发布前请确认准则已稳定`
        : '当前版本已稳定',
    }
  }

  function buildDataWindow(
    staff: readonly { id: string; name: string }[],
    projectName: string,
    { sinceDays, now }: { sinceDays: number; now: number },
  ) {
    // Called on this object at each use, so that its methods keep their receiver.
    const { telemetry } = needs.progress
    if (!telemetry.isRunDataEnabled()) {
      const reason = 'RUN_DATA_ENABLED=false：运行数据写入已关闭，本次没有可用的运行指标。'
      return { available: false as const, reason }
    }
    const { SAMPLE_SUFFICIENT_MIN_RUNS } = telemetry.RUN_DATA_CONSTANTS
    // The window is built from the days that telemetry returns, and the report names those, not
    // the number that was asked for.
    const { days } = telemetry.resolveStatsWindow(sinceDays)
    // To the end of the day, so that the user agrees to the same report that they were shown.
    const to = Math.ceil(now / DAY_MS) * DAY_MS
    // If now is 20000.4 days after the epoch and days is 30, the window runs from day 19971 to day
    // 20001, in UTC. Any other moment of that day gives the same two bounds.
    const from = to - days * DAY_MS
    // One failing read gives up the figures of the whole staff, so that a failure can't pass for
    // an employee without runs.
    try {
      const figures = staff.map(({ id, name }) => {
        const filters = { employeeId: id, projectName, from, to }
        // Without grouping the first row is the total. If there is none, the employee has 0 runs,
        // no error rate and too small a sample.
        const [all] = telemetry.getRunStats({ ...filters, groupBy: 'none' })
        const runCount = all?.runCount ?? 0
        const isSufficient = all?.sampleSufficient ?? false
        const small = `样本 ${runCount} 仅供参考（低于 ${SAMPLE_SUFFICIENT_MIN_RUNS} 次不足以支撑结论）`
        // The note tells three cases apart: no runs at all, enough of them, where it is null, and
        // too few to conclude anything from.
        return {
          id,
          name,
          runCount,
          errorRate: all?.errorRate ?? null,
          sampleSufficient: isSufficient,
          byDirectiveVersion: telemetry.getRunStats({ ...filters, groupBy: 'employee_directive_version' }),
          note: runCount === 0 ? '窗口内没有运行记录' : isSufficient ? null : small,
        }
      })
      return {
        available: true as const,
        window: { sinceDays: days, from, to },
        sampleSufficientMinRuns: SAMPLE_SUFFICIENT_MIN_RUNS,
        employees: figures,
      }
    } catch (error) {
      const reason = `运行数据读取失败：${messageOf(error)}。请如实说明是读取失败，不要当作"没有运行记录"。`
      return { available: false as const, reason }
    }
  }

  return async (
    manifest: PlaybookManifest,
    carried: Carried,
    {
      employeeIds,
      projectName,
      sinceDays = 30,
      now = Date.now(),
    }: { employeeIds: readonly string[]; projectName: string; sinceDays?: number | undefined; now?: number },
  ) => {
    // Read once and before the employees, as each of them needs its own count from the same map.
    const rollbacks = await countRollbacks()
    // The result keeps the order of employeeIds. Whoever is absent from the map has 0 rollbacks.
    const staff = await Promise.all(employeeIds.map((id) => stabilityOf(id, rollbacks.get(id) ?? 0, now)))
    const directives = [...manifest.workspaces, ...manifest.employees].flatMap(
      (each) => each.directives ?? [],
    )
    const { bundledSkills, poolDependencies, skillGaps, excludedMcpServers, excludedEmployees } = carried
    // Of a bundled skill only name, axis and owner are passed on, so its folder on this disk stays
    // out of the report. Keys are merged without duplicates: envKeys B and A with headerKeys A
    // give A, B.
    return {
      stability: {
        employees: staff,
        stillTrainingCount: staff.filter(({ stillTraining }) => stillTraining).length,
      },
      dataWindow: buildDataWindow(staff, projectName, { sinceDays, now }),
      carry: {
        bundledSkills: bundledSkills.map(({ name, axis, owner }) => ({ name, axis, owner })),
        poolDependencies,
        skillGaps,
        excludedMcpServers,
        excludedEmployees,
        envRequired: carried.envRequiredByServer.map(({ name, envKeys, headerKeys }) => ({
          serverName: name,
          keys: [...new Set([...envKeys, ...headerKeys])].sort(),
        })),
        review: {
          claudeMdChars: manifest.workspaces[0]?.claudeMd?.length ?? 0,
          directiveChars: directives.reduce((sum, { content }) => sum + content.length, 0),
          notice:
            '场所知识与行为准则可能内嵌本组织事实（客户名、内部路径、专家私有方法）。发布前请按"换组织测试"逐段审查：换到别的组织还成立吗？拿不准就先别出境。',
        },
      },
      counts: {
        workspaces: manifest.workspaces.length,
        employees: manifest.employees.length,
        assignments: manifest.assignments.length,
        bundledSkills: bundledSkills.length,
        poolDependencies: poolDependencies.length,
        skillGaps: skillGaps.length,
        excludedMcpServers: excludedMcpServers.length,
      },
    }
  }
}
