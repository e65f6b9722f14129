/*
 * Supplies the playbook functions that the subsystems ask of their neighbours and that the
 * playbooks' own interface doesn't offer. The types work out that difference: the needs are joined
 * into one, and what Playbooks already has is taken away. The object built from it answers
 * questions with something empty, and refuses work that would need a real playbook with a
 * NOT_AVAILABLE error. It keeps no state.
 */
import type { IntentsNeeds } from './agent/intents/index.ts'
import type { ProgressNeeds } from './agent/progress/index.ts'
import type { RoomsNeeds } from './agent/rooms/index.ts'
import type { RunsNeeds } from './agent/runs/index.ts'
import type { ToolsNeeds } from './agent/tools/index.ts'
import { AppError } from './base/errors.ts'
import type { AccountsNeeds } from './host/accounts/index.ts'
import type { HttpNeeds } from './host/http/index.ts'
import type { IdentityNeeds } from './host/identity/index.ts'
import type { ModelsNeeds } from './host/models/index.ts'
import type { SettingsNeeds } from './host/settings/index.ts'
import type { ChatNeeds, SocketsNeeds } from './host/socket/index.ts'
import type { AcademyNeeds } from './office/academy/index.ts'
import type { AssistantNeeds } from './office/assistant/index.ts'
import type { EmployeesNeeds } from './office/employees/index.ts'
import type { OnboardingNeeds } from './office/onboarding/index.ts'
import type { Playbooks } from './office/playbooks/index.ts'
import type { RoutinesNeeds } from './office/routines/index.ts'
import type { SkillsNeeds } from './office/skills/index.ts'
import type { WorkNeeds } from './office/work/index.ts'
import type { CloudNeeds } from './outside/cloud/index.ts'
import type { CompanionNeeds } from './outside/companion/index.ts'
import type { ConnectorsNeeds } from './outside/connectors/index.ts'
import type { McpNeeds } from './outside/mcp/index.ts'
import type { ArtifactsNeeds } from './records/artifacts/index.ts'
import type { DatasetsNeeds } from './records/datasets/index.ts'
import type { DeliveriesNeeds } from './records/deliveries/index.ts'
import type { LedgerNeeds } from './records/ledger/index.ts'
import type { MemoryNeeds } from './records/memory/index.ts'
import type { CatalogueNeeds } from './workspaces/catalogue/index.ts'
import type { FilesNeeds } from './workspaces/files/index.ts'
import type { SessionsNeeds } from './workspaces/sessions/index.ts'
import type { SnapshotsNeeds } from './workspaces/snapshots/index.ts'

/**
 * An intersection, so where several subsystems ask for the same neighbour, their demands on it add
 * up to one type that has to satisfy them together.
 */
type AllNeeds = AccountsNeeds &
  AcademyNeeds &
  ArtifactsNeeds &
  AssistantNeeds &
  CatalogueNeeds &
  ChatNeeds &
  CloudNeeds &
  CompanionNeeds &
  ConnectorsNeeds &
  DatasetsNeeds &
  DeliveriesNeeds &
  EmployeesNeeds &
  FilesNeeds &
  HttpNeeds &
  IdentityNeeds &
  IntentsNeeds &
  LedgerNeeds &
  McpNeeds &
  MemoryNeeds &
  ModelsNeeds &
  OnboardingNeeds &
  ProgressNeeds &
  RoomsNeeds &
  RoutinesNeeds &
  RunsNeeds &
  SessionsNeeds &
  SettingsNeeds &
  SkillsNeeds &
  SnapshotsNeeds &
  SocketsNeeds &
  ToolsNeeds &
  WorkNeeds

/** Neighbours that offer a part of what is asked of them. */
interface Begun {
  playbooks: Playbooks
}

/** What the subsystems ask of their neighbours beyond what these offer. */
export type NotBuilt = {
  /**
   * Worked out per neighbour, so the compiler keeps the object below in step: a new demand makes
   * it incomplete, and a member that Playbooks begins to offer has no place in it any more.
   */
  [Name in keyof Begun]: Omit<AllNeeds[Name], keyof Begun[Name]>
}

/**
 * The smallest honest answers of the missing neighbours: an empty list, "not available", never a false
 * success. This file is the list of what is missing; it shrinks to nothing.
 */
export function createNotBuilt(): NotBuilt {
  return {
    playbooks: {
      // The call hands back a function, so the result can itself be called; neither step does
      // anything.
      enterOrganizationRun: () => () => {},
      // Without any there is nothing with which the first hour could begin, and nothing to plan.
      listPlaybooks: async () => [],
      // Being async, this rejects its promise instead of throwing at the call.
      loadPlaybook: async () => {
        throw notAvailable('Playbooks')
      },
      // Nothing is known of a playbook but the id that came in, so that is handed back alone.
      summarizePlaybook: ({ id }) => ({ id }),
      playbookInstantiationService: {
        plan: async () => {
          throw notAvailable('Playbooks')
        },
        execute: async () => {
          throw notAvailable('Playbooks')
        },
        // Reading succeeds with a new empty object, while planning and executing are refused.
        loadState: async () => ({}),
      },
      // Not async: the error is thrown at the call itself, so a catch on a promise would come too
      // late.
      getCloudPlaybooksDir: () => {
        throw notAvailable('Playbooks')
      },
      // A new map for each call, so that nothing one caller puts in is seen by another.
      listManagedPlaybooks: () => new Map(),
      validatePlaybookManifest: () => {
        throw notAvailable('Playbooks')
      },
      fingerprintManifest: () => '',
      syncFact: () => null,
      commitFact: () => {},
      flushFactJournal: () => {},
      getPlaybookUpdateService: () => ({ state: async () => null }),
      // In keeping with the empty state above: nothing applied, and no last run.
      appliedFromInstantiationState: () => ({ applied: false, lastRun: null }),
    },
  }
}

/**
 * Makes the error and leaves the throwing to the caller. 501 is HTTP's "Not Implemented", which
 * tells a client that the request itself wasn't at fault.
 */
function notAvailable(what: string): AppError {
  return new AppError('NOT_AVAILABLE', `${what} is not available in this version`, { statusCode: 501 })
}
