import type { SpareProcess } from '../../../runs/agentSdk.ts'
import type { SpareFingerprint } from './spareFingerprint.ts'

/** Whose conversation a process may serve. */
export interface SpareOwner {
  userId?: string | number | null
  workspaceId?: string | null
  employeeKey?: string | null
}

/** A process that is ready, and whatever its claim will need. */
export interface PreparedSpare {
  spare: Pick<SpareProcess, 'close' | 'exited'>
  fingerprint: SpareFingerprint
}

interface Parking extends Record<keyof SpareOwner, string> {
  id: string
  key: string
  createdAt: number
  timer: NodeJS.Timeout
}

export type ParkedSpare<Prepared extends PreparedSpare> = Prepared & Parking

export function describeOwner(owner: SpareOwner) {
  const userId = String(owner.userId ?? '')
  const workspaceId = String(owner.workspaceId ?? '')
  const employeeKey = String(owner.employeeKey ?? '')
  return { userId, workspaceId, employeeKey, key: [userId, workspaceId, employeeKey].join('\0') }
}

export function closeQuietly({ spare }: Partial<PreparedSpare>): void {
  try {
    spare?.close()
  } catch {
    // It has ended by itself.
  }
}
