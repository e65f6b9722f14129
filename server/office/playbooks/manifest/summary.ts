/*
 * Reduces playbook records to the plain data that lists and previews need, and counts to a phrase.
 * A valid playbook gets its counts and teaching from its manifest, an invalid one just its place
 * and error. Missing optional values become null, an empty text or zero.
 */
import type { PlaybookManifest } from './manifest.ts'
import type { AnyPlaybook } from './playbookRecords.ts'

export interface PlaybookCounts {
  workspaces: number
  employees: number
  assignments: number
  skills: number
  mcpServers: number
  connectors: number
}

/**
 * Leaves out the folder's path and the cloud marker, so neither reaches a summary.
 */
interface PlaybookPlace
  extends Pick<AnyPlaybook, 'id' | 'source' | 'locked' | 'shadows' | 'shadowedBy' | 'shadowedReason'> {
  managedBy?: string
}

/** A playbook as lists and previews show it. */
export function summarizePlaybook(playbook: AnyPlaybook) {
  const { id, source, locked, shadows, shadowedBy, shadowedReason } = playbook
  // For cloud playbooks `locked` is always a boolean, false without a marker; the others have no
  // such field. `shadowedReason` is set together with `shadowedBy`, which the assertion relies on.
  const place: PlaybookPlace = {
    id,
    source,
    ...(source === 'cloud' && { managedBy: 'kavro-cloud', locked: locked === true }),
    ...(shadowedBy && { shadowedBy, shadowedReason: shadowedReason! }),
    ...(shadows && { shadows }),
  }
  if (!playbook.valid) return { ...place, valid: false as const, error: playbook.error }
  const { manifest, manifestHash } = playbook
  const { name, version, description = '', tagline = null } = manifest.meta
  return {
    ...place,
    name,
    version,
    description,
    manifestHash,
    valid: true as const,
    counts: countParts(manifest),
    tagline,
    teaching: summarizeTeaching(manifest),
  }
}

export function countParts({ workspaces, employees, assignments }: PlaybookManifest): PlaybookCounts {
  // Adds up lengths, not distinct names: a skill given to a workspace and to an employee counts
  // twice, and a list left out counts as zero.
  const total = (lists: (readonly unknown[] | undefined)[]) =>
    lists.reduce((sum, list) => sum + (list?.length ?? 0), 0)
  return {
    workspaces: workspaces.length,
    employees: employees.length,
    assignments: assignments.length,
    skills: total([...workspaces, ...employees].map(({ skills }) => skills)),
    mcpServers: total(workspaces.map(({ mcpServers }) => mcpServers)),
    connectors: total(workspaces.map(({ connectors }) => connectors)),
  }
}

function summarizeTeaching({ teaching }: PlaybookManifest) {
  if (!teaching) return null
  // Tasks without an employee are shown with the spotlight, the same fallback that validation
  // uses.
  const { teacher = null, spotlight = null, firstTasks = [] } = teaching
  return {
    teacher,
    spotlight,
    firstTasks: firstTasks.map(({ id, label, pitch = null, employee }) => ({
      id,
      label,
      pitch,
      employee: employee ?? spotlight,
    })),
  }
}

/**
 * The order here is the order in the phrase; assignments have no unit and aren't mentioned.
 */
const UNITS: readonly [keyof PlaybookCounts, string][] = [
  ['workspaces', '个工作空间'],
  ['employees', '位数字员工'],
  ['skills', '个技能'],
  ['connectors', '个企业连接器'],
  ['mcpServers', '项 MCP 配置'],
]

/** In one phrase, for people. */
export function describePlaybookScale(counts: Partial<PlaybookCounts>): string {
  // A count of zero gives an empty array, which flatMap drops.
  const parts = UNITS.flatMap(([name, unit]) => ((counts[name] ?? 0) > 0 ? `${counts[name]} ${unit}` : []))
  // Taking the last part out lets 与 join it to the rest: of three parts, two are joined by 、 and
  // the third follows 与. A single part leaves the rest empty and stands alone; none gives an empty
  // text.
  const last = parts.pop() ?? ''
  return parts.length > 0 ? `${parts.join('、')}与 ${last}` : last
}
