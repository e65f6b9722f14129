import { AppError } from '../appError.ts'

/** The HTTP status of each refusal. The codes are stable; callers and the model act on them. */
const STATUS_OF_CODE = {
  WORK_NOT_FOUND: 404,
  /** The work changed meanwhile, or its state forbids the operation. */
  WORK_STATE_CONFLICT: 409,
  WORK_PERMISSION_REQUIRED: 403,
  /** A trusted identity, conversation or request key is missing. */
  WORK_BINDING_FAILED: 409,
  WORK_HOSTING_UNAVAILABLE: 503,
  WORK_CLAIM_UNAVAILABLE: 409,
  WORK_TARGET_UNAVAILABLE: 409,
  WORK_INPUT_UNAVAILABLE: 409,
  WORK_INPUT_CHANGED: 400,
  /** The contract or declaration is incomplete, malformed, too large, or not in the user's language. */
  WORK_SCOPE_UNCLEAR: 400,
  WORK_SUPPLY_REJECTED: 400,
  /** The same request came again with other content. */
  WORK_REQUEST_CONFLICT: 400,
  /** The details carry `currentRevision` and `current`. */
  WORK_REVISION_CONFLICT: 400,
  WORK_REVISION_REJECTED: 400,
  /** The change, such as another period, needs a work of its own. */
  WORK_REVISION_NEW_WORK: 400,
  WORK_TAKEOVER_UNDONE: 400,
  WORK_EXECUTOR_MISMATCH: 400,
  /** With every step approved by hand, nothing can run unattended. */
  WORK_TRUST_UNSUPPORTED: 400,
  WORK_TARGET_EVIDENCE_INVALID: 400,
  WORK_TARGET_AMBIGUOUS: 400,
  WORK_CAPACITY_EXCEEDED: 400,
  WORK_HANDOFF_CAPABILITY_ONLY: 400,
} as const
export type WorkErrorCode = keyof typeof STATUS_OF_CODE

/** A refusal of delegated work; its message is written for the user or the model. */
export class WorkError extends AppError {
  declare readonly code: WorkErrorCode
  declare readonly details: Record<string, unknown>
  /** Whether something was carried out in spite of the refusal. */
  readonly executed: boolean

  constructor(
    code: WorkErrorCode,
    message: string,
    details: Record<string, unknown> = {},
    { executed = false, cause }: { executed?: boolean; cause?: unknown } = {},
  ) {
    super(code, message, { statusCode: STATUS_OF_CODE[code], details, cause })
    this.name = 'WorkError'
    this.executed = executed
  }
}
