import { resolve } from 'node:path'
import { AppError } from '../../../../base/errors.ts'
import type { Permissions, TrustedActorContext } from '../../../permissions/index.ts'
import type { RunRequest } from '../../request/runRequest.ts'

/** Where a run works and as whom. */
export interface RunPlace {
  workingDir: string
  userId: string
  /** The key of the workspace whose folder this is; null for a folder that is none. */
  workspaceKey: string | null
  actor: TrustedActorContext
}

export interface RunPlaceNeeds {
  permissions: Pick<Permissions, 'resolveTrustedRuntimeActorContext' | 'reuseTrustedRuntimeActorContext'>
}

export async function resolveRunPlace(needs: RunPlaceNeeds, request: RunRequest): Promise<RunPlace> {
  const folder = request.cwd || request.projectPath
  // The agent would otherwise work in the folder in which the server was started.
  if (!folder) {
    const words = request.projectName
      ? '找不到这个工作空间的文件夹，它可能已被移动或删除。'
      : '没有指定工作空间，无法开始。'
    throw new AppError('RUN_WITHOUT_WORKSPACE', words, { statusCode: 400 })
  }
  const workingDir = resolve(folder)
  const userId = String(request.userId || 'default')
  const decided = request.__runtime30?.preflight?.trustedActorContext
  const actor =
    needs.permissions.reuseTrustedRuntimeActorContext(decided, { workspacePath: workingDir }) ??
    (await needs.permissions.resolveTrustedRuntimeActorContext({ workspacePath: workingDir, userId }))
  return { workingDir, userId, workspaceKey: actor.matchedProject?.name ?? null, actor }
}
