import { isRecord } from '../../../contracts/isRecord.ts'
import type { UserId } from '../catalogue/workspace.ts'
import type { SessionMetadata, SessionMetadataFile } from './sessionMetadata.ts'

interface Employee {
  employeeId?: string | null
  employeeName?: string | null
}

interface Identity {
  employeeId: string | null
  employeeName: string | null
  origin: SessionMetadata['origin'] | null
  /** Whether the session was ever bound, be it to nobody. */
  recorded: boolean
}

/** Whose a session is and where it came from: written once, at its beginning, and never changed. */
export interface SessionIdentity {
  getSessionIdentity(projectName: string, sessionId: string, userId?: UserId): Promise<Identity | null>
  setSessionEmployeeBindingIfAbsent(
    projectName: string,
    sessionId: string,
    employee: Employee,
    userId?: UserId,
  ): Promise<boolean>
  setSessionOriginIfAbsent(
    projectName: string,
    sessionId: string,
    origin: { kind?: unknown; workId?: unknown } | null,
    userId?: UserId,
  ): Promise<boolean>
}

export function createSessionIdentity({
  loadSessionMetadata,
  changeSessionMetadata,
}: Pick<SessionMetadataFile, 'loadSessionMetadata' | 'changeSessionMetadata'>): SessionIdentity {
  return {
    async getSessionIdentity(projectName, sessionId, userId) {
      if (!sessionId) return null
      const entry = (await loadSessionMetadata(projectName, userId))[sessionId]
      return {
        employeeId: entry?.employeeId ?? null,
        employeeName: entry?.employeeName ?? null,
        origin: entry?.origin ?? null,
        recorded: isBound(entry),
      }
    },

    async setSessionEmployeeBindingIfAbsent(projectName, sessionId, employee, userId) {
      if (!sessionId) return false
      const { employeeId = null, employeeName = null } = employee
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        isBound(entry) ? undefined : { ...entry, employeeId, employeeName },
      )
    },

    async setSessionOriginIfAbsent(projectName, sessionId, given, userId) {
      if (!sessionId || !isRecord(given) || !given.kind) return false
      const origin = {
        kind: String(given.kind),
        ...(given.workId !== undefined && given.workId !== null && { workId: String(given.workId) }),
      }
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        entry?.origin ? undefined : { ...entry, origin },
      )
    },
  }
}

/** The field counts, also without a value: a session that began without an employee stays without one. */
export function isBound(entry: SessionMetadata | undefined): boolean {
  return entry !== undefined && Object.hasOwn(entry, 'employeeId')
}
