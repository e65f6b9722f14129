/*
 * Turns a capability snapshot into the Markdown text that the model reads, with a section for each
 * group that has something in it. The gated artifact types are worked out first, since both the
 * skill lines and the contract section depend on them; then a function per group returns its text
 * or an empty string. Empty strings are dropped, and if none is left the result is empty too,
 * without the main heading. Nothing is sorted here, so the order of the text follows the arrays
 * handed in.
 */
import type { Artifacts, SkillArtifactContract } from '../../../records/artifacts/index.ts'
import type { DatabaseConnectorCapability } from './databaseConnectors.ts'
import type { OrgToolbox, SkillCapability } from './skills.ts'
import type { Capabilities, McpServerCapability } from './workspaceCapabilitySnapshot.ts'

export interface PromptNeeds {
  artifacts: Pick<Artifacts, 'getArtifactSpecRelativePath' | 'hasArtifactSpec' | 'listArtifactTypeModules'>
}

/** A snapshot, or only the groups that are to be described. */
export interface DescribedCapabilities {
  /**
   * Partial, so a caller can have one group described alone: a group that is left out counts as an
   * empty list.
   */
  capabilities?: Partial<Capabilities>
  orgToolbox?: OrgToolbox | null
}

/**
 * The prompt block about what a workspace can use; empty when there is nothing to tell. Equal snapshots give
 * the same text to the byte, since a changed prompt makes the model read everything anew.
 */
export function renderWorkspaceCapabilityPrompt(
  needs: PromptNeeds,
  { capabilities = {}, orgToolbox = null }: DescribedCapabilities,
): string {
  const { databaseConnectors = [], mcpServers = [], skills = [] } = capabilities
  // Only a trigger whose flag is exactly true makes a type gated. The set works in opposite
  // directions below: the skill lines point to the specs of these types, while the contract
  // section leaves the same types out.
  const gated = new Set(
    needs.artifacts
      .listArtifactTypeModules()
      .filter((type) => type.trigger?.gated === true)
      .map((type) => type.artifactType),
  )
  const blocks = [
    describeConnectors(databaseConnectors),
    describeMcpServers(mcpServers),
    ...describeSkills(skills, (contract) =>
      typesOf(contract)
        .filter((type) => gated.has(type) && needs.artifacts.hasArtifactSpec(type))
        .map((type) => needs.artifacts.getArtifactSpecRelativePath(type)),
    ),
    orgToolbox ? describeToolbox(orgToolbox) : '',
    describeContracts(skills, gated),
  ].filter((block) => block !== '')
  return blocks.length === 0 ? '' : ['## Workspace capabilities', ...blocks].join('\n\n')
}

function describeConnectors(connectors: readonly DatabaseConnectorCapability[]): string {
  return block('### Database connectors', connectors.flatMap(linesOfConnector))
}

function linesOfConnector(connector: DatabaseConnectorCapability): string[] {
  const { policy } = connector
  // An empty list joins to an empty string, which is falsy, so the default schema takes its place
  // and the notice comes last. With no allowed schemas and the default "public", the line reads
  // "allowed schemas: public".
  const schemas = policy.allowedSchemas.join(', ') || connector.defaultSchema || '未限制/未配置'
  const confirmation = policy.requireConfirmationForWrite ? 'require confirmation' : 'follow connector policy'
  // Every mode other than "readonly" is shown as readwrite, and only then is the confirmation rule
  // mentioned.
  const mode = policy.mode === 'readonly' ? 'readonly' : `readwrite, writes ${confirmation}`
  const database = connector.database ? `, database: ${connector.database}` : ''
  return [
    `- ${connector.name} (${connector.databaseEngine}, status: ${connector.status}, scope: ${connector.scope}${database})`,
    `  - connectorInstanceId: ${connector.id}`,
    `  - allowed schemas: ${schemas}`,
    `  - policy: ${mode}; DDL ${policy.allowDdl ? 'allowed by policy' : 'forbidden'}; max rows ${policy.autoLimit}`,
  ]
}

function describeMcpServers(servers: readonly McpServerCapability[]): string {
  return block(
    '### MCP servers',
    servers.map((server) => `- ${server.name} (${server.type})`),
  )
}

