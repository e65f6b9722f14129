import type { FastifyRequest } from 'fastify'
import type { Snapshots } from '../../snapshots/index.ts'

export interface ProtectionNeeds {
  snapshots: Pick<Snapshots, 'createSnapshot'>
}

/**
 * Takes a protection point before files are lost that are in no commit. It is the only way back to them, so
 * without it nothing is thrown away.
 */
export type Protect = (request: FastifyRequest, project: string, reason: string) => Promise<void>

export function createProtect(needs: ProtectionNeeds): Protect {
  return async ({ user }, project, reason) => {
    const actor = user.username || 'system'
    await needs.snapshots.createSnapshot(project, { actor, reason, origin: 'file-api' })
  }
}
