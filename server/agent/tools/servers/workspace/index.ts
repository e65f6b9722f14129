/*
 * Puts the five tool servers of a workspace side by side under their names, each made from the
 * same log and the same needs.
 */
import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { createFilesServer, type FilesServerNeeds } from './files/filesServer.ts'
import { createGitServer, type GitServerNeeds } from './gitServer.ts'
import { createRuntimeServer, type RuntimeServerNeeds } from './runtimeServer.ts'
import { createSnapshotServer, type SnapshotServerNeeds } from './snapshotServer.ts'
import { createWorkspaceServer, type WorkspaceServerNeeds } from './workspaceServer.ts'

/**
 * One object serves all five servers, so it has to meet all their needs at once. Where two ask for
 * the same key, as the runtime and the workspace server do with tools, its value must satisfy
 * both.
 */
export type WorkspaceToolServersNeeds = FilesServerNeeds &
  GitServerNeeds &
  RuntimeServerNeeds &
  SnapshotServerNeeds &
  WorkspaceServerNeeds

/** The tools with which an agent finds its way in a workspace and keeps it safe. */
export const createWorkspaceToolServers = (
  { log }: Pick<Environment, 'log'>,
  needs: WorkspaceToolServersNeeds,
) =>
  ({
    workspace: createWorkspaceServer(log, needs),
    'workspace-files': createFilesServer(log, needs),
    git: createGitServer(log, needs),
    snapshot: createSnapshotServer(log, needs),
    runtime: createRuntimeServer(log, needs),
  }) satisfies Record<string, MakeTools>
