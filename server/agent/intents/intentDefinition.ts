import { isRecord } from '../../../contracts/isRecord.ts'
import type { Datasets } from '../../records/datasets/index.ts'
import type { Tools } from '../tools/index.ts'
import type { CapabilitySnapshot, RunRequest } from './runRequest.ts'

/** The order in which the sources of an intent are consulted; the first that hits decides. */
export const LADDER_STEPS = Object.freeze([
  'suppress',
  'channel',
  'hint',
  'explicit',
  'files',
  'fast',
  'recall',
  'snapshot',
  'actor',
] as const)
export type LadderStep = (typeof LADDER_STEPS)[number]

/** What a hit rests on. Definitions may publish it under a name of their own. */
export const CANONICAL_MATCHED_BY = Object.freeze([
  'channel',
  'runtime_hint',
  'explicit_task_intent',
  'input_file',
  'input_file_mime',
  'referenced_file',
  'fast_pattern',
  'intent_arbiter',
  'snapshot_declaration',
  'actor',
] as const)
export type CanonicalMatchedBy = (typeof CANONICAL_MATCHED_BY)[number]

export const LEGACY_VIEW_SHAPES = Object.freeze(['basic', 'files', 'value', 'snapshot'] as const)
type LegacyViewShape = (typeof LEGACY_VIEW_SHAPES)[number]

/** Groups of judge questions that an operator can switch off alone. */
export const LEGACY_JUDGE_SWITCHES = Object.freeze(['artifact-arbiter', 'email-arbiter'] as const)
export type JudgeSwitch = (typeof LEGACY_JUDGE_SWITCHES)[number]

/** Who works with a capability; without one it may be anybody. */
export const JUDGE_PERFORMERS = Object.freeze(['user'] as const)
export type JudgePerformer = (typeof JUDGE_PERFORMERS)[number]

/**
 * Everything the system knows about one intent: from what it is recognised, which tools it brings and how it
 * is published. The code that recognises, judges and projects intents knows none of them by name.
 */
export interface IntentDefinition {
  /** Also the key of its view, its runtime hint and its judge question. */
  key: string
  group?: string
  /** The exposable hit of the highest priority names the projection reason; without one it never does. */
  priority?: number | null
  /** Absent for a classification that brings no tools. */
  exposure?: IntentExposure
  sources?: IntentSources
  /** Keeps an earned hit for the conversation's later runs, except when it was published as one of these. */
  ratchet?: { enabled: boolean; excludeMatchedBy?: readonly string[] }
  /** "deny": words from outside are recognised, but bring no tools and are shown to no model. */
  trust?: { untrustedChannel: 'allow' | 'deny' }
  arbiter?: { blocking?: boolean; maxTokens?: number }
  /** Only an explicit false withholds the tools. */
  availability?: (readGate: ReadGate) => boolean | null
  unavailableReason?: string
  /** Constant lines for the system prompt. */
  guidance?: (state: GuidanceState) => string | readonly string[] | null | undefined
  legacy?: PublishedNames
}

export interface IntentExposure {
  mcpServer: string
  toolPack: string
  /** Full names, `mcp__<server>__<tool>`. `toolsOf` serves where the tool registry decides. */
  tools: (run: ToolScope, needs: DefinitionNeeds) => readonly string[]
  /** Other definitions whose tools come along. */
  alsoEnables?: readonly string[]
  /** For these actors the intent is published without its tools. */
  excludeActors?: readonly string[]
}

/** From what an intent is recognised. The ladder consults them in its own order, whatever stands here. */
interface IntentSources {
  /** The platform's own result flowing back in the message: nothing is recognised then. */
  suppress?: readonly RegExp[]
  channel?: Readonly<Record<string, ChannelSource>>
  /** Any explicit task intent, or these in lower case. */
  explicit?: '*' | readonly string[]
  explicitPatterns?: readonly RegExp[]
  files?: FileMaterial
  fast?: readonly FastRule[]
  recall?: RecallSource
  snapshot?: (
    snapshot: CapabilitySnapshot | null,
    run: RunRequest,
    needs: DefinitionNeeds,
  ) => SnapshotFinding | null | undefined
  actor?: ActorSpec
}