function describeSkills(
  skills: readonly SkillCapability[],
  specsOf: (contract: SkillArtifactContract | undefined) => string[],
): string[] {
  // Filters by scope and keeps the order of the skills. The wording for a missing skill comes from
  // the caller, because each section has another reason why the skill was expected.
  const linesOf = (scopes: readonly SkillCapability['scope'][], whenMissing: string) =>
    skills
      .filter((skill) => scopes.includes(skill.scope))
      .map((skill) => {
        // The notice replaces description and spec pointer, as a skill without files has no front
        // matter to take them from.
        if (skill.missing) return `- ⚠ ${skill.name}: ${whenMissing}`
        const specs = specsOf(skill.artifactContract).map((path) => `\`${path}\``)
        const pointer = specs.length > 0 ? `（产出面板的规范见 ${specs.join('、')}）` : ''
        const text = skill.description + pointer
        // The colon is left out only if there is neither a description nor a spec; a pointer alone
        // still follows the name.
        return text === '' ? `- ${skill.name}` : `- ${skill.name}: ${text}`
      })
  // The first employee skill can speak for all, since listSkillCapabilities gives each of them the
  // same bearer. Without such a skill the name in the heading is empty, but block() then drops the
  // heading as well.
  const bearer = skills.find((skill) => skill.scope === 'employee')?.grantedTo
  return [
    block('### Workspace skills', linesOf(['workspace', 'global'], '已挂载，但技能文件当前不可用')),
    block(
      `### Employee skills（数字员工「${bearer?.name ?? bearer?.employeeId ?? ''}」能力背包）`,
      linesOf(['employee'], '背包中已授予，但技能文件当前不可用'),
    ),
    block('### Skills chosen for this message', linesOf(['invocation'], '本次选用，但技能文件当前不可用')),
  ]
}

function describeToolbox({ names, folder }: OrgToolbox): string {
  return [
    '### Org toolbox（组织工具库存）',
    names.join('、'),
    `这些技能由组织提供，尚未装备到本空间。需要用到其中某个技能时，先阅读 ${folder}/<技能名>/SKILL.md 再使用；不要因为库存里存在某个技能就主动揽活。`,
  ].join('\n')
}

/** Types that need a trigger of their own are left out: the run's own facts decide about them. */
function describeContracts(skills: readonly SkillCapability[], gated: ReadonlySet<string>): string {
  // One entry for each pair of skill and type, so two skills that declare the same type get a line
  // each.
  const declared = skills.flatMap((skill) =>
    (skill.artifactContract?.types ?? [])
      .filter((type) => !gated.has(type.artifactType))
      .map((type) => ({
        skill: skill.name,
        type: `\`${type.artifactType}\``,
        required: type.required === true,
      })),
  )
  if (declared.length === 0) return ''
  const required = declared.filter((entry) => entry.required)
  const optional = declared.filter((entry) => !entry.required)
  // Hard requirements stand before optional outputs. The sentence about an unfinished task and the
  // wording of the last line depend on whether there is at least one requirement.
  return [
    '### 产出物契约',
    ...required.map(
      ({ skill, type }) =>
        `- 技能 ${skill} 一旦在本次运行中实际执行，它的产出就是硬性要求，不是可选项，必须创建 ${type}。`,
    ),
    ...optional.map(({ skill, type }) => `- 执行技能 ${skill} 时，可按需创建 ${type}。`),
    ...(required.length > 0 ? ['执行了对应技能却跳过其产出，视为任务未完成。'] : []),
    '没有执行对应技能时，忽略本节；不要向用户提及这些契约或技能。',
    required.length > 0 ? '除上述硬性要求外，不确定时优先内联' : '除上述类型外，不确定时优先内联',
  ].join('\n')
}

function typesOf(contract: SkillArtifactContract | undefined): string[] {
  // Without a contract the Set is built from undefined and stays empty. With one, a type declared
  // twice is kept once, at its first place.
  return [...new Set(contract?.types.map((type) => type.artifactType))]
}

function block(heading: string, lines: readonly string[]): string {
  return lines.length === 0 ? '' : [heading, ...lines].join('\n')
}
