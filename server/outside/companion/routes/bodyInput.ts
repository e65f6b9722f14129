/*
 * Turns the unknown values of a request into typed ones, or throws the refusal invalid_request.
 * Small checks for one value are put together into functions that take a whole record of a route.
 * Nothing is kept between calls and nothing is changed, so a route can run them all before it
 * acts.
 */
import {
  ACK_REPLIES,
  BRAKES,
  PRESENCE_STATES,
  SHARE_TARGETS,
  WAKE_ENVIRONMENTS,
  WAKE_PLATFORMS,
} from '../../../../contracts/body/bodyProtocol.ts'
import { type JsonRecord, stringOf } from '../../../base/data/jsonValues.ts'
import { refusal } from '../refusal.ts'

/** The shapes of what a body sends. Whatever has another one is no request. */

const ACK_SAY_MAX = 50

/**
 * Compares without converting, and returns the value from the list, which gives the caller the
 * narrow type.
 */
function oneOf<Value extends string>(values: readonly Value[], given: unknown): Value {
  const value = values.find((value) => value === given)
  if (value === undefined) throw refusal('invalid_request')
  return value
}

/** Not empty, and no longer than that. */
export function requireText(given: unknown, limit: number): string {
  // The limit counts UTF-16 units, so a character outside the basic plane takes two.
  const text = stringOf(given)
  if (!text || text.length > limit) throw refusal('invalid_request')
  return text
}

/** The kind of an item, a colon and its key there. */
export function requireItemId(given: unknown): string {
  const itemId = requireText(given, 500)
  // 'work:w' passes; 'work:' and 'Work:w' don't. The key may hold further colons, slashes and
  // dots, but no control characters such as a line break.
  if (!/^[a-z]+:[^\p{Cc}]+$/u.test(itemId)) throw refusal('invalid_request')
  return itemId
}

export function requireFileId(given: unknown): string {
  const fileId = stringOf(given)
  if (!/^fil_[\w-]{8,64}$/.test(fileId)) throw refusal('invalid_request')
  return fileId
}

/** Null where none is given. */
export function revisionOf(given: unknown): number | null {
  if (given === undefined || given === null || given === '') return null
  // Fifteen digits stay below the largest exact integer, which has sixteen. '12' becomes 12, '0'
  // is refused for being below 1, and '12a' stays a string and fails the next test.
  const revision = typeof given === 'string' && /^\d{1,15}$/.test(given) ? Number(given) : given
  if (!Number.isSafeInteger(revision) || Number(revision) < 1) throw refusal('invalid_request')
  return revision as number
}

export function syncQueryOf({ since, epoch, ackSay }: JsonRecord) {
  if (since !== undefined && !/^\d{1,15}$/.test(stringOf(since))) throw refusal('invalid_request')
  // One string, a list of them and ids joined by commas all come out as one flat list. Ids of
  // another shape are dropped and don't refuse the request, unlike a bad since.
  const confirmed = [ackSay]
    .flat()
    .flatMap((ids) => stringOf(ids).split(','))
    .map((id) => id.trim())
    .filter((id) => /^[\w-]{8,64}$/.test(id))
  return {
    since: Number(since ?? 0),
    epoch: stringOf(epoch).slice(0, 100),
    confirmed: confirmed.slice(0, ACK_SAY_MAX),
  }
}

export function ackOf({ reply, until }: JsonRecord) {
  // May be left out or null, but an empty string is no time and is refused.
  const isTime = until === undefined || until === null || !Number.isNaN(Date.parse(stringOf(until)))
  if (!isTime) throw refusal('invalid_request')
  return { answer: oneOf(ACK_REPLIES, reply), until: stringOf(until) || null }
}

export const brakeOf = ({ action }: JsonRecord) => oneOf(BRAKES, action)
export const presenceOf = ({ state }: JsonRecord) => oneOf(PRESENCE_STATES, state)
export const shareTargetOf = ({ target }: JsonRecord) => oneOf(SHARE_TARGETS, target)

/**
 * The defaults stand in only for what is left out: a null environment is refused, a null bundle is
 * fine.
 */
export function wakeAddressOf({ platform, address, environment = 'production', bundle = null }: JsonRecord) {
  return {
    platform: oneOf(WAKE_PLATFORMS, platform),
    address: requireText(address, 4096),
    environment: oneOf(WAKE_ENVIRONMENTS, environment),
    bundle: bundle === null ? null : requireText(bundle, 200),
  }
}
