import type { RoomScope } from '../vocabulary.ts'

export type RefusalReason =
  | 'invalid-input'
  | 'invalid-transition'
  | 'invalid-reply'
  | 'scope-mismatch'
  | 'not-owner'
  | 'session-deleted'
  | 'unsupported'
  | 'takeover-busy'
  | 'not-found'
  | 'store-unavailable'

/** Every operation of the store answers this instead of failing. */
export interface Refused {
  ok: false
  persisted: false
  reason: RefusalReason
}

/** Ends an operation from inside its transaction, which is undone. */
export class Refusal extends Error {
  readonly reason: RefusalReason

  constructor(reason: RefusalReason) {
    super(reason)
    this.reason = reason
  }
}

export function refuse(reason: RefusalReason): never {
  throw new Refusal(reason)
}

export function requireText(value: unknown): string {
  return typeof value === 'string' && value !== '' ? value : refuse('invalid-input')
}

/** Null when it was not given; given, it has to be a name. */
export function optionalName(value: unknown): string | null {
  return value === undefined || value === null ? null : requireText(value)
}

export function optionalText(value: unknown): string | null {
  if (value === undefined || value === null) return null
  return typeof value === 'string' ? value : refuse('invalid-input')
}

export function requireOneOf<Known extends string>(known: readonly Known[], value: unknown): Known {
  return known.find((each) => each === value) ?? refuse('invalid-input')
}

export function requireScope(scope: RoomScope): RoomScope {
  return {
    conversationId: requireText(scope?.conversationId),
    workspaceId: requireText(scope?.workspaceId),
    userId: requireText(scope?.userId),
  }
}
