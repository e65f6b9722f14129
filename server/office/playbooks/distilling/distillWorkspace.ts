/*
 * Gathers the knowledge, tool servers, skills and staff of one workspace into a validated
 * manifest, together with its hash, the skills to copy, warnings and a readiness report. Within
 * distill, the `carried` record and the `warnings` list fill up step by step and belong to a
 * single call. Skills of the workspace must be handled before those of employees, because the
 * first bundled skill of a name is the one that is kept. A refusal ends the run with an AppError,
 * while doubtful content only adds a warning.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import { readWordsAbove } from '../../employees/directives/directiveDocument.ts'
import type { Employees } from '../../employees/index.ts'
import {
  fingerprintManifest,
  type PlaybookEmployee,
  type PlaybookManifest,
  type SkillReference,
  validatePlaybookManifest,
} from '../manifest/manifest.ts'
import { directoryHash } from '../release/directoryHash.ts'
import {
  type BundledSkill,
  type CarriedSkillsNeeds,
  createResolveSkillCarry,
  listSkillFiles,
  type SkillCarry,
} from './carriedSkills.ts'
import { findOwnTraces } from './findOwnTraces.ts'
import { withoutLoneSecrets } from './loneSecrets.ts'
import {
  type Carried,
  createReadinessReport,
  type ReadinessNeeds,
  type ReadinessReport,
} from './readinessReport.ts'
import { slugifyName } from './slugifyName.ts'
import { resolveTeachingDecl, type WantedTeaching } from './teachingDeclaration.ts'
import { secretsOf } from './toolServerDeclaration.ts'
import { createWorkspaceParts, type WorkspacePartsNeeds } from './workspaceParts.ts'

/**
 * The same object is handed on to the helpers that collect parts, resolve skills and report
 * readiness, so it has to meet the needs of them all.
 */
export interface DistillNeeds extends CarriedSkillsNeeds, WorkspacePartsNeeds, ReadinessNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  connectors: Pick<Connectors, 'listWorkspaceActivatedConnectorKeys'>
  employees: WorkspacePartsNeeds['employees'] &
    ReadinessNeeds['employees'] &
    Pick<Employees, 'getBackpack' | 'listEmployees' | 'readDirectiveEntries'>
  identity: Pick<Identity, 'resolveBoundIdentity'>
  skills: CarriedSkillsNeeds['skills'] & WorkspacePartsNeeds['skills']
}

export interface DistillRequest {
  workspaceId: string
  userId: string
  /** All who work there, unless some are named. */
  employeeIds?: string[] | undefined
  /**
   * For this and the texts below, blank counts as not given: the id falls back to the slug, the
   * name to the displayed one, the version to FIRST_VERSION.
   */
  playbookId?: string | undefined
  name?: string | undefined
  version?: string | undefined
  description?: string | undefined
  author?: string | undefined
  teaching?: WantedTeaching | undefined
  /**
   * Passed on to the readiness report alone; it doesn't limit what is collected.
   */
  sinceDays?: number | undefined
}

/** A playbook made of a workspace, before anything of it is written. */
export interface DistilledPlaybook {
  manifest: PlaybookManifest
  manifestHash: string
  /**
   * One for each name at most, even if several holders use the skill.
   */
  bundledSkills: BundledSkill[]
  warnings: string[]
  readiness: ReadinessReport
}

/**
 * For a request without a version. A revision usually brings its own, raised by a minor step:
 * 1.0.0 becomes 1.1.0.
 */
const FIRST_VERSION = '1.0.0'

