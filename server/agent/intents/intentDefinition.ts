import type { DefinitionNeeds } from './definitionNeeds.ts'
import type { IntentMatch } from './ladder/intentMatch.ts'
import type { CapabilitySnapshot, RunRequest } from './runRequest.ts'
import type { CanonicalMatchedBy, JudgePerformer, JudgeSwitch, LegacyViewShape } from './vocabulary.ts'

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
export interface IntentSources {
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

export interface ChannelSource {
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
export interface RecallSource {
  /** A text that suffices, a pattern, or a weak word that counts beside one of others. */
  hints?: readonly RecallHint[]
  /** What people call the capability. */
  names?: readonly string[]
  /** The yes/no question that the judge answers. */
  criterion: string
  performer?: JudgePerformer
}

export type RecallHint = string | RegExp | { token: string; requires?: readonly string[] }

export interface SnapshotFinding {
  matched?: boolean
  matchedBy?: string
  reason?: string
  evidence?: Readonly<Record<string, unknown>>
}

/** Every actor, these, or all but these. */
export type ActorSpec = '*' | readonly string[] | { except: readonly string[] }

/** Under which names and in which shapes the results of an intent reach their consumers. */
export interface PublishedNames {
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

export interface ToolScope {
  snapshot: CapabilitySnapshot | null
  actorType: string | null
}

export interface GuidanceState {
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
