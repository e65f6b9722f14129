/*
 * Holds the table of built-in tool servers, from the name of a server to the function that makes
 * its tools for a run. The server imports at the top are types only and vanish at run time, so a
 * server's code comes in through the dynamic import in its entry. Building the table therefore
 * runs no server code; it only wraps one loader per entry. When a run asks for a server, the
 * wrapper obtains what the server's factory has built and hands the run on to it. The entries
 * close over one needs object, so servers and runs share the subsystems in it.
 */
import { atFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import type { MakeTools } from '../../runs/index.ts'
import type { ArtifactServerNeeds } from './artifacts/artifactServer.ts'
import type { AcademyServerNeeds } from './assistant/academyServer.ts'
import type { DutyServerNeeds } from './assistant/dutyServer.ts'
import type { EmployeeServerNeeds } from './assistant/employeeServer.ts'
import type { InstructionsServerNeeds } from './assistant/instructionsServer.ts'
import type { KnowledgeServerNeeds } from './assistant/knowledgeServer.ts'
import type { MonitorServerNeeds } from './assistant/monitorServer.ts'
import type { SkillServerNeeds } from './assistant/skillServer.ts'
import type { WorkspaceAdminServerNeeds } from './assistant/workspaceAdminServer.ts'
import type { ActivationServerNeeds } from './connectors/activationServer.ts'
import type { DatabaseServerNeeds } from './connectors/databaseServer.ts'
import type { MailServerNeeds } from './mail/mailServer.ts'
import type { EmployeeMemoryServerNeeds } from './memory/employeeMemoryServer.ts'
import type { LedgerServerNeeds } from './records/ledger/ledgerSession.ts'
import type { RecordsServerNeeds } from './records/recordsSession.ts'
import type { RoutineAdminServerNeeds } from './routines/routineAdminServer.ts'
import type { DelegatedWorkServerNeeds } from './work/delegatedWorkServer.ts'
import type { TakeoverServerNeeds } from './work/takeoverServer.ts'
import type { WorkServerNeeds } from './work/workServer.ts'
import type { FilesServerNeeds } from './workspace/files/filesServer.ts'
import type { GitServerNeeds } from './workspace/gitServer.ts'
import type { RuntimeServerNeeds } from './workspace/runtimeServer.ts'
import type { SnapshotServerNeeds } from './workspace/snapshotServer.ts'
import type { WorkspaceServerNeeds } from './workspace/workspaceServer.ts'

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
  MailServerNeeds &
  EmployeeMemoryServerNeeds &
  RoutineAdminServerNeeds &
  WorkServerNeeds &
  DelegatedWorkServerNeeds &
  TakeoverServerNeeds &
  EmployeeServerNeeds &
  InstructionsServerNeeds &
  KnowledgeServerNeeds &
  MonitorServerNeeds &
  SkillServerNeeds &
  WorkspaceAdminServerNeeds &
  DutyServerNeeds &
  AcademyServerNeeds &
  ArtifactServerNeeds

/** The tools that the house itself gives its agents, by the names of their servers. Each is loaded for its first run. */
export function createToolServers(env: Environment, needs: ToolServersNeeds) {
  // Several factories take just the log, others the whole env, its paths, or no part of it, so an
  // entry has to pass what its own factory declares. The document server gets env alone, which is
  // why no needs type for it appears in the intersection above.
  const { log } = env
  // The keys are the server names by which callers pick an entry. With satisfies, each value is
  // checked to be a MakeTools while the literal keys stay in the return type; an annotation as
  // Record would widen them to any string. A new server needs its entry here and, when it calls
  // subsystems, its needs type in ToolServersNeeds. The import has to stay inside the arrow
  // function: moved to the top of the file, it would load the module with the table.
  return {
    workspace: loaded(async () =>
      (await import('./workspace/workspaceServer.ts')).createWorkspaceServer(log, needs),
    ),
    'workspace-files': loaded(async () =>
      (await import('./workspace/files/filesServer.ts')).createFilesServer(log, needs),
    ),
    git: loaded(async () => (await import('./workspace/gitServer.ts')).createGitServer(log, needs)),
    snapshot: loaded(async () =>
      (await import('./workspace/snapshotServer.ts')).createSnapshotServer(log, needs),
    ),
    runtime: loaded(async () =>
      (await import('./workspace/runtimeServer.ts')).createRuntimeServer(log, needs),
    ),
    records: loaded(async () => (await import('./records/recordsServer.ts')).createRecordsServer(env, needs)),
    ledger: loaded(async () => (await import('./records/ledgerServer.ts')).createLedgerServer(env, needs)),
    database: loaded(async () =>
      (await import('./connectors/databaseServer.ts')).createDatabaseServer(log, needs),
    ),
    'connector-activation': loaded(async () =>
      (await import('./connectors/activationServer.ts')).createActivationServer(needs),
    ),
    mail: loaded(async () => (await import('./mail/mailServer.ts')).createMailServer(log, needs)),
    'employee-memory': loaded(async () =>
      (await import('./memory/employeeMemoryServer.ts')).createEmployeeMemoryServer(log, needs),
    ),
    'routine-admin': loaded(async () =>
      (await import('./routines/routineAdminServer.ts')).createRoutineAdminServer(log, needs),
    ),
    'mivo-work': loaded(async () => (await import('./work/workServer.ts')).createWorkServer(log, needs)),
    'delegated-work': loaded(async () =>
      (await import('./work/delegatedWorkServer.ts')).createDelegatedWorkServer(log, needs),
    ),
    'mivo-takeover': loaded(async () =>
      (await import('./work/takeoverServer.ts')).createTakeoverServer(log, needs),
    ),
    'mivo-instructions': loaded(async () =>
      (await import('./assistant/instructionsServer.ts')).createInstructionsServer(log, needs),
    ),
    'workspace-admin': loaded(async () =>
      (await import('./assistant/workspaceAdminServer.ts')).createWorkspaceAdminServer(env, needs),
    ),
    'employee-admin': loaded(async () =>
      (await import('./assistant/employeeServer.ts')).createEmployeeServer(needs),
    ),
    'skill-admin': loaded(async () =>
      (await import('./assistant/skillServer.ts')).createSkillServer(env.paths, needs),
    ),
    knowledge: loaded(async () =>
      (await import('./assistant/knowledgeServer.ts')).createKnowledgeServer(needs),
    ),
    'system-monitor': loaded(async () =>
      (await import('./assistant/monitorServer.ts')).createMonitorServer(env, needs),
    ),
    'mivo-proactive': loaded(async () =>
      (await import('./assistant/dutyServer.ts')).createDutyServer(log, needs),
    ),
    academy: loaded(async () => (await import('./assistant/academyServer.ts')).createAcademyServer(needs)),
    artifact: loaded(async () =>
      (await import('./artifacts/artifactServer.ts')).createArtifactServer(env, needs),
    ),
    document: loaded(async () => (await import('./artifacts/documentServer.ts')).createDocumentServer(env)),
  } satisfies Record<string, MakeTools>
}

/**
 * Turns a promise of a MakeTools into a MakeTools, so that callers can't tell a server that is
 * loaded late from one that is there already. If the import or the factory fails, the failure
 * surfaces as a rejection of the run that asked for the tools, not while the table is built.
 */
function loaded(load: () => Promise<MakeTools>): MakeTools {
  // Created once per table entry, outside the function below, so that the runs of a server go
  // through the same getter. Inside that function, every run would start with a getter of its own.
  const getServer = atFirstUse(load)
  // Two steps: the first await gets the server's MakeTools, and the call after it makes the tools
  // for this run. What belongs to one run, such as its actor, enters only in the second step.
  return async (run) => (await getServer())(run)
}
