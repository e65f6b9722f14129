import { ASSISTANT_NAME } from '../../../contracts/assistantName.ts'

/** The words that stored rooms, pages and neighbours share. */

export const ROOM_MESSAGE_KINDS = Object.freeze([
  'chat',
  'work_result',
  'work_blocker',
  'work_notice',
] as const)
export type RoomMessageKind = (typeof ROOM_MESSAGE_KINDS)[number]
/** Written by the host about delegated work, never by a model. */
export type HostCardKind = Exclude<RoomMessageKind, 'chat'>

export type RoomAuthorKind = 'user' | 'employee' | 'mivo' | 'workspace'
export type RoomMessageStatus = 'streaming' | 'complete' | 'degraded' | 'cancelled'

/** What the assistant was asked to do with a job that it takes over from a conversation. */
export const ROOM_TAKEOVER_KINDS = Object.freeze(['follow', 'revise', 'handoff'] as const)
export type RoomTakeoverKind = (typeof ROOM_TAKEOVER_KINDS)[number]

/** What an answer of the assistant can promise: such a job, or to go on with the one about which it has asked. */
export const ROOM_PROMISES = Object.freeze([...ROOM_TAKEOVER_KINDS, 'resume'] as const)
export type RoomPromise = (typeof ROOM_PROMISES)[number]

/** The assistant's answer said so, or the conversation's menu. */
export const ROOM_TAKEOVER_TRIGGERS = Object.freeze(['mouth', 'menu'] as const)
export type RoomTakeoverTrigger = (typeof ROOM_TAKEOVER_TRIGGERS)[number]

export const ACTIVE_ROOM_TAKEOVER_STATES = Object.freeze(['undo_window', 'running', 'awaiting_user'] as const)
export const ROOM_TAKEOVER_STATES = Object.freeze([
  ...ACTIVE_ROOM_TAKEOVER_STATES,
  'done',
  'failed',
  'undone',
] as const)
export type RoomTakeoverState = (typeof ROOM_TAKEOVER_STATES)[number]

/** The displayed reasoning of one answer is kept and shown up to here. */
export const MAX_REASONING_CHARS = 100_000

/** One conversation of one workspace and user. */
export interface RoomScope {
  conversationId: string
  workspaceId: string
  userId: string
}

/** Who an utterance is by or for; the assistant, of whom there is one, has no id. */
export interface RoomParty {
  kind: string
  id?: string | null | undefined
}

export type UserId = string | number | null | undefined

/** The name under which a participant's place in a room is kept. */
export const participantKey = ({ kind, id }: RoomParty) => `${kind}:${id ?? ''}`

/** The id as rooms know it; an installation without accounts has one user. */
export const roomUserId = (userId: UserId) =>
  userId === null || userId === undefined || userId === '' ? 'default' : String(userId)

/** The assistant goes by its present name, whatever a stored message says. */
export function displayAuthorName(author: { kind: string; name?: string | null }, fallback: string): string {
  return author.kind === 'mivo' ? ASSISTANT_NAME : author.name || fallback
}
