import { isRecord } from '../../../../../contracts/isRecord.ts'

/** What the agent program tells of its work in the background: each change, and the whole set. */
export const TASK_FACT_SUBTYPES = Object.freeze([
  'task_started',
  'task_progress',
  'task_updated',
  'task_notification',
  'background_tasks_changed',
] as const)

export function isTaskFactMessage(message: unknown): boolean {
  return (
    isRecord(message) &&
    message.type === 'system' &&
    TASK_FACT_SUBTYPES.some((subtype) => subtype === message.subtype)
  )
}

/** The ids of the host's own messages that a message of the agent answers. */
export function messageTurnUuids(message: unknown): string[] {
  if (!isRecord(message)) return []
  const { user_message_uuids: uuids, user_message_uuid: uuid } = message
  const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''
  return Array.isArray(uuids) && uuids.length > 0 ? uuids.filter(isId) : [uuid].filter(isId)
}
