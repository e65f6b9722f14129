import { expect, it } from 'vitest'
import type { SlotWait } from '../../../live/sessions/runtime/turnSlot.ts'
import { createTestTurn } from '../testTurn.ts'
import { createHeldSessions } from './heldSession.ts'

it('lets a user stop a message that waits for a turn of the agent’s own, and keeps no place for it', async () => {
  const slot = Promise.withResolvers<SlotWait>()
  let isFree = false
  const busy = {
    waitForTurnSlot: () => slot.promise,
    releaseReservation() {
      isFree = true
    },
  }
  const live = { sessionRuntimeRegistry: { acquire: () => null, peekLive: () => busy } }
  const reports = { emitPrepStatus() {} }
  const { reserveHeldSession } = createHeldSessions({} as never, { live } as never, reports as never)
  const { turn } = createTestTurn()
  const waiting = reserveHeldSession(turn)
  void turn.handle.abort()
  await expect(waiting).rejects.toMatchObject({ code: 'ABORT_ERR' })
  slot.resolve({ ok: true, reason: null, waitedMs: 1 })
  await slot.promise
  expect(isFree).toBe(true)
})
