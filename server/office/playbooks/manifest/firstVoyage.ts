/*
 * Holds the first tasks of a manifest against its employees and assignments, and returns the
 * message for the first fault met, or undefined when there is none or no teaching part.
 */
import type { PlaybookManifest } from './manifest.ts'

/** What is wrong with the first tasks that newcomers are offered, and with whoever does them. */
export function firstVoyageFault(manifest: PlaybookManifest): string | undefined {
  const { employees, assignments, teaching } = manifest
  if (!teaching) return
  const { spotlight, firstTasks = [] } = teaching
  const employeeOf = (slug: string) => employees.find(({ id }) => id === slug)
  const isAssigned = (slug: string) => assignments.some(({ employee }) => employee === slug)

  if (spotlight) {
    if (!employeeOf(spotlight)) return `teaching.spotlight 引用了不存在的员工：${spotlight}`
    if (!isAssigned(spotlight)) return 'teaching.spotlight 必须派驻到蓝图中的工作空间'
  }
  const seen = new Set<string>()
  for (const { id, employee, material } of firstTasks) {
    if (seen.has(id)) return `首航任务 id 重复：${id}`
    seen.add(id)
    // The task's own employee goes before the spotlight: with spotlight `a` and a task that names
    // `b`, `b` is checked.
    const owner = employee ?? spotlight
    if (!owner) return `首航任务 ${id} 没有指定员工（employee 或 teaching.spotlight）`
    const found = employeeOf(owner)
    if (!found) return `首航任务 ${id} 引用了不存在的员工：${owner}`
    if (!isAssigned(owner)) return `首航任务 ${id} 的员工 ${owner} 必须派驻到蓝图中的工作空间`
    // The skill must be among the employee's own; those of the workspace don't count, and an
    // employee without a skills list fails.
    if (material && !found.skills?.some(({ name }) => name === material.skill)) {
      return `首航任务 ${id} 的素材所属技能 ${material.skill} 没有授予员工 ${owner}`
    }
  }
}
