/*
 * Collects what stands in the way of an update and returns it as sentences for the user.
 * `findGaps` begins with the issues of the release check, then goes through references,
 * workspaces, employees and finally each change, while `findLosses` looks just at tool servers
 * that would be removed. Both work from a wish, which sets what the release declares beside what
 * would be reached once people's own settings are kept. Where a dry run of a change throws, its
 * message becomes a gap. An empty list means that nothing was found.
 */
import { join } from 'node:path'
import { isAssistantsWorkspaceName } from '../../../../contracts/assistantName.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import { ownEntry } from '../../assistant/organisation/registry.ts'
import type { Employees } from '../../employees/index.ts'
import type { WorkspaceParts, WorkspaceToolServer } from '../distilling/workspaceParts.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { directoryHash } from '../release/directoryHash.ts'
import { validatePlaybookRelease } from '../release/validateRelease.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import { directiveChanges } from './directiveChanges.ts'
import { type PlaybookChange, pathParts } from './mergePlaybook.ts'
import type { ProjectedEmployee, ProjectedWorkspace, Projection } from './projection.ts'

export interface GapsNeeds {
  connectors: Pick<Connectors, 'listConnectorAvailability'>
  employees: Pick<Employees, 'getEmployee' | 'previewDirectiveChanges' | 'readDirectiveEntries'> & {
    workspaceBehaviorService: Pick<Employees['workspaceBehaviorService'], 'previewChanges' | 'readDirectives'>
  }
}

interface Wish {
  record: PlaybookRecord
  /** What the release says of it. */
  target: Projection
  /** How things would be then, with what people keep. */
  reached: Projection
  /**
   * Leads from the slugs of the projection to what exists here: the paths of workspaces and the
   * ids of employees.
   */
  state: InstantiationState
  changes: readonly PlaybookChange[]
  /** The fingerprints of all skills that releases have brought. */
  releasedSkills: readonly string[]
}

export type Gaps = ReturnType<typeof createGaps>

