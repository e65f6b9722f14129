/*
 * Finds employees in the registry and notes in the audit log what was done with them. Whoever asks
 * for one employee gets an error when the id is unknown, while a search by workspace passes over
 * ids without an active employee. Except for the check before training, which loads the registry
 * itself, the lookups work on the one they are given.
 */
import type { MivoAuditLogger, MivoStore } from '../assistant/index.ts'
import { type EmployeeRecord, ownEntry, type Registry } from '../assistant/organisation/registry.ts'
import { retiredEmployee, unknownEmployee } from './errors.ts'

export interface EmployeeRegistryNeeds {
  assistant: { mivoStore: MivoStore; mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
}

/** Who did it, for the organisation's records. */
export interface By {
  actor?: string
}

/** Fails for whoever can't be trained. */
export async function requireActiveEmployee(
  needs: EmployeeRegistryNeeds,
  employeeId: string,
): Promise<EmployeeRecord> {
  const employee = requireEmployee(await needs.assistant.mivoStore.load(), employeeId)
  if (employee.status !== 'active') throw retiredEmployee(employeeId, '训练')
  return employee
}

export function requireEmployee({ employees }: Registry, employeeId: string): EmployeeRecord {
  // An id like `toString` must find nothing here, though every plain object inherits something of
  // that name.
  const employee = ownEntry(employees, employeeId)
  if (!employee) throw unknownEmployee(employeeId)
  return employee
}

/** Whoever works in a workspace now, each once. */
export function employeesIn({ employees, assignments }: Registry, workspaceId: string): EmployeeRecord[] {
  const key = workspaceId.trim()
  const ids = assignments
    .filter((assignment) => isActiveIn(assignment, key))
    .map(({ employeeId }) => employeeId)
  // The Set keeps the order in which ids first appear: assignments of a, b and a again, with b
  // retired, give a alone.
  return [...new Set(ids)].flatMap((id) => {
    const employee = ownEntry(employees, id)
    return employee?.status === 'active' ? employee : []
  })
}

export const isActiveIn = (assignment: Registry['assignments'][number], workspaceId: string): boolean =>
  assignment.workspaceId === workspaceId && assignment.status === 'active'

/** How summaries name an employee. */
export const inWords = ({ id, name }: Pick<EmployeeRecord, 'id' | 'name'>): string => `${name || id}（${id}）`

/** Writes down what was done. */
export async function audit(
  needs: EmployeeRegistryNeeds,
  action: string,
  { actor = 'system' }: By,
  summary: string,
  metadata: Record<string, unknown>,
): Promise<void> {
  await needs.assistant.mivoAuditLogger.note({ action, actor, scope: 'mivo', summary, metadata })
}
