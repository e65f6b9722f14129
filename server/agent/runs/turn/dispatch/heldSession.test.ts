/*
 * Runs a real TurnSlot behind a stub registry to check that an aborted wait for a busy process
 * rejects and doesn't stand in the way of the next one.
 */
import { expect, it } from 'vitest'
import { TurnSlot } from '../../../live/sessions/turnSlot.ts'
import { createTestTurn } from '../testTurn.ts'
import { createHeldSessions } from './heldSession.ts'

it('lets a user stop a message that waits for a turn of the agent’s own, and say another one at once', async () => {
  const agent = { isBusy: true }
  const busy = new TurnSlot({ now: Date.now, isOwnTurnRunning: () => agent.isBusy })
  busy.markIdle()
  const live = { sessionRuntimeRegistry: { acquire: () => null, peekLive: () => busy } }
  const parts = { reports: { emitPrepStatus() {} } }
  const { reserveHeldSession } = createHeldSessions({} as never, { live } as never, parts as never)
  const { turn } = createTestTurn()
  const waiting = reserveHeldSession(turn)
  void turn.handle.abort()
  await expect(waiting).rejects.toMatchObject({ code: 'ABORT_ERR' })

  const next = reserveHeldSession(createTestTurn().turn)
  // The agent's own turn must be over before the slot is handed on; the second message then gets
  // it, though the first had waited longer.
  agent.isBusy = false
  busy.handOffAfterAutonomous()
  expect(await next).toBe(busy)
})
