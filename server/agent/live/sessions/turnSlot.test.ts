/*
 * Drives the slot through reservation, turn, hand-over and closing, with a flag in place of the
 * agent's own turn. Timeouts run on the real clock, so those expected to expire are 5 ms and the
 * others are long enough not to interfere.
 */
import { expect, it } from 'vitest'
import { createHostTurn } from './hostTurns.ts'
import { TurnSlot } from './turnSlot.ts'

function createSlot() {
  const agent = { isBusy: false }
  const slot = new TurnSlot({ now: Date.now, isOwnTurnRunning: () => agent.isBusy })
  // A new slot is 'starting', where tryReserve refuses; the tests need it idle.
  slot.markIdle()
  const begin = (hostBoundary: Promise<unknown> | null = null) => {
    const turn = createHostTurn({ handler: () => {}, turnContext: null, hostBoundary }, 0)
    slot.occupy(turn)
    return turn
  }
  return { agent, slot, begin }
}

const granted = { ok: true, reason: null }

it('lets one write and one wait', async () => {
  const { slot, begin } = createSlot()
  expect(() => begin()).toThrow('长活会话状态为 idle，本轮拒绝派发（须先经 acquire/waitForTurnSlot 占位）')
  expect([slot.tryReserve(), slot.tryReserve()]).toEqual([true, false])
  const turn = begin()
  // Not awaited: the wait is registered synchronously within the call, so the next caller already
  // finds it and gets 'busy'.
  const next = slot.waitForTurnSlot({ timeoutMs: 1000 })
  expect(await slot.waitForTurnSlot({ timeoutMs: 1000 })).toMatchObject({ ok: false, reason: 'busy' })
  expect(slot.releaseTurnSlot()).toBe(false)

  // Whether the session lives on is for the host of the ended turn to say.
  slot.vacate(turn)
  expect([slot.state, slot.tryReserve()]).toEqual(['reserved', false])
  expect([slot.releaseTurnSlot(), await next]).toMatchObject([true, granted])
  // The slot is somebody else's by now.
  const third = slot.waitForTurnSlot({ timeoutMs: 1000 })
  // The reservation now belongs to the waiter and no ended turn holds it, so only
  // releaseReservation can give it back.
  expect([slot.releaseTurnSlot(), slot.state]).toEqual([false, 'reserved'])
  slot.releaseReservation()
  expect(await third).toMatchObject(granted)
})

it('keeps the slot until the host has done with the workspace', async () => {
  const { slot, begin } = createSlot()
  const boundary = Promise.withResolvers<void>()
  slot.tryReserve()
  const turn = begin(boundary.promise)
  slot.vacate(turn)
  expect([slot.tryReserve(), slot.releaseTurnSlot(), slot.state]).toEqual([false, false, 'reserved'])
  slot.releaseReservation()
  // This turn has no boundary in common with the holder, so it counts as another run and is
  // refused.
  expect(() => begin()).toThrow('reserved')
  // The timeout ends the wait but not the hold, because the boundary is still pending.
  expect(await slot.waitForTurnSlot({ timeoutMs: 5 })).toMatchObject({ ok: false, reason: 'timeout' })
  expect(slot.state).toBe('reserved')

  // The run itself may go on with another turn.
  const further = begin(boundary.promise)
  slot.vacate(further)
  // The first turn is no longer the holder, so its settling must not free the slot.
  slot.boundarySettled(turn)
  expect(slot.state).toBe('reserved')
  const next = slot.waitForTurnSlot({ timeoutMs: 1000 })
  slot.boundarySettled(further)
  expect([await next, slot.releaseTurnSlot()]).toMatchObject([granted, false])
})

it("waits for the end of the agent's own turn", async () => {
  const { agent, slot, begin } = createSlot()
  slot.tryReserve()
  const turn = begin()
  const next = slot.waitForTurnSlot({ timeoutMs: 1000 })
  slot.vacate(turn)
  agent.isBusy = true
  // The hold ends, but the waiter is not served while the agent is busy: the slot goes idle and
  // the wait stays registered.
  expect([slot.releaseTurnSlot(), slot.state]).toEqual([false, 'idle'])
  agent.isBusy = false
  // Idle again, yet a newcomer may not overtake the one who waits.
  expect(slot.tryReserve()).toBe(false)
  slot.handOffAfterAutonomous()
  expect([slot.state, await next]).toMatchObject(['reserved', granted])
})

it('frees a held slot when nobody hands it over in time, and tells the waiting when all is over', async () => {
  const { slot, begin } = createSlot()
  slot.tryReserve()
  const turn = begin()
  const next = slot.waitForTurnSlot({ timeoutMs: 5 })
  slot.vacate(turn)
  // The same timer callback ends the wait and then drops the hold, so the slot is already idle
  // when this resumes.
  expect(await next).toMatchObject({ ok: false, reason: 'timeout' })
  expect([slot.state, slot.tryReserve()]).toEqual(['idle', true])

  const last = slot.waitForTurnSlot({ timeoutMs: 1000 })
  slot.close()
  expect(await last).toMatchObject({ ok: false, reason: 'closed' })
  // Closing dropped the holder, so a late boundary can't reopen the slot.
  slot.boundarySettled(turn)
  expect([slot.state, (await slot.waitForTurnSlot()).reason]).toEqual(['closed', 'closed'])
})
