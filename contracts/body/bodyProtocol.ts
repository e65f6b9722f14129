/**
 * What this server agrees with the devices (bodies) through which the assistant reaches its user away from the
 * workbench. The server refuses every field and value that it doesn't know; a device decodes leniently and
 * takes the one of `ENUM_FALLBACKS` for a value that it doesn't know. New fields are only ever added as optional ones.
 */

export const PROTOCOL = 1
/** A device below is refused; one above speaks the highest that both know. */
export const PROTOCOL_MIN = 1
export const PROTOCOL_MAX = 1

export const API_PREFIX = '/api/companion/v1'
export const FILE_PREVIEW_PREFIX = `${API_PREFIX}/files/preview/`

/** Where a pairing may return to. */
export const REDIRECT_ALLOWLIST: readonly string[] = Object.freeze(['oza://paired'])

/** What a device may do besides reading. */
export const ACTIONS = Object.freeze(['presence', 'seen', 'ack', 'brake', 'say', 'fetch'] as const)
export type BodyAction = (typeof ACTIONS)[number]

export const ACK_REPLIES = Object.freeze(['ok', 'later'] as const)
export const BRAKES = Object.freeze(['pause', 'cancel', 'skip'] as const)
export type Brake = (typeof BRAKES)[number]
export const PRESENCE_STATES = Object.freeze(['foreground', 'background', 'occupied', 'vacant'] as const)

export const WAKE_PLATFORMS = Object.freeze(['apns', 'fcm', 'hms'] as const)
export const WAKE_ENVIRONMENTS = Object.freeze(['production', 'sandbox'] as const)

/** Seconds for which a device may go on showing a "now". */
export const NOW_TTL_SEC = 90
export const STREAM_PING_SEC = 15
export const SYNC_PAGE_MAX = 200

/** What may be said at once. */
export const SAY_LIMITS = Object.freeze({
  textMax: 20_000,
  attachmentsMax: 10,
  /** For each attachment. */
  bytesMax: 25 * 1024 * 1024,
})

export const FILE_LIMITS = Object.freeze({
  bytesMax: 50 * 1024 * 1024,
  perItemMax: 20,
  ticketTtlSec: 60,
})

/** Where a shared file went, in words that name nobody. */
export const SHARE_TARGETS = Object.freeze(['messaging', 'mail', 'files', 'print', 'other'] as const)
