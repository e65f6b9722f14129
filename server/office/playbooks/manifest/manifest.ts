import { z } from 'zod'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { SYSTEM_MCP_SERVER_NAMES } from '../../../base/tools/toolNames.ts'
import { firstVoyageFault } from './firstVoyage.ts'

const HASH_DIGITS = 16

/** Names things inside a playbook, and the folders that are made from it. */
export const slug = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/)
const skillName = z.string().regex(/^[a-zA-Z0-9-]{1,64}$/)
const filled = z.string().min(1)

/** Without a source, a skill that lies in the playbook's own folder is taken from there. */
const skillReference = z.object({ name: skillName, source: z.enum(['bundled', 'pool']).optional() })
const skillFile = z.object({ skill: skillName, path: filled })

const toolServer = z.object({
  name: filled,
  type: z.enum(['stdio', 'http', 'sse']).optional(),
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  env: z.record(z.string(), z.string()).optional(),
  headers: z.record(z.string(), z.string()).optional(),
  url: z.string().optional(),
  /** What the user has to fill in before it works. */
  envRequired: z.array(z.string()).optional(),
})

const workspace = z.object({
  id: slug,
  name: slug,
  displayName: z.string().optional(),
  description: z.string().optional(),
  claudeMd: z.string().optional(),
  directives: z
    .array(z.object({ id: slug, content: filled, owner: z.enum(['workspace', 'org']).optional() }))
    .optional(),
  mcpServers: z.array(toolServer).optional(),
  skills: z.array(skillReference).optional(),
  connectors: z.array(z.object({ key: z.string().min(1).max(64) })).optional(),
})

const employee = z.object({
  id: slug,
  name: z.string().min(1).max(64),
  role: z.string().optional(),
  personaPrompt: z.string().optional(),
  outputStyle: z.string().optional(),
  model: z.string().optional(),
  directives: z.array(z.object({ id: slug, content: filled })).optional(),
  skills: z.array(skillReference).optional(),
})

const firstTask = z.object({
  id: slug,
  label: z.string().min(1).max(8),
  pitch: z.string().min(1).max(40).optional(),
  /** The spotlight's, where nobody is named. */
  employee: slug.optional(),
  material: skillFile.optional(),
  instruction: z.string().min(1).max(600),
  improvements: z
    .array(z.object({ label: z.string().min(1).max(10), directive: z.string().min(1).max(200) }))
    .min(1)
    .max(3),
})

const teaching = z.object({
  teacher: slug.optional(),
  helloWorld: z.string().optional(),
  materials: z.array(skillFile).optional(),
  spotlight: slug.optional(),
  firstTasks: z.array(firstTask).min(1).max(4).optional(),
})

/**
 * What a playbook consists of. The cloud checks what it publishes against the same schema and takes the same hash of
 * it, so that nothing may be added here alone.
 */
const manifestSchema = z.object({
  meta: z.object({
    id: slug,
    name: filled,
    version: filled,
    description: z.string().optional(),
    author: z.string().optional(),
    tagline: z.string().min(1).max(60).optional(),
  }),
  workspaces: z.array(workspace).min(1),
  employees: z.array(employee).default([]),
  assignments: z.array(z.object({ employee: slug, workspace: slug })).default([]),
  teaching: teaching.optional(),
  release: z
    .object({
      onboarding: z.enum(['none', 'conversation', 'materials', 'tasks']),
      notes: filled,
      /** The fingerprint that a skill from the pool must have. */
      skillLocks: z.record(z.string(), z.string().regex(/^[0-9a-f]{64}$/)).optional(),
    })
    .optional(),
})

export type PlaybookManifest = z.infer<typeof manifestSchema>
export type PlaybookWorkspace = PlaybookManifest['workspaces'][number]
export type PlaybookEmployee = PlaybookManifest['employees'][number]
export type PlaybookAssignment = PlaybookManifest['assignments'][number]
export type FirstTaskDeclaration = z.infer<typeof firstTask>
export type PlaybookTeaching = NonNullable<PlaybookManifest['teaching']>
export type ToolServerDeclaration = z.infer<typeof toolServer>
export type SkillReference = z.infer<typeof skillReference>

/** The manifest without what nobody knows; fails with the first thing that is wrong with it. */
export function validatePlaybookManifest(raw: unknown): PlaybookManifest {
  const manifest = manifestSchema.parse(raw)
  const fault =
    repeatedId('工作空间', manifest.workspaces) ??
    repeatedId('员工', manifest.employees) ??
    assignmentFault(manifest) ??
    teacherFault(manifest) ??
    firstVoyageFault(manifest) ??
    toolServerFault(manifest)
  if (fault) throw new Error(fault)
  return manifest
}

/** The shape alone: what its parts demand of one another can't be said in it. */
export function buildPlaybookManifestJsonSchema(): Record<string, unknown> {
  const { $schema, ...shape } = z.toJSONSchema(manifestSchema, { io: 'input' })
  const $id = 'https://schemas.kavro.example/schemas/playbook-manifest.json'
  return { $schema, $id, title: 'Kavro 组织蓝图（playbook.json）', ...shape }
}

/** By this the content of a playbook is known, here and in the cloud. */
export function fingerprintManifest(manifest: PlaybookManifest): string {
  return contentHash(manifest).slice(0, HASH_DIGITS)
}

/** The transport of a tool server that may not say it. */
export const transportOf = ({ type, url }: Pick<ToolServerDeclaration, 'type' | 'url'>) =>
  type ?? (url ? 'http' : 'stdio')

function repeatedId(label: string, items: { id: string }[]): string | undefined {
  const repeated = items.find(({ id }, place) => items.findIndex((item) => item.id === id) !== place)
  return repeated && `${label} id 重复：${repeated.id}`
}

function assignmentFault({ employees, workspaces, assignments }: PlaybookManifest): string | undefined {
  for (const assignment of assignments) {
    if (!employees.some(({ id }) => id === assignment.employee)) {
      return `派驻引用了不存在的员工：${assignment.employee}`
    }
    if (!workspaces.some(({ id }) => id === assignment.workspace)) {
      return `派驻引用了不存在的工作空间：${assignment.workspace}`
    }
  }
}

function teacherFault({ employees, assignments, teaching }: PlaybookManifest): string | undefined {
  const teacher = teaching?.teacher
  if (!teacher) return
  if (!employees.some(({ id }) => id === teacher)) return `teaching.teacher 引用了不存在的员工：${teacher}`
  if (!assignments.some(({ employee }) => employee === teacher)) {
    return 'teaching.teacher 必须派驻到蓝图中的工作空间'
  }
}

function toolServerFault({ workspaces }: PlaybookManifest): string | undefined {
  for (const { id, mcpServers = [] } of workspaces) {
    for (const server of mcpServers) {
      const name = server.name.trim()
      const type = transportOf(server)
      if (SYSTEM_MCP_SERVER_NAMES.has(name)) {
        return `工作空间 ${id} 的 MCP 服务器名 "${name}" 是系统保留命名空间`
      }
      if (type === 'stdio' && !server.command) {
        return `工作空间 ${id} 的 stdio MCP 服务器 "${name}" 缺少 command`
      }
      if (type !== 'stdio' && !server.url) return `工作空间 ${id} 的 ${type} MCP 服务器 "${name}" 缺少 url`
    }
  }
}