/** Puts a playbook together from what a workspace and those who work there have become. It writes nothing. */
export function createDistillWorkspace(env: Pick<Environment, 'paths'>, needs: DistillNeeds) {
  const parts = createWorkspaceParts(needs)
  const resolveSkillCarry = createResolveSkillCarry(env, needs)
  const buildReadinessReport = createReadinessReport(needs)

  /** By whatever people call it. */
  async function resolveProject(workspaceId: string, userId = 'default'): Promise<Workspace> {
    // The match is exact, and the first in the listing wins if several fit by id, name, displayed
    // name or path.
    const listed = await needs.catalogue.listProjectsMetadata(userId)
    const found = listed.find(({ id, name, displayName, fullPath }) =>
      [id, name, displayName, fullPath].includes(workspaceId),
    )
    if (found?.type === 'mivo') throw refusal('SYSTEM_WORKSPACE', '助手自己的工作空间不能整理成蓝图')
    if (found) return found
    throw refusal('WORKSPACE_NOT_FOUND', `工作空间不存在：${workspaceId}`)
  }

  // Checks employees however they were chosen. Named ids skip the filter in chooseEmployees, so a
  // default employee asked for by id is refused only here.
  async function collectEmployee(employeeId: string) {
    const detail = await needs.employees.getEmployee(employeeId)
    if (!detail) throw refusal('EMPLOYEE_NOT_FOUND', `员工不存在：${employeeId}`)
    if (detail.status !== 'active') throw refusal('EMPLOYEE_RETIRED', `员工已退役，不可入包：${employeeId}`)
    if (detail.isDefault || detail.profile?.isDefault) {
      throw refusal(
        'EMPLOYEE_IS_DEFAULT',
        `默认员工不可入包（目标实例自带，打包会造成身份错乱）：${employeeId}`,
      )
    }
    const entries = await needs.employees.readDirectiveEntries(employeeId)
    // A directive without content has nothing to carry and is dropped.
    const directives = entries.filter(({ content }) => content)
    return { detail, directives, backpack: await needs.employees.getBackpack(employeeId) }
  }

  // Tries the given name, then the username, sub and orgId of the bound identity. If the identity
  // can't be resolved, the playbook simply has no author; that must not stop the distilling.
  function resolveAuthor(explicit: string | undefined): string | null {
    if (explicit?.trim()) return explicit.trim()
    try {
      const owner = needs.identity.resolveBoundIdentity()
      return owner && (owner.username || owner.sub || owner.orgId)
    } catch {
      return null
    }
  }

  /** Those who are named, or all who work there and can be taken along. */
  async function chooseEmployees(projectName: string, employeeIds: readonly string[] | undefined) {
    // Duplicates go and the order stays: `a, b, a` becomes `a, b`. An empty list is still a
    // choice, and means nobody rather than everyone.
    if (employeeIds) return { ids: [...new Set(employeeIds)], excluded: [] }
    const staff = await needs.employees.listEmployees({ workspaceId: projectName })
    // Looks at isDefault alone. Should the listing hold somebody who isn't active, collectEmployee
    // ends the run.
    const isTaken = ({ isDefault }: (typeof staff)[number]) => !isDefault
    const excluded = staff
      .filter((employee) => !isTaken(employee))
      .map(({ id, name }) => ({ id, name, reason: '默认员工由目标实例自带' }))
    return { ids: staff.filter(isTaken).map(({ id }) => id), excluded }
  }

  async function distill(request: DistillRequest): Promise<DistilledPlaybook> {
    const { userId, sinceDays } = request
    const project = await resolveProject(request.workspaceId, userId)
    const { name: projectName, fullPath, description } = project
    // One that nobody has named is shown by the end of its path, which says nothing elsewhere.
    const displayName = project.isCustomName ? project.displayName : project.id
    const { claudeMd, directives } = await parts.collectWorkspaceKnowledge(fullPath)
    const { excluded, envRequiredByServer, ...collected } = await parts.collectWorkspaceMcp(fullPath, userId)
    // Secrets are gathered from all servers in this listing, so each collected server is checked
    // against the values of the others too, not just its own.
    const secrets = (await needs.mcp.listRegisteredMcpServers({ userId })).flatMap(secretsOf)
    const servers = collected.servers.map((server) => withoutLoneSecrets(server, secrets))
    // A server is reported if the collector already named it, or if the pass above changed it.
    // Comparing by position works because map keeps order and length; comparing by content is
    // needed because an unchanged server may still be a new object.
    const withLostSecrets = servers.filter(
      (server, at) =>
        collected.withLostSecrets.includes(server.name) || !isDeepStrictEqual(server, collected.servers[at]),
    )
    const chosen = await chooseEmployees(projectName, request.employeeIds)
    // Filled by `keep` below and read by the readiness report, which therefore has to come after
    // all skills are resolved.
    const carried: Carried = {
      bundledSkills: [],
      poolDependencies: [],
      skillGaps: [],
      excludedMcpServers: excluded,
      excludedEmployees: chosen.excluded,
      envRequiredByServer,
    }
    const warnings = withLostSecrets.map(
      ({ name }) =>
        `工具服务「${name}」的启动参数或地址里有密钥，或看起来像密钥的内容，已经去掉；在别处应用之后要重新填写`,
    )
    // Only warns: the text goes into the playbook as it is.
    const warnTraces = (place: string, text: string) => {
      const traces = findOwnTraces(text, env.paths.getAppHomeDir())
      if (traces.length === 0) return
      warnings.push(`${place}里有${traces.join('、')}，会随蓝图带走：不该给别人的，请先改掉再整理`)
    }
    // Files the outcome for one skill under `carried` and returns no reference or one, so that
    // callers can spread the result. A gap yields none, and the skill then doesn't appear in the
    // manifest.
    const keep = async ({
      reference,
      bundled,
      poolDependency,
      gap,
    }: SkillCarry): Promise<SkillReference[]> => {
      if (poolDependency) carried.poolDependencies.push(poolDependency)
      if (gap) carried.skillGaps.push(gap)
      // Say the workspace has its own `tea` and an employee uses the pooled one. The first is
      // bundled, the second is not, yet the employee keeps a reference to `tea`. A warning follows
      // only if the contents differ.
      const known = bundled && carried.bundledSkills.find(({ name }) => name === bundled.name)
      if (bundled && !known) carried.bundledSkills.push(bundled)
      if (bundled && known && !(await isSameSkill(known, bundled))) {
        warnings.push(`技能「${bundled.name}」在工作空间和员工那里各有一份，只带上工作空间的那一份`)
      }
      return reference ? [reference] : []
    }

    const workspaceSkills: SkillReference[] = []
    // One at a time, since `keep` depends on what was bundled before. The workspacePath lets the
    // resolver find a copy kept in the workspace; employees' skills are resolved below without it.
    for (const name of await parts.collectWorkspaceSkills(fullPath)) {
      const holder = { axis: 'workspace' as const, owner: displayName, workspacePath: fullPath }
      workspaceSkills.push(...(await keep(await resolveSkillCarry(name, holder))))
    }
    const employees: PlaybookEmployee[] = []
    for (const id of chosen.ids) {
      const { detail, directives, backpack } = await collectEmployee(id)
      const skills: SkillReference[] = []
      for (const { name, origin } of backpack) {
        const holder = { axis: 'employee' as const, owner: detail.name, origin }
        skills.push(...(await keep(await resolveSkillCarry(name, holder))))
      }
      // Such text isn't among the directive entries collected above, so the user is told that it
      // stays behind.
      if (readWordsAbove(detail.directives)) {
        warnings.push(
          `员工「${detail.name}」的行为准则开头有手写的内容，不会随蓝图带走：需要的，请先让 TA 记成一条准则`,
        )
      }
      employees.push(toEmployee(detail, directives, skills))
    }

    // Serves as id and name of the workspace, as target of the assignments and as default id of
    // the playbook. Assignments must use this same value to point at the workspace.
    const slug = slugifyName(displayName, projectName)
    const assignments = employees.map(({ id }) => ({ employee: id, workspace: slug }))
    const teaching = resolveTeachingDecl(request.teaching, { employees, assignments })
    const connectors = await needs.connectors.listWorkspaceActivatedConnectorKeys({ workspacePath: fullPath })
    const author = resolveAuthor(request.author)
    // A description in the request is for the playbook alone; the workspace entry below keeps its
    // own.
    const told = request.description?.trim() || description
    // Empty parts are left out rather than written as empty lists or texts. What the validation
    // returns, not the literal, is what gets reported on, hashed and handed back.
    const manifest = validatePlaybookManifest({
      meta: {
        id: request.playbookId?.trim() || slug,
        name: request.name?.trim() || displayName,
        version: request.version?.trim() || FIRST_VERSION,
        ...(told && { description: told }),
        ...(author && { author }),
      },
      workspaces: [
        {
          id: slug,
          name: slug,
          displayName,
          ...(description && { description }),
          ...(claudeMd && { claudeMd }),
          ...(directives.length > 0 && { directives }),
          ...(servers.length > 0 && { mcpServers: servers }),
          ...(workspaceSkills.length > 0 && { skills: workspaceSkills }),
          ...(connectors.length > 0 && { connectors: connectors.map((key) => ({ key })) }),
        },
      ],
      employees,
      assignments,
      ...(teaching && { teaching }),
    })
    // The folder of that name is for something else.
    if (manifest.meta.id === 'state') {
      throw refusal('INVALID_PLAYBOOK_ID', '蓝图 id 不能是 state，请另取一个')
    }
    for (const { name, sourceDir } of carried.bundledSkills) {
      // The skill's folder may itself be a link, so it is resolved first; links inside it are
      // passed over by listSkillFiles.
      const folder = await realpath(sourceDir)
      const { files, withheld } = await listSkillFiles(folder)
      if (withheld.length > 0) {
        warnings.push(`技能「${name}」里可能存有密钥的文件留在本机：${withheld.join('、')}`)
      }
      for (const file of files) {
        // A file that can't be read counts as empty text and doesn't end the run.
        warnTraces(`技能「${name}」的 ${file}`, await readSmallFile(join(folder, file)).catch(() => ''))
      }
    }
    warnTraces('场所知识', claudeMd)
    // JSON escapes backslashes, so `C:\Data` stands here as `C:\\Data`; findOwnTraces looks for
    // folders in both forms.
    warnTraces('场所准则', JSON.stringify(directives))
    for (const server of servers) warnTraces(`工具服务「${server.name}」`, JSON.stringify(server))
    for (const employee of employees) warnTraces(`员工「${employee.name}」`, JSON.stringify(employee))
    const readiness = await buildReadinessReport(manifest, carried, {
      employeeIds: chosen.ids,
      projectName,
      sinceDays,
    })
    const manifestHash = fingerprintManifest(manifest)
    return { manifest, manifestHash, bundledSkills: carried.bundledSkills, warnings, readiness }
  }

  // resolveProject is handed out as well, because the caller needs the full path for a check
  // before distilling.
  return { distill, resolveProject }
}