interface ChannelSource {
  matched?: boolean
  exposable?: boolean
  ratchet?: boolean
  reason?: string
}

export interface FileMaterial {
  extensions: readonly string[]
  /** The only clue to an attachment without an extension, such as a scan or a pasted image. */
  mimeTypes?: readonly string[]
  /** Finds file names in the message; `fileNamePattern` builds one. */
  textPattern?: RegExp
}

export type FastRule = RegExp | FastRuleSpec

/** Exactly one of `pattern`, `patterns`, `contains` and `groupActivity`, and any of the conditions. */
export interface FastRuleSpec {
  pattern?: RegExp
  patterns?: readonly RegExp[]
  /** A name that the platform defines, found without regard to case. */
  contains?: string
  /** A group of which any member has stirred. */
  groupActivity?: string

  requiresAny?: readonly RegExp[]
  /** The published value of another definition. */
  requiresIntentValue?: { key: string; anyOf: readonly string[] }
  requiresMaterial?: FileMaterial

  matchedBy?: string
  reason?: string
  quote?: string
  value?: string
  extensions?: readonly string[]
}

/** Finds candidates for the judge; it never decides. It needs at least one hint or one name. */
interface RecallSource {
  /** A text that suffices, a pattern, or a weak word that counts beside one of others. */
  hints?: readonly RecallHint[]
  /** What people call the capability. */
  names?: readonly string[]
  /** The yes/no question that the judge answers. */
  criterion: string
  performer?: JudgePerformer
}

export type RecallHint = string | RegExp | { token: string; requires?: readonly string[] }

interface SnapshotFinding {
  matched?: boolean
  matchedBy?: string
  reason?: string
  evidence?: Readonly<Record<string, unknown>>
}

/** Every actor, these, or all but these. */
type ActorSpec = '*' | readonly string[] | { except: readonly string[] }

/** Under which names and in which shapes the results of an intent reach their consumers. */
interface PublishedNames {
  matchedByAlias?: Partial<Record<CanonicalMatchedBy, string>>
  reasons?: Partial<
    Record<'hint' | 'input_file' | 'input_file_mime' | 'referenced_file' | 'fast' | 'actor', string>
  >
  fastText?: 'raw_lowercase'
  view?: LegacyViewShape | ((match: IntentMatch, run: { groupMatches: GroupMatches }) => unknown)
  defaultValue?: string
  /** A fresh object at every call, since callers may change it. */
  missEvidence?: () => Record<string, unknown>
  judgeSwitch?: JudgeSwitch
  projection?: {
    mcpServerKey?: string
    toolPackName?: string
    /** False: no entry in the tool lists of the run. */
    exposureToolsKey?: string | false
    /** A fixed text, "view" for the published value, or false: never names the projection reason. */
    reason?: string | false
    reasonPrefix?: string
    field?: 'view' | ((run: FieldScope) => unknown)
    fieldName?: string
    candidateField?: string
  }
}

export type ReadGate = (name: string) => boolean | null
export type GroupMatches = (group: string) => IntentMatch[]

interface ToolScope {
  snapshot: CapabilitySnapshot | null
  actorType: string | null
}

interface GuidanceState {
  /** The server is mounted and at least one of the definition's own tools is on offer. */
  present: boolean
  unavailableReason: string | null
}

export interface FieldScope {
  match: IntentMatch
  view: unknown
  enabled: boolean
  enabledBy: readonly string[]
  viewOf: (key: string) => unknown
  groupMatches: GroupMatches
}

