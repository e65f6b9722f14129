/*
 * Checks two pure readers of agent frames: one tells task facts by type and subtype together, the
 * other collects the ids of the turns that a frame answers.
 */
import { expect, it } from 'vitest'
import { isTaskFactMessage, messageTurnUuids } from './liveTurnRouter.ts'

it('recognises what the agent program tells of its tasks, and whom it answers', () => {
  expect(isTaskFactMessage({ type: 'system', subtype: 'background_tasks_changed' })).toBe(true)
  expect(isTaskFactMessage({ type: 'system', subtype: 'init' })).toBe(false)
  expect(isTaskFactMessage({ type: 'user', subtype: 'task_started' })).toBe(false)

  // A list with a usable id wins over the single field; the empty string and the number are
  // dropped.
  expect(messageTurnUuids({ user_message_uuids: ['a', '', 7], user_message_uuid: 'b' })).toEqual(['a'])
  expect(messageTurnUuids({ user_message_uuids: [], user_message_uuid: 'b' })).toEqual(['b'])
  expect(messageTurnUuids(null)).toEqual([])
})
