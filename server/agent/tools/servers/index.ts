import type { Environment } from '../../../base/environment.ts'
import type { MakeTools } from '../../runs/index.ts'
import { type ArtifactServerNeeds, createArtifactServer } from './artifacts/artifactServer.ts'
import { createDocumentServer } from './artifacts/documentServer.ts'
import {
  type ActivationServerNeeds,
  CONNECTOR_ACTIVATION_MCP_SERVER_NAME,
  createActivationServer,
} from './connectors/activationServer.ts'
import { createDatabaseServer, type DatabaseServerNeeds } from './connectors/databaseServer.ts'
import type { LedgerServerNeeds } from './records/ledger/ledgerSession.ts'
import { createLedgerServer } from './records/ledgerServer.ts'
import { createRecordsServer } from './records/recordsServer.ts'
import type { RecordsServerNeeds } from './records/recordsSession.ts'
import { createRoutineAdminServer, type RoutineAdminServerNeeds } from './routines/routineAdminServer.ts'
import { createDelegatedWorkServer, type DelegatedWorkServerNeeds } from './work/delegatedWorkServer.ts'
import { createTakeoverServer, type TakeoverServerNeeds } from './work/takeoverServer.ts'
import { createWorkServer, type WorkServerNeeds } from './work/workServer.ts'
import { createFilesServer, type FilesServerNeeds } from './workspace/files/filesServer.ts'
import { createGitServer, type GitServerNeeds } from './workspace/gitServer.ts'
import { createRuntimeServer, type RuntimeServerNeeds } from './workspace/runtimeServer.ts'
import { createSnapshotServer, type SnapshotServerNeeds } from './workspace/snapshotServer.ts'
import { createWorkspaceServer, type WorkspaceServerNeeds } from './workspace/workspaceServer.ts'

/** What the servers below are made of; each adds the subsystem that its tools call. */
export type ToolServersNeeds = WorkspaceServerNeeds &
  FilesServerNeeds &
  GitServerNeeds &
  SnapshotServerNeeds &
  RuntimeServerNeeds &
  RecordsServerNeeds &
  LedgerServerNeeds &
  DatabaseServerNeeds &
  ActivationServerNeeds &
  RoutineAdminServerNeeds &
  WorkServerNeeds &
  DelegatedWorkServerNeeds &
  TakeoverServerNeeds &
  ArtifactServerNeeds

/** The tools that the house itself gives its agents, by the names of their servers. */
export function createToolServers(env: Environment, needs: ToolServersNeeds) {
  const { log } = env
  return {
    workspace: createWorkspaceServer(log, needs),
    'workspace-files': createFilesServer(log, needs),
    git: createGitServer(log, needs),
    snapshot: createSnapshotServer(log, needs),
    runtime: createRuntimeServer(log, needs),
    records: createRecordsServer(env, needs),
    ledger: createLedgerServer(env, needs),
    database: createDatabaseServer(log, needs),
    [CONNECTOR_ACTIVATION_MCP_SERVER_NAME]: createActivationServer(needs),
    'routine-admin': createRoutineAdminServer(log, needs),
    'mivo-work': createWorkServer(log, needs),
    'delegated-work': createDelegatedWorkServer(log, needs),
    'mivo-takeover': createTakeoverServer(log, needs),
    artifact: createArtifactServer(env, needs),
    document: createDocumentServer(env),
  } satisfies Record<string, MakeTools>
}
