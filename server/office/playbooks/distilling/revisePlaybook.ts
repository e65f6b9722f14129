/*
 * Merges a manifest distilled from one workspace into the playbook it came from, leaving the other
 * workspaces as they were. Ownership, id, version and the mapping of the workspace are checked
 * first, and each failure is thrown before anything is merged. The saved state then serves twice:
 * it translates local ids back into those of the playbook, and it tells what was removed from what
 * had never arrived. The merged manifest is validated before its hash is taken and its remaining
 * skills are looked up. Nothing is written here; the caller gets the result.
 */
import { join } from 'node:path'
import { AppError } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import {
  fingerprintManifest,
  type PlaybookManifest,
  type PlaybookWorkspace,
  validatePlaybookManifest,
} from '../manifest/manifest.ts'
import type { PlaybookLibrary } from '../manifest/playbookLibrary.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { findSkillSource } from '../release/validateRelease.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import type { BundledSkill } from './carriedSkills.ts'
import type { DistilledPlaybook } from './distillWorkspace.ts'

export interface RevisedPlaybook extends DistilledPlaybook {
  /** By these a publication finds the entry that it renews. */
  baseCatalogId: string | null
  /**
   * Null, like the id above, when the base has no cloud record or that record lacks the value.
   */
  baseOwnerCompanyId: string | null
}

export interface RevisingNeeds {
  connectors: Pick<Connectors, 'listConnectorAvailability'>
  identity: Pick<Identity, 'resolveBoundIdentity'>
}

interface RevisingParts {
  library: Pick<PlaybookLibrary, 'loadPlaybook'>
  markers: Pick<WorkspaceMarkers, 'readPlaybookMarker'>
  states: Pick<PlaybookStates, 'loadState'>
}

/** Makes a new version of a playbook out of what one of its workspaces has become. */
export function createRevising(needs: RevisingNeeds, { library, markers, states }: RevisingParts) {
  /** What the platform publishes for everybody is not the organisation's to publish. */
  function isOwn({ source, cloud }: PlaybookRecord): boolean {
    // Only playbooks from the cloud can belong to somebody else.
    if (source !== 'cloud') return true
    const owner = needs.identity.resolveBoundIdentity()
    // All three must hold: the record names an owning company, an identity is bound here, and both
    // belong to the same organisation. Without a bound identity every cloud playbook is refused.
    return Boolean(cloud?.owner_company_id) && owner !== null && cloud?.orgId === owner.orgId
  }

  return {
    async assertPrivatePracticeSource(workspacePath: string): Promise<void> {
      const marker = await markers.readPlaybookMarker(workspacePath)
      // A workspace without a marker, or with one of another source, passes without the library
      // being asked.
      if (marker?.source !== 'cloud') return
      if (isOwn(await library.loadPlaybook(marker.playbookId))) return
      throw refusal('平台蓝图的实践改进请提交给平台维护者，不能改名上传为本企业蓝图')
    },

    async revisePlaybookFromPractice({
      base,
      distilled,
      workspaceId,
      teaching = false,
    }: {
      base: PlaybookRecord
      distilled: DistilledPlaybook
      workspaceId: string
      /** Whether the new one also says who teaches newcomers. */
      teaching?: boolean
    }): Promise<RevisedPlaybook> {
      if (!isOwn(base)) {
        throw refusal('平台蓝图不能由企业修订；请提交改进建议。本企业修订必须来自当前企业的私有蓝图')
      }
      const { meta } = distilled.manifest
      // The version only has to differ. Whether it is higher isn't checked here.
      if (meta.id !== base.id || meta.version === base.manifest.meta.version) {
        throw refusal('修订必须保留蓝图 id 并使用新版本号')
      }
      const { workspaces, employees, steps } = await states.loadState(base.id)
      // The caller may name the workspace by project name, project id or path. What is found is
      // its id within the playbook, under which the steps and the original are looked up.
      const [slug] =
        Object.entries(workspaces).find(([, { projectName, projectId, workspacePath }]) =>
          [projectName, projectId, workspacePath].includes(workspaceId),
        ) ?? []
      if (!slug) throw refusal('所选工作空间没有这份蓝图的可信对象映射，不能覆盖原版')
      const original = base.manifest.workspaces.find(({ id }) => id === slug)
      if (!original) throw refusal('原版中已没有这个工作空间，请先核对基线')
      const available = await needs.connectors.listConnectorAvailability()
      const alwaysOn = available.flatMap(({ instanceId, metadata }) =>
        metadata.activation === 'always' ? instanceId : [],
      )
      // Steps are keyed by kind, workspace and name, such as 'mcp:front:crm'. A part without a
      // step counts as left out only if it is a connector that is always on.
      const isLeftOut: IsLeftOut = (kind, name) =>
        steps[`${kind}:${slug}:${name}`]?.status === 'skipped' ||
        (kind === 'connector' && alwaysOn.includes(name))

      // The state leads from playbook id to local id, and here it is turned round: clerk with
      // emp-7 becomes emp-7 with clerk.
      const slugs = new Map(Object.entries(employees).map(([employee, id]) => [id, employee]))
      const manifest = validatePlaybookManifest(
        merge(base.manifest, distilled.manifest, { original, isLeftOut, slugs, teaching }),
      )
      // Skills that were just distilled go first, and are handed over so that an older one of the
      // same name isn't added again.
      const bundledSkills = [
        ...distilled.bundledSkills,
        ...(await findKeptSkills(manifest, base.dir, distilled.bundledSkills)),
      ]
      // The manifest and its hash must replace those of the distilled playbook, which know only
      // the one workspace.
      return {
        ...distilled,
        manifest,
        manifestHash: fingerprintManifest(manifest),
        bundledSkills,
        baseCatalogId: base.cloud?.catalog_id ?? null,
        baseOwnerCompanyId: base.cloud?.owner_company_id ?? null,
        warnings: [
          ...distilled.warnings,
          '未选中的工作空间与岗位保持原版；共享岗位与同名捆绑技能的变化会影响所有引用位置，请核对完整差异。',
        ],
      }
    },
  }
}

