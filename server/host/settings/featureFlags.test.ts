/*
 * Checks that a snapshot's id follows from its context and not from the time it was taken, and
 * that ids become strings.
 */
import { expect, test } from 'vitest'
import { getRuntime30FlagSnapshot } from './featureFlags.ts'

test('runs of the same context share a snapshot id, others do not', () => {
  const context = { projectName: 'ws', triggerType: 'routine', userId: 7 }
  const snapshot = getRuntime30FlagSnapshot(context)
  expect(snapshot.context).toEqual({ workspaceId: 'ws', userId: '7', channel: 'routine' })
  expect(getRuntime30FlagSnapshot(context).snapshotId).toBe(snapshot.snapshotId)
  expect(getRuntime30FlagSnapshot({ ...context, userId: 8 }).snapshotId).not.toBe(snapshot.snapshotId)
  // Without a context the ids are null, not empty strings, and the channel is "interactive".
  expect(getRuntime30FlagSnapshot().context).toEqual({
    workspaceId: null,
    userId: null,
    channel: 'interactive',
  })
})
