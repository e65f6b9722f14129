import { resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isRealPathInside } from '../../../base/pathInside.ts'
import type { UserId } from '../../../base/userId.ts'
import { type CommandOptions, type OptionsSource, textOf } from './clientOptions.ts'

export interface WorkingDirNeeds {
  catalogue: {
    /** Fails when this user has no such workspace. */
    getProjectByName(projectName: string, userId?: UserId): Promise<{ fullPath: string }>
  }
}

/** Keeps a run in the workspace that its options name. Changes the options it is given, and answers them. */
export type EnforceCommandWorkingDir = (
  options: CommandOptions,
  context: OptionsSource,
) => Promise<CommandOptions>

export function createEnforceCommandWorkingDir(
  { log }: Pick<Environment, 'log'>,
  needs: WorkingDirNeeds,
): EnforceCommandWorkingDir {
  return async (options, { source = 'unknown', userId }) => {
    const requested = textOf(options.cwd) || textOf(options.projectPath)
    const projectName = textOf(options.projectName)
    delete options.cwd
    delete options.projectPath
    if (!projectName) {
      if (requested) {
        log.warn('[WorkspaceGuard] Dropping client-supplied cwd without projectName:', { source, requested })
      }
      return options
    }

    let workspace: string
    try {
      workspace = (await needs.catalogue.getProjectByName(projectName, userId)).fullPath
    } catch (error) {
      const facts = { source, projectName, error: messageOf(error) }
      log.warn('[WorkspaceGuard] Project not accessible for user, dropping client cwd:', facts)
      return options
    }
    options.projectPath = workspace
    options.cwd = workspace
    if (!requested) return options
    // The agent writes there: a link that leads out of the workspace counts as outside.
    if (await isRealPathInside(workspace, requested).catch(() => false)) options.cwd = resolve(requested)
    else {
      const facts = { source, projectName, requested }
      log.warn('[WorkspaceGuard] Rejected out-of-project cwd, falling back to project root:', facts)
    }
    return options
  }
}
