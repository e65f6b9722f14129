/** What intents are recognised from: the parts of a run request that matter here. */
export type RunRequest = Loose<{
  userMessage: string
  /** The task as its caller names it; callers set one of the four. */
  taskIntent: string
  task: Loose<{ intent: string }>
  executionPolicy: Loose<{ taskIntent: string }>
  automationKind: string
  externalChannel: string
  untrustedChannel: boolean
  actorType: string
  /** What earlier runs of the conversation earned, by intent key; some of it in older shapes. */
  runtimeHints: Readonly<Record<string, unknown>>
  nextRunHints: Readonly<Record<string, unknown>>
  /** Paths, file records and lists of them. */
  inputFiles: unknown
  selectedFiles: unknown
  attachments: unknown
  images: unknown
  workspaceCapabilitySnapshot: CapabilitySnapshot
  workspaceCapabilityContext: Loose<{ snapshot: CapabilitySnapshot }>
  triggerType: string
  routineContext: Loose<{ experienceCount: number }>
  connectorActivation: ConnectorActivation
}>

/** What the workspace can use, as far as intents follow from it. */
export type CapabilitySnapshot = Loose<{
  runtimeExposure: Loose<{
    mcpServers: Loose<{ database: boolean }>
    tools: Loose<{ database: readonly string[] }>
  }>
  capabilities: Loose<{ skills: readonly SkillCapability[] }>
}>

export type SkillCapability = { name: string } & Loose<{
  requiresLedger: boolean
  ledgerFactTypes: readonly LedgerFactType[]
  datasetDeclarations: readonly object[]
  datasetUsage: readonly string[]
  artifactContract: SkillArtifactContract
}>

export type SkillArtifactContract = Loose<{
  enabled: boolean
  skillName: string
  artifactTypes: readonly string[]
}>

export type LedgerFactType = { type: string } & Loose<{ description: string; subjectKeyRule: string }>

/** Which enterprise connectors the host mounts in this run. */
export type ConnectorActivation = Loose<{
  available: readonly { key: string }[]
  unactivated: readonly { key: string }[]
  mountKeys: ReadonlySet<string>
  enforced: boolean
}>

/** Callers leave out what they don't have, or pass it on as nothing. */
type Loose<Fields> = { [Name in keyof Fields]?: Fields[Name] | null | undefined }
