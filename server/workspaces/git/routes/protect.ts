import type { FastifyRequest } from 'fastify'

export interface ProtectionNeeds {
  snapshots: {
    createSnapshot(
      projectName: string,
      cause: { actor: string; reason: string; origin: string },
    ): Promise<object>
  }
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
