import type { FastifyRequest } from 'fastify'
import type { Snapshots } from '../../snapshots/index.ts'
import { notProtected } from '../errors.ts'

export interface ProtectionNeeds {
  snapshots: Pick<Snapshots, 'createSnapshot'>
}

/**
 * Takes a protection point before files are lost that are in no commit. It is the only way back to them, so
 * without it nothing is thrown away.
 */
export type Protect = (
  request: FastifyRequest,
  project: string,
  reason: string,
  /** Of large files, which take their time, only these are waited for; without any, all. */
  items?: readonly string[],
) => Promise<void>

export function createProtect(needs: ProtectionNeeds): Protect {
  return async ({ user }, project, reason, items) => {
    const actor = user.username || 'system'
    const options = { actor, reason, items, origin: 'file-api' }
    const { leftOut = [] } = await needs.snapshots.createSnapshot(project, options)
    const unprotected = items?.find((item) => leftOut.includes(item))
    if (unprotected) throw notProtected(unprotected)
  }
}
