import type { ReportState } from '../../../../contracts/work/reportStates.ts'
import type { Submission } from '../../../../contracts/work/submission.ts'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import type { TERMINAL_WORK_PHASES, WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type {
  AttemptSessionMode,
  AttemptTrigger,
  BlockerCardState,
  BlockerKind,
  BlockerState,
  HandoffDraftState,
  InputKind,
  OriginKind,
  OutcomeKind,
  RevisionKind,
  RevisionSource,
  SessionBindingRole,
  StopReason,
} from '../../../../contracts/work/workVocabulary.ts'

/**
 * What the store hands out. In `origin`, `reportTo` and `source`, `workspaceId` is a workspace's key, as the rooms use
 * it; in `target` and `run` it is the name of its folder, as the run database does, and `projectName` is the key.
 */

export type TerminalWorkPhase = (typeof TERMINAL_WORK_PHASES)[number]

/** Whose works an operation may see. */
export interface WorkScope {
  localEpoch: string
  ownerUserId: string
}

export interface ConversationPlace {
  workspaceId: string
  conversationId: string
}

export type WorkExecutor = { kind: 'employee'; employeeId: string } | { kind: 'workspace' }

export interface RunRef {
  workspaceId: string
  runId: string
}

/** One fixed version of something that was delivered. */
export interface DeliveryRef {
  deliveryId: string
  revision: number
  title: string | null
}

export interface WorkReport {
  state: ReportState
  messageId: string | null
  publishedAt: string | null
  attempts: number
}

export interface Work extends WorkScope {
  workId: string
  origin: ConversationPlace & { requestRef: string; aliases: string[] }
  requestFingerprint: string
  title: string
  target: { workspaceId: string; projectName: string; executor: WorkExecutor }
  approvalPreset: string
  contractRevision: number
  contract: WorkContract | null
  contractHash: string
  relatedWorkId: string | null
  routingId: string | null
  phase: WorkPhase
  /** Grows by one with every change; whoever read an older one changes nothing. */
  stateSeq: number
  run: RunRef | null
  engineRunId: string | null
  providerSessionRef: string | null
  cancelRequestedAt: string | null
  cancelSource: string | null
  resultOutcomeId: string | null
  report: WorkReport
  createdAt: string
  updatedAt: string
  finishedAt: string | null
  currentAttemptNo: number
  waitingSince: string | null
  originKind: OriginKind
  /** Where progress and results go. */
  reportTo: ConversationPlace
  /** The revision that waits until the result has been taken in. */
  pendingRevision: number | null
  stopReason: StopReason | null
  /** What a claimed conversation had delivered before its hand-over. */
  priorDeliveries: DeliveryRef[]
}

export type AttemptEndState =
  TerminalWorkPhase | 'blocked' | 'partial' | 'paused' | 'superseded' | 'deferred' | 'not_started'

export interface Attempt {
  workId: string
  attemptNo: number
  trigger: AttemptTrigger
  run: RunRef
  engineRunId: string | null
  providerSessionRef: string | null
  sessionMode: AttemptSessionMode | null
  /** The last supplement that it has taken up; null until it starts. */
  supplementCursor: number | null
  contractRevision: number
  createdAt: string
  startedAt: string | null
  endedAt: string | null
  endState: AttemptEndState | null
}

/** How a revision differs from the one before. */
export interface ContractDiff {
  changed?: string[]
  coverage?: { removed: string[]; added: string[] }
  inputs?: { added: string[]; removed: string[] }
  addedRequirements?: string[]
  addedConstraints?: string[]
}

export interface Revision {
  workId: string
  revision: number
  baseRevision: number | null
  kind: RevisionKind
  source: RevisionSource
  contract: WorkContract | null
  contractHash: string
  userQuote: string | null
  quoteMessageRef: string | null
  diff: ContractDiff
  state: 'active' | 'pending' | 'superseded'
  resultOutcomeId: string | null
  report: WorkReport
  finishedAt: string | null
  noticeMessageId: string | null
  createdAt: string
}

export type SupplementItem =
  | {
      kind: 'attachment'
      name: string
      /** Where it came from; what came from another workspace doesn't say where it lay there. */
      source: { workspaceId: string | null; path: string | null; fingerprint: string | null }
      /** Below the folder of the target workspace. */
      copy: { path: string; fingerprint: string }
    }
  | { kind: 'workspace_file'; path: string; fingerprint: string }
  | { kind: 'dataset_revision'; datasetId: string; revision: number }

export type SupplementSource =
  'mivo_turn' | 'room_takeover' | 'execution_session' | 'material_event' | 'scope_narrowing'

export interface Narrowing {
  revision: number
  previousRevision: number
  previousContractHash: string
  excludedUnits: string[]
}

export interface SupplementBody {
  source: SupplementSource
  /** Whether something was supplied; a bare "go on" brings nothing. */
  material: boolean
  items: SupplementItem[]
  /** What the user said, when the words themselves are the supplement. */
  text?: string
  continue?: boolean
  narrowing?: Narrowing
  /** The way by which it came: a button, a hand-off, a word in a room. */
  via?: string
  /** The user's message, and what it asked for. */
  messageRef?: string
  requestHash?: string
}

/** A version of a delivery as results and waits keep it, and why it stands there. */
export type DeliveryEntry = {
  /** The agreed output; none for a version that is only there to be compared. */
  key: string | null
  required: boolean
  /**
   * "not_owned" was made by another run. The last three are versions of attempts that were cut off, came before or
   * were replaced: shown, never counted. "withdrawn" is never stored: it was published, and undone since.
   */
  state:
    | 'published'
    | 'pending'
    | 'failed'
    | 'missing'
    | 'not_owned'
    | 'reference'
    | 'earlier'
    | 'superseded'
    | 'withdrawn'
  deliveryId: string | null
  revision: number | null
  title: string | null
  requestId?: string | null
  error?: string | null
  /** The declaration named no request, and only this version could be meant. */
  boundBy?: 'run_occurrence'
  attemptNo?: number
}

/** What whoever ended the work has written down about it; an end without a declaration has little more than a reason. */
export type ResultBody = {
  phase: TerminalWorkPhase
  reason?: string | null
  /** The reason in the user's words. */
  message?: string | null
  code?: string | null
  /** By which way the user stopped the work. */
  stoppedBy?: string | null
  source?: string | null
  outcome?: Submission['outcome'] | null
  summary?: string | null
  summarySource?: 'executor_submission' | null
  coverage?: Submission['coverage'] | null
  openIssues?: string[]
  checks?: string[]
  gaps?: BlockerContent['gaps']
  deliveries?: DeliveryEntry[]
  earlierDeliveries?: DeliveryEntry[]
  supersededDeliveries?: DeliveryEntry[]
  previousVersion?: {
    revision: number
    resultId: string
    phase: TerminalWorkPhase | null
    finishedAt: string | null
    deliveries: DeliveryRef[]
  } | null
  inputChecks?: {
    inputKey: string
    kind: InputKind
    check: InputCheck
    acceptedRevision?: number | null
    currentRevision?: number | null
  }[]
  inputRevisionMismatch?: { datasetId: string; accepted: number | null; used: number }[]
  /** How many the ended attempt has taken up, what they were, and how many came too late for it. */
  supplements?: number
  supplementsHandled?: string[]
  lateSupplements?: number
  scopeNarrowing?: { excludedUnits: string[] } | null
}

interface OutcomeBodies {
  submission: Submission
  supplement: SupplementBody
  user_supplement: { messageRef: string; at: string; text?: string }
  result: ResultBody
}

/** Something that was written down about a work for good. */
export interface Outcome<Kind extends OutcomeKind = OutcomeKind> {
  /** Grows with every outcome of any work. */
  seq: number
  attemptNo: number | null
  outcomeId: string
  workId: string
  runId: string | null
  contractHash: string | null
  kind: Kind
  body: OutcomeBodies[Kind] | null
  contentHash: string
  createdAt: string
}

export type ResolutionWay =
  | { kind: 'dataset'; datasetId: string; baselineRevision: number | null }
  | { kind: 'scope_narrowing'; units: string[] }
  | { kind: 'file' }
  | { kind: 'continue' }

export interface CompletedScope {
  outcome?: Submission['outcome'] | null
  summary?: string | null
  coverage?: Submission['coverage'] | null
  openIssues?: string[]
  deliveries?: DeliveryEntry[]
}

/** Why a work waits, and how the wait ends. */
export interface BlockerContent {
  kind: BlockerKind
  gaps: { key: string; need: string; impact: string }[]
  completedScope: CompletedScope
  resolvableBy: ResolutionWay[]
  reason: { code?: string; message?: string; [field: string]: unknown }
}

/** The code of a wait for the workspace itself: it is archived, or its disk is away. */
export const WORKSPACE_AWAY = 'workspace_away'
/** The workspace is back, and the employee was not assigned to it again. */
export const EMPLOYEE_AWAY = 'employee_away'

export interface Blocker extends BlockerContent {
  blockerId: string
  workId: string
  attemptNo: number | null
  /** Two with the same one are the same problem. */
  fingerprint: string
  /** Supplements up to this one were known when the wait began. */
  supplementBaseline: number
  state: BlockerState
  card: { state: BlockerCardState; messageId: string | null; publishedAt: string | null }
  expiresAt: string | null
  createdAt: string
  updatedAt: string
  closedAt: string | null
}

export interface WorkInput {
  workId: string
  inputKey: string
  kind: InputKind
  datasetId: string | null
  datasetRevision: number | null
  recordId: string | null
  recordRevision: number | null
  path: string | null
  acceptedFingerprint: string | null
  finalFingerprint: string | null
  finalCheck: InputCheck | null
  checkedAt: string | null
}

/** An input as it is pinned when it is named. */
export type NewWorkInput = Pick<WorkInput, 'inputKey' | 'kind'> &
  Partial<
    Pick<
      WorkInput,
      'datasetId' | 'datasetRevision' | 'recordId' | 'recordRevision' | 'path' | 'acceptedFingerprint'
    >
  >

export const INPUT_CHECKS = ['unchanged', 'changed', 'unavailable'] as const
export type InputCheck = (typeof INPUT_CHECKS)[number]

/** One file that may go along with a job that is handed over. */
export type Material = {
  /** The same within one takeover is the same material. */
  key: string
  name: string
  title: string | null
  /** Null where nobody has sealed it. */
  fingerprint: string | null
} & ({ kind: 'delivery'; deliveryId: string; revision: number } | { kind: 'file'; path: string })

/** A job that leaves its conversation for another workspace as soon as the user agrees. */
export interface HandoffDraft extends WorkScope {
  draftId: string
  takeoverId: string
  requestRef: string
  source: ConversationPlace
  target: { workspaceId: string; executor: WorkExecutor }
  contract: WorkContract | null
  routingId: string
  evidenceRefs: string[]
  materials: Material[]
  userChoice: boolean
  state: HandoffDraftState
  cardMessageId: string | null
  workId: string | null
  expiresAt: string
  createdAt: string
  updatedAt: string
}

/** What a conversation is to a work; the report place is no binding, and counts as one. */
export type SessionRole = SessionBindingRole | 'report'
