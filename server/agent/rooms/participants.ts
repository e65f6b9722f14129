import { ASSISTANT_NAME } from '../../../contracts/assistantName.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import { AppError } from '../../base/errors.ts'
import { participantKey, type RoomParty, roomUserId, type UserId } from './vocabulary.ts'

/** Somebody who takes part in a conversation. */
export interface RoomParticipant {
  kind: 'user' | 'employee' | 'mivo'
  /** Null for the assistant, of whom there is one. */
  id: string | null
  name: string | null
  /** Founders follow from the conversation itself; guests joined later and are stored. */
  role: 'founder' | 'guest'
  joinedAt: string
  /** Which definition an employee works by. */
  brainRef: string | null
}

/** What is known about a session's times. */
interface SessionTimes {
  createdAt?: string | null | undefined
  lastActivity?: string | null | undefined
}

/** The fields of a session's metadata that say who takes part. */
export interface ParticipantMetadata {
  employeeId?: string | null | undefined
  employeeName?: string | null | undefined
  createdAt?: string | null | undefined
  participants?: unknown
}

const KINDS = ['user', 'employee', 'mivo'] as const

/** A guest as it is stored; fails when a field is wrong. */
export function normalizeGuestParticipant(value: unknown): RoomParticipant {
  const guest = isRecord(value) ? value : {}
  const kind = KINDS.find((known) => known === guest.kind)
  if (guest.role !== 'guest' || !kind) throw invalidParticipant('Invalid guest participant')
  const id = trimmed(guest.id)
  if ((kind === 'mivo') !== (id === null)) throw invalidParticipant('Invalid participant id')
  const brainRef = trimmed(guest.brainRef)
  if (brainRef !== null && kind !== 'employee') throw invalidParticipant('Invalid participant brain')
  const joinedAt = isGiven(guest.joinedAt) ? readTime(guest.joinedAt) : new Date().toISOString()
  if (joinedAt === null) throw invalidParticipant('Invalid participant joinedAt')
  return { kind, id, name: trimmed(guest.name), role: 'guest', joinedAt, brainRef }
}

/** The founders of a conversation, then its guests by the time at which they joined. */
export function deriveSessionParticipants(
  session: SessionTimes | null | undefined,
  meta: ParticipantMetadata | null | undefined,
  userId: UserId,
  includeGuests: boolean,
): RoomParticipant[] {
  const joinedAt =
    session?.createdAt || meta?.createdAt || session?.lastActivity || '1970-01-01T00:00:00.000Z'
  const founder = (kind: 'user' | 'employee', id: string, name: string | null): RoomParticipant => ({
    kind,
    id,
    name,
    role: 'founder',
    joinedAt,
    brainRef: null,
  })
  const founders = [founder('user', roomUserId(userId), null)]
  if (meta?.employeeId) founders.push(founder('employee', meta.employeeId, meta.employeeName ?? null))
  return includeGuests ? [...founders, ...readGuests(meta?.participants, founders)] : founders
}

/** Who may be asked into a room. An employee will need a policy of admission, which doesn't exist yet. */
export function getRoomJoinableParticipants(): readonly RoomParticipant[] {
  const joinedAt = new Date().toISOString()
  return [{ kind: 'mivo', id: null, name: ASSISTANT_NAME, role: 'guest', joinedAt, brainRef: null }]
}

/** The guest whom a question is for, or null when they may not join. */
export function admitRoomParticipant(
  room: { participants: readonly RoomParticipant[] },
  target: RoomParty,
  joinable: readonly RoomParticipant[] = getRoomJoinableParticipants(),
): RoomParticipant | null {
  const isAssistant = target.kind === 'mivo' && !isGiven(target.id)
  const isEmployee = target.kind === 'employee' && trimmed(target.id) !== null
  if (!isAssistant && !isEmployee) return null
  const key = participantKey(target)
  const admitted = joinable.find((participant) => participantKey(participant) === key)
  if (!admitted) return null
  const present = room.participants.find((participant) => participantKey(participant) === key)
  const joinedAt = present?.joinedAt ?? new Date().toISOString()
  return { ...admitted, ...present, role: 'guest', joinedAt }
}

/** Stored entries that are wrong are passed over: they must neither break a list nor pose as a founder. */
function readGuests(stored: unknown, founders: readonly RoomParticipant[]): RoomParticipant[] {
  const known = new Set(founders.map(participantKey))
  const guests: RoomParticipant[] = []
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!isRecord(entry) || !isGiven(entry.joinedAt)) continue
    try {
      const guest = normalizeGuestParticipant(entry)
      if (known.has(participantKey(guest))) continue
      known.add(participantKey(guest))
      guests.push(guest)
    } catch {}
  }
  const order = (guest: RoomParticipant) => [guest.joinedAt, guest.kind, guest.id ?? ''].join('\n')
  return guests.sort((a, b) => (order(a) < order(b) ? -1 : 1))
}

const isGiven = (value: unknown) => value !== undefined && value !== null

function trimmed(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

function readTime(value: unknown): string | null {
  const time = typeof value === 'string' || typeof value === 'number' ? new Date(value) : null
  return time && !Number.isNaN(time.getTime()) ? time.toISOString() : null
}

/** What can be wrong with somebody who is to join a room. */
export function invalidParticipant(
  message:
    | 'Invalid guest participant'
    | 'Invalid participant id'
    | 'Invalid participant brain'
    | 'Invalid participant joinedAt',
): AppError {
  return new AppError('INVALID_PARTICIPANT', message, { statusCode: 400 })
}
