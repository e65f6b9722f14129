import type { IntentContributor, IntentDefinition } from '../intentDefinition.ts'
import {
  ARTIFACT_TYPE_CONTRIBUTOR,
  artifactIntent,
  provideArtifactTypeIntents,
  skillArtifactContractIntent,
} from './artifact.ts'
import {
  academyIntent,
  connectorActivationIntent,
  MIVO_SYSTEM_DEFINITIONS,
  memoryAskIntent,
} from './assistantTools.ts'
import { documentIntent } from './document.ts'
import { emailIntent } from './email.ts'
import { ledgerAskIntent, ledgerIntent } from './ledger.ts'
import { recordAskIntent, recordsIntent } from './records.ts'
import { routineAdminIntent, routineExperienceIntent } from './routines.ts'
import { spreadsheetIntent } from './spreadsheet.ts'
import {
  databaseIntent,
  deliveryIntent,
  fileAskIntent,
  gitIntent,
  runtimeIntent,
  snapshotIntent,
  taskIntent,
} from './workspaceTools.ts'

/**
 * Every intent that is known from the start. Tool packs, guidance and projection fields follow this order, and the
 * first of equal priorities names the projection reason.
 */
export const intentDefinitions: readonly IntentDefinition[] = Object.freeze([
  snapshotIntent,
  databaseIntent,
  gitIntent,
  runtimeIntent,
  artifactIntent,
  deliveryIntent,
  skillArtifactContractIntent,
  documentIntent,
  spreadsheetIntent,
  emailIntent,
  ...MIVO_SYSTEM_DEFINITIONS,
  routineAdminIntent,
  connectorActivationIntent,
  ledgerIntent,
  recordsIntent,
  recordAskIntent,
  ledgerAskIntent,
  memoryAskIntent,
  routineExperienceIntent,
  fileAskIntent,
  academyIntent,
  taskIntent,
])

/** Sets of intents that change while the system runs; they follow those above. */
export const intentContributors: readonly IntentContributor[] = Object.freeze([
  {
    source: ARTIFACT_TYPE_CONTRIBUTOR,
    provide: provideArtifactTypeIntents,
    version: ({ artifacts }) => artifacts.getArtifactTypeRegistryVersion(),
  },
])
