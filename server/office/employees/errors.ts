/*
 * Builds the errors of the employees' code, each with a fixed code for programs and a message for
 * readers. All are refusals with status 400, except the one for a damaged profile, which names the
 * file and sets no status.
 */
import { AppError } from '../../base/errors.ts'

/** Refusals are shown to people, and to the assistant, who then asks for something else. */
const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 400 })

export const unknownEmployee = (id: string) => refusal('EMPLOYEE_NOT_FOUND', `员工不存在：${id}`)
export const retiredEmployee = (id: string, what: '派驻' | '训练') =>
  refusal('EMPLOYEE_RETIRED', `员工已退役，无法${what}：${id}`)
export const invalidName = (message: string) => refusal('EMPLOYEE_NAME_INVALID', message)
export const incompleteAssignment = () => refusal('ASSIGNMENT_INCOMPLETE', 'employeeId 和 workspaceId 必填')
export const unknownAssignment = (employeeId: string, workspaceId: string) =>
  refusal('ASSIGNMENT_NOT_FOUND', `未找到派驻关系：${employeeId} → ${workspaceId}`)
export const invalidSkillNames = (names: readonly string[]) =>
  refusal('SKILL_NAME_INVALID', `技能名非法：${names.join('、')}（仅字母/数字/连字符，最长64）`)
export const damagedProfile = (path: string) =>
  new AppError('EMPLOYEE_FILE_DAMAGED', `${path} holds no profile`)

export const invalidDirective = (message: string) => refusal('DIRECTIVE_INVALID', message)
export const damagedDirectives = (id: string) =>
  refusal('DIRECTIVES_DAMAGED', `directives 文档损坏：条目 id 重复（${id}）`)
export const overBudget = (message: string) => refusal('DIRECTIVES_OVER_BUDGET', message)
/**
 * With 1 and 3 available, the message ends in `v1、v3`. An empty list joins to an empty string, for
 * which `||` puts `（无）`, so the sentence never breaks off.
 */
export const unknownSnapshot = (asked: number, available: readonly number[]) => {
  const versions = available.map((version) => `v${version}`).join('、') || '（无）'
  return refusal('SNAPSHOT_NOT_FOUND', `不存在版本 v${asked} 的快照，可回滚版本：${versions}`)
}
export const rulesElsewhere = (path: string) =>
  refusal('PATH_OUTSIDE_PROJECT', `${path} 指向工作空间之外的文件，不能写入场所准则`)
