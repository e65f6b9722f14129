/*
 * The whole intent system is put together here from one registry of definitions and the services
 * of the host. `createIntents` fills the registry, builds the gates, and sets the engine, the
 * projector and the judge on top, then returns them as one flat object. A run request goes through
 * the engine to resolved intents; from these the projector derives the tools and the judge its
 * questions, both reading the same gates. The registry has to come first, as the engine and the
 * projector work from it.
 */
import type { Environment } from '../../base/environment.ts'
import type { Models } from '../../host/models/index.ts'
import type { Datasets } from '../../records/datasets/index.ts'
import type { Ledger } from '../../records/ledger/index.ts'
import type { Versions } from '../../records/versions/index.ts'
import {
  type AvailabilityGates,
  createAvailabilityGates,
  FILES_PRESENT_GATE,
  LEDGER_PRESENT_GATE,
  MAIL_SEND_AVAILABILITY_GATE,
  MEMORY_GOVERNANCE_GATE,
  RECORDS_PRESENT_GATE,
  ROUTINE_HOSTING_GATE,
} from './availabilityGates.ts'
import {
  ARTIFACT_INTENT_GROUP,
  aggregateGatedArtifactIntent,
  type GatedArtifactIntent,
} from './definitions/artifact.ts'
import { createCompanionSayJudge, type JudgeCompanionSay } from './definitions/companionSay.ts'
import { intentContributors, intentDefinitions } from './definitions/index.ts'
import type { DefinitionNeeds, IntentContributor, IntentDefinition } from './intentDefinition.ts'
import { createIntentEngine, type IntentEngine, type ResolvedIntents } from './intentEngine.ts'
import { createIntentRegistry } from './intentRegistry.ts'
import {
  applyBlockingJudgement,
  type IntentJudgement,
  type JudgementRequest,
  startIntentJudgement,
} from './judge/intentJudgement.ts'
import type { RunOneShot } from './judge/judgeBackends.ts'
import { type AskedQuestion, collectJudgeQuestions } from './judge/judgeQuestions.ts'
import type { ChannelTrust } from './ladder/resolveContext.ts'
import { createIntentProjector, type IntentProjector } from './projection/intentProjection.ts'
import type { RunRequest } from './runRequest.ts'
import {
  buildRuntimeHint,
  describeRuntimeHints,
  fileEvidence,
  formatRuntimeHintsForLog,
} from './runtimeHints.ts'

export type { MAIL_SEND_AVAILABILITY_GATE } from './availabilityGates.ts'
export type { IntentMatch } from './intentDefinition.ts'
export type { Verdicts } from './judge/intentJudgement.ts'
export type { AskedQuestion } from './judge/judgeQuestions.ts'
export type { CapabilitySnapshot, ConnectorActivation, RunRequest } from './runRequest.ts'
export type { RuntimeHint } from './runtimeHints.ts'

/**
 * Each service is narrowed to the methods that are needed, so any object with these few methods
 * will do.
 */
export interface IntentsNeeds extends DefinitionNeeds {
  /** Which runs carry the words of an outsider. */
  permissions: ChannelTrust
  models: Pick<Models, 'runOneShotMessages'>

  // Whether there is anything for the tools of an intent to work on.
  versions: Pick<Versions, 'hasRegisteredFiles'>
  ledger: Pick<Ledger, 'countConfirmedFacts'>
  datasets: Pick<Datasets, 'collectDatasetDeclarations' | 'getRecordStoreSummary'>
  memory: { resolveMemoryGovernanceState(): { ok: boolean } }
  mail: { isMailSendAvailableSync(): boolean }
  routines: { isRoutineHostingAvailable(): boolean }
}

/**
 * Recognises what a run is about, from its words, files, channel, workspace and actor, and tells which tools it
 * needs. What there is to recognise stands in `definitions/`.
 */
export interface Intents extends AvailabilityGates, IntentEngine, IntentProjector, RuntimeHints, Judging {
  listIntentDefinitions(): readonly IntentDefinition[]
  getIntentDefinition(key: string): IntentDefinition | null
  /** Which artifact types a text stirs; `material` holds the files of the run under their names in the run request. */
  collectGatedArtifactIntent(text: string, material?: RunRequest): GatedArtifactIntent
}

