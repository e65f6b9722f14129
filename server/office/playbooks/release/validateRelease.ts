/*
 * Checks whether a playbook can be applied elsewhere, and gathers what is wrong in one list of
 * issues that the helpers add to. Skills come first: each is traced to its folder and
 * fingerprinted, and the folders found are then used to look up teaching materials and the samples
 * of first tasks. The rules on version, onboarding and first tasks hold only in strict mode, which
 * is the default. One entry point returns the report, the other throws when it has issues.
 */
import { readFile, realpath, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import semver from 'semver'
import { AppError } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { EMPLOYEE_DIRECTIVE_LIMITS } from '../../employees/directives/directiveChanges.ts'
import type { PlaybookManifest, SkillReference } from '../manifest/manifest.ts'
import { directoryHash } from './directoryHash.ts'
import { findPersonalDataInMaterial } from './personalData.ts'

export interface ReleaseDependency {
  name: string
  source: 'bundled' | 'pool'
  /** Null when it isn't there. */
  hash: string | null
  /**
   * The lock from the manifest's release.skillLocks; null when none is declared for this name.
   */
  requiredHash: string | null
}

export interface ReleaseReport {
  ok: boolean
  /** In words, each once. */
  issues: string[]
  dependencies: ReleaseDependency[]
  /**
   * "undeclared" when there is teaching but no declaration, "none" when there is neither.
   */
  onboarding: string
  environment: 'self-contained' | 'requires-dependencies'
}

export interface ReleaseOptions {
  /** Where skills that aren't carried along have to be. */
  poolDirectory?: string | null | undefined
  /** Without it only what is there is looked at, and not whether the release is whole. */
  strict?: boolean
}

const FIRST_TASK_MATERIAL_MAX_BYTES = 4096

/** Where a skill of a playbook comes from, and its folder there. */
export async function findSkillSource(
  { name, source }: SkillReference,
  dir: string,
  { poolDirectory }: ReleaseOptions,
): Promise<{ source: 'bundled' | 'pool'; folder: string | null }> {
  const carried = join(dir, 'skills', name)
  // A declared "bundled" is believed even if the folder is missing, so that the gap can be
  // reported. Without a source, a SKILL.md in the playbook decides; anything else goes to the
  // pool.
  const isCarried = source === 'bundled' || (!source && (await pathExists(join(carried, 'SKILL.md'))))
  if (isCarried) return { source: 'bundled', folder: carried }
  return { source: 'pool', folder: poolDirectory ? join(poolDirectory, name) : null }
}

/** Whether a playbook can be applied elsewhere: what it lacks is listed, and never thrown. */
export async function validatePlaybookRelease(
  { manifest, dir }: { manifest: PlaybookManifest; dir: string },
  options: ReleaseOptions = {},
): Promise<ReleaseReport> {
  const { strict = true } = options
  const issues: string[] = []
  if (strict && !semver.valid(manifest.meta.version)) issues.push('发布版本必须是合法 SemVer')
  // Has to come before the materials and first tasks, which find their files through these
  // folders.
  const { dependencies, folders } = await checkSkills(manifest, dir, { ...options, strict }, issues)
  if (strict) issues.push(...onboardingFaults(manifest))

  const findFile: FindFile = (label, { skill, path }) =>
    findSkillFile({ label, skill, path, folder: folders.get(skill), strict }, issues)
  // Runs without strict, too; only a skill whose folder isn't known is then passed over in
  // silence.
  for (const material of manifest.teaching?.materials ?? []) {
    const teacher = manifest.employees.find(({ id }) => id === manifest.teaching?.teacher)
    if (!teacher?.skills?.some(({ name }) => name === material.skill)) {
      issues.push(`导师未携带教学材料所属技能: ${material.skill}`)
    }
    await findFile('教学材料', material)
  }
  if (strict) await checkFirstTasks(manifest, findFile, issues)

  return {
    ok: issues.length === 0,
    issues: [...new Set(issues)],
    dependencies,
    onboarding: manifest.release?.onboarding ?? (manifest.teaching ? 'undeclared' : 'none'),
    environment: dependencies.some(({ source }) => source === 'pool')
      ? 'requires-dependencies'
      : 'self-contained',
  }
}

/**
 * For callers that can't go on with a faulty release: all issues are joined into the message of
 * one error.
 */
export async function assertPlaybookRelease(
  release: { manifest: PlaybookManifest; dir: string },
  options?: ReleaseOptions,
): Promise<ReleaseReport> {
  const report = await validatePlaybookRelease(release, options)
  if (report.ok) return report
  const message = `PLAYBOOK_RELEASE_INVALID: ${report.issues.join('; ')}`
  throw new AppError('PLAYBOOK_RELEASE_INVALID', message, { statusCode: 422 })
}

async function checkSkills(
  manifest: PlaybookManifest,
  dir: string,
  options: ReleaseOptions & { strict: boolean },
  issues: string[],
) {
  const { poolDirectory, strict } = options
  const dependencies: ReleaseDependency[] = []
  const folders = new Map<string, string>()
  const holders = [...manifest.workspaces, ...manifest.employees]
  for (const reference of holders.flatMap(({ skills = [] }) => skills)) {
    const { name } = reference
    const { source, folder } = await findSkillSource(reference, dir, options)
    // A skill held by several workspaces or employees is checked once for each source. The same
    // name from both sources gives two dependencies, but folders keeps only the later one that was
    // found.
    if (dependencies.some((known) => known.name === name && known.source === source)) continue
    const isThere = folder !== null && (await pathExists(join(folder, 'SKILL.md')))
    const hash = isThere ? await directoryHash(folder) : null
    const requiredHash = manifest.release?.skillLocks?.[name] ?? null
    dependencies.push({ name, source, hash, requiredHash })
    // Only skills that are really there get in, so a lookup without a result means that nothing
    // can be verified.
    if (hash && folder) folders.set(name, folder)
    if (source === 'bundled') {
      if (!hash) issues.push(`捆绑技能缺失: ${name}`)
    } else {
      // Strict wants a lock and a pool to check against. When a pool is given, a skill it lacks is
      // reported in either mode.
      if (strict && !requiredHash) issues.push(`外部技能必须声明 release.skillLocks: ${name}`)
      if (strict && !poolDirectory) issues.push(`外部依赖需提供技能池验收环境: ${name}`)
      if (poolDirectory && !hash) issues.push(`验收环境缺少技能: ${name}`)
    }
    // A missing skill has no hash and isn't reported a second time as changed. A lock binds
    // bundled skills as well.
    if (hash && requiredHash && hash !== requiredHash) issues.push(`技能内容与锁定摘要不一致: ${name}`)
  }
  return { dependencies, folders }
}

function onboardingFaults({ teaching, release }: PlaybookManifest): string[] {
  const onboarding = release?.onboarding
  if (!teaching?.teacher) {
    // First tasks work without a teacher, and so does a release that declares nothing; other kinds
    // of onboarding need one.
    const needsTeacher = onboarding && onboarding !== 'none' && onboarding !== 'tasks'
    return needsTeacher ? ['发布声明需要入门引导，但没有指定导师'] : []
  }
  const faults: string[] = []
  if (!onboarding || onboarding === 'none') {
    faults.push('带导师的发布包必须声明 release.onboarding 为 conversation、materials 或 tasks')
  }
  // Tasks take the place of the first lesson, so only they free a teacher from having helloWorld.
  if (onboarding !== 'tasks' && !teaching.helloWorld?.trim()) faults.push('带导师的发布包缺少首个教学任务')
  if (onboarding === 'materials' && !teaching.materials?.length) {
    faults.push('材料型首课必须声明 teaching.materials')
  }
  return faults
}

/**
 * Gives null when there is no usable file; whatever is to be reported has then been added to the
 * issues already.
 */
type FindFile = (label: string, file: { skill: string; path: string }) => Promise<string | null>

async function checkFirstTasks(
  { meta, employees, teaching, release }: PlaybookManifest,
  findFile: FindFile,
  issues: string[],
): Promise<void> {
  const { firstTasks = [], spotlight } = teaching ?? {}
  // First tasks under another kind of onboarding bring this one issue, and their contents aren't
  // looked at.
  if (release?.onboarding !== 'tasks') {
    if (firstTasks.length > 0) {
      issues.push('声明了 teaching.firstTasks 的发布包须声明 release.onboarding 为 tasks')
    }
    return
  }
  if (firstTasks.length === 0) issues.push('任务型首航必须声明 teaching.firstTasks')
  if (!meta.tagline?.trim()) issues.push('任务型首航必须声明 meta.tagline（给用户看的一句话）')
  for (const { id, material } of firstTasks) {
    if (!material) {
      issues.push(`首航任务 ${id} 缺少示例素材（没有素材，第一份成品只能是空模板）`)
      continue
    }
    const path = await findFile(`首航任务 ${id} 的素材`, material)
    const bytes = path && (await readFile(path))
    // Only a null path stops here, and findFile has dealt with it. An empty file is still a
    // Buffer, which is truthy, and goes on.
    if (!bytes) continue
    if (bytes.length > FIRST_TASK_MATERIAL_MAX_BYTES) {
      issues.push(`首航任务 ${id} 的素材超过 ${FIRST_TASK_MATERIAL_MAX_BYTES} 字节`)
    }
    const found = findPersonalDataInMaterial(bytes.toString('utf8'))
    if (found.length > 0) {
      issues.push(`首航任务 ${id} 的素材疑似含真实个人信息（${found.join('、')}），素材必须是合成数据`)
    }
  }
  // What a newcomer chooses is written into the rules of whoever did the task, so it has to fit.
  for (const { id, material, employee = spotlight, improvements } of firstTasks) {
    // The missing sample has been reported in the loop above.
    if (!material) continue
    const owner = employees.find((each) => each.id === employee)
    const rules = owner?.directives ?? []
    const chars = rules.reduce((sum, { content }) => sum + content.length, 0)
    // One improvement is added at a time, so the longest stands for the worst case: rules with 20
    // characters and choices of 2 and 3 need room for 23.
    const longest = Math.max(...improvements.map(({ directive }) => directive.length))
    const { entries, chars: mostChars } = EMPLOYEE_DIRECTIVE_LIMITS
    // Both limits must hold with one more rule; a free entry is no help when the characters run
    // out.
    if (rules.length + 1 <= entries && chars + longest <= mostChars) continue
    issues.push(`首航任务 ${id} 的改进准则写入后会超出员工「${owner?.name ?? employee}」的准则预算`)
  }
}

/** The real path of a file in a skill; null when there is something wrong with it, or nobody can tell. */
async function findSkillFile(
  file: { label: string; skill: string; path: string; folder: string | undefined; strict: boolean },
  issues: string[],
): Promise<string | null> {
  const { label, skill, path, folder, strict } = file
  // Judged by the text alone, before the disk is touched.
  if (!isSafePath(path)) {
    issues.push(`${label}路径必须是技能内的相对文件路径: ${path}`)
    return null
  }
  if (!folder) {
    // Without strict a missing pool is allowed, so not being able to look isn't a fault.
    if (strict) issues.push(`无法验证${label}，请提供已声明的依赖环境: ${skill}/${path}`)
    return null
  }
  const real = await realpath(join(folder, path)).catch(() => null)
  // Links are resolved on both sides. A link that leads out of the skill is caught, while a skill
  // folder that is itself reached through a link still contains its files.
  if (real && !isPathInside(await realpath(folder), real)) {
    issues.push(`${label}越出技能目录: ${path}`)
    return null
  }
  // A folder of that name falls through and is reported as missing, like no file at all.
  if (real && (await stat(real)).isFile()) return real
  issues.push(`${label}不存在: ${skill}/${path}`)
  return null
}

/**
 * Refuses "../a", "./a", "a//b", "a/" and the empty path, whose only segment is empty. Backslashes
 * are out because Windows reads them as separators.
 */
const isSafePath = (path: string) =>
  !isAbsolute(path) &&
  !path.includes('\\') &&
  path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..')