/** What the functions of definitions ask of the system that they run in. */
export interface DefinitionNeeds {
  tools: Pick<Tools, 'listSystemTools' | 'listSystemMcpToolNames'>
  datasets: Pick<Datasets, 'collectDatasetDeclarations'>
  artifacts: {
    listArtifactTypeModules(): readonly ArtifactTypeModule[]
    getArtifactTypeRegistryVersion(): number
  }
}

export interface ToolFilters {
  server?: string
  toolPack?: string
  actor?: string
}

export interface ArtifactTypeModule {
  artifactType: string
  trigger?: { gated?: boolean; intent?: object }
}

/** A set of definitions that is only known while the system runs. */
export interface IntentContributor {
  source: string
  provide: (needs: DefinitionNeeds) => readonly unknown[]
  /** Changes whenever the set does. */
  version?: (needs: DefinitionNeeds) => number
}

const isNameList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((name) => typeof name === 'string' && name.trim() !== '')

export function isActorSpec(actor: unknown): actor is ActorSpec {
  if (actor === '*') return true
  if (Array.isArray(actor)) return actor.length > 0 && isNameList(actor)
  return isRecord(actor) && Object.keys(actor).join() === 'except' && isNameList(actor.except)
}

/** An unknown actor gets nothing, "every actor" included. */
export function actorSpecMatches(
  actor: string | null | undefined,
  spec: ActorSpec | null | undefined,
): boolean {
  if (!actor || !spec) return false
  if (spec === '*') return true
  return 'except' in spec ? !spec.except.includes(actor) : spec.includes(actor)
}

/** Whether an actor is told of the intent and doesn't get its tools. */
export function isExcludedActor({ exposure }: IntentDefinition, actor: string | null): boolean {
  return actor !== null && exposure?.excludeActors?.includes(actor) === true
}

/** What one run's material says about one intent. */
export interface IntentMatch {
  key: string
  matched: boolean
  /** The published name of what it rests on. */
  matchedBy: string | null
  canonicalMatchedBy: CanonicalMatchedBy | null
  /** The step that decided. */
  source: LadderStep | null
  /** Whether the hit may bring its tools, and whether it may be kept for later runs. */
  exposable: boolean
  ratchet: boolean
  reason: string
  /** The words that triggered the hit or the candidate. */
  quote?: string
  evidence?: Readonly<Record<string, unknown>>
  value?: string
  /** On a miss: the question to which a model would have to say yes. */
  candidate?: JudgeCandidate
  /** False: the words come from outside and are shown to no model. */
  judgeable?: boolean
  /** The message is the platform's own result. */
  suppressed?: true
}

interface JudgeCandidate {
  key: string
  criterion: string
  names?: readonly string[]
  performer?: JudgePerformer
}

export function missOf(key: string): IntentMatch {
  return {
    key,
    matched: false,
    matchedBy: null,
    canonicalMatchedBy: null,
    source: null,
    exposable: false,
    ratchet: false,
    reason: '',
  }
}

export interface BasicView {
  matched: boolean
  matchedBy: string | null
  reason: string
  /** On a miss, when a model may be asked. */
  candidate?: JudgeCandidate
}

/** A match in the shape that the consumers of this intent read. */
export function renderView(
  { legacy = {} }: IntentDefinition,
  match: IntentMatch,
  run: { groupMatches: GroupMatches },
): unknown {
  const { view = 'basic', defaultValue = null, missEvidence } = legacy
  if (typeof view === 'function') return view(match, run)
  if (view === 'value') return (match.matched && (match.value ?? match.reason).trim()) || defaultValue

  const { matched, matchedBy, reason, evidence = {}, candidate, judgeable } = match
  const basic: BasicView = { matched, matchedBy, reason }
  if (view === 'snapshot') return { ...basic, ...(matched ? evidence : missEvidence?.()) }
  const question = candidate && judgeable !== false && { candidate }
  if (view === 'basic') return { ...basic, ...question }
  const { files = [], extensions = [] } = evidence
  return { matched, matchedBy, matchedFiles: files, matchedExtensions: extensions, reason, ...question }
}
