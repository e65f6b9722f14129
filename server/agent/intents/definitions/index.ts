import type { IntentContributor } from '../definitionNeeds.ts'
import type { IntentDefinition } from '../intentDefinition.ts'
import { academyIntent } from './academy.ts'
import { artifactIntent } from './artifact.ts'
import { connectorActivationIntent } from './connectorActivation.ts'
import { databaseIntent } from './database.ts'
import { deliveryIntent } from './delivery.ts'
import { documentIntent } from './document.ts'
import { emailIntent } from './email.ts'
import { fileAskIntent } from './fileAsk.ts'
import { ARTIFACT_TYPE_CONTRIBUTOR, provideArtifactTypeIntents } from './gatedArtifactTypes.ts'
import { gitIntent } from './git.ts'
import { ledgerIntent } from './ledger.ts'
import { ledgerAskIntent } from './ledgerAsk.ts'
import { memoryAskIntent } from './memoryAsk.ts'
import { MIVO_SYSTEM_DEFINITIONS } from './mivoSystem.ts'
import { recordAskIntent } from './recordAsk.ts'
import { recordsIntent } from './records.ts'
import { routineAdminIntent } from './routineAdmin.ts'
import { routineExperienceIntent } from './routineExperience.ts'
import { runtimeIntent } from './runtime.ts'
import { skillArtifactContractIntent } from './skillArtifactContract.ts'
import { snapshotIntent } from './snapshot.ts'
import { spreadsheetIntent } from './spreadsheet.ts'
import { taskIntent } from './task.ts'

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
