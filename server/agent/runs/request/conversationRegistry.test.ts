/*
 * Checks that an agent's id leads to the same workspace as its conversation, and that bindings
 * expire, using a clock the test moves by hand.
 */
import { expect, it } from 'vitest'
import { createConversationRegistry } from './conversationRegistry.ts'

const sales = { projectName: 'sales', projectPath: '/w/sales', userId: '1' }

it('finds the workspace of a conversation by the agent’s id too', () => {
  const registry = createConversationRegistry()
  // No workspace is bound yet, so there is nothing for "early" to share, and the later binding
  // doesn't reach it.
  registry.setProviderConversationRef('c1', 'early')
  registry.bindConversationProject('c1', sales)
  registry.setProviderConversationRef('c1', 's1')
  expect(registry.getConversationProject('s1')).toEqual(sales)
  expect(registry.getConversationProject('early')).toBeNull()
  expect(registry.getProviderConversationRef('c1')).toEqual({
    provider: 'claude',
    providerConversationRef: 's1',
  })
})

it('forgets what no run has renewed for long', () => {
  let now = 0
  const registry = createConversationRegistry(() => now)
  registry.bindConversationProject('old', sales)
  registry.setProviderConversationRef('old', 's-old')
  registry.bindConversationProject('busy', sales)
  now += 5 * 24 * 60 * 60_000
  registry.bindConversationProject('busy', sales)
  now += 5 * 24 * 60 * 60_000
  // Binding is what prunes: by now "old" and its alias are ten days old, past the limit of seven,
  // while "busy" is five.
  registry.bindConversationProject('new', sales)
  const bound = ['old', 's-old', 'busy', 'new'].map((id) => registry.getConversationProject(id) !== null)
  expect(bound).toEqual([false, false, true, true])
})