/**
 * The types are taken from the functions themselves, so a changed signature shows up here without
 * an edit. These helpers are passed through as they are and get nothing from `env` or `needs`.
 */
interface RuntimeHints {
  buildRuntimeHint: typeof buildRuntimeHint
  fileEvidence: typeof fileEvidence
  describeRuntimeHints: typeof describeRuntimeHints
  formatRuntimeHintsForLog: typeof formatRuntimeHintsForLog
}

interface Judging {
  collectJudgeQuestions(resolved: ResolvedIntents, options?: { actorType?: string | null }): AskedQuestion[]
  startIntentJudgement(request: JudgementRequest): IntentJudgement
  applyBlockingJudgement: typeof applyBlockingJudgement
  judgeCompanionSay: JudgeCompanionSay
}

export function createIntents(
  env: Environment,
  needs: IntentsNeeds,
  catalogue: {
    definitions?: readonly IntentDefinition[]
    contributors?: readonly IntentContributor[]
  } = {},
): Intents {
  // The defaults apply separately and only to undefined: passing definitions alone keeps the
  // standard contributors, while an empty array means none at all.
  const { definitions = intentDefinitions, contributors = intentContributors } = catalogue
  const { log, variables } = env
  const registry = createIntentRegistry({ definitions, log })
  for (const { source, provide, version } of contributors) {
    // `provide` and `version` are wrapped so that the registry can call them without knowing
    // `needs`. A contributor without a version hands over undefined instead of a function that
    // would fail when called.
    registry.contribute(source, () => provide(needs), { version: version && (() => version(needs)) })
  }
  // The entries are functions, so building the table asks nothing of the services. An intent names
  // its gate by the same constant, and a gate without an entry here would have no check behind it.
  const gates = createAvailabilityGates(log, {
    [FILES_PRESENT_GATE]: () => needs.versions.hasRegisteredFiles(),
    // Only confirmed facts count: a ledger with 5 unconfirmed ones and 0 confirmed gives 0 > 0,
    // and the gate stays shut.
    [LEDGER_PRESENT_GATE]: () => needs.ledger.countConfirmedFacts({}).totalConfirmed > 0,
    [RECORDS_PRESENT_GATE]: () => needs.datasets.getRecordStoreSummary().count > 0,
    [MEMORY_GOVERNANCE_GATE]: () => needs.memory.resolveMemoryGovernanceState().ok,
    [MAIL_SEND_AVAILABILITY_GATE]: () => needs.mail.isMailSendAvailableSync(),
    [ROUTINE_HOSTING_GATE]: () => needs.routines.isRoutineHostingAvailable(),
  })
  // Shared by the projector and the judge's questions, so both go by the same gates. It is
  // detached from its object and must not rely on `this`.
  const readGate = gates.readIntentAvailabilityGate
  const engine = createIntentEngine(registry, needs, log)
  // Calling through `needs.models` keeps the method's `this`, which would be lost if the method
  // were passed on bare.
  const runOneShot: RunOneShot = (request) => needs.models.runOneShotMessages(request)
  const judgeHost = { log, variables, runOneShot }
  // The parts are spread into one object, where a later key silently replaces an earlier one of
  // the same name, so their method names have to stay distinct.
  return {
    listIntentDefinitions: registry.list,
    getIntentDefinition: registry.get,
    // `userMessage` stands after the spread, so `text` wins over a message that `material` may
    // contain.
    collectGatedArtifactIntent: (text, material) =>
      aggregateGatedArtifactIntent(
        engine.resolveIntentGroup(ARTIFACT_INTENT_GROUP, { ...material, userMessage: text }),
      ),
    ...gates,
    ...engine,
    ...createIntentProjector(registry, needs, readGate),
    buildRuntimeHint,
    fileEvidence,
    describeRuntimeHints,
    formatRuntimeHintsForLog,
    // The empty default lets callers leave the options out; the actor type is then undefined.
    collectJudgeQuestions: (resolved, { actorType } = {}) =>
      collectJudgeQuestions(resolved, { registry, readGate, variables }, actorType),
    startIntentJudgement: (request) => startIntentJudgement(judgeHost, request),
    applyBlockingJudgement,
    judgeCompanionSay: createCompanionSayJudge(judgeHost),
  }
}
