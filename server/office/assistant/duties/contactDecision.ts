import { AppError } from '../../../base/errors.ts'

/** Tell the user now, tell them nothing, or keep to what was agreed with them. */
export type ContactDecision = 'contact' | 'silent' | 'defer'

/** Whether the user is told is decided here; the model only decides how to say it. */
export function checkContactDecision({
  decision,
  inspected,
  mustReason = null,
  hasAgreement = false,
  rejection,
}: {
  decision: ContactDecision
  inspected: boolean
  mustReason?: string | null
  hasAgreement?: boolean
  /** What the model reads when it would rather say nothing. */
  rejection: string
}): ContactDecision {
  if (!inspected) throw new AppError('DUTY_NOT_INSPECTED', '必须先完成事实调查')
  if (decision === 'defer' && !hasAgreement) throw new AppError('NO_AGREEMENT', '无既有约定，不可 defer')
  if (decision === 'silent' && mustReason) throw new AppError('MUST_NOTIFY_SILENT_REJECTED', rejection)
  return decision
}