/** What is in the way of an update, in words for the user. */
export function createGaps(
  { paths }: Pick<Environment, 'paths'>,
  needs: GapsNeeds,
  { listWorkspaceServers }: Pick<WorkspaceParts, 'listWorkspaceServers'>,
) {
  // Goes by the reached workspace, but checks connectors, servers and skills just where the
  // release declares them too. A workspace that the release doesn't have belongs to people, and
  // yields no gaps.
  async function gapsOfWorkspace(
    slug: string,
    workspace: ProjectedWorkspace,
    { target, state, changes }: Wish,
    availability: ReadonlySet<string>,
  ): Promise<string[]> {
    const declared = ownEntry(target.workspaces, slug)
    if (!declared) return []
    const gaps: string[] = []
    // The path has to match exactly. The merge goes down into a workspace that is there on all
    // sides, so a change at the workspace itself means that it comes as a whole.
    const isNew = changes.some(({ path }) => path === `/workspaces/${slug}`)
    const mapping = ownEntry(state.workspaces, slug)
    if ([workspace.name, workspace.displayName].some(isAssistantsWorkspaceName)) {
      gaps.push(`工作空间「${workspace.displayName}」与助手自己的工作空间同名，不能这样命名`)
    }
    if (isNew && mapping?.lifecycle === 'archived') {
      gaps.push(`工作空间「${workspace.displayName}」已归档，请先恢复它`)
    }
    for (const key of Object.keys(workspace.connectors)) {
      if (Object.hasOwn(declared.connectors, key) && !availability.has(key)) gaps.push(`连接器未授权: ${key}`)
    }
    // Nobody can have given anything to the tool servers of a workspace that isn't there yet: they wait for it then.
    const registered = isNew || !mapping ? null : await listWorkspaceServers(mapping.workspacePath)
    for (const [name, { required, given }] of Object.entries(workspace.mcpServers)) {
      if (!registered || !Object.hasOwn(declared.mcpServers, name)) continue
      const { env, headers } = registered.find((server) => server.name.trim() === name) ?? {}
      // What is registered wins over what the projection has, and an empty value counts as
      // missing. With TOKEN and URL required, URL given and nothing registered, the one gap names
      // TOKEN.
      const held = { ...given, ...env, ...headers }
      const missing = Object.keys(required).filter((key) => !ownEntry(held, key))
      gaps.push(...missing.map((key) => `待接线: ${name}.${key}`))
    }
    for (const [name, { hash }] of Object.entries(workspace.skills)) {
      if (Object.hasOwn(declared.skills, name) && !hash) gaps.push(`技能缺失: ${name}`)
    }
    // A new workspace is passed over, as there are no directives at its path yet against which a
    // preview could compare.
    if (mapping && !isNew && changes.some(({ path }) => path.startsWith(`/workspaces/${slug}/directives`))) {
      gaps.push(
        ...(await faultOf(async () => {
          const { workspacePath } = mapping
          const { entries } = await needs.employees.workspaceBehaviorService.readDirectives(workspacePath)
          const rules = directiveChanges(entries, workspace.directives)
          if (rules.length === 0) return
          await needs.employees.workspaceBehaviorService.previewChanges({ workspacePath, changes: rules })
        })),
      )
    }
    return gaps
  }

  // Missing skills are reported even for an employee who isn't here yet. The checks after that
  // need an id and at least one change that touches the employee.
  async function gapsOfEmployee(
    slug: string,
    employee: ProjectedEmployee,
    { target, state, changes }: Wish,
  ): Promise<string[]> {
    const declared = ownEntry(target.employees, slug)
    const missing = Object.entries(employee.skills).filter(
      ([name, { hash }]) => declared && Object.hasOwn(declared.skills, name) && !hash,
    )
    const gaps = missing.map(([name]) => `员工技能缺失: ${name}`)
    const id = ownEntry(state.employees, slug)
    // The slash at the end lets `/employees/ann` and `/employees/ann/skills/x` match the slug
    // `ann`, but keeps `/employees/anna` out.
    const touching = changes.filter(({ path }) => `${path}/`.startsWith(`/employees/${slug}/`))
    if (!id || touching.length === 0) return gaps
    const present = await needs.employees.getEmployee(id)
    // Assignments name their workspace by `workspaceId`, which is compared with the `projectName`
    // of this playbook's workspaces. An active assignment to any other one means that changing the
    // employee would reach beyond the playbook.
    const own = new Set(Object.values(state.workspaces).map(({ projectName }) => projectName))
    const isElsewhere = present?.assignments.some(
      ({ status, workspaceId }) => status === 'active' && !own.has(workspaceId),
    )
    if (isElsewhere) gaps.push(`员工 ${present!.name} 还在其他工作空间使用，需要先协调共享配置`)
    if (touching.some(({ path }) => path.startsWith(`/employees/${slug}/directives`))) {
      gaps.push(
        ...(await faultOf(async () => {
          // The rules are worked out from the entries as they are now. Without a difference there
          // is nothing to preview, and so no gap.
          const rules = directiveChanges(await needs.employees.readDirectiveEntries(id), employee.directives)
          if (rules.length > 0) await needs.employees.previewDirectiveChanges(id, rules)
        })),
      )
    }
    return gaps
  }

  // Gives null where nothing is in the way. A path such as `/workspaces/desk/skills/review` falls
  // into kind, owner, field and name; a change to a whole workspace or employee has just the first
  // two and ends at the first check.
  async function gapOfChange(change: PlaybookChange, { state, target, releasedSkills }: Wish) {
    const [kind, owner, field, name] = pathParts(change.path) as [string, string, string?, string?]
    if (!name) return null
    if (kind === 'workspaces') {
      const mapping = ownEntry(state.workspaces, owner)
      if (!mapping) return null
      if (field === 'mcpServers') return gapOfServer(change, mapping.workspacePath, name)
      if (field !== 'skills' || change.kind !== 'add') return null
      const folder = join(mapping.workspacePath, '.claude', 'skills', name)
      // A folder that can't be read counts as taken: the word equals no fingerprint, so it is
      // reported instead of being written over.
      const present = await directoryHash(folder).catch(() => 'unreadable')
      const wanted = ownEntry(ownEntry(target.workspaces, owner)?.skills ?? {}, name)?.hash
      // The name is free if nothing is there, if the wanted content is there already, or if the
      // content came from a release and isn't somebody's own work.
      const isFree = !present || present === wanted || releasedSkills.includes(present)
      return isFree ? null : `工作空间里已有另一个同名技能「${name}」，内容与蓝图不同：请先改名或移走它`
    }
    if (kind !== 'employees' || field !== 'skills' || change.kind === 'remove') return null
    const wanted = ownEntry(ownEntry(target.employees, owner)?.skills ?? {}, name)?.hash
    const pooled = await directoryHash(join(paths.getSystemSkillsDir(), name))
    // Both fingerprints are needed for a difference. If the skill isn't in the shared directory
    // yet, or the release has no fingerprint for it, this check reports nothing.
    const isOther = wanted && pooled && wanted !== pooled
    return isOther ? `共享技能 ${name} 内容不同，请通过技能目录发布新名称/版本后引用` : null
  }

  /** What people have typed in for a tool server is nowhere else. */
  async function gapOfServer({ path, kind, before }: PlaybookChange, workspacePath: string, name: string) {
    // Four names, as in `/workspaces/desk/mcpServers/mail`, stand for the server itself. Longer
    // paths change something within it and don't take it away.
    const isWhole = pathParts(path).length === 4
    if (kind !== 'remove' || !isWhole) return null
    const present = (await listWorkspaceServers(workspacePath)).find((server) => server.name.trim() === name)
    const given = (before as ProjectedWorkspace['mcpServers'][string] | null)?.given ?? {}
    if (!present || !holdsOwnValue(present, given)) return null
    return `MCP ${name} 带有本地凭据，请先独立迁移接线信息再移除`
  }

  return {
    /** What only concerns what people have, also where an update is taken back. */
    findLosses: async (wish: Wish): Promise<string[]> => {
      // Filters by path first, so that of all the checks in `gapOfChange` just the one for tool
      // servers can apply. The checks run side by side, but the results keep the order of the
      // changes.
      const losses = await Promise.all(
        wish.changes
          .filter(({ path, kind }) => kind === 'remove' && path.includes('/mcpServers/'))
          .map((change) => gapOfChange(change, wish)),
      )
      return [...new Set(losses.filter((gap) => gap !== null))]
    },

    // The steps run one after the other, so the gaps come in a steady order. The same sentence can
    // arise more than once, for example from two workspaces lacking one connector, and is kept
    // once.
    async findGaps(wish: Wish): Promise<string[]> {
      const { record, reached, changes } = wish
      const { issues } = await validatePlaybookRelease(record, {
        poolDirectory: paths.getSystemSkillsDir(),
        strict: false,
      })
      const gaps = [...issues]
      // The key of an assignment is `employee@workspace`. For `ann@desk` both `ann` and `desk`
      // must still be there in the reached state, or the assignment would point at nothing.
      for (const key of Object.keys(reached.assignments)) {
        const [employee, workspace] = key.split('@') as [string, string]
        const isWhole =
          Object.hasOwn(reached.employees, employee) && Object.hasOwn(reached.workspaces, workspace)
        if (!isWhole) gaps.push(`派驻引用缺失: ${key}`)
      }
      const { teacher } = reached.teaching
      if (teacher && !Object.hasOwn(reached.employees, teacher)) gaps.push('导师引用缺失')
      const available = await needs.connectors.listConnectorAvailability()
      const availability = new Set(available.map(({ instanceId }) => instanceId))
      for (const [slug, workspace] of Object.entries(reached.workspaces)) {
        gaps.push(...(await gapsOfWorkspace(slug, workspace, wish, availability)))
      }
      for (const [slug, employee] of Object.entries(reached.employees)) {
        gaps.push(...(await gapsOfEmployee(slug, employee, wish)))
      }
      // The empty string stands in for null here, and the filter below takes it out again.
      for (const change of changes) gaps.push((await gapOfChange(change, wish)) ?? '')
      return [...new Set(gaps.filter((gap) => gap !== ''))]
    },
  }
}

/**
 * True as soon as one registered value that isn't empty differs from the given one. TOKEN `abc`
 * with nothing given is a person's own value; with `abc` given as well, it is not.
 */
function holdsOwnValue({ env, headers }: WorkspaceToolServer, given: Record<string, string>): boolean {
  return Object.entries({ ...env, ...headers }).some(
    ([key, value]) => value && ownEntry(given, key) !== value,
  )
}

/** Where the change itself would fail, it says why before it begins. */
async function faultOf(preview: () => Promise<unknown>): Promise<string[]> {
  try {
    await preview()
    return []
  } catch (error) {
    return [messageOf(error)]
  }
}
