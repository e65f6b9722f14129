import type { JsonRecord } from '../../../base/data/jsonValues.ts'

/** What a type makes of a payload: the parts of the envelope that only it knows. */
export interface BuiltArtifact {
  data: JsonRecord
  spec?: JsonRecord
  /** One line. */
  summary?: string
  title?: string
  /** Explains the content on its own when nothing can draw it. */
  preview?: { fallbackMarkdown: string }
  /** A task waits for the user, so the workbench opens by itself. */
  requiresUserAction?: boolean
}

/** How a request for a type is recognised in what people write. */
export interface ArtifactTypeTrigger {
  /** Made only when a skill's contract or the user has asked for it, never because an agent thinks so. */
  gated: boolean
  intent?: {
    /** What the model judge is asked about an unclear message. */
    criterion: string
    recallHints?: readonly (string | { token: string; requires: readonly string[] })[]
    fastPatterns?: readonly RegExp[]
    /** The type's own result coming back. */
    suppressPatterns?: readonly RegExp[]
    names?: readonly string[]
    performer?: 'user'
    material?: { extensions: readonly string[]; mimeTypes: readonly string[]; textPattern: RegExp }
  }
  /** When to make one, and what doesn't count as having made it. */
  note?: string
  /** The whole manual of the payload, which the agent reads before its first call. */
  readonly reference?: string
}

interface Named {
  workspacePath?: string | undefined
  artifactId?: string | null | undefined
  dedupeKey?: string | null | undefined
}

export interface CreationAnswer {
  /** Answers what is there already, and writes nothing. */
  reuse?: { artifactId: string; artifact: JsonRecord | null; notice: string; reviewState: object }
  /** The envelope's id; what stands there is replaced. */
  artifactId?: string
  previous?: object
  /** Whether the call was recognised as one of a known batch, told to the agent. */
  dedupe?: object
}

/** Who submits verdicts, as the host knows it. */
export interface VerdictSource {
  confirmedBy?: string | null | undefined
  confirmationRef?: string | null | undefined
  workspaceId?: string | null | undefined
  sessionActor?: object | null | undefined
}

/** Everything that is particular to one type of artifact. Without it the type is a label on an ordinary card. */
export interface ArtifactTypeManifest {
  artifactType: string
  /** How the page draws it. */
  primitive?: string
  defaultPurpose?: string
  /** Fails for a payload that the agent has to correct. */
  buildFromData(payload: unknown, context: { title?: string | undefined }): BuiltArtifact
  /** The answers of the workbench that can be used. */
  normalizeDecisions?(payload: unknown, context?: { data?: unknown }): object[]
  trigger?: ArtifactTypeTrigger

  /** Lets the creations of one workspace go through the next two hooks one after the other. */
  creationTurn?<T>(workspacePath: string, work: () => Promise<T>): Promise<T>
  resolveIdempotentCreate?(call: {
    data: unknown
    built: BuiltArtifact
    workspacePath: string | undefined
  }): Promise<CreationAnswer | null>
  /** What it answers is added to the answer of the creation. */
  recordCreatedArtifact?(call: {
    artifact: JsonRecord
    data: unknown
    built: BuiltArtifact
    workspacePath: string | undefined
    previous: object | undefined
  }): Promise<object | null>

  readReviewState?(named: Named): Promise<object | object[] | null>
  /** Null when the artifact is none of this type's. */
  recordVerdicts?(
    submission: VerdictSource & { workspacePath: string; artifactId: string; payload: { verdicts: unknown } },
  ): Promise<object | null>
  archiveReview?(named: Named): Promise<object | null>
}
