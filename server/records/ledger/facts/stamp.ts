import {
  actorKindInvalid,
  confirmationRefRequired,
  confirmedAtInvalid,
  confirmedByRequired,
  factTypeRequired,
  payloadNotJson,
  payloadNotSerialisable,
  subjectKeyRequired,
} from '../errors.ts'
import { type ActorKind, LEDGER_ACTOR_KINDS } from '../vocabulary.ts'
import { normalizeFactType, normalizeSubjectKey, textOrNull, toIsoTime } from './normalise.ts'

/** Who vouches for a fact, as the writer says it. */
export interface StampInput {
  actorKind?: string | null | undefined
  confirmedBy?: string | null | undefined
  confirmationRef?: string | null | undefined
  /** Now, when it isn't given. */
  confirmedAt?: string | number | Date | null | undefined
}

export interface StampedInput extends StampInput {
  factType?: string | null | undefined
  subjectKey?: string | number | null | undefined
}

/** A stamp that stands, in the form in which it is stored. */
export interface Stamp {
  factType: string
  subjectKey: string
  actorKind: ActorKind
  confirmedBy: string
  confirmationRef: string
}

/** The first thing that is missing is refused, in words with which an agent can mend it. */
export function validateStampedInput(input: StampedInput): Stamp {
  const factType = normalizeFactType(input.factType)
  if (!factType) throw factTypeRequired()
  const subjectKey = normalizeSubjectKey(input.subjectKey)
  if (!subjectKey) throw subjectKeyRequired(factType)
  const named = textOrNull(input.actorKind)?.toLowerCase()
  const actorKind = LEDGER_ACTOR_KINDS.find((kind) => kind === named)
  if (!actorKind) throw actorKindInvalid(input.actorKind)
  const confirmedBy = textOrNull(input.confirmedBy)
  if (!confirmedBy) throw confirmedByRequired(actorKind)
  const confirmationRef = textOrNull(input.confirmationRef)
  if (!confirmationRef) throw confirmationRefRequired(actorKind)
  return { factType, subjectKey, actorKind, confirmedBy, confirmationRef }
}

/** A time that can't be read is refused: the present in its place would be a false statement. */
export function readConfirmedAt(value: StampInput['confirmedAt'], now: string): string {
  if (textOrNull(value) === null) return now
  const time = toIsoTime(value)
  if (!time) throw confirmedAtInvalid(value)
  return time
}

/** The free fields as JSON text. What they mean is the fact type's business. */
export function serialisePayload(payload: unknown): string {
  if (typeof payload === 'string') return checkedJson(payload.trim())
  try {
    const text = JSON.stringify(payload ?? {})
    if (text !== undefined) return text
  } catch {
    // Told below.
  }
  throw payloadNotSerialisable()
}

function checkedJson(text: string): string {
  if (!text) return '{}'
  try {
    return JSON.parse(text) === null ? '{}' : text
  } catch {
    throw payloadNotJson()
  }
}
