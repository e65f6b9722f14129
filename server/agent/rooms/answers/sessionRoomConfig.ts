/** Of the streamed model call behind an answer. */
export const ROOM_MODEL_TIMEOUT_MS = 90_000
/** For gathering what the answer rests on. */
export const ROOM_PREPARATION_GRACE_MS = 5000
export const ROOM_DISPATCH_TIMEOUT_MS = ROOM_MODEL_TIMEOUT_MS + ROOM_PREPARATION_GRACE_MS

export const ROOM_QUICK_EFFORT = 'medium'
/** When the user asks for deep thinking. */
export const ROOM_DEEP_EFFORT = 'high'
