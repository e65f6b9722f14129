import { listOf, recordOf } from '../../../../base/data/jsonValues.ts'
import { textField } from '../payloadFields.ts'

/** The finding holds, it doesn't, or nobody can tell yet. What follows from it is the scenario's business. */
export const VERDICTS = ['confirmed', 'dismissed', 'needs_more_evidence'] as const
export type VerdictValue = (typeof VERDICTS)[number]

export const isVerdict = (value: unknown): value is VerdictValue =>
  VERDICTS.some((verdict) => verdict === value)

/** What a person has decided about one finding. */
export interface VerdictRow {
  findingId: string
  verdict: VerdictValue
  resolutionId?: string
  note?: string
}

/**
 * The rows of a submission that can be taken. What they are checked against is always what the server has kept, never
 * what a page or an agent says of the board.
 */
export function normalizeVerdictRows(payload: unknown, board: unknown): VerdictRow[] {
  const { verdicts } = recordOf(payload)
  const { resolutionPrompt, resolutionOptions, findings } = recordOf(board)
  const resolutions = idsOf(resolutionOptions)
  const known = idsOf(findings)
  const asksResolution = resolutionPrompt === 'inline' && resolutions.size > 0

  return listOf(verdicts).flatMap((row): VerdictRow[] => {
    const { verdict, ...fields } = recordOf(row)
    const findingId = textField(fields.findingId, 200).trim()
    if (!isVerdict(verdict) || findingId === '' || (known.size > 0 && !known.has(findingId))) return []
    const resolutionId = textField(fields.resolutionId, 200).trim()
    // Elsewhere nobody was asked for one, so nobody can have chosen it.
    const isInOrder = asksResolution ? resolutions.has(resolutionId) : resolutionId === ''
    if (verdict === 'confirmed' && !isInOrder) return []
    const note = textField(fields.note).trim()
    return [
      {
        findingId,
        verdict,
        ...(verdict === 'confirmed' && resolutionId && { resolutionId }),
        ...(note && { note }),
      },
    ]
  })
}

function idsOf(list: unknown): ReadonlySet<string> {
  return new Set(
    listOf(list)
      .map((entry) => textField(recordOf(entry).id).trim())
      .filter((id) => id !== ''),
  )
}