/**
 * Compares by content when the folders differ. A folder that can't be hashed is represented by its
 * own path, which can't equal the other's, so the two count as different and the user is warned.
 */
async function isSameSkill(one: BundledSkill, other: BundledSkill): Promise<boolean> {
  if (one.sourceDir === other.sourceDir) return true
  const hashes = [one, other].map(({ sourceDir }) => directoryHash(sourceDir).catch(() => sourceDir))
  return new Set(await Promise.all(hashes)).size === 1
}

/**
 * The name in the profile goes before the one on the employee record. Fields without a value are
 * omitted.
 */
function toEmployee(
  { id, name, role, profile }: NonNullable<Awaited<ReturnType<Employees['getEmployee']>>>,
  directives: readonly { id: string; content: string }[],
  skills: SkillReference[],
): PlaybookEmployee {
  const { prompt, outputStyle } = recordOf(profile?.persona)
  // `inherit` names no model of its own, so it is left out below just like a missing one.
  const model = textOf(profile?.model)
  return {
    id,
    name: textOf(profile?.name) || name,
    ...(role && { role }),
    ...(textOf(prompt) && { personaPrompt: textOf(prompt) }),
    ...(textOf(outputStyle) && { outputStyle: textOf(outputStyle) }),
    ...(model && model !== 'inherit' && { model }),
    ...(directives.length > 0 && { directives: directives.map(({ id, content }) => ({ id, content })) }),
    ...(skills.length > 0 && { skills }),
  }
}

/**
 * Refusals share status 400 and are told apart by their code.
 */
const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 400 })
