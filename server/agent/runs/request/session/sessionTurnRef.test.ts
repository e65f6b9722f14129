/*
 * Checks how a turn reference is updated in place between turns, and how fields bound to it follow
 * those updates. The first test works on the reference alone. The second reads through two
 * getters, from the server to the actor or scope and on to the reference, while the third covers
 * plain values, which are copied once.
 */
import { expect, it } from 'vitest'
import { applyTurnRefUpdate, createSessionTurnRef } from './sessionTurnRef.ts'
import { bindTurnValue, defineTurnBoundValue } from './turnBoundValue.ts'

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
  expect(held).toMatchObject({ conversationId: 'c2', providerConversationRef: null, invokedSkills: [] })
  // The object stays the same and just its keys change, so whoever holds it sees the new turn.
  expect(held.runtimeGatewayContext).toBe(gateway)
  // `token` is gone because the old keys are deleted before the new ones are assigned.
  expect(gateway).toEqual({ connector: 'erp' })
  expect(applyTurnRefUpdate(held, null as never)).toBe(held)
})

it('lets a tool server that was made in the first turn read the current one', () => {
  const ref = createSessionTurnRef({ conversationId: 'c1' })
  const actor = defineTurnBoundValue({ type: 'mivo' }, 'conversationId', ref, null)
  const listOf = (value: unknown) => (Array.isArray(value) ? value : [])
  const scope = defineTurnBoundValue({}, 'invokedSkills', ref, [])

  const server = bindTurnValue({ name: 'server' }, actor, 'conversationId', null)
  bindTurnValue(server, scope, 'invokedSkills', [], listOf)
  applyTurnRefUpdate(ref, { conversationId: 'c2', invokedSkills: ['quotes'] })
  // The spread runs the getters now, after the update, and so yields 'c2' although the server was
  // bound while 'c1' was current.
  expect({ ...server }).toEqual({ name: 'server', conversationId: 'c2', invokedSkills: ['quotes'] })
})

it('copies plain values as they are', () => {
  const actor = defineTurnBoundValue({}, 'conversationId', null, 'c1')
  const server = bindTurnValue({}, actor, 'conversationId', null)
  bindTurnValue(server, {}, 'invokedSkills', ['none'])
  expect(server).toEqual({ conversationId: 'c1', invokedSkills: ['none'] })
})
