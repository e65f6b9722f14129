/*
 * Prepares what the user gets once a playbook has been applied: the handoff to a teacher, and the
 * notes for the assistant to say. The handoff is built from the instantiation state together with
 * the current projection, and it then decides which opening note fits. Neither function changes
 * what it is given.
 */
import { join } from 'node:path'
import type { PlaybookManifest, PlaybookTeaching } from '../manifest/manifest.ts'
import type { InstantiationState, PlaybookHandoff } from '../state/instantiationState.ts'
import { assignmentKey, type Projection } from '../updates/projection.ts'

/** Who teaches newcomers, and where; null when nobody does, or when the teacher works nowhere any more. */
export function buildPlaybookHandoff({
  teaching,
  state,
  current,
  skillPoolDirectory = null,
}: {
  teaching: PlaybookTeaching | Record<string, never> | null | undefined
  state: Pick<InstantiationState, 'employees' | 'workspaces'>
  current: Projection
  skillPoolDirectory?: string | null
}): PlaybookHandoff | null {
  // The teacher must be in both: the projection supplies the name, the state the id of the real
  // employee. If either is missing, there is no handoff.
  const slug = teaching?.teacher
  const teacher = slug && current.employees[slug]
  const teacherEmployeeId = slug && state.employees[slug]
  if (!teacher || !teacherEmployeeId) return null
  // Takes the first workspace, in the order of the state, that the projection still has and to
  // which the teacher is assigned.
  const place = Object.entries(state.workspaces).find(
    ([workspace]) => current.workspaces[workspace] && current.assignments[assignmentKey(slug, workspace)],
  )
  if (!place) return null
  const materials = (teaching.materials ?? []).map(({ skill, path }) => ({
    skill,
    path,
    ...(skillPoolDirectory && { absolutePath: join(skillPoolDirectory, skill, path) }),
  }))
  // Without a pool directory, the skill 'intro' with the path 'a.md' is shown as 'intro/a.md';
  // with one, the absolute path is shown. These lines follow the greeting in `helloWorld`, and an
  // empty greeting leaves no blank line.
  const lines = materials.map(
    ({ skill, path, absolutePath }) => `教学材料：${absolutePath ?? `${skill}/${path}`}`,
  )
  return {
    teacherEmployeeId,
    teacherName: teacher.name,
    workspaceId: place[1].projectName,
    workspaceDisplayName: current.workspaces[place[0]]!.displayName,
    helloWorld: [teaching.helloWorld, ...lines].filter(Boolean).join('\n'),
    ...(materials.length > 0 && { materials }),
  }
}

export interface ApplySummary {
  /** What people have made of it, and what stays so. */
  preserved: number
  /** Tool servers that wait for credentials. */
  gaps: number
  /** Connectors that the organisation doesn't grant. */
  warnings: number
  /**
   * An item without a target still counts as a warning, but its name can't be listed.
   */
  warningItems: { target?: string; reason?: string }[]
}

/** What the assistant tells the user afterwards, word for word. It must promise nothing that the result card doesn't have. */
export function buildApplyCompletionNotes({
  handoff,
  summary: { preserved = 0, gaps = 0, warnings = 0, warningItems = [] } = {},
  manifest,
}: {
  handoff?: PlaybookHandoff | null
  summary?: Partial<ApplySummary>
  manifest?: Pick<PlaybookManifest, 'teaching' | 'workspaces'>
} = {}): string[] {
  // There is one opening note in each case, so the result has one to three entries: the gaps and
  // the warnings add one each when above zero.
  const notes = [firstNote(preserved, handoff, manifest)]
  if (gaps > 0) {
    notes.push(
      `有 ${gaps} 项 MCP 因缺少凭据暂时跳过（待接线），不影响其他部分先用起来；之后把凭据告诉我，我来完成接线。`,
    )
  }
  if (warnings > 0) {
    const targets = warningItems.flatMap(({ target }) => target ?? [])
    const named = targets.length > 0 ? `（${targets.join('、')}）` : ''
    notes.push(
      `有 ${warnings} 项企业连接器不在公司当前的授权范围内${named}，本次跳过，其余部分已照常落地；管理员在企业后台开通后，重新组建一次我就会把它们启用上。`,
    )
  }
  return notes
}

/**
 * The order of the cases matters. Preserved changes come first, even if there is a handoff; then
 * the handoff; then a teacher who is named but can't be reached; and last a playbook without a
 * teacher.
 */
function firstNote(
  preserved: number,
  handoff?: PlaybookHandoff | null,
  manifest?: Pick<PlaybookManifest, 'teaching' | 'workspaces'>,
): string {
  if (preserved > 0) {
    return `组织核对完成，保留了 ${preserved} 项本地调整。当前派驻和配置与蓝图有所不同；可预览组织更新，逐项决定是否恢复蓝图设置。`
  }
  if (handoff) {
    const { workspaceDisplayName, teacherName } = handoff
    return `团队已就位。建议先去「${workspaceDisplayName}」找入职导师「${teacherName}」——TA 会带你完成第一个 hello world：给同事布置一件小事、提一条改进意见、亲眼看到 TA 学会。聊天下方的结果卡片上有直达按钮。`
  }
  if (manifest?.teaching?.teacher) {
    return '组织核对完成，但当前导师没有可用的交接关系，因此未显示导师入口。请先核对导师与场所的派驻状态。'
  }
  const [first] = manifest?.workspaces ?? []
  // Only the first workspace is suggested, by display name or else by name. With no workspaces,
  // the sentence invites the user into whichever one they like.
  const place = first?.displayName || first?.name
  const where = place ? `可以直接去「${place}」找同事开工` : '可以直接进任意一间场所找同事开工'
  return `团队已就位。这套蓝图没有指定入职导师，所以结果卡上没有「去见导师」按钮、也没有导师课——${where}，有事随时喊我。`
}