/**
 * Whether it has never come here, for want of a key or of a grant, or needn't be activated: nobody has decided against it.
 */
type IsLeftOut = (kind: 'connector' | 'mcp', name: string) => boolean

function merge(
  base: PlaybookManifest,
  practised: PlaybookManifest,
  {
    original,
    isLeftOut,
    slugs,
    teaching,
  }: {
    original: PlaybookWorkspace
    isLeftOut: IsLeftOut
    slugs: ReadonlyMap<string, string>
    teaching: boolean
  },
): PlaybookManifest {
  // An id without an entry belongs to somebody who joined later, and stays as it is.
  const slugOf = (id: string) => slugs.get(id) ?? id
  // Only the first practised workspace is used. The cast asserts that there is one.
  const [workspace] = practised.workspaces as [PlaybookWorkspace]
  const renewed = practised.employees.map((employee) => ({ ...employee, id: slugOf(employee.id) }))
  // Matching works only after the ids were translated. From a base with a and b and a practice
  // with b and c come a as it was, b renewed, and c at the end.
  const kept = base.employees.map((employee) => renewed.find(({ id }) => id === employee.id) ?? employee)
  const added = renewed.filter(({ id }) => !base.employees.some((employee) => employee.id === id))
  // If nothing is taken from the practice, the teaching of the base stays, because the base is
  // spread first.
  const taught = teaching ? practised.teaching : undefined
  // Assignments of this workspace are replaced as a whole. An employee who left it loses the
  // assignment but stays in the playbook, as other workspaces may need them.
  return {
    ...base,
    meta: { ...base.meta, ...practised.meta },
    workspaces: base.workspaces.map((each) =>
      each.id === original.id ? renewWorkspace(original, workspace, isLeftOut) : each,
    ),
    employees: [...kept, ...added],
    assignments: [
      ...base.assignments.filter((assignment) => assignment.workspace !== original.id),
      ...practised.assignments.map(({ employee }) => ({
        employee: slugOf(employee),
        workspace: original.id,
      })),
    ],
    ...(taught && {
      teaching: { ...taught, ...(taught.teacher && { teacher: slugOf(taught.teacher) }) },
    }),
  }
}

/** What the playbook itself had given a tool server is no secret, and needn't be asked for everywhere. */
function renewWorkspace(
  original: PlaybookWorkspace,
  practised: PlaybookWorkspace,
  isLeftOut: IsLeftOut,
): PlaybookWorkspace {
  // Names are trimmed on the side of the original, so that stray spaces there don't hide a match.
  const servers = (practised.mcpServers ?? []).map((server) => {
    const { env, headers } =
      original.mcpServers?.find(({ name }) => name.trim() === server.name) ?? ({} as typeof server)
    const stillAsked = (values: Record<string, string> = {}) => {
      // A value returns only while its key is still required. If the original gave REGION and OLD
      // and only REGION is asked for, OLD is gone.
      const left = Object.entries(values).filter(([key]) => server.envRequired?.includes(key))
      // Undefined instead of an empty object, so that the server gets no empty env or headers.
      return left.length > 0 ? Object.fromEntries(left) : undefined
    }
    const [given, sent] = [stillAsked(env), stillAsked(headers)]
    return { ...server, ...(given && { env: given }), ...(sent && { headers: sent }) }
  })
  const connectors = practised.connectors ?? []
  // Brings back what never arrived, unless the practice already declares a server of that name,
  // which would otherwise stand there twice.
  const missingServers = (original.mcpServers ?? []).filter(
    ({ name }) => isLeftOut('mcp', name) && !servers.some((server) => server.name === name.trim()),
  )
  const missingConnectors = (original.connectors ?? []).filter(
    ({ key }) => isLeftOut('connector', key) && !connectors.some((connector) => connector.key === key),
  )
  // Id and name stay those of the original, because assignments and saved steps refer to the id.
  return {
    ...practised,
    id: original.id,
    name: original.name,
    mcpServers: [...servers, ...missingServers],
    connectors: [...connectors, ...missingConnectors],
  }
}

/** What the untouched parts carry along. */
async function findKeptSkills(
  manifest: PlaybookManifest,
  dir: string,
  carried: readonly BundledSkill[],
): Promise<BundledSkill[]> {
  const kept = new Map<string, BundledSkill>()
  // Workspaces come before employees, so a skill that both refer to is listed with the workspace
  // as its owner.
  const holders = [
    ...manifest.workspaces.map((each) => ({ axis: 'workspace' as const, each })),
    ...manifest.employees.map((each) => ({ axis: 'employee' as const, each })),
  ]
  for (const { axis, each } of holders) {
    for (const reference of each.skills ?? []) {
      const { name, source } = reference
      // Skills from the pool aren't bundled, and a name that is already covered needs no second
      // copy.
      if (source === 'pool' || kept.has(name) || carried.some((skill) => skill.name === name)) continue
      const found = await findSkillSource(reference, dir, {})
      if (found.source !== 'bundled') continue
      // The files are taken from the folder of the base, as the practice didn't supply them.
      kept.set(name, { name, axis, owner: each.name, sourceDir: join(dir, 'skills', name) })
    }
  }
  return [...kept.values()]
}

/**
 * All refusals here share one code and status, so only the message tells them apart.
 */
const refusal = (message: string) => new AppError('PLAYBOOK_NOT_OWN', message, { statusCode: 403 })
