import { join } from 'node:path'
import type { IntentsNeeds } from './agent/intents/index.ts'
import type { ProgressNeeds } from './agent/progress/index.ts'
import type { RoomsNeeds } from './agent/rooms/index.ts'
import type { RunsNeeds } from './agent/runs/index.ts'
import type { ToolsNeeds } from './agent/tools/index.ts'
import type { Environment } from './base/environment.ts'
import { AppError } from './base/errors.ts'
import type { AccountsNeeds } from './host/accounts/index.ts'
import type { HttpNeeds } from './host/http/index.ts'
import type { IdentityNeeds } from './host/identity/index.ts'
import type { ModelsNeeds } from './host/models/index.ts'
import type { SettingsNeeds } from './host/settings/index.ts'
import type { SocketsNeeds } from './host/socket/index.ts'
import type { DatasetsNeeds } from './records/datasets/index.ts'
import type { LedgerNeeds } from './records/ledger/index.ts'
import type { CatalogueNeeds } from './workspaces/catalogue/index.ts'
import { encodeProjectKey } from './workspaces/catalogue/projectKey.ts'
import type { FilesNeeds } from './workspaces/files/index.ts'
import type { SessionsNeeds } from './workspaces/sessions/index.ts'
import type { Snapshots, SnapshotsNeeds } from './workspaces/snapshots/index.ts'

type AllNeeds = AccountsNeeds &
  CatalogueNeeds &
  DatasetsNeeds &
  FilesNeeds &
  HttpNeeds &
  IdentityNeeds &
  IntentsNeeds &
  LedgerNeeds &
  ModelsNeeds &
  ProgressNeeds &
  RoomsNeeds &
  RunsNeeds &
  SessionsNeeds &
  SettingsNeeds &
  SnapshotsNeeds &
  SocketsNeeds &
  ToolsNeeds

type Missing =
  | 'artifacts'
  | 'assistant'
  | 'chat'
  | 'companion'
  | 'connectors'
  | 'deliveries'
  | 'mail'
  | 'mcp'
  | 'memory'
  | 'playbooks'
  | 'routines'
  | 'skills'
  | 'versions'
  | 'work'

/** What the subsystems ask of neighbours that don't exist yet. */
export type NotBuilt = Pick<AllNeeds, Missing>

/**
 * The smallest honest answers of the missing neighbours: an empty list, "not available", never a false
 * success. This file is the list of what is missing; it shrinks to nothing.
 */
