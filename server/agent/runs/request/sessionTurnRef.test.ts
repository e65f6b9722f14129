/*
 * Checks that an update changes a turn reference in place, whether it names one field or brings a
 * whole new turn.
 */
import { expect, it } from 'vitest'
import { applyTurnRefUpdate, createSessionTurnRef } from './sessionTurnRef.ts'

it('takes over a whole turn, or only what it is told', () => {
  const held = createSessionTurnRef({
    conversationId: 'c1',
    providerConversationRef: 's1',
    invokedSkills: ['quotes'],
    runtimeGatewayContext: { connector: 'crm', token: 1 },
  })
  const gateway = held.runtimeGatewayContext

  applyTurnRefUpdate(held, { providerConversationRef: 's2' })
  expect(held).toMatchObject({
    conversationId: 'c1',
    providerConversationRef: 's2',
    invokedSkills: ['quotes'],
  })

  applyTurnRefUpdate(
    held,
    createSessionTurnRef({ conversationId: 'c2', runtimeGatewayContext: { connector: 'erp' } }),
  )
  // Just undefined counts as left out. The new reference carries null and an empty list for what
  // it was not given, and these overwrite 's1' and 'quotes'.
  expect(held).toMatchObject({ conversationId: 'c2', providerConversationRef: null, invokedSkills: [] })
  expect(held.runtimeGatewayContext).toBe(gateway)
  expect(gateway).toEqual({ connector: 'erp' })
  expect(applyTurnRefUpdate(held, null as never)).toBe(held)
})
