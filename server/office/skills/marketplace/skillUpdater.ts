import { dirname } from 'node:path'
import type { Cron } from 'croner'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { originOf } from '../copies/managedCopies.ts'
import { compareSkillVersions } from '../frontmatter/skillFrontmatter.ts'
import type { SkillPool } from '../pool/skillPool.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import type { SkillMarketplace } from './skillMarketplace.ts'
import { createUpdateLog, type UpdateLog } from './updateLog.ts'

interface AvailableUpdate {
  name: string
  currentVersion: string | null
  availableVersion: string | null
  /** False for what only the organisation may renew; then the reason stands beside it. */
  updateAvailable: boolean
  source: string
  managedBy: 'cloud' | null
  cloudLocked: boolean
  updateBlockedReason?: string
  code?: string
}

interface UpdateCheck {
  success: true
  total: number
  updatesAvailable: number
  lockedCount: number
  skills: AvailableUpdate[]
  /** Nobody can tell whether there is a newer version of these. */
  versionUnknown: string[]
  checkedAt: string
}

type UpdateResult = { skillName: string; updatedAt: string } & (
  | { success: true; message: string; changes: SkillChanges }
  | { success: false; error: string; code?: string; skipped?: true; reason?: string }
)

interface SkillChanges {
  filesAdded: string[]
  filesDeleted: string[]
  /** Nobody compares the contents. */
  filesModified: string[]
  metadataChanged: boolean
}

interface BatchResult {
  success: true
  summary: { total: number; success: number; skipped: number; failed: number; duration: number }
  results: UpdateResult[]
  updatedAt: string
}

interface ForUser {
  userId?: string
}

/** Keeps installed skills in step with the catalogue, when asked and, once that is switched on, by itself. */
export interface SkillUpdater extends Pick<UpdateLog, 'getUpdateLogs'> {
  checkUpdates(user?: ForUser): Promise<UpdateCheck>
  /** Failures are results, too: each is written down. */
  updateSkill(skillName: string, user?: ForUser): Promise<UpdateResult>
  /** One after another up to the first that fails, unless told otherwise. */
  updateAll(options?: ForUser & { concurrent?: boolean; skipErrors?: boolean }): Promise<BatchResult>
  /** Until the server ends; fails for what is no time of five fields. Answers the times now in force. */
  scheduleAutoUpdate(schedule?: string): Promise<string>
  stopAutoUpdate(): void
  getScheduleStatus(): { scheduled: boolean; schedule: string; running: boolean }
}

const LOCKED = 'CLOUD_MANAGED_SKILL_LOCKED'
const LOCKED_REASON = '企业强制下发的技能只能由云端下发驱动更新'

