import type { FastifyRequest } from 'fastify'
import { changeProtected } from '../../../base/files/changeProtected.ts'
import type { IsUntouched } from '../../../base/files/rememberFiles.ts'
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
  /** The one file that is lost; without it all are protected. */
  lost?: LostFile,
) => Promise<void>

interface LostFile {
  path: string
  /** From the workspace. */
  relativePath: string
  /** Throws it away, unless somebody has saved there since: then it answers false, and is called again. */
  discard: (isUntouched: IsUntouched) => Promise<boolean>
}

export function createProtect(needs: ProtectionNeeds): Protect {
  return async ({ user }, project, reason, lost) => {
    const actor = user.username || 'system'
    const items = lost && [lost.relativePath]
    const take = async () => {
      const point = await needs.snapshots.createSnapshot(project, {
        actor,
        reason,
        items,
        origin: 'file-api',
      })
      if (lost && point.leftOut?.includes(lost.relativePath)) throw notProtected(lost.relativePath)
      return point
    }
    await (lost ? changeProtected([lost.path], take, lost.discard) : take())
  }
}