export function createNotBuilt(env: Environment, system: { snapshots: Snapshots }): NotBuilt {
  return {
    artifacts: {
      listArtifactTypeModules: () => [],
      getArtifactTypeRegistryVersion: () => 0,
      normalizeSkillArtifactContract: () => null,
      hasArtifactSpec: () => false,
      getArtifactSpecRelativePath: () => '',
    },
    assistant: {
      get proactiveDb(): never {
        throw notAvailable('The assistant')
      },
      mivoStore: { load: async () => ({}) },
      recordIdentityBlock: () => {},
      resolveMivoImplementationDir: () => {
        throw notAvailable('The assistant')
      },
      sessionVisibility: () => null,
      sessionVisibilitySnapshot: () => ({ isVisible: () => true }),
      annotateSessionEntry: (_sessionId, entry) => entry,
      mivoParticipants: <Participant>(_sessionId: string, participants: Participant[]) => participants,
      isSessionVisible: () => true,
      withProactiveInteractive: (request, sink, execute) => execute(request, sink),
    },
    chat: {
      handleMessage: () => {
        throw notAvailable('The conversation with the agent')
      },
      reportPresence: () => {},
    },
    companion: {
      reachOf: () => null,
      nudgeTouchpoints: () => {},
    },
    connectors: {
      clearCloudAccessState: () => {},
      isConnectorActivationConfirmationExempt: () => false,
      listPublicInstances: async () => [],
      listEffectiveBindings: async () => [],
      DATABASE_ARTIFACT_TYPES: [],
      renderUnactivatedConnectorPrompt: () => '',
      renderActivatedConnectorPrompt: () => '',
    },
    deliveries: {
      capturePublicationBaseline: () => ({ epoch: 0, states: {} }),
      sealSnapshotInputsBeforeRotation: async () => null,
      // A rollback that names no run touches files alone; a run's deliveries could not be taken back.
      async undoRunWithDeliveries(request: { projectName: string; targetRef: string; actor: string }) {
        if ('runId' in request) throw notAvailable('Undoing a run')
        const { projectName, targetRef, actor } = request
        return { ...(await system.snapshots.rollbackSnapshot(projectName, targetRef, { actor })) }
      },
      aggregateProjectDeliverables: async () => {
        throw notAvailable('The list of deliverables')
      },
    },
    mail: {
      isMailSendAvailableSync: () => false,
      isMailInboundEnabled: () => false,
      serializeEmailSettingsForClient: async () => ({
        config: null,
        connectorConfig: null,
        connectorCount: 0,
      }),
      saveEmailSettingsFromClient: async () => {
        throw notAvailable('Mail')
      },
      getEffectiveEmailRuntimeForClient: async () => null,
      getEmailEnvFallbackSnapshot: () => null,
      importEmailEnvSettings: async () => {
        throw notAvailable('Mail')
      },
    },
    mcp: {
      createSystemManagedPresetMcpServer: () => {
        throw notAvailable('This tool server')
      },
      commandExists: () => false,
      readEffectiveMcpServersSync: () => ({}),
    },
    memory: {
      getMemoryGovernanceDbPath: () => join(env.paths.getSorvaneDir(), 'memory-governance.db'),
      listSuppressions: () => [],
      resolveMemoryGovernanceState: () => ({ ok: false, reason: 'not_available' }),
      getActiveSuppressedUriSet: () => new Set(),
      normalizeMemoryUri: (uri) => uri,
      governedMemoryType: () => null,
    },
    playbooks: {
      // Without an organisation there is nothing to take the workspace out of.
      async planWorkspaceLifecycle({ workspaceId }) {
        const systemFolders = [env.paths.getAppHomeDir(), env.paths.getMivoDir()]
        if (systemFolders.some((folder) => encodeProjectKey(folder) === workspaceId)) {
          throw new AppError('SYSTEM_WORKSPACE', '不能归档系统工作空间', { statusCode: 400 })
        }
        return { id: workspaceId }
      },
      executeWorkspaceLifecycle: ({ purge }) => purge(),
      enterOrganizationRun: () => () => {},
    },
    routines: {
      isRoutineHostingAvailable: () => false,
      listRoutines: async () => ({ tasks: [] }),
      resolveRoutineRunUser: () => null,
    },
    skills: {
      listInstalledSkills: async () => [],
      readMountedSkillNamesSync: () => ({ names: new Set() }),
      scanDirectory: () => [],
      parseSkillMd: () => null,
      readCloudBadge: () => null,
      validateSkillEffort: () => ({ effort: null, errors: [] }),
      validateSkillDelivery: () => ({ contracts: [], errors: [] }),
    },
    versions: {
      hasRegisteredFiles: () => false,
      resolveFileRefSummaries: async () => ({ summaries: {} }),
      registerEditedFileIfTracked: async () => null,
      followDeletedItems: () => null,
      followMovedItems: () => null,
      reconcileRegisteredFiles: async () => null,
      registerUploadedFiles: async () => null,
      persistUnstoredVersionsBeforeRotation: async () => null,
    },
    work: {
      continuousWorkService: { originDeletionGuard: () => ({ activeWorks: 0, roles: [] }) },
      continuousWorkStore: { getHandoffDraftForHost: () => null },
      parseWorkResultCard: () => null,
      parseWorkBlockerCard: () => null,
      parseWorkNotice: () => null,
      renderWorkResultText: () => '',
      renderWorkBlockerText: () => '',
      renderWorkNoticeText: () => '',
      projectHandoffConfirmNotice: (notice) => notice,
      takeoverClientView: (takeover) => takeover,
    },
  }
}

function notAvailable(what: string): AppError {
  return new AppError('NOT_AVAILABLE', `${what} is not available in this version`, { statusCode: 501 })
}
