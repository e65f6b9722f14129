import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import {
  type DeclarationNeeds,
  type ToolServerEntry,
  toMcpDeclaration,
} from '../distilling/toolServerDeclaration.ts'
import type { PlaybookTeaching, SkillReference } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { directoryHash } from '../release/directoryHash.ts'

type ById<Value> = Record<string, Value>

export interface ProjectedSkill {
  source: 'bundled' | 'pool'
  /** Null where its folder is missing. */
  hash: string | null
}

export interface ProjectedServer {
  type: string
  command?: string | undefined
  args?: string[] | undefined
  url?: string | undefined
  /** The names of what it has to be given, each as "true", so that they are compared one by one. */
  required: ById<true>
  /** What the playbook itself gives it. What people have typed in never stands here. */
  given: ById<string>
}

export interface ProjectedWorkspace {
  name: string
  displayName: string
  description: string
  claudeMd: string
  directives: ById<string>
  mcpServers: ById<ProjectedServer>
  skills: ById<ProjectedSkill>
  connectors: ById<true>
}

export interface ProjectedEmployee {
  name: string
  role: string
  personaPrompt: string
  outputStyle: string | null
  model: string
  directives: ById<string>
  skills: ById<ProjectedSkill>
}

/** A playbook, or what has become of it here, as a tree in which everything has a name by which it is found again. */
export interface Projection {
  workspaces: ById<ProjectedWorkspace>
  employees: ById<ProjectedEmployee>
  /** By the employee's id, "@" and the workspace's. */
  assignments: ById<true>
  teaching: PlaybookTeaching | Record<string, never>
}

export const assignmentKey = (employee: string, workspace: string): string => `${employee}@${workspace}`

/** What a release wants. */
export async function projectPlaybook(
  env: Pick<Environment, 'paths'>,
  needs: DeclarationNeeds,
  { dir, manifest }: Pick<PlaybookRecord, 'dir' | 'manifest'>,
): Promise<Projection> {
  const projectSkills = async (references: readonly SkillReference[] = []) => {
    const skills = references.map(async (reference) => {
      const { name } = reference
      const source = await sourceOf(dir, reference)
      const folder = source === 'bundled' ? join(dir, 'skills') : env.paths.getSystemSkillsDir()
      return [name, { source, hash: await directoryHash(join(folder, name)) }] as const
    })
    return Object.fromEntries(await Promise.all(skills))
  }

  const workspaces = manifest.workspaces.map(async (workspace) => [
    workspace.id,
    {
      name: workspace.name,
      displayName: toText(workspace.displayName) || workspace.name,
      description: toText(workspace.description),
      claudeMd: toText(workspace.claudeMd),
      directives: toDirectives(workspace.directives),
      mcpServers: Object.fromEntries(
        (workspace.mcpServers ?? []).map((server) => [
          server.name.trim(),
          projectServer(needs, server, { ...server.env, ...server.headers }),
        ]),
      ),
      skills: await projectSkills(workspace.skills),
      connectors: Object.fromEntries((workspace.connectors ?? []).map(({ key }) => [key, true as const])),
    },
  ])
  const employees = manifest.employees.map(async (employee) => [
    employee.id,
    {
      name: employee.name.trim(),
      role: toText(employee.role),
      personaPrompt: toText(employee.personaPrompt),
      outputStyle: employee.outputStyle || null,
      model: employee.model || 'inherit',
      directives: toDirectives(employee.directives),
      skills: await projectSkills(employee.skills),
    },
  ])
  return {
    workspaces: Object.fromEntries(await Promise.all(workspaces)),
    employees: Object.fromEntries(await Promise.all(employees)),
    assignments: Object.fromEntries(
      manifest.assignments.map(({ employee, workspace }) => [assignmentKey(employee, workspace), true]),
    ),
    teaching: manifest.teaching ?? {},
  }
}

/** One that says nothing is taken from the playbook's own folder, where that has it. */
export async function sourceOf(
  dir: string,
  { name, source }: SkillReference,
): Promise<ProjectedSkill['source']> {
  if (source) return source
  return (await pathExists(join(dir, 'skills', name, 'SKILL.md'))) ? 'bundled' : 'pool'
}

/** The same for a server in a manifest and for one at work, so that an untouched one shows no difference. */
export function projectServer(
  needs: DeclarationNeeds,
  entry: ToolServerEntry,
  given: Record<string, string>,
): ProjectedServer {
  const { name: _, envRequired = [], type, ...start } = toMcpDeclaration(needs, entry).declaration
  const required = Object.fromEntries(envRequired.map((key) => [key, true as const]))
  return { type: type!, ...start, required, given }
}

export const toText = (value: unknown): string =>
  typeof value === 'string' ? value.replaceAll('\r\n', '\n').trim() : ''

export const toDirectives = (
  entries: readonly { id: string; content: string }[] = [],
): Record<string, string> => Object.fromEntries(entries.map(({ id, content }) => [id, toText(content)]))