export function createSkillUpdater(
  env: Environment,
  registry: Pick<SkillRegistry, 'getSkillDetails' | 'listInstalledSkills'>,
  marketplace: SkillMarketplace,
  pool: Pick<SkillPool, 'takeIn' | 'renewCopies'>,
): SkillUpdater {
  const { log, paths } = env
  const { logUpdate, getUpdateLogs } = createUpdateLog(env)
  let schedule = '0 2 * * *'
  let job: Cron | null = null
  let forgetJob = () => {}

  const refuse = (skillName: string): UpdateResult => ({
    success: false,
    skipped: true,
    skillName,
    error: `技能 "${skillName}" 由企业下发并锁定，${LOCKED_REASON}`,
    reason: LOCKED_REASON,
    code: LOCKED,
    updatedAt: now(),
  })

  async function refreshCatalogue(): Promise<void> {
    await marketplace.ensureCache().catch((cause) => {
      throw new AppError('UPDATE_CHECK_FAILED', 'Failed to refresh marketplace cache', { cause })
    })
  }

  async function replaceByCatalogue(skillName: string, user: ForUser): Promise<UpdateResult> {
    const find = () => registry.getSkillDetails(skillName, null, user)
    const installed = await find()
    if (!installed) throw new AppError('UPDATE_FAILED', `技能 "${skillName}" 未安装`)
    if (installed.cloudLocked) return refuse(skillName)
    await refreshCatalogue()
    const path = await originOf(env, installed.baseDir)
    await marketplace.withSkill(skillName, (folder) => pool.takeIn(skillName, folder, { path, force: true }))
    if (dirname(path) === paths.getSystemSkillsDir()) await pool.renewCopies(skillName, true)

    const present = (await find()) ?? installed
    const changes: SkillChanges = {
      filesAdded: present.resources.filter((file) => !installed.resources.includes(file)),
      filesDeleted: installed.resources.filter((file) => !present.resources.includes(file)),
      filesModified: [],
      metadataChanged: present.version !== installed.version || present.description !== installed.description,
    }
    return { success: true, skillName, message: `技能 "${skillName}" 更新成功`, changes, updatedAt: now() }
  }

  const updateSkill: SkillUpdater['updateSkill'] = async (skillName, user = {}) => {
    const startedAt = Date.now()
    const result = await replaceByCatalogue(skillName, user).catch((error): UpdateResult => {
      if (codeOf(error) === LOCKED) return refuse(skillName)
      const code = codeOf(error)
      return {
        success: false,
        skillName,
        error: messageOf(error),
        ...(code && { code }),
        updatedAt: now(),
      }
    })
    await logUpdate({
      skillName,
      action: 'update',
      ...timesSince(startedAt),
      status: result.success ? 'success' : result.skipped ? 'blocked' : 'failed',
      changes: result.success ? result.changes : null,
      ...(!result.success && { error: result.reason ?? result.error }),
    })
    return result
  }

  const checkUpdates: SkillUpdater['checkUpdates'] = async (user = {}) => {
    await refreshCatalogue()
    const installed = await registry.listInstalledSkills(null, user)
    const available = await marketplace.listAvailable()
    const skills: AvailableUpdate[] = []
    const versionUnknown: string[] = []
    for (const { name, version, managedBy = null, cloudLocked = false } of installed) {
      const item = available.find((candidate) => candidate.name === name)
      const difference = item && compareSkillVersions(version, item.version)
      if (difference === null) versionUnknown.push(name)
      if (!item || difference !== -1) continue
      skills.push({
        name,
        currentVersion: version,
        availableVersion: item.version,
        updateAvailable: !cloudLocked,
        source: item.source,
        managedBy,
        cloudLocked,
        ...(cloudLocked && { updateBlockedReason: LOCKED_REASON, code: LOCKED }),
      })
    }
    if (versionUnknown.length > 0) {
      const names = versionUnknown.join(', ')
      log.warn(`[SkillUpdater] ${versionUnknown.length} 个技能缺版本号，无法判断更新：${names}`)
    }
    const lockedCount = skills.filter(({ cloudLocked }) => cloudLocked).length
    return {
      success: true,
      total: installed.length,
      updatesAvailable: skills.length - lockedCount,
      lockedCount,
      skills,
      versionUnknown,
      checkedAt: now(),
    }
  }

  const updateAll: SkillUpdater['updateAll'] = async (options = {}) => {
    const { concurrent = false, skipErrors = false, ...user } = options
    const startedAt = Date.now()
    const { skills } = await checkUpdates(user).catch((cause) => {
      throw new AppError('BATCH_UPDATE_FAILED', '检查更新失败', { cause })
    })
    const results = skills.filter(({ cloudLocked }) => cloudLocked).map(({ name }) => refuse(name))
    const others = skills.filter(({ cloudLocked }) => !cloudLocked).map(({ name }) => name)
    if (concurrent) results.push(...(await Promise.all(others.map((name) => updateSkill(name, user)))))
    else {
      for (const name of others) {
        const result = await updateSkill(name, user)
        results.push(result)
        if (!result.success && !result.skipped && !skipErrors) break
      }
    }
    const success = results.filter((result) => result.success).length
    const skipped = results.filter((result) => !result.success && result.skipped).length
    const times = timesSince(startedAt)
    const { duration } = times
    const failed = results.length - success - skipped
    const summary = { total: skills.length, success, skipped, failed, duration }
    await logUpdate({ action: 'batch-update', ...times, summary, results })
    return { success: true, summary, results, updatedAt: now() }
  }

  function stopJob(): void {
    job?.stop()
    job = null
    forgetJob()
  }

  return {
    getUpdateLogs,
    checkUpdates,
    updateSkill,
    updateAll,

    async scheduleAutoUpdate(wanted = schedule) {
      const next = await createJob(wanted, async () => {
        log.info('开始执行自动更新任务...')
        try {
          log.info('自动更新完成:', (await updateAll({ skipErrors: true })).summary)
        } catch (error) {
          log.error('自动更新失败:', messageOf(error))
        }
      })
      stopJob()
      job = next
      forgetJob = env.closing.add('the updates of skills', () => next.stop())
      schedule = wanted
      log.info(`自动更新任务已调度: ${schedule}`)
      return schedule
    },

    stopAutoUpdate() {
      if (!job) return
      stopJob()
      log.info('自动更新任务已停止')
    },

    getScheduleStatus: () => ({ scheduled: job !== null, schedule, running: job?.isRunning() ?? false }),
  }
}

async function createJob(schedule: string, run: () => Promise<void>): Promise<Cron> {
  const { Cron } = await import('croner')
  const refuse = (cause?: unknown) =>
    new AppError(
      'SCHEDULE_INVALID',
      `「${schedule}」不是有效的更新时间。请写成 5 段：分 时 日 月 周，例如每天凌晨 2 点是 0 2 * * *`,
      { statusCode: 400, cause },
    )
  // More fields would mean seconds, and a single one a date.
  if (schedule.trim().split(/\s+/).length !== 5) throw refuse()
  try {
    return new Cron(schedule, { mode: '5-part', protect: true, unref: true }, run)
  } catch (error) {
    throw refuse(error)
  }
}

const now = () => new Date().toISOString()

function timesSince(startedAt: number) {
  const endedAt = Date.now()
  return {
    startTime: new Date(startedAt).toISOString(),
    endTime: new Date(endedAt).toISOString(),
    duration: endedAt - startedAt,
  }
}
